// Stores a body and its additional data as compressed blocks of bytes, one for each kind of data.
//
// This header is the table of contents of the class: above each group of operations it names the
// source file that defines them. An encoder creates the block of its kind. The host application
// reads the bytes, stores them, and hands them back later. A decoder then restores the data. It
// returns true if there is no block. It returns false for a damaged block or one of a newer
// version, and then reads nothing from it.
//
// The blocks of samples, arc lengths and reference UVs don't name the faces, loops and segments
// that their data belongs to. They refer to them by order, so they fit only the body that was
// stored with them.
//
// With multiChunk, large data is compressed and decompressed on all processors. Only one thread at
// a time may use an object.

#pragma once

#include <array>
#include <map>
#include <span>
#include <vector>

#include "shapekernel/brep/body_info.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class RawMesh;
class TessellatorConfig;
struct AuxLineStrips;

class SHAPEKERNEL_EXPORT BodyChunk {
 public:
  // Defined in body_payload.cpp:
  void encodeBody(Body const& body, bool multiChunk) const;
  /// Restores the body. Its old contents are removed first, so it is empty if the block can't be
  /// read.
  bool decodeBody(Body& body) const;

  // Defined in info_payloads.cpp:
  void encodeBodyInfo(BodyInfo const& info, bool multiChunk) const;
  /// Restores the info. If the block can't be read, the info is empty and marked as invalid.
  bool decodeBodyInfo(BodyInfo& info) const;

  // Defined in line_strips.cpp:

  // Store and restore the lines of a face in its FaceInfo. The flags select kinds of lines that are
  // neither written nor read, but stay as they are.
  static constexpr unsigned int KEEP_ISOLINES = 1;
  static constexpr unsigned int KEEP_LINES = 2;
  static constexpr unsigned int KEEP_UV_CUTS = 4;
  /// Stores the points and texture coordinates of the lines. Always returns true.
  ///
  /// Strips must not share points: each index needs a point of its own. An index is only stored if
  /// its position in the array of indices is less than the number of points. So strips with shared
  /// points lose their ends, and a closed strip loses its last edge.
  static bool encodeAuxillaryLineStrips(BodyInfo::FaceInfo& faceInfo, AuxLineStrips const& strips,
                                        unsigned int keep);
  /// Restores the lines. Returns false if the data is damaged or of a newer version. The lines that
  /// were to be read are empty then.
  static bool decodeAuxillaryLineStrips(AuxLineStrips& strips, BodyInfo::FaceInfo const& faceInfo,
                                        unsigned int keep);

  static int numIsolinesOfAuxillaryLineStrips(BodyInfo::FaceInfo const& faceInfo);
  static int numUvCutsOfAuxillaryLineStrips(BodyInfo::FaceInfo const& faceInfo);

  // Defined in sample_payloads.cpp:

  // Store and restore the samples of a body. Parameters are stored as floats. Before a body with
  // restored samples is tessellated, call Body::clearSamples(3). Otherwise its mesh may have gaps.
  void encodeSamples(Body const& body, bool multiChunk) const;
  bool decodeSamples(Body& body) const;
  void encodeArcLengthParams(Body const& body) const;
  bool decodeArcLengthParams(Body& body) const;

  // Defined in uv_payloads.cpp:
  /// Arrays of floats that belong to the host application, which also chooses the keys of the map.
  using UvArrays = std::map<unsigned int, std::vector<std::vector<float>>>;
  void encodeBodyUvs(UvArrays const& uvs, bool multiChunk) const;
  /// Restores the arrays. Entries with keys that the block doesn't contain stay unchanged.
  bool decodeBodyUvs(UvArrays& uvs) const;
  /// Stores a mesh of the face in its compactReferenceUVs. The texture coordinates in the set uvSet
  /// must be the domain points of the surface at which the mesh points lie.
  static bool encodeReferenceUVs(Body::Face& face, RawMesh const& mesh, unsigned int uvSet);
  /// Restores the mesh that encodeReferenceUVs has stored in the face. The mesh has one point for
  /// each texture coordinate of the set that was passed to encodeReferenceUVs.
  static bool decodeReferenceUVs(RawMesh& mesh, Body::Face const& face);
  /// Store and restore the compactReferenceUVs of all faces.
  void encodeReferenceUVs(Body const& body) const;
  bool decodeReferenceUVs(Body& body) const;

  // Defined in config_payload.cpp:
  /// Stores the distances, lengths, angles and qualities of tessellation settings. Settings of a
  /// face are only stored if they differ from those of the body.
  void encodeTessConfig(TessellatorConfig const& bodyConfig,
                        std::map<unsigned int, TessellatorConfig> const& faceConfigs,
                        bool multiChunk) const;
  /// Restores the settings. Faces that the block doesn't contain keep their entry. In bodyConfig
  /// and in all other entries, settings that aren't stored get their default values.
  ///
  /// The distance within which mesh points are merged isn't stored either. It is derived from the
  /// largest distance between mesh and surface, for bodyConfig even if there is no block.
  bool decodeTessConfig(TessellatorConfig& bodyConfig,
                        std::map<unsigned int, TessellatorConfig>& faceConfigs) const;

