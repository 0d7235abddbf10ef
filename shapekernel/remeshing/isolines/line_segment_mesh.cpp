#include "shapekernel/remeshing/isolines/line_segment_mesh.h"

#include <array>
#include <numeric>
#include <utility>

namespace pxg::geometry {

namespace {

ArrayID persistentId(char const* name, char const* guid) {
  return ArrayID(ZYLString(guid), ZYLString(name), true);
}

constexpr unsigned int NONE[2] = {NO_ID, NO_ID};

/// Returns both ends of an edge, the smaller id first.
std::pair<unsigned int, unsigned int> sorted(Vec2<unsigned int> const& ends) {
  return std::minmax(ends.x, ends.y);
}

}  // namespace

ArrayID const LineSegmentMesh::ID_POINTS =
    persistentId("Points", "{21CFA42D-7C61-4247-8253-F11E0D576054}");
ArrayID const LineSegmentMesh::ID_EDGES =
    persistentId("Edges", "{FB4334A3-E07E-4F6D-AC8D-6DABA90870B2}");
ArrayID const LineSegmentMesh::ID_BACK_REFS =
    persistentId("BackRefs", "{1E1DE9DD-462E-489E-B2DC-391794BE00D6}");
ArrayID const LineSegmentMesh::ID_POINT_FEATURES =
    persistentId("PointFeatures", "{73976A90-B366-4F23-AAC0-8E20F13235C6}");
ArrayID const LineSegmentMesh::ID_NORMALS =
    persistentId("Normals", "{A49E900F-8042-4605-B8D9-FF76057034FD}");
ArrayID const LineSegmentMesh::ID_EDGE_NORMALS =
    persistentId("EdgeNormals", "{567EBEBB-8FC6-4B8F-87FE-CB9BD1A1C82F}");
ArrayID const LineSegmentMesh::ID_EDGE_FEATURES =
    persistentId("EdgeFeatures", "{CF3232F7-9873-4F61-B95D-0E731680C9ED}");
ArrayID const LineSegmentMesh::ID_EDGE_SET_INDEX =
    persistentId("EdgeSetIndex", "{3DFBDA4A-FCA5-49A8-9F89-79B9F6AD1C03}");

LineSegmentMesh::LineSegmentMesh(LineSegmentMesh const& other)
    : ArrayContainer(other),
      m_points(findArray<Vec3<float>>(ID_POINTS)),
      m_edges(findArray<Vec2<unsigned int>>(ID_EDGES)),
      m_backRefs(findMultiArray<unsigned int>(ID_BACK_REFS)),
      m_pointFeatures(findArray<unsigned int>(ID_POINT_FEATURES)),
      m_edgeNormals(findArray<Vec3<float>>(ID_EDGE_NORMALS)),
      m_edgeFeatures(findArray<unsigned int>(ID_EDGE_FEATURES)),
      m_edgeSetIndex(findArray<unsigned int>(ID_EDGE_SET_INDEX)) {}

void LineSegmentMesh::clear() {
  ArrayContainer::clear();
  m_points = nullptr;
  m_edges = nullptr;
  m_backRefs = nullptr;
  m_pointFeatures = m_edgeFeatures = m_edgeSetIndex = nullptr;
  m_edgeNormals = nullptr;
}

template <typename T>
bool LineSegmentMesh::create(DataArray<T>*& array, ArrayID const& id, ComponentType type,
                             unsigned int numComponents, void const* defaultValue,
                             RawDataArrayBase* follows) {
  if (array) return true;
  if (!(createArray(type, numComponents, defaultValue, id) == id)) return false;
  array = findArray<T>(id);
  if (array && follows) array->connectTo(*follows);
  return array != nullptr;
}

bool LineSegmentMesh::createPoints() {
  return create(m_points, ID_POINTS, ComponentType::TYPE_FLOAT, 3, nullptr, nullptr);
}

bool LineSegmentMesh::createEdges() {
  if (m_edges) return true;
  if (!createPoints() || !create(m_edges, ID_EDGES, ComponentType::TYPE_ID, 2, NONE, nullptr)) {
    return false;
  }
  m_edges->indexInto(*m_points);
  return true;
}

bool LineSegmentMesh::createBackRefs() {
  if (m_backRefs) return true;
  if (!createEdges()) return false;
  if (!(createMultiArray(ComponentType::TYPE_ID, 1, nullptr, ID_BACK_REFS) == ID_BACK_REFS)) {
    return false;
  }
  m_backRefs = findMultiArray<unsigned int>(ID_BACK_REFS);
  m_backRefs->connectTo(*m_points);
  m_backRefs->indexInto(*m_edges);
  return true;
}

bool LineSegmentMesh::createPointFeatures() {
  return createPoints() &&
         create(m_pointFeatures, ID_POINT_FEATURES, ComponentType::TYPE_UINT, 1, nullptr, m_points);
}

bool LineSegmentMesh::createEdgeNormals() {
  return createEdges() &&
         create(m_edgeNormals, ID_EDGE_NORMALS, ComponentType::TYPE_FLOAT, 3, nullptr, m_edges);
}

bool LineSegmentMesh::createEdgeFeatures() {
  return createEdges() &&
         create(m_edgeFeatures, ID_EDGE_FEATURES, ComponentType::TYPE_UINT, 1, nullptr, m_edges);
}

bool LineSegmentMesh::createEdgeSetIndex() {
  return createEdges() &&
         create(m_edgeSetIndex, ID_EDGE_SET_INDEX, ComponentType::TYPE_UINT, 1, NONE, m_edges);
}

unsigned int LineSegmentMesh::addPoint(Vec3<float> const& position) {
  return m_points->add(position);
}

unsigned int LineSegmentMesh::addEdge(Vec2<unsigned int> const& ends) {
  unsigned int const e = m_edges->add(ends);
  if (m_backRefs) addEdgeToBackRefs(e);
  return e;
}

void LineSegmentMesh::removeEdge(unsigned int e) {
  if (m_backRefs) removeEdgeFromBackRefs(e);
  m_edges->remove(e);
}

void LineSegmentMesh::setEdge(unsigned int e, Vec2<unsigned int> const& ends) {
  if (m_backRefs) removeEdgeFromBackRefs(e);
  edge(e) = ends;
  if (m_backRefs) addEdgeToBackRefs(e);
}

unsigned int LineSegmentMesh::splitEdge(unsigned int e, unsigned int p) {
  unsigned int const end = edge(e).y;
  setEdge(e, {edge(e).x, p});
  unsigned int const half = addEdge({p, end});
  if (m_edgeNormals) setEdgeNormal(half, (*m_edgeNormals)[e]);
  if (m_edgeFeatures) addEdgeFeature(half, (*m_edgeFeatures)[e]);
  return half;
}

unsigned int LineSegmentMesh::findEdge(unsigned int p0, unsigned int p1) const {
  for (unsigned int const e : backRefs(p0)) {
    if (edge(e) == Vec2<unsigned int>(p0, p1)) return e;
  }
  return NO_ID;
}

void LineSegmentMesh::findAllEdges(std::set<unsigned int>& out, unsigned int p,
                                   unsigned int q) const {
  out.clear();
  for (unsigned int const e : backRefs(p)) {
    if (sorted(edge(e)) == sorted({p, q})) out.insert(e);
  }
}

bool LineSegmentMesh::buildBackRefs() {
  if (!createBackRefs()) return false;
  if (m_points->size() == 0) return true;
  // An edge from a point to itself is listed only once at that point.
  auto const forEachEnd = [&](auto f) {
    m_edges->forEachUsed([&](unsigned int e) {
      f(edge(e).x, e);
      if (edge(e).y != edge(e).x) f(edge(e).y, e);
    });
  };
  Array<int> sizes;
  sizes.resize(m_backRefs->numSlots(), 0);
  unsigned int numEnds = 0;
  forEachEnd([&](unsigned int p, unsigned int) { ++sizes[p], ++numEnds; });
  m_backRefs->globalResizeNoCopy(numEnds, sizes);
  std::vector<unsigned int> offsets(sizes.begin(), sizes.end());
  std::exclusive_scan(offsets.begin(), offsets.end(), offsets.begin(), 0u);
  std::span<unsigned int> const edges = m_backRefs->elements();
  forEachEnd([&](unsigned int p, unsigned int e) { edges[offsets[p]++] = e; });
  return true;
}

void LineSegmentMesh::addEdgeToBackRefs(unsigned int e) {
  for (unsigned int const p : {edge(e).x, edge(e).y}) {
    if (!std::ranges::binary_search(backRefs(p), e)) m_backRefs->addLocalValue(p, e);
  }
}

void LineSegmentMesh::removeEdgeFromBackRefs(unsigned int e) {
  for (unsigned int const p : {edge(e).x, edge(e).y}) m_backRefs->removeLocalValue(p, e);
}

bool LineSegmentMesh::checkConsistency(bool) const {
  BitField isUsed(m_points->numSlots());
  std::set<std::pair<unsigned int, unsigned int>> seen;
  auto const isListed = [&](unsigned int p, unsigned int e) {
    EdgeList const edges = backRefs(p);
    return std::ranges::count(edges, e) == 1 &&
           std::ranges::all_of(edges, [&](unsigned int other) { return edgeValid(other); });
  };
  bool result = true;
  m_edges->forEachUsed([&](unsigned int e) {
    auto const [a, b] = std::pair(edge(e).x, edge(e).y);
    if (!m_points->valid(a) || !m_points->valid(b)) {
      result = false;
      return;
    }
    isUsed.set(a);
    isUsed.set(b);
    result = result && a != b && edgeVector(e).squaredLength() > 1e-10f &&
             seen.insert(sorted(edge(e))).second &&
             (!m_backRefs || (isListed(a, e) && isListed(b, e)));
  });
  if (!result || !m_backRefs) return result;
  m_points->forEachUsed(
      [&](unsigned int p) { result = result && backRefs(p).empty() != isUsed[p]; });
  return result;
}

}  // namespace pxg::geometry
