// Collapses very short sides of the faces, so that two corners become one in all faces around them.
//
// Such sides appear where two lines approach the same crossing and share the last edges of the
// isoline mesh before it. The point at which they meet is a corner, too. The lines can't reach the
// crossing separately, because the isoline mesh has no edges for that.

#include <algorithm>

#include "shapekernel/remeshing/instant_mesh_new.h"
#include "shapekernel/remeshing/isolines/isoline_mesh.h"
#include "shapekernel/remeshing/isolines/line_segment_mesh.h"

namespace pxg::geometry {

class InstantMeshNew::ShortSideCollapse {
 public:
  ShortSideCollapse(InstantMeshNew const& remesher, std::vector<Polygon>& faces)
      : m_remesher(remesher),
        m_graph(*remesher.m_lineSegmentMesh),
        m_longest(static_cast<float>(0.15 * remesher.workingEdgeLength())),
        m_faces(faces),
        m_facesAt(remesher.m_vertexOfPoint.size()) {}

  void run() {
    for (unsigned int f = 0; f < m_faces.size(); ++f) enter(f);
    std::ranges::sort(m_sides);
    // A collapse can add more sides to the list.
    for (std::size_t i = 0; i < m_sides.size(); ++i) {
      auto [length, from, to] = m_sides[i];
      auto const rank = [&](unsigned int p) {
        return std::pair(m_remesher.creaseRank(p), m_facesAt[p].size());
      };
      if (rank(from) > rank(to)) std::swap(from, to);
      if (!collapse(from, to)) collapse(to, from);
    }
    std::erase_if(m_faces, [](Polygon const& face) { return face.empty(); });
  }

 private:
  struct Side {
    float length;
    unsigned int a, b;
    auto operator<=>(Side const&) const = default;
  };

  /// Adds a face to the lists of its corners. Stores its short sides in m_sides. Also stores pairs
  /// of corners that lie close to each other and have one corner between them: the face has almost
  /// no width there.
  void enter(unsigned int f) {
    Polygon const& face = m_faces[f];
    for (std::size_t k = 0; k < face.size(); ++k) {
      m_facesAt[face[k]].push_back(f);
      for (std::size_t const step : {1, 2}) {
        auto const [a, b] = std::minmax({face[k], face[(k + step) % face.size()]});
        float const length = (m_graph.point(a) - m_graph.point(b)).length();
        if (a != b && length <= m_longest) m_sides.push_back({length, a, b});
      }
    }
  }

  /// Returns the faces at a corner. Faces that were replaced are empty, and are removed from the
  /// list only here.
  std::vector<unsigned int> const& facesAt(unsigned int corner) {
    std::erase_if(m_facesAt[corner], [&](unsigned int f) { return m_faces[f].empty(); });
    return m_facesAt[corner];
  }

  static bool contains(Polygon const& face, unsigned int corner) {
    return std::ranges::find(face, corner) != face.end();
  }
  static bool hasSide(Polygon const& face, unsigned int a, unsigned int b) {
    for (std::size_t k = 0; k < face.size(); ++k) {
      unsigned int const next = face[(k + 1) % face.size()];
      if ((face[k] == a && next == b) || (face[k] == b && next == a)) return true;
    }
    return false;
  }
  bool areJoined(unsigned int a, unsigned int b) {
    if (m_facesAt[a].size() > m_facesAt[b].size()) std::swap(a, b);
    return std::ranges::any_of(facesAt(a),
                               [&](unsigned int f) { return hasSide(m_faces[f], a, b); });
  }

  /// Returns the corners that sides join with a corner, in ascending order. Returns nothing if the
  /// surface isn't closed around the corner: two faces must meet at each of these sides.
  Polygon neighborsOf(unsigned int corner) {
    Polygon ends;
    for (unsigned int const f : facesAt(corner)) {
      Polygon const& face = m_faces[f];
      for (std::size_t k = 0; k < face.size(); ++k) {
        if (face[k] != corner) continue;
        ends.push_back(face[(k + 1) % face.size()]);
        ends.push_back(face[(k + face.size() - 1) % face.size()]);
      }
    }
    std::ranges::sort(ends);
    Polygon result;
    for (std::size_t i = 0; i < ends.size(); i += 2) {
      if (ends[i] != ends[i + 1] || (i > 0 && ends[i] == ends[i - 1])) return {};
      result.push_back(ends[i]);
    }
    return result;
  }

  /// Returns the normal of a face. Its length is twice the area.
  Vec3<double> normalOf(Polygon const& face) const {
    Vec3<double> const origin(m_graph.point(face[0]));
    Vec3<double> normal;
    for (std::size_t k = 2; k < face.size(); ++k) {
      normal += (Vec3<double>(m_graph.point(face[k - 1])) - origin)
                    .cross(Vec3<double>(m_graph.point(face[k])) - origin);
    }
    return normal;
  }

  /// Returns what remains of a face when the corner `from` moves into the corner `to`. A face with
  /// both corners falls into the parts on either side of them. All parts begin with `to`; those
  /// with fewer than three corners have no area.
  static std::vector<Polygon> partsOf(Polygon face, unsigned int from, unsigned int to) {
    std::rotate(face.begin(), std::ranges::find(face, from), face.end());
    face[0] = to;
    auto const other = std::find(face.begin() + 1, face.end(), to);
    std::vector<Polygon> parts = {Polygon(face.begin(), other)};
    if (other != face.end()) parts.emplace_back(other, face.end());
    return parts;
  }

