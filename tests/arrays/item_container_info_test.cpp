/*
 * Checks how items refer to file origins by index and how their boxes are united. A small class
 * keeps the items in a vector and hands them to the base class through virtual functions, so the
 * base class can read and change them. The origins are texts in a list owned by the base class.
 * Removing texts shifts the indices, so the items must be renumbered in the same step.
 */
#include "shapekernel/arrays/item_container_info.h"

#include <gtest/gtest.h>

using namespace pxg::geometry;

namespace {

class Items : public ItemContainerInfo {
 public:
  explicit Items(std::vector<unsigned int> const& origins) : ItemContainerInfo(21) {
    // Only the origin index is given; the other members start empty, including the bounding box.
    for (unsigned int const origin : origins) m_items.push_back({origin, {}, {}});
  }
  int numItems() const override { return static_cast<int>(m_items.size()); }
  ItemInfo const& itemInfo(int i) const override { return m_items[i]; }
  ItemInfo& itemInfo(int i) override { return m_items[i]; }

 private:
  std::vector<ItemInfo> m_items;
};

}  // namespace

// Index 7 of the last item has no text, which is allowed. Adding a known text returns its old
// index.
TEST(FileOrigins, AreListedOnceAndTheFirstIsTheDefault) {
  Items items({0, 1, 7});
  items.resetDirty();
  EXPECT_EQ(items.addFileOriginInfo("a"), 0u);
  EXPECT_FALSE(items.isDirty());
  EXPECT_EQ(items.addFileOriginInfo("b"), 1u);
  EXPECT_TRUE(items.isDirty());
  EXPECT_EQ(items.addFileOriginInfo("a"), 0u);
  EXPECT_EQ(items.getFileOriginInfo(1), ZYLString("b"));
  EXPECT_FALSE(items.hasFileOriginInfo(2) || items.hasFileOriginInfo(3));
  // An empty list of indices counts as present, while a list without a single known index does
  // not.
  EXPECT_TRUE(items.hasFileOriginInfo(std::vector<unsigned int>()));
  EXPECT_FALSE(items.hasFileOriginInfo(std::vector<unsigned int>{2, 3}));
  EXPECT_TRUE(items.getFileOriginInfos({}).empty());
  EXPECT_EQ(items.getFileOriginInfosAsNativeStrings({1, 0, 1, 9}),
            (std::set<std::string>{"a", "b"}));

  // A text needs one bar with a date behind it. Refused are a text without a date, one with
  // something else behind the bar, and one with a second bar.
  for (char const* wrong : {"part.igs", "part|x", "a|2020-01-02|b"}) {
    EXPECT_FALSE(items.setFileOriginInfo(wrong)) << wrong;
  }
  EXPECT_TRUE(items.setFileOriginInfo("part.igs|2020-01-02"));
  EXPECT_EQ(items.getFileOriginInfo(0), ZYLString("part.igs|2020-01-02"));
}

// No item uses "b", so "c" moves from index 2 to 1 and the first item follows it. Index 9 has no
// text and becomes 0, the default.
TEST(FileOrigins, AreDroppedWhenNoItemRefersToThem) {
  Items items({2, 0, 9});
  for (char const* text : {"a", "b", "c"}) items.addFileOriginInfo(text);
  items.compactFileOriginInfos();
  EXPECT_EQ(items.fileOriginInfos(), (std::vector<ZYLString>{"a", "c"}));
  EXPECT_EQ(items.itemInfo(0).fileOriginIndex, 1u);
  EXPECT_EQ(items.itemInfo(2).fileOriginIndex, 0u);
  items.deleteFileOriginInfos();
  EXPECT_EQ(items.itemInfo(0).fileOriginIndex, 0u);
  EXPECT_FALSE(items.hasFileOriginInfo(0u));
}

TEST(Items, TheirBoundingBoxIgnoresEmptyBoxes) {
  Items items({0, 0, 0});
  EXPECT_TRUE(items.getBoundingBox().isEmpty());
  items.itemInfo(0).boundingBox = {{0, 0, 0}, {1, 1, 1}};
  // The lower x of 5 exceeds the upper x of 4, so this box is empty, and its 9s must not appear in
  // the result.
  items.itemInfo(1).boundingBox = {{5, 0, 0}, {4, 9, 9}};
  items.itemInfo(2).boundingBox = {{0, -2, 0}, {0, 0, 3}};
  BoundingBox<pxg::math::Vec3<float>> const expected({0, -2, 0}, {1, 1, 3});
  EXPECT_EQ(items.getBoundingBox(), expected);
}
