// The payloads of texture coordinates: arrays of the host application, and meshes that faces keep.
//
// The mesh of a face is stored without the positions of its points. Instead, one set of texture
// coordinates (the reference set) holds domain points of the surface. To restore a mesh point, the
// surface is evaluated at its domain point, and a stored offset is subtracted. The restored mesh
// has one point for each texture coordinate of the reference set.

#include "shapekernel/brep/body_face.h"
#include "shapekernel/curves/unit.h"
#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/payload_reader.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

using Corners = Vec3<unsigned int>;

constexpr std::size_t SPARE_BYTES = 1024;
constexpr std::uint32_t BODY_UVS_VERSION = 1;
constexpr std::uint32_t REFERENCE_UVS_VERSION = 4;
constexpr std::uint32_t NEWEST_REFERENCE_UVS_READ = 5;
constexpr unsigned int NUM_TEX_COORD_SETS = 8;
/// A point counts as lying on the surface, and no offset is stored for it, if its squared distance
/// in square millimetres is smaller than this. The value is the square of 0.001, computed with
/// floats.
constexpr float ON_SURFACE = 1.0000001e-6f;

struct MeshHeader {
  std::uint32_t version = 2;
  std::uint8_t numSets = 0;
  std::uint8_t referenceSet = 0;
  std::uint8_t zeros[2] = {};
  std::uint32_t numTriangles = 0;
  std::uint32_t maxChart = NO_ID;    // the largest chart index; NO_ID if there are no charts
  std::uint32_t maxEdgeFeature = 0;  // the largest edge feature; stored since version 2
};
constexpr std::size_t OLD_HEADER_SIZE = 16;

/// Writes the difference between each value and the one before it. Only the lowest `width` bytes of
/// it are kept.
template <typename Get>
void writeDifferences(PayloadWriter& out, std::size_t count, int width, Get get) {
  std::uint32_t previous = 0;
  out.column(count, width, [&](std::size_t i) {
    std::uint32_t const value = get(i), difference = value - previous;
    previous = value;
    return difference;
  });
}

Array<std::uint32_t> readDifferences(PayloadReader& in, std::size_t count, int width) {
  Array<std::uint32_t> values = in.column(count, width);
  std::uint32_t const mask = width == 1 ? 0xFF : width == 2 ? 0xFFFF : 0xFFFFFFFF;
  std::uint32_t sum = 0;
  for (std::uint32_t& value : values) value = sum = (sum + value) & mask;
  return values;
}

/// Evaluates the surface at each domain point, and calls use(i, point) with the result.
template <typename DomainPoints, typename Use>
void evaluate(NURBSSurface const& surface, DomainPoints const& domainPoints, Use use) {
  int const enabled = surface.enableEvaluation(ParametricBase::EVAL_BEZIER);
  for (std::size_t i = 0; i < domainPoints.size(); ++i) {
    Vec3<double> point;
    surface.eval(point, Vec2<double>(domainPoints[i]));
    use(i, Vec3<float>(point));
  }
  surface.disableEvaluation(enabled);
}

/// Writes a mesh. Triangles and texture coordinates are numbered anew in their order, because the
/// ids in the mesh may have gaps.
class MeshWriter {
 public:
  MeshWriter(RawMesh const& mesh, unsigned int referenceSet);
  Array<unsigned char> write(NURBSSurface const& surface);

 private:
  struct TexCoordSet {
    unsigned int number;
    Array<Vec2<float>> coords;
    Array<std::uint32_t> newIndices;  // new index of each texture coordinate id
  };

  void addSet(unsigned int number);
  void writeOffsets(PayloadWriter& out, NURBSSurface const& surface, TexCoordSet const& set) const;

  RawMesh const& m_mesh;
  MeshHeader m_header;
  Array<unsigned int> m_triangles;
  Array<TexCoordSet> m_sets;
};

