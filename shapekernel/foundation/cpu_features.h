#pragma once

#include <string>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry::sysinfo {

/// The instruction sets that the processor offers and the operating system has enabled, a bit each;
/// the table in cpu_features.cpp lists them. 0 on other processors than x86.
SHAPEKERNEL_EXPORT int getCPUFeatures();
/// Also puts their names into the string, separated by blanks.
SHAPEKERNEL_EXPORT int getCPUFeatures(std::string& names);

}  // namespace pxg::geometry::sysinfo
