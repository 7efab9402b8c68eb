#include "modelbase/nurbs/shell_crease.h"

#include <set>
#include <utility>

#include "krLinear/operations.h"
#include "krNQ/NQShared.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

// A surface can only bend sharply along a knot line whose multiplicity reaches the degree. Where
// such a line meets another knot line, the normals of the four quadrants around the point are
// compared. The cost is linear in the number of control points.

namespace krModelDefn {
namespace {

struct Domain {
  explicit Domain(const nq_surface& surface) {
    double corners[4] = {};
    nq_domain(&surface, corners);
    uMin = corners[0];
    vMin = corners[1];
    uMax = corners[2];
    vMax = corners[3];
  }
  double uMin, vMin, uMax, vMax;
};

// The kernel's codes for the sides of a point.
enum Quadrant { kAboveUAboveV = 1, kBelowUAboveV, kBelowUBelowV, kAboveUBelowV };

struct CreaseValues {
  std::set<double> u, v;
};

void testNode(const nq_surface& surface, const Domain& domain, const nq_snd* node,
              double angleRadians, CreaseValues& found) {
  const double u = *node->ku, v = *node->kv;
  const auto normal = [&](Quadrant side) {
    double n[3] = {};
    nq_eval2_normal(u, v, &surface, side, n);
    return krLinear::Normal(krLinear::Vector(n));
  };
  const auto jumps = [&](Quadrant a, Quadrant b) {
    const krLinear::Normal first = normal(a), second = normal(b);
    return first.isValid() && second.isValid() && krLinear::angle(first, second) > angleRadians;
  };
  const bool aboveU = u<domain.uMax, belowU = u> domain.uMin;
  const bool aboveV = v<domain.vMax, belowV = v> domain.vMin;

  if (aboveU && belowU && nq_mlt_kn_srf(node, 0) >= surface.degu &&
      ((aboveV && jumps(kAboveUAboveV, kBelowUAboveV)) ||
       (belowV && jumps(kAboveUBelowV, kBelowUBelowV))))
    found.u.insert(u);
  if (aboveV && belowV && nq_mlt_kn_srf(node, 1) >= surface.degv &&
      ((aboveU && jumps(kAboveUAboveV, kAboveUBelowV)) ||
       (belowU && jumps(kBelowUAboveV, kBelowUBelowV))))
    found.v.insert(v);
}

CreaseValues creasesOf(const nq_surface& surface, double angleRadians) {
  CreaseValues found;
  const Domain domain(surface);
  std::set<std::pair<const double*, const double*>> tested;  // equal knots share their cell
  for (const nq_snd* row = surface.first; row; row = row->nv)
    for (const nq_snd* node = row; node; node = node->nu)
      if (tested.emplace(node->ku, node->kv).second)
        testNode(surface, domain, node, angleRadians, found);
  return found;
}

// Splits each of the `numPieces` faces from `face` on that the line crosses, and counts the new
// ones, which the kernel puts right behind the face that they come from.
bool splitPieces(nq_face* face, const shell_crease::isoline& line, double tolerance,
                 int& numPieces) {
  if (!face || !face->srf) return false;
  const krNQ::NQSharedHandle<nq_curve> curve(line.asCOS(*face->srf));
  for (int left = numPieces; left > 0; --left) {
    int added = 0, firstError = 0, secondError = 0;
    const nq_mmbox* box = nq_box(face->bnd);
    if (box && line.intersects(*box, NQ_tol_knot)) {
      const int status = nq_f_split_t(face, nullptr, curve.get(), 0, tolerance, -1, &added,
                                      &firstError, &secondError);
      if (status < 0 || firstError || secondError) return false;
    }
    numPieces += added;
    for (int i = 0; i <= added; ++i) face = face->next;
  }
  return true;
}

}  // namespace

nq_curve* shell_crease::isoline::asCOS(const nq_surface& surface) const {
  const Domain domain(surface);
  krLinear::Point2 from, to;
  if (m_alignment == constant_u) {
    from = {m_value, domain.vMin};
    to = {m_value, domain.vMax};
  } else if (m_alignment == constant_v) {
    from = {domain.uMin, m_value};
    to = {domain.uMax, m_value};
  }
  const double start[] = {from.x, from.y}, end[] = {to.x, to.y};
  return nq_crv_line_2pt(start, end, 2);
}

bool shell_crease::isoline::intersects(const nq_mmbox& box, double tolerance) const {
  if (m_alignment != constant_u && m_alignment != constant_v) return false;
  const int axis = m_alignment == constant_u ? 0 : 1;
  return m_value - tolerance > box.min[axis] && box.max[axis] > m_value + tolerance;
}

const shell_crease_manager& shell_crease_manager::getInstance() {
  static const shell_crease_manager instance;
  return instance;
}

void shell_crease_manager::findCreases(const nq_shell& shell, double angleRadians,
                                       kr::vector<shell_crease>& creases) const {
  creases.clear();
  int index = 0;
  for (const nq_face* face : nqi::Ring(shell.face)) {
    const CreaseValues found = face->srf ? creasesOf(*face->srf, angleRadians) : CreaseValues();
    for (double u : found.u) creases.append({{shell_crease::constant_u, u}, index});
    for (double v : found.v) creases.append({{shell_crease::constant_v, v}, index});
    ++index;
  }
}

// From the last face to the first, so that new faces never move one whose creases are waiting.
void shell_crease_manager::splitFaces(nq_shell& shell, kr::vector<shell_crease>& creases,
                                      double tolerance, int& error) const {
  error = 0;
  while (!creases.isEmpty()) {
    const int index = creases.back().getFaceIndex();
    int numPieces = 1;
    while (!creases.isEmpty() && creases.back().getFaceIndex() == index) {
      const shell_crease::isoline line = creases.back().getIsoline();
      creases.eraseBack();
      auto* face = static_cast<nq_face*>(nq_index(&shell, index));
      if (!splitPieces(face, line, tolerance, numPieces)) {
        error = 1;
        return;
      }
    }
  }
  for (nq_face* face : nqi::Ring(shell.face)) nq_face_sub_trim(face);
}

}  // namespace krModelDefn
