// The payload of a body: a header with numbers of elements and widths of integers, then the faces,
// surfaces, segments in the domains, curves in space, shell transforms, and the CAD identifier.
//
// Elements refer to each other by index. Surfaces are numbered in the order in which they first
// appear. Segments are numbered face by face: first those of the loops, then the UV cuts. Reading
// first fills plain records. The body is only built if all of them are valid.

#include "shapekernel/brep/body_face.h"
#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/surface_records.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

using Segment = Body::TrimLoopSegment;
using Curve3D = Face::TrimLoopSegment3D;

// Flags of a segment, in addition to those of curves.
constexpr unsigned int HAS_CURVE_3D = 8;
// A segment has an entry in the column of neighbor indices exactly if this bit is set, so the bit
// and the column have to stay in step.
constexpr unsigned int HAS_NEIGHBOR = 0x10;
// Is set together with HAS_NEIGHBOR, because it describes the relation to that neighbor.
constexpr unsigned int SAME_ORIENTATION = 0x20;

// Flags of a face.
constexpr unsigned int A_SIDE = 1;
constexpr unsigned int VISIBLE = 2;

/// The header at the start of the payload, with numbers of elements and widths of integers.
struct HeaderBodyData {
  // The writer keeps this default, so it is also the version of new payloads. Raise it when the
  // layout changes, and let the reader test for the new number.
  std::int32_t version = 5;
  std::uint32_t numShells = 0;
  std::uint32_t numSurfaces = 0;
  std::uint32_t numFaces = 0;
  std::uint32_t numSegments = 0;
  std::uint32_t numCurves3D = 0;
  std::uint32_t reserved = 0;
  std::uint32_t numShellEvalTransforms = 0;
  // Widths of the integer columns, in bytes.
  std::uint8_t surfaceIdxSize = 1;
  std::uint8_t loopCountSize = 1;
  // Is used for the number of segments in a loop and also for the number of UV cuts of a face.
  std::uint8_t segmentCountSize = 1;
  std::uint8_t segmentIdxSize = 1;
  // The writer leaves the widths of all flags at one byte. A new flag above 0x80 would need a
  // wider column.
  std::uint8_t faceFlagsSize = 1;
  std::uint8_t surfaceFlagsSize = 1;
  std::uint8_t segmentFlagsSize = 1;
  std::uint8_t curve3DFlagsSize = 1;
  std::uint8_t surfaceNumSize = 1;
  std::uint8_t segmentNumSize = 1;
  std::uint8_t curve3DNumSize = 1;
  std::uint8_t surfaceDegreeSize = 1;
  std::uint8_t segmentDegreeSize = 1;
  std::uint8_t curve3DDegreeSize = 1;
  std::uint8_t padding[2] = {};

  RecordWidths surfaceWidths() const {
    return {surfaceDegreeSize, surfaceFlagsSize, surfaceNumSize};
  }
  RecordWidths segmentWidths() const {
    return {segmentDegreeSize, segmentFlagsSize, segmentNumSize};
  }
  RecordWidths curve3DWidths() const {
    return {curve3DDegreeSize, curve3DFlagsSize, curve3DNumSize};
  }
};
// Eight integers of 4 bytes, 14 widths of one byte and 2 bytes of padding make 48. The header is
// stored as raw bytes, so a change of its size or order would make existing payloads unreadable.
static_assert(sizeof(HeaderBodyData) == 48);

/// Reads the header. Version 1 stored only the first four widths of integers, surfaceIdxSize to
/// segmentIdxSize, and used four bytes for each of these widths. All other integers had fixed
/// widths.
HeaderBodyData readHeader(PayloadReader& in) {
  // Reading 48 bytes also fits version 1, as its four widths of 4 bytes fill the same 16 bytes as
  // the later widths and the padding.
  auto header = in.value<HeaderBodyData>();
  if (header.version != 1) return header;
  std::uint32_t widths[4];
  // The widths start at byte 32, after eight integers of 4 bytes. Copying them out first matters,
  // because the assignments below overwrite the same bytes.
  std::memcpy(widths, reinterpret_cast<char const*>(&header) + 32, sizeof(widths));
  // Rounds a width of 3 or more up to 4 before it is cut to one byte. Without this, 256 would turn
  // into 0.
  auto const narrow = [](std::uint32_t width) -> std::uint8_t { return width > 2 ? 4 : width; };
  header.surfaceIdxSize = narrow(widths[0]);
  header.loopCountSize = narrow(widths[1]);
  header.segmentCountSize = narrow(widths[2]);
  header.segmentIdxSize = narrow(widths[3]);
  header.faceFlagsSize = header.surfaceFlagsSize = header.segmentFlagsSize = 1;
  header.surfaceNumSize = header.segmentNumSize = header.curve3DNumSize = 2;
  header.surfaceDegreeSize = header.segmentDegreeSize = header.curve3DDegreeSize = 1;
  header.curve3DFlagsSize = 1;
  return header;
}

