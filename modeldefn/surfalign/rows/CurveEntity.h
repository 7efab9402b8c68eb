#pragma once

#include <optional>

#include "krNQ/SplineWalker.h"
#include "modeldefn/surfalign/Values.h"

// A curve in space that is a spline, a kernel curve or a curve on a surface. It borrows them.
struct zs_crvEntity {
  enum Kind : int { kSpline = 1, kCurve = 2, kOnSurface = 3 };

  int kind = 0;
  const nq_spline* bs = nullptr;
  const nq_curve* crv = nullptr;
  const nq_curve* pcrv = nullptr;  // in the parameter plane of srf
  const nq_surface* srf = nullptr;
  int refineSteps = 0;  // Newton steps behind the projection onto a curve on a surface
};

// All return 0.
int zs_crvEntity_from_bs(zs_crvEntity* entity, const nq_spline* bs);
int zs_crvEntity_from_crv(zs_crvEntity* entity, const nq_curve* crv);
int zs_crvEntity_from_COS(zs_crvEntity* entity, const nq_curve* pcrv, const nq_surface* srf);

void zs_crvEntity_domain(const zs_crvEntity* entity, double domain[2]);
// The point and 0, 1 or 2 derivatives; outputs beyond them are not touched. 0, or -1 on failure.
int zs_crvEntity_eval(const zs_crvEntity* entity, double t, int derivatives, double* P, double* D1,
                      double* D2);
// The closest point. On a surface that is the closest in the parameter plane to P's foot on the
// surface, which the refinement improves. 0, or -1 on failure.
int zs_crvEntity_clspt(const zs_crvEntity* entity, const double* P, double* t);

namespace surfalign {

inline constexpr int kRefineSteps = 5;  // enough for the fits; the projection is near already

using nqv::domainOf;  // next to those for entities, which would hide them
using nqv::evaluate;
using nqv::isSound;

zs_crvEntity entityOf(const nq_spline* spline);
zs_crvEntity entityOf(const nq_curve* uvCurve, const nq_surface* surface);
bool isSound(const zs_crvEntity* entity);  // not null, has a domain and finite points
Interval domainOf(const zs_crvEntity& entity);
CurvePoint evaluate(const zs_crvEntity& entity, double t);

// The point of a curve that is nearest to some other point.
struct Foot : CurvePoint {
  double t = 0, distance = 0;
  Vec second = {};  // derivative; 0 also where it is not known
};

// An entity for evaluations at many parameters near each other, which are fast on a polynomial
// spline. It borrows the curves.
class CurveWalker {
 public:
  explicit CurveWalker(const zs_crvEntity& entity);
  CurvePoint evaluate(double t) { return footOf({}, t); }
  // The point at t as a start for the search of another one's foot.
  Foot footOf(const Vec& point, double t);

 private:
  zs_crvEntity m_entity;
  std::optional<krNQ::SplineWalker> m_spline;
};

std::optional<Foot> project(const zs_crvEntity& entity, const Vec& point);
// Newton steps from t that stay within `range`; never farther away than the start.
Foot refineFoot(const zs_crvEntity& entity, const Vec& point, double t, const Interval& range,
                int steps);
Foot refineFoot(CurveWalker& curve, const Vec& point, double t, const Interval& range, int steps);

// The feet of a run of neighbouring points, of which the farthest matters. Each search starts at
// the last foot, and the whole curve is searched before a distance becomes the largest. So the
// largest is true, while the others may belong to a branch that is not the nearest.
class FootTracker {
 public:
  explicit FootTracker(const zs_crvEntity& entity) : FootTracker(entity, domainOf(entity)) {}
  FootTracker(const zs_crvEntity& entity, const Interval& range)
      : m_entity(entity), m_curve(entity), m_range(range) {}

  // A foot as near as this is good enough, whatever other branches there are.
  void trustWithin(double distance) { m_trusted = distance; }
  std::optional<Foot> follow(const Vec& point);  // nothing when the projection fails
  double largest() const { return m_largest; }

 private:
  zs_crvEntity m_entity;
  CurveWalker m_curve;
  Interval m_range;
  std::optional<Foot> m_last;
  double m_largest = 0, m_trusted = 0;
};

}  // namespace surfalign
