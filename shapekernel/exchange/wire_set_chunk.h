// Stores a wire set, its info and its tessellation settings as compressed blocks of bytes, one for
// each kind of data. An encoder creates a block. The host application reads its bytes, stores them,
// and hands them back later. A decoder then restores the data. BodyChunk does the same for bodies.

#pragma once

#include <map>

#include "shapekernel/brep/wire_set_info.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class TessellatorConfig;

class SHAPEKERNEL_EXPORT WireSetChunk {
 public:
  // Defined in wire_payload.cpp:
  void encodeWireSet(WireSet const& wireSet) const;
  /// Restores the wire set. Its old contents are removed first, so it is empty if the block can't
  /// be read.
  bool decodeWireSet(WireSet& wireSet) const;

  // Defined in info_payloads.cpp:
  void encodeWireSetInfo(WireSetInfo const& info) const;
  /// Replaces the info by the stored one. If none is stored, the info becomes empty, and the result
  /// is true.
  ///
  /// Returns false if the stored info is damaged, or if a newer version of the library has written
  /// it. The info is empty then. In the case of a newer version it is also marked as invalid, see
  /// isValid.
  bool decodeWireSetInfo(WireSetInfo& info) const;

  // Defined in config_payload.cpp:
  void encodeTessConfig(TessellatorConfig const& config,
                        std::map<unsigned int, TessellatorConfig> const& wireConfigs) const;
  bool decodeTessConfig(TessellatorConfig& config,
                        std::map<unsigned int, TessellatorConfig>& wireConfigs) const;

  // Defined in wire_set_chunk.cpp:

  // Return the compressed bytes of a block, or null if there is none.
  unsigned char const* compressedWireSet() const;
  unsigned char const* compressedWireSetInfo() const;
  unsigned char const* compressedTessConfigs() const;
  // Replace a block by a copy of the given bytes. If data is null or size is 0, the block is
  // removed.
  void setCompressedWireSet(unsigned char const* data, int size);
  void setCompressedWireSetInfo(unsigned char const* data, int size);
  void setCompressedTessConfigs(unsigned char const* data, int size);
  // Return the number of compressed bytes of a block. Without a block they return 13, the size of a
  // header.
  unsigned long long sizeOfCompressedWireSet() const;
  unsigned long long sizeOfCompressedWireSetInfo() const;
  unsigned long long sizeOfCompressedTessConfigs() const;
  void deleteComprWireSet() const { m_wireSet = {}; }
  void deleteComprWireSetInfo() const { m_wireSetInfo = {}; }
  void deleteComprTessConfigs() const { m_tessConfigs = {}; }

  /// Returns the version of a block, or 0 for null. The block must be complete, because its length
  /// isn't known here.
  static int versionOfChunk(unsigned char const* block);

  static int maxSupportedComprWireSetVersion();
  static int maxSupportedComprWireSetInfoVersion();
  static int maxSupportedComprTessConfigsVersion();
  /// Returns whether a block is damaged or of a newer version. The block of the wire set info isn't
  /// checked.
  bool hasInvalidDataChunks() const;

 protected:
  // Compress a payload to a block. The block is removed if the payload is empty, or too large for a
  // single chunk (more than about 3.4 GB).
  void compressWireSet(Array<unsigned char> const& payload) const;
  void compressWireSetInfo(Array<unsigned char> const& payload) const;
  void compressTessConfigs(Array<unsigned char> const& payload) const;
  // Decompress a block. The payload is empty if the block is damaged.
  void decompressWireSet(Array<unsigned char>& payload) const;
  void decompressWireSetInfo(Array<unsigned char>& payload) const;
  void decompressTessConfigs(Array<unsigned char>& payload) const;

 private:
  mutable Array<unsigned char> m_wireSet;
  mutable Array<unsigned char> m_wireSetInfo;
  mutable Array<unsigned char> m_tessConfigs;
};

}  // namespace pxg::geometry
