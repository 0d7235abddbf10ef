#pragma once

/// Marks what the shared library exports; everything else stays hidden in it.
#define SHAPEKERNEL_EXPORT __attribute__((visibility("default")))
