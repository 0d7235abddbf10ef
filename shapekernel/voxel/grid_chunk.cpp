// Writes a voxel grid to a container and reads it back.
//
// The blocks of each class, and the fields of each layer, form a section with its own size and
// checksum. A reader can therefore skip classes and layers that it doesn't know. Fields are stored
// in packed form. They are packed while they are written, without changing the fields themselves.

#include <algorithm>
#include <atomic>
#include <deque>
#include <unordered_set>

#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/serialization/memory_stream.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

using serialization::MemoryStream;

namespace {

/// The data of a section. It is divided among several streams, so that several threads can produce
/// it. The streams are written one after the other.
using Section = std::deque<MemoryStream>;

template <typename T>
void write(std::ostream& out, T const& value) {
  out.write(reinterpret_cast<char const*>(&value), sizeof(value));
}

void writeSection(unsigned int& crc, std::ostream& out, Section const& section) {
  unsigned long long size = 0;
  unsigned int checksum = 0;
  for (MemoryStream const& stream : section) {
    auto const& bytes = stream.buffer().bytes();
    size += bytes.size();
    checksum = crc32(checksum, reinterpret_cast<char const*>(bytes.data()), bytes.size());
  }
  writeWithCrc(crc, out, size);
  writeWithCrc(crc, out, checksum);
  for (MemoryStream const& stream : section) {
    auto const& bytes = stream.buffer().bytes();
    out.write(reinterpret_cast<char const*>(bytes.data()),
              static_cast<std::streamsize>(bytes.size()));
  }
}

/// Reads a section. Returns false when it is incomplete or its checksum is wrong.
bool readSection(unsigned int& crc, std::istream& in, MemoryStream& section) {
  auto const size = readValue<unsigned long long>(crc, in);
  auto const checksum = readValue<unsigned int>(crc, in);
  if (size > bytesLeft(in)) return false;
  serialization::ByteArray bytes;
  bytes.resize(size);
  auto* const first = reinterpret_cast<char*>(bytes.data());
  in.read(first, static_cast<std::streamsize>(size));
  if (!in.good() || crc32(0, first, size) != checksum) return false;
  section.buffer().assign(std::move(bytes));
  return true;
}

template <typename T>
T read(std::istream& in) {
  T value{};
  in.read(reinterpret_cast<char*>(&value), sizeof(value));
  return value;
}

bool isAtEnd(std::istream& section) { return section.good() && bytesLeft(section) == 0; }

bool isBlockKey(long long key) {
  Vec3<int> const position = VoxelGridPositions::voxelBlockPos(key);
  return key >= 0 &&
         std::max({position.x, position.y, position.z}) <= VoxelGridPositions::VoxelBlockOrdMax;
}

/// Owns blocks while they are read, and deletes those that the grid has not taken over.
struct BlockOwner {
  SemiSparseVoxelGrid::VoxelBlocks blocks;

  ~BlockOwner() {
    for (auto const& [key, block] : blocks) delete block;
  }
};

}  // namespace

VrnUuid SemiSparseVoxelGrid::serialize(serialization::OutputBuffer& out, bool compress) const {
  if (!out.openChunk(CHUNK_TYPE_SEMISPARSEVOXELGRID, m_chunkId, {})) return {};
  unsigned int crc = 0;
  bool const written = serialize(crc, out.streamBuffer());
  return out.closeChunk(crc, compress) && written ? m_chunkId : VrnUuid();
}