/// Gives an index to each surface, shell and segment of a body. Curves in space are only collected
/// for the segments of loops, not for UV cuts.
struct Numbering {
  // Keeps pointers into the body, so the body must outlive this object and stay unchanged while it
  // is in use.
  explicit Numbering(Body const& body);

  HeaderBodyData header;
  Array<Body::Face const*> faces;
  // shellIds has the distinct ids in order of first appearance, and shellOfFace has a position in
  // that list for each face. Faces with the shell ids 7, 9, 7 give {7, 9} and {0, 1, 0}.
  Array<std::uint32_t> shellIds, shellOfFace;
  Array<Body::Surface const*> surfaces;
  Array<std::uint32_t> surfaceOfFace;
  SurfaceNumbers surfaceNumbers;
  Array<Segment const*> segments;
  // Runs parallel to segments, as curve3DFlags does to curves3D. The lists of a pair must grow
  // together.
  Array<unsigned int> segmentFlags;
  std::unordered_map<Segment const*, std::uint32_t> segmentNumbers;
  Array<Curve3D const*> curves3D;
  Array<unsigned int> curve3DFlags;
  // The map is sorted by id, so the two passes in encodeBody, one for ids and one for matrices,
  // have the same order.
  std::map<std::uint32_t, math::Mat4<double> const*> shellTransforms;

 private:
  void addSegments(Body::TrimLoop const& loop, bool areUvCuts);
  void setWidths(std::size_t mostLoops, std::size_t mostSegments);
};

Numbering::Numbering(Body const& body) {
  std::size_t mostLoops = 0, mostSegments = 0;
  std::unordered_map<std::uint32_t, std::uint32_t> shellNumbers;
  for (int f = 0; f < body.numFaces(); ++f) {
    Body::Face const& face = *body.face(f);
    faces.push_back(&face);
    // An entry that already exists is left as it is, so a shared surface keeps its first number.
    // Three faces with the surfaces S, T, S get 0, 1, 0.
    auto const [surface, isNewSurface] =
        surfaceNumbers.try_emplace(face.surface(), static_cast<unsigned int>(surfaces.size()));
    if (isNewSurface) surfaces.push_back(face.surface());
    surfaceOfFace.push_back(surface->second);
    auto const [shell, isNewShell] =
        shellNumbers.try_emplace(face.shellId(), static_cast<std::uint32_t>(shellIds.size()));
    if (isNewShell) shellIds.push_back(face.shellId());
    shellOfFace.push_back(shell->second);

    mostLoops = std::max<std::size_t>(mostLoops, face.numTrimmingLoops());
    // Runs one step past the last trimming loop, and this extra step handles the UV cuts. With two
    // loops, l = 0 and 1 are the loops and l = 2 is the cuts. The order sets the segment numbers,
    // so build has to follow it.
    for (int l = 0; l <= face.numTrimmingLoops(); ++l) {
      bool const areUvCuts = l == face.numTrimmingLoops();
      Body::TrimLoop const& loop = areUvCuts ? *face.uvCutSegments() : *face.trimmingLoop(l);
      mostSegments = std::max<std::size_t>(mostSegments, loop.numSegments());
      addSegments(loop, areUvCuts);
    }
  }
  segmentNumbers.reserve(segments.size());
  for (std::size_t i = 0; i < segments.size(); ++i) {
    // If a segment occurred twice, its first number would stay.
    segmentNumbers.try_emplace(segments[i], static_cast<std::uint32_t>(i));
  }
  for (auto const& [id, transform] : body.shellEvalTransforms()) {
    // A transform is left out if no face belongs to its shell.
    if (isWorthStoring(transform) && shellNumbers.count(id)) {
      shellTransforms[id] = &transform->matrix();
    }
  }
  // Has to come last, since the widths depend on the complete lists and on both maxima.
  setWidths(mostLoops, mostSegments);
}

