/*
 * Gives triangles their own normals where the one of the mesh point doesn't fit their side of the
 * surface. For each triangle, the domain is narrowed to the box between the corners around its
 * centre, and parameters are clamped into that box before a normal is evaluated. Choices and new
 * normals pile up over the face and reach the mesh only at the end. So begin comes first,
 * setTriangle precedes each triangle's eval and choose calls, and addTo comes last.
 */
#include "shapekernel/tessellation/corner_normals.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace pxg::geometry {

namespace {

constexpr double LARGEST = std::numeric_limits<double>::max();

}  // namespace

void CornerNormals::begin(NURBSSurface const& surface) {
  // Only the address is kept, so the surface must outlive the later calls to eval and choose.
  m_surface = &surface;
  m_corners = {};
  if (!surface.isPlanar()) m_corners = {surface.g1DiscontinuitiesU(), surface.g1DiscontinuitiesV()};
  m_hasCorners = !m_corners[0].empty() || !m_corners[1].empty();
  m_leastCosine = std::cos(surface.nurbsG1MaxAngle() * std::numbers::pi / 180);
  // An axis without corners keeps these limits, because setTriangle skips it, and clamping then
  // changes nothing.
  m_low = {-LARGEST, -LARGEST};
  m_high = {LARGEST, LARGEST};
  m_placeOf.clear();
  m_places.clear();
  m_normals.clear();
  m_choices.clear();
}

void CornerNormals::setTriangle(Uv const& center) {
  m_center = center;
  for (int const axis : {0, 1}) {
    std::span<double const> const corners = m_corners[axis];
    if (corners.empty()) continue;
    // The corners must be in ascending order. With corners at 0.25 and 0.5 and a centre at 0.3,
    // the box runs from just above 0.25 to just below 0.5.
    auto const next = std::ranges::upper_bound(corners, center[axis]);
    // On a corner, a surface has the derivatives of one side only. The next floating-point number
    // beyond the corner has those of the other side.
    m_low[axis] = next == corners.begin() ? -LARGEST : std::nextafter(next[-1], LARGEST);
    m_high[axis] = next == corners.end() ? LARGEST : std::nextafter(*next, -LARGEST);
  }
}

CornerNormals::Uv CornerNormals::onSideOfTriangle(Uv const& uv) const {
  return {std::clamp(uv.x, m_low.x, m_high.x), std::clamp(uv.y, m_low.y, m_high.y)};
}

bool CornerNormals::eval(Vec& point, Vec& normal, Uv const& uv) const {
  Uv const beside = onSideOfTriangle(uv);
  m_surface->evalNormal(point, normal, beside);
  // Where a corner has shrunk to a point, as in the middle of an hourglass, there is no normal on
  // the corner itself, nor right beside it.
  if (normal == Vec()) m_surface->evalNormal(normal, m_center);
  if (beside == uv) return false;
  // The position must be the same for the triangles on all sides.
  m_surface->eval(point, uv);
  return true;
}

void CornerNormals::add(unsigned int domainPoint) {
  if (domainPoint >= m_placeOf.size()) m_placeOf.resize(domainPoint + 1, NO_ID);
  // A repeated call must not reset the normals already chosen here.
  if (m_placeOf[domainPoint] != NO_ID) return;
  m_placeOf[domainPoint] = static_cast<unsigned int>(m_places.size());
  m_places.emplace_back().fill(UNKNOWN);
}

void CornerNormals::choose(unsigned int corner, unsigned int domainPoint, Uv const& uv,
                           Vec const& ofPoint) {
  Uv const beside = onSideOfTriangle(uv);
  if (beside != uv) add(domainPoint);
  if (domainPoint >= m_placeOf.size() || m_placeOf[domainPoint] == NO_ID) return;
  auto const caseOf = [](double before, double after) {
    return after < before ? 0 : after > before ? 2 : 1;
  };
  // Taken only after add, which can move the elements of m_places.
  Normals& normals = m_places[m_placeOf[domainPoint]];
  // If u is moved down and v is unchanged, the index is 0 + 3 * 1 = 3. With neither moved it is 4.
  unsigned int& chosen = normals[caseOf(uv.x, beside.x) + 3 * caseOf(uv.y, beside.y)];
  if (chosen == UNKNOWN) {
    Vec point, normal;
    eval(point, normal, uv);
    auto const fits = [&](unsigned int other) {
      // The size test also rules out UNKNOWN and OF_POINT, which aren't indices.
      return other < m_normals.size() && !isMissing(normal, Vec(m_normals[other]));
    };
    auto const present = std::ranges::find_if(normals, fits);
    // A zero normal never counts as missing, so the triangle then keeps that of the mesh point.
    if (!isMissing(normal, ofPoint)) {
      chosen = OF_POINT;
    } else if (present != normals.end()) {
      chosen = *present;
    } else {
      chosen = static_cast<unsigned int>(m_normals.size());
      m_normals.push_back(Vec3<float>(normal));
    }
  }
  if (chosen != OF_POINT) m_choices.push_back({corner, chosen});
}

void CornerNormals::addTo(RawMesh& mesh) const {
  if (m_choices.empty()) return;
  // Read before appending, since the new normals raise the largest index.
  unsigned int const first = mesh.maxNormalId() + 1;
  std::ranges::copy(m_normals,
                    mesh.appendNormals(static_cast<unsigned int>(m_normals.size())).begin());
  for (auto const& [corner, normal] : m_choices) {
    // Corner 7 is corner 1 of triangle 2. The other two indices are written back unchanged.
    Vec3<unsigned int> ids = mesh.triangleNormalIndices(corner / 3);
    ids[corner % 3] = first + normal;
    mesh.setNormalIndices(corner / 3, ids);
  }
}

}  // namespace pxg::geometry