bool SemiSparseVoxelGrid::serialize(unsigned int& crc, std::ostream& out) const {
  std::vector<StoredBlock> blocks(m_voxelBlocks.begin(), m_voxelBlocks.end());
  std::sort(blocks.begin(), blocks.end());
  std::map<VrnUuid, std::vector<StoredBlock>> classes;
  std::unordered_set<unsigned int> usedLayers;
  for (StoredBlock const& block : blocks) {
    classes[block.second->voxelBlockId()].push_back(block);
    block.second->getFieldLayers(usedLayers);
  }

  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, static_cast<unsigned int>(m_dimension));
  writeWithCrc(crc, out, m_compressionLevel);
  writeWithCrc(crc, out, static_cast<unsigned short>(classes.size()));
  for (auto const& [classId, members] : classes) {
    writeWithCrc(crc, out, static_cast<unsigned long long>(members.size()));
    if (!classId.serialize(crc, out)) return false;
    Section section(1);
    MemoryStream& bytes = section.front();
    write(bytes, members.front().second->currentVersion());
    unsigned int unused = 0;
    for (auto const& [key, block] : members) {
      write(bytes, key);
      if (!block->serialize(unused, bytes)) return false;
    }
    writeSection(crc, out, section);
  }

  std::erase_if(usedLayers, [this](unsigned int layer) { return !fieldFactory(layer); });
  writeWithCrc(crc, out, static_cast<unsigned char>(usedLayers.size()));
  for (unsigned int layer = 0; layer < m_fieldLayers.size(); ++layer) {
    if (usedLayers.contains(layer) && !writeFields(crc, out, layer, blocks)) return false;
  }
  return out.good();
}

/// Writes the fields of a layer as two lists: first the fields that are packed in memory, then all
/// others.
bool SemiSparseVoxelGrid::writeFields(unsigned int& crc, std::ostream& out, unsigned int layer,
                                      std::vector<StoredBlock> const& blocks) const {
  struct StoredField {
    long long key;
    VoxelBlockField const* field;
  };
  std::vector<StoredField> fields;
  for (auto const& [key, block] : blocks) {
    if (auto const* const field = block->fieldPtr(layer)) fields.push_back({key, field});
  }
  unsigned int const version = fields.front().field->currentVersion();
  auto const isPacked = [](StoredField const& stored) { return stored.field->isCompressed(); };
  auto const others = std::stable_partition(fields.begin(), fields.end(), isPacked);

  struct FieldRange {
    std::span<StoredField const> fields;
    MemoryStream* bytes;
  };
  // Divides the fields into ranges, which are packed in parallel. A range has at most 1024 fields.
  // At most four of them have a memory chunk, because only these fields take time to pack.
  auto const sizeOfRange = [](std::span<StoredField const> list) {
    std::size_t size = 0;
    for (int chunks = 0; size < list.size() && size < 1024 && chunks < 4; ++size) {
      chunks += list[size].field->fieldData() != nullptr;
    }
    return size;
  };
  std::vector<FieldRange> ranges;
  Section section;
  auto const addList = [&](std::span<StoredField const> list) {
    write(section.emplace_back(), static_cast<unsigned long long>(list.size()));
    while (!list.empty()) {
      auto const range = list.first(sizeOfRange(list));
      ranges.push_back({range, &section.emplace_back()});
      list = list.subspan(range.size());
    }
  };
  write(section.emplace_back(), version);
  addList({fields.begin(), others});
  addList({others, fields.end()});
  std::atomic<bool> isWritten = true;
  runAll(*m_threadPool, ranges.size(), 1, [&](std::size_t i) {
    unsigned int unused = 0;
    for (auto const& [key, field] : ranges[i].fields) {
      write(*ranges[i].bytes, key);
      if (!field->serializePacked(unused, *ranges[i].bytes)) isWritten = false;
    }
  });

  if (!isWritten || !m_fieldLayers[layer].guid.serialize(crc, out)) return false;
  writeSection(crc, out, section);
  return true;
}

bool SemiSparseVoxelGrid::deserialize(serialization::InputBuffer& in, VrnUuid id) {
  SemiSparseVoxelGrid::clear();
  if (id.isNull()) id = in.firstChunkOfType(CHUNK_TYPE_SEMISPARSEVOXELGRID);
  unsigned int crc = 0;
  if (!in.openChunk(CHUNK_TYPE_SEMISPARSEVOXELGRID, id) || !deserialize(crc, in.streamBuffer()) ||
      !in.closeChunk(crc)) {
    return false;
  }
  m_chunkId = id;
  return true;
}

