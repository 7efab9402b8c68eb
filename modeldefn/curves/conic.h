/*
 * Models the four conic curves as a shared base and one class per shape. The base holds the
 * placement and does the work in space, while a shape holds its measures and supplies evalLocal,
 * from which the base's eval overloads get points and derivatives. Projection goes the other way,
 * from space through toLocal into the plane. Measures are read anew at each evaluation, so a
 * replaced one takes effect at once and nothing has to be recomputed. Circle and ellipse have a
 * closed domain of 360 degrees; hyperbola and parabola are unbounded and must be given a range
 * before they can be fitted.
 */
#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/items/placement.h"

// Curves that lie in the XY plane of a placement. No part may be null.
namespace krModelDefn {

class trimmed_curve;

// To add a shape, supply evalLocal in the plane, with the derivatives taken by the same parameter
// that getDomain describes. The inherited eval, toLocal and projectOnBranch then agree with each
// other.
class conic : public curve {
 public:
  // The pointer is borrowed; the conic keeps its reference to the placement.
  axis2_placement* getAxis() const { return m_position.get(); }
  // The conic passes itself along, as the constructor does, because a part is tied to its owner.
  // The replace methods of the shapes work alike.
  void replaceAxis(const kr::Reference<axis2_placement>& position) {
    m_position.replace(*this, position);
  }

  krLinear::Point evalLocation() const { return m_position->evalLocation(); }
  const krLinear::Normal& evalXAxis() const { return m_position->evalXAxis(); }
  const krLinear::Normal& evalYAxis() const { return m_position->evalYAxis(); }
  const transformation_matrix& evalPlacement() const { return m_position->evalMatrix(); }

  int dim() const override { return m_position->dim(); }
  // The three overloads compute the same local values and differ in how many they carry into
  // space.
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  // A point and its derivatives in the placement's plane.
  struct local_values {
    // Derivatives are by the curve's own parameter, so for circle and ellipse they are per degree.
    krLinear::Vector2 p, d1, d2;
  };

  explicit conic(const kr::Reference<axis2_placement>& position) : m_position(*this, position) {}

  // Must accept parameters outside the domain: a whole circle fitted from 180 is evaluated at 450.
  virtual local_values evalLocal(double t) const = 0;
  // Coordinates along the placement's two axes, measured from its location; the height above the
  // plane is lost.
  krLinear::Vector2 toLocal(const krLinear::Point& p) const;
  // For a conic that is symmetric about its x axis and open toward +x. The search begins with the
  // parameters from 0 to `estimate`, on the side of `sign`.
  double projectOnBranch(const krLinear::Point& p, double sign, double estimate) const;

 private:
  // For directions and offsets: the location is left out, and eval adds it for points alone.
  krLinear::Vector toSpace(const krLinear::Vector2& v) const {
    return evalXAxis() * v.x + evalYAxis() * v.y;
  }

  part<axis2_placement, forwarding::values> m_position;
};

// The parameter is the angle from the x axis, 0 to 360.
class circle : public conic {
 public:
  circle(const kr::Reference<axis2_placement>& position,
         const kr::Reference<positive_length_measure>& radius)
      : conic(position), m_radius(*this, radius) {}
  // The number is wrapped in a new measure, which the reference then holds; the number
  // constructors of the other shapes do the same.
  circle(const kr::Reference<axis2_placement>& position, double radius)
      : circle(position, new positive_length_measure(radius)) {}

  positive_length_measure* getRadius() const { return m_radius.get(); }
  double evalRadius() const { return m_radius->eval(); }
  void replaceRadius(const kr::Reference<positive_length_measure>& radius) {
    m_radius.replace(*this, radius);
  }

  bool isDomainClosed() const override { return true; }
  // This is the domain of the whole curve. A fitter may hold another interval, such as 90 to 270,
  // and the spline then takes that one.
  void getDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  double project(const krLinear::Point& p) const override;  // 0 for the centre

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // The angle of an exact arc runs up to a degree ahead of or behind its parameter.
  bool fitCurve(curve_fitter& fitter) const override;
  // Private although the base calls it: the call goes through the virtual function in conic.
  local_values evalLocal(double t) const override;

  part<positive_length_measure, forwarding::values> m_radius;
};

// (a cos t, b sin t), with t from 0 to 360.
class ellipse : public conic {
 public:
  // `a` lies along the x axis and `b` along the y axis. Neither has to be the larger, as
  // evaluation and projection treat them alike.
  ellipse(const kr::Reference<axis2_placement>& position,
          const kr::Reference<positive_length_measure>& a,
          const kr::Reference<positive_length_measure>& b)
      : conic(position), m_a(*this, a), m_b(*this, b) {}
  ellipse(const kr::Reference<axis2_placement>& position, double a, double b)
      : ellipse(position, new positive_length_measure(a), new positive_length_measure(b)) {}

