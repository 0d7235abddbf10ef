#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// A mesh with one more chart index for each triangle, which belongs to no texture-coordinate set:
/// it keeps a texture layout that serves as a reference.
///
/// These operations stand beside those of RawMesh that take a set. Ids are not checked.
class SHAPEKERNEL_EXPORT ReferenceUVMesh : public RawMesh {
 public:
  static ArrayID const ID_CHART_INDICES;

  explicit ReferenceUVMesh(int createFlags);
  ReferenceUVMesh(RawMesh const& other);
  ReferenceUVMesh(ReferenceUVMesh const& other);
  ReferenceUVMesh& operator=(ReferenceUVMesh const& other);

  using RawMesh::createChartIdxArray;
  using RawMesh::deleteChartIdxArray;
  using RawMesh::hasChartIdxArray;
  using RawMesh::setChartIdx;
  bool createChartIdxArray();
  bool deleteChartIdxArray();
  bool hasChartIdxArray() const { return m_chartIndices != nullptr; }

  /// 0xFFFFFFFF until it is set.
  unsigned int chartIdx(unsigned int triangle) const { return (*m_chartIndices)[triangle]; }
  void setChartIdx(unsigned int triangle, unsigned int chart) {
    (*m_chartIndices)[triangle] = chart;
  }
  /// 0xFFFFFFFF while a triangle has no chart, 0 without triangles or the array.
  unsigned int maxChartId() const;

 protected:
  void updateInternalArrayPointers() override;

 private:
  Words* m_chartIndices = nullptr;
};

}  // namespace pxg::geometry
