#include "shapekernel/serialization/chunk_payload.h"

#include <algorithm>
#include <cstdint>
#include <new>
#include <vector>

#include "shapekernel/serialization/block_jobs.h"
#include "shapekernel/serialization/packed_block.h"

namespace pxg::geometry::serialization {

namespace {

constexpr std::size_t COUNT_SIZE = sizeof(std::uint32_t);

struct MultiChunkEncodeFuncArgs {
  std::span<unsigned char const> raw;
  // The start of the block header. Behind the header is free memory for the packed data: as many
  // bytes as the raw data has.
  unsigned char* header;
};

struct MultiChunkDecodeFuncArgs {
  std::span<unsigned char> raw;
  unsigned char const* header;  // the block header, followed by the packed bytes
};

bool encodeChunkBlock(MultiChunkEncodeFuncArgs const& block) {
  return packBlock(block.header, {block.header + BLOCK_HEADER_SIZE, block.raw.size()}, block.raw);
}

bool decodeChunkBlock(MultiChunkDecodeFuncArgs const& block) {
  return unpackBlock(block.raw, block.header, block.header + BLOCK_HEADER_SIZE);
}

}  // namespace

bool compressChunkPayload(ByteArray& out, std::span<unsigned char const> payload) try {
  std::size_t const count = payload.size() / BLOCK_SIZE + 1;
  if (payload.size() % BLOCK_SIZE == 0 || count > UINT32_MAX) return false;

  // Reserves room for the header and the raw data of each block. `blocks` starts with the last
  // block of the payload, so that this block is packed first. It is usually the shortest block, and
  // therefore the one that most likely doesn't get smaller. In that case, the payload is stored
  // uncompressed, and the other blocks needn't be packed.
  out.resize(COUNT_SIZE + payload.size() + BLOCK_HEADER_SIZE * count);
  std::vector<MultiChunkEncodeFuncArgs> blocks;
  blocks.reserve(count);
  for (std::size_t i = count; i-- > 0;) {
    std::size_t const first = i * BLOCK_SIZE;
    blocks.push_back({payload.subspan(first, std::min(BLOCK_SIZE, payload.size() - first)),
                      out.data() + COUNT_SIZE + first + BLOCK_HEADER_SIZE * i});
  }
  if (!runBlockJobs(encodeChunkBlock, blocks)) return false;

  storeUnaligned(out.data(), static_cast<std::uint32_t>(count));
  unsigned char* end = out.data() + COUNT_SIZE;
  for (std::size_t i = count; i-- > 0;) {
    unsigned char const* const header = blocks[i].header;
    end = std::copy(header, header + BLOCK_HEADER_SIZE + blockPackedSize(header), end);
  }
  out.resize(static_cast<std::size_t>(end - out.data()));
  return true;
} catch (std::bad_alloc const&) {
  return false;
}

bool uncompressChunkPayload(ByteArray& out, std::span<unsigned char const> blockForm) try {
  out = {};
  if (blockForm.size() < COUNT_SIZE) return false;
  std::size_t const count = loadUnaligned<std::uint32_t>(blockForm.data());
  auto rest = blockForm.subspan(COUNT_SIZE);
  if (count > rest.size() / BLOCK_HEADER_SIZE) return false;

  std::vector<unsigned char const*> headers;
  headers.reserve(count);
  std::size_t total = 0;
  while (headers.size() < count) {
    if (rest.size() < BLOCK_HEADER_SIZE) return false;
    unsigned char const* const header = rest.data();
    std::size_t const raw = blockRawSize(header), packed = blockPackedSize(header);
    if (packed > rest.size() - BLOCK_HEADER_SIZE) return false;
    if (raw > BLOCK_SIZE || raw > packed * LZMA_MAX_RATIO) return false;
    headers.push_back(header);
    total += raw;
    rest = rest.subspan(BLOCK_HEADER_SIZE + packed);
  }

  out.resize(total);
  std::span<unsigned char> to = out;
  std::vector<MultiChunkDecodeFuncArgs> blocks;
  blocks.reserve(count);
  for (unsigned char const* header : headers) {
    blocks.push_back({to.first(blockRawSize(header)), header});
    to = to.subspan(blockRawSize(header));
  }
  if (runBlockJobs(decodeChunkBlock, blocks)) return true;
  out = {};
  return false;
} catch (std::bad_alloc const&) {
  return false;
}

}  // namespace pxg::geometry::serialization
