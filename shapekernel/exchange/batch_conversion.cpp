// Conversions of several bodies or curve sets, either one after the other or in parallel on a
// thread pool.

#include "shapekernel/exchange/tarsk_io.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/progress_reporter.h"
#include "shapekernel/foundation/thread_pool.h"

namespace pxg::geometry {

namespace {

void countStep(ProgressReporter* reporter) {
  if (reporter) reporter->incStep();
}

/// Calls the callback, if there is one, and advances the progress by one step.
template <typename Info>
void finish(Info const& info, ProgressReporter* reporter) {
  if (info.callback) info.callback();
  countStep(reporter);
}

/// Schedules a job for each record and waits for all of them. Then calls the callbacks in the order
/// of the list.
template <typename Info, typename Schedule>
void runOnPool(std::vector<std::shared_ptr<Info>> const& infos, ProgressReporter* reporter,
               Schedule const& schedule) {
  // Both loops use this test, so a record without a converter gets neither a job nor a callback.
  auto const isUsable = [](std::shared_ptr<Info> const& info) { return info && info->converter; };
  {
    // The inner scope destroys the pool before the first callback runs. Jobs hold a reference to
    // the pool, so it has to outlive them.
    ThreadPool pool(ThreadPoolBase::numSystemCPUs(true), 250, reporter);
    for (auto const& info : infos) {
      if (isUsable(info)) schedule(*info, pool);
    }
    pool.wait();
  }
  for (auto const& info : infos) {
    if (isUsable(info)) finish(*info, reporter);
  }
}

}  // namespace

bool TarskIO::convertToBody(std::shared_ptr<VrnBodyInfo> info, ProgressReporter* reporter) {
  if (!info || !info->converter) return false;
  // The converter's result is inverted: if it returns true, this function returns false and skips
  // the callback.
  bool const isCancelled =
      info->converter->convertToBody(info->faceList, info->shellIds, &info->transforms);
  // This step counts the conversion, the one in finish the callback: 2 steps for a converted body,
  // 1 for a cancelled one, 0 for an unusable record.
  countStep(reporter);
  if (isCancelled) return false;
  finish(*info, reporter);
  return true;
}

void TarskIO::convertToBodies(std::vector<std::shared_ptr<VrnBodyInfo>> const& infos,
                              bool multiThreaded, ProgressReporter* reporter) {
  if (multiThreaded) return convertToBodiesMT(infos, reporter);
  // The result is ignored, so a record that can't be converted doesn't stop the ones after it.
  for (auto const& info : infos) convertToBody(info, reporter);
}

void TarskIO::convertToBodiesMT(std::vector<std::shared_ptr<VrnBodyInfo>> const& infos,
                                ProgressReporter* reporter) {
  runOnPool(infos, reporter, [](VrnBodyInfo& info, ThreadPool& pool) {
    // The job copies the shell ids but holds only pointers to the faces and transforms, so the
    // record and its face list must stay alive until runOnPool has waited.
    pool.schedule([converter = info.converter, faces = info.faceList, shellIds = info.shellIds,
                   transforms = &info.transforms,
                   &pool] { converter->convertToBodyThread(faces, shellIds, transforms, &pool); });
  });
}

void TarskIO::convertToBodyThread(VRNFaceList const* faces,
                                  std::map<VRNFace*, unsigned int> shellIds,
                                  std::map<VRNFace*, math::Mat4<double>>* transforms,
                                  ThreadPool* pool) {
  // The bodies are already spread over the pool, so a single body is converted without further
  // threads.
  convertToBody(faces, shellIds, transforms, /*useThreads*/ false);
  pool->increaseProgressBar();
}

// Adds a wire for each curve that isn't empty and writes its index back into the curve. If the set
// starts empty and the second of three curves gives an empty wire, the curves get the indices 0,
// NO_ID and 1.
void TarskIO::convertCurveSet(VRNCurveList const* curves,
                              std::map<VRNCurve3D*, unsigned int> const& groupIds) {
  if (!m_wireSet || !curves || !curves->curves) return;
  for (int i = 0; i < curves->numCurves; ++i) {
    VRNCurve3D* const curve = curves->curves[i];
    if (!curve) continue;
    WireSet::Wire* const wire = m_wireSet->createWire();
    auto const group = groupIds.find(curve);
    // Curves that aren't in the map go to group 0.
    wire->setGroupId(group != groupIds.end() ? group->second : 0);
    convertCurve3D(wire, curve);
    // An empty wire is removed again. It is the last one, so the indices of the others don't
    // change.
    bool const isEmpty = wire->isEmpty();
    if (isEmpty) m_wireSet->deleteWire(wire);
    curve->wireIndex = isEmpty ? NO_ID : m_wireSet->numWires() - 1;
  }
}

void TarskIO::convertCurveSetThread(VRNCurveList const* curves,
                                    std::map<VRNCurve3D*, unsigned int> groupIds,
                                    ThreadPool* pool) {
  convertCurveSet(curves, groupIds);
  pool->increaseProgressBar();
}

void TarskIO::convertCurveSets(std::vector<std::shared_ptr<VrnWireSetInfo>> const& infos,
                               bool multiThreaded, ProgressReporter* reporter) {
  if (multiThreaded) return convertCurveSetsMT(infos, reporter);
  for (auto const& info : infos) {
    if (!info || !info->converter) continue;
    info->converter->convertCurveSet(info->curveList, info->groupIds);
    countStep(reporter);
    finish(*info, reporter);
  }
}

void TarskIO::convertCurveSetsMT(std::vector<std::shared_ptr<VrnWireSetInfo>> const& infos,
                                 ProgressReporter* reporter) {
  runOnPool(infos, reporter, [](VrnWireSetInfo& info, ThreadPool& pool) {
    // Records must not share a converter here: convertCurveSet takes the last index of m_wireSet
    // for the wire that it has just created, which goes wrong if another job adds a wire in
    // between.
    pool.schedule([converter = info.converter, curves = info.curveList, groupIds = info.groupIds,
                   &pool] { converter->convertCurveSetThread(curves, groupIds, &pool); });
  });
}

}  // namespace pxg::geometry
