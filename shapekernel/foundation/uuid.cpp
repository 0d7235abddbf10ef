#include "shapekernel/foundation/uuid.h"

#include "shapekernel/foundation/platform.h"
#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

VrnUuid VrnUuid::createRandom() {
  VrnUuid id;
  if (!platform::randomBytes(id.m_bytes.data(), id.m_bytes.size())) return {};
  return id;
}

bool VrnUuid::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, m_bytes);
  return out.good();
}

bool VrnUuid::deserialize(unsigned int& crc, std::istream& in) {
  unsigned int version = 0xFFFFFFFF;
  readWithCrc(crc, in, version);
  if (version != m_serializeVersion) return false;
  readWithCrc(crc, in, m_bytes);
  return in.good();
}

}  // namespace pxg::geometry

unsigned int ZYLString::get_id_from_uuid() {
  auto const id = pxg::geometry::VrnUuid::createRandom().bytes();
  return static_cast<unsigned int>(id[1]) << 24 | static_cast<unsigned int>(id[2]) << 16 |
         static_cast<unsigned int>(id[3]) << 8;
}