MeshWriter::MeshWriter(RawMesh const& mesh, unsigned int referenceSet) : m_mesh(mesh) {
  m_header.referenceSet = static_cast<std::uint8_t>(referenceSet);
  auto const hasCoords = [&](unsigned int set) {
    return mesh.hasTexCoords(set) && mesh.numTexCoords(set) > 0;
  };
  if (!hasCoords(referenceSet)) return;
  if (mesh.hasTriangles()) {
    for (auto t = mesh.triangleStart(); !t.stop(); ++t) m_triangles.push_back(t.index());
  }
  for (unsigned int set = 0; set < mesh.numTexCoordSets(); ++set) {
    if (hasCoords(set)) addSet(set);
  }
  m_header.numSets = static_cast<std::uint8_t>(m_sets.size());
  m_header.numTriangles = static_cast<std::uint32_t>(m_triangles.size());
  if (mesh.hasChartIdxArray(referenceSet)) {
    m_header.maxChart = mesh.getMaxChartId(referenceSet);
    for (unsigned int t : m_triangles) {
      m_header.maxChart = std::max(m_header.maxChart, mesh.getChartIdx(t, referenceSet));
    }
    // Triangles outside all charts have the index NO_ID. The maximum is limited to NO_ID - 1,
    // because NO_ID would mean that there are no charts.
    m_header.maxChart = std::min(m_header.maxChart, NO_ID - 1);
  }
  if (mesh.hasEdgeFeatures()) {
    for (unsigned int t : m_triangles) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        m_header.maxEdgeFeature = std::max(m_header.maxEdgeFeature, mesh.edgeFeature(e));
      }
    }
  }
}

void MeshWriter::addSet(unsigned int number) {
  TexCoordSet& set = m_sets.emplace_back();
  set.number = number;
  set.coords.reserve(m_mesh.numTexCoords(number));
  set.newIndices.resize(std::size_t(m_mesh.maxTexCoordId(number)) + 1);
  for (auto coord = m_mesh.texCoordStart(number); !coord.stop(); ++coord) {
    set.newIndices[coord.index()] = static_cast<std::uint32_t>(set.coords.size());
    set.coords.push_back(*coord);
  }
}

void MeshWriter::writeOffsets(PayloadWriter& out, NURBSSurface const& surface,
                              TexCoordSet const& set) const {
  Array<std::uint32_t> pointOf(set.coords.size(), NO_ID);
  for (unsigned int t : m_triangles) {
    Corners const& coords = m_mesh.texCoordTriIndices(t, set.number);
    for (int c = 0; c < 3; ++c) {
      if (coords[c] < set.newIndices.size()) {
        pointOf[set.newIndices[coords[c]]] = m_mesh.edgeStart(3 * t + c);
      }
    }
  }
  Array<Vec3<float>> offsets(set.coords.size());
  auto const onSurface = static_cast<float>(ON_SURFACE * unitOf(surface) * unitOf(surface));
  evaluate(surface, set.coords, [&](std::size_t i, Vec3<float> const& image) {
    Vec3<float> offset = image;
    if (pointOf[i] != NO_ID) offset -= m_mesh.point(pointOf[i]);
    if (!(offset.squaredLength() < onSurface)) offsets[i] = offset;
  });
  for (int c = 0; c < 3; ++c) {
    out.run<float>(offsets.size(), [&](std::size_t i) { return offsets[i][c]; });
  }
}

Array<unsigned char> MeshWriter::write(NURBSSurface const& surface) {
  PayloadWriter out;
  out.value(m_header);
  if (m_triangles.empty()) return out.array();
  for (TexCoordSet const& set : m_sets) out.integer(set.number, 1);
  for (TexCoordSet const& set : m_sets) out.value(static_cast<std::uint32_t>(set.coords.size()));
  for (TexCoordSet const& set : m_sets) {
    for (int c : {0, 1}) {
      out.run<float>(set.coords.size(), [&](std::size_t i) { return set.coords[i][c]; });
    }
  }
  for (TexCoordSet const& set : m_sets) {
    if (set.number == m_header.referenceSet) writeOffsets(out, surface, set);
  }
  for (TexCoordSet const& set : m_sets) {
    out.column(3 * m_triangles.size(), narrowestWidth(set.coords.size()), [&](std::size_t i) {
      // A corner without a texture coordinate gets index 0, because readers expect one for every
      // corner.
      unsigned int const coord = m_mesh.texCoordTriIndices(m_triangles[i / 3], set.number)[i % 3];
      return coord < set.newIndices.size() ? set.newIndices[coord] : 0;
    });
  }
  if (m_header.maxChart != NO_ID) {
    writeDifferences(
        out, m_triangles.size(), narrowestWidth(m_header.maxChart),
        [&](std::size_t i) { return m_mesh.getChartIdx(m_triangles[i], m_header.referenceSet); });
  }
  if (m_header.maxEdgeFeature != 0) {
    writeDifferences(
        out, 3 * m_triangles.size(), narrowestWidth(m_header.maxEdgeFeature),
        [&](std::size_t i) { return m_mesh.edgeFeature(3 * m_triangles[i / 3] + i % 3); });
  }
  return out.array();
}

/// The contents of a stored mesh.
class MeshRecords {
 public:
  explicit MeshRecords(PayloadReader& in);
  /// Fills a mesh, which must be empty except for its arrays of points and triangles.
  void build(RawMesh& mesh, NURBSSurface const& surface) const;

