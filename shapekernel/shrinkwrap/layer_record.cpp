/*
 * Keeps a layer as a packed table of block keys and counts plus a few chunks of joined addresses.
 * The chunks don't mark where a block begins, so unpacking has to walk table and chunks in the
 * order in which packing wrote them. An empty file path means that the content is in memory.
 * Otherwise it is in the temporary file that the record owns, and copying or reading back goes
 * through the same stream format that stored shrink-wraps use.
 */
#include "shapekernel/shrinkwrap/layer_record.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <span>

#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/block_compressor.h"

namespace pxg::geometry {

namespace {

// Eight bytes for the key and two for the count. The count fits because valid addresses are
// non-negative shorts, so a block has at most 32768 different ones.
constexpr std::size_t TABLE_ENTRY = 10;

// Callback by which the compression functions size their output. `vector` must point to a
// std::vector<unsigned char>. The data pointer is taken after resizing, which may move the bytes.
void* resizeBytes(void* vector, unsigned long long size) {
  auto& bytes = *static_cast<std::vector<unsigned char>*>(vector);
  bytes.resize(size);
  return bytes.data();
}

/// Unpacks a chunk of voxel addresses in place. Returns false when its data is damaged.
bool unpackChunk(std::vector<short>& chunk) {
  auto const* const bytes = reinterpret_cast<unsigned char const*>(chunk.data());
  if (!compression::blockSizes({bytes, 2 * chunk.size()})) return false;
  VoxelShrinkWrap::uncompressCombinedBlockVoxelList(&chunk);
  // An empty result counts as damage, because `pack` only creates a chunk when it has addresses to
  // put in.
  return !chunk.empty();
}

}  // namespace

void LayerRecord::pack(VoxelLists const& layer, int method, bool packsChunks,
                       ThreadPoolBase& pool) {
  std::vector<std::pair<long long, std::vector<short> const*>> lists;
  std::size_t size = 0;
  for (auto const& [key, addresses] : layer) {
    if (addresses.empty()) continue;
    lists.emplace_back(key, &addresses);
    size += 24 + 2 * addresses.size();
  }
  // The keys are sorted so that the packed order doesn't depend on the iteration order of the map.
  std::sort(lists.begin(), lists.end());

  // Creates enough chunks for all threads, but makes each large enough to pack well.
  std::size_t const capacity =
      std::clamp<std::size_t>(size / pool.numThreads() + 1, 65536, 16777216);
  m_chunks.clear();
  std::vector<unsigned char> table(TABLE_ENTRY * lists.size());
  unsigned char* entry = table.data();
  for (auto const& [key, addresses] : lists) {
    storeUnaligned(entry, key);
    storeUnaligned(entry + 8, static_cast<unsigned short>(addresses->size()));
    entry += TABLE_ENTRY;
    // A new chunk starts only once the last one has reached the capacity, so the list of a block
    // is never split. With capacity 65536 and lists of 4000 addresses, a chunk takes 17 lists
    // (68000 addresses), since 16 lists give only 64000.
    if (m_chunks.empty() || m_chunks.back().size() >= capacity) m_chunks.emplace_back();
    std::vector<short>& chunk = m_chunks.back();
    auto const added = chunk.insert(chunk.end(), addresses->begin(), addresses->end());
    // Sorts only the range just added. Sorting across blocks would mix their addresses, and the
    // counts in the table would no longer separate them.
    if (!std::is_sorted(added, chunk.end())) std::sort(added, chunk.end());
  }
  m_table.clear();
  // For a layer without voxels the table stays empty, which `unpack` accepts as a layer without
  // blocks.
  if (!table.empty()) {
    compression::compress(compression::LZMA, &m_table, resizeBytes, table.data(), table.size(),
                          nullptr, nullptr, compression::IN_ONE_CHUNK);
  }
  if (!packsChunks) return;
  // The tasks need access by index, which a list doesn't offer.
  std::vector<std::vector<short>*> chunks;
  for (std::vector<short>& chunk : m_chunks) chunks.push_back(&chunk);
  runAll(pool, chunks.size(), 1, [&](std::size_t i) {
    VoxelShrinkWrap::compressCombinedBlockVoxelList(chunks[i], method);
  });
}

bool LayerRecord::unpack(VoxelLists& layer, bool hasPackedChunks, ThreadPoolBase& pool) const {
  std::vector<unsigned char> table;
  if (!m_table.empty()) {
    if (!compression::blockSizes(m_table) ||
        !compression::uncompress(&table, resizeBytes, m_table.data())) {
      return false;
    }
  }
  if (table.size() % TABLE_ENTRY != 0) return false;

  // Works on copies, because unpacking happens in place and the record must stay usable.
  std::vector<std::vector<short>> chunks(m_chunks.begin(), m_chunks.end());
  // Uses char instead of bool, because std::vector<bool> shares bytes between elements and the
  // tasks write their results in parallel.
  std::vector<char> isSound(chunks.size(), true);
  if (hasPackedChunks) {
    runAll(pool, chunks.size(), 1, [&](std::size_t i) { isSound[i] = unpackChunk(chunks[i]); });
  }
  if (std::count(isSound.begin(), isSound.end(), false) > 0) return false;

  std::size_t chunk = 0, offset = 0;
  for (std::size_t i = 0; i < table.size(); i += TABLE_ENTRY) {
    auto const key = loadUnaligned<long long>(&table[i]);
    std::size_t const count = loadUnaligned<unsigned short>(&table[i + 8]);
    if (count == 0) continue;
    // The subtraction can't go below zero: `offset` is reset as soon as it reaches the end of a
    // chunk. A list that would run over the end of its chunk is damage, because `pack` never
    // splits one.
    if (chunk == chunks.size() || count > chunks[chunk].size() - offset) return false;
    std::span<short const> const addresses = std::span(chunks[chunk]).subspan(offset, count);
    if (std::any_of(addresses.begin(), addresses.end(), [](short a) { return a < 0; })) {
      return false;
    }
    layer[key].assign(addresses.begin(), addresses.end());
    offset += count;
    if (offset == chunks[chunk].size()) {
      ++chunk;
      offset = 0;
    }
  }
  // Addresses left over after the last table entry also mean damage. With a chunk of 5 addresses,
  // counts of 3 and 2 succeed, but 3 and 1 fail here.
  return chunk == chunks.size();
}

// A table of 100 bytes and one chunk of 1000 addresses give 100 + 24 + 2000 = 2124. While the
// content is in a file, the result is 0.
unsigned long long LayerRecord::sizeInMemory() const {
  unsigned long long size = m_table.size();
  for (std::vector<short> const& chunk : m_chunks) size += 24 + 2 * chunk.size();
  return size;
}

// Writes only what is in memory; a record whose content is in a file has to be copied by `copyTo`
// first. Chunk sizes are written as numbers of addresses, not bytes.
bool LayerRecord::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, static_cast<unsigned long long>(m_table.size()));
  writeWithCrc(crc, out, std::span(m_table));
  writeWithCrc(crc, out, static_cast<unsigned long long>(m_chunks.size()));
  for (std::vector<short> const& chunk : m_chunks) {
    writeWithCrc(crc, out, static_cast<unsigned long long>(chunk.size()));
    writeWithCrc(crc, out, std::span(chunk));
  }
  return out.good();
}

