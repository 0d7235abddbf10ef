/*
 * Edits the per-wire records singly or in bulk, or refills their boxes and the memory size from a
 * whole wire set, which leaves the strip indices of kept records alone.
 */
#include "shapekernel/brep/wire_set_info.h"

namespace pxg::geometry {

namespace {
constexpr unsigned int VERSION = 19;  // version of the stored format
}

WireSetInfo::WireSetInfo()
    : ItemContainerInfo(VERSION), m_wireSetId(ZYLString::get_id_from_uuid()) {
  fileOriginInfos().emplace_back();
}

void WireSetInfo::setWireSetId(unsigned int id) {
  m_wireSetId = id;
  setDirty();
}

void WireSetInfo::insertWireInfo(int index, WireInfo const& info, ZYLString const& fileOrigin) {
  insertItem(m_wireInfos, index, info, fileOrigin);
}

void WireSetInfo::insertWireInfos(int index, WireSetInfo const& other) {
  insertItems(m_wireInfos, index, other.m_wireInfos, other);
}

void WireSetInfo::removeWireInfo(int index) {
  // The index has to be from 0 to numWires() - 1, because erase() doesn't check it.
  m_wireInfos.erase(m_wireInfos.begin() + index);
  setDirty();
}

void WireSetInfo::setInfoFromWireSet(WireSet const& wireSet) {
  resizeWireInfo(wireSet.numWires());
  for (int i = 0; i < numWires(); ++i) {
    WireSet::Wire const& wire = *wireSet.wire(i);
    BoundingBox<Vec3<float>>& box = m_wireInfos[i].boundingBox;
    // Resets the box first, because a record kept by the resize may hold an old one and an empty
    // wire gets no new box.
    box = {};
    if (wire.isEmpty()) continue;
    box = {Vec3<float>(wire.boundingBox().min), Vec3<float>(wire.boundingBox().max)};
  }
  wireSet.disableEvaluation(ParametricBase::EVAL_NURBS | ParametricBase::EVAL_BEZIER);
  setSizeInMemory(wireSet.sizeInMemory(false));
  setDirty();
}

}  // namespace pxg::geometry
