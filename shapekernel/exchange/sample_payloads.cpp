// The payloads of data that the tessellation has computed for a body: samples of surfaces and
// segments, and arc lengths of surfaces. The data doesn't name the surface or segment that it
// belongs to. It is stored in the order of the faces, loops and segments.

#include <unordered_set>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/payload_reader.h"

namespace pxg::geometry {

namespace {

using Surface = Body::Surface;
using Segment = Body::TrimLoopSegment;
using Sample = Face::TrimLoopSegmentSample;

constexpr int VERSION = 4;
constexpr int NEWEST_READ = 5;
constexpr std::size_t SPARE_BYTES = 1024;

/// The lowest 4 bits of a sample's flags are stored, so that one byte holds the flags of two
/// samples.
constexpr unsigned int STORED_FLAGS = 15;

struct HeaderSampleData {
  std::int32_t version = VERSION;
  std::uint32_t numSurfaces = 0;
  std::uint32_t numSegments = 0;
  std::uint32_t numSampleSlots = 0;  // the largest number of slots of any segment
  std::int32_t surfaceCountSize = 0;
  std::int32_t segmentCountSize = 0;
};

struct HeaderArcLengthParamsData {
  std::int32_t version = VERSION;
  std::uint32_t numSurfaces = 0;
  std::uint32_t numSegments = 0;
  std::int32_t surfaceCountSize = 0;
  std::int32_t segmentCountSize = 0;
};

Array<Surface const*> distinctSurfaces(Body const& body) {
  Array<Surface const*> surfaces;
  std::unordered_set<Surface const*> seen;
  for (int i = 0; i < body.numFaces(); ++i) {
    Surface const* const surface = body.face(i)->surface();
    if (seen.insert(surface).second) surfaces.push_back(surface);
  }
  return surfaces;
}

/// Returns the segments of all faces in the order in which they are stored: loop by loop, then the
/// UV cuts of the face.
Array<Segment const*> segmentsOf(Body const& body, bool withUvCuts) {
  Array<Segment const*> segments;
  auto const add = [&](Segment const& segment) { segments.push_back(&segment); };
  for (int f = 0; f < body.numFaces(); ++f) {
    Body::Face const& face = *body.face(f);
    forEachSegment(face, add);
    if (!withUvCuts) continue;
    for (int i = 0; i < face.uvCutSegments()->numSegments(); ++i) {
      add(*face.uvCutSegments()->segment(i));
    }
  }
  return segments;
}

/// Return the samples in a slot, or an empty array if the object has fewer slots.
Array<double> const& slotOf(Surface const& surface, int axis, int slot) {
  static Array<double> const none;
  if (slot >= surface.numSampleSlots()) return none;
  return axis == 0 ? surface.sampleSlotU(slot) : surface.sampleSlotV(slot);
}

Array<Sample> const& slotOf(Segment const& segment, int slot) {
  static Array<Sample> const none;
  return slot < segment.numSampleSlots() ? segment.sampleSlot(slot) : none;
}

void writeValues(PayloadWriter& out, Array<double> const& values) {
  out.run<float>(values.size(), [&](std::size_t i) { return values[i]; });
}

/// Reads several lists of values at once, each of them written by writeValues, and returns them one
/// after the other.
class ValueRuns {
 public:
  ValueRuns(PayloadReader& in, std::size_t numRuns, int countWidth)
      : m_counts(in.column(numRuns, countWidth)) {
    std::size_t total = 0;
    for (std::uint32_t count : m_counts) total += count;
    if (!in.has(total, sizeof(float))) return;
    m_values.resize(total);
    double* values = m_values.data();
    for (std::uint32_t count : m_counts) {
      in.run<float>(count, [&](std::size_t i, float value) { values[i] = value; });
      values += count;
    }
  }

  /// Copies the next list to `values`.
  void takeNext(Array<double>& values) {
    double const* const from = m_values.data() + m_firstValue;
    std::uint32_t const count = m_counts[m_next++];
    values.assign(from, from + count);
    m_firstValue += count;
  }

