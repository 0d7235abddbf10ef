#include "shapekernel/foundation/cpu_features.h"

#if defined(__x86_64__) || defined(__i386__)
#include <cpuid.h>
#endif

namespace pxg::geometry::sysinfo {

namespace {

/// The registers in which the CPUID instruction reports features. LEAF7_EBX is register EBX after a
/// query for leaf 7; EXTENDED stands for leaf 0x80000001.
enum Register { LEAF1_ECX, LEAF1_EDX, LEAF7_EBX, LEAF7_ECX, EXTENDED_ECX, NUM_REGISTERS };

/// Groups of processor registers that the operating system must save when it switches between
/// threads. An instruction set can only be used when the registers that it needs are saved.
enum State { NONE = 0, SSE_STATE = 1, AVX_STATE = 2, AVX512_STATE = 4 };

/// All instruction sets that are reported, in the order in which their names are listed. An
/// instruction set without a name appears only in the bit mask.
constexpr struct {
  int maskBit;
  Register source;
  int sourceBit;
  State needed;
  char const* name;
} FEATURES[] = {
    {0, LEAF1_EDX, 25, SSE_STATE, "SSE"},
    {1, LEAF1_EDX, 26, SSE_STATE, "SSE2"},
    {2, LEAF1_ECX, 0, SSE_STATE, "SSE3"},
    {3, LEAF1_ECX, 9, SSE_STATE, nullptr},  // SSSE3
    {4, LEAF1_ECX, 19, SSE_STATE, "SSE4.1"},
    {5, LEAF1_ECX, 20, SSE_STATE, "SSE4.2"},
    {6, LEAF1_ECX, 23, NONE, "POPCNT"},
    {7, LEAF1_ECX, 28, AVX_STATE, "AVX"},
    {8, LEAF1_ECX, 29, SSE_STATE, "F16C"},
    {9, LEAF1_ECX, 30, NONE, nullptr},  // RDRAND
    {10, LEAF7_EBX, 5, AVX_STATE, "AVX2"},
    {11, LEAF1_ECX, 12, AVX_STATE, nullptr},  // FMA
    {12, EXTENDED_ECX, 5, NONE, "LZCNT"},
    {13, LEAF7_EBX, 3, NONE, "BMI1"},
    {14, LEAF7_EBX, 8, NONE, "BMI2"},
    {16, LEAF7_EBX, 16, AVX512_STATE, "AVX512F"},
    {17, LEAF7_EBX, 17, AVX512_STATE, "AVX512DQ"},
    {18, LEAF7_EBX, 26, AVX512_STATE, "AVX512PF"},
    {19, LEAF7_EBX, 27, AVX512_STATE, "AVX512ER"},
    {20, LEAF7_EBX, 28, AVX512_STATE, "AVX512CD"},
    {21, LEAF7_EBX, 30, AVX512_STATE, "AVX512BW"},
    {23, LEAF7_EBX, 21, AVX512_STATE, "AVX512IFMA"},
    {22, LEAF7_EBX, 31, AVX512_STATE, "AVX512VL"},
    {24, LEAF7_ECX, 1, AVX512_STATE, "AVX512VBMI"},
};

struct Processor {
  unsigned int registers[NUM_REGISTERS] = {};
  int enabledStates = NONE;
};

Processor queryProcessor() {
  Processor processor;
#if defined(__x86_64__) || defined(__i386__)
  unsigned int(&r)[NUM_REGISTERS] = processor.registers;
  unsigned int unused;
  // Reads the registers that report features. When the processor doesn't know a leaf, its registers
  // stay 0, so its features count as missing.
  __get_cpuid(1, &unused, &unused, &r[LEAF1_ECX], &r[LEAF1_EDX]);
  __get_cpuid_count(7, 0, &unused, &r[LEAF7_EBX], &r[LEAF7_ECX], &unused);
  __get_cpuid(0x80000001, &unused, &unused, &r[EXTENDED_ECX], &unused);

  processor.enabledStates = SSE_STATE;
  if (r[LEAF1_ECX] >> 27 & 1) {
    unsigned int enabled;
    asm volatile("xgetbv" : "=a"(enabled), "=d"(unused) : "c"(0));
    bool const sse = enabled & 2, avx = sse && enabled & 4,
               avx512 = avx && (enabled & 0xE0) == 0xE0;
    processor.enabledStates = sse * SSE_STATE | avx * AVX_STATE | avx512 * AVX512_STATE;
  }
#endif
  return processor;
}

}  // namespace

int getCPUFeatures() {
  static int const mask = [] {
    Processor const processor = queryProcessor();
    int bits = 0;
    for (auto const& feature : FEATURES) {
      bool const offered = processor.registers[feature.source] >> feature.sourceBit & 1;
      bool const enabled = (processor.enabledStates & feature.needed) == feature.needed;
      bits |= (offered && enabled) << feature.maskBit;
    }
    return bits;
  }();
  return mask;
}

int getCPUFeatures(std::string& names) {
  int const mask = getCPUFeatures();
  names.clear();
  for (auto const& feature : FEATURES) {
    if (!feature.name || !(mask >> feature.maskBit & 1)) continue;
    if (!names.empty()) names += ' ';
    names += feature.name;
  }
  return mask;
}

}  // namespace pxg::geometry::sysinfo
