// A layer of voxels that waits, packed, until the wrap comes back to it.
//
// The lists of many blocks lie one after the other in a few large chunks, which pack better than
// single blocks and side by side. A record can move to a file of its own, which it removes when it
// ends.

#pragma once

#include <iosfwd>
#include <list>
#include <string>
#include <vector>

#include "shapekernel/foundation/thread_pool.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

class LayerRecord {
 public:
  LayerRecord() = default;
  LayerRecord(LayerRecord&&) = delete;
  ~LayerRecord() { removeFile(); }

  /// Replaces the content by sorted lists. The method is a compression::Method; chunks can stay
  /// plain, which who unpacks them must know.
  void pack(VoxelLists const& layer, int method, bool packsChunks, ThreadPoolBase& pool);
  /// False when the content is damaged: in the lists are then some of its voxels, or none. No list
  /// has addresses that a block hasn't; the keys are as they were packed.
  bool unpack(VoxelLists& layer, bool hasPackedChunks, ThreadPoolBase& pool) const;

  unsigned long long sizeInMemory() const;

  /// The bytes of files and of stored runs.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

  /// The content as it is, also when it lies in the file; false when that can't be read.
  bool copyTo(LayerRecord& other) const;

  // The content moves to a new file, and back. When that fails, it stays where it is.
  enum FileResult { DONE, NOT_CREATED, NOT_WRITTEN };
  /// When the name is taken, the file gets one like it.
  FileResult moveToFile(std::string const& folder, std::string const& name);
  bool readFile();
  /// Empty while the content is in memory.
  std::string const& file() const { return m_file; }

 private:
  void removeFile();

  /// Packed entries of a key and the number of its addresses, ten bytes each.
  std::vector<unsigned char> m_table;
  std::list<std::vector<short>> m_chunks;
  std::string m_file;
};

}  // namespace pxg::geometry
