// The body: an ordered list of trimmed faces that may meet along their edges.
//
// This header is the table of contents of the class: each operation is defined in the source that
// stands above it. Faces are addressed by their index. A set of face indices selects the faces that
// an operation works on; the empty set stands for all of them, and numbers without a face for none.
//
// One thread uses a body at a time: const operations fill caches.

#pragma once

#include <iosfwd>
#include <list>
#include <map>
#include <set>
#include <span>
#include <vector>

#include "shapekernel/brep/face.h"

namespace pxg::geometry {

class ProgressReporter;

class SHAPEKERNEL_EXPORT Body {
 public:
  class Face;
  struct TrimLoopSegmentPoint;
  class TrimLoopSegmentPointTree;

  using FaceSet = std::set<unsigned int>;
  using Surface = geometry::Face::Surface;
  using TrimLoop = geometry::Face::TrimLoop;
  using TrimLoopSegment = geometry::Face::TrimLoopSegment;

  /// A surface in a row of neighbours, compared with the one that the row was asked for.
  struct SurfaceOrientTupel {
    Surface const* surface;
    unsigned int orientation;  // the codes of all sides crossed on the way, combined by xor
    bool swapOtherParameter;   // the parameter that runs along the row has the opposite sense
  };

  /// A surface in a row, with the parameters at which it is to be cut.
  struct SurfaceArrayPropagateData {
    Surface const* surface;
    unsigned int orientation;
    bool swapOtherParameter;
    bool valuesAreV;
    Array<double> values;
    double rangeLow = 0, rangeHigh = 0;  // of the parameter that runs along the cuts
    bool reached = false;                // the latest value was found on the shared side
  };

  /// What normalize does, bits of a mask.
  static constexpr unsigned int NORMALIZE_TRIM_SURFACE = 1;
  static constexpr unsigned int NORMALIZE_UNIT_DOMAIN = 2;
  static constexpr unsigned int NORMALIZE_TRIM_LOOPS = 4;
  static constexpr unsigned int NORMALIZE_MIRROR_KNOTS = 8;  // only while surfaces are trimmed

  // body.cpp
  Body();
  /// A copy has faces of its own, linked like those of its source.
  Body(Body const& other);
  Body& operator=(Body const& other);
  virtual ~Body();
  int numFaces() const { return static_cast<int>(m_faces.size()); }
  Face* face(int const& i) { return m_faces[i].get(); }
  Face const* face(int const& i) const { return m_faces[i].get(); }
  std::map<Face const*, unsigned int, std::less<>> const& face2IdxMap() const {
    return m_face2IdxMap;
  }
  /// Inserts an empty face, which the body owns; an index beyond the end appends it.
  Face* createFace(unsigned int index);
  /// 0xFFFFFFFF when the body has no such face. Takes any address, also of a face that is gone.
  unsigned int faceIdx(geometry::Face const* face) const;
  /// Of the face that the surface belongs to.
  unsigned int faceIdx(Surface const* surface) const;
  unsigned int getCADIdentifier() const { return m_cadIdentifier; }
  void setCADIdentifier(unsigned int id) { m_cadIdentifier = id; }
  // Setters pass the value on to all faces. The point tolerance tells the unit: 1e-7 for metres.
  double nurbsEpsilon() const { return m_nurbsEpsilon; }
  double nurbsPointEpsilon() const { return m_nurbsPointEpsilon; }
  double nurbsG1MaxAngle() const { return m_nurbsG1MaxAngle; }
  void setNurbsEpsilon(double epsilon) const;
  void setNurbsPointEpsilon(double epsilon) const;
  void setNurbsG1MaxAngle(double degrees) const;
  /// In the order in which the faces name them.
  Array<unsigned int> shellIds() const;
  Array<unsigned int> facesOfShell(unsigned int id) const;
  /// The surfaces of the shell share the transform. Faces that join later don't get it.
  void setShellEvalTransform(unsigned int id, SmartPtr<NURBSSurface::EvalTransform> transform);
  SmartPtr<NURBSSurface::EvalTransform> shellEvalTransform(unsigned int id) const;
  /// All that are set, by shell.
  std::map<unsigned int, SmartPtr<NURBSSurface::EvalTransform>> const& shellEvalTransforms() const {
    return m_shellEvalTransforms;
  }
  BoundingBox<Vec3<double>> const& boundingBox(double tolerance) const;
  void invalidateBoundingBox(int boxes) const;
  int enableEvaluation(int features) const;
  void disableEvaluation(int features) const;
  void limitKnotMultiplicity(double const& tolerance);
  /// Whether every trim segment has a neighbour, however the faces are turned; see fixOrientation.
  /// A body without faces is closed, too.
  bool isClosed() const;
  /// Removes all faces and shell transforms.
  void clear(bool freeMemory);
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

