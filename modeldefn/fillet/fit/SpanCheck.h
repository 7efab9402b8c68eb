#pragma once

#include <utility>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FitSections.h"

namespace msf {

// A Bezier curve over [0, 1] in the power basis, where Horner's rule is quickest.
class PowerCurve {
 public:
  template <class Points>
  void setFromBezier(int degree, Points point);
  Vector point(double s) const;
  std::pair<Vector, Vector> pointAndDerivative(double s) const;

 private:
  std::vector<Vector> m_coefficients;
};

// How far a fit is from its sections at one side; each is the largest found.
struct Deviation {
  double position = 0;
  double normal = 0;     // the sine of the angle
  double tangent = 0;    // the parts of the unit directions along the rail
  double crossing = 0;   // and across it that leave the side's tangent plane
  double curvature = 0;  // across the rail

  void raiseTo(const Deviation& other);
};

struct SpanVerdict {
  bool good = true;
  Deviation sides[2];
  int sections = 0;  // in the span; those on a knot count in both spans
};

// Compares the spans of a section spline with the sections `first` to `last`, each at the nearest
// point of the spline's boundary. It borrows the sections, and keeps its memory from one spline to
// the next, which must have the same degree.
class SpanCheck {
 public:
  SpanCheck(const FitSections& sections, int first, int last, double dist_tol, double angle_tol)
      : m_sections(sections),
        m_first(first),
        m_last(last),
        m_distTol(dist_tol),
        m_angleTol(angle_tol) {}

  void load(nq_spline* S);  // copies its spans; it may be changed afterwards
  int spans() const { return m_count; }
  Interval range(int span) const { return m_spans[span].range; }
  double travel(int span) const;  // from start to end, of the end point that moves more

  // With `early`, control nets that fold over or wind more than the sections fail too.
  SpanVerdict zs_msf_fit_span_check(int span, bool early) const;

 private:
  struct Span {
    Interval range;
    krNQ::OwnedSpline bezier;
    std::vector<const double*> net;  // its section vectors
    // What the probes make of these: all of them, and those at the sides.
    std::vector<PowerCurve> contacts;
    PowerCurve crossings[2];
  };
  struct Foot {
    const Span* span;
    double s;  // from 0 to 1
  };

  Foot zs_msf_fit_xse_foot(int span, int i, int side, const Vector& target) const;
  krNQ::OwnedSpline boundaryOf(const Span& span, int side) const;
  Deviation zs_msf_fit_xse_dev(int span, int i, int side) const;
  bool folds(const Span& span) const;
  bool wiggles(const Span& span, int first, int last) const;

  const FitSections& m_sections;
  int m_first, m_last;
  double m_distTol, m_angleTol;
  std::vector<Span> m_spans;
  int m_count = 0;
};

}  // namespace msf
