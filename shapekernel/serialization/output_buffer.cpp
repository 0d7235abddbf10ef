/*
 * Builds a container in memory: a file header, then chunks one behind the other. The checksum of
 * the content is computed and appended only on export, by data or writeToFile. The write position
 * of the stream counts as the size of the content, so code that seeks back has to return to the
 * end afterwards. Payload bytes go straight into the stream between openChunk and closeChunk, and
 * m_headerOffset differs from NOWHERE while a chunk is open.
 */
#include <fstream>
#include <string_view>

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/chunk_payload.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/serialization/memory_stream.h"

namespace pxg::geometry::serialization {

Buffer::Buffer() : m_stream(std::make_unique<MemoryStream>()) {}

// Takes over the content without copying it. The other buffer is left with a new, empty stream.
Buffer::Buffer(Buffer& other) : Buffer() { m_stream.swap(other.m_stream); }

Buffer::~Buffer() = default;

unsigned long long Buffer::size() const { return m_stream->buffer().writePosition(); }

std::string_view Buffer::content() const {
  return {reinterpret_cast<char const*>(m_stream->buffer().bytes().data()), size()};
}

unsigned int Buffer::contentChecksum() const {
  // The crc32 function takes the size as 32 bits. For a content of 4 GB or more, the checksum
  // therefore covers only the first (size modulo 2^32) bytes. Existing files depend on this.
  return crc32(0, content().data(), static_cast<unsigned int>(size()));
}

std::string Buffer::data() const {
  unsigned int const checksum = contentChecksum();
  std::string bytes;
  bytes.reserve(size() + sizeof(checksum));
  bytes.append(content());
  bytes.append(reinterpret_cast<char const*>(&checksum), sizeof(checksum));
  return bytes;
}

OutputBuffer::OutputBuffer() { writeFileHeader(); }

OutputBuffer::~OutputBuffer() = default;

void OutputBuffer::writeFileHeader() {
  Title title;
  title.fill(' ');
  std::string_view("Trivakon ShapeKernel Binary Dump").copy(title.data(), title.size());
  unsigned int crc = 0;
  writeWithCrc(crc, *m_stream, title);
  CONTAINER_FORMAT_ID.serialize(crc, *m_stream);
  writeWithCrc(crc, *m_stream, m_formatVersion);
  unsigned int const checksum = crc;
  writeWithCrc(crc, *m_stream, checksum);
}

bool OutputBuffer::openChunk(VrnUuid const& type, VrnUuid const& id,
                             std::vector<VrnUuid> const& dependencies) {
  if (m_headerOffset != NOWHERE) return false;
  if (size() == 0) writeFileHeader();
  m_headerOffset = size();
  // Writes a preliminary header to reserve its bytes. closeChunk overwrites it with the final
  // values.
  m_header = {};
  // The dependencies must be in place before the first write, because their number affects the
  // length of the header. The final header has to fill exactly the reserved bytes, or it would
  // overwrite the payload.
  m_header.dependencies.insert(dependencies.begin(), dependencies.end());
  m_header.write(*m_stream);
  m_header.type = type;
  m_header.id = id;
  m_header.dataStart = size();
  return true;
}

std::ostream& OutputBuffer::streamBuffer() { return *m_stream; }

bool OutputBuffer::closeChunk(unsigned int payloadChecksum, bool compress) {
  if (m_headerOffset == NOWHERE) return false;
  if (compress && size() > m_header.dataStart) compressPayload();
  m_header.payloadChecksum = payloadChecksum;
  // Must be read after compression and before seeking back, since both change size(). Example:
  // with dataStart 160, a payload of 500 bytes that is packed into 200 ends at 360, not 660.
  m_header.dataEnd = size();
  m_stream->seekp(static_cast<std::streamoff>(m_headerOffset));
  m_header.write(*m_stream);
  m_stream->seekp(static_cast<std::streamoff>(m_header.dataEnd));
  m_headerOffset = NOWHERE;
  return m_stream->good();
}

void OutputBuffer::compressPayload() {
  auto const payload = std::span(m_stream->buffer().bytes()).first(size());
  ByteArray packed;
  if (!compressChunkPayload(packed, payload.subspan(m_header.dataStart))) return;
  m_stream->seekp(static_cast<std::streamoff>(m_header.dataStart));
  m_stream->write(reinterpret_cast<char const*>(packed.data()),
                  static_cast<std::streamsize>(packed.size()));
  // The packed bytes overwrite the start of the raw ones. This drops the raw bytes left behind
  // them.
  m_stream->buffer().cut();
  m_header.compressed = 1;
}

void OutputBuffer::reset() {
  m_stream->buffer().assign({});
  m_stream->clear();
  m_header = {};
  m_headerOffset = NOWHERE;
}

bool OutputBuffer::writeToFile(char const* path) const {
  std::ofstream file(path, std::ios::binary);
  unsigned int const checksum = contentChecksum();
  file.write(content().data(), static_cast<std::streamsize>(size()));
  file.write(reinterpret_cast<char const*>(&checksum), sizeof(checksum));
  // Closing flushes the remaining bytes, so a failure to write them still shows up in the result.
  file.close();
  return file.good();
}

}  // namespace pxg::geometry::serialization
