#pragma once

#include <string>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry::sysinfo {

/// Returns the instruction sets that the processor offers and the operating system has enabled, as
/// one bit each. The table in cpu_features.cpp lists the bits. Returns 0 on processors other than
/// x86.
SHAPEKERNEL_EXPORT int getCPUFeatures();
/// Returns the available instruction sets as one bit each, like getCPUFeatures() without arguments.
/// Also writes their names into the string, separated by blanks.
SHAPEKERNEL_EXPORT int getCPUFeatures(std::string& names);

}  // namespace pxg::geometry::sysinfo
