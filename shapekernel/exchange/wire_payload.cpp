// The payload of a wire set: a header with numbers of elements and widths of integers, the curves,
// the other properties of the wires, and the transforms of groups.

#include <set>

#include "shapekernel/exchange/surface_records.h"
#include "shapekernel/exchange/wire_set_chunk.h"

namespace pxg::geometry {

namespace {

using Wire = WireSet::Wire;

// Bits of a wire's flag byte.
constexpr unsigned int A_SIDE = 1;
constexpr unsigned int HAS_TRANSFORM = 2;
constexpr unsigned int VISIBLE = 4;

struct HeaderWireSetDataBase {
  std::uint32_t version = 3;
  std::uint32_t numWires = 0;
  std::uint32_t numGroupTransforms = 0;
};

/// The second part of the header. It exists since version 2.
struct HeaderWireSetWidths {
  std::uint32_t reserved = 1;  // always 1, and ignored when reading
  std::uint32_t curve3DNumSize = 1;
  std::uint32_t curve3DDegreeSize = 1;  // bytes for a degree, and for the flags of a curve
};

// A visible wire on the A side without a transform worth storing gets 1 | 4 = 5.
unsigned int wireFlags(Wire const& wire) {
  return (wire.isASide() ? A_SIDE : 0) | (wire.isVisible() ? VISIBLE : 0) |
         (isWorthStoring(wire.wireTransform()) ? HAS_TRANSFORM : 0);
}

// Copies the matrix into a new transform on each call, so wires and groups share none and don't
// depend on the records, which end with decoding.
SmartPtr<WireSet::WireTransform> transformOf(math::Mat4<double> const& matrix) {
  SmartPtr<WireSet::WireTransform> const transform = WireSet::createWireTransform();
  transform->matrix() = matrix;
  return transform;
}

/// The contents of a payload. They are read completely before the wire set is changed.
struct WireSetRecords {
  explicit WireSetRecords(PayloadReader& in);
  void build(WireSet& wireSet) const;

