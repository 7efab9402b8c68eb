#pragma once

#include "krNQ/nqCompactSurface.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// A cone whose sections are an ellipse, scaled. u runs along the rulings, from 0 at the ellipse to
// the apex on one side; v is the ellipse's parameter. Sine and cosine are those of the half angle.
// The ellipse is given in the space of the placement; neither may be null.
class elliptical_conical_surface : public surface {
 public:
  elliptical_conical_surface(kr::Reference<axis2_placement_3d> position,
                             kr::Reference<ellipse> base, double sineAngle, double cosineAngle)
      : m_position(*this, std::move(position)),
        m_ellipse(*this, std::move(base)),
        m_sine(sineAngle),
        m_cosine(cosineAngle) {}

  const axis2_placement_3d* getAxis() const { return m_position.get(); }
  const ellipse* getEllipse() const { return m_ellipse.get(); }

  bool isPlanar() const { return m_cosine == 0; }
  bool isCylindrical() const { return m_sine == 0; }
  double canonicalSine() const { return m_cosine >= 0 ? m_sine : -m_sine; }
  double canonicalCosine() const { return std::abs(m_cosine); }
  double ellipseScale(double u) const { return 1 + canonicalSine() * u; }
  double majorRadius() const;
  double axialConstant() const {
    return majorRadius() * canonicalCosine();
  }  // height per unit of u

  // The centre and axes, in the space of the placement.
  krLinear::Point center() const { return m_ellipse->evalLocation(); }
  krLinear::Normal xAxis() const { return m_ellipse->evalXAxis(); }
  krLinear::Normal yAxis() const { return m_ellipse->evalYAxis(); }
  krLinear::Normal zAxis() const;
  // The way from the centre to the ellipse, and its derivatives.
  void evalEllipse(double v, krLinear::Vector& e) const { e = m_ellipse->evalPoint(v) - center(); }
  void evalEllipse(double v, krLinear::Vector& e, krLinear::Vector& d1) const;
  void evalEllipse(double v, krLinear::Vector& e, krLinear::Vector& d1, krLinear::Vector& d2) const;

  krLinear::Point toWorldSpace(const krLinear::Point& p) const { return p * matrix(); }
  krLinear::Vector toWorldSpace(const krLinear::Vector& v) const { return v * matrix(); }
  krLinear::Normal toWorldSpace(const krLinear::Normal& n) const;
  krLinear::Vector toObjectSpace(const krLinear::Vector& v) const;  // along the ellipse's axes

  // The nearest point of the ruling at v.
  double projectU(double v, const krLinear::Point& p) const;
  // The ruling at v = 0, with u as its parameter.
  kr::Reference<curve> getGeneratrix(double from, double to) const;

  // The steps of the fit: the circular cone through that ruling, with u and v exchanged, is
  // stretched and transposed.
  void fitSurfaceOfRevolution(const surface_fitter& request, surface_fitter& work) const;
  void scaleSecondaryAxis(krNQ::nqCompactSurface& patch) const;
  void transposeSurface(krNQ::nqCompactSurface& patch) const;

  bool isUDomainClosed() const override { return false; }
  bool isVDomainClosed() const override { return true; }
  void getUDomain(parametric_domain& domain) const override;
  void getVDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  // At the apex: 1 if it is the least u, 2 if the greatest.
  int isSingular(double u, double v, double tolerance) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitSurface(surface_fitter& fitter) const override;
  const krLinear::AffineMatrix& matrix() const { return m_position->evalMatrix().getMatrix(); }
  double apexParameter() const { return -1 / canonicalSine(); }
  double stretch() const { return m_ellipse->evalSemiAxis2() / m_ellipse->evalSemiAxis1(); }

  part<axis2_placement_3d, forwarding::values> m_position;
  part<ellipse, forwarding::values> m_ellipse;
  const double m_sine, m_cosine;
};

}  // namespace krModelDefn
