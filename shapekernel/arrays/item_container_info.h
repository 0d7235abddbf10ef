#pragma once

#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry {

/// What is known of the items of a container: the faces of a body, the wires of a wire set. Each
/// owner keeps the records of its items; here are the files they came from, and the box of all.
///
/// A file-origin text is a file name and a date, parted by "|". Items name theirs by its index in a
/// list whose entry 0, empty at first, is the default. Item numbers may be out of range: then
/// nothing is known of the item.
class SHAPEKERNEL_EXPORT ItemContainerInfo {
 public:
  /// What the records of all kinds of items begin with.
  struct ItemInfo {
    unsigned int fileOriginIndex = 0;
    ZYLString name;
    BoundingBox<math::Vec3<float>> boundingBox;
    bool isASide = true;
    bool isVisible = true;
  };

  /// The version is that of the owner's stored form.
  explicit ItemContainerInfo(unsigned int version) : m_version(version) {}
  ItemContainerInfo(ItemContainerInfo const&) = default;
  ItemContainerInfo& operator=(ItemContainerInfo const&) = default;
  virtual ~ItemContainerInfo() = default;

  virtual int numItems() const = 0;
  virtual ItemInfo const& itemInfo(int i) const = 0;
  virtual ItemInfo& itemInfo(int i) = 0;

  unsigned int version() const { return m_version; }
  bool isDirty() const { return m_dirty; }
  void setDirty() { m_dirty = true; }
  void resetDirty() const { m_dirty = false; }
  bool isValid() const { return m_valid; }
  void setValid(bool valid) { m_valid = valid; }
  unsigned int sizeInMemory() const { return m_sizeInMemory; }
  void setSizeInMemory(unsigned int size) { m_sizeInMemory = size; }

  /// Readers of stored forms replace the list.
  std::vector<ZYLString>& fileOriginInfos() { return m_fileOriginInfos; }
  std::vector<ZYLString> const& fileOriginInfos() const { return m_fileOriginInfos; }

  /// The index of the text, which joins the list if it is new. The first one becomes the default.
  unsigned int addFileOriginInfo(ZYLString const& text);
  /// Replaces the default; false when the text has not the form of a file origin.
  bool setFileOriginInfo(ZYLString const& text);
  ZYLString const& getFileOriginInfo(unsigned int item) const;
  bool hasFileOriginInfo(unsigned int item) const { return !getFileOriginInfo(item).isempty(); }
  /// True when one of the items has a text. No items stand for all.
  bool hasFileOriginInfo(std::vector<unsigned int> const& items) const;
  /// The texts of these items. No items have none.
  std::set<ZYLString> getFileOriginInfos(std::vector<unsigned int> const& items) const;
  std::set<std::string> getFileOriginInfosAsNativeStrings(
      std::vector<unsigned int> const& items) const;
  /// Leaves one empty text, to which all items refer.
  void deleteFileOriginInfos();
  /// Drops the texts to which no item refers, except the default.
  void compactFileOriginInfos();

  BoundingBox<math::Vec3<float>> getBoundingBox() const;

 protected:
  // For the owners of the records: insertions before an index. The copies keep their file origin.
  template <typename Info>
  void insertItem(std::vector<Info>& items, int index, Info const& item,
                  ZYLString const& fileOrigin) {
    Info& inserted = *items.insert(items.begin() + index, item);
    inserted.fileOriginIndex = fileOrigin.isempty() ? 0 : addFileOriginInfo(fileOrigin);
    setDirty();
  }
  /// The copied records are those of the other container, which may be this one.
  template <typename Info>
  void insertItems(std::vector<Info>& items, int index, std::vector<Info> copies,
                   ItemContainerInfo const& other) {
    for (std::size_t k = 0; k < copies.size(); ++k) {
      copies[k].fileOriginIndex =
          addFileOriginInfo(other.getFileOriginInfo(static_cast<unsigned int>(k)));
    }
    items.insert(items.begin() + index, std::make_move_iterator(copies.begin()),
                 std::make_move_iterator(copies.end()));
    setDirty();
  }

 private:
  unsigned int m_version;
  std::vector<ZYLString> m_fileOriginInfos{ZYLString()};
  unsigned int m_sizeInMemory = 0;
  mutable bool m_dirty = true;
  bool m_valid = true;
};

}  // namespace pxg::geometry
