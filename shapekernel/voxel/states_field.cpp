/*
 * Counts, packs, unpacks, stores and loads the voxel states of a block. Bulk changes go through
 * setStates, which recounts the voxels and drops the chunk when all share one state. packedStates
 * compresses into a buffer of the thread, from which keepPacked builds a chunk and writePacked a
 * stream record; uncompressData restores the plain chunk. A packed field has to pass through
 * uncompressData before states of its voxels are read or changed one by one.
 */
#include "shapekernel/voxel/states_field.h"

#include <lz4.h>

#include <algorithm>
#include <cstring>

#include "shapekernel/foundation/thread_pool.h"
#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

namespace {

constexpr std::uint64_t EVEN_BITS = 0x5555555555555555;

/// Returns how many bits with an even index are set in select(word), summed over all words.
template <std::size_t N, typename Select>
unsigned short countEvenBits(std::array<std::uint64_t, N> const& words, Select select) {
  // N must be a multiple of this length, because the inner loop doesn't check N; the fields have
  // 512 or 1024 words. A run adds at most 32 * 4 = 128 to a byte, which can hold 255.
  constexpr std::size_t RUN = 32;
  std::uint64_t total = 0;
  for (std::size_t first = 0; first < N; first += RUN) {
    // Eight sums, one in each byte. Each word adds at most 4 to a sum, so no byte overflows within
    // a run.
    std::uint64_t byBytes = 0;
    for (std::size_t i = first; i < first + RUN; ++i) {
      std::uint64_t const bits = select(words[i]) & EVEN_BITS;
      // Only even bits are left, so each pair of bits already holds its own count, 0 or 1. A byte
      // of 0x55 becomes 0x22 here and 4 in the next step.
      std::uint64_t const byNibbles =
          (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
      byBytes += (byNibbles + (byNibbles >> 4)) & 0x0F0F0F0F0F0F0F0F;
    }
    // A run can contain 32 * 32 = 1024 set bits, too many for one byte, so the sums are widened to
    // 16 bits first. The multiplication then gathers all four in the top 16 bits.
    std::uint64_t const byPairs =
        (byBytes & 0x00FF00FF00FF00FF) + (byBytes >> 8 & 0x00FF00FF00FF00FF);
    total += byPairs * 0x0001000100010001 >> 48;
  }
  return static_cast<unsigned short>(total);
}

std::array<unsigned short, 2> countStates(StatesField<1>::Words const& words) {
  auto const even = countEvenBits(words, [](std::uint64_t w) { return w; });
  auto const odd = countEvenBits(words, [](std::uint64_t w) { return w >> 1; });
  auto const ones = static_cast<unsigned short>(even + odd);
  return {static_cast<unsigned short>(InBlockPositions::numVoxels() - ones), ones};
}

// Shifting by one puts the high bit of each voxel in the place of its low bit, so that both can be
// tested at even indices. State 2, binary 10, is clear in w and set in w >> 1. State 0 gets the
// voxels that remain.
std::array<unsigned short, 4> countStates(StatesField<2>::Words const& words) {
  auto const ones = countEvenBits(words, [](std::uint64_t w) { return w & ~(w >> 1); });
  auto const twos = countEvenBits(words, [](std::uint64_t w) { return w >> 1 & ~w; });
  auto const threes = countEvenBits(words, [](std::uint64_t w) { return w & w >> 1; });
  auto const rest = InBlockPositions::numVoxels() - ones - twos - threes;
  return {static_cast<unsigned short>(rest), ones, twos, threes};
}

/// Returns the word in which all voxels have the given state.
template <unsigned int BITS>
constexpr std::uint64_t filledWord(unsigned char state) {
  // For two bits, state 2 gives 0xAA in each byte, which is the pair 10 four times.
  return state * (BITS == 1 ? ~std::uint64_t(0) : EVEN_BITS);
}

}  // namespace

template <unsigned int BITS>
void StatesField<BITS>::allocateVoxelStateData(unsigned char state) const {
  replaceChunk(newChunk(m_sizeOfCombinedData), PLAIN);
  std::fill_n(counts(), m_numVoxelStates, static_cast<unsigned short>(0));
  counts()[state] = InBlockPositions::numVoxels();
  std::memset(stateData(), static_cast<int>(filledWord<BITS>(state) & 0xFF), m_sizeOfStatesData);
}

template <unsigned int BITS>
bool StatesField<BITS>::replaceState(short address, unsigned char from, unsigned char to) {
  if (state(address) != from) return false;
  if (hasChunk()) {
    changeState(address, from, to);
    return true;
  }
  makeHomogeneous(to);
  return from != to;
}

template <unsigned int BITS>
void StatesField<BITS>::getStates(Words& words) const {
  // Copies the full unpacked size, so a field with a chunk must not be packed here.
  if (hasChunk()) {
    std::memcpy(words.data(), stateData(), m_sizeOfStatesData);
  } else {
    words.fill(filledWord<BITS>(homogeneousState()));
  }
}

template <unsigned int BITS>
void StatesField<BITS>::setStates(Words const& words) {
  auto const newCounts = countStates(words);
  // At most one count can equal the number of voxels, and its index is the shared state: counts of
  // 0, 0, 32768, 0 make the field homogeneous with state 2.
  auto const all = std::find(newCounts.begin(), newCounts.end(), InBlockPositions::numVoxels());
  if (all != newCounts.end()) {
    makeHomogeneous(static_cast<unsigned char>(all - newCounts.begin()));
    return;
  }
  // A packed chunk has the wrong layout for plain states, while an unpacked one can be overwritten
  // in place.
  if (!hasChunk() || isCompressed()) replaceChunk(newChunk(m_sizeOfCombinedData), PLAIN);
  std::copy(newCounts.begin(), newCounts.end(), counts());
  std::memcpy(stateData(), words.data(), m_sizeOfStatesData);
  setFieldState(PLAIN);
}

template <unsigned int BITS>
unsigned long long StatesField<BITS>::sizeInMemory() const {
  if (!hasChunk()) return 8;
  return 8 + (isCompressed() ? packedSize() : m_sizeOfCombinedData);
}

/// Packs the states into a buffer of the current thread. Returns an empty span when the packed
/// states would be larger than the unpacked ones.
template <unsigned int BITS>
std::span<unsigned char const> StatesField<BITS>::packedStates() const {
  auto const stateSize = static_cast<std::size_t>(LZ4_sizeofState());
  ThreadPoolBase::initializeThreadLocalStorage(0, stateSize + m_sizeOfStatesData);
  unsigned char* const workArea = ThreadPoolBase::threadLocalStorage(0).data();
  unsigned char* const packed = workArea + stateSize;
  // The working state of LZ4 comes first in the buffer, the output behind it. LZ4 returns 0 when
  // the output exceeds the given limit, which yields the empty span. Callers must use the span
  // before this thread packs another field into the same buffer.
  int const size = LZ4_compress_fast_extState(workArea, reinterpret_cast<char const*>(stateData()),
                                              reinterpret_cast<char*>(packed), m_sizeOfStatesData,
                                              m_sizeOfStatesData, 1);
  return {packed, static_cast<std::size_t>(size)};
}

template <unsigned int BITS>
void StatesField<BITS>::compressData(int, bool force) const {
  if (!hasChunk() || isCompressed()) return;
  auto const packed = packedStates();
  // With two bits for each voxel, the limit is 4096 bytes, so 8 bytes of counts and 2 of size
  // leave at most 4085 for the packed states. `force` lifts this limit only.
  bool const isSmall = m_sizeOfCounters + 2 + packed.size() < m_compressedSizeLimit;
  if (!packed.empty() && (isSmall || force)) keepPacked(packed);
}

/// Replaces the memory chunk by a packed one. The packed chunk contains the number of voxels in
/// each state, the size of the packed states, and the packed states themselves.
template <unsigned int BITS>
void StatesField<BITS>::keepPacked(std::span<unsigned char const> packed) const {
  // The counts must be copied before replaceChunk gives up the old chunk. Afterwards, counts()
  // points into the new one, so the size lands right behind the last count. `packed` must not
  // point into the old chunk.
  unsigned char* const chunk = newChunk(m_sizeOfCounters + 2 + packed.size());
  std::memcpy(chunk, counts(), m_sizeOfCounters);
  replaceChunk(chunk, COMPRESSED);
  counts()[m_numVoxelStates] = static_cast<unsigned short>(packed.size());
  std::copy(packed.begin(), packed.end(), chunk + m_sizeOfCounters + 2);
}

template <unsigned int BITS>
void StatesField<BITS>::uncompressData() const {
  if (!isCompressed()) return;
  unsigned char* const chunk = newChunk(m_sizeOfCombinedData);
  std::memcpy(chunk, counts(), m_sizeOfCounters);
  // In a packed chunk, stateData() points to the two-byte size, and the packed states follow it.
  LZ4_decompress_safe(reinterpret_cast<char const*>(stateData() + 2),
                      reinterpret_cast<char*>(chunk + m_sizeOfCounters),
                      static_cast<int>(packedSize()), m_sizeOfStatesData);
  replaceChunk(chunk, PLAIN);
}

template <unsigned int BITS>
bool StatesField<BITS>::serialize(unsigned int& crc, std::ostream& out) const {
  if (isCompressed()) {
    writePacked(crc, out, {stateData() + 2, packedSize()});
    return out.good();
  }
  writeWithCrc(crc, out, static_cast<unsigned short>(currentVersion()));
  writeWithCrc(crc, out, hasChunk() ? fieldState() : homogeneousState());
  if (hasChunk()) {
    writeWithCrc(crc, out, std::span<unsigned char const>(fieldData(), m_sizeOfCombinedData));
  }
  return out.good();
}

template <unsigned int BITS>
bool StatesField<BITS>::serializePacked(unsigned int& crc, std::ostream& out) const {
  if (!hasChunk() || isCompressed()) return serialize(crc, out);
  auto const packed = packedStates();
  if (packed.empty()) return serialize(crc, out);
  writePacked(crc, out, packed);
  return out.good();
}

template <unsigned int BITS>
void StatesField<BITS>::writePacked(unsigned int& crc, std::ostream& out,
                                    std::span<unsigned char const> packed) const {
  writeWithCrc(crc, out, static_cast<unsigned short>(currentVersion()));
  writeWithCrc(crc, out, static_cast<unsigned char>(COMPRESSED));
  // The size precedes the counts here, unlike in the chunk, and deserialize relies on this order.
  writeWithCrc(crc, out, static_cast<unsigned short>(packed.size()));
  writeWithCrc(crc, out, std::span<unsigned short const>(counts(), m_numVoxelStates));
  writeWithCrc(crc, out, packed);
}

/// Reads a stored field. Counts the voxels in each state again instead of using the stored numbers.
/// If a wrong number said that all voxels have the same state, the field would later free the
/// states of its voxels.
template <unsigned int BITS>
bool StatesField<BITS>::deserialize(unsigned int& crc, std::istream& in) {
  if (readValue<unsigned short>(crc, in, 1) > currentVersion()) return false;
  auto const tag = readValue<unsigned char>(crc, in, 5);
  // If reading the chunk fails later, the field is left homogeneous with state 0.
  makeHomogeneous(0);
  if (tag < m_numVoxelStates) {
    makeHomogeneous(tag);
    return in.good();
  }

  std::array<unsigned short, m_numVoxelStates> storedCounts{};
  Words words;
  std::array<unsigned char, m_sizeOfStatesData> packed;
  std::size_t packedSize = 0;
  if (tag == COMPRESSED) {
    packedSize = readValue<unsigned short>(crc, in);
    readWithCrc(crc, in, storedCounts);
    if (!in.good() || packedSize > packed.size()) return false;
    readWithCrc(crc, in, std::span(packed.data(), packedSize));
    if (!in.good() ||
        LZ4_decompress_safe(reinterpret_cast<char const*>(packed.data()),
                            reinterpret_cast<char*>(words.data()), static_cast<int>(packedSize),
                            m_sizeOfStatesData) != m_sizeOfStatesData) {
      return false;
    }
  } else if (tag == PLAIN || tag == INVALIDATED) {
    readWithCrc(crc, in, storedCounts);
    readWithCrc(crc, in, words);
    if (!in.good()) return false;
  } else {
    return false;
  }
  setStates(words);
  // setStates leaves either no chunk, when all voxels share a state, or a plain one. The packed
  // form is therefore put back from the bytes just read, without compressing again, and the
  // invalid mark is set again.
  if (hasChunk() && tag == COMPRESSED) keepPacked({packed.data(), packedSize});
  if (hasChunk() && tag == INVALIDATED) invalidateData();
  return true;
}

template class StatesField<1>;
template class StatesField<2>;

bool VoxelBlock2StatesFieldNC::deserialize(unsigned int& crc, std::istream& in) {
  if (!VoxelBlock2StatesField::deserialize(crc, in)) return false;
  if (!isCompressed()) return true;
  // uncompressData does nothing in this class, so a packed chunk would stay unreadable.
  makeHomogeneous(0);
  return false;
}

bool VoxelBlock2StatesFieldNC::serializePacked(unsigned int& crc, std::ostream& out) const {
  return serialize(crc, out);
}

void VoxelBlock4StatesField::setState(unsigned char state, unsigned char keep) {
  if (isHomogeneous()) {
    if (!(keep >> this->state(0) & 1)) makeHomogeneous(state);
    return;
  }
  Words words;
  getStates(words);
  std::uint64_t const filled = filledWord<2>(state);
  for (std::uint64_t& word : words) {
    std::uint64_t kept = 0;
    for (unsigned char other = 0; other < m_numVoxelStates; ++other) {
      // Both bits of a pair are set here where the voxel has the state `other`. The next line
      // reduces such a pair to 01 and multiplies by 3 to get the mask 11. With `other` 2, a voxel
      // 10 gives 11 and is kept, while a voxel 11 gives 10 and drops out.
      std::uint64_t const equalBits = ~(word ^ filledWord<2>(other));
      if (keep >> other & 1) kept |= (equalBits & equalBits >> 1 & EVEN_BITS) * 3;
    }
    word = (word & kept) | (filled & ~kept);
  }
  setStates(words);
}

}  // namespace pxg::geometry
