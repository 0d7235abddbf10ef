#include "shapekernel/foundation/uuid.h"

#include "shapekernel/foundation/platform.h"
#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

VrnUuid VrnUuid::createRandom() {
  // Asking the system for random bytes takes longer than everything else in the creation of a small
  // mesh. So each thread asks for 32 identifiers at once and keeps them in stock.
  struct Supply {
    std::array<VrnUuid, 32> ids;
    std::size_t left = 0;
    unsigned int process = 0;
  };
  thread_local Supply supply;
  unsigned int const process = platform::processMark();
  if (supply.left == 0 || supply.process != process) {
    supply.left = 0;
    if (!platform::randomBytes(supply.ids.data(), sizeof(supply.ids))) return {};
    supply.left = supply.ids.size();
    supply.process = process;
  }
  return supply.ids[--supply.left];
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
