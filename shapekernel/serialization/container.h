// The file in which everything is stored: chunks with a type, an identifier, a checksum and the
// identifiers of the chunks they need.
//
// The container is built and read in memory and knows nothing of what its chunks hold. A class
// stores itself so:
//
//   if (!out.openChunk(TYPE, m_id, {})) return {};
//   unsigned int crc = 0;
//   writeWithCrc(crc, out.streamBuffer(), m_value);
//   if (!out.closeChunk(crc, compress)) return {};
//
// and reads itself back with the same calls on an InputBuffer and readWithCrc. These two functions
// stand in foundation/value_stream.h.
//
// Large compressed payloads are packed and unpacked by a thread pool of their own. Like every pool,
// it writes two lines on the standard output and sets the calling thread to normal priority.

#pragma once

#include <array>
#include <iosfwd>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/uuid.h"
#include "shapekernel/serialization/chunk_header.h"

namespace pxg::geometry::serialization {

class MemoryStream;

/// Stands at the start of every container.
inline constexpr VrnUuid CONTAINER_FORMAT_ID("{38D272AE-CC01-463B-A544-749D1BF6D021}");

/// The content in memory that writer and reader share. One thread at a time may use a buffer.
class SHAPEKERNEL_EXPORT Buffer {
 public:
  Buffer(Buffer const&) = delete;
  Buffer& operator=(Buffer const&) = delete;
  virtual ~Buffer();

  /// The content followed by its checksum: the bytes of a container file.
  std::string data() const;
  /// Bytes of content, without the checksum.
  unsigned long long size() const;

 protected:
  Buffer();
  /// Takes the other's content and leaves it empty.
  Buffer(Buffer& other);

  /// The first bytes of a file, for people who look into it.
  using Title = std::array<char, 80>;
  static constexpr unsigned int m_formatVersion = 0;

  std::string_view content() const;
  unsigned int contentChecksum() const;

  std::unique_ptr<MemoryStream> m_stream;
  /// The open chunk.
  ChunkHeader m_header;
};

class SHAPEKERNEL_EXPORT OutputBuffer : public Buffer {
 public:
  OutputBuffer();
  OutputBuffer(OutputBuffer const&) = delete;
  ~OutputBuffer() override;

  /// False while another chunk is open: chunks don't nest.
  bool openChunk(VrnUuid const& type, VrnUuid const& id, std::vector<VrnUuid> const& dependencies);
  /// Takes the payload of the open chunk.
  std::ostream& streamBuffer();
  /// The checksum is the running crc32 of the payload, from 0. A payload that doesn't compress is
  /// stored as it is. False when no chunk is open or the payload did not fit into memory.
  bool closeChunk(unsigned int payloadChecksum, bool compress);

  /// Forgets the content and the open chunk.
  void reset();
  bool writeToFile(char const* path) const;

 private:
  void writeFileHeader();
  void compressPayload();

  unsigned long long m_headerOffset = NOWHERE;  // of the open chunk
};

class SHAPEKERNEL_EXPORT InputBuffer : public Buffer {
 public:
  /// Reads a container file.
  explicit InputBuffer(char const* path);
  /// Reads the bytes of a container file. A path is no content: hand over path.c_str().
  explicit InputBuffer(std::string const& bytes);
  /// Takes the writer's content without a copy and resets the writer.
  explicit InputBuffer(OutputBuffer& writer);
  InputBuffer(InputBuffer const&) = delete;
  ~InputBuffer() override;

  /// False when the content is no sound container, also as soon as a search comes to a chunk that
  /// can't be one. Nothing can be opened then.
  bool isValid() const { return m_valid; }

  /// Null when there is none. Of several that have been seen, the one with the smallest identifier.
  VrnUuid firstChunkOfType(VrnUuid const& type) const;
  /// Empty when there is no such chunk.
  std::set<VrnUuid> dependenciesOfChunk(VrnUuid const& id) const;

  /// With a null identifier, opens the chunk that firstChunkOfType names.
  bool openChunk(VrnUuid const& type, VrnUuid const& id);
  /// Gives the payload of the open chunk.
  std::istream& streamBuffer();
  /// True when the payload was read exactly to its end and the running crc32 of what was read is
  /// the stored one. Otherwise the chunk stays open, and no other can be opened.
  bool closeChunk(unsigned int checksum);

 private:
  bool isChunkOpen() const { return m_header.dataStart != NOWHERE; }
  void checkContent();
  bool readFileHeader();
  void moveTo(unsigned long long position) const;
  ChunkHeader const* findChunkOfType(VrnUuid const& type) const;
  ChunkHeader const* findChunk(VrnUuid const& id) const;
  ChunkHeader const* readNextHeader() const;

  // Searches read chunk headers as far as they need and remember them.
  mutable std::map<VrnUuid, ChunkHeader> m_chunks;
  mutable unsigned long long m_unread = 0;  // where the first header begins that is not in m_chunks
  mutable bool m_valid = false;
  /// The payload of the open chunk if that is compressed, else empty.
  std::unique_ptr<MemoryStream> m_payload;
};

}  // namespace pxg::geometry::serialization