  // Defined in body_chunk.cpp:

  // Return the compressed bytes of a block. If there is no block, they return null and set
  // multiChunk to true.
  unsigned char const* compressedBody(bool& multiChunk) const;
  unsigned char const* compressedBodyInfo(bool& multiChunk) const;
  unsigned char const* compressedBodyUvs(bool& multiChunk) const;
  unsigned char const* compressedSamples(bool& multiChunk) const;
  unsigned char const* compressedTessConfigs(bool& multiChunk) const;
  unsigned char const* compressedArcLengthParams() const;
  unsigned char const* compressedReferenceUvs() const;
  // Replace a block by a copy of the given bytes. If data is null or size is 0, the block is
  // removed.
  void setCompressedBody(unsigned char const* data, int size, bool multiChunk);
  void setCompressedBodyInfo(unsigned char const* data, int size, bool multiChunk);
  void setCompressedBodyUvs(unsigned char const* data, int size, bool multiChunk);
  void setCompressedSamples(unsigned char const* data, int size, bool multiChunk);
  void setCompressedTessConfigs(unsigned char const* data, int size, bool multiChunk);
  void setCompressedArcLengthParams(unsigned char const* data, int size);
  void setCompressedReferenceUvs(unsigned char const* data, int size);
  // Return the number of compressed bytes of a block, or 0 if there is none.
  unsigned long long sizeOfCompressedBody() const;
  unsigned long long sizeOfCompressedBodyInfo() const;
  unsigned long long sizeOfCompressedBodyUvs() const;
  unsigned long long sizeOfCompressedSamples() const;
  unsigned long long sizeOfCompressedTessConfigs() const;
  unsigned long long sizeOfCompressedArcLengthParams() const;
  unsigned long long sizeOfCompressedReferenceUvs() const;
  // Return the number of bytes of a block after decompression.
  unsigned long long sizeOfUncompressedBody() const;
  unsigned long long sizeOfUncompressedBodyInfo() const;
  unsigned long long sizeOfUncompressedBodyUvs() const;
  unsigned long long sizeOfUncompressedSamples() const;
  unsigned long long sizeOfUncompressedTessConfigs() const;
  unsigned long long sizeOfUncompressedArcLengthParams() const;
  unsigned long long sizeOfUncompressedReferenceUvs() const;

  // Return the version of each kind of block that this library writes. hasInvalidDataChunks reports
  // blocks of newer versions.
  static int maxSupportedComprBodyVersion();
  static int maxSupportedComprBodyInfoVersion();
  static int maxSupportedComprBodyUvsVersion();
  static int maxSupportedComprSamplesVersion();
  static int maxSupportedComprTessConfigsVersion();
  static int maxSupportedComprArcLengthParamsVersion();
  static int maxSupportedComprReferenceUvsVersion();
  // Return the version of a block, or 0 for null. The block must be complete, because its length
  // isn't known here.
  static int versionOfSingleChunk(unsigned char const* block);
  static int versionOfMultiChunk(unsigned char const* block);
  /// Returns whether a block is damaged or of a newer version. The block of the body info isn't
  /// checked.
  bool hasInvalidDataChunks() const;

  /// Frees a block of a derived class and sets the pointer to null.
  void deleteChunk(unsigned char*& block) const;

 protected:
  // Compress and decompress blocks that a derived class keeps as plain arrays. The blocks must be
  // complete, because their length isn't known here. If the payload is empty, the block becomes
  // null.
  void compressSingleChunk(unsigned char*& block, Array<unsigned char> const& payload) const;
  void compressMultiChunk(unsigned char*& block, Array<unsigned char> const& payload) const;
  bool decompressSingleChunk(unsigned char*& block, Array<unsigned char>& payload) const;
  bool decompressMultiChunk(unsigned char*& block, Array<unsigned char>& payload) const;
  // Return the size of `single`, or that of `multi` if `single` is null.
  unsigned long long sizeOfCompressedChunk(unsigned char* single, unsigned char* multi) const;
  unsigned long long sizeOfUncompressedChunk(unsigned char* single, unsigned char* multi) const;

 private:
  /// The kinds of blocks, in the order in which hasInvalidDataChunks checks them.
  enum Kind { BODY, SAMPLES, TESS_CONFIGS, BODY_UVS, ARC_LENGTH_PARAMS, REFERENCE_UVS, BODY_INFO };
  static constexpr int NUM_KINDS = 7;

  struct Block {
    Array<unsigned char> bytes;
    bool isMultiChunk = true;
  };

  /// Compresses the payload and replaces the block of this kind.
  void store(Kind kind, std::span<unsigned char const> payload, bool multiChunk) const;

  bool hasBlock(Kind kind) const { return !m_blocks[kind].bytes.empty(); }
  bool load(Kind kind, Array<unsigned char>& payload) const;
  unsigned char const* bytes(Kind kind, bool& multiChunk) const;
  void setBytes(Kind kind, unsigned char const* data, int size, bool multiChunk);
  unsigned long long size(Kind kind) const;
  unsigned long long payloadSize(Kind kind) const;

  mutable std::array<Block, NUM_KINDS> m_blocks;
};

}  // namespace pxg::geometry
