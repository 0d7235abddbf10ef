// A summary of the wires of a wire set, which a host can use without evaluating the wires.

#pragma once

#include "shapekernel/arrays/item_container_info.h"
#include "shapekernel/brep/wire_set.h"

namespace pxg::geometry {

/// A list of records; record i describes wire i of the wire set. Whoever inserts or removes wires
/// of the set has to do the same with the records.
class SHAPEKERNEL_EXPORT WireSetInfo : public ItemContainerInfo {
 public:
  // Special values of WireInfo::stripIdx, for wires without a line strip.
  static constexpr unsigned int UNTESSELLATED_WIRE_STRIP_IDX = 0xFFFFFFFF;
  static constexpr unsigned int EMPTY_WIRE_STRIP_IDX = 0xFFFFFFFE;

  struct WireInfo : ItemInfo {
    unsigned int stripIdx = UNTESSELLATED_WIRE_STRIP_IDX;
  };

  /// Creates an empty summary with a new random wireSetId.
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
  /// Fills in the boxes of the wires and the size in memory. Afterwards the evaluation features of
  /// the wires are disabled.
  void setInfoFromWireSet(WireSet const& wireSet);

 private:
  std::vector<WireInfo> m_wireInfos;
  unsigned int m_wireSetId;
};

}  // namespace pxg::geometry
