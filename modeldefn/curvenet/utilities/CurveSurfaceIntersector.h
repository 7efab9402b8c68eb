#pragma once

#include "krLinear/Point.h"
#include "krLinear/Range.h"

namespace krModeling {

// A curve of the caller's. "Bounded" parameters are held inside their domain.
class zsCurveEvaluator {
 public:
  int tag;  // free for the caller

  explicit zsCurveEvaluator(int tag) : tag(tag) {}
  virtual ~zsCurveEvaluator() = default;
  virtual void evaluate(double t, krLinear::Point& point, krLinear::Vector& derivative) const = 0;
  virtual bool isBounded() const = 0;
  virtual void getDomain(double& t0, double& t1) const = 0;
};

// A surface of the caller's. A bounded parameter that is periodic comes back by whole periods.
class zsSurfaceEvaluator {
 public:
  int tag;

  explicit zsSurfaceEvaluator(int tag) : tag(tag) {}
  virtual ~zsSurfaceEvaluator() = default;
  virtual void evaluate(const krLinear::Point2& uv, krLinear::Point& point, krLinear::Vector& du,
                        krLinear::Vector& dv, krLinear::Vector& normal) const = 0;
  virtual bool isBoundedU() const = 0;
  virtual bool isBoundedV() const = 0;
  virtual void getDomain(krLinear::Range2d& domain) const = 0;
  virtual bool isPeriodicU() const = 0;
  virtual bool isPeriodicV() const = 0;
};

// Finds where curves meet a surface, from a guess. The surface must outlive it; threads may share
// it if they may share the surface.
class zsCurveSurfaceIntersector {
 public:
  zsCurveSurfaceIntersector(const zsSurfaceEvaluator& surface, double tolerance, int maxIterations)
      : m_surface(&surface), m_tolerance(tolerance), m_maxIterations(maxIterations) {}
  virtual ~zsCurveSurfaceIntersector() = default;

  // t and uv bring the guess and take the last step's place. True when the two points there differ
  // by less than the tolerance in each coordinate.
  bool intersect(const zsCurveEvaluator& curve, double& t, krLinear::Point2& uv) const;

 private:
  const zsSurfaceEvaluator* m_surface;
  double m_tolerance;
  int m_maxIterations;
};

}  // namespace krModeling
