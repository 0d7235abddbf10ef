// Defines the functions of InstantMesh that compare directions and lattices, such as
// compat_orientation_extrinsic_4. Each function calls a template of field_symmetry.h with a fixed
// number of rotations.

#include "shapekernel/remeshing/fields/field_symmetry.h"

#include "shapekernel/remeshing/instant_mesh.h"

namespace pxg::geometry {

Vec3<double> InstantMesh::rotate60(Vec3<double> const& d, Vec3<double> const& n) {
  return symmetry::rotate60(d, n);
}

InstantMesh::VectorPair InstantMesh::compat_orientation_extrinsic_2(Vec3<double> const& qa,
                                                                    Vec3<double> const& na,
                                                                    Vec3<double> const& qb,
                                                                    Vec3<double> const& nb) {
  return symmetry::matchOrientations<2>(qa, na, qb, nb);
}
Vec3<double> InstantMesh::compat_orientation_extrinsic_2_tc(Vec3<double> const& q,
                                                            Vec3<double> const& ref,
                                                            Vec3<double> const& n) {
  return symmetry::matchOrientation<2>(q, ref, n);
}

InstantMesh::VectorPair InstantMesh::compat_orientation_extrinsic_4(Vec3<double> const& qa,
                                                                    Vec3<double> const& na,
                                                                    Vec3<double> const& qb,
                                                                    Vec3<double> const& nb) {
  return symmetry::matchOrientations<4>(qa, na, qb, nb);
}
Vec3<double> InstantMesh::compat_orientation_extrinsic_4_tc(Vec3<double> const& q,
                                                            Vec3<double> const& ref,
                                                            Vec3<double> const& n) {
  return symmetry::matchOrientation<4>(q, ref, n);
}

InstantMesh::VectorPair InstantMesh::compat_orientation_extrinsic_6(Vec3<double> const& qa,
                                                                    Vec3<double> const& na,
                                                                    Vec3<double> const& qb,
                                                                    Vec3<double> const& nb) {
  return symmetry::matchOrientations<6>(qa, na, qb, nb);
}
Vec3<double> InstantMesh::compat_orientation_extrinsic_6_tc(Vec3<double> const& q,
                                                            Vec3<double> const& ref,
                                                            Vec3<double> const& n) {
  return symmetry::matchOrientation<6>(q, ref, n);
}

Vec3<double> InstantMesh::middle_point(Vec3<double> const& pa, Vec3<double> const& na,
                                       Vec3<double> const& pb, Vec3<double> const& nb) {
  return symmetry::middlePoint(pa, na, pb, nb);
}

Vec3<double> InstantMesh::position_floor_4(Vec3<double> const& o, Vec3<double> const& q,
                                           Vec3<double> const& n, Vec3<double> const& p) const {
  return symmetry::Lattice<4>(o, q, n, m_targetEdgeLength, m_inverseTargetEdgeLength).floor(p);
}

Vec3<double> InstantMesh::position_round_4(Vec3<double> const& o, Vec3<double> const& q,
                                           Vec3<double> const& n, Vec3<double> const& p) const {
  return symmetry::Lattice<4>(o, q, n, m_targetEdgeLength, m_inverseTargetEdgeLength).round(p);
}

InstantMesh::VectorPair InstantMesh::compat_position_extrinsic_4(
    Vec3<double> const& pa, Vec3<double> const& na, Vec3<double> const& qa, Vec3<double> const& oa,
    Vec3<double> const& pb, Vec3<double> const& nb, Vec3<double> const& qb,
    Vec3<double> const& ob) const {
  using Lattice = symmetry::Lattice<4>;
  return symmetry::matchPositions(
      pa, na, Lattice(oa, qa, na, m_targetEdgeLength, m_inverseTargetEdgeLength), pb, nb,
      Lattice(ob, qb, nb, m_targetEdgeLength, m_inverseTargetEdgeLength));
}

Vec3<double> InstantMesh::position_floor_6(Vec3<double> const& o, Vec3<double> const& q,
                                           Vec3<double> const& n, Vec3<double> const& p) const {
  return symmetry::Lattice<6>(o, q, n, m_targetEdgeLength, m_inverseTargetEdgeLength).floor(p);
}

Vec3<double> InstantMesh::position_round_6(Vec3<double> const& o, Vec3<double> const& q,
                                           Vec3<double> const& n, Vec3<double> const& p) const {
  return symmetry::Lattice<6>(o, q, n, m_targetEdgeLength, m_inverseTargetEdgeLength).round(p);
}

InstantMesh::VectorPair InstantMesh::compat_position_extrinsic_6(
    Vec3<double> const& pa, Vec3<double> const& na, Vec3<double> const& qa, Vec3<double> const& oa,
    Vec3<double> const& pb, Vec3<double> const& nb, Vec3<double> const& qb,
    Vec3<double> const& ob) const {
  using Lattice = symmetry::Lattice<6>;
  return symmetry::matchPositions(
      pa, na, Lattice(oa, qa, na, m_targetEdgeLength, m_inverseTargetEdgeLength), pb, nb,
      Lattice(ob, qb, nb, m_targetEdgeLength, m_inverseTargetEdgeLength));
}

Vec3<double> InstantMesh::compat_position_extrinsic_4_tc(Vec3<double> const& o,
                                                         Vec3<double> const& p,
                                                         Vec3<double> const& u,
                                                         Vec3<double> const& w,
                                                         Vec3<double> const&) const {
  symmetry::Lattice<4> lattice(o, u, w, m_targetEdgeLength, m_inverseTargetEdgeLength);
  lattice.w = w;
  return lattice.round(p);
}
Vec3<double> InstantMesh::compat_position_extrinsic_6_tc(Vec3<double> const& o,
                                                         Vec3<double> const& p,
                                                         Vec3<double> const& q, Vec3<double> const&,
                                                         Vec3<double> const& n) const {
  return position_round_6(o, q, n, p);
}

}  // namespace pxg::geometry