  // face_list.cpp
  void deleteFace(unsigned int index);
  void deleteFace(Face* face);
  /// newIndices gets the new index of every old face, 0xFFFFFFFF for those that are gone.
  void deleteFaces(Array<unsigned int>& newIndices, Array<unsigned int> const& indices);
  void setFace(int const& index, Face* face);
  /// Face i becomes the one that had the index order[i].
  void reorderFaces(std::vector<unsigned int> const& order);
  // Take all faces of another body and leave it empty. 0xFFFFFFFF keeps their shells; otherwise
  // they join the shell, and stay where they are in space.
  void appendBody(Body& other, unsigned int shellId);
  void insertBody(unsigned int position, Body& other, unsigned int shellId);
  /// Finds nothing to merge: always false.
  bool mergeUntrimmedFaces(double tolerance, double endPointTolerance, FaceSet& faces);

  // body_copy.cpp
  void copyFaces(Body& target, Array<unsigned int> const& indices) const;

  // face_sets.cpp
  /// Moves faces into another body, which is emptied first. An empty list moves none; with
  /// keepIfEmpty, links to other bodies then stay as well.
  void cutFaces(Body& cutBody, Array<unsigned int>& newIndices, Array<unsigned int> const& indices,
                bool keepIfEmpty);
  /// Puts the faces back at the indices that they were cut from, in ascending order.
  void restoreBody(Body& cutBody, Array<unsigned int> const& indices);
  /// Copies each set of connected faces into a body of its own, which the caller owns. The copies
  /// may take over the links to other bodies.
  Array<Body*> separateFaceSets(bool takeOverLinks) const;

  // body_equality.cpp
  /// Whether the faces, pair by pair, have the same shape and trimming.
  bool isEqual(Body const& other, double tolerance) const;
  bool isEqual(Body const& other, double tolerance, std::vector<unsigned int> const& faces,
               std::vector<unsigned int> const& otherFaces) const;

  // sewing/segment_neighbors.cpp
  /// Links trim segments that run along each other. True when the body changed, except by links
  /// that only the orientation of a loop could decide.
  bool determineSegmentNeighbors(double adjacencyTolerance, double endPointTolerance,
                                 FaceSet const& faces, bool splitBoundaryFirst,
                                 bool splitAtG1Breaks);
  /// Deletes short segments without neighbour in corners that are closed without them.
  bool fixHolesOfDetermineSegmentNeighbors(double tolerance, FaceSet const& faces);
  void fixCorruptSegmentNeighbors(double const& tolerance, bool unlinkOtherBodies);
  void adjustSegmentEndPoints(double const& tolerance);
  void invalidateNeighborSegments();
  /// Parts the face from the listed faces.
  void invalidateNeighborSegmentsOfFace(int faceIndex, FaceSet const& faces);

  // sewing/surface_neighbors.cpp
  /// Links surfaces that lie on each other along whole sides of their domains.
  bool determineSurfaceNeighbors(double const& tolerance, FaceSet const& faces);
  bool checkAndFixConsistencyOfSurfaceNeighbors() const;
  /// Also clears the rows of surfaces through the faces.
  void clearSurfaceNeighbors(FaceSet const& faces);
  /// Those of surfaces go in whole rows too.
  void clearSamples(unsigned int samples) const;
  /// The row through a surface, from end to end: across its u-sides or its v-sides, and within one
  /// group when groups are given. A surface in none of them ends the row.
  void neighboredSurfaces(std::list<SurfaceOrientTupel>& row, Surface const* start,
                          bool acrossUSides,
                          std::map<Surface const*, unsigned int> const* groups) const;

  // sewing/side_merging.cpp
  /// Joins the pieces of each domain side in outer loops, and those of the neighbour with them.
  bool mergeSegmentsOnDomainBoundaries(FaceSet const& faces);

  // body_normalize.cpp
  /// Deletes faces that lie beside their surface.
  void normalize(unsigned int const& mode);

  // body_orientation.cpp
  /// Turns faces over until neighbours agree; the largest set that agrees stays as it is. Returns
  /// the faces that were turned.
  Array<unsigned int> fixOrientation(bool sameShellOnly);

  // sewing/duplicate_faces.cpp
  /// Groups of equal faces. The first face of each is listed only with includeReference. Here the
  /// empty set stands for no face.
  Array<FaceSet> duplicateFaces(double tolerance, bool includeReference, FaceSet const& faces,
                                ProgressReporter* reporter) const;
  Array<FaceSet> duplicateFaces(double tolerance, bool includeReference,
                                ProgressReporter* reporter) const;
  bool deleteDuplicateFaces(double tolerance, ProgressReporter* reporter);

  // body_cleanup.cpp
  /// Returns the indices that the deleted faces had.
  Array<int> deleteEmptyFaces(double const& minArea);
  /// Faces that lose their outer loop are deleted, or get the default one.
  bool deleteShortSegments(double minLength, bool deleteEmptyFaces, bool keepLinked = false);
  bool clampTrimmingLoops(double maxDistance, double tolerance);
  void forceClosedTrimmingLoops(double tolerance);
  void fixClosedCornerLoops();

