// Stores the surfaces of a body in its payload. A surface that several faces share is stored only
// once. Links between surfaces are stored, too.

#pragma once

#include <array>
#include <unordered_map>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/exchange/nurbs_records.h"

namespace pxg::geometry {

/// The index of each surface in the payload.
using SurfaceNumbers = std::unordered_map<Face::Surface const*, unsigned int>;

/// Writes the surfaces. `surfaces` must be in the order of the indices in `numbers`.
void writeSurfaces(PayloadWriter& out, std::span<Face::Surface const* const> surfaces,
                   SurfaceNumbers const& numbers, RecordWidths const& widths, int indexWidth);

/// Write and read the 16 values of a matrix. They are restored exactly.
void writeMatrix(PayloadWriter& out, math::Mat4<double> const& matrix);
math::Mat4<double> readMatrix(PayloadReader& in);
/// Returns whether a transform must be stored. Null and transforms that hardly differ from the
/// identity are not stored.
template <typename Transform>
bool isWorthStoring(Transform const& transform) {
  return transform &&
         !transform->matrix().isIdentity(ParametricBase::m_doubleEpsilon, math::EQUAL_ELEMENTS);
}

/// Reads the surfaces of a payload into flat arrays.
class SurfaceRecords {
 public:
  void read(PayloadReader& in, std::size_t count, RecordWidths const& widths, int indexWidth);
  void set(std::size_t i, Face::Surface& surface) const;
  /// Links the surfaces with their neighbours. `surfaces` has one entry for each stored surface,
  /// which is null if no face uses the surface.
  void link(std::span<SmartPtr<Face::Surface> const> surfaces) const;

 private:
  /// The data of one parameter direction.
  struct Axis {
    unsigned int degree;
    std::uint32_t numPoints, numKnots;
    double period;
    std::size_t firstKnot;
  };
  struct Record {
    unsigned int flags;
    std::array<Axis, 2> axes;
    std::size_t firstPoint;
    std::array<std::uint32_t, side::COUNT> neighbors;
    unsigned char orientations;
    math::Mat4<double> transform;
  };

  void readNeighbors(PayloadReader& in, int indexWidth);
  void readPoints(PayloadReader& in, Record& record);
  void dropSparePoints(PayloadReader& in, Record& record);
  std::span<int const> multiplicities(Axis const& axis) const {
    return {m_multiplicities.data() + axis.firstKnot, axis.numKnots};
  }

  Array<Record> m_records;
  Array<int> m_multiplicities;
  Array<double> m_knots;
  Array<Vec4<double>> m_points;
};

}  // namespace pxg::geometry
