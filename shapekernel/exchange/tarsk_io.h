// Converts bodies and curves from other systems, which a host application hands over as interchange
// records.
//
//   Body body;
//   auto const converter = TarskIO::createDefault(&body, nullptr, false, false, false, 0.01);
//   converter->convertToBody(&faces, {}, nullptr);
//   TarskIO::deleteVRNFaceList(&faces);
//
// Such data is rarely clean. So the conversion also repairs the body: it links shared edges,
// removes short edges, empty faces and duplicates, and reverses faces until all have the same
// orientation. The flags select these steps.
//
// The default tolerances are made for millimetres. The conversion derives the unit of the body from
// them. For a body in metres, set all tolerances. To mesh it later, also set the point tolerance of
// the body to 1e-7.
//
// A converter can be used for any number of conversions, but only by one thread at a time. It
// doesn't own the body, the wire set and the progress reporter.

#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/wire_set.h"
#include "shapekernel/exchange/interchange.h"

namespace pxg::geometry {

class BodyInfo;
class ProgressReporter;
class ThreadPool;

class SHAPEKERNEL_EXPORT TarskIO {
 public:
  /// Flags that select the steps of a body conversion.
  ///
  /// ORIENT_LOOPS also reverses whole loops and faces where needed. Without it, only segments are
  /// reversed.
  static constexpr unsigned int ORIENT_LOOPS = 0x1;
  static constexpr unsigned int FIND_SURFACE_NEIGHBORS = 0x2;
  static constexpr unsigned int FIND_SEGMENT_NEIGHBORS = 0x4;
  static constexpr unsigned int DELETE_SHORT_SEGMENTS = 0x20;
  static constexpr unsigned int DELETE_EMPTY_FACES = 0x40;
  static constexpr unsigned int IGNORE_NAMED_NEIGHBORS = 0x80;
  static constexpr unsigned int ORIENT_FACES = 0x100;
  static constexpr unsigned int ORIENT_SHELLS_APART = 0x200;
  // Mirrors the knots of a surface if its domain begins exactly where its loops end: [0, a] becomes
  // [-a, 0], so that the loops lie in the domain. TRIM_SURFACES has no effect then.
  static constexpr unsigned int MIRROR_KNOTS = 0x400;
  // Cuts each surface to the bounding box of its loops as soon as the face is converted. Without
  // this flag, surfaces are cut later, when the whole body is repaired.
  static constexpr unsigned int TRIM_SURFACES = 0x800;
  static constexpr unsigned int REMOVE_DUPLICATES = 0x2000;

  /// The data of one body for the static conversion functions. Each body needs a converter of its
  /// own.
  struct VrnBodyInfo {
    void* unused = nullptr;  // free for the host application
    std::shared_ptr<TarskIO> converter;
    VRNFaceList const* faceList = nullptr;
    std::map<VRNFace*, unsigned int> shellIds;
    std::map<VRNFace*, math::Mat4<double>> transforms;
    std::function<void()> callback;  // called when the body has been converted; may be empty
  };
  struct VrnWireSetInfo {
    void* unused = nullptr;  // free for the host application
    std::shared_ptr<TarskIO> converter;
    VRNCurveList const* curveList = nullptr;
    std::map<VRNCurve3D*, unsigned int> groupIds;
    void* unused2[2] = {};
    std::function<void()> callback;
  };

  /// Settings for the search for neighbouring segments (determineSegmentNeighborsIterative).
  struct DetermineNeighborsOptions {
    static constexpr unsigned int SUBDIVIDE_FACES = 0x1;
    static constexpr unsigned int MERGE_SEGMENTS = 0x2;
    static constexpr unsigned int DELETE_EMPTY_FACES = 0x4;
    static constexpr unsigned int ORIENT_SHELLS_APART = 0x8;
    static constexpr unsigned int ORIENT_FACES = 0x10;