void Numbering::addSegments(Body::TrimLoop const& loop, bool areUvCuts) {
  for (int i = 0; i < loop.numSegments(); ++i) {
    Segment const& segment = *loop.segment(i);
    unsigned int flags = curveFlags(segment);
    if (segment.neighbor()) {
      flags |= HAS_NEIGHBOR | (segment.hasNeighborSameOrientation() ? SAME_ORIENTATION : 0);
    }
    // Adding a curve and setting its flag go together, so the k-th segment with HAS_CURVE_3D owns
    // curve k. writeSegments relies on this when it writes the curve indices.
    if (segment.curve3D() && !areUvCuts) {
      flags |= HAS_CURVE_3D;
      curves3D.push_back(segment.curve3D());
      curve3DFlags.push_back(curveFlags(*segment.curve3D()));
    }
    segments.push_back(&segment);
    segmentFlags.push_back(flags);
  }
}

void Numbering::setWidths(std::size_t mostLoops, std::size_t mostSegments) {
  // Returns one more than the largest possible number of knots. The widths of integers are chosen
  // from this value. A smaller value could give narrower integers, and so change the stored bytes.
  auto const spare = [](int degree, int numPoints) { return std::size_t(numPoints) + degree + 2; };
  RecordWidths ofSurfaces, ofSegments, ofCurves3D;
  for (Body::Surface const* s : surfaces) {
    // With degree 3 and 4 points, spare gives 4 + 3 + 2 = 9, while a clamped or unclamped knot
    // vector has 4 + 3 + 1 = 8 knots.
    ofSurfaces.raise(s->degreeU(), s->knotMultiplicitiesU(), spare(s->degreeU(), s->numPointsU()));
    ofSurfaces.raise(s->degreeV(), s->knotMultiplicitiesV(), spare(s->degreeV(), s->numPointsV()));
  }
  auto const raise = [&](RecordWidths& widths, auto const& curves) {
    for (auto const* c : curves) {
      widths.raise(c->degree(), c->knotMultiplicities(), spare(c->degree(), c->numPoints()));
    }
  };
  raise(ofSegments, segments);
  raise(ofCurves3D, curves3D);

  auto const size = [](auto const& list) { return static_cast<std::uint32_t>(list.size()); };
  auto const byte = [](int width) { return static_cast<std::uint8_t>(width); };
  header.numShells = size(shellIds);
  header.numSurfaces = size(surfaces);
  header.numFaces = size(faces);
  header.numSegments = size(segments);
  header.numCurves3D = size(curves3D);
  header.numShellEvalTransforms = size(shellTransforms);
  header.surfaceIdxSize = byte(narrowestWidth(surfaces.size()));
  header.segmentIdxSize = byte(narrowestWidth(segments.size()));
  // Adds one to the largest count before choosing the width, as for the segments below. Since the
  // width is stored in the header, the reader doesn't repeat this calculation.
  header.loopCountSize = byte(narrowestWidth(mostLoops + 1));
  header.segmentCountSize = byte(narrowestWidth(mostSegments + 1));
  header.surfaceNumSize = byte(ofSurfaces.count);
  header.segmentNumSize = byte(ofSegments.count);
  header.curve3DNumSize = byte(ofCurves3D.count);
  header.surfaceDegreeSize = byte(ofSurfaces.degree);
  header.segmentDegreeSize = byte(ofSegments.degree);
  header.curve3DDegreeSize = byte(ofCurves3D.degree);
}