 private:
  Array<std::uint32_t> m_counts;
  Array<double> m_values;
  std::size_t m_next = 0, m_firstValue = 0;
};

/// Calls use(slot) for the slots of all surfaces. For each surface, those of u come first, then
/// those of v.
template <typename Use>
void forEachSlot(Array<Surface const*> const& surfaces, int numSlots, Use use) {
  for (Surface const* surface : surfaces) {
    for (int axis : {0, 1}) {
      for (int k = 0; k < numSlots; ++k) use(slotOf(*surface, axis, k));
    }
  }
}

template <typename Use>
void forEachSlot(Array<Segment const*> const& segments, int numSlots, Use use) {
  for (Segment const* segment : segments) {
    for (int k = 0; k < numSlots; ++k) use(slotOf(*segment, k));
  }
}

template <typename Owner>
int countWidth(Array<Owner const*> const& owners, int numSlots) {
  std::size_t largest = 0;
  forEachSlot(owners, numSlots,
              [&](auto const& slot) { largest = std::max(largest, slot.size()); });
  return narrowestWidth(largest);
}

void writeSegmentSamples(PayloadWriter& out, HeaderSampleData const& header,
                         Array<Segment const*> const& segments) {
  auto const forEach = [&](auto write) { forEachSlot(segments, header.numSampleSlots, write); };
  forEach([&](Array<Sample> const& slot) {
    out.integer(static_cast<std::uint32_t>(slot.size()), header.segmentCountSize);
  });
  forEach([&](Array<Sample> const& slot) {
    auto const flags = [&](std::size_t i) {
      return i < slot.size() ? slot[i].flags() & STORED_FLAGS : 0;
    };
    out.column((slot.size() + 1) / 2, 1,
               [&](std::size_t j) { return flags(2 * j) << 4 | flags(2 * j + 1); });
  });
  forEach([&](Array<Sample> const& slot) {
    out.run<float>(slot.size(), [&](std::size_t i) { return slot[i].t(); });
  });
  forEach([&](Array<Sample> const& slot) {
    for (int c : {0, 1}) {
      out.run<double>(slot.size(), [&](std::size_t i) { return slot[i].point2D()[c]; });
    }
  });
}

/// The stored data of one sample.
struct SampleRecord {
  unsigned int flags;
  double t;
  Vec2<double> uv;
};

struct SegmentRecords {
  Array<std::uint32_t> counts;  // number of samples in each slot
  Array<SampleRecord> samples;

  void read(PayloadReader& in, HeaderSampleData const& header);
  void apply(Array<Segment const*> const& segments, int numSlots) const;
};

void SegmentRecords::read(PayloadReader& in, HeaderSampleData const& header) {
  std::size_t total = 0;
  counts =
      in.column(std::size_t(header.numSegments) * header.numSampleSlots, header.segmentCountSize);
  for (std::uint32_t count : counts) total += count;
  if (!in.has(total, 20)) return;
  samples.resize(total);
  auto const forEach = [&](auto readSlot) {
    SampleRecord* slot = samples.data();
    for (std::uint32_t count : counts) {
      readSlot(slot, count);
      slot += count;
    }
  };
  forEach([&](SampleRecord* slot, std::uint32_t count) {
    auto const bytes = in.bytes((std::size_t(count) + 1) / 2);
    for (std::size_t i = 0; i < 2 * bytes.size() && i < count; ++i) {
      slot[i].flags = i % 2 == 0 ? bytes[i / 2] >> 4 : bytes[i / 2] & STORED_FLAGS;
    }
  });
  forEach([&](SampleRecord* slot, std::uint32_t count) {
    in.run<float>(count, [&](std::size_t i, float t) { slot[i].t = t; });
  });
  forEach([&](SampleRecord* slot, std::uint32_t count) {
    for (int c : {0, 1}) {
      in.run<double>(count, [&](std::size_t i, double x) { slot[i].uv[c] = x; });
    }
  });
}

/// Sets the samples of the segments. Their points in space are not stored, but evaluated on the
/// surfaces.
void SegmentRecords::apply(Array<Segment const*> const& segments, int numSlots) const {
  SampleRecord const* record = samples.data();
  std::uint32_t const* count = counts.data();
  for (Segment const* segment : segments) {
    segment->clearSamples();
    segment->setNumSampleSlots(numSlots);
    for (int k = 0; k < numSlots && !counts.empty(); ++k) {
      Array<Sample>& slot = segment->sampleSlot(k);
      slot.reserve(*count);
      for (SampleRecord const* const end = record + *count++; record < end; ++record) {
        Vec3<double> point;
        segment->surface()->eval(point, record->uv);
        Sample& sample = slot.emplace_back(record->t, record->uv, point);
        sample.setOnIsoline(record->flags & 1);
        sample.setMandatory(record->flags & 2);
        sample.setEndSample(record->flags & 4);
        sample.setSegOnDomainBoundary(record->flags & 8);
      }
    }
  }
}

/// Speeds up the evaluation of the surfaces for as long as this object exists, by enabling
/// EVAL_NURBS: lists in which each knot is repeated as often as its multiplicity. Surfaces for
/// which it was enabled before keep it.
class UnrolledKnots {
 public:
  explicit UnrolledKnots(Array<Surface const*> const& surfaces) {
    for (Surface const* surface : surfaces) {
      if (surface->enableEvaluation(ParametricBase::EVAL_NURBS)) m_surfaces.push_back(surface);
    }
  }
  ~UnrolledKnots() {
    for (Surface const* surface : m_surfaces) {
      surface->disableEvaluation(ParametricBase::EVAL_NURBS);
    }
  }
  UnrolledKnots(UnrolledKnots const&) = delete;
  UnrolledKnots& operator=(UnrolledKnots const&) = delete;

