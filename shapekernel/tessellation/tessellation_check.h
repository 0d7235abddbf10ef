// Measures how well face meshes approximate their body, in both directions: from points of the
// trimmed faces to the meshes, and from points of the triangles to the faces.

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

/// For one face. Mesh, face and configuration are borrowed.
class SHAPEKERNEL_EXPORT CheckFaceTessellation {
 public:
  /// What is measured, bits of a mask.
  static constexpr int MARK_SURFACE = 1;  // points on surfaces get type 5 instead of 4
  static constexpr int BOUNDARY = 2;      // also along the trimming
  static constexpr int MESH_TO_FACE = 4;
  static constexpr int FACE_TO_MESH = 8;

  struct SamplePoint {
    double distance = -1;
    Vec3<double> facePoint;
    Vec3<double> meshPoint;
    /// 9 and 10: from the face, inside and on its boundary. 4 or 5, and 6: from the mesh to the
    /// surface and to the trimming.
    unsigned int type = 0;
    unsigned int faceIndex = NO_ID;
  };
  struct Result {
    unsigned int numSamples = 0;
    unsigned int numSamplesAboveLimit = 0;  // farther than the configuration's maxDist
    SamplePoint maxSample;  // below the limit, the distance can be less than it says
    double meanDistanceAboveLimit = 0;
    std::vector<SamplePoint> worstSamples;  // above the limit, the farthest first
  };

  /// The tolerance is that of projections and lengths. At least one of the worst samples is kept.
  CheckFaceTessellation(RawMesh& mesh, Body::Face const& face, double tolerance,
                        int maxWorstSamples, TessellatorConfig const& config);
  CheckFaceTessellation(CheckFaceTessellation const& other);
  CheckFaceTessellation& operator=(CheckFaceTessellation const&) = delete;
  ~CheckFaceTessellation();

  /// Samples about every sampleDistance, which must be above 0; results add up over calls.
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
  Vec3<double> nearestOnTrimming(Vec3<double> const& place) const;

  RawMesh& m_mesh;
  Body::Face const& m_face;
  TessellatorConfig const& m_config;
  double m_tolerance;
  std::size_t m_maxWorstSamples;
  int m_enabledFeatures;
  Hierarchy m_triangles, m_boundaryEdges;
  Array<Uv> m_trimPoints;
  std::vector<IndexedPolyLine<Array<Uv>>> m_trimPolygons;  // one for each loop
  Result m_result;
};

/// For all faces of a body. Everything is borrowed.
class SHAPEKERNEL_EXPORT CheckBodyTessellation {
 public:
  /// A mesh for each face, in the order of the body; faces without one are passed over. The
  /// configurations of single faces are named by their index.
  CheckBodyTessellation(Body const& body, Array<std::shared_ptr<RawMesh>> const& meshes,
                        TessellatorConfig const& config,
                        std::map<unsigned int, TessellatorConfig> const& faceConfigs)
      : m_body(body), m_meshes(meshes), m_config(config), m_faceConfigs(faceConfigs) {}

  /// Each face adds up to maxWorstSamples to the worst samples. A distance that is not above 0
  /// gives the empty result.
  CheckFaceTessellation::Result check(double tolerance, double sampleDistance, int checkFlags,
                                      int maxWorstSamples, bool multithreaded);

 private:
  Body const& m_body;
  Array<std::shared_ptr<RawMesh>> const& m_meshes;
  TessellatorConfig const& m_config;
  std::map<unsigned int, TessellatorConfig> const& m_faceConfigs;
};

}  // namespace pxg::geometry
