#pragma once

/// Makes a class or function visible outside the shared library. Without this mark it is hidden.
#define SHAPEKERNEL_EXPORT __attribute__((visibility("default")))
