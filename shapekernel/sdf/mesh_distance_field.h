#pragma once

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/sdf/compute_signed_distance_field.h"
#include "shapekernel/sdf/nearest_triangle.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

/// Computes the distance to a triangle mesh. Only measures the distance to primary triangles; see
/// VoxelShrinkWrap::addMesh().
class SHAPEKERNEL_EXPORT ComputeSignedDistanceFieldOfTriangleMesh
    : public ComputeSignedDistanceField {
 public:
  using ComputeSignedDistanceField::ComputeSignedDistanceField;

  /// A triangle and the codes by which distToTriangle() names its corners and edges. The code is n
  /// + 1 for point n of the mesh and -(n + 1) for edge n; the interior has the code 0.
  struct TriangleData : NearestTriangle::Triangle {
    std::array<int, 3> pointCodes, edgeCodes;
  };

  /// The data for measuring distances. Several threads can read it at the same time.
  struct SHAPEKERNEL_EXPORT ComputeSDFThreadData {
    NearestTriangle nearest;
    /// Only triangles nearer than this are found.
    float limit = std::numeric_limits<float>::max();
    /// The voxels that may get a distance.
    BoundingBox<Vec3<int>> domain{};

    TriangleData triangleData(unsigned int triangle) const;
    float squaredLimit() const {
      return std::min(limit * limit, std::numeric_limits<float>::max());
    }
  };

  // Compute distances for single positions. run() gives the same results, but searches for
  // neighbouring voxels together. The functions return false when no triangle is within the limit;
  // the distance is then the limit. The functions with a date in their names do the same as those
  // without.

  /// Finds the triangles that can be nearest. When several are equally near, the one that run()
  /// would use comes before the others.
  static void getClosestTriangles(std::vector<unsigned int>& triangles, Vec3<float> const& position,
                                  ComputeSDFThreadData const* data);
  static bool getClosestPoint(float& distance, std::vector<unsigned int> const& triangles,
                              Vec3<float> const& position, ComputeSDFThreadData const* data);
  /// Finds the distance to the nearest of the triangles, negative inside the mesh.
  static bool getClosestPointDirection(float& distance, std::vector<unsigned int> const& triangles,
                                       Vec3<float> const& position,
                                       ComputeSDFThreadData const* data);
  static bool getClosestPointDirectionFIX_SSVG_SDF_COMP_2025_06_25(
      float& distance, std::vector<unsigned int> const& triangles, Vec3<float> const& position,
      ComputeSDFThreadData const* data) {
    return getClosestPointDirection(distance, triangles, position, data);
  }

  /// Measures the distance to a triangle, unless a quick test shows that it is above
  /// squaredDistance. Replaces squaredDistance by the measured value, and returns the code of the
  /// nearest corner, edge or interior.
  ///
  /// The new squaredDistance can also be larger than before, so keep a copy of the old value. When
  /// it hasn't become smaller, ignore the result and the other outputs.
  static int distToTriangle(Vec3<float>& toClosest, float& squaredDistance, float& planeDistance,
                            Vec3<float> const& position, TriangleData const& triangle);
  static int distToTriangleFIX_SSVG_SDF_COMP_2025_06_25(Vec3<float>& toClosest,
                                                        float& squaredDistance,
                                                        float& planeDistance,
                                                        Vec3<float> const& position,
                                                        TriangleData const& triangle) {
    return distToTriangle(toClosest, squaredDistance, planeDistance, position, triangle);
  }
  static void distToTriangle(float& squaredDistance, Vec3<float> const& position,
                             TriangleData const& triangle) {
    Vec3<float> toClosest;
    float planeDistance;
    distToTriangle(toClosest, squaredDistance, planeDistance, position, triangle);
  }

 protected:
  void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) override;

  // Compute the distances of the voxels in a block and store them in the field. The function with
  // the date in its name measures the distance to the surface after it was moved by the offset; the
  // other one ignores the offset.
  static void computeDistanceFieldBlock(BlockThreadData* block, ComputeSDFThreadData const* data);
  static void computeDistanceFieldBlockFIX_SSVG_SDF_COMP_2025_06_25(
      BlockThreadData* block, ComputeSDFThreadData const* data);

  /// Adds all triangles to the mesh, which must be empty. Corners at nearly the same position
  /// become one point, and triangles that face the other way than their neighbours are reversed.
  void createMesh();
  /// Does the same as createMesh(), and adds all points to a search tree. The mesh must have
  /// created that tree.
  void createMesh(IRawMesh::SearchTree<Vec3<float>>& pointTree);

  std::shared_ptr<RawMesh> m_mesh;

 private:
  /// Returns the distance up to which corners become one point.
  float joiningDistance() const;
  /// Computes the distances of a block to the surface, moved outwards by the offset.
  void measureBlock(BlockThreadData& block, ComputeSDFThreadData const& data, float offset);
};

}  // namespace pxg::geometry
