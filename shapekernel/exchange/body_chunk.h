// What hosts store of a body: the body itself and its side data, each as a packed block of bytes.
//
// This header is the table of contents of the class: each operation is defined in the source that
// stands above it. Encoders fill the block of their kind, hosts take the bytes and hand them back
// later, decoders read them. A decoder answers true when there is no block, and false for a damaged
// or newer one, which it refuses as a whole.
//
// The blocks of samples, arc lengths and reference UVs belong to the body that the body block
// holds: they count on its faces, loops and segments in their order.
//
// With multiChunk, large payloads are packed and unpacked on all processors. One thread uses an
// object at a time.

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
  // body_payload.cpp
  void encodeBody(Body const& body, bool multiChunk) const;
  /// The body is emptied first, and stays empty when the block is refused.
  bool decodeBody(Body& body) const;

  // info_payloads.cpp
  void encodeBodyInfo(BodyInfo const& info, bool multiChunk) const;
  /// A refused block leaves an empty info that isn't valid.
  bool decodeBodyInfo(BodyInfo& info) const;

  // line_strips.cpp
  // The lines of a face travel in its FaceInfo. Parts that are kept are neither written nor read.
  static constexpr unsigned int KEEP_ISOLINES = 1;
  static constexpr unsigned int KEEP_LINES = 2;
  static constexpr unsigned int KEEP_UV_CUTS = 4;
  /// Stores points and texture coordinates. A strip ends at the position in the array of indices
  /// that equals the number of points, so every index needs a point of its own: strips that share
  /// points lose their ends, and a closed one its last edge.
  static bool encodeAuxillaryLineStrips(BodyInfo::FaceInfo& faceInfo, AuxLineStrips const& strips,
                                        unsigned int keep);
  /// False for damaged data, or data of a newer version; the parts to be read are empty then.
  static bool decodeAuxillaryLineStrips(AuxLineStrips& strips, BodyInfo::FaceInfo const& faceInfo,
                                        unsigned int keep);
  static int numIsolinesOfAuxillaryLineStrips(BodyInfo::FaceInfo const& faceInfo);
  static int numUvCutsOfAuxillaryLineStrips(BodyInfo::FaceInfo const& faceInfo);

  // sample_payloads.cpp
  // Parameters are stored in single precision. Before a body with samples from here is tessellated,
  // call Body::clearSamples(3), or its mesh may stay open.
  void encodeSamples(Body const& body, bool multiChunk) const;
  bool decodeSamples(Body& body) const;
  void encodeArcLengthParams(Body const& body) const;
  bool decodeArcLengthParams(Body& body) const;

  // uv_payloads.cpp
  /// Arrays of the host, by numbers of its own.
  using UvArrays = std::map<unsigned int, std::vector<std::vector<float>>>;
  void encodeBodyUvs(UvArrays const& uvs, bool multiChunk) const;
  /// Replaces the entries that the block holds; others stay.
  bool decodeBodyUvs(UvArrays& uvs) const;
  /// Keeps a mesh of the face in its compactReferenceUVs. In the given set, the mesh holds the
  /// places of its points in the domain of the surface.
  static bool encodeReferenceUVs(Body::Face& face, RawMesh const& mesh, unsigned int uvSet);
  /// The mesh has one point for each of those places.
  static bool decodeReferenceUVs(RawMesh& mesh, Body::Face const& face);
  /// Those of all faces.
  void encodeReferenceUVs(Body const& body) const;
  bool decodeReferenceUVs(Body& body) const;

  // config_payload.cpp
  /// Distances, lengths, angles and qualities alone; by face for those that differ from the body's.
  void encodeTessConfig(TessellatorConfig const& bodyConfig,
                        std::map<unsigned int, TessellatorConfig> const& faceConfigs,
                        bool multiChunk) const;
  /// Faces that the block doesn't name keep their entry.
  bool decodeTessConfig(TessellatorConfig& bodyConfig,
                        std::map<unsigned int, TessellatorConfig>& faceConfigs) const;

  // body_chunk.cpp
  // Blocks as hosts store them. Null, with multiChunk, when there is none.
  unsigned char const* compressedBody(bool& multiChunk) const;
  unsigned char const* compressedBodyInfo(bool& multiChunk) const;
  unsigned char const* compressedBodyUvs(bool& multiChunk) const;
  unsigned char const* compressedSamples(bool& multiChunk) const;
  unsigned char const* compressedTessConfigs(bool& multiChunk) const;
  unsigned char const* compressedArcLengthParams() const;
  unsigned char const* compressedReferenceUvs() const;
  // Copy the bytes; no bytes remove the block.
  void setCompressedBody(unsigned char const* data, int size, bool multiChunk);
  void setCompressedBodyInfo(unsigned char const* data, int size, bool multiChunk);
  void setCompressedBodyUvs(unsigned char const* data, int size, bool multiChunk);
  void setCompressedSamples(unsigned char const* data, int size, bool multiChunk);
  void setCompressedTessConfigs(unsigned char const* data, int size, bool multiChunk);
  void setCompressedArcLengthParams(unsigned char const* data, int size);
  void setCompressedReferenceUvs(unsigned char const* data, int size);
  // The bytes of the block, 0 without one.
  unsigned long long sizeOfCompressedBody() const;
  unsigned long long sizeOfCompressedBodyInfo() const;
  unsigned long long sizeOfCompressedBodyUvs() const;
  unsigned long long sizeOfCompressedSamples() const;
  unsigned long long sizeOfCompressedTessConfigs() const;
  unsigned long long sizeOfCompressedArcLengthParams() const;
  unsigned long long sizeOfCompressedReferenceUvs() const;
  // The bytes that the block unpacks to.
  unsigned long long sizeOfUncompressedBody() const;
  unsigned long long sizeOfUncompressedBodyInfo() const;
  unsigned long long sizeOfUncompressedBodyUvs() const;
  unsigned long long sizeOfUncompressedSamples() const;
  unsigned long long sizeOfUncompressedTessConfigs() const;
  unsigned long long sizeOfUncompressedArcLengthParams() const;
  unsigned long long sizeOfUncompressedReferenceUvs() const;

  // The newest versions that this library reads.
  static int maxSupportedComprBodyVersion();
  static int maxSupportedComprBodyInfoVersion();
  static int maxSupportedComprBodyUvsVersion();
  static int maxSupportedComprSamplesVersion();
  static int maxSupportedComprTessConfigsVersion();
  static int maxSupportedComprArcLengthParamsVersion();
  static int maxSupportedComprReferenceUvsVersion();
  // Of any block, which is taken to be whole; 0 for none.
  static int versionOfSingleChunk(unsigned char const* block);
  static int versionOfMultiChunk(unsigned char const* block);
  /// Whether a block, other than that of the info, is damaged or too new.
  bool hasInvalidDataChunks() const;

  /// For blocks of derived classes.
  void deleteChunk(unsigned char*& block) const;

 protected:
  // For blocks that a derived class keeps as bare arrays, which are taken to be whole. An empty
  // payload leaves none.
  void compressSingleChunk(unsigned char*& block, Array<unsigned char> const& payload) const;
  void compressMultiChunk(unsigned char*& block, Array<unsigned char> const& payload) const;
  bool decompressSingleChunk(unsigned char*& block, Array<unsigned char>& payload) const;
  bool decompressMultiChunk(unsigned char*& block, Array<unsigned char>& payload) const;
  // Of the first one that isn't null.
  unsigned long long sizeOfCompressedChunk(unsigned char* single, unsigned char* multi) const;
  unsigned long long sizeOfUncompressedChunk(unsigned char* single, unsigned char* multi) const;

 private:
  /// In the order in which their versions are checked.
  enum Kind { BODY, SAMPLES, TESS_CONFIGS, BODY_UVS, ARC_LENGTH_PARAMS, REFERENCE_UVS, BODY_INFO };
  static constexpr int NUM_KINDS = 7;

  struct Block {
    Array<unsigned char> bytes;
    bool isMultiChunk = true;
  };

  /// Replaces the block of the kind.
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