 private:
  struct TexCoordSet {
    unsigned int number;
    Array<Vec2<float>> coords;
    Array<std::uint32_t> corners;
  };

  void readSets(PayloadReader& in);

  MeshHeader m_header;
  Array<TexCoordSet> m_sets;
  TexCoordSet const* m_reference = nullptr;
  Array<Vec3<float>> m_offsets;
  Array<std::uint32_t> m_charts, m_edgeFeatures;
};

MeshRecords::MeshRecords(PayloadReader& in) {
  unsigned char* const header = reinterpret_cast<unsigned char*>(&m_header);
  auto const start = in.bytes(OLD_HEADER_SIZE);
  std::copy(start.begin(), start.end(), header);
  if (m_header.version < 1 || m_header.version > 2) in.refuse();
  m_header.maxEdgeFeature = m_header.version == 2 ? in.value<std::uint32_t>() : 0;
  if (!in.isGood() || m_header.numTriangles == 0) return;
  readSets(in);
  if (!in.isGood()) return;
  std::size_t const numTriangles = m_header.numTriangles;
  if (m_header.maxChart != NO_ID) {
    m_charts = readDifferences(in, numTriangles, narrowestWidth(m_header.maxChart));
  }
  if (m_header.maxEdgeFeature != 0) {
    m_edgeFeatures = readDifferences(in, 3 * numTriangles, narrowestWidth(m_header.maxEdgeFeature));
  }
}

void MeshRecords::readSets(PayloadReader& in) {
  auto const numbers = in.column(m_header.numSets, 1), counts = in.column(m_header.numSets, 4);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    bool const rises = i == 0 || numbers[i] > numbers[i - 1];
    if (!rises || numbers[i] >= NUM_TEX_COORD_SETS || !in.has(counts[i], 8)) return in.refuse();
    TexCoordSet& set = m_sets.emplace_back();
    set.number = numbers[i];
    set.coords.resize(counts[i]);
    for (int c : {0, 1}) {
      in.run<float>(counts[i], [&](std::size_t k, float x) { set.coords[k][c] = x; });
    }
  }
  for (TexCoordSet const& set : m_sets) {
    if (set.number == m_header.referenceSet) m_reference = &set;
  }
  if (!m_reference || !in.has(m_reference->coords.size(), 12)) return in.refuse();
  m_offsets.resize(m_reference->coords.size());
  for (int c = 0; c < 3; ++c) {
    in.run<float>(m_offsets.size(), [&](std::size_t k, float x) { m_offsets[k][c] = x; });
  }
  for (TexCoordSet& set : m_sets) {
    set.corners =
        in.column(3 * std::size_t(m_header.numTriangles), narrowestWidth(set.coords.size()));
    for (std::uint32_t corner : set.corners) {
      if (corner >= set.coords.size()) return in.refuse();
    }
  }
}

void MeshRecords::build(RawMesh& mesh, NURBSSurface const& surface) const {
  unsigned int const numTriangles = m_header.numTriangles;
  if (numTriangles == 0) return;
  auto const corners = [](TexCoordSet const& set, unsigned int t) {
    return Corners(set.corners[3 * t], set.corners[3 * t + 1], set.corners[3 * t + 2]);
  };
  // The mesh is empty, so new ids begin at 0. The texture coordinates are added before the points,
  // because adding a point would create texture coordinates for it.
  for (TexCoordSet const& set : m_sets) {
    mesh.createTexCoordIndices(set.number);
    mesh.reserveTexCoords(static_cast<unsigned int>(set.coords.size()), set.number);
    for (Vec2<float> const& coord : set.coords) mesh.addTexCoord(coord, set.number);
  }
  evaluate(surface, m_reference->coords, [&](std::size_t i, Vec3<float> const& onSurface) {
    mesh.addPoint(onSurface - m_offsets[i]);
  });
  mesh.reserveTriangles(numTriangles);
  for (unsigned int t = 0; t < numTriangles; ++t) mesh.addTriangle(corners(*m_reference, t));
  for (TexCoordSet const& set : m_sets) {
    for (unsigned int t = 0; t < numTriangles; ++t) {
      mesh.setTexCoordIndices(t, corners(set, t), set.number, false);
    }
  }
  unsigned int const reference = m_reference->number;
  mesh.createChartIdxArray(reference);
  for (unsigned int t = 0; t < numTriangles; ++t) {
    mesh.setChartIdx(t, reference, m_charts.empty() ? 0 : m_charts[t]);
  }
  if (m_edgeFeatures.empty()) return;
  mesh.createEdgeFeatures();
  for (unsigned int e = 0; e < 3 * numTriangles; ++e) mesh.setEdgeFeature(e, m_edgeFeatures[e]);
}

}  // namespace