// Writes the columns in the order in which readFaces takes them. There are no markers between
// them, so a change on one side has to be made on the other as well.
void writeFaces(PayloadWriter& out, Numbering const& body) {
  HeaderBodyData const& header = body.header;
  auto const& faces = body.faces;
  auto const column = [&](int width, auto get) {
    out.column(faces.size(), width, [&](std::size_t i) { return get(*faces[i]); });
  };
  auto const forEachUvCut = [&](auto write) {
    for (Body::Face const* face : faces) {
      for (int i = 0; i < face->uvCutSegments()->numSegments(); ++i) write(*face, i);
    }
  };
  out.column(header.numShells, 4, [&](std::size_t i) { return body.shellIds[i]; });
  // This width isn't in the header. Writer and reader both derive it from the number of shells,
  // and must do so in the same way.
  out.column(faces.size(), narrowestWidth(header.numShells),
             [&](std::size_t i) { return body.shellOfFace[i]; });
  // Each value is the difference between the surface index and the next expected one. So it is 0
  // for all faces if each has its own surface.
  std::uint32_t next = 0;
  // The function carries next from one call to the next, so it depends on being called once per
  // face in ascending order. A surface that was used before gives a negative difference, which
  // wraps around and is cut to the column width.
  out.column(faces.size(), header.surfaceIdxSize, [&](std::size_t i) {
    std::uint32_t const difference = body.surfaceOfFace[i] - next;
    next = body.surfaceOfFace[i] + 1;
    return difference;
  });
  column(header.faceFlagsSize, [](Body::Face const& face) {
    return (face.isASide() ? A_SIDE : 0) | (face.isVisible() ? VISIBLE : 0);
  });
  column(header.loopCountSize, [](Body::Face const& face) { return face.numTrimmingLoops(); });
  // The reader gets the total length of these columns by adding up the numbers of loops, which is
  // why those come first.
  for (Body::Face const* face : faces) {
    out.column(face->numTrimmingLoops(), header.segmentCountSize,
               [&](std::size_t l) { return face->trimmingLoop(int(l))->numSegments(); });
  }
  column(header.segmentCountSize,
         [](Body::Face const& face) { return face.uvCutSegments()->numSegments(); });
  forEachUvCut([&](Body::Face const& face, int i) {
    out.value(static_cast<float>(face.uvCutSegmentInterval(i).x));
    out.value(static_cast<float>(face.uvCutSegmentInterval(i).y));
  });
  // A separate pass after all intervals, because payloads of version 3 have the intervals but not
  // these indices.
  forEachUvCut([&](Body::Face const& face, int i) { out.value(face.uvCutSegmentUvSetIndex(i)); });
  column(4, [](Body::Face const& face) { return face.getCADIdentifier(); });
}

void writeSegments(PayloadWriter& out, Numbering const& body) {
  int const indexWidth = body.header.segmentIdxSize;
  auto const& segments = body.segments;
  // The flags have to precede the index columns, as the reader needs them to know which segments
  // have an entry.
  writeCurveHeads<Segment>(out, segments, body.segmentFlags, body.header.segmentWidths());
  for (Segment const* segment : segments) {
    // No placeholder is written here. The reader skips the same segments because their
    // HAS_NEIGHBOR bit is missing.
    if (!segment->neighbor()) continue;
    auto const found = body.segmentNumbers.find(segment->neighbor());
    // The neighbor may lie outside the numbered segments, for example if it isn't part of this
    // body. It then has no number, and NO_ID takes its place.
    out.integer(found == body.segmentNumbers.end() ? NO_ID : found->second, indexWidth);
  }
  // Writes 0, 1, 2 and so on, one index for each segment with HAS_CURVE_3D. The width for segment
  // indices is enough, since a segment adds at most one curve.
  out.column(body.curves3D.size(), indexWidth, [](std::size_t i) { return i; });
  writeCurveShapes<Segment>(out, segments);
  out.column(segments.size(), 4, [&](std::size_t i) { return segments[i]->getCADIdentifier(); });
}

/// The stored data of one face.
struct FaceRecord {
  // shellId is the id itself, no longer a position in the list of shells, and surface is the index
  // after the differences have been added up.
  std::uint32_t shellId, surface, flags, numLoops, numUvCuts, cadIdentifier;
};

/// The contents of a payload. They are checked while they are read.
class BodyRecords {
 public:
  // Doesn't throw away the reader's state: the caller has to ask the reader whether all went well
  // before it calls build.
  explicit BodyRecords(PayloadReader& in);
  void build(Body& body) const;

 private:
  struct UvCut {
    float start = 0, end = 1;
    // Stays 0 for payloads of version 3, which have UV cuts but no index of a UV set.
    std::uint32_t uvSet = 0;
  };

