// The payloads of BodyInfo and WireSetInfo. Fields that both have in common are written and read by
// the same functions.

#include <cmath>
#include <set>

#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/payload_reader.h"
#include "shapekernel/exchange/wire_set_chunk.h"

namespace pxg::geometry {

namespace {

using FaceInfo = BodyInfo::FaceInfo;

// The first version that stores each of these fields.
constexpr unsigned int WITH_FILE_ORIGINS = 17;
constexpr unsigned int WITH_SIZE_IN_MEMORY = 18;
constexpr unsigned int WITH_VISIBILITY = 19;
constexpr unsigned int WITH_LINE_STRIPS = 20;
constexpr unsigned int WITH_INDEX_SETS = 21;

// Faces and wires share this bit, but have different bits for visibility: 2 and 4.
constexpr unsigned int A_SIDE = 1;
constexpr unsigned int FACE_VISIBLE = 2;
constexpr unsigned int WIRE_VISIBLE = 4;

// The set is stored as one byte per face, with one bit for each of the indices 0 to 7.
constexpr unsigned int INDEX_SET_SIZE = 8;

// Info can be const or not, so the same loop serves the writers and the readers, and items keep
// the same order in both.
template <typename Info, typename Use>
void forEachItem(Info& info, Use use) {
  for (int i = 0; i < info.numItems(); ++i) use(info.itemInfo(i));
}

void writeLength(PayloadWriter& out, std::size_t length) {
  out.value(static_cast<std::uint32_t>(length));
}

void writeBoxes(PayloadWriter& out, ItemContainerInfo const& info) {
  forEachItem(info, [&](auto const& item) {
    // Minimum and maximum alternate for each axis, which makes 24 bytes per box.
    for (int c = 0; c < 3; ++c) {
      out.value(item.boundingBox.min[c]);
      out.value(item.boundingBox.max[c]);
    }
  });
}

/// Reads the bounding boxes. A box with a coordinate that isn't finite becomes empty.
void readBoxes(PayloadReader& in, ItemContainerInfo& info) {
  forEachItem(info, [&](auto& item) {
    BoundingBox<Vec3<float>> box;
    bool isFinite = true;
    for (int c = 0; c < 3; ++c) {
      for (float* bound : {&box.min[c], &box.max[c]}) {
        *bound = in.value<float>();
        isFinite = isFinite && std::isfinite(*bound);
      }
    }
    // All six numbers have been read by now, even after one that isn't finite, so the next box
    // starts at the right place.
    if (isFinite) item.boundingBox = box;
  });
}

// The lengths are stored far ahead of the texts, which have no separators. readTexts cuts them
// apart by these lengths.
void writeNameLengths(PayloadWriter& out, ItemContainerInfo const& info) {
  forEachItem(info, [&](auto const& item) { writeLength(out, item.name.size()); });
}

void writeOrigins(PayloadWriter& out, ItemContainerInfo const& info) {
  writeLength(out, info.fileOriginInfos().size());
  for (ZYLString const& text : info.fileOriginInfos()) writeLength(out, text.size());
  forEachItem(info, [&](auto const& item) { out.value(item.fileOriginIndex); });
  out.value(info.sizeInMemory());
}

/// Reads the indices of the file origins and the size in memory. Returns the lengths of the origin
/// texts, which follow later.
Array<std::uint32_t> readOrigins(PayloadReader& in, ItemContainerInfo& info, unsigned int version) {
  // Stays empty for versions before 17, and readTexts then creates a single empty origin.
  Array<std::uint32_t> lengths;
  if (version >= WITH_FILE_ORIGINS) {
    // The inner read comes first and gives the number of texts, then the column takes one length
    // for each.
    lengths = in.column(in.value<std::uint32_t>(), 4);
    forEachItem(info, [&](auto& item) { item.fileOriginIndex = in.value<std::uint32_t>(); });
  }
  if (version >= WITH_SIZE_IN_MEMORY) info.setSizeInMemory(in.value<std::uint32_t>());
  return lengths;
}

void writeTexts(PayloadWriter& out, ItemContainerInfo const& info) {
  auto const write = [&](ZYLString const& text) {
    out.copy(text.nativeString().data(), text.nativeString().size());
  };
  // All names come before all origin texts, and readTexts follows the same order.
  forEachItem(info, [&](auto const& item) { write(item.name); });
  for (ZYLString const& text : info.fileOriginInfos()) write(text);
}

void readTexts(PayloadReader& in, ItemContainerInfo& info, Array<std::uint32_t> const& nameLengths,
               Array<std::uint32_t> const& originLengths) {
  auto const read = [&](ZYLString& text, std::size_t length) {
    auto const bytes = in.bytes(length);
    text = ZYLString(reinterpret_cast<char const*>(bytes.data()), static_cast<int>(bytes.size()));
  };
  for (std::size_t i = 0; i < nameLengths.size(); ++i) {
    // An item with an empty name takes no bytes and is skipped.
    if (nameLengths[i] > 0) read(info.itemInfo(int(i)).name, nameLengths[i]);
  }
  // There is always at least one entry, because items refer to index 0 by default.
  info.fileOriginInfos().resize(std::max<std::size_t>(1, originLengths.size()));
  for (std::size_t i = 0; i < originLengths.size(); ++i) {
    if (originLengths[i] > 0) read(info.fileOriginInfos()[i], originLengths[i]);
  }
}

void writeNeighbors(PayloadWriter& out, FaceInfo const& face) {
  auto const& neighbors = face.neighborInfos;
  writeLength(out, neighbors.size());
  // Stores one field of all neighbors after the other, not one neighbor after the other.
  for (auto const& n : neighbors) out.value(n.neighborFaceIdx);
  for (auto const& n : neighbors) out.value(n.maxAngle);
  for (auto const& n : neighbors) out.value(n.maxNormalDeviation);
  for (int c = 0; c < 3; ++c) {
    for (auto const& n : neighbors) out.value(n.avgNeighborNormal[c]);
  }
}

void readNeighbors(PayloadReader& in, FaceInfo& face) {
  std::size_t const count = in.value<std::uint32_t>();
  // A neighbor takes 24 bytes: 4 each for index, angle and deviation, and 12 for the normal.
  // Testing this before the resize keeps a wrong count from causing a huge allocation.
  if (!in.has(count, 24)) return;
  auto& neighbors = face.neighborInfos;
  neighbors.resize(count);
  for (auto& n : neighbors) n.neighborFaceIdx = in.value<std::uint32_t>();
  for (auto& n : neighbors) n.maxAngle = in.value<float>();
  for (auto& n : neighbors) n.maxNormalDeviation = in.value<float>();
  for (int c = 0; c < 3; ++c) {
    for (auto& n : neighbors) n.avgNeighborNormal[c] = in.value<float>();
  }
}

PayloadWriter bodyInfoPayload(BodyInfo const& info) {
  PayloadWriter out;
  auto const forEachFace = [&](auto write) {
    for (int i = 0; i < info.numFaces(); ++i) write(info.faceInfo(i));
  };
  out.value(info.version());
  writeLength(out, info.numFaces());
  std::uint32_t previousShell = 0;
  std::set<std::uint32_t> shells;
  forEachFace([&](FaceInfo const& face) {
    // Stores the difference to the previous face. The shell ids 3, 3, 1 give 3, 0 and 2^32 - 2,
    // and the unsigned sum in readBodyInfo leads back to 1.
    out.value(face.shellId - previousShell);
    previousShell = face.shellId;
    shells.insert(face.shellId);
  });
  forEachFace([&](FaceInfo const& face) {
    out.value(face.startTriangleIdx);
    out.value(face.distributionValue);
  });
  writeBoxes(out, info);
  writeNameLengths(out, info);
  forEachFace([&](FaceInfo const& face) { writeNeighbors(out, face); });
  forEachFace([&](FaceInfo const& face) {
    for (int c = 0; c < 3; ++c) out.value(face.coneAxis[c]);
    out.value(face.coneAngle);
  });
  writeOrigins(out, info);
  // The lengths come before the flags, but the data itself only after the texts. readBodyInfo has
  // to keep this split.
  forEachFace([&](FaceInfo const& face) { writeLength(out, face.auxLineStripData.size()); });
  forEachFace([&](FaceInfo const& face) {
    out.integer((face.isASide ? A_SIDE : 0) | (face.isVisible ? FACE_VISIBLE : 0), 1);
  });
  writeTexts(out, info);
  forEachFace([&](FaceInfo const& face) {
    out.copy(face.auxLineStripData.data(), face.auxLineStripData.size());
  });
  forEachFace([&](FaceInfo const& face) {
    unsigned int bits = 0;
    // Indices from 8 on have no bit and are left out. The set {0, 3} gives 1 + 8 = 9.
    for (unsigned int k : face.indexSet) bits |= k < INDEX_SET_SIZE ? 1 << k : 0;
    out.integer(bits, 1);
  });
  // Adds 8 bytes for each distinct shell, so two shells give 1040 zeros. readBodyInfo doesn't read
  // them.
  out.zeros(1024 + 8 * shells.size());
  return out;
}

void readBodyInfo(PayloadReader& in, BodyInfo& info) {
  auto const version = in.value<std::uint32_t>(), numFaces = in.value<std::uint32_t>();
  // Refuses newer versions, and data that is too short for its number of faces. Each face takes at
  // least 61 bytes.
  if (version > info.version() || !in.has(numFaces, 61)) return in.refuse();
  // The 61 bytes are 4 for the shell, 8 for triangle and distribution value, 24 for the box, 4 for
  // the length of the name, 4 for the number of neighbors, 16 for the cone and 1 for the flags.
  // Fields that later versions added aren't counted, so older payloads pass too.
  info.resizeFaceInfo(numFaces);
  auto const forEachFace = [&](auto read) {
    for (int i = 0; i < info.numFaces(); ++i) read(info.faceInfo(i));
  };
  std::uint32_t shell = 0;
  // Adds the stored difference to the running sum and assigns the result to the face.
  forEachFace([&](FaceInfo& face) { face.shellId = shell += in.value<std::uint32_t>(); });
  forEachFace([&](FaceInfo& face) {
    face.startTriangleIdx = in.value<std::uint32_t>();
    face.distributionValue = in.value<std::uint32_t>();
  });
  readBoxes(in, info);
  auto const nameLengths = in.column(numFaces, 4);
  forEachFace([&](FaceInfo& face) { readNeighbors(in, face); });
  forEachFace([&](FaceInfo& face) {
    for (int c = 0; c < 3; ++c) face.coneAxis[c] = in.value<float>();
    face.coneAngle = in.value<float>();
  });
  auto const originLengths = readOrigins(in, info, version);
  // Older versions read an empty column, so the loop over lineLengths below does nothing for them.
  auto const lineLengths = in.column(version >= WITH_LINE_STRIPS ? numFaces : 0, 4);
  forEachFace([&](FaceInfo& face) {
    std::uint32_t const flags = in.integer(1);
    face.isASide = flags & A_SIDE;
    // Versions before 19 have no bit for visibility, and their faces count as visible.
    face.isVisible = version < WITH_VISIBILITY || flags & FACE_VISIBLE;
  });
  readTexts(in, info, nameLengths, originLengths);
  for (std::size_t i = 0; i < lineLengths.size(); ++i) {
    auto const data = in.bytes(lineLengths[i]);
    info.faceInfo(int(i)).auxLineStripData.assign(data.begin(), data.end());
  }
  if (version >= WITH_INDEX_SETS) {
    forEachFace([&](FaceInfo& face) {
      std::uint32_t const bits = in.integer(1);
      for (unsigned int k = 0; k < INDEX_SET_SIZE; ++k) {
        // The shift binds more tightly than the mask, so this tests bit k. The byte 9 gives the
        // indices 0 and 3.
        if (bits >> k & 1) face.indexSet.insert(k);
      }
    });
  }
  // Has to follow the loop that sets the shell ids.
  info.updateShellIdMap();
}

PayloadWriter wireSetInfoPayload(WireSetInfo const& info) {
  PayloadWriter out;
  out.value(info.version());
  writeLength(out, info.numWires());
  writeBoxes(out, info);
  for (int i = 0; i < info.numWires(); ++i) out.value(info.wireInfo(i).stripIdx);
  writeNameLengths(out, info);
  writeOrigins(out, info);
  forEachItem(info, [&](auto const& item) {
    out.integer((item.isASide ? A_SIDE : 0) | (item.isVisible ? WIRE_VISIBLE : 0), 1);
  });
  writeTexts(out, info);
  out.zeros(10);
  return out;
}

void readWireSetInfo(PayloadReader& in, WireSetInfo& info) {
  auto const version = in.value<std::uint32_t>(), numWires = in.value<std::uint32_t>();
  // The 33 bytes are 24 for the box, 4 for the strip index, 4 for the length of the name and 1 for
  // the flags.
  if (!in.has(numWires, 33)) return;
  info.resizeWireInfo(numWires);
  readBoxes(in, info);
  for (int i = 0; i < info.numWires(); ++i) info.wireInfo(i).stripIdx = in.value<std::uint32_t>();
  auto const nameLengths = in.column(numWires, 4);
  auto const originLengths = readOrigins(in, info, version);
  forEachItem(info, [&](auto& item) {
    std::uint32_t const flags = in.integer(1);
    // In version 0 the bit has the opposite meaning: if it is set, isASide becomes false. From
    // version 1 on, a set bit gives true.
    item.isASide = bool(flags & A_SIDE) == (version > 0);
    item.isVisible = version < WITH_VISIBILITY || flags & WIRE_VISIBLE;
  });
  readTexts(in, info, nameLengths, originLengths);
}

}  // namespace

void BodyChunk::encodeBodyInfo(BodyInfo const& info, bool multiChunk) const {
  store(BODY_INFO, bodyInfoPayload(info).bytes(), multiChunk);
}

bool BodyChunk::decodeBodyInfo(BodyInfo& info) const {
  info.resizeFaceInfo(0);
  info.updateShellIdMap();
  // Leaves one empty origin, since items refer to index 0 by default.
  info.fileOriginInfos().assign(1, {});
  if (!hasBlock(BODY_INFO)) return true;
  Array<unsigned char> payload;
  load(BODY_INFO, payload);
  PayloadReader in(payload);
  // Reads into a copy, so a payload that breaks off halfway leaves the caller with the emptied
  // info. The copy also supplies the version against which readBodyInfo compares.
  BodyInfo read = info;
  readBodyInfo(in, read);
  if (in.isGood()) {
    info = std::move(read);
  } else {
    info.setValid(false);
  }
  return in.isGood();
}

void WireSetChunk::encodeWireSetInfo(WireSetInfo const& info) const {
  compressWireSetInfo(wireSetInfoPayload(info).array());
}

bool WireSetChunk::decodeWireSetInfo(WireSetInfo& info) const {
  info.resizeWireInfo(0);
  info.fileOriginInfos().assign(1, {});
  if (!compressedWireSetInfo()) return true;
  Array<unsigned char> payload;
  decompressWireSetInfo(payload);
  // Uses a temporary reader for the version, so the reader below starts at the first byte again. A
  // newer version also marks the info as invalid.
  if (PayloadReader(payload).value<std::uint32_t>() > info.version()) {
    info.setValid(false);
    return false;
  }
  PayloadReader in(payload);
  WireSetInfo read = info;
  readWireSetInfo(in, read);
  // The result is moved over only after the whole payload was read without an error. Otherwise
  // info stays without wires.
  if (in.isGood()) info = std::move(read);
  return in.isGood();
}

}  // namespace pxg::geometry