  positive_length_measure* getSemiAxis1() const { return m_a.get(); }
  positive_length_measure* getSemiAxis2() const { return m_b.get(); }
  double evalSemiAxis1() const { return m_a->eval(); }
  double evalSemiAxis2() const { return m_b->eval(); }
  void replaceSemiAxis1(const kr::Reference<positive_length_measure>& a) { m_a.replace(*this, a); }
  void replaceSemiAxis2(const kr::Reference<positive_length_measure>& b) { m_b.replace(*this, b); }

  bool isDomainClosed() const override { return true; }
  void getDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  double project(const krLinear::Point& p) const override;  // 0 for the centre

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // The exact arc is handed to the fitter's addAsAllowed, so unlike the circle this class doesn't
  // read the tolerance table itself.
  bool fitCurve(curve_fitter& fitter) const override;
  local_values evalLocal(double t) const override;

  // Initialised in the order of declaration, a before b, as in the constructor's list.
  part<positive_length_measure, forwarding::values> m_a, m_b;
};

// The branch (a cosh t, b sinh t).
class hyperbola : public conic {
 public:
  // `a` is the distance from the centre to the vertex along the x axis; `b` sets how steeply the
  // branch opens, with asymptotes of slope b / a.
  hyperbola(const kr::Reference<axis2_placement>& position,
            const kr::Reference<positive_length_measure>& a,
            const kr::Reference<positive_length_measure>& b)
      : conic(position), m_a(*this, a), m_b(*this, b) {}
  hyperbola(const kr::Reference<axis2_placement>& position, double a, double b)
      : hyperbola(position, new positive_length_measure(a), new positive_length_measure(b)) {}

  positive_length_measure* getSemiAxis() const { return m_a.get(); }
  positive_length_measure* getSemiImagAxis() const { return m_b.get(); }
  double evalSemiAxis() const { return m_a->eval(); }
  double evalSemiImagAxis() const { return m_b->eval(); }
  void replaceSemiAxis(const kr::Reference<positive_length_measure>& a) { m_a.replace(*this, a); }
  void replaceSemiImagAxis(const kr::Reference<positive_length_measure>& b) {
    m_b.replace(*this, b);
  }

  bool isDomainClosed() const override { return false; }
  // Without limits of its own the branch has no range to fit, so fitCurve gives false until the
  // fitter has one.
  void getDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  double project(const krLinear::Point& p) const override;  // 0 for the centre

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // Also gives false when the range is so long that the distance between its ends isn't finite.
  // Otherwise it joins arcs no more than 1 wide in the parameter.
  bool fitCurve(curve_fitter& fitter) const override;
  local_values evalLocal(double t) const override;

  part<positive_length_measure, forwarding::values> m_a, m_b;
};

// (f t^2, 2 f t), for the focal distance f.
class parabola : public conic {
 public:
  // The focal distance is a plain length, not a positive one as in the other shapes, so zero and
  // negative values have to be borne. At zero all points fall on the vertex, and project gives 0.
  parabola(const kr::Reference<axis2_placement>& position,
           const kr::Reference<length_measure>& focalDistance)
      : conic(position), m_focalDistance(*this, focalDistance) {}
  parabola(const kr::Reference<axis2_placement>& position, double focalDistance)
      : parabola(position, new length_measure(focalDistance)) {}

  length_measure* getFocalDist() const { return m_focalDistance.get(); }
  double evalFocalDist() const { return m_focalDistance->eval(); }
  void replaceFocalDist(const kr::Reference<length_measure>& distance) {
    m_focalDistance.replace(*this, distance);
  }

  bool isDomainClosed() const override { return false; }
  void getDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  // 0 for the vertex itself and for a focal distance of 0.
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  // At t = 1 the point is (f, 2 f), level with the focus.
  local_values evalLocal(double t) const override;

  part<length_measure, forwarding::values> m_focalDistance;
};

// The whole conic as a bounded curve.
kr::Reference<trimmed_curve> createCircle(const kr::Reference<axis2_placement>& position,
                                          double radius);
// `a` is the semi axis along the placement's x axis and `b` the one along its y axis.
kr::Reference<trimmed_curve> createEllipse(const kr::Reference<axis2_placement>& position, double a,
                                           double b);

}  // namespace krModelDefn
