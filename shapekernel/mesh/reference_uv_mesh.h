#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// A mesh with an additional chart index for each triangle, which doesn't belong to any
/// texture-coordinate set. It stores a texture layout that serves as a reference.
///
/// The operations below work like those of RawMesh with the same names, but without a set number.
/// Ids are not checked.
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

  /// The chart index of a triangle; 0xFFFFFFFF until one is set.
  unsigned int chartIdx(unsigned int triangle) const { return (*m_chartIndices)[triangle]; }
  void setChartIdx(unsigned int triangle, unsigned int chart) {
    (*m_chartIndices)[triangle] = chart;
  }
  /// The largest chart index. It is 0xFFFFFFFF when any triangle has no chart, and 0 when there are
  /// no triangles or no chart indices.
  unsigned int maxChartId() const;

 protected:
  void updateInternalArrayPointers() override;

 private:
  Words* m_chartIndices = nullptr;
};

}  // namespace pxg::geometry
