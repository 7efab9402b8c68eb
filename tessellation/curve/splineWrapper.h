#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "tessellation/EvalContext.h"
#include "tessellation/TessellationProperties.h"

namespace krTess {

// A curve in space as the samplers see it. Wrappers borrow their geometry and serve one thread.
class splineWrapper {
 public:
  explicit splineWrapper(bool filterDuplicates = false) : m_filterDuplicates(filterDuplicates) {}
  virtual ~splineWrapper() = default;

  virtual int degree() const = 0;
  virtual bool isRational() const = 0;
  virtual void getDomain(double& t0, double& t1) const = 0;
  virtual void eval(double t, krLinear::Point& point) const = 0;
  // At a knot the derivative is the limit from above or from below.
  virtual void evalDerivative(double t, bool above, krLinear::Point& point,
                              krLinear::Vector& derivative) const = 0;
  // The distinct knots, ascending.
  virtual void getBreaks(kr::vector<double>& knots, kr::vector<int>& multiplicities) const = 0;

  // Asked about a piece (properties, start, middle, end) that passes the tolerances as a curve.
  virtual bool needsExtraSplit(const TessellationProperties&, double, double, double) const {
    return false;
  }
  // Asked about neighbouring parameters, if duplicates are filtered.
  virtual bool isDuplicateSample(double /*previous*/, double /*t*/) const { return false; }
  bool filterDuplicates() const { return m_filterDuplicates; }

 private:
  const bool m_filterDuplicates;
};

// A spline; one in the plane has z = 0.
class nqSplineWrapper : public splineWrapper {
 public:
  explicit nqSplineWrapper(const krNQ::nqCompactSpline& spline);

  int degree() const override { return m_spline.deg; }
  bool isRational() const override { return m_spline.rational; }
  void getDomain(double& t0, double& t1) const override { m_spline.getDomain(t0, t1); }
  void eval(double t, krLinear::Point& point) const override;
  void evalDerivative(double t, bool above, krLinear::Point& point,
                      krLinear::Vector& derivative) const override;
  void getBreaks(kr::vector<double>& knots, kr::vector<int>& multiplicities) const override;

 private:
  const krNQ::nqCompactSpline& m_spline;
  SplineContext m_context;
};

// The image of a (u, v) spline on a surface.
class uvSplineWrapper : public nqSplineWrapper {
 public:
  uvSplineWrapper(const krNQ::nqCompactSpline& uvSpline, const krNQ::nqCompactSurface& surface)
      : nqSplineWrapper(uvSpline), m_surface(surface), m_context(borrowContext(surface)) {}

  void eval(double t, krLinear::Point& point) const override;
  void evalDerivative(double t, bool above, krLinear::Point& point,
                      krLinear::Vector& derivative) const override;

 private:
  const krNQ::nqCompactSurface& m_surface;
  SurfaceContext m_context;
};

// A line of a surface along u (direction 0) or v (1), at a fixed value of the other parameter.
class srfIsoSplineWrapper : public splineWrapper {
 public:
  srfIsoSplineWrapper(const krNQ::nqCompactSurface& surface, int direction, double fixed)
      : m_surface(surface),
        m_context(borrowContext(surface)),
        m_alongV(direction),
        m_fixed(fixed) {}

  int degree() const override { return m_alongV ? m_surface.degV : m_surface.degU; }
  bool isRational() const override { return m_surface.rational; }
  void getDomain(double& t0, double& t1) const override;
  void eval(double t, krLinear::Point& point) const override;
  void evalDerivative(double t, bool above, krLinear::Point& point,
                      krLinear::Vector& derivative) const override;
  void getBreaks(kr::vector<double>& knots, kr::vector<int>& multiplicities) const override;

 private:
  krLinear::Point2 uvAt(double t) const {
    return m_alongV ? krLinear::Point2(m_fixed, t) : krLinear::Point2(t, m_fixed);
  }

  const krNQ::nqCompactSurface& m_surface;
  SurfaceContext m_context;
  bool m_alongV;
  double m_fixed;
};

// The diagonal of a surface's domain, over [0, 1]. It counts as one cubic span.
class srfDiagonalSplineWrapper : public splineWrapper {
 public:
  explicit srfDiagonalSplineWrapper(const krNQ::nqCompactSurface& surface)
      : m_surface(surface), m_context(borrowContext(surface)), m_domain(domainOf(surface)) {}

  int degree() const override { return 3; }
  bool isRational() const override { return m_surface.rational; }
  void getDomain(double& t0, double& t1) const override { t0 = 0, t1 = 1; }
  void eval(double t, krLinear::Point& point) const override;
  void evalDerivative(double t, bool above, krLinear::Point& point,
                      krLinear::Vector& derivative) const override;
  void getBreaks(kr::vector<double>& knots, kr::vector<int>& multiplicities) const override;

  krLinear::Point2 uvAt(double t) const;

 private:
  const krNQ::nqCompactSurface& m_surface;
  SurfaceContext m_context;
  krLinear::Range2d m_domain;
};

// The distinct knots of a surface in u (direction 0) or v (1).
void getSurfaceBreaks(const krNQ::nqCompactSurface& surface, int direction,
                      kr::vector<double>& knots, kr::vector<int>& multiplicities);

}  // namespace krTess
