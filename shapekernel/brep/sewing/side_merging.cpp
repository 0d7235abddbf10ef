// Joins consecutive segments that lie on the same side of the domain, in the outer loops of faces.
//
// Segments are split where their neighbours end, so the sides of untrimmed faces consist of many
// pieces. Each run of such pieces is replaced by one straight segment. The segments that are linked
// with these pieces are replaced by one segment, too. The two new segments aren't linked with each
// other; the next search for neighbours does that.
//
// Pieces stay as they are if the segments linked with them don't lie on a side of their own domain,
// as on a trimmed face.

#include <optional>
#include <unordered_set>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/curves/unit.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

using Segment = Face::TrimLoopSegment;
using Line = std::array<Vec2<double>, 2>;

/// Returns the side of the domain that a segment lies on, or NO_ID when it lies on none.
unsigned int sideUnder(Segment const& segment) {
  if (!isOnSurface(segment)) return NO_ID;
  double const rounding = ParametricBase::m_doubleEpsilon * unitOf(*segment.surface());
  if (!segment.face()->isOnDomainBoundary(&segment, rounding)) return NO_ID;
  BoundingBox<Vec2<double>> const domain = segment.surface()->boundingBox2D(),
                                  box = segment.boundingBox2D();
  return *std::ranges::min_element(side::SEARCH_ORDER, {}, [&](unsigned int side) {
    auto const [k, isUpper] = side::BOUNDS[side];
    double const bound = isUpper ? domain.max[k] : domain.min[k];
    return std::max(std::abs(box.min[k] - bound), std::abs(box.max[k] - bound));
  });
}

/// Consecutive segments of a loop that lie on one side of the domain.
class Run {
 public:
  explicit Run(Segment& segment)
      : m_loop(*segment.trimmingLoop()),
        m_side(sideUnder(segment)),
        m_kept(segment),
        m_box(segment.boundingBox2D()) {
    int const i = static_cast<int>(m_loop.segmentIdx(&segment));
    m_before = cyclic(i - 1);
    m_after = cyclic(i + 1);
  }

  bool isOnSide() const { return m_side != NO_ID; }
  bool hasGrown() const { return !m_joined.empty(); }

  /// Returns the segment after the run (step 1) or before it (step -1). Returns null if that
  /// segment isn't on the same side, or if the run already contains the whole loop.
  Segment* next(int step) const {
    if (static_cast<int>(m_joined.size()) + 1 == m_loop.numSegments()) return nullptr;
    Segment* const segment = m_loop.segment(step > 0 ? m_after : m_before);
    return sideUnder(*segment) == m_side ? segment : nullptr;
  }
  void grow(int step) {
    int& end = step > 0 ? m_after : m_before;
    m_joined.push_back(m_loop.segment(end));
    m_box.extend(m_joined.back()->boundingBox2D());
    end = cyclic(end + step);
  }

  /// Returns the line that replaces the run. The line begins at the end of the run that is closer
  /// to the segment before the run, so that the loop stays connected.
  Line line() const {
    int i = m_before;
    while (m_loop.segment(i)->isEmpty()) i = cyclic(i - 1);
    Vec2<double> start, end;
    m_loop.segment(i)->boundaryPoints2D(start, end);
    bool const isFalling = (end - m_box.max).squaredLength() < (end - m_box.min).squaredLength();
    return isFalling ? Line{m_box.max, m_box.min} : Line{m_box.min, m_box.max};
  }

  /// Replaces all segments of the run by a single one along the line. Returns false when there is
  /// nothing to change.
  bool replaceBy(Line const& line) {
    if (!hasGrown() && m_kept.numPoints() <= 2) return false;
    for (Segment* const segment : m_joined) m_loop.deleteSegment(segment);
    m_kept.setCurve(1, {line[0], line[1]}, {}, {0, 1}, {2, 2});
    m_kept.invalidateBoundingBox(Face::ALL_BOXES);
    m_kept.clearSamples();
    return true;
  }

 private:
  int cyclic(int i) const { return (i + m_loop.numSegments()) % m_loop.numSegments(); }

  Face::TrimLoop& m_loop;
  unsigned int m_side;
  Segment& m_kept;
  std::vector<Segment*> m_joined;
  BoundingBox<Vec2<double>> m_box;  // box of all segments of the run in the domain
  int m_before, m_after;            // indices of the segments before and after the run
};

class SideMerging {
 public:
  bool isDone(Segment const& segment) const { return m_done.contains(&segment); }

  /// Joins a segment with the segments before and after it that lie on the same side of the domain.
  /// Does the same with the neighbour of the segment. Returns false when nothing changes.
  bool merge(Segment& segment) {
    Segment* const partner = partnerOf(segment);
    m_done.insert({&segment, partner});
    Run run(segment);
    std::optional<Run> partners;
    if (partner) partners.emplace(*partner);
    if (!run.isOnSide() || (partners && !partners->isOnSide())) return false;

    for (int const step : {-1, 1}) {
      while (Segment* const next = run.next(step)) {
        Segment* const nextPartner = partnerOf(*next);
        if (isDone(*next) || !nextPartner != !partner) break;
        if (partner) {
          int const end = partners->next(-1) == nextPartner ? -1 : 1;
          if (partners->next(end) != nextPartner) break;
          partners->grow(end);
        }
        run.grow(step);
        m_done.insert({next, nextPartner});
      }
    }

    // Computes the lines for both runs before any segment is deleted. The runs may be in the same
    // loop, and each deletion changes the indices in that loop.
    Line const line = run.line(), partnersLine = partners ? partners->line() : Line();
    bool const isChanged = run.replaceBy(line);
    bool const isPartnerChanged = partners && partners->replaceBy(partnersLine);
    if (run.hasGrown() || isPartnerChanged) segment.setNeighbor(nullptr);
    return isChanged || isPartnerChanged;
  }

 private:
  /// Returns the neighbour of a segment if the link is mutual, else null. A copied segment still
  /// names the neighbour of its source, which has to stay unchanged.
  static Segment* partnerOf(Segment& segment) {
    return isLinked(segment) && segment.neighbor()->neighbor() == &segment ? segment.neighbor()
                                                                           : nullptr;
  }

  std::unordered_set<Segment const*> m_done;
};

}  // namespace

bool Body::mergeSegmentsOnDomainBoundaries(FaceSet const& faces) {
  SideMerging merging;
  bool changed = false;
  forEachFace(*this, faces, [&](unsigned int f) {
    if (m_faces[f]->numTrimmingLoops() == 0) return;
    TrimLoop& loop = *m_faces[f]->trimmingLoop(0);
    for (int i = 0; i < loop.numSegments(); ++i) {
      TrimLoopSegment& segment = *loop.segment(i);
      bool const isShared = segment.trimmingLoop() != &loop;
      if (isShared || merging.isDone(segment) || !merging.merge(segment)) continue;
      i = static_cast<int>(loop.segmentIdx(&segment));
      changed = true;
    }
  });
  return changed;
}

}  // namespace pxg::geometry