  void readFaces(PayloadReader& in);
  void readSegments(PayloadReader& in);
  void readShellTransforms(PayloadReader& in);
  void setSegment(std::size_t i, Segment& segment, Array<SmartPtr<Curve3D>>& curves3D,
                  std::size_t& numCurves3D) const;
  void link(std::span<Segment* const> segments) const;

  HeaderBodyData m_header;
  Array<FaceRecord> m_faces;
  // One flat list for all faces, so finding the loops of a face means counting through those of
  // the faces before it.
  Array<std::uint32_t> m_segmentCounts;  // number of segments of each loop
  Array<UvCut> m_uvCuts;
  SurfaceRecords m_surfaces;
  CurveRecords<Vec3<double>> m_segments;
  // The first two have an entry for each segment, with NO_ID where the flag is missing. The third
  // is empty before version 5.
  Array<std::uint32_t> m_neighbors, m_curve3DOfSegment, m_segmentCadIdentifiers;
  CurveRecords<Vec4<double>> m_curves3D;
  std::map<std::uint32_t, math::Mat4<double>> m_shellTransforms;
  std::uint32_t m_cadIdentifier = 0;
};

BodyRecords::BodyRecords(PayloadReader& in) : m_header(readHeader(in)) {
  if (m_header.version < 1 || m_header.version > BodyChunk::maxSupportedComprBodyVersion()) {
    in.refuse();
  }
  // Stops before the numbers and widths of a refused header are used.
  if (!in.isGood()) return;
  readFaces(in);
  m_surfaces.read(in, m_header.numSurfaces, m_header.surfaceWidths(), m_header.surfaceIdxSize);
  readSegments(in);
  m_curves3D.readHeads(in, m_header.numCurves3D, m_header.curve3DWidths());
  m_curves3D.readShapes(in);
  readShellTransforms(in);
  if (m_header.version >= 5) m_cadIdentifier = in.value<std::uint32_t>();
}

void BodyRecords::readFaces(PayloadReader& in) {
  std::size_t const numFaces = m_header.numFaces;
  auto const shellIds = in.column(m_header.numShells, 4);
  auto const shells = in.column(numFaces, narrowestWidth(m_header.numShells));
  auto const surfaces = in.column(numFaces, m_header.surfaceIdxSize);
  auto const flags = in.column(numFaces, m_header.faceFlagsSize);
  auto const numLoops = in.column(numFaces, m_header.loopCountSize);
  // The columns are indexed by face below, so they must have been read completely.
  if (!in.isGood()) return;

  m_faces.resize(numFaces);
  // Keeps the sum within the column width, which undoes the wraparound of the stored difference.
  std::uint32_t const mask = m_header.surfaceIdxSize == 1   ? 0xFF
                             : m_header.surfaceIdxSize == 2 ? 0xFFFF
                                                            : 0xFFFFFFFF;
  std::uint32_t next = 0;
  std::size_t totalLoops = 0, totalSegments = 0, totalUvCuts = 0;
  for (std::size_t i = 0; i < numFaces; ++i) {
    // Surfaces 0, 1, 0 in a column of one byte are stored as 0, 0, 254. For the third face next is
    // 2, and (2 + 254) & 0xFF is 0 again.
    std::uint32_t const surface = (next + surfaces[i]) & mask;
    next = surface + 1;
    // After this check, build can use both values as subscripts without testing them again.
    if (shells[i] >= shellIds.size() || surface >= m_header.numSurfaces) return in.refuse();
    m_faces[i] = {shellIds[shells[i]], surface, flags[i], numLoops[i], 0, 0};
    totalLoops += numLoops[i];
  }
  m_segmentCounts = in.column(totalLoops, m_header.segmentCountSize);
  for (std::uint32_t count : m_segmentCounts) totalSegments += count;
  if (m_header.version >= 3) {
    for (FaceRecord& face : m_faces) {
      // Stores the number in the face and adds it to the total in one step.
      totalUvCuts += face.numUvCuts = in.integer(m_header.segmentCountSize);
    }
    // Comes before the resize, so that a wrong number can't cause a huge allocation.
    if (!in.has(totalUvCuts, 2 * sizeof(float))) return;
    m_uvCuts.resize(totalUvCuts);
    for (UvCut& cut : m_uvCuts) {
      cut.start = in.value<float>();
      cut.end = in.value<float>();
    }
  }
  if (m_header.version >= 4) {
    for (UvCut& cut : m_uvCuts) cut.uvSet = in.value<std::uint32_t>();
  }
  if (m_header.version >= 5) {
    for (FaceRecord& face : m_faces) face.cadIdentifier = in.value<std::uint32_t>();
  }
  // build moves a single counter through loops and UV cuts, and uses it as a subscript for the
  // segments. If the counts of the faces added up to more than the header says, it would run past
  // the end.
  if (totalSegments + totalUvCuts != m_header.numSegments) in.refuse();
}

