// Measures how closely face meshes approximate their body, in both directions: from points of the
// trimmed faces to the meshes, and from points of the meshes to the faces.

#pragma once

#include <map>
#include <memory>
#include <vector>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/spatial/indexed_poly_line.h"
#include "shapekernel/spatial/primitive_bvh.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

/// Measures the distance between a face and its mesh. The mesh, the face and the configuration must
/// outlive this object.
class SHAPEKERNEL_EXPORT CheckFaceTessellation {
 public:
  /// Bits of checkFlags, which chooses what is measured.
  // Measures nothing by itself. With this bit, distances from the mesh to the surface get the type
  // 5 instead of 4 (see SamplePoint::type).
  static constexpr int MARK_SURFACE = 1;
  static constexpr int BOUNDARY = 2;  // also measure along the trim loops
  static constexpr int MESH_TO_FACE = 4;
  static constexpr int FACE_TO_MESH = 8;

  struct SamplePoint {
    double distance = -1;
    Vec3<double> facePoint;
    Vec3<double> meshPoint;
    /// The kind of distance that was measured:
    ///   4 or 5: from a point of the mesh to the surface (5 with MARK_SURFACE)
    ///   6: from a point of the mesh to the trim loops
    ///   9: from a point inside the face to the mesh
    ///   10: from a point on the boundary of the face to the mesh
    unsigned int type = 0;
    unsigned int faceIndex = NO_ID;
  };
  struct Result {
    unsigned int numSamples = 0;
    // Number of samples farther away than maxDist of the configuration.
    unsigned int numSamplesAboveLimit = 0;
    // The sample with the largest distance. If this distance is within maxDist, the true distance
    // can be smaller, because a projection stops at the first point of the face that is close
    // enough.
    SamplePoint maxSample;
    double meanDistanceAboveLimit = 0;
    // The samples that are farther away than maxDist, or the farthest of them if there are too
    // many. The farthest sample comes first.
    std::vector<SamplePoint> worstSamples;
  };

  /// `tolerance` is the accuracy of projections and arc lengths. The result keeps the
  /// maxWorstSamples farthest samples, but at least one.
  CheckFaceTessellation(RawMesh& mesh, Body::Face const& face, double tolerance,
                        int maxWorstSamples, TessellatorConfig const& config);
  CheckFaceTessellation(CheckFaceTessellation const& other);
  CheckFaceTessellation& operator=(CheckFaceTessellation const&) = delete;
  ~CheckFaceTessellation();

  /// Measures the distance between mesh and face at points that are about sampleDistance apart.
  /// checkFlags chooses what is measured. Results of several calls are combined. Does nothing if
  /// sampleDistance is not above 0.
  void maxDistance(double sampleDistance, int checkFlags);
  Result const& result() const { return m_result; }

 protected:
  void createTrimPolygons();
  void maxDistFaceToMesh(double sampleDistance, int checkFlags);
  void maxDistMeshToFace(double sampleDistance, int checkFlags);
  void addSampleToResult(SamplePoint const& sample);

 private:
  using Uv = Vec2<double>;
  using Hierarchy = IndexedPrimitiveBVH<Vec3<float>>;

  void createMeshHierarchies();
  bool isInside(Uv const& uv) const;
  void checkFaceInterior(double sampleDistance);
  void checkFaceBoundary(double sampleDistance);
  Vec3<double> nearestOnTrimming(Vec3<double> const& query) const;

  RawMesh& m_mesh;
  Body::Face const& m_face;
  TessellatorConfig const& m_config;
  double m_tolerance;
  std::size_t m_maxWorstSamples;
  int m_enabledFeatures;
  Hierarchy m_triangles, m_boundaryEdges;
  Array<Uv> m_trimPoints;
  std::vector<IndexedPolyLine<Array<Uv>>> m_trimPolygons;  // one closed polygon for each trim loop
  Result m_result;
};

/// Measures the distances between the faces of a body and their meshes. All arguments of the
/// constructor must outlive this object.
class SHAPEKERNEL_EXPORT CheckBodyTessellation {
 public:
  /// `meshes` holds one mesh for each face, in the order of the body; faces with a null mesh are
  /// skipped. `faceConfigs` holds the settings of single faces, by the index of the face.
  CheckBodyTessellation(Body const& body, Array<std::shared_ptr<RawMesh>> const& meshes,
                        TessellatorConfig const& config,
                        std::map<unsigned int, TessellatorConfig> const& faceConfigs)
      : m_body(body), m_meshes(meshes), m_config(config), m_faceConfigs(faceConfigs) {}

  /// Returns the combined result of all faces. worstSamples holds up to maxWorstSamples for each
  /// face. meanDistanceAboveLimit is the mean of the values of the single faces. It leaves out
  /// faces without a sample that is farther away than maxDist. If sampleDistance is not above 0,
  /// the result is empty.
  CheckFaceTessellation::Result check(double tolerance, double sampleDistance, int checkFlags,
                                      int maxWorstSamples, bool multithreaded);

 private:
  Body const& m_body;
  Array<std::shared_ptr<RawMesh>> const& m_meshes;
  TessellatorConfig const& m_config;
  std::map<unsigned int, TessellatorConfig> const& m_faceConfigs;
};

}  // namespace pxg::geometry
