#pragma once

#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry {

/// Information about the items of a container, for example about the faces of a body or the wires
/// of a wire set. Derived classes store the record of each item. This class adds the files from
/// which the items come, and the bounding box of all items.
///
/// A file origin is a text with a file name and a date, separated by "|". All file origins are in
/// one list, and each item holds the index of its own. Entry 0 of the list is the default, which is
/// empty at first. Functions that take an item index accept any number; an index out of range gives
/// an item without a file origin.
class SHAPEKERNEL_EXPORT ItemContainerInfo {
 public:
  /// The data that all kinds of items have. Derived classes may add more.
  struct ItemInfo {
    unsigned int fileOriginIndex = 0;
    ZYLString name;
    BoundingBox<math::Vec3<float>> boundingBox;
    bool isASide = true;
    bool isVisible = true;
  };

  /// `version` is the version of the format in which the derived class is stored.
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

  /// Returns the list of all file origins. Code that reads stored data replaces this list.
  std::vector<ZYLString>& fileOriginInfos() { return m_fileOriginInfos; }
  std::vector<ZYLString> const& fileOriginInfos() const { return m_fileOriginInfos; }

  /// Returns the index of the text in the list of file origins. Adds the text if it is new. If the
  /// list contains only one empty text, the new text replaces it.
  unsigned int addFileOriginInfo(ZYLString const& text);
  /// Replaces entry 0 of the list of file origins, which is the default for items without a file
  /// origin of their own. Returns false, with nothing changed, when the text is not a file name and
  /// a date, separated by "|".
  bool setFileOriginInfo(ZYLString const& text);
  ZYLString const& getFileOriginInfo(unsigned int item) const;
  bool hasFileOriginInfo(unsigned int item) const { return !getFileOriginInfo(item).isempty(); }
  /// Returns true when at least one of the given items has a file origin. An empty list stands for
  /// all items.
  bool hasFileOriginInfo(std::vector<unsigned int> const& items) const;
  /// Returns the file origins of the given items. An empty list gives an empty result.
  std::set<ZYLString> getFileOriginInfos(std::vector<unsigned int> const& items) const;
  std::set<std::string> getFileOriginInfosAsNativeStrings(
      std::vector<unsigned int> const& items) const;
  /// Removes all file origins. One empty text stays, to which all items refer.
  void deleteFileOriginInfos();
  /// Removes the file origins to which no item refers, except the default.
  void compactFileOriginInfos();

  BoundingBox<math::Vec3<float>> getBoundingBox() const;

 protected:
  // insertItem and insertItems are for derived classes, which own the records. They insert records
  // before `index` and add the file origins of these records to the list of this container. In
  // insertItem, an empty file origin stands for the default.
  template <typename Info>
  void insertItem(std::vector<Info>& items, int index, Info const& item,
                  ZYLString const& fileOrigin) {
    Info& inserted = *items.insert(items.begin() + index, item);
    inserted.fileOriginIndex = fileOrigin.isempty() ? 0 : addFileOriginInfo(fileOrigin);
    setDirty();
  }
  /// Inserts all items of `other` before `index`, together with their file origins. `copies` must
  /// contain the records of these items in the same order. `other` may be this container.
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