 private:
  Array<Surface const*> m_surfaces;
};

}  // namespace

void BodyChunk::encodeSamples(Body const& body, bool multiChunk) const {
  auto const surfaces = distinctSurfaces(body);
  auto const segments = segmentsOf(body, true);
  HeaderSampleData header;
  header.numSurfaces = static_cast<std::uint32_t>(surfaces.size());
  header.numSegments = static_cast<std::uint32_t>(segments.size());
  int numSlots = 0;
  for (Segment const* segment : segments) numSlots = std::max(numSlots, segment->numSampleSlots());
  header.numSampleSlots = numSlots;
  if (body.numFaces() > 0) {
    header.surfaceCountSize = countWidth(surfaces, numSlots);
    header.segmentCountSize = countWidth(segments, numSlots);
  }

  PayloadWriter out;
  out.value(header);
  forEachSlot(surfaces, numSlots, [&](Array<double> const& slot) {
    out.integer(static_cast<std::uint32_t>(slot.size()), header.surfaceCountSize);
  });
  forEachSlot(surfaces, numSlots, [&](Array<double> const& slot) { writeValues(out, slot); });
  writeSegmentSamples(out, header, segments);
  out.zeros(SPARE_BYTES + segments.size() * numSlots);
  store(SAMPLES, out.bytes(), multiChunk);
}

bool BodyChunk::decodeSamples(Body& body) const {
  if (!hasBlock(SAMPLES)) return true;
  Array<unsigned char> payload;
  if (!load(SAMPLES, payload)) return false;
  PayloadReader in(payload);
  auto const header = in.value<HeaderSampleData>();
  auto const surfaces = distinctSurfaces(body);
  if (header.version < 1 || header.version > NEWEST_READ) return false;
  if (header.numSurfaces != surfaces.size()) return false;

  std::size_t const numSlots = header.numSampleSlots;
  if (numSlots > 0 && !surfaces.empty() && !in.has(numSlots, 2 * surfaces.size())) return false;
  ValueRuns values(in, 2 * numSlots * surfaces.size(), header.surfaceCountSize);
  auto const segments = segmentsOf(body, true);
  // Each segment of the body gets numSlots slots below, even if its samples aren't read because the
  // file was written for another number of segments. A damaged file could name a number of slots
  // that fills the memory. So the payload must contain at least one byte for each slot.
  if (header.version >= 2 && !in.has(segments.size(), numSlots)) return false;
  SegmentRecords samples;
  if (header.version >= 2 && header.numSegments == segments.size()) samples.read(in, header);
  if (!in.isGood()) return false;

  for (Surface const* surface : surfaces) {
    surface->setNumSampleSlots(static_cast<int>(numSlots));
    for (std::size_t k = 0; k < numSlots; ++k) values.takeNext(surface->sampleSlotU(int(k)));
    for (std::size_t k = 0; k < numSlots; ++k) values.takeNext(surface->sampleSlotV(int(k)));
  }
  if (header.version >= 2) {
    UnrolledKnots const unrolled(surfaces);
    samples.apply(segments, static_cast<int>(numSlots));
  }
  return true;
}

void BodyChunk::encodeArcLengthParams(Body const& body) const {
  HeaderArcLengthParamsData header;
  header.numSurfaces = static_cast<std::uint32_t>(body.numFaces());
  header.numSegments = static_cast<std::uint32_t>(segmentsOf(body, false).size());
  // A surface that several faces share is written for each of them.
  auto const forEachDirection = [&](auto write) {
    for (int i = 0; i < body.numFaces(); ++i) {
      write(body.face(i)->surface()->arcLengthSamplesU());
      write(body.face(i)->surface()->arcLengthSamplesV());
    }
  };
  std::size_t largest = 0;
  forEachDirection([&](auto const& values) { largest = std::max(largest, values.size()); });
  if (body.numFaces() > 0) {
    header.surfaceCountSize = narrowestWidth(largest);
    header.segmentCountSize = 1;
  }

  PayloadWriter out;
  out.value(header);
  forEachDirection([&](auto const& values) {
    out.integer(static_cast<std::uint32_t>(values.size()), header.surfaceCountSize);
  });
  forEachDirection([&](auto const& values) { writeValues(out, values); });
  // The format reserves space for arc lengths of segments, but they are never stored.
  out.zeros(std::size_t(header.numSegments) * (header.segmentCountSize + 4));
  out.zeros(SPARE_BYTES + 4 * std::size_t(header.numSurfaces));
  store(ARC_LENGTH_PARAMS, out.bytes(), true);
}

bool BodyChunk::decodeArcLengthParams(Body& body) const {
  if (!hasBlock(ARC_LENGTH_PARAMS)) return true;
  Array<unsigned char> payload;
  if (!load(ARC_LENGTH_PARAMS, payload)) return false;
  PayloadReader in(payload);
  auto const header = in.value<HeaderArcLengthParamsData>();
  if (header.version < 1 || header.version > NEWEST_READ) return false;
  if (header.numSurfaces != static_cast<std::uint32_t>(body.numFaces())) return false;
  ValueRuns values(in, 2 * std::size_t(header.numSurfaces), header.surfaceCountSize);
  if (!in.isGood()) return false;
  for (int i = 0; i < body.numFaces(); ++i) {
    values.takeNext(body.face(i)->surface()->arcLengthSamplesU());
    values.takeNext(body.face(i)->surface()->arcLengthSamplesV());
  }
  return true;
}

}  // namespace pxg::geometry
