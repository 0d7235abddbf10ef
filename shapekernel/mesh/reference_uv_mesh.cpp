#include "shapekernel/mesh/reference_uv_mesh.h"

#include "shapekernel/mesh/standard_arrays.h"

namespace pxg::geometry {

ArrayContainer::ArrayID const ReferenceUVMesh::ID_CHART_INDICES =
    standardArrayId(MeshArray::CHART_INDICES);

ReferenceUVMesh::ReferenceUVMesh(int createFlags) : RawMesh(createFlags) {}
// The constructor of RawMesh can't set the pointer that this class adds, so it is set here.
ReferenceUVMesh::ReferenceUVMesh(RawMesh const& other)
    : RawMesh(other), m_chartIndices(findArray<unsigned int>(ID_CHART_INDICES)) {}
ReferenceUVMesh::ReferenceUVMesh(ReferenceUVMesh const& other)
    : ReferenceUVMesh(static_cast<RawMesh const&>(other)) {}
ReferenceUVMesh& ReferenceUVMesh::operator=(ReferenceUVMesh const& other) {
  RawMesh::operator=(other);
  return *this;
}

bool ReferenceUVMesh::createChartIdxArray() {
  if (hasChartIdxArray()) return true;
  unsigned int const noChart = NO_ID;
  if (!createTriangles() ||
      createArray(ComponentType::TYPE_ID, 1, &noChart, ID_CHART_INDICES).isNull()) {
    return false;
  }
  updateInternalArrayPointers();
  connectToTriangles(*m_chartIndices);
  return true;
}

bool ReferenceUVMesh::deleteChartIdxArray() {
  return hasChartIdxArray() && deleteArray(ID_CHART_INDICES);
}

unsigned int ReferenceUVMesh::maxChartId() const {
  unsigned int result = 0;
  if (m_chartIndices) {
    m_chartIndices->forEachUsed([&](unsigned int t) { result = std::max(result, chartIdx(t)); });
  }
  return result;
}

void ReferenceUVMesh::updateInternalArrayPointers() {
  RawMesh::updateInternalArrayPointers();
  m_chartIndices = findArray<unsigned int>(ID_CHART_INDICES);
}

}  // namespace pxg::geometry
