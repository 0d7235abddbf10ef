// Stores the lines of a face as bytes in its FaceInfo: a header, then isolines, other lines and UV
// cuts. Each of these three parts can be left unchanged while the others are written or read.

#include <array>

#include "shapekernel/brep/line_set.h"
#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/payload_reader.h"

namespace pxg::geometry {

namespace {

constexpr std::uint32_t VERSION = 3;
constexpr std::uint32_t HAS_TEX_COORDS = 0x10000000;

/// The kinds of lines, in the order in which they are stored. Bit i of the KEEP_ flags stands for
/// kind i.
enum { ISOLINES, LINES, UV_CUTS, NUM_PARTS };

/// The stored lines of one kind. For UV cuts, numStrips counts the strips of all texture coordinate
/// sets.
struct Part {
  std::uint32_t numStrips = 0;
  std::span<unsigned char const> bytes;
};

struct StoredLines {
  std::uint32_t version = 0;  // 0 if there is no data, or if it is damaged or of a newer version
  std::array<Part, NUM_PARTS> parts;

  explicit StoredLines(std::span<unsigned char const> data);
};

StoredLines::StoredLines(std::span<unsigned char const> data) {
  PayloadReader in(data);
  auto const stored = in.value<std::uint32_t>();
  if (stored < 1 || stored > VERSION) return;
  std::array<std::uint32_t, NUM_PARTS> sizes{};
  int const numParts = stored == 1 ? UV_CUTS : NUM_PARTS;
  for (int i = 0; i < numParts; ++i) {
    parts[i].numStrips = in.value<std::uint32_t>();
    sizes[i] = in.value<std::uint32_t>();
  }
  for (int i = 0; i < numParts; ++i) parts[i].bytes = in.bytes(sizes[i]);
  if (in.isGood()) {
    version = stored;
  } else {
    parts = {};
  }
}

void encodeLineSet(PayloadWriter& out, LineSet const& lines) {
  // Only indices whose position is less than the number of points are stored (see body_chunk.h).
  unsigned int const end = std::min(lines.numPoints(), lines.numIndices());
  Array<std::uint32_t> counts(lines.numStrips());
  std::uint32_t total = 0;
  for (unsigned int s = 0; s < lines.numStrips(); ++s) {
    unsigned int const first = lines.strip(s);
    counts[s] = first < end ? std::min(lines.stripLength(s) + 1, end - first) : 0;
    total += counts[s];
  }
  bool const hasTexCoords = lines.numTexCoords() > 0;
  out.value(total | (hasTexCoords ? HAS_TEX_COORDS : 0));
  out.column(counts.size(), 4, [&](std::size_t s) { return counts[s]; });
  for (unsigned int s = 0; s < lines.numStrips(); ++s) {
    unsigned int const first = lines.strip(s);
    for (int c = 0; c < 3; ++c) {
      out.run<float>(counts[s],
                     [&](std::size_t i) { return lines.point(lines.index(first + i))[c]; });
    }
    for (int c = 0; c < 2 && hasTexCoords; ++c) {
      out.run<float>(counts[s], [&](std::size_t i) {
        unsigned int const vertex = lines.index(first + i);
        return vertex < lines.numTexCoords() ? lines.texCoord(vertex)[c] : 0;
      });
    }
  }
}

/// Reads strips and appends them to `lines`. Each index gets a point of its own.
void decodeLineSet(PayloadReader& in, LineSet& lines, std::size_t numStrips) {
  bool const hasTexCoords = in.value<std::uint32_t>() & HAS_TEX_COORDS;
  for (std::uint32_t count : in.column(numStrips, 4)) {
    if (count == 0 || !in.has(count, hasTexCoords ? 20 : 12)) continue;
    lines.beginStrip();
    unsigned int const first = lines.numPoints(), firstTexCoord = lines.numTexCoords();
    for (unsigned int i = 0; i < count; ++i) lines.addIndex(first + i);
    lines.resizePoints(first + count);
    for (int c = 0; c < 3; ++c) {
      in.run<float>(count, [&](std::size_t i, float x) { lines.point(first + i)[c] = x; });
    }
    if (!hasTexCoords) continue;
    lines.resizeTexCoords(firstTexCoord + count);
    for (int c = 0; c < 2; ++c) {
      in.run<float>(count,
                    [&](std::size_t i, float x) { lines.texCoord(firstTexCoord + i)[c] = x; });
    }
  }
}

void encodeUvCuts(PayloadWriter& out, std::map<unsigned int, LineSet> const& cuts) {
  out.value(static_cast<std::uint32_t>(cuts.size()));
  for (auto const& [uvSet, lines] : cuts) {
    out.value(uvSet);
    out.value(lines.numStrips());
    encodeLineSet(out, lines);
  }
}

void decodeUvCuts(Part const& part, std::uint32_t version, PayloadReader& in,
                  std::map<unsigned int, LineSet>& cuts) {
  if (version == 1) return;
  if (version == 2) return decodeLineSet(in, cuts[0], part.numStrips);
  for (auto n = in.value<std::uint32_t>(); n > 0 && in.isGood(); --n) {
    auto const uvSet = in.value<std::uint32_t>(), numStrips = in.value<std::uint32_t>();
    decodeLineSet(in, cuts[uvSet], numStrips);
  }
}

/// Copies the stored data of one part, and converts it to the present version where necessary.
void keepPart(PayloadWriter& out, int i, StoredLines const& stored) {
  auto const bytes = stored.parts[i].bytes;
  if (bytes.empty()) {
    out.value(std::uint32_t(0));
  } else if (i == UV_CUTS && stored.version == 2) {
    // Adds the fields that version 2 lacks: the number of texture coordinate sets with UV cuts, the
    // index of the set, and its number of strips. In version 2, all UV cuts belonged to set 0.
    for (std::uint32_t word : {1u, 0u, stored.parts[i].numStrips}) out.value(word);
  }
  out.copy(bytes.data(), bytes.size());
}

}  // namespace

bool BodyChunk::encodeAuxillaryLineStrips(BodyInfo::FaceInfo& faceInfo, AuxLineStrips const& strips,
                                          unsigned int keep) {
  StoredLines const stored(faceInfo.auxLineStripData);
  std::uint32_t numUvCutStrips = 0;
  for (auto const& [uvSet, lines] : strips.uvCuts) numUvCutStrips += lines.numStrips();
  std::uint32_t const numStrips[] = {strips.isolines.numStrips(), strips.lines.numStrips(),
                                     numUvCutStrips};
  std::array<std::uint32_t, 1 + 2 * NUM_PARTS> header{VERSION};
  PayloadWriter out;
  out.value(header);
  for (int i = 0; i < NUM_PARTS; ++i) {
    std::size_t const start = out.bytes().size();
    bool const isKept = keep >> i & 1;
    if (isKept) {
      keepPart(out, i, stored);
    } else if (i == UV_CUTS) {
      encodeUvCuts(out, strips.uvCuts);
    } else {
      encodeLineSet(out, i == ISOLINES ? strips.isolines : strips.lines);
    }
    header[1 + 2 * i] = isKept ? stored.parts[i].numStrips : numStrips[i];
    header[2 + 2 * i] = static_cast<std::uint32_t>(out.bytes().size() - start);
  }
  faceInfo.auxLineStripData = out.array();
  storeUnaligned(faceInfo.auxLineStripData.data(), header);
  return true;
}

bool BodyChunk::decodeAuxillaryLineStrips(AuxLineStrips& strips, BodyInfo::FaceInfo const& faceInfo,
                                          unsigned int keep) {
  auto const clear = [&] {
    if (!(keep & KEEP_ISOLINES)) strips.isolines.clear();
    if (!(keep & KEEP_LINES)) strips.lines.clear();
    if (!(keep & KEEP_UV_CUTS)) strips.uvCuts.clear();
  };
  clear();
  if (faceInfo.auxLineStripData.empty()) return true;
  StoredLines const stored(faceInfo.auxLineStripData);
  if (stored.version == 0) return false;
  bool isGood = true;
  for (int i = 0; i < NUM_PARTS; ++i) {
    if (keep >> i & 1) continue;
    Part const& part = stored.parts[i];
    PayloadReader in(part.bytes);
    if (i == UV_CUTS) {
      decodeUvCuts(part, stored.version, in, strips.uvCuts);
    } else {
      decodeLineSet(in, i == ISOLINES ? strips.isolines : strips.lines, part.numStrips);
    }
    isGood = isGood && in.isGood();
  }
  if (!isGood) clear();
  return isGood;
}

int BodyChunk::numIsolinesOfAuxillaryLineStrips(BodyInfo::FaceInfo const& faceInfo) {
  return static_cast<int>(StoredLines(faceInfo.auxLineStripData).parts[ISOLINES].numStrips);
}

int BodyChunk::numUvCutsOfAuxillaryLineStrips(BodyInfo::FaceInfo const& faceInfo) {
  return static_cast<int>(StoredLines(faceInfo.auxLineStripData).parts[UV_CUTS].numStrips);
}

}  // namespace pxg::geometry
