// Reduces triangle meshes point by point, the cheapest first.
//
//   ReduceData data;
//   data.setPercentage(0);         // as far as the limits allow
//   data.setMaxDistance(0.01f);
//   data.setFeatureAngle(0.5f);    // radians: keep sharper edges
//   Reducer reducer({&mesh}, {}, data);
//   Array<Array<unsigned int>> featureEdges;
//   Array<RemovalData> removals;
//   if (reducer.prepareReduction(featureEdges)) reducer.reduce(removals);
//   reducer.cleanUpReduction();
//
// Join loose triangles first, with the HealingOperator: as long as each has points of its own, none
// can go, and reduce answers true all the same.
//
// Removed points remain as unused ones, as do normals and texture coordinates that nothing shows
// any more. Healing takes them out, once nobody needs the old ids. As it rounds all places, it also
// has to merge points that come together, with the triangles between them:
//
//   using operators::mesh::HealingOperator;
//   BoundingBox<Vec3<float>> const box = mesh.boundingBox(true);
//   HealingOperator rest(mesh);
//   rest.configMergePoints(HealingOperator::MERGE_TOPOLOGICAL,
//                          /*tolerance*/ 1e-5f * (box.max - box.min).length(),
//                          /*removeUnused*/ true, /*keepReplaced*/ false, /*compact*/ true);
//   rest.setDeleteDegeneratedTriangles(true);
//   rest.configMergeNormals(true, 0, /*removeUnused*/ true, /*compact*/ true);
//   rest.configMergeTexCoords(/*uvSet*/ 0, HealingOperator::MERGE_TOPOLOGICAL, 0, 0,
//                             /*removeUnused*/ true, /*compact*/ true);
//   rest.apply();
//   mesh.compact();

#pragma once

#include <memory>
#include <set>

#include "shapekernel/reduction/mesh_curvature.h"
#include "shapekernel/reduction/reduce_queue.h"
#include "shapekernel/reduction/star.h"

namespace pxg::geometry {

/// A point that has gone into one of its neighbours.
struct RemovalData {
  unsigned int removedPoint;
  unsigned int targetPoint;
  float cost;  // the squared distance, weighted
  RawMesh* mesh;
};

/// Each mesh is reduced for itself, but all of them stand in one order and have one target. Ids
/// stay: a removed point remains as an unused one.
///
/// The meshes, the data and given curvatures must outlive the reducer. In the end the meshes keep
/// their feature marks and pins, and go on updating their neighbourhood.
class SHAPEKERNEL_EXPORT Reducer {
 public:
  /// A null mesh curvature, or none, stands for one that the reducer computes if it needs it.
  Reducer(Array<RawMesh*> const& meshes, Array<MeshCurvature*> const& curvatures,
          ReduceData const& data);
  Reducer(Reducer const&) = delete;
  Reducer& operator=(Reducer const&) = delete;
  ~Reducer();

  /// Only triangles of the set may vanish from the mesh; with an empty set all may. Call it before
  /// the reduction is prepared.
  void restrictReduction(RawMesh* mesh, std::set<unsigned int> const& triangles);

  /// Finds out what each removal would cost; once for each reducer. Receives the two points of each
  /// feature edge, for each mesh. False when there are no triangles or the callback said stop.
  bool prepareReduction(Array<Array<unsigned int>>& featureEdges);

  /// Appends what it removes, in that order. False when the callback said stop, or when the
  /// reduction has not been prepared; the meshes are valid in any case.
  bool reduce(Array<RemovalData>& removals);

  /// Frees what the reduction has noted about the meshes.
  void cleanUpReduction();

  // The rest works on the current mesh: the one that is being prepared or reduced.

  /// Whether the point can go; info receives the cheapest way.
  bool evaluateVertexRemoval(unsigned int const& point, RemovalInfo& info);

  // feature_detection.cpp
  /// Marks the edges where the surface bends, with bit 1 of their features and of their points'.
  void detectFeatures();
  /// Takes the marks from borders in smooth regions.
  void checkFeaturePoints();
  /// Takes the marks from triangles in smooth regions.
  void checkFeatureEdges();
  // 0 for a mesh without curvature.
  float gaussianCurvature(unsigned int const& point) const;
  float meanCurvature(unsigned int const& point) const;

 protected:
  // texture_seams.cpp
  /// For classes that derive from this one, which finds seams without it. The triangles as they lie
  /// in the texture: a mesh whose points are the texture coordinates.
  /// With pin, the points of the mesh on the seams of the set are pinned. Null when the set has no
  /// texture coordinates, or free slots among them.
  static std::unique_ptr<RawMesh> createUVMesh(RawMesh* mesh, unsigned int set, bool pin);

 private:
  friend class StarGeometry;
  friend class StarHistory;
  friend class Star;
  friend class RegularStar;
  friend class BoundaryStar;

  void prepareMesh(ReducedMesh& reduced);
  /// Numbers the points that may go at all.
  void listCandidates(ReducedMesh& reduced);
  bool isCandidate(unsigned int point) const;
  /// Whether the point has too many triangles to be evaluated now; notes it.
  bool mustWait(unsigned int point);
  /// Queues the cheapest way to remove the point, or withdraws it if there is none.
  void queueRemoval(ReduceQueue& queue, unsigned int point);
  /// The same for all points that still wait, in every mesh.
  void queueWaitingPoints(ReduceQueue& queue);
  Star& starOf(unsigned int point);
  RemovalInfo noRemoval() const;
  /// False when the callback says stop.
  bool reportProgress(unsigned int current) const;

  // feature_detection.cpp
  void unmarkSmoothBorders();
  void unmarkSmoothTriangles();
  /// The two points of each.
  Array<unsigned int> endsOfFeatureEdges() const;

  // texture_seams.cpp
  void pinTextureSeams();
  /// Makes features of them, and notes the points at which they end.
  void markSeams(std::vector<bool>& stays);
  static void unmarkSeams(ReducedMesh const& reduced);

  ReduceData const* m_data;
  double m_minDihedralCos;  // between the normals of neighbouring triangles
  std::vector<ReducedMesh> m_meshes;
  std::vector<std::unique_ptr<MeshCurvature>> m_ownCurvatures;
  ReducedMesh* m_current = nullptr;
  RegularStar m_regularStar;
  BoundaryStar m_boundaryStar;

  RawStars m_rawStars;  // by queue entry: what lay around the points
  std::unique_ptr<ReduceQueue> m_queue;
  unsigned int m_triangleTarget = 1;
};

}  // namespace pxg::geometry
