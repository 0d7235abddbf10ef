// A container is the file format for everything that the library stores. It consists of chunks.
// Each chunk has a type, an identifier, a checksum and the identifiers of the chunks that it
// depends on.
//
// A container is built and read in memory. It doesn't interpret the payload of its chunks. A class
// stores itself like this:
//
//   if (!out.openChunk(TYPE, m_id, {})) return {};
//   unsigned int crc = 0;
//   writeWithCrc(crc, out.streamBuffer(), m_value);
//   if (!out.closeChunk(crc, compress)) return {};
//
// It reads itself back with openChunk, streamBuffer and closeChunk of an InputBuffer, and with
// readWithCrc. The functions writeWithCrc and readWithCrc are in foundation/value_stream.h.
//
// Compressing or uncompressing a payload of more than 512 KB starts a temporary thread pool. Like
// every thread pool of the library, it prints two lines to the standard output and sets the calling
// thread to normal priority.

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

/// The format identifier in the header of every container.
inline constexpr VrnUuid CONTAINER_FORMAT_ID("{38D272AE-CC01-463B-A544-749D1BF6D021}");

/// The bytes of a container in memory: the common base of OutputBuffer and InputBuffer. Only one
/// thread at a time may use a buffer.
class SHAPEKERNEL_EXPORT Buffer {
 public:
  Buffer(Buffer const&) = delete;
  Buffer& operator=(Buffer const&) = delete;
  virtual ~Buffer();

  /// Returns the bytes of a container file: the content followed by its checksum.
  std::string data() const;
  /// Returns the size of the content in bytes, without the checksum.
  unsigned long long size() const;

 protected:
  Buffer();
  /// Moves the content out of `other`, which is empty afterwards.
  Buffer(Buffer& other);

  /// The readable text at the start of a container file, padded with spaces.
  using Title = std::array<char, 80>;
  static constexpr unsigned int m_formatVersion = 0;

  std::string_view content() const;
  unsigned int contentChecksum() const;

  std::unique_ptr<MemoryStream> m_stream;
  /// The header of the chunk that is currently open.
  ChunkHeader m_header;
};

class SHAPEKERNEL_EXPORT OutputBuffer : public Buffer {
 public:
  OutputBuffer();
  OutputBuffer(OutputBuffer const&) = delete;
  ~OutputBuffer() override;

  /// Starts a new chunk. Returns false while another chunk is open, because chunks can't be nested.
  bool openChunk(VrnUuid const& type, VrnUuid const& id, std::vector<VrnUuid> const& dependencies);
  /// Returns the stream to which the payload of the open chunk is written.
  std::ostream& streamBuffer();
  /// Ends the open chunk. `payloadChecksum` is the crc32 of the payload, accumulated from 0 by
  /// writeWithCrc. A payload that doesn't get smaller by compression is stored uncompressed.
  /// Returns false when no chunk is open or when writing failed for lack of memory.
  bool closeChunk(unsigned int payloadChecksum, bool compress);

  /// Discards the content and the open chunk.
  void reset();
  bool writeToFile(char const* path) const;

 private:
  void writeFileHeader();
  void compressPayload();

  // The offset of the open chunk's header, or NOWHERE when no chunk is open.
  unsigned long long m_headerOffset = NOWHERE;
};

class SHAPEKERNEL_EXPORT InputBuffer : public Buffer {
 public:
  /// Reads the container file at this path.
  explicit InputBuffer(char const* path);
  /// Reads a container from the bytes of a container file. The string is not a path: to read a file
  /// whose path is a std::string, pass path.c_str().
  explicit InputBuffer(std::string const& bytes);
  /// Takes over the content of the writer without copying it, and resets the writer.
  explicit InputBuffer(OutputBuffer& writer);
  InputBuffer(InputBuffer const&) = delete;
  ~InputBuffer() override;

  /// Returns false when the content is damaged or not a container. No chunk can be opened then.
  ///
  /// Chunk headers are checked when a search first reaches them, so the result can change to false
  /// later.
  bool isValid() const { return m_valid; }

  /// Returns the identifier of the first chunk of this type, or a null identifier when there is
  /// none. When earlier calls have already read the headers of several chunks of this type, returns
  /// the smallest of their identifiers instead. While a chunk is open, finds only chunks whose
  /// headers earlier calls have read.
  VrnUuid firstChunkOfType(VrnUuid const& type) const;
  /// Returns the identifiers of the chunks that this chunk depends on. The result is empty when the
  /// chunk doesn't exist. While a chunk is open, finds only chunks whose headers earlier calls have
  /// read.
  std::set<VrnUuid> dependenciesOfChunk(VrnUuid const& id) const;

  /// Opens the chunk with this type and identifier for reading. With a null identifier, opens the
  /// chunk that firstChunkOfType returns. Returns false when there is no such chunk or another one
  /// is open.
  bool openChunk(VrnUuid const& type, VrnUuid const& id);
  /// Returns the stream from which the payload of the open chunk is read.
  std::istream& streamBuffer();
  /// Closes the open chunk. `checksum` is the crc32 of the payload, accumulated from 0 by
  /// readWithCrc. Returns false when it differs from the stored checksum, or when the payload was
  /// not read exactly to its end. The chunk then stays open, and no other chunk can be opened.
  bool closeChunk(unsigned int checksum);

 private:
  bool isChunkOpen() const { return m_header.dataStart != NOWHERE; }
  void checkContent();
  bool readFileHeader();
  void moveTo(unsigned long long position) const;
  ChunkHeader const* findChunkOfType(VrnUuid const& type) const;
  ChunkHeader const* findChunk(VrnUuid const& id) const;
  ChunkHeader const* readNextHeader() const;

  // The headers of the chunks that searches have read so far. A search reads on only until it finds
  // its chunk.
  mutable std::map<VrnUuid, ChunkHeader> m_chunks;
  // The offset of the first chunk header that has not been read into m_chunks yet.
  mutable unsigned long long m_firstUnreadHeader = 0;
  mutable bool m_valid = false;
  /// The uncompressed payload of the open chunk; empty when the chunk is stored uncompressed.
  std::unique_ptr<MemoryStream> m_payload;
};

}  // namespace pxg::geometry::serialization
