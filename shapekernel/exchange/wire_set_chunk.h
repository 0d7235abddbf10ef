// What hosts store of a wire set: the wires, what is known of them, and tessellation settings, each
// as a packed block of bytes. Encoders, blocks and decoders go together as in BodyChunk.

#pragma once

#include <map>

#include "shapekernel/brep/wire_set_info.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class TessellatorConfig;

class SHAPEKERNEL_EXPORT WireSetChunk {
 public:
  // wire_payload.cpp
  void encodeWireSet(WireSet const& wireSet) const;
  /// The set is emptied first, and stays empty when the block is refused.
  bool decodeWireSet(WireSet& wireSet) const;

  // info_payloads.cpp
  void encodeWireSetInfo(WireSetInfo const& info) const;
  /// A refused block leaves an empty info; a newer one also one that isn't valid.
  bool decodeWireSetInfo(WireSetInfo& info) const;

  // config_payload.cpp
  void encodeTessConfig(TessellatorConfig const& config,
                        std::map<unsigned int, TessellatorConfig> const& wireConfigs) const;
  bool decodeTessConfig(TessellatorConfig& config,
                        std::map<unsigned int, TessellatorConfig>& wireConfigs) const;

  // wire_set_chunk.cpp
  // Blocks as hosts store them, null when there is none.
  unsigned char const* compressedWireSet() const;
  unsigned char const* compressedWireSetInfo() const;
  unsigned char const* compressedTessConfigs() const;
  // Copy the bytes; no bytes remove the block.
  void setCompressedWireSet(unsigned char const* data, int size);
  void setCompressedWireSetInfo(unsigned char const* data, int size);
  void setCompressedTessConfigs(unsigned char const* data, int size);
  // The bytes of the block; 13, those of a header, without one.
  unsigned long long sizeOfCompressedWireSet() const;
  unsigned long long sizeOfCompressedWireSetInfo() const;
  unsigned long long sizeOfCompressedTessConfigs() const;
  void deleteComprWireSet() const { m_wireSet = {}; }
  void deleteComprWireSetInfo() const { m_wireSetInfo = {}; }
  void deleteComprTessConfigs() const { m_tessConfigs = {}; }

  /// Of any block, which is taken to be whole; 0 for none.
  static int versionOfChunk(unsigned char const* block);
  static int maxSupportedComprWireSetVersion();
  static int maxSupportedComprWireSetInfoVersion();
  static int maxSupportedComprTessConfigsVersion();
  /// Whether a block, other than that of the info, is damaged or too new.
  bool hasInvalidDataChunks() const;

 protected:
  // An empty payload leaves no block, nor does one of 3 GB and more.
  void compressWireSet(Array<unsigned char> const& payload) const;
  void compressWireSetInfo(Array<unsigned char> const& payload) const;
  void compressTessConfigs(Array<unsigned char> const& payload) const;
  // Nothing comes out of a damaged block.
  void decompressWireSet(Array<unsigned char>& payload) const;
  void decompressWireSetInfo(Array<unsigned char>& payload) const;
  void decompressTessConfigs(Array<unsigned char>& payload) const;

 private:
  mutable Array<unsigned char> m_wireSet;
  mutable Array<unsigned char> m_wireSetInfo;
  mutable Array<unsigned char> m_tessConfigs;
};

}  // namespace pxg::geometry