  /// Returns true when a point may move into another. Points on creases may only move along these,
  /// and the ends of creases stay where they are.
  bool mayMove(unsigned int from, unsigned int to) const {
    unsigned int const rank = m_remesher.creaseRank(from);
    if (rank == 0 || (rank & CREASE_END)) return rank == 0;
    return std::ranges::any_of(m_graph.backRefs(from), [&](unsigned int e) {
      unsigned int p = from;
      float length = 0;
      while (e != NO_ID && m_graph.checkEdgeFeature(e, CREASE_EDGE) && length <= 2 * m_longest) {
        length += m_remesher.getLengthOfEdge(e);
        p = m_graph.otherEnd(e, p);
        if (p == to) return true;
        if (m_remesher.creaseRank(p) & CREASE_END) return false;
        unsigned int const last = std::exchange(e, NO_ID);
        for (unsigned int const next : m_graph.backRefs(p)) {
          if (next != last && m_graph.checkEdgeFeature(next, CREASE_EDGE)) e = next;
        }
      }
      return false;
    });
  }

  /// Moves a corner into another in all faces. Returns false, and changes nothing, when the surface
  /// would turn over or would no longer be closed.
  bool collapse(unsigned int from, unsigned int to) {
    if (facesAt(from).size() > MOST_FACES || !mayMove(from, to)) return false;
    Polygon common = neighborsOf(from);
    if (common.empty()) return false;
    std::erase_if(common, [&](unsigned int p) { return p == to || !areJoined(p, to); });

    std::vector<unsigned int> const before = facesAt(from);
    std::vector<Polygon> after;
    Polygon between;  // the corners between the two where faces lose a part or disappear
    int numShared = 0, numSides = 0;
    for (unsigned int const f : before) {
      Polygon const& face = m_faces[f];
      // Keeps the corner where it is if a face touches itself there. Such a face contains the same
      // corner several times, which partsOf() can't handle.
      if (std::ranges::count(face, from) > 1 || std::ranges::count(face, to) > 1) return false;
      bool const isShared = contains(face, to);
      numShared += isShared;
      numSides += hasSide(face, from, to);
      Vec3<double> const normal = normalOf(face);
      for (Polygon& part : partsOf(face, from, to)) {
        if (part.size() == 2) between.push_back(part[1]);
        if (part.size() < 3) continue;
        // No face may turn over or become a sliver.
        double const least = isShared ? 0 : 0.1 * normal.squaredLength();
        if (!(normal.dot(normalOf(part)) > least) || isThere(part, f, from)) return false;
        after.push_back(std::move(part));
      }
    }
    // Two corners can become one if they are joined by a side, if exactly one face contains both,
    // or if two faces have the same corner between them, which then disappears.
    std::ranges::sort(between);
    bool const isDetour = numShared == 2 && numSides == 0 && between.size() == 2 &&
                          between[0] == between[1] && facesAt(between[0]).size() == 2;
    if (isDetour) between.pop_back();
    bool const isSide = numShared == 2 && numSides == 2, isInside = numShared == 1 && numSides == 0;
    // The only common neighbours of the two corners may be those in `between`. With any other one,
    // four faces would meet at a side after the collapse.
    if (!(isSide || isInside || isDetour) || common != between) return false;

    for (unsigned int const f : before) m_faces[f].clear();
    m_facesAt[from].clear();
    for (Polygon& face : after) {
      m_faces.push_back(std::move(face));
      enter(static_cast<unsigned int>(m_faces.size() - 1));
    }
    return true;
  }

  /// Returns true when another face would have the same corners as a part of the face f. The two
  /// would enclose no volume.
  bool isThere(Polygon const& part, unsigned int f, unsigned int from) {
    unsigned int const corner = *std::min_element(
        part.begin() + 1, part.end(),
        [&](unsigned int p, unsigned int q) { return m_facesAt[p].size() < m_facesAt[q].size(); });
    return std::ranges::any_of(facesAt(corner), [&](unsigned int other) {
      Polygon const& face = m_faces[other];
      if (other == f) return false;
      std::vector<Polygon> const parts =
          contains(face, from) ? partsOf(face, from, part[0]) : std::vector<Polygon>{face};
      return std::ranges::any_of(
          parts, [&](Polygon const& p) { return std::ranges::is_permutation(p, part); });
    });
  }

  // Corners with more faces don't move. Each attempt examines all faces at the corner, and where
  // thousands of faces meet, there are as many short sides.
  static constexpr std::size_t MOST_FACES = 100;

  InstantMeshNew const& m_remesher;
  LineSegmentMesh const& m_graph;
  // Length up to which sides are collapsed. It is small, because corners move by this length.
  float const m_longest;
  std::vector<Polygon>& m_faces;
  std::vector<std::vector<unsigned int>> m_facesAt;  // for each corner, its faces
  std::vector<Side> m_sides;
};

void InstantMeshNew::collapseShortSides(std::vector<Polygon>& faces) const {
  ShortSideCollapse(*this, faces).run();
}

}  // namespace pxg::geometry
