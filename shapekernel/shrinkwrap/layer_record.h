// Stores one of the layers of voxels by which the geometry grows, in packed form. A run keeps the
// record until the wrap has shrunk back to this layer.
//
// The voxel lists of many blocks are joined to a few large chunks, which pack better than the lists
// of single blocks and can be packed in parallel. A record can move its content to a temporary
// file, which is deleted together with the record.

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

  /// Replaces the content of the record by the given layer. Sorts the addresses of each block. When
  /// `packsChunks` is true, packs the addresses by the compression::Method `method`.
  ///
  /// The record doesn't store the value of `packsChunks`. Pass the same value to `unpack` later.
  void pack(VoxelLists const& layer, int method, bool packsChunks, ThreadPoolBase& pool);
  /// Unpacks the layer. Returns false when the content is damaged; `layer` then contains some of
  /// the voxels or none. The addresses are checked to be valid within a block, but the keys of the
  /// blocks are not checked.
  bool unpack(VoxelLists& layer, bool hasPackedChunks, ThreadPoolBase& pool) const;

  unsigned long long sizeInMemory() const;

  /// Write and read the content of the record. Temporary files and stored shrink-wraps contain
  /// records in this format.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

  /// Copies the packed content to another record, even when it is in a file. Returns false when the
  /// file can't be read.
  bool copyTo(LayerRecord& other) const;

  // The result of moveToFile: success, or a failure to create or to write the file.
  enum FileResult { DONE, NOT_CREATED, NOT_WRITTEN };
  /// Moves the content from memory to a new file in the folder. When a file with this name already
  /// exists, a number is added to the name. On failure, the content stays in memory.
  FileResult moveToFile(std::string const& folder, std::string const& name);
  /// Moves the content from the file back to memory and deletes the file. Returns false when the
  /// file can't be read. The content then stays in the file.
  bool readFile();
  /// Returns the path of the file, which is empty while the content is in memory.
  std::string const& file() const { return m_file; }

 private:
  void removeFile();

  /// A packed table with an entry of ten bytes for each block: its key and its number of voxels.
  std::vector<unsigned char> m_table;
  /// The voxel addresses of all blocks, joined to a few chunks in the order of the table.
  std::list<std::vector<short>> m_chunks;
  /// The path of the temporary file, or empty while the content is in memory.
  std::string m_file;
};

}  // namespace pxg::geometry