void BodyRecords::readSegments(PayloadReader& in) {
  m_segments.readHeads(in, m_header.numSegments, m_header.segmentWidths());
  auto const readIndices = [&](unsigned int flag) {
    Array<std::uint32_t> indices(m_segments.size(), NO_ID);
    for (std::size_t i = 0; i < indices.size(); ++i) {
      // Reads an index only for a segment with the flag. Reading one for every segment would shift
      // all data that follows.
      if (m_segments.flags(i) & flag) indices[i] = in.integer(m_header.segmentIdxSize);
    }
    return indices;
  };
  // The order of these two calls is that of the stored columns.
  m_neighbors = readIndices(HAS_NEIGHBOR);
  m_curve3DOfSegment = readIndices(HAS_CURVE_3D);
  m_segments.readShapes(in);
  if (m_header.version >= 5) m_segmentCadIdentifiers = in.column(m_segments.size(), 4);
}

void BodyRecords::readShellTransforms(PayloadReader& in) {
  // The ids are read as a whole before the first matrix. If an id occurs twice, the later matrix
  // replaces the earlier one.
  for (std::uint32_t id : in.column(m_header.numShellEvalTransforms, 4)) {
    m_shellTransforms[id] = readMatrix(in);
  }
}

// Creates the elements in stored order and links them at the end. Expects records that were read
// without an error, as it doesn't check the counts again.
void BodyRecords::build(Body& body) const {
  if (m_header.version >= 5) body.setCADIdentifier(m_cadIdentifier);
  // The transforms must be in the body before the faces are created, since each face looks up that
  // of its shell.
  for (auto const& [id, matrix] : m_shellTransforms) {
    SmartPtr<NURBSSurface::EvalTransform> const transform = NURBSSurface::createEvalTransform();
    transform->matrix() = matrix;
    body.setShellEvalTransform(id, transform);
  }
  Array<SmartPtr<Body::Surface>> surfaces(m_header.numSurfaces);
  // Has room for both ways in which setSegment picks a curve: by a stored index, or by counting
  // the segments that have one.
  Array<SmartPtr<Curve3D>> curves3D(std::max(m_curves3D.size(), m_segments.size()));
  // The created trim segments; null where the stored segment is a UV cut.
  Array<Segment*> segments(m_segments.size());
  // These counters run on across all faces and are not reset, as the lists they point into are
  // flat.
  std::size_t loop = 0, segment = 0, uvCut = 0, numCurves3D = 0;
  for (FaceRecord const& record : m_faces) {
    Body::Face& face = *body.createFace(static_cast<unsigned int>(body.numFaces()));
    face.setShellId(record.shellId);
    face.setIsASide(record.flags & A_SIDE);
    face.setVisibility(record.flags & VISIBLE);
    face.setCADIdentifier(record.cadIdentifier);

    // A reference into the table, so the surface that the first face fills is found by later faces
    // with the same index.
    SmartPtr<Body::Surface>& surface = surfaces[record.surface];
    if (surface) {
      face.setSurface(surface);
    } else {
      surface = face.surface();
      m_surfaces.set(record.surface, *surface);
    }
    if (auto const transform = body.shellEvalTransform(record.shellId)) {
      surface->setShellEvalTransform(transform);
    }
    for (std::uint32_t l = 0; l < record.numLoops; ++l) {
      Body::TrimLoop& trimmingLoop = *face.createTrimmingLoop();
      for (std::uint32_t n = m_segmentCounts[loop++]; n > 0; --n, ++segment) {
        segments[segment] = trimmingLoop.createSegment();
        setSegment(segment, *segments[segment], curves3D, numCurves3D);
      }
    }
    // The entry in segments stays null here, but the counter still advances, so that later
    // segments keep their stored numbers.
    for (std::uint32_t i = 0; i < record.numUvCuts; ++i, ++segment, ++uvCut) {
      Face::DomainCurve curve;
      m_segments.set(segment, curve);
      UvCut const& cut = m_uvCuts[uvCut];
      face.createUvCutSegment(curve, cut.start, cut.end, cut.uvSet);
    }
  }
  m_surfaces.link(surfaces);
  // Has to wait until all faces exist, since a neighbor may belong to a later face.
  link(segments);
}