    unsigned int flags = 0;
    double neighborTolerance = 0.05;
    double minSegmentLength = 0.001;
    bool detectSurfaceNeighbors = false;
    // The following four values are used only with SUBDIVIDE_FACES. A face is then cut where a
    // corner of a neighbour touches one of its sides.
    //
    // subdivisionArg1 is the least distance between two cuts, and between a cut and a corner of the
    // face.
    double subdivisionArg1 = 0.5;
    // An angle in degrees. A corner or knot line of a neighbour only starts cuts if the normals of
    // the two faces differ by more than this angle. 0 allows any angle. The value is ignored if
    // subdivisionArg3 is 0 and subdivisionArg4 is false.
    double subdivisionArg2 = 0;
    // Each cut creates new corners, which may require cuts in further faces. This value limits how
    // many faces away from the first corner such cuts are made. 0 means no limit.
    int subdivisionArg3 = 0;
    // Whether faces are also cut where knot lines of their neighbours end.
    bool subdivisionArg4 = false;
  };

  // Defined in tarsk_io.cpp:
  /// Creates a converter. `body` or `wireSet` may be null if nothing will be converted to it.
  TarskIO(Body* body, WireSet* wireSet, unsigned int flags);

  TarskIO(TarskIO const&) = default;
  TarskIO& operator=(TarskIO const&) = default;
  virtual ~TarskIO();
  /// Creates a converter with the steps that most bodies need. With keepOrientation, the
  /// orientation of faces and loops isn't changed.
  static std::shared_ptr<TarskIO> createDefault(Body* body, WireSet* wireSet, bool keepOrientation,
                                                bool removeDuplicates, bool trimSurfaces,
                                                double neighborTolerance);

  /// Sets the largest distance between two edges that are treated as one shared edge.
  void setNeighborTolerance(double tolerance) { m_neighborTolerance = tolerance; }

  void setMinSegmentLength(double length) { m_minSegmentLength = length; }
  /// Sets the area below which a face is removed. A smaller face stays if its removal would leave a
  /// hole.
  void setMinSurfaceArea(double area) { m_minSurfaceArea = area; }
  /// Sets the reporter for conversions to a body. It is called from the thread that converts. So
  /// when several bodies are converted in parallel, each converter needs its own reporter, or none.
  void setProgressReporter(ProgressReporter* reporter) { m_progressReporter = reporter; }
  ProgressReporter* progressReporter() const { return m_progressReporter; }
  /// Returns the record from which a segment was created, or null if this converter hasn't created
  /// it.
  VRNTrimLoopSegment* inputVRNTrimLoopSegment(Face::TrimLoopSegment* segment) const;

  // Defined in body_conversion.cpp:
  /// Converts faces, appends them to the body, and then repairs the whole body. Sets the faceIndex
  /// of each record.
  ///
  /// shellIds gives the shell of a face; faces without an entry get 0. `transforms` gives the
  /// transforms of surfaces and may be null. Returns true if the conversion was cancelled, which
  /// empties the body, or if `faces` is null.
  bool convertToBody(VRNFaceList const* faces, std::map<VRNFace*, unsigned int> const& shellIds,
                     std::map<VRNFace*, math::Mat4<double>>* transforms);
  /// Links the segments of a body with their neighbours. Always returns true.
  ///
  /// Sets `changed` to true if the body has changed, and otherwise leaves the value as it is. If
  /// `changed` is true at the end, removes all samples of the surfaces and segments. Some new links
  /// don't count as a change: those between edges that lie on each other, if the orientation of the
  /// faces had to decide which edges belong together.
  ///
  /// `info` may be null. Otherwise its entries are rearranged together with the faces.
  ///
  /// `faces` selects the faces whose segments are linked; an empty set means all. With
  /// SUBDIVIDE_FACES, the segments of all faces are linked. `faces` then selects the faces that may
  /// be cut, and receives their new indices.
  static bool determineSegmentNeighborsIterative(bool& changed, Body& body, BodyInfo* info,
                                                 std::set<unsigned int>& faces,
                                                 DetermineNeighborsOptions const& options,
                                                 ProgressReporter* reporter);

  // Defined in batch_conversion.cpp:

  // Conversions of several bodies or curve sets. Null entries are skipped.
  //
  // Callbacks run on the calling thread, in the order of the list. With multiThreaded, they run
  // after all conversions have ended, even for those that were cancelled. In this case no two
  // entries may share a converter, a body or a wire set.

