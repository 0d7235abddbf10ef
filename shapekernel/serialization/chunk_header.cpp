#include "shapekernel/serialization/chunk_header.h"

#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry::serialization {

namespace {

constexpr unsigned int VERSION = 0;

}  // namespace

void ChunkHeader::write(std::ostream& out) const {
  unsigned int crc = 0;
  writeWithCrc(crc, out, VERSION);
  type.serialize(crc, out);
  id.serialize(crc, out);
  writeWithCrc(crc, out, dataStart);
  writeWithCrc(crc, out, dataEnd);
  writeWithCrc(crc, out, compressed);
  writeWithCrc(crc, out, payloadChecksum);
  writeWithCrc(crc, out, static_cast<unsigned int>(dependencies.size()));
  for (VrnUuid const& dependency : dependencies) dependency.serialize(crc, out);
  unsigned int const checksum = crc;
  writeWithCrc(crc, out, checksum);
}

bool ChunkHeader::read(std::istream& in) {
  unsigned int crc = 0;
  unsigned int version = ~VERSION;
  readWithCrc(crc, in, version);
  if (version != VERSION || !type.deserialize(crc, in) || !id.deserialize(crc, in)) return false;
  unsigned int dependencyCount = 0;
  readWithCrc(crc, in, dataStart);
  readWithCrc(crc, in, dataEnd);
  readWithCrc(crc, in, compressed);
  readWithCrc(crc, in, payloadChecksum);
  readWithCrc(crc, in, dependencyCount);
  dependencies.clear();
  for (unsigned int i = 0; i < dependencyCount; ++i) {
    VrnUuid dependency;
    if (!dependency.deserialize(crc, in)) return false;
    dependencies.insert(dependency);
  }
  unsigned int const checksum = crc;
  unsigned int stored = ~checksum;
  readWithCrc(crc, in, stored);
  return in.good() && stored == checksum;
}

}  // namespace pxg::geometry::serialization
