#include "shapekernel/arrays/array_id.h"

#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

bool ArrayID::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  return m_uuid.serialize(crc, out) && m_name.serialize(crc, out);
}

bool ArrayID::deserialize(unsigned int& crc, std::istream& in) {
  unsigned int version = 0xFFFFFFFF;
  readWithCrc(crc, in, version);
  if (version != m_serializeVersion) return false;
  return m_uuid.deserialize(crc, in) && m_name.deserialize(crc, in) && in.good();
}

}  // namespace pxg::geometry