void BodyChunk::encodeBodyUvs(UvArrays const& uvs, bool multiChunk) const {
  PayloadWriter out;
  auto const writeSize = [&](auto const& list) {
    out.value(static_cast<std::uint32_t>(list.size()));
  };
  out.value(BODY_UVS_VERSION);
  writeSize(uvs);
  for (auto const& [key, arrays] : uvs) {
    out.value(key);
    writeSize(arrays);
    for (std::vector<float> const& values : arrays) {
      writeSize(values);
      out.run<float>(values.size(), [&](std::size_t i) { return values[i]; });
    }
  }
  out.zeros(SPARE_BYTES);
  store(BODY_UVS, out.bytes(), multiChunk);
}

bool BodyChunk::decodeBodyUvs(UvArrays& uvs) const {
  if (!hasBlock(BODY_UVS)) return true;
  Array<unsigned char> payload;
  if (!load(BODY_UVS, payload)) return false;
  PayloadReader in(payload);
  if (in.value<std::uint32_t>() != BODY_UVS_VERSION) return false;
  UvArrays read;
  for (auto n = in.value<std::uint32_t>(); n > 0 && in.isGood(); --n) {
    std::vector<std::vector<float>>& arrays = read[in.value<std::uint32_t>()];
    std::size_t const numArrays = in.value<std::uint32_t>();
    if (!in.has(numArrays, 4)) return false;
    arrays.resize(numArrays);
    for (std::vector<float>& values : arrays) {
      std::size_t const count = in.value<std::uint32_t>();
      if (!in.has(count, sizeof(float))) return false;
      values.resize(count);
      in.run<float>(count, [&](std::size_t i, float value) { values[i] = value; });
    }
  }
  if (!in.isGood()) return false;
  for (auto& [key, arrays] : read) uvs[key] = std::move(arrays);
  return true;
}

bool BodyChunk::encodeReferenceUVs(Body::Face& face, RawMesh const& mesh, unsigned int uvSet) {
  face.compactReferenceUVs() = MeshWriter(mesh, uvSet).write(*face.surface());
  return true;
}

bool BodyChunk::decodeReferenceUVs(RawMesh& mesh, Body::Face const& face) {
  mesh.clear();
  mesh.createPoints();
  mesh.createTriangles();
  if (face.compactReferenceUVs().empty()) return true;
  PayloadReader in(face.compactReferenceUVs());
  MeshRecords const records(in);
  if (in.isGood()) records.build(mesh, *face.surface());
  return in.isGood();
}

void BodyChunk::encodeReferenceUVs(Body const& body) const {
  PayloadWriter out;
  std::size_t total = 0;
  out.value(REFERENCE_UVS_VERSION);
  out.value(static_cast<std::uint32_t>(body.numFaces()));
  for (int i = 0; i < body.numFaces(); ++i) {
    std::size_t const size = body.face(i)->compactReferenceUVs().size();
    out.value(static_cast<std::uint32_t>(size));
    total += size;
  }
  for (int i = 0; i < body.numFaces(); ++i) {
    auto const& record = body.face(i)->compactReferenceUVs();
    out.copy(record.data(), record.size());
  }
  // If no face has a mesh, no block is stored.
  store(REFERENCE_UVS, out.bytes().first(total > 0 ? out.bytes().size() : 0), true);
}

bool BodyChunk::decodeReferenceUVs(Body& body) const {
  std::size_t const numFaces = body.numFaces();
  if (!hasBlock(REFERENCE_UVS)) {
    for (std::size_t i = 0; i < numFaces; ++i) body.face(int(i))->compactReferenceUVs().clear();
    return true;
  }
  Array<unsigned char> payload;
  if (!load(REFERENCE_UVS, payload)) return false;
  PayloadReader in(payload);
  auto const version = in.value<std::uint32_t>();
  if (version < 1 || version > NEWEST_REFERENCE_UVS_READ) return false;
  if (in.value<std::uint32_t>() != numFaces) return false;
  auto const sizes = in.column(numFaces, 4);
  std::size_t total = 0;
  for (std::uint32_t size : sizes) total += size;
  if (!in.has(total, 1)) return false;
  for (std::size_t i = 0; i < numFaces; ++i) {
    auto const record = in.bytes(sizes[i]);
    body.face(int(i))->compactReferenceUVs().assign(record.begin(), record.end());
  }
  return true;
}

}  // namespace pxg::geometry