  // sewing/face_subdivision.cpp
  /// Cuts untrimmed faces until the corners of their neighbours lie on corners of their own. The
  /// set names the same faces afterwards, by their new indices.
  bool subdivideUntrimmedFaces(double tolerance, double endPointTolerance, FaceSet& faces,
                               double normalAngle, int growDepth, bool splitAtKnots,
                               ProgressReporter* reporter);

 protected:
  struct FaceCopyMaps;

  // body.cpp
  void buildFaceIdxMap();
  /// For the faces from an index on.
  void updateFaceIdxMap(std::size_t first);
  /// In the map: those from the first on, when a single face has come or gone there.
  void shiftIndices(unsigned int first, int step);
  void computeBoundingBox(double tolerance) const;
  /// Before an edit of surfaces: each face that shares one with another face gets its own.
  void unshareSurfaces();
  /// The face becomes one of this body: it names it and has its tolerances.
  void adopt(Face& face);
  /// After faces have left: they name no body any more, unless another one has taken them. Surfaces
  /// that others use as well stay with these, and those that left get copies.
  void release(std::span<SmartPtr<Face> const> faces);

  // body_copy.cpp
  void copy(Body const& source, Array<unsigned int> const& indices);
  // All copies are noted, and the maps completed, before links are set between them.
  static void setMapEntriesForFaceCopy(Face const* source, Face* copy, FaceCopyMaps& maps);
  /// Also makes samples share points where their sources do.
  static void completeMapEntries(FaceCopyMaps& maps);
  static void applyMapEntriesForFaceCopy(Face const* source, Face* copy, FaceCopyMaps const& maps);
  /// Copies that no body holds yet, linked with each other alone.
  std::vector<SmartPtr<Face>> linkedCopies(Array<unsigned int> const& indices) const;
  /// Takes over the transforms of the shells to which these faces belong.
  void copyShellTransforms(Body const& source, std::vector<SmartPtr<Face>> const& faces);

  // sewing/segment_points.cpp
  void fillSegmentEndPointsTree(TrimLoopSegmentPointTree& tree, FaceSet const& faces,
                                bool skipLinkedSegments, bool withNormals,
                                bool boundaryKnotPoints) const;

  // sewing/surface_neighbors.cpp
  unsigned int checkSurfaceAdjacency(Surface const* a, int sideA, Surface const* b, int sideB,
                                     double& deviation, double const& tolerance) const;

  // sewing/segment_splitting.cpp
  /// Splits segments without neighbour where ends of others, or knot lines, lie on them.
  bool splitBoundarySegments(FaceSet* changedFaces, double tolerance, double endPointTolerance,
                             FaceSet const& faces, double normalAngle, bool boundaryKnotPoints,
                             bool splitAtG1Breaks);

  // sewing/duplicate_faces.cpp
  /// Whether b covers the trimmed region of a.
  bool checkDuplicateSurfaces(Surface const* a, Surface const* b, double tolerance,
                              bool compareBoxes) const;
  bool checkDuplicateSurfaces(unsigned int i, unsigned int j, double tolerance,
                              bool compareBoxes) const;

  // sewing/face_subdivision.cpp
  /// Adds the face of the seed to a selection, and those of the faces that are reached from it by
  /// crossing face after face. The first one is crossed to the side given.
  bool subdivideUntrimmedFacesGrowSelection(FaceSet& selection, TrimLoopSegment* seed, int side,
                                            double tolerance, FaceSet& faces, int depth);

  // sewing/face_cutting.cpp
  /// One pass. The pieces join the faces.
  bool subdivideUntrimmedFacesIter(std::map<unsigned int, SmartPtr<TrimLoop>>& savedLoops,
                                   double tolerance, double endPointTolerance, FaceSet& faces);

  // sewing/split_propagation.cpp
  void propagateSplitValues(std::list<SurfaceArrayPropagateData>& records, Surface const* surface,
                            std::list<double> const& values, bool valuesAreV,
                            FaceSet const& faces) const;

 private:
  class Subdivision;

  std::vector<SmartPtr<Face>> m_faces;
  std::map<Face const*, unsigned int, std::less<>> m_face2IdxMap;
  std::map<unsigned int, SmartPtr<NURBSSurface::EvalTransform>> m_shellEvalTransforms;
  unsigned int m_cadIdentifier = 0;
  mutable BoundingBox<Vec3<double>> m_boundingBox;
  mutable double m_nurbsEpsilon = ParametricBase::m_doubleEpsilon;
  mutable double m_nurbsPointEpsilon = ParametricBase::m_doublePointEpsilon;
  mutable double m_nurbsG1MaxAngle = ParametricBase::m_g1MaxAngle;
};

// body_equality.cpp
SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, Body const& body);

// split_propagation.cpp
/// Carries the cuts of one record to all others of the row.
SHAPEKERNEL_EXPORT void propagateSurfaceArrayValues(
    std::list<Body::SurfaceArrayPropagateData>& records,
    std::list<Body::SurfaceArrayPropagateData>::iterator source, double distanceTolerance,
    double acceptDistance);

}  // namespace pxg::geometry
