// Reduces triangle meshes: removes one point after another, always the one whose removal costs
// least. A point is removed by moving it into one of its neighbours (an edge collapse).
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
// Join loose triangles with the HealingOperator before a reduction. While each triangle has points
// of its own, no point can be removed, and reduce() returns true without having removed anything.
//
// Removed points stay in the mesh as unused points, so that all ids stay valid. When the old
// ids are no longer needed, delete these points, together with the values that belong to them:
//
//   mesh.points()->forEachUsed([&](unsigned int point) {
//     if (mesh.unusedPoint(point)) mesh.removePoint(point);
//   });
//   mesh.compact();  // changes the ids of the others
//
// Normals and texture coordinates that have index triples of their own aren't deleted with the
// points. The HealingOperator can delete those that no triangle uses any more.

#pragma once

#include <memory>
#include <set>

#include "shapekernel/reduction/mesh_curvature.h"
#include "shapekernel/reduction/reduce_queue.h"
#include "shapekernel/reduction/star.h"

namespace pxg::geometry {

/// A removed point, and the neighbour into which it was moved.
struct RemovalData {
  unsigned int removedPoint;
  unsigned int targetPoint;
  // squared distance between the old and the new surface; multiplied by the distance weight of
  // ReduceData when weights are allowed
  float cost;
  RawMesh* mesh;
};

/// Reduces one or several meshes. Several meshes share one queue, so that the cheapest removal in
/// any of them comes first, and one limit for the number of triangles that remain. Ids don't
/// change: a removed point stays in its mesh as an unused point.
///
/// The meshes, the data and the given curvatures must outlive the reducer. After the reduction the
/// meshes keep their feature marks and pinned points, and they still update their neighbourhood
/// when they are edited.
class SHAPEKERNEL_EXPORT Reducer {
 public:
  /// Takes one curvature for each mesh. Where it is null or missing, the reducer computes the
  /// curvature itself, but only when the feature angle in the data isn't 0.
  Reducer(Array<RawMesh*> const& meshes, Array<MeshCurvature*> const& curvatures,
          ReduceData const& data);
  Reducer(Reducer const&) = delete;
  Reducer& operator=(Reducer const&) = delete;
  ~Reducer();

  /// Allows only the given triangles to vanish from the mesh. With an empty set all triangles may
  /// vanish. Must be called before prepareReduction().
  void restrictReduction(RawMesh* mesh, std::set<unsigned int> const& triangles);

  /// Finds the cheapest removal of each point and fills the queue. Call it once for each reducer.
  /// featureEdges receives a list for each mesh, with the ids of the two end points of each feature
  /// edge. Returns false when there are no triangles, or when the progress callback stopped the
  /// reduction.
  bool prepareReduction(Array<Array<unsigned int>>& featureEdges);

  /// Removes points until the limits in ReduceData are reached. Appends each removal to the list,
  /// in the order in which they happened. Can be called only once for each reducer.
  ///
  /// Returns false when the progress callback stopped the reduction. Also returns false, and does
  /// nothing, when prepareReduction() hasn't succeeded before, or when reduce() was called already.
  /// The meshes are valid in any case.
  bool reduce(Array<RemovalData>& removals);

  /// Frees the memory that the reduction needed, and removes the marks of texture seams from the
  /// meshes.
  void cleanUpReduction();

  // The operations below work on the current mesh: the one that is being prepared or reduced.

  /// Finds the cheapest way to remove the point and writes it into info. Returns false when the
  /// point can't be removed.
  bool evaluateVertexRemoval(unsigned int const& point, RemovalInfo& info);

  // Defined in feature_detection.cpp:
  /// Marks the edges at which the surface bends by more than the feature angle. Sets the
  /// feature bit with the value 1 for these edges and their end points.
  void detectFeatures();
  /// Finds border points at which all edges are features, though the mean curvature is nearly the
  /// same at the point and at its neighbours. The surface is smooth there, so the edges at these
  /// points lose their feature marks.
  void checkFeaturePoints();
  /// Finds pairs of neighbouring triangles whose four outer edges are all features, though the mean
  /// curvature is nearly the same at all four corners. The surface is smooth there, so all edges of
  /// the two triangles lose their feature marks.
  void checkFeatureEdges();
  // Return the curvature at the point, or 0 when the current mesh has no curvature.
  float gaussianCurvature(unsigned int const& point) const;
  float meanCurvature(unsigned int const& point) const;

 protected:
  // Defined in texture_seams.cpp:
  /// Creates a flat mesh of the triangles as they lie in the texture: its points are the texture
  /// coordinates of the set, with the same ids. The Reducer itself doesn't call this function; it
  /// is there for derived classes.
  ///
  /// With pin, the points of the given mesh that lie on texture seams of this set are pinned.
  /// Returns null when the set has no texture coordinates, or when there are free slots between
  /// them.
  static std::unique_ptr<RawMesh> createUVMesh(RawMesh* mesh, unsigned int set, bool pin);

 private:
  friend class StarGeometry;
  friend class StarHistory;
  friend class Star;
  friend class RegularStar;
  friend class BoundaryStar;

  void prepareMesh(ReducedMesh& reduced);
  /// Gives a queue entry to each point that may be removed at all.
  void listCandidates(ReducedMesh& reduced);
  bool isCandidate(unsigned int point) const;
  /// Returns true when the point has too many triangles to be evaluated now. Stores the result in
  /// ReducedMesh::isWaiting.
  bool mustWait(unsigned int point);
  /// Evaluates the point and puts its cheapest removal into the queue. Removes the point from the
  /// queue when it can't be removed from the mesh.
  void queueRemoval(ReduceQueue& queue, unsigned int point);
  /// Evaluates all waiting points (see ReducedMesh::isWaiting) of all meshes, and puts their
  /// cheapest removals into the queue.
  void queueWaitingPoints(ReduceQueue& queue);
  Star& starOf(unsigned int point);
  RemovalInfo noRemoval() const;
  /// Tells the progress callback how many points are done. Returns false when it stops the
  /// reduction.
  bool reportProgress(unsigned int current) const;

  // Defined in feature_detection.cpp:
  void unmarkSmoothBorders();
  void unmarkSmoothTriangles();
  /// Returns the ids of the two end points of each feature edge, one pair after the other.
  Array<unsigned int> endsOfFeatureEdges() const;

  // Defined in texture_seams.cpp:
  void pinTextureSeams();
  /// Marks texture seams as features for the time of the reduction. Sets stays[p] for each point p
  /// that must not be removed: where a texture seam reaches a border or ends at another feature.
  void markTextureSeams(std::vector<bool>& stays);
  static void unmarkTextureSeams(ReducedMesh const& reduced);

  ReduceData const* m_data;
  // cosine of the largest angle allowed between the normals of neighbouring triangles
  double m_minDihedralCos;
  std::vector<ReducedMesh> m_meshes;
  std::vector<std::unique_ptr<MeshCurvature>> m_ownCurvatures;
  ReducedMesh* m_current = nullptr;
  RegularStar m_regularStar;
  BoundaryStar m_boundaryStar;

  // neighbours of each point before the reduction, indexed by the point's entry in the queue
  RawStars m_rawStars;
  std::unique_ptr<ReduceQueue> m_queue;
  unsigned int m_triangleTarget = 1;
};

}  // namespace pxg::geometry
