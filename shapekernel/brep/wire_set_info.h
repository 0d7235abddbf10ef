// What a host knows of the wires of a wire set without evaluating them.

#pragma once

#include "shapekernel/arrays/item_container_info.h"
#include "shapekernel/brep/wire_set.h"

namespace pxg::geometry {

/// Record i describes wire i: whoever inserts or removes wires does the same here.
class SHAPEKERNEL_EXPORT WireSetInfo : public ItemContainerInfo {
 public:
  // In place of a wire's line strip.
  static constexpr unsigned int UNTESSELLATED_WIRE_STRIP_IDX = 0xFFFFFFFF;
  static constexpr unsigned int EMPTY_WIRE_STRIP_IDX = 0xFFFFFFFE;

  struct WireInfo : ItemInfo {
    unsigned int stripIdx = UNTESSELLATED_WIRE_STRIP_IDX;
  };

  /// A new set has an identifier of its own.
  WireSetInfo();

  int numItems() const override { return numWires(); }
  ItemInfo const& itemInfo(int i) const override { return m_wireInfos[i]; }
  ItemInfo& itemInfo(int i) override { return m_wireInfos[i]; }
  int numWires() const { return static_cast<int>(m_wireInfos.size()); }
  WireInfo const& wireInfo(int i) const { return m_wireInfos[i]; }
  WireInfo& wireInfo(int i) { return m_wireInfos[i]; }
  void resizeWireInfo(unsigned int count) { m_wireInfos.resize(count); }

  unsigned int wireSetId() const { return m_wireSetId; }
  void setWireSetId(unsigned int id);

  void insertWireInfo(int index, WireInfo const& info, ZYLString const& fileOrigin);
  void insertWireInfos(int index, WireSetInfo const& other);
  void removeWireInfo(int index);
  /// Boxes and size in memory. Evaluation features of the wires are off afterwards.
  void setInfoFromWireSet(WireSet const& wireSet);

 private:
  std::vector<WireInfo> m_wireInfos;
  unsigned int m_wireSetId;
};

}  // namespace pxg::geometry
