// Cuts the triangles around a point into fans.
//
// Each triangle is a step from one neighbour of the point to the next. The algorithm follows steps
// from neighbour to neighbour. When the path returns to a neighbour, the steps since then are cut
// off as a closed fan. Open fans begin at neighbours from which more steps start than end there.
// They are found first; all steps that are left belong to closed fans.

#include "shapekernel/mesh/fan_cutting.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace pxg::geometry {

namespace {

using Fan = std::vector<unsigned int>;

class FanCutter {
 public:
  FanCutter(RawMesh const& mesh, unsigned int point, Branches branches)
      : m_mesh(mesh), m_point(point) {
    Topology const topology = mesh.topology();
    for (unsigned int const e : topology.edgesFrom(point)) {
      m_steps.push_back({topology.end(e), topology.start(edge::prev(e)), e});
    }
    findNeighbors(branches);
  }

  std::vector<Fan> cut() {
    for (unsigned int s = 0; s < m_steps.size(); ++s) {
      unsigned int const from = m_steps[s].from;
      if (m_steps[s].isTaken || (from != NO_ID && m_neighbors[from].numOpen <= 0)) continue;
      if (from != NO_ID) --m_neighbors[from].numOpen;
      follow(s);
    }
    for (unsigned int s = m_steps.size(); s-- > 0;) {
      if (!m_steps[s].isTaken) follow(s);
    }
    return std::move(m_fans);
  }

 private:
  struct Step {
    unsigned int from;
    unsigned int to;
    unsigned int edge;
    bool isTaken = false;
  };
  struct Neighbor {
    // indices in m_steps of the triangles that lead from this neighbour to another
    std::vector<unsigned int> leaving;
    unsigned int numReaching = 0;
    // number of open fans that begin at this neighbour and have not been found yet
    int numOpen = 0;
    // position, in the current path, of the triangle that leads away from this neighbour; NO_ID if
    // the path has none
    unsigned int onPath = NO_ID;
  };

  /// Fills m_neighbors with the neighbours of the point. Each step is a triangle that leads from
  /// one of these neighbours to another. Replaces the ids of the two neighbours in each step by
  /// their indices in m_neighbors, or by NO_ID where no fan can continue.
  void findNeighbors(Branches branches) {
    std::vector<unsigned int> ids;
    for (Step const& s : m_steps) {
      ids.push_back(s.from);
      ids.push_back(s.to);
    }
    std::ranges::sort(ids);
    ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
    m_neighbors.resize(ids.size());
    for (unsigned int i = 0; i < m_steps.size(); ++i) {
      Step& s = m_steps[i];
      s.from = static_cast<unsigned int>(std::ranges::lower_bound(ids, s.from) - ids.begin());
      s.to = static_cast<unsigned int>(std::ranges::lower_bound(ids, s.to) - ids.begin());
      m_neighbors[s.from].leaving.push_back(i);
      ++m_neighbors[s.to].numReaching;
    }
    auto const isPassable = [&](unsigned int n) {
      std::size_t const numLeaving = m_neighbors[n].leaving.size();
      return ids[n] != m_point && m_mesh.validPointId(ids[n]) &&
             (branches == Branches::PASS || (numLeaving < 2 && m_neighbors[n].numReaching < 2));
    };
    for (Step& s : m_steps) {
      if (!isPassable(s.from)) s.from = NO_ID;
      if (!isPassable(s.to)) s.to = NO_ID;
    }
    for (Neighbor& n : m_neighbors) {
      n.numOpen = static_cast<int>(n.leaving.size()) - static_cast<int>(n.numReaching);
    }
  }

  /// Goes around the point from triangle to triangle, until none is left to continue with, and cuts
  /// this path into fans. Each triangle is a step from one neighbour of the point to the next.
  /// `step` is the index of the first one.
  void follow(unsigned int step) {
    std::vector<unsigned int> path;
    while (step != NO_ID) {
      Step& s = m_steps[step];
      s.isTaken = true;
      if (s.from != NO_ID) m_neighbors[s.from].onPath = static_cast<unsigned int>(path.size());
      path.push_back(step);
      if (s.to == NO_ID) break;
      if (m_neighbors[s.to].onPath != NO_ID) cutOff(path, m_neighbors[s.to].onPath);
      step = next(s);
    }
    if (!path.empty()) cutOff(path, 0);
  }

  /// Removes the triangles from index `first` on from the path around the point, and makes a fan of
  /// them.
  void cutOff(std::vector<unsigned int>& path, unsigned int first) {
    Fan& fan = m_fans.emplace_back();
    for (unsigned int i = first; i < path.size(); ++i) {
      Step const& s = m_steps[path[i]];
      fan.push_back(s.edge);
      if (s.from != NO_ID) m_neighbors[s.from].onPath = NO_ID;
    }
    path.resize(first);
  }

  /// Returns the index in m_steps of the triangle that continues a fan after the triangle `last`,
  /// or NO_ID when none is left. Where several triangles could come next, takes the one at the
  /// smallest angle, measured on the back of the surface. This separates solids that touch each
  /// other.
  unsigned int next(Step const& last) const {
    unsigned int found = NO_ID;
    double least = std::numeric_limits<double>::max();
    std::vector<unsigned int> const& leaving = m_neighbors[last.to].leaving;
    for (unsigned int const s : leaving) {
      if (m_steps[s].isTaken) continue;
      double const angle = leaving.size() == 1 ? 0 : angleBehind(last.edge, m_steps[s].edge);
      if (angle < least) {
        least = angle;
        found = s;
      }
    }
    return found;
  }

  /// The angle between two successive triangles, measured on the back of the surface. It is greater
  /// than 0 and at most 2 pi.
  double angleBehind(unsigned int edge, unsigned int nextEdge) const {
    auto const fromPoint = [&](unsigned int id) {
      return Vec3<double>(m_mesh.point(id)) - Vec3<double>(m_mesh.point(m_point));
    };
    Vec3<double> const axis = fromPoint(m_mesh.edgeEnd(nextEdge));
    unsigned int const before = m_mesh.edgeEnd(edge);
    unsigned int const after = m_mesh.edgeStart(edge::prev(nextEdge));
    if (!m_mesh.validPointId(before) || !m_mesh.validPointId(after)) return 2 * std::numbers::pi;
    Vec3<double> const normal = fromPoint(before).cross(axis);
    Vec3<double> const other = fromPoint(after);
    double const angle =
        std::atan2(-other.dot(normal) * axis.length(), other.dot(axis.cross(normal)));
    return angle > 0 ? angle : angle + 2 * std::numbers::pi;
  }

  RawMesh const& m_mesh;
  unsigned int m_point;
  // the triangles around the point, sorted by their edges that start at the point
  std::vector<Step> m_steps;
  std::vector<Neighbor> m_neighbors;
  std::vector<Fan> m_fans;
};

}  // namespace

std::vector<Fan> cutFans(RawMesh const& mesh, unsigned int point, Branches branches) {
  Topology::EdgeList const edges = mesh.topology().edgesFrom(point);
  if (edges.size() == 1) return {{edges[0]}};
  return FanCutter(mesh, point, branches).cut();
}

}  // namespace pxg::geometry
