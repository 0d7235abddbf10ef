// What a host knows of a body's faces without evaluating them.

#pragma once

#include <map>
#include <set>

#include "shapekernel/arrays/item_container_info.h"
#include "shapekernel/brep/body.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

/// Record i describes face i: whoever reorders, inserts or removes faces does the same here.
class SHAPEKERNEL_EXPORT BodyInfo : public ItemContainerInfo {
 public:
  // In place of a face's first triangle.
  static constexpr unsigned int UNTESSELLATED_FACE_START_TRIANGLE_IDX = 0xFFFFFFFF;
  static constexpr unsigned int EMPTY_FACE_START_TRIANGLE_IDX = 0xFFFFFFFE;

  /// What setInfoFromBody fills, bits of a mask.
  static constexpr unsigned int RESIZE = 1;
  static constexpr unsigned int BOUNDING_BOXES = 4;
  static constexpr unsigned int NEIGHBORS = 8;
  static constexpr unsigned int NORMAL_CONES = 16;
  static constexpr unsigned int SIZE_IN_MEMORY = 32;

  struct FaceInfo : ItemInfo {
    /// How the face meets its neighbour along a trim segment. Angles are in degrees.
    struct NeighborInfo {
      unsigned int neighborFaceIdx = NO_ID;  // none, or not in the body
      float maxAngle = 180;                  // between the normals of the two faces
      Vec3<float> avgNeighborNormal;
      float maxNormalDeviation = 0;  // of the neighbour's normals from their mean
    };

    unsigned int shellId = 0;
    std::vector<NeighborInfo> neighborInfos;  // by loop and segment
    unsigned int startTriangleIdx = UNTESSELLATED_FACE_START_TRIANGLE_IDX;
    unsigned int distributionValue = 0;
    Vec3<float> coneAxis;                         // of the surface's normals
    float coneAngle = 0;                          // radians
    std::vector<unsigned char> auxLineStripData;  // AuxLineStrips, as stored bodies encode them
    std::set<unsigned int> indexSet;
    ZYLString additionalName;
  };

  /// What a host that distributes faces says of one.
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

  /// Record i becomes the one that had the index order[i].
  void reorderFaces(std::vector<unsigned int> const& order);
  void insertFaceInfo(int i, FaceInfo const& info, ZYLString const& fileOrigin);
  void insertFaceInfos(int i, BodyInfo const& other);

  // Shells, as they were at the last updateShellIdMap. Insertions and distributions don't call it.
  void updateShellIdMap();
  int numFacesInShell(unsigned int id) const;
  std::vector<unsigned int> getShellIDs() const;
  void getFaceIndicesOfShell(std::vector<unsigned int>& indices, unsigned int id) const;
  void getFaceIndicesOfShell(std::set<unsigned int>& indices, unsigned int id) const;

 private:
  void describeFace(int i, Body const& body, unsigned int what);

  std::vector<FaceInfo> m_faceInfos;
  std::map<unsigned int, unsigned int> m_shellIdMap;  // to the number of faces
};

}  // namespace pxg::geometry