  std::uint32_t version;
  CurveRecords<Vec4<double>> curves;
  Array<std::uint32_t> flags, groupIds, sampleCounts;
  // samples of all wires, one wire after another; sampleCounts tells where each part ends
  Array<double> samples;
  Array<math::Mat4<double>> transforms;
  std::map<std::uint32_t, math::Mat4<double>> groupTransforms;
};

// Reads the parts in the order in which encodeWireSet writes them. A change in one needs the same
// change in the other.
WireSetRecords::WireSetRecords(PayloadReader& in) {
  auto const header = in.value<HeaderWireSetDataBase>();
  version = header.version;
  if (version < 1 || version > 3) in.refuse();
  // Version 1 has no second header, so its payloads are read with these widths.
  RecordWidths widths{1, 1, 2};
  if (version >= 2) {
    auto const stored = in.value<HeaderWireSetWidths>();
    // Any other width than 1 and 2 counts as 4.
    auto const width = [](std::uint32_t w) { return w == 1 || w == 2 ? static_cast<int>(w) : 4; };
    widths.degree = widths.flags = width(stored.curve3DDegreeSize);
    widths.count = width(stored.curve3DNumSize);
  }
  std::size_t const numWires = header.numWires;
  curves.readHeads(in, numWires, widths);
  curves.readShapes(in);
  flags = in.column(numWires, 1);
  groupIds = in.column(numWires, 4);
  sampleCounts = in.column(numWires, 4);
  // The sum is compared with what the payload holds before the array grows, so a damaged count
  // doesn't lead to a huge allocation.
  std::size_t numSamples = 0;
  for (std::uint32_t count : sampleCounts) numSamples += count;
  if (!in.has(numSamples, sizeof(float))) return;
  samples.resize(numSamples);
  for (double& sample : samples) sample = in.value<float>();
  for (std::uint32_t f : flags) {
    if (f & HAS_TRANSFORM) transforms.push_back(readMatrix(in));
  }
  // The loop evaluates its range once, so all ids are read before the first matrix. If an id
  // occurs twice, the later matrix wins.
  for (std::uint32_t id : in.column(header.numGroupTransforms, 4)) {
    groupTransforms[id] = readMatrix(in);
  }
}

void WireSetRecords::build(WireSet& wireSet) const {
  auto sample = samples.begin();
  auto transform = transforms.begin();
  for (std::size_t i = 0; i < curves.size(); ++i) {
    Wire& wire = *wireSet.createWire();
    curves.set(i, wire);
    // In payloads before version 3, a set A_SIDE bit means that the wire is not on the A side. For
    // version 2, flag 1 gives true == false, so false, and flag 0 gives true.
    wire.setIsASide(bool(flags[i] & A_SIDE) == (version >= 3));
    // Before version 3 the VISIBLE bit is ignored, and the wire becomes visible.
    wire.setVisibility(version < 3 || flags[i] & VISIBLE);
    wire.setGroupId(groupIds[i]);
    wire.sampleSlot().assign(sample, sample + sampleCounts[i]);
    sample += sampleCounts[i];
    // The iterator moves on only for flagged wires. With flags 5, 7 and 2 there are two matrices,
    // for the second and the third wire.
    if (flags[i] & HAS_TRANSFORM) wire.setWireTransform(transformOf(*transform++));
  }
  for (auto const& [id, matrix] : groupTransforms) {
    wireSet.setGroupTransform(id, transformOf(matrix));
  }
}

}  // namespace

void WireSetChunk::encodeWireSet(WireSet const& wireSet) const {
  Array<Wire const*> wires(wireSet.numWires());
  Array<unsigned int> flags(wires.size()), ofCurves(wires.size());
  std::set<unsigned int> groupIds;
  RecordWidths widths;
  // The header comes first in the payload but depends on all wires, so their widths and group ids
  // are collected before anything is written.
  for (std::size_t i = 0; i < wires.size(); ++i) {
    Wire const& wire = *(wires[i] = wireSet.wire(static_cast<int>(i)));
    flags[i] = wireFlags(wire);
    ofCurves[i] = curveFlags(wire);
    groupIds.insert(wire.groupId());
    widths.raise(wire.degree(), wire.knotMultiplicities(), wire.numPoints() + wire.degree() + 1);
  }
  // The header has one width for degrees and curve flags, and the reader applies it to both. If
  // they differed here, the flags would be read with the wrong width.
  widths.flags = widths.degree;
  std::map<std::uint32_t, math::Mat4<double> const*> groupTransforms;
  for (auto const& [id, transform] : wireSet.groupTransforms()) {
    // The transform of a group without wires is left out. The map only points to matrices of the
    // wire set, so these must stay in place until they are written.
    if (isWorthStoring(transform) && groupIds.count(id)) groupTransforms[id] = &transform->matrix();
  }

  PayloadWriter out;
  out.value(HeaderWireSetDataBase{3, static_cast<std::uint32_t>(wires.size()),
                                  static_cast<std::uint32_t>(groupTransforms.size())});
  out.value(HeaderWireSetWidths{1, static_cast<std::uint32_t>(widths.count),
                                static_cast<std::uint32_t>(widths.degree)});
  writeCurveHeads<Wire>(out, wires, ofCurves, widths);
  writeCurveShapes<Wire>(out, wires);
  auto const column = [&](int width, auto get) { out.column(wires.size(), width, get); };
  column(1, [&](std::size_t i) { return flags[i]; });
  column(4, [&](std::size_t i) { return wires[i]->groupId(); });
  column(4, [&](std::size_t i) { return wires[i]->sampleSlot().size(); });
  for (Wire const* wire : wires) {
    for (double sample : wire->sampleSlot()) out.value(static_cast<float>(sample));
  }
  for (std::size_t i = 0; i < wires.size(); ++i) {
    if (flags[i] & HAS_TRANSFORM) writeMatrix(out, wires[i]->wireTransform()->matrix());
  }
  // Both loops walk the same sorted map, so the n-th matrix belongs to the n-th id.
  for (auto const& [id, matrix] : groupTransforms) out.value(id);
  for (auto const& [id, matrix] : groupTransforms) writeMatrix(out, *matrix);
  compressWireSet(out.array());
}

bool WireSetChunk::decodeWireSet(WireSet& wireSet) const {
  wireSet.clear(false);
  if (!compressedWireSet()) return true;
  Array<unsigned char> payload;
  decompressWireSet(payload);
  PayloadReader in(payload);
  WireSetRecords const records(in);
  if (!in.isGood()) return false;
  // Wires are added one by one. If this fails halfway, those already made are removed before the
  // exception goes on.
  try {
    records.build(wireSet);
  } catch (...) {
    wireSet.clear(false);
    throw;
  }
  return true;
}

}  // namespace pxg::geometry
