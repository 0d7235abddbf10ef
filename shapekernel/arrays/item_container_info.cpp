#include "shapekernel/arrays/item_container_info.h"

#include <algorithm>

namespace pxg::geometry {

unsigned int ItemContainerInfo::addFileOriginInfo(ZYLString const& text) {
  auto const found = std::find(m_fileOriginInfos.begin(), m_fileOriginInfos.end(), text);
  if (found != m_fileOriginInfos.end()) {
    return static_cast<unsigned int>(found - m_fileOriginInfos.begin());
  }
  if (m_fileOriginInfos.size() == 1 && m_fileOriginInfos[0].isempty()) {
    m_fileOriginInfos[0] = text;
    return 0;
  }
  m_fileOriginInfos.push_back(text);
  m_dirty = true;
  return static_cast<unsigned int>(m_fileOriginInfos.size() - 1);
}

bool ItemContainerInfo::setFileOriginInfo(ZYLString const& text) {
  std::vector<ZYLString> const pieces = ZYLString::ZYLSplit(text, "|");
  if (pieces.size() != 2 || !ZYLString::isvalid_date_string(pieces[1])) return false;
  if (m_fileOriginInfos.empty()) m_fileOriginInfos.resize(1);
  m_fileOriginInfos[0] = text;
  m_dirty = true;
  return true;
}

ZYLString const& ItemContainerInfo::getFileOriginInfo(unsigned int item) const {
  static ZYLString const none;
  if (item >= static_cast<unsigned int>(numItems())) return none;
  unsigned int const index = itemInfo(static_cast<int>(item)).fileOriginIndex;
  return index < m_fileOriginInfos.size() ? m_fileOriginInfos[index] : none;
}

bool ItemContainerInfo::hasFileOriginInfo(std::vector<unsigned int> const& items) const {
  if (!items.empty()) {
    return std::any_of(items.begin(), items.end(),
                       [&](unsigned int item) { return hasFileOriginInfo(item); });
  }
  for (int i = 0; i < numItems(); ++i) {
    if (hasFileOriginInfo(static_cast<unsigned int>(i))) return true;
  }
  return false;
}

std::set<ZYLString> ItemContainerInfo::getFileOriginInfos(
    std::vector<unsigned int> const& items) const {
  std::set<ZYLString> texts;
  for (unsigned int const item : items) {
    if (hasFileOriginInfo(item)) texts.insert(getFileOriginInfo(item));
  }
  return texts;
}

std::set<std::string> ItemContainerInfo::getFileOriginInfosAsNativeStrings(
    std::vector<unsigned int> const& items) const {
  std::set<std::string> texts;
  for (ZYLString const& text : getFileOriginInfos(items)) texts.insert(text.nativeString());
  return texts;
}

void ItemContainerInfo::deleteFileOriginInfos() {
  m_fileOriginInfos.assign(1, ZYLString());
  for (int i = 0; i < numItems(); ++i) itemInfo(i).fileOriginIndex = 0;
  m_dirty = true;
}

void ItemContainerInfo::compactFileOriginInfos() {
  if (m_fileOriginInfos.empty()) m_fileOriginInfos.resize(1);
  std::vector<bool> used(m_fileOriginInfos.size());
  used[0] = true;
  for (int i = 0; i < numItems(); ++i) {
    unsigned int const index = itemInfo(i).fileOriginIndex;
    if (index < used.size()) used[index] = true;
  }
  std::vector<ZYLString> kept;
  std::vector<unsigned int> newIndices(used.size(), 0);
  for (std::size_t i = 0; i < used.size(); ++i) {
    if (!used[i]) continue;
    newIndices[i] = static_cast<unsigned int>(kept.size());
    kept.push_back(m_fileOriginInfos[i]);
  }
  for (int i = 0; i < numItems(); ++i) {
    unsigned int& index = itemInfo(i).fileOriginIndex;
    index = index < newIndices.size() ? newIndices[index] : 0;
  }
  m_fileOriginInfos = std::move(kept);
  m_dirty = true;
}

BoundingBox<math::Vec3<float>> ItemContainerInfo::getBoundingBox() const {
  BoundingBox<math::Vec3<float>> box;
  for (int i = 0; i < numItems(); ++i) {
    BoundingBox<math::Vec3<float>> const& item = itemInfo(i).boundingBox;
    if (item.max.x >= item.min.x) box.extend(item);
  }
  return box;
}

}  // namespace pxg::geometry
