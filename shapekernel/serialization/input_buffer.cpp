#include <fstream>

#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/chunk_payload.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/serialization/memory_stream.h"

namespace pxg::geometry::serialization {

InputBuffer::InputBuffer(char const* path) : m_payload(std::make_unique<MemoryStream>()) {
  // Reads until the end of the file instead of asking for its size, which the system reports
  // wrongly for some files, such as pipes.
  std::ifstream file(path, std::ios::binary);
  *m_stream << file.rdbuf();
  checkContent();
}

InputBuffer::InputBuffer(std::string const& bytes) : m_payload(std::make_unique<MemoryStream>()) {
  m_stream->write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  checkContent();
}

InputBuffer::InputBuffer(OutputBuffer& writer)
    : Buffer(writer), m_payload(std::make_unique<MemoryStream>()) {
  writer.reset();
  m_stream->buffer().cut();
  m_valid = readFileHeader();
}

InputBuffer::~InputBuffer() = default;

/// Cuts the stored checksum off the end of the content. The container is valid only when this
/// checksum is that of the rest, and when the file header can be read.
void InputBuffer::checkContent() {
  if (!m_stream->good() || size() < sizeof(unsigned int)) return;
  m_stream->seekp(static_cast<std::streamoff>(size() - sizeof(unsigned int)));
  auto const stored = loadUnaligned<unsigned int>(content().data() + size());
  m_stream->buffer().cut();
  m_valid = contentChecksum() == stored && readFileHeader();
}

bool InputBuffer::readFileHeader() {
  moveTo(0);
  unsigned int crc = 0;
  Title title{};
  VrnUuid format;
  unsigned int version = ~m_formatVersion;
  readWithCrc(crc, *m_stream, title);
  if (!format.deserialize(crc, *m_stream) || format != CONTAINER_FORMAT_ID) return false;
  readWithCrc(crc, *m_stream, version);
  unsigned int const checksum = crc;
  unsigned int stored = ~checksum;
  readWithCrc(crc, *m_stream, stored);
  m_firstUnreadHeader = m_stream->buffer().readPosition();
  return m_stream->good() && version <= m_formatVersion && stored == checksum;
}

void InputBuffer::moveTo(unsigned long long position) const {
  m_stream->clear();
  m_stream->seekg(static_cast<std::streamoff>(position));
}

/// Reads the next chunk header that has not been read yet. Returns null when there are no more
/// chunks, when the header is damaged, and while a chunk is open.
ChunkHeader const* InputBuffer::readNextHeader() const {
  if (!m_valid || isChunkOpen() || m_firstUnreadHeader == size()) return nullptr;
  auto const position = m_stream->buffer().readPosition();
  moveTo(m_firstUnreadHeader);
  ChunkHeader header;
  m_valid = header.read(*m_stream) && m_stream->buffer().readPosition() <= header.dataStart &&
            header.dataStart <= header.dataEnd && header.dataEnd <= size();
  moveTo(position);
  if (!m_valid) return nullptr;
  m_firstUnreadHeader = header.dataEnd;
  return &(m_chunks[header.id] = header);
}

ChunkHeader const* InputBuffer::findChunkOfType(VrnUuid const& type) const {
  for (auto const& [id, header] : m_chunks) {
    if (header.type == type) return &header;
  }
  while (ChunkHeader const* const header = readNextHeader()) {
    if (header->type == type) return header;
  }
  return nullptr;
}

ChunkHeader const* InputBuffer::findChunk(VrnUuid const& id) const {
  if (auto const known = m_chunks.find(id); known != m_chunks.end()) return &known->second;
  while (ChunkHeader const* const header = readNextHeader()) {
    if (header->id == id) return header;
  }
  return nullptr;
}

VrnUuid InputBuffer::firstChunkOfType(VrnUuid const& type) const {
  ChunkHeader const* const chunk = findChunkOfType(type);
  return chunk ? chunk->id : VrnUuid();
}

std::set<VrnUuid> InputBuffer::dependenciesOfChunk(VrnUuid const& id) const {
  ChunkHeader const* const chunk = findChunk(id);
  return chunk ? chunk->dependencies : std::set<VrnUuid>();
}

bool InputBuffer::openChunk(VrnUuid const& type, VrnUuid const& id) {
  if (!m_valid || isChunkOpen()) return false;
  ChunkHeader const* const chunk = id.isNull() ? findChunkOfType(type) : findChunk(id);
  if (!chunk || chunk->type != type) return false;
  m_header = *chunk;
  if (!m_header.compressed) {
    moveTo(m_header.dataStart);
    return true;
  }
  moveTo(m_header.dataEnd);
  auto const packed = std::span(m_stream->buffer().bytes())
                          .subspan(m_header.dataStart, m_header.dataEnd - m_header.dataStart);
  ByteArray payload;
  bool const unpacked = uncompressChunkPayload(payload, packed);
  m_payload->buffer().assign(std::move(payload));
  // Marks the stream as bad when the payload is damaged. Reading then fails, and closeChunk returns
  // false.
  m_payload->clear(unpacked ? std::ios::goodbit : std::ios::badbit);
  return true;
}

std::istream& InputBuffer::streamBuffer() { return m_header.compressed ? *m_payload : *m_stream; }

bool InputBuffer::closeChunk(unsigned int checksum) {
  if (!m_valid || !isChunkOpen() || checksum != m_header.payloadChecksum) return false;
  if (streamBuffer().fail()) return false;
  if (m_stream->buffer().readPosition() != m_header.dataEnd) return false;
  if (m_payload->buffer().readPosition() != m_payload->buffer().writePosition()) return false;
  m_payload->buffer().assign({});
  m_header = {};
  return true;
}

}  // namespace pxg::geometry::serialization
