#pragma once

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/sdf/compute_signed_distance_field.h"
#include "shapekernel/sdf/nearest_triangle.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

/// Measures the distance to the primary triangles that have been added.
class SHAPEKERNEL_EXPORT ComputeSignedDistanceFieldOfTriangleMesh
    : public ComputeSignedDistanceField {
 public:
  using ComputeSignedDistanceField::ComputeSignedDistanceField;

  /// A triangle with the codes of its parts: n + 1 for point n of the mesh, -(n + 1) for edge n.
  /// That of the inside is 0.
  struct TriangleData : NearestTriangle::Triangle {
    std::array<int, 3> pointCodes, edgeCodes;
  };

  /// What distances are measured with. Any thread may read it.
  struct SHAPEKERNEL_EXPORT ComputeSDFThreadData {
    NearestTriangle nearest;
    /// What is as far away or farther is not found.
    float limit = std::numeric_limits<float>::max();
    /// The voxels that may get a distance.
    BoundingBox<Vec3<int>> domain{};

    TriangleData triangleData(unsigned int triangle) const;
    float squaredLimit() const {
      return std::min(limit * limit, std::numeric_limits<float>::max());
    }
  };

  // For single places; a run finds the same, but lets neighbouring voxels share the search. False
  // when nothing is within the limit, which then is the distance. The dated forms do the same.

  /// The triangles that can be nearest, with the one that wins a tie before the others.
  static void getClosestTriangles(std::vector<unsigned int>& triangles, Vec3<float> const& place,
                                  ComputeSDFThreadData const* data);
  static bool getClosestPoint(float& distance, std::vector<unsigned int> const& triangles,
                              Vec3<float> const& place, ComputeSDFThreadData const* data);
  /// The distance is negative inside.
  static bool getClosestPointDirection(float& distance, std::vector<unsigned int> const& triangles,
                                       Vec3<float> const& place, ComputeSDFThreadData const* data);
  static bool getClosestPointDirectionFIX_SSVG_SDF_COMP_2025_06_25(
      float& distance, std::vector<unsigned int> const& triangles, Vec3<float> const& place,
      ComputeSDFThreadData const* data) {
    return getClosestPointDirection(distance, triangles, place, data);
  }

  /// Takes the squared distance to beat, and puts the triangle's own there. The result is the code
  /// of the nearest part. Unless the squared distance has become less, nothing of this counts.
  static int distToTriangle(Vec3<float>& toClosest, float& squaredDistance, float& planeDistance,
                            Vec3<float> const& place, TriangleData const& triangle);
  static int distToTriangleFIX_SSVG_SDF_COMP_2025_06_25(Vec3<float>& toClosest,
                                                        float& squaredDistance,
                                                        float& planeDistance,
                                                        Vec3<float> const& place,
                                                        TriangleData const& triangle) {
    return distToTriangle(toClosest, squaredDistance, planeDistance, place, triangle);
  }
  static void distToTriangle(float& squaredDistance, Vec3<float> const& place,
                             TriangleData const& triangle) {
    Vec3<float> toClosest;
    float planeDistance;
    distToTriangle(toClosest, squaredDistance, planeDistance, place, triangle);
  }

 protected:
  void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) override;

  // Measure a block's voxels and put them into the field. The dated form measures the distance to
  // the surface that the offset has moved.
  static void computeDistanceFieldBlock(BlockThreadData* block, ComputeSDFThreadData const* data);
  static void computeDistanceFieldBlockFIX_SSVG_SDF_COMP_2025_06_25(
      BlockThreadData* block, ComputeSDFThreadData const* data);

  /// Adds all triangles to the mesh, which must be empty; corners at nearly the same place become
  /// one point, and triangles that face against those around them turn.
  void createMesh();
  /// The same for those who want to search its points: the tree, made by the mesh, takes them.
  void createMesh(IRawMesh::SearchTree<Vec3<float>>& pointTree);

  std::shared_ptr<RawMesh> m_mesh;

 private:
  float joiningDistance() const;
  void measureBlock(BlockThreadData& block, ComputeSDFThreadData const& data, float offset);
};

}  // namespace pxg::geometry
