// A summary of the faces of a body, which a host can use without evaluating the faces.

#pragma once

#include <map>
#include <set>

#include "shapekernel/arrays/item_container_info.h"
#include "shapekernel/brep/body.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

/// A list of records; record i describes face i of the body. Whoever reorders, inserts or removes
/// faces of the body has to do the same with the records.
class SHAPEKERNEL_EXPORT BodyInfo : public ItemContainerInfo {
 public:
  // Special values of FaceInfo::startTriangleIdx, for faces without triangles.
  static constexpr unsigned int UNTESSELLATED_FACE_START_TRIANGLE_IDX = 0xFFFFFFFF;
  static constexpr unsigned int EMPTY_FACE_START_TRIANGLE_IDX = 0xFFFFFFFE;

  /// Bits for setInfoFromBody, which select its steps. RESIZE makes the number of records equal to
  /// the number of faces. Without it, there may not be more records than faces. Each of the other
  /// bits fills in the values that it names.
  static constexpr unsigned int RESIZE = 1;
  static constexpr unsigned int BOUNDING_BOXES = 4;
  static constexpr unsigned int NEIGHBORS = 8;
  static constexpr unsigned int NORMAL_CONES = 16;
  static constexpr unsigned int SIZE_IN_MEMORY = 32;

  struct FaceInfo : ItemInfo {
    /// Describes how a face meets its neighbour along a trim segment. Angles are in degrees.
    struct NeighborInfo {
      // index of the adjacent face; NO_ID if there is none in this body
      unsigned int neighborFaceIdx = NO_ID;
      // largest angle between the normals of the two faces; -1 if the edge is too short to tell
      float maxAngle = 180;
      Vec3<float> avgNeighborNormal;
      float maxNormalDeviation = 0;  // largest angle of the neighbour's normals to their mean
    };

    unsigned int shellId = 0;
    // One entry for each trim segment, in the order of the loops.
    std::vector<NeighborInfo> neighborInfos;
    unsigned int startTriangleIdx = UNTESSELLATED_FACE_START_TRIANGLE_IDX;
    unsigned int distributionValue = 0;
    Vec3<float> coneAxis;                         // mean direction of the surface's normals
    float coneAngle = 0;                          // largest angle to coneAxis, in radians
    std::vector<unsigned char> auxLineStripData;  // AuxLineStrips, encoded as in stored bodies
    std::set<unsigned int> indexSet;
    ZYLString additionalName;
  };

  /// The values that setInfoFromDistribution copies into the record of one face.
  struct FaceDistributionInfo {
    unsigned int shellId;
    unsigned int startTriangleIdx;
    unsigned int distributionValue;
    unsigned char isASide;
    unsigned char isVisible;
  };

  BodyInfo();

  int numItems() const override { return numFaces(); }
  ItemInfo const& itemInfo(int i) const override { return m_faceInfos[i]; }
  ItemInfo& itemInfo(int i) override { return m_faceInfos[i]; }
  int numFaces() const { return static_cast<int>(m_faceInfos.size()); }
  FaceInfo const& faceInfo(int i) const { return m_faceInfos[i]; }
  FaceInfo& faceInfo(int i) { return m_faceInfos[i]; }
  void resizeFaceInfo(unsigned int count) { m_faceInfos.resize(count); }

  void setInfoFromBody(Body const& body, unsigned int what);
  void setInfoFromDistribution(std::vector<FaceDistributionInfo> const& distribution);

  /// Reorders the records: record i becomes the one that had the index order[i]. Indices of
  /// neighbour faces are updated.
  void reorderFaces(std::vector<unsigned int> const& order);
  void insertFaceInfo(int i, FaceInfo const& info, ZYLString const& fileOrigin);
  void insertFaceInfos(int i, BodyInfo const& other);

  // updateShellIdMap counts the faces of each shell. Call it after insertions and after
  // setInfoFromDistribution, before the functions below it are used. Otherwise these functions miss
  // new shells.
  void updateShellIdMap();
  int numFacesInShell(unsigned int id) const;
  std::vector<unsigned int> getShellIDs() const;
  void getFaceIndicesOfShell(std::vector<unsigned int>& indices, unsigned int id) const;
  void getFaceIndicesOfShell(std::set<unsigned int>& indices, unsigned int id) const;

 private:
  void describeFace(int i, Body const& body, unsigned int what);

  std::vector<FaceInfo> m_faceInfos;
  std::map<unsigned int, unsigned int> m_shellIdMap;  // number of faces by shell id
};

}  // namespace pxg::geometry
