// Everything public, for a first try. Programs that grow include the headers that they use.

#pragma once

#include <shapekernel/arrays/array_container.h>
#include <shapekernel/arrays/item_container_info.h>
#include <shapekernel/curves/nurbs_curve.h>
#include <shapekernel/foundation/aligned_memory.h>
#include <shapekernel/foundation/array.h>
#include <shapekernel/foundation/base64.h>
#include <shapekernel/foundation/bit_field.h>
#include <shapekernel/foundation/bit_set.h>
#include <shapekernel/foundation/bounding_box.h>
#include <shapekernel/foundation/checksum.h>
#include <shapekernel/foundation/cpu_features.h>
#include <shapekernel/foundation/half.h>
#include <shapekernel/foundation/matrix.h>
#include <shapekernel/foundation/progress_reporter.h>
#include <shapekernel/foundation/ref_counted.h>
#include <shapekernel/foundation/thread_pool.h>
#include <shapekernel/foundation/timer.h>
#include <shapekernel/foundation/uuid.h>
#include <shapekernel/foundation/vector.h>
#include <shapekernel/foundation/zyl_string.h>
#include <shapekernel/serialization/block_compressor.h>
#include <shapekernel/serialization/container.h>
#include <shapekernel/spatial/indexed_poly_line.h>
#include <shapekernel/spatial/kd_searcher.h>
#include <shapekernel/spatial/kd_tree.h>
#include <shapekernel/spatial/point_access.h>
#include <shapekernel/spatial/point_distances.h>
#include <shapekernel/spatial/polygon_triangulators.h>
#include <shapekernel/spatial/primitive_bvh.h>
#include <shapekernel/spatial/rasterization.h>
#include <shapekernel/surfaces/nurbs_surface.h>
