#include "modeldefn/surfaces/offset_surface.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/differences.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/surfaces/patches.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// Cells' middles; the given parameter alone where the domain has no end.
std::vector<double> samplesOf(const parametric_domain& domain, double given) {
  constexpr int kCells = 24;  // the refinement finds its way within a fold as wide as two of them
  if (!domain.isBounded()) return {given};
  std::vector<double> samples;
  for (int i = 0; i < kCells; ++i)
    samples.push_back(domain.min() + (i + 0.5) / kCells * domain.size());
  return samples;
}

}  // namespace

void offset_surface::setSelfIntersect(logical selfIntersect) {
  m_selfIntersect = selfIntersect;
  sendChange(value_changed);
}

void offset_surface::eval(double u, double v, Point& p, Normal& n) const {
  m_basis->eval(u, v, p, n);
  p += n * m_distance->eval();
  if (!getOrientation()) n.reverse();
}

void offset_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  Normal n;
  Vector suu, suv, svv;
  m_basis->eval(u, v, p, su, sv, suu, suv, svv);
  m_basis->eval(u, v, p, n);
  p += n * m_distance->eval();

  // Negative where the normal runs against the parameters.
  const double area = cross(su, sv) * n;
  constexpr double kAtPole = 1e-8;  // nearer than that, the quotients below are all rounding
  if (!(std::abs(area) > kAtPole * std::max(su.length2(), sv.length2()))) {
    const auto slope = [](const parametric_domain& domain, double t, const auto& pointAt) {
      return central_difference(domain, t, difference_step(domain, t, 1e-5), pointAt);
    };
    su = slope(uDomain(), u, [&](double t) { return evalPoint(t, v); });
    sv = slope(vDomain(), v, [&](double t) { return evalPoint(u, t); });
    return;
  }
  // From a derivative of su x sv, that of the way from the basis.
  const auto shift = [&](const Vector& d) {
    return (d - krLinear::project(d, n)) * (m_distance->eval() / area);
  };
  const Vector byU = cross(suu, sv) + cross(su, suv), byV = cross(suv, sv) + cross(su, svv);
  su += shift(byU);
  sv += shift(byV);
}

void offset_surface::eval(double u, double v, Point& p) const {
  Normal n;
  eval(u, v, p, n);
}

// Where a fold of the basis is narrower than the distance, a point on the offset has its nearest
// foot in another place. That can't be so if the offset comes as near as the foot lets it.
bool offset_surface::project(const Point& p, double& u, double& v) const {
  constexpr double kNear = 1e-6;  // of the distance
  if (!project_at_right_angles(*m_basis, p, u, v)) return false;
  const double width = std::abs(m_distance->eval());
  const double least = distance(p, m_basis->evalPoint(u, v)) - width;
  if (distance(p, evalPoint(u, v)) > std::max(least, 0.0) + kNear * width)
    projectBeyondFold(p, u, v);
  return true;
}

// Every fold has a valley of its own, and the search goes down each that a grid shows.
void offset_surface::projectBeyondFold(const Point& p, double& u, double& v) const {
  const std::vector<double> us = samplesOf(uDomain(), u), vs = samplesOf(vDomain(), v);
  const int rows = int(us.size()), columns = int(vs.size());
  std::vector<double> away;
  for (double s : us)
    for (double t : vs) away.push_back(distance2(p, evalPoint(s, t)));
  const auto isValley = [&](int i, int j) {
    for (int k = std::max(i - 1, 0); k <= std::min(i + 1, rows - 1); ++k)
      for (int l = std::max(j - 1, 0); l <= std::min(j + 1, columns - 1); ++l)
        if (away[k * columns + l] < away[i * columns + j]) return false;
    return true;
  };
  double nearest = distance2(p, evalPoint(u, v));
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j < columns; ++j) {
      if (!isValley(i, j)) continue;
      double s = us[i], t = vs[j];
      refine_surface_projection(*this, p, s, t);
      if (const double there = distance2(p, evalPoint(s, t)); there < nearest)
        nearest = there, u = s, v = t;
    }
}

bool offset_surface::fitSurface(surface_fitter& fitter) const {
  // An exact basis has the better normals, and its offset needs no weights where none are allowed.
  const kr::Reference table = new tolerance_table(*fitter.getToleranceTable());
  table->setAllowRationalCurves(true);
  table->setAllowRationalSurfaces(true);
  surface_fitter ofBasis(fitter);
  ofBasis.setToleranceTable(table.get());
  ofBasis.setUDegree(-1);
  ofBasis.setVDegree(-1);
  ofBasis.scaleTolerance(0.1);  // the distance enlarges its errors
  auto [patch, exact] = fitBasis(ofBasis, getBasisSurface(), fitter.uDomain(), fitter.vDomain());
  trim(patch, *m_basis, fitter.uDomain(), fitter.vDomain());
  if (!patch) return false;

  const double distance =
      m_distance->eval() * (runsAgainst(krNQ::nqCompactSurface(patch), *m_basis) ? -1 : 1);
  int missed = 0;
  const krNQ::OwnedSurface offset(
      nq_srf_offset(patch, distance, fitter.getFitTolerance() * (exact ? 1 : 0.5),
                    !fitter.getToleranceTable()->getAllowRationalSurfaces(), &missed));
  return !missed && addPatchAsAllowed(fitter, offset, false);
}

bool offset_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getDistance(), level + 1, "distance");
  file.printf("%s  self_intersect = %s\n", file.spaces(level + 1),
              file.dump_logical(m_selfIntersect));
  file.dumpPart(getBasisSurface(), level + 1, "basis surface");
  return true;
}

void offset_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getBasisSurface());
  traversal.traverse(getDistance());
}

}  // namespace krModelDefn