/// Sets one segment. Segments that name the same curve in space share it. Payloads that this
/// library writes contain a separate curve for each segment, even if the segments shared one.
void BodyRecords::setSegment(std::size_t i, Segment& segment, Array<SmartPtr<Curve3D>>& curves3D,
                             std::size_t& numCurves3D) const {
  m_segments.set(i, segment);
  if (!m_segmentCadIdentifiers.empty()) segment.setCADIdentifier(m_segmentCadIdentifiers[i]);
  if (!(m_segments.flags(i) & HAS_CURVE_3D)) return;
  // If a segment doesn't name its curve in space, it gets the next one in order.
  std::size_t const nextIndex = numCurves3D++, named = m_curve3DOfSegment[i];
  // The counter also advances when the stored index is used. With three curves and the stored
  // indices 0, 0 and 9, the segments get the curves 0, 0 and 2.
  std::size_t const record = named < m_curves3D.size() ? named : nextIndex;
  SmartPtr<Curve3D>& curve = curves3D[record];
  if (!curve) {
    curve = Face::createCurve3D();
    // A curve past the end of the stored ones is created but gets no data.
    if (record < m_curves3D.size()) m_curves3D.set(record, *curve);
  }
  segment.setCurve3D(curve.get());
}

void BodyRecords::link(std::span<Segment* const> segments) const {
  for (std::size_t i = 0; i < segments.size(); ++i) {
    if (!segments[i] || !(m_segments.flags(i) & HAS_NEIGHBOR)) continue;
    // An index that is out of range, or that names the segment itself, gives no neighbor. The same
    // holds for the index of a UV cut, whose entry is null.
    Segment* const neighbor = m_neighbors[i] < segments.size() && m_neighbors[i] != i
                                  ? segments[m_neighbors[i]]
                                  : nullptr;
    segments[i]->setNeighbor(neighbor, m_segments.flags(i) & SAME_ORIENTATION);
  }
}

}  // namespace

void BodyChunk::encodeBody(Body const& body, bool multiChunk) const {
  // Numbers everything before the first byte is written, because the header in front already needs
  // all counts and widths.
  Numbering const numbering(body);
  PayloadWriter out;
  out.value(numbering.header);
  writeFaces(out, numbering);
  writeSurfaces(out, numbering.surfaces, numbering.surfaceNumbers, numbering.header.surfaceWidths(),
                numbering.header.surfaceIdxSize);
  writeSegments(out, numbering);
  writeCurveHeads<Curve3D>(out, numbering.curves3D, numbering.curve3DFlags,
                           numbering.header.curve3DWidths());
  writeCurveShapes<Curve3D>(out, numbering.curves3D);
  for (auto const& [id, matrix] : numbering.shellTransforms) out.value(id);
  for (auto const& [id, matrix] : numbering.shellTransforms) writeMatrix(out, *matrix);
  out.value(body.getCADIdentifier());
  store(BODY, out.bytes(), multiChunk);
}

// Returns true with an empty body if there is no such block, and false, also with an empty body,
// if the payload can't be read.
bool BodyChunk::decodeBody(Body& body) const {
  body.clear(false);
  if (!hasBlock(BODY)) return true;
  Array<unsigned char> payload;
  if (!load(BODY, payload)) return false;
  PayloadReader in(payload);
  BodyRecords const records(in);
  // Up to here the body has only been cleared, so a refused payload leaves no partial faces
  // behind.
  if (!in.isGood()) return false;
  try {
    records.build(body);
  } catch (...) {
    // Removes the faces that were built before the exception, then passes it on.
    body.clear(false);
    throw;
  }
  return true;
}

}  // namespace pxg::geometry
