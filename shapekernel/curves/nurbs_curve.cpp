// Compiles the curve templates. The operations of NURBSCurve are defined in the headers of detail/,
// which only this file includes.

#include "shapekernel/curves/nurbs_curve.h"

#include "shapekernel/curves/detail/arc_length.h"
#include "shapekernel/curves/detail/cutting.h"
#include "shapekernel/curves/detail/definition.h"
#include "shapekernel/curves/detail/editing.h"
#include "shapekernel/curves/detail/evaluation.h"
#include "shapekernel/curves/detail/factories.h"
#include "shapekernel/curves/detail/features.h"
#include "shapekernel/curves/detail/fitting.h"
#include "shapekernel/curves/detail/projection.h"

namespace pxg::geometry {

template <typename V>
BinomialFactors<double> NURBSCurve<V>::m_staticBinomialFactors;

template class NURBSCurve<Vec3<double>>;
template class NURBSCurve<Vec4<double>>;

}  // namespace pxg::geometry
