#include "shapekernel/brep/wire_set_info.h"

#include <iterator>

namespace pxg::geometry {

namespace {
constexpr unsigned int VERSION = 19;  // of the stored form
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
  WireInfo& inserted = *m_wireInfos.insert(m_wireInfos.begin() + index, info);
  inserted.fileOriginIndex = fileOrigin.isempty() ? 0 : addFileOriginInfo(fileOrigin);
  setDirty();
}

void WireSetInfo::insertWireInfos(int index, WireSetInfo const& other) {
  std::vector<WireInfo> infos = other.m_wireInfos;
  for (std::size_t k = 0; k < infos.size(); ++k) {
    infos[k].fileOriginIndex =
        addFileOriginInfo(other.getFileOriginInfo(static_cast<unsigned int>(k)));
  }
  m_wireInfos.insert(m_wireInfos.begin() + index, std::make_move_iterator(infos.begin()),
                     std::make_move_iterator(infos.end()));
  setDirty();
}

void WireSetInfo::removeWireInfo(int index) {
  m_wireInfos.erase(m_wireInfos.begin() + index);
  setDirty();
}

void WireSetInfo::setInfoFromWireSet(WireSet const& wireSet) {
  resizeWireInfo(wireSet.numWires());
  for (int i = 0; i < numWires(); ++i) {
    WireSet::Wire const& wire = *wireSet.wire(i);
    BoundingBox<Vec3<float>>& box = m_wireInfos[i].boundingBox;
    box = {};
    if (wire.isEmpty()) continue;
    box = {Vec3<float>(wire.boundingBox().min), Vec3<float>(wire.boundingBox().max)};
  }
  wireSet.disableEvaluation(ParametricBase::EVAL_NURBS | ParametricBase::EVAL_BEZIER);
  setSizeInMemory(wireSet.sizeInMemory(false));
  setDirty();
}

}  // namespace pxg::geometry