/// Reads the blocks and fields. Uses the content of a section only when its checksum is right.
/// Allocates memory for a list only when the stored number of elements fits into the bytes that are
/// left.
bool SemiSparseVoxelGrid::deserialize(unsigned int& crc, std::istream& in) {
  if (readValue(crc, in, ~m_serializeVersion) != m_serializeVersion) return false;
  auto const dimension = readValue<unsigned int>(crc, in);
  auto const level = readValue<unsigned char>(crc, in);
  if (dimension != 2 && dimension != 3) return false;

  BlockOwner stored;
  for (auto left = readValue<unsigned short>(crc, in); left; --left) {
    auto const count = readValue<unsigned long long>(crc, in);
    if (!in.good()) return false;
    if (count == 0) continue;
    VrnUuid classId;
    MemoryStream section;
    if (!classId.deserialize(crc, in) || !readSection(crc, in, section)) return false;
    auto const factory = m_voxelBlockFactories.find(classId);
    if (factory != m_voxelBlockFactories.end() &&
        !readBlocks(section, *factory->second, count, stored.blocks)) {
      return false;
    }
  }
  SemiSparseVoxelGrid::clear();
  m_voxelBlocks.swap(stored.blocks);
  m_dimension = static_cast<int>(dimension);
  m_compressionLevel = level;

  try {
    for (auto left = readValue<unsigned char>(crc, in); left; --left) {
      VrnUuid layerGuid;
      MemoryStream section;
      if (!layerGuid.deserialize(crc, in) || !readSection(crc, in, section)) return false;
      auto const* const factory = fieldFactory(fieldLayerId(layerGuid));
      if (factory && !readFields(section, *factory)) return false;
    }
  } catch (...) {
    // Removes all blocks, because some fields may not have been unpacked yet. A pinned block would
    // treat them as unpacked.
    SemiSparseVoxelGrid::clear();
    throw;
  }
  return in.good();
}

bool SemiSparseVoxelGrid::readBlocks(std::istream& section, VoxelBlockFactory const& factory,
                                     unsigned long long count, VoxelBlocks& blocks) const {
  auto const version = read<unsigned int>(section);
  if (count > bytesLeft(section) / sizeof(long long)) return false;
  blocks.reserve(blocks.size() + count);
  for (; count; --count) {
    auto const key = read<long long>(section);
    std::unique_ptr<VoxelBlock> block(factory.createVoxelBlock());
    unsigned int unused = 0;
    if (!block || version > block->currentVersion() || !isBlockKey(key) ||
        !block->deserialize(unused, section) || !blocks.emplace(key, block.get()).second) {
      return false;
    }
    block.release();
  }
  return isAtEnd(section);
}

bool SemiSparseVoxelGrid::readFields(std::istream& section, VoxelBlockFieldFactory const& factory) {
  struct PackedField {
    VoxelBlockField* field;
    /// Whether damaged data makes reading fail. It does so only for fields that weren't packed in
    /// memory when the grid was stored. The others stay packed until their block is pinned, so
    /// their damage isn't noticed here. For equal results, it is tolerated in pinned blocks, too.
    bool mustBeSound;
  };
  std::vector<PackedField> packed;
  std::unordered_set<long long> seen;
  auto const version = read<unsigned int>(section);

  auto const readList = [&](bool isPackedInMemory) {
    auto count = read<unsigned long long>(section);
    if (count > m_voxelBlocks.size() - seen.size()) return false;
    seen.reserve(seen.size() + count);
    for (; count; --count) {
      auto const key = read<long long>(section);
      auto const known = m_voxelBlocks.find(key);
      if (!section.good() || known == m_voxelBlocks.end() || !seen.insert(key).second) return false;
      VoxelBlock& block = *known->second;
      VoxelBlockField* const field = factory.createVoxelBlockField(block);
      if (!field) return false;
      // Lists the fields that have to be unpacked at the end. These are the fields that weren't
      // packed in memory when the grid was stored, and all fields of pinned blocks, because the
      // users of a pinned block expect unpacked fields.
      if (!isPackedInMemory || block.blockUsage() > 0) packed.push_back({field, !isPackedInMemory});
      unsigned int unused = 0;
      if (version > field->currentVersion() || !field->deserialize(unused, section)) return false;
    }
    return true;
  };
  bool const isRead = readList(true) && readList(false) && isAtEnd(section);

  // Unpacks the fields even when reading has failed, so that the grid remains usable.
  std::atomic<bool> isSound = true;
  runAll(*m_threadPool, packed.size(), 16, [&](std::size_t i) {
    if (!packed[i].field->uncompressStoredData() && packed[i].mustBeSound) isSound = false;
  });
  return isRead && isSound;
}

}  // namespace pxg::geometry
