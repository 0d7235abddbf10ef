// Takes over the bodies and curves that hosts hand in as interchange records.
//
//   Body body;
//   auto const converter = TarskIO::createDefault(&body, nullptr, false, false, false, 0.01);
//   converter->convertToBody(&faces, {}, nullptr);
//   TarskIO::deleteVRNFaceList(&faces);
//
// What comes from other systems is rarely clean. A body is therefore normalised: its edges are
// linked, short edges, empty faces and duplicates go, faces are turned until they agree. The flags
// choose the steps. Tolerances are made for millimetres and tell the unit: for a part in metres set
// all of them and, for its meshes, the point tolerance of the body, which is 1e-7 then.
//
// A converter may be used for any number of conversions, by one thread at a time. Body, wire set
// and reporter are borrowed.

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
  /// The steps of a body conversion, bits of the flags.
  static constexpr unsigned int ORIENT_LOOPS = 0x1;  // otherwise the segments alone
  static constexpr unsigned int FIND_SURFACE_NEIGHBORS = 0x2;
  static constexpr unsigned int FIND_SEGMENT_NEIGHBORS = 0x4;
  static constexpr unsigned int DELETE_SHORT_SEGMENTS = 0x20;
  static constexpr unsigned int DELETE_EMPTY_FACES = 0x40;
  static constexpr unsigned int IGNORE_NAMED_NEIGHBORS = 0x80;
  static constexpr unsigned int ORIENT_FACES = 0x100;
  static constexpr unsigned int ORIENT_SHELLS_APART = 0x200;
  static constexpr unsigned int MIRROR_KNOTS = 0x400;   // and no surface is trimmed
  static constexpr unsigned int TRIM_SURFACES = 0x800;  // down to what their loops need
  static constexpr unsigned int REMOVE_DUPLICATES = 0x2000;

  /// For the static conversions: one body, with a converter of its own.
  struct VrnBodyInfo {
    void* unused = nullptr;  // the host's
    std::shared_ptr<TarskIO> converter;
    VRNFaceList const* faceList = nullptr;
    std::map<VRNFace*, unsigned int> shellIds;
    std::map<VRNFace*, math::Mat4<double>> transforms;
    std::function<void()> callback;  // when the body is there; may be empty
  };
  struct VrnWireSetInfo {
    void* unused = nullptr;  // the host's
    std::shared_ptr<TarskIO> converter;
    VRNCurveList const* curveList = nullptr;
    std::map<VRNCurve3D*, unsigned int> groupIds;
    void* unused2[2] = {};
    std::function<void()> callback;
  };

  /// How segment neighbours are sought.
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
    // For Body::subdivideUntrimmedFaces: endPointTolerance, normalAngle, growDepth, splitAtKnots.
    double subdivisionArg1 = 0.5;
    double subdivisionArg2 = 0;
    int subdivisionArg3 = 0;
    bool subdivisionArg4 = false;
  };

  // tarsk_io.cpp
  /// Body and wire set may be null; what would go there is then not converted.
  TarskIO(Body* body, WireSet* wireSet, unsigned int flags);
  TarskIO(TarskIO const&) = default;
  TarskIO& operator=(TarskIO const&) = default;
  virtual ~TarskIO();
  /// With the steps that most bodies need. keepOrientation leaves faces and loops as they run.
  static std::shared_ptr<TarskIO> createDefault(Body* body, WireSet* wireSet, bool keepOrientation,
                                                bool removeDuplicates, bool trimSurfaces,
                                                double neighborTolerance);

  /// How far edges may be apart that are one.
  void setNeighborTolerance(double tolerance) { m_neighborTolerance = tolerance; }
  void setMinSegmentLength(double length) { m_minSegmentLength = length; }
  /// Smaller faces go, unless they would leave a hole.
  void setMinSurfaceArea(double area) { m_minSurfaceArea = area; }
  /// For body conversions, called from the thread that converts: in a parallel batch each converter
  /// needs one of its own, or none.
  void setProgressReporter(ProgressReporter* reporter) { m_progressReporter = reporter; }
  ProgressReporter* progressReporter() const { return m_progressReporter; }
  /// The record that a segment was made from; null for segments that this converter hasn't made.
  VRNTrimLoopSegment* inputVRNTrimLoopSegment(Face::TrimLoopSegment* segment) const;

  // body_conversion.cpp
  /// Appends the faces to the body and normalises all of it. True after a cancel, which empties the
  /// body, and without a list. Each record gets the index of its face. The maps tell the shells, 0
  /// where there is none, and the transforms of surfaces.
  bool convertToBody(VRNFaceList const* faces, std::map<VRNFace*, unsigned int> const& shellIds,
                     std::map<VRNFace*, math::Mat4<double>>* transforms);
  /// Links the segments of a body. changed becomes true when the body has changed, and then all
  /// samples are gone. The info, which may be null, follows the faces. Always true.
  static bool determineSegmentNeighborsIterative(bool& changed, Body& body, BodyInfo* info,
                                                 std::set<unsigned int>& faces,
                                                 DetermineNeighborsOptions const& options,
                                                 ProgressReporter* reporter);

  // batch_conversion.cpp
  // Callbacks run on the calling thread, in the order of the list: on a pool, when all is done, and
  // also for what was cancelled. Empty entries are passed over. On a pool, no two records may share
  // a converter or what it fills.
  /// False after a cancel, without the callback.
  static bool convertToBody(std::shared_ptr<VrnBodyInfo> info, ProgressReporter* reporter);
  static void convertToBodies(std::vector<std::shared_ptr<VrnBodyInfo>> const& infos,
                              bool multiThreaded, ProgressReporter* reporter);
  static void convertToBodiesMT(std::vector<std::shared_ptr<VrnBodyInfo>> const& infos,
                                ProgressReporter* reporter);
  void convertToBodyThread(VRNFaceList const* faces, std::map<VRNFace*, unsigned int> shellIds,
                           std::map<VRNFace*, math::Mat4<double>>* transforms, ThreadPool* pool);
  /// Appends a wire for each curve; each record gets the index of its wire.
  void convertCurveSet(VRNCurveList const* curves,
                       std::map<VRNCurve3D*, unsigned int> const& groupIds);
  void convertCurveSetThread(VRNCurveList const* curves,
                             std::map<VRNCurve3D*, unsigned int> groupIds, ThreadPool* pool);
  static void convertCurveSets(std::vector<std::shared_ptr<VrnWireSetInfo>> const& infos,
                               bool multiThreaded, ProgressReporter* reporter);
  static void convertCurveSetsMT(std::vector<std::shared_ptr<VrnWireSetInfo>> const& infos,
                                 ProgressReporter* reporter);

  // intake.cpp
  /// Whether no point of a net of homogeneous points, u fastest, lies far off all others, or beyond
  /// infinity.
  static bool checkForReasonableSurfaceControlPoints(Vec4<double> const* points, unsigned int numU,
                                                     unsigned int numV);

  // interchange.cpp
  // They free what the list owns, not the list.
  static void deleteVRNFaceList(VRNFaceList* list);
  static void deleteVRNCurveList(VRNCurveList* list);
  /// Without its surface, which other faces may share.
  static void deleteVRNFace(VRNFace* face);

 protected:
  // intake.cpp
  // What can't be used leaves the target empty.
  static void convertSurface(Face::Surface* surface, VRNSurface const* input);
  /// The segment must stand in a loop of a face that has its surface.
  static void convertTrimLoopSegment(Face::TrimLoopSegment* segment,
                                     VRNTrimLoopSegment const* input);
  static void convertCurve3D(WireSet::Wire* wire, VRNCurve3D const* input);

  // interchange.cpp
  static void deleteVRNSurface(VRNSurface* surface);
  static void deleteVRNTrimLoop(VRNTrimLoop* loop);
  static void deleteVRNTrimLoopSegment(VRNTrimLoopSegment* segment);
  static void deleteVRNCurve2D(VRNCurve2D* curve);
  static void deleteVRNCurve3D(VRNCurve3D* curve);

 private:
  class BodyConversion;

  /// A segment that was made here. Being held, it keeps its address from another one.
  struct InputSegment {
    SmartPtr<Face::TrimLoopSegment> segment;
    VRNTrimLoopSegment* input;
  };

  // body_conversion.cpp
  /// Only jobs of a pool keep to their own thread; the result is the same.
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
