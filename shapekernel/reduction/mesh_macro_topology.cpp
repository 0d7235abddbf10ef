#include "shapekernel/reduction/mesh_macro_topology.h"

#include <algorithm>
#include <tuple>
#include <vector>

namespace pxg::geometry {

namespace {

using Line = std::list<unsigned int>;

/// Finds edge chains by the points where they start and end. Each chain is known by a number.
class LineEnds {
 public:
  explicit LineEnds(IRawMesh const& mesh) : m_mesh(mesh) {}

  void add(unsigned int number, Line const& line) {
    m_starts.emplace(m_mesh.edgeStart(line.front()), number);
    m_ends.emplace(m_mesh.edgeEnd(line.back()), number);
  }
  void remove(unsigned int number, Line const& line) {
    m_starts.erase({m_mesh.edgeStart(line.front()), number});
    m_ends.erase({m_mesh.edgeEnd(line.back()), number});
  }

  /// Return the lowest number of a chain that starts or ends at the point, or NO_ID when there is
  /// none.
  unsigned int startingAt(unsigned int point) const { return first(m_starts, point); }
  unsigned int endingAt(unsigned int point) const { return first(m_ends, point); }

 private:
  // pairs of a point id and the number of a chain
  using Ends = std::set<std::pair<unsigned int, unsigned int>>;

  static unsigned int first(Ends const& ends, unsigned int point) {
    auto const found = ends.lower_bound({point, 0});
    return found != ends.end() && found->first == point ? found->second : NO_ID;
  }

