/*
 * Turns a chunk of words into compressed differences and back, and moves either form to and from a
 * stream. Packing goes from the field's chunk through buffers of the current thread into a new
 * chunk of the exact size. Unpacking goes straight into a new chunk and sums up the differences
 * there. A stored field begins with a state byte, which tells the reader whether a size and data
 * follow.
 */
#include "shapekernel/voxel/packed_words.h"

#include <algorithm>
#include <vector>

#include "shapekernel/foundation/thread_pool.h"
#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/block_compressor.h"

namespace pxg::geometry {

namespace {

/// Buffers that each thread keeps for the next packing.
enum WorkArea : unsigned long long { SCRATCH, COMPRESSOR_STATE, PACKED, DIFFERENCES };

unsigned char* workArea(WorkArea area, unsigned long long size) {
  ThreadPoolBase::initializeThreadLocalStorage(area, size);
  return ThreadPoolBase::threadLocalStorage(area).data();
}

// `to` and `words` must be different buffers, because each step reads the original of the previous
// word. Differences wrap around: the 16-bit words 5, 7, 4 become 5, 2, 65533.
template <typename Word>
void takeDifferences(unsigned char* to, unsigned char const* words, std::size_t size) {
  storeUnaligned(to, loadUnaligned<Word>(words));
  for (std::size_t i = sizeof(Word); i < size; i += sizeof(Word)) {
    auto const before = loadUnaligned<Word>(words + i - sizeof(Word));
    storeUnaligned(to + i, static_cast<Word>(loadUnaligned<Word>(words + i) - before));
  }
}

// Works in place, since the running sum holds all that is needed of the earlier words. With 16
// bits, 5, 2, 65533 gives 5, 7 and then 65540 - 65536 = 4.
template <typename Word>
void addUpDifferences(unsigned char* words, std::size_t size) {
  Word sum = 0;
  for (std::size_t i = 0; i < size; i += sizeof(Word)) {
    sum = static_cast<Word>(sum + loadUnaligned<Word>(words + i));
    storeUnaligned(words + i, sum);
  }
}

}  // namespace

template <typename Word>
typename PackedWordsField<Word>::Bytes PackedWordsField<Word>::packedData() const {
  unsigned long long size = 0, rawSize = 0;
  if (isCompressed()) compression::compressionRate(fieldData(), size, rawSize);
  return {fieldData(), size};
}

/// Packs the memory chunk of the field with compression::compress. The result is in a buffer of the
/// current thread, which the next call overwrites. Returns an empty span when the method is
/// unknown.
template <typename Word>
typename PackedWordsField<Word>::Bytes PackedWordsField<Word>::pack(int method) const {
  // The work areas must be distinct, because a single call of compress uses the differences, the
  // scratch buffer, the state and the output.
  unsigned char* const differences = workArea(DIFFERENCES, SIZE_OF_WORDS);
  takeDifferences<Word>(differences, fieldData(), SIZE_OF_WORDS);

  auto const resize = [](void* buffer, unsigned long long size) -> void* {
    auto& bytes = *static_cast<std::vector<unsigned char>*>(buffer);
    bytes.resize(size);
    return bytes.data();
  };
  auto& packed = ThreadPoolBase::threadLocalStorage(PACKED);
  unsigned long long const stateSize = compression::sizeofLZ4StateMemory(method);
  void const* const block = compression::compress(
      method, &packed, resize, differences, SIZE_OF_WORDS,
      &ThreadPoolBase::threadLocalStorage(SCRATCH),
      stateSize ? workArea(COMPRESSOR_STATE, stateSize) : nullptr, compression::IN_ONE_CHUNK);
  return block ? Bytes(packed) : Bytes();
}

template <typename Word>
void PackedWordsField<Word>::compressWords(int method, unsigned long long sizeLimit) const {
  // Without a chunk, the next check returns, so invalid data is never packed.
  if (isInvalidated()) replaceChunk(nullptr, PLAIN);
  if (!hasPlainData()) return;
  Bytes const packed = pack(method);
  // The size must be strictly below the limit: with a limit of 131,072, a result of 131,071 bytes
  // is kept and one of 131,072 is not.
  if (packed.empty() || packed.size() >= sizeLimit) return;
  unsigned char* const chunk = newChunk(packed.size());
  std::copy(packed.begin(), packed.end(), chunk);
  replaceChunk(chunk, COMPRESSED);
}

template <typename Word>
unsigned char* PackedWordsField<Word>::uncompressedWords() const {
  unsigned char* const words = newChunk(SIZE_OF_WORDS);
  // Hands out the chunk whatever size is requested, so the raw size must be SIZE_OF_WORDS. pack
  // compresses just that many bytes, and readWords checks it for stored data.
  auto const itself = [](void* chunk, unsigned long long) { return chunk; };
  if (!compression::uncompress(words, itself, fieldData())) {
    m_alignedMalloc.returnChunk(SIZE_OF_WORDS, words);
    return nullptr;
  }
  addUpDifferences<Word>(words, SIZE_OF_WORDS);
  return words;
}

template <typename Word>
bool PackedWordsField<Word>::writeWords(unsigned int& crc, std::ostream& out,
                                        unsigned int bytesOfSize, Bytes packed) const {
  if (!packed.empty()) {
    unsigned long long const size = packed.size();
    writeWithCrc(crc, out, static_cast<unsigned char>(COMPRESSED));
    // Takes the first bytes of the number in memory, so the size must fit in them. On a
    // little-endian machine, 70,000 in 4 bytes is written as 70 11 01 00 in hexadecimal.
    writeWithCrc(crc, out, Bytes(reinterpret_cast<unsigned char const*>(&size), bytesOfSize));
    writeWithCrc(crc, out, packed);
  } else if (!hasChunk() || isInvalidated()) {
    writeWithCrc(crc, out, static_cast<unsigned char>(INVALIDATED));
  } else {
    writeWithCrc(crc, out, PLAIN);
    writeWithCrc(crc, out, Bytes(fieldData(), SIZE_OF_WORDS));
  }
  return out.good();
}

template <typename Word>
bool PackedWordsField<Word>::writeWordsPacked(unsigned int& crc, std::ostream& out,
                                              unsigned int bytesOfSize) const {
  bool const canBePacked = hasPlainData() && !isInvalidated();
  // LZMA is used whatever method the field has for its memory. When packing fails, the empty span
  // makes writeWords store the plain words.
  return writeWords(crc, out, bytesOfSize, canBePacked ? pack(compression::LZMA) : packedData());
}

template <typename Word>
bool PackedWordsField<Word>::readWords(unsigned int& crc, std::istream& in,
                                       unsigned int bytesOfSize) {
  replaceChunk(nullptr, PLAIN);
  auto const state = readValue<unsigned char>(crc, in, INVALIDATED);
  if (state == INVALIDATED) return in.good();
  unsigned long long size = SIZE_OF_WORDS;
  if (state == COMPRESSED) {
    // Only `bytesOfSize` bytes are read into the number, so the others must already be 0.
    size = 0;
    readWithCrc(crc, in, std::span(reinterpret_cast<unsigned char*>(&size), bytesOfSize));
  }
  // Checked before allocating, so that a damaged size can't request more memory than the stream
  // has bytes.
  if (size == 0 || size > bytesLeft(in)) return false;
  replaceChunk(newChunk(size), PLAIN);
  if (state == COMPRESSED) setCompressedState();
  readWithCrc(crc, in, std::span(fieldData(), size));
  bool isSound = in.good();
  if (state == COMPRESSED && isSound) {
    // The raw size must match exactly, because uncompressedWords allocates SIZE_OF_WORDS bytes
    // without looking at the packed data.
    auto const sizes = compression::blockSizes({fieldData(), size});
    isSound = sizes && sizes->stored == size && sizes->raw == SIZE_OF_WORDS;
  }
  if (!isSound) replaceChunk(nullptr, PLAIN);
  return isSound;
}

// The member functions are defined here and not in the header, so a further word type needs its
// own line here, or linking fails.
template class PackedWordsField<std::uint16_t>;
template class PackedWordsField<std::uint32_t>;
template class PackedWordsField<std::uint64_t>;

}  // namespace pxg::geometry