bool LayerRecord::deserialize(unsigned int& crc, std::istream& in) {
  m_table.clear();
  m_chunks.clear();
  auto const tableSize = readValue<unsigned long long>(crc, in);
  // Checks each size before allocating, so that a damaged value doesn't request a huge buffer.
  if (tableSize > bytesLeft(in)) return false;
  m_table.resize(tableSize);
  readWithCrc(crc, in, std::span(m_table));
  auto numChunks = readValue<unsigned long long>(crc, in);
  for (; numChunks > 0 && in.good(); --numChunks) {
    auto const size = readValue<unsigned long long>(crc, in);
    // Halves the remaining bytes instead of doubling `size`, which could overflow.
    if (size > bytesLeft(in) / 2) return false;
    readWithCrc(crc, in, std::span(m_chunks.emplace_back(size)));
  }
  return in.good();
}

LayerRecord::FileResult LayerRecord::moveToFile(std::string const& folder,
                                                std::string const& name) {
  std::filesystem::path const path = std::filesystem::path(folder) / name;
  std::string file = path.string();
  std::FILE* created = nullptr;
  // Mode "x" lets fopen fail when the file exists, so checking and creating are one step even with
  // several processes. "a.lay" is followed by "a-1.lay", then "a-2.lay".
  for (int suffix = 1; !(created = std::fopen(file.c_str(), "wbx")); ++suffix) {
    // Any other error would recur with each new name, and the loop would not end.
    if (errno != EEXIST) return NOT_CREATED;
    file = (path.parent_path() / path.stem()).string() + "-" + std::to_string(suffix) +
           path.extension().string();
  }
  std::fclose(created);
  // Set before writing, so that `removeFile` can delete an incomplete file.
  m_file = file;

  std::ofstream out(file, std::ios::binary);
  unsigned int unused = 0;
  bool const isWritten = serialize(unused, out);
  out.close();
  // Closing flushes the buffer, so a full disk may show up only here.
  if (!isWritten || out.fail()) {
    removeFile();
    return NOT_WRITTEN;
  }
  m_table = {};
  m_chunks.clear();
  return DONE;
}

bool LayerRecord::copyTo(LayerRecord& other) const {
  if (m_file.empty()) {
    other.m_table = m_table;
    other.m_chunks = m_chunks;
    return true;
  }
  std::ifstream in(m_file, std::ios::binary);
  unsigned int unused = 0;
  // When reading fails midway, `other` may hold part of the content.
  return in && other.deserialize(unused, in);
}

bool LayerRecord::readFile() {
  // Reads into a separate record, so that a failed read leaves this one and its file unchanged.
  LayerRecord content;
  if (!copyTo(content)) return false;
  m_table.swap(content.m_table);
  m_chunks.swap(content.m_chunks);
  removeFile();
  return true;
}

void LayerRecord::removeFile() {
  if (m_file.empty()) return;
  // The overload with an error code reports failures without throwing, which matters because the
  // destructor calls this method.
  std::error_code ignored;
  std::filesystem::remove(m_file, ignored);
  m_file.clear();
}

}  // namespace pxg::geometry