  IRawMesh const& m_mesh;
  Ends m_starts, m_ends;
};

}  // namespace

unsigned int MeshMacroTopology::TopoEdge::edgeStart() const {
  bool const hasStart = m_mesh && !m_triangleEdges.empty() && m_triangleEdges.front() != NO_ID;
  return hasStart ? m_mesh->edgeStart(m_triangleEdges.front()) : NO_ID;
}

unsigned int MeshMacroTopology::TopoEdge::edgeEnd() const {
  bool const hasEnd = m_mesh && !m_triangleEdges.empty() && m_triangleEdges.back() != NO_ID;
  return hasEnd ? m_mesh->edgeEnd(m_triangleEdges.back()) : NO_ID;
}

bool MeshMacroTopology::TopoEdge::operator<(TopoEdge const& other) const {
  auto const numNeighbors = m_neighFaceIndices.size(),
             otherNumNeighbors = other.m_neighFaceIndices.size();
  return std::tie(m_faceIdx, numNeighbors, m_neighFaceIndices) <
         std::tie(other.m_faceIdx, otherNumNeighbors, other.m_neighFaceIndices);
}

MeshMacroTopology::MeshMacroTopology(std::shared_ptr<IRawMesh> mesh, bool splitLoops,
                                     bool wholeCandidates)
    : m_mesh(std::move(mesh)) {
  if (!m_mesh || !m_mesh->hasTriangles() || !m_mesh->hasNeighbors()) return;
  if (!m_mesh->hasTriangleFaceIdxArray()) return;
  // Builds the lists of edges at the points. Without them, the faces at an edge that more than two
  // faces share could not be found.
  bool const hadBackRefs = m_mesh->hasBackRefs(), hadPointFeatures = m_mesh->hasPointFeatures();
  if (!hadBackRefs) m_mesh->buildNeighborInfo(true, true);
  createTopoEdges(splitLoops, wholeCandidates);
  if (!hadBackRefs) m_mesh->deleteBackRefs();
  if (!hadPointFeatures) m_mesh->deletePointStateFeatures();
}

void MeshMacroTopology::createTopoEdges(bool splitLoops, bool wholeCandidates) {
  std::map<unsigned int, std::set<TopoEdge>> candidates;
  findTopoEdgeCandidates(candidates);
  for (auto& [face, borders] : candidates) {
    while (!borders.empty()) {
      TopoEdge candidate = std::move(borders.extract(borders.begin()).value());
      Lines lines;
      createLineSets(lines, candidate);
      mergeLineSets(lines);
      if (wholeCandidates) {
        auto& edges = candidate.m_triangleEdges;
        for (Line& line : lines) edges.splice(edges.end(), line);
        m_topoEdges[face].push_back(std::move(candidate));
        continue;
      }
      if (splitLoops) splitSingleTopoEdgeLoops(lines);
      createTopoEdgesFromLineSets(candidate, lines);
    }
  }
}

void MeshMacroTopology::findTopoEdgeCandidates(
    std::map<unsigned int, std::set<TopoEdge>>& candidates) const {
  IRawMesh const& mesh = *m_mesh;
  for (auto t = mesh.triangleStart(); !t.stop(); ++t) {
    unsigned int const face = mesh.getTriangleFaceIdx(t.index());
    for (unsigned int e = 3 * t.index(); e < 3 * t.index() + 3; ++e) {
      std::set<unsigned int> const neighbors = facesAround(e, face);
      // Lists the edge only for the face with the lowest index. Otherwise each border would be
      // found once for every face that meets there.
      if (neighbors.empty() || *neighbors.begin() < face) continue;
      if (!mesh.validPointId(mesh.edgeStart(e)) || !mesh.validPointId(mesh.edgeEnd(e))) continue;
      candidates[face].emplace(m_mesh, face, neighbors).first->m_triangleEdges.push_back(e);
    }
  }
}

/// Returns the other faces that meet the given face at the edge. NO_ID among them means that the
/// mesh ends there.
std::set<unsigned int> MeshMacroTopology::facesAround(unsigned int edge, unsigned int face) const {
  std::set<unsigned int> faces;
  auto const add = [&](unsigned int e) {
    unsigned int const t = edge::triangle(e);
    unsigned int const other = m_mesh->triangleValid(t) ? m_mesh->getTriangleFaceIdx(t) : NO_ID;
    if (other != face) faces.insert(other);
  };
  unsigned int const neighbor = m_mesh->neighbor(edge);
  if (!m_mesh->nonmanifoldEdge(edge, true)) {
    add(neighbor);
    return faces;
  }
  unsigned int const start = m_mesh->edgeStart(edge), end = m_mesh->edgeEnd(edge);
  Array<unsigned int> edges;
  for (auto const& [from, to] : {std::pair(start, end), std::pair(end, start)}) {
    m_mesh->findEdges(edges, from, to);
    for (unsigned int const e : edges) add(e);
  }
  return faces;
}

void MeshMacroTopology::createLineSets(Lines& lines, TopoEdge& candidate) const {
  LineEnds ends(*m_mesh);
  std::vector<Line*> byNumber;
  for (; !candidate.m_triangleEdges.empty(); candidate.m_triangleEdges.pop_front()) {
    unsigned int const e = candidate.m_triangleEdges.front();
    if (e == NO_ID) continue;
    unsigned int const following = ends.startingAt(m_mesh->edgeEnd(e));
    unsigned int const preceding = ends.endingAt(m_mesh->edgeStart(e));
    unsigned int number = std::min(following, preceding);
    if (number == NO_ID) {
      number = static_cast<unsigned int>(byNumber.size());
      byNumber.push_back(&lines.emplace_back(1, e));
    } else {
      Line& line = *byNumber[number];
      ends.remove(number, line);
      line.insert(number == following ? line.begin() : line.end(), e);
    }
    ends.add(number, *byNumber[number]);
  }
}

void MeshMacroTopology::mergeLineSets(Lines& lines) const {
  LineEnds ends(*m_mesh);
  // Numbers the chains backwards: the last one in the list gets the number 0. LineEnds finds the
  // chain with the lowest number. So when a chain can be joined with several others, the one that
  // comes last in the list is used.
  std::vector<Line> merged(lines.size());
  unsigned int nextNumber = static_cast<unsigned int>(lines.size());
  for (Line& line : lines) {
    unsigned int number = --nextNumber;
    if (line.empty()) continue;
    for (;;) {
      unsigned int const following = ends.startingAt(m_mesh->edgeEnd(line.back()));
      unsigned int const preceding = ends.endingAt(m_mesh->edgeStart(line.front()));
      if (following == NO_ID && preceding == NO_ID) break;
      number = std::min(following, preceding);
      ends.remove(number, merged[number]);
      line.splice(number == following ? line.end() : line.begin(), merged[number]);
    }
    ends.add(number, line);
    merged[number] = std::move(line);
  }
  lines.clear();
  for (Line& line : merged) {
    if (!line.empty()) lines.push_front(std::move(line));
  }
}

void MeshMacroTopology::splitSingleTopoEdgeLoops(Lines& lines) const {
  auto const length = [&](unsigned int e) { return m_mesh->edgeVector(e).length(); };
  Lines secondHalves;
  for (Line& line : lines) {
    if (line.size() < 2 || m_mesh->edgeStart(line.front()) != m_mesh->edgeEnd(line.back())) {
      continue;
    }
    float total = 0;
    for (unsigned int const e : line) total += length(e);
    // Splits a closed edge chain into two halves. The first half has at least one edge, even when
    // this edge is longer than half of the chain.
    auto middle = line.begin();
    float passed = length(*middle++);
    while (middle != line.end() && !((passed += length(*middle)) > total / 2)) ++middle;
    if (middle == line.end()) continue;
    Line& half = secondHalves.emplace_back();
    half.splice(half.begin(), line, middle, line.end());
  }
  lines.splice(lines.end(), secondHalves);
}

void MeshMacroTopology::createTopoEdgesFromLineSets(TopoEdge const& candidate, Lines const& lines) {
  std::vector<unsigned int> faces = {candidate.m_faceIdx};
  faces.insert(faces.end(), candidate.m_neighFaceIndices.begin(),
               candidate.m_neighFaceIndices.end());
  if (faces.size() % 2 != 0) faces.push_back(NO_ID);
  for (std::size_t i = 0; i < faces.size(); i += 2) {
    for (Line const& line : lines) {
      TopoEdge& border = m_topoEdges[faces[i]].emplace_back(m_mesh, faces[i], faces[i + 1]);
      border.m_triangleEdges = line;
      if (i == 0) continue;
      for (unsigned int& e : border.m_triangleEdges) {
        e = edgeOfFace(faces[i], m_mesh->edgeStart(e), m_mesh->edgeEnd(e));
      }
    }
  }
}

/// Returns the edge of the face that runs from the point start to the point end. When there is no
/// such edge, returns the one that runs from end to start. Returns NO_ID when the face has neither.
unsigned int MeshMacroTopology::edgeOfFace(unsigned int face, unsigned int start,
                                           unsigned int end) const {
  Array<unsigned int> edges;
  for (auto const& [from, to] : {std::pair(start, end), std::pair(end, start)}) {
    m_mesh->findEdges(edges, from, to);
    for (unsigned int const e : edges) {
      if (m_mesh->getTriangleFaceIdx(edge::triangle(e)) == face) return e;
    }
  }
  return NO_ID;
}

}  // namespace pxg::geometry
