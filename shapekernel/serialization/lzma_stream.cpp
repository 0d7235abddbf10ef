#include "shapekernel/serialization/lzma_stream.h"

#include <LzmaDec.h>
#include <LzmaEnc.h>

#include <cstdint>
#include <cstdlib>

namespace pxg::geometry {

namespace {

static_assert(LZMA_PROPERTIES_SIZE == LZMA_PROPS_SIZE);

/// An allocator for the LZMA library. It keeps its memory, so that the next encoder or decoder of
/// the same thread needn't allocate any.
///
/// The LZMA library passes its ISzAlloc pointer to both callbacks. The arena derives from ISzAlloc,
/// so the callbacks can cast this pointer to the arena.
class LzmaThreadArena : public ISzAlloc {
 public:
  LzmaThreadArena()
      : ISzAlloc{[](void* arena, std::size_t size) { return of(arena).alloc(size); },
                 [](void* arena, void* memory) { of(arena).free(memory); }} {}
  LzmaThreadArena(LzmaThreadArena const&) = delete;
  ~LzmaThreadArena() { std::free(m_base); }

  /// Makes all memory of the arena available again and returns the arena. Memory that was allocated
  /// from the arena before must no longer be in use.
  LzmaThreadArena& rewind() {
    if (!m_base) m_base = static_cast<unsigned char*>(std::malloc(SIZE));
    m_used = 0;
    return *this;
  }

 private:
  /// The size of the arena in bytes: enough for one encoder with the settings of lzmaEncode.
  /// Whatever doesn't fit, such as a decoder for a stream with a larger dictionary, is allocated
  /// with malloc.
  static constexpr std::size_t SIZE = 1358460;

  static LzmaThreadArena& of(void* arena) {
    return *static_cast<LzmaThreadArena*>(static_cast<ISzAlloc*>(arena));
  }

  void* alloc(std::size_t size) {
    std::size_t const aligned = (size + 15) / 16 * 16;
    if (!m_base || aligned >= SIZE - m_used) return std::malloc(size);
    void* const memory = m_base + m_used;
    m_used += aligned;
    return memory;
  }

  void free(void* memory) {
    auto const offset =
        reinterpret_cast<std::uintptr_t>(memory) - reinterpret_cast<std::uintptr_t>(m_base);
    if (!m_base || offset >= SIZE) std::free(memory);
  }

  unsigned char* m_base = nullptr;
  std::size_t m_used = 0;
};

thread_local LzmaThreadArena threadArena;

}  // namespace

std::optional<std::size_t> lzmaEncode(std::span<unsigned char> packed,
                                      std::span<unsigned char, LZMA_PROPERTIES_SIZE> properties,
                                      std::span<unsigned char const> raw) {
  if (packed.empty()) return {};
  CLzmaEncProps settings;
  LzmaEncProps_Init(&settings);
  // Chooses speed over size: a small dictionary, the fast search for matches (algo), and a search
  // that stops at a match of 5 bytes (fb), the lowest value that LZMA allows. The predictions
  // depend on the position of a byte modulo 16 (lp and pb), which suits lists of numbers. Other
  // settings would change the stored bytes.
  settings.dictSize = 4096;
  settings.lp = 4;
  settings.pb = 4;
  settings.algo = 0;
  settings.fb = 5;
  ISzAlloc& memory = threadArena.rewind();
  std::size_t packedSize = packed.size();
  std::size_t propertiesSize = properties.size();
  int const status = LzmaEncode(packed.data(), &packedSize, raw.data(), raw.size(), &settings,
                                properties.data(), &propertiesSize, 0, nullptr, &memory, &memory);
  if (status != SZ_OK || propertiesSize != properties.size()) return {};
  return packedSize;
}

bool lzmaDecode(std::span<unsigned char> raw,
                std::span<unsigned char const, LZMA_PROPERTIES_SIZE> properties,
                std::span<unsigned char const> packed) {
  std::size_t rawSize = raw.size();
  std::size_t packedSize = packed.size();
  ELzmaStatus end;
  int const status = LzmaDecode(raw.data(), &rawSize, packed.data(), &packedSize, properties.data(),
                                LZMA_PROPERTIES_SIZE, LZMA_FINISH_END, &end, &threadArena.rewind());
  return status == SZ_OK && rawSize == raw.size();
}

}  // namespace pxg::geometry