  /// Converts one body. Returns false if the conversion was cancelled, or if there is no converter
  /// or no list of faces. The callback isn't called then.
  static bool convertToBody(std::shared_ptr<VrnBodyInfo> info, ProgressReporter* reporter);

  static void convertToBodies(std::vector<std::shared_ptr<VrnBodyInfo>> const& infos,
                              bool multiThreaded, ProgressReporter* reporter);
  static void convertToBodiesMT(std::vector<std::shared_ptr<VrnBodyInfo>> const& infos,
                                ProgressReporter* reporter);
  void convertToBodyThread(VRNFaceList const* faces, std::map<VRNFace*, unsigned int> shellIds,
                           std::map<VRNFace*, math::Mat4<double>>* transforms, ThreadPool* pool);
  /// Appends a wire to the wire set for each curve, and sets the wireIndex of each record.
  void convertCurveSet(VRNCurveList const* curves,
                       std::map<VRNCurve3D*, unsigned int> const& groupIds);
  void convertCurveSetThread(VRNCurveList const* curves,
                             std::map<VRNCurve3D*, unsigned int> groupIds, ThreadPool* pool);
  static void convertCurveSets(std::vector<std::shared_ptr<VrnWireSetInfo>> const& infos,
                               bool multiThreaded, ProgressReporter* reporter);
  static void convertCurveSetsMT(std::vector<std::shared_ptr<VrnWireSetInfo>> const& infos,
                                 ProgressReporter* reporter);

  // Defined in intake.cpp:
  /// Returns whether a grid of homogeneous control points is plausible: no point lies extremely far
  /// from its neighbours, and all weights have the same sign. Points are listed row by row; u
  /// changes fastest.
  static bool checkForReasonableSurfaceControlPoints(Vec4<double> const* points, unsigned int numU,
                                                     unsigned int numV);

  // Defined in interchange.cpp:

  // Free everything that a list owns, but not the list itself.
  static void deleteVRNFaceList(VRNFaceList* list);
  static void deleteVRNCurveList(VRNCurveList* list);
  /// Frees a face, but not its surface, because other faces may share it.
  static void deleteVRNFace(VRNFace* face);

 protected:
  // Defined in intake.cpp:

  // Fill a surface, a segment or a wire from its record. If the record can't be used, the output
  // stays empty.
  static void convertSurface(Face::Surface* surface, VRNSurface const* input);
  /// Converts a trim segment. It must already belong to a loop of a face whose surface has been
  /// set.
  static void convertTrimLoopSegment(Face::TrimLoopSegment* segment,
                                     VRNTrimLoopSegment const* input);

  static void convertCurve3D(WireSet::Wire* wire, VRNCurve3D const* input);

  // Defined in interchange.cpp:
  static void deleteVRNSurface(VRNSurface* surface);
  static void deleteVRNTrimLoop(VRNTrimLoop* loop);
  static void deleteVRNTrimLoopSegment(VRNTrimLoopSegment* segment);
  static void deleteVRNCurve2D(VRNCurve2D* curve);
  static void deleteVRNCurve3D(VRNCurve3D* curve);

 private:
  class BodyConversion;

  /// A segment that this converter has created, and its record. The smart pointer keeps the segment
  /// alive, so that no other segment can get the same address.
  struct InputSegment {
    SmartPtr<Face::TrimLoopSegment> segment;
    VRNTrimLoopSegment* input;
  };

  // Defined in body_conversion.cpp:
  /// Implements the public function convertToBody. useThreads is false for conversions that already
  /// run on a thread pool. The result doesn't depend on it.
  bool convertToBody(VRNFaceList const* faces, std::map<VRNFace*, unsigned int> const& shellIds,
                     std::map<VRNFace*, math::Mat4<double>> const* transforms, bool useThreads);

  Body* m_body;
  WireSet* m_wireSet;
  unsigned int m_flags;
  double m_neighborTolerance = 0.05;
  double m_minSegmentLength = 0.001;
  double m_minSurfaceArea = 1e-4;
  ProgressReporter* m_progressReporter = nullptr;
  std::map<Face::TrimLoopSegment const*, InputSegment> m_inputSegments;
};

}  // namespace pxg::geometry
