#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// The image on a surface of a curve in its parameter plane, with that curve's parameters.
class pcurve : public curve {
 public:
  pcurve(const kr::Reference<surface>& basis, const kr::Reference<curve>& curve2d)
      : m_surface(*this, basis), m_curve2d(*this, curve2d) {}

  surface* getBasisSurface() const { return m_surface.get(); }
  curve* getCurve2d() const { return m_curve2d.get(); }
  void replaceBasisSurface(const kr::Reference<surface>& basis) { m_surface.replace(*this, basis); }
  virtual void replaceCurve2d(const kr::Reference<curve>& curve2d) {
    m_curve2d.replace(*this, curve2d);
  }

  int dim() const override { return 3; }
  bool isDomainClosed() const override { return m_curve2d->isDomainClosed(); }
  void getDomain(parametric_domain& domain) const override { m_curve2d->getDomain(domain); }
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  // An end within the fit tolerance; else the point's foot on the surface, projected in (u, v).
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  double projectFoot(const krLinear::Point& p, krLinear::Point uv) const;

  part<surface, forwarding::values> m_surface;
  part<curve, forwarding::values> m_curve2d;
};

// A pcurve for where a bounded_curve is needed.
class bounded_pcurve : public bounded_curve {
 public:
  bounded_pcurve(const kr::Reference<surface>& basis, const kr::Reference<bounded_curve>& curve2d)
      : m_pcurve(*this, new pcurve(basis, curve2d)) {}

  pcurve* getPCurve() const { return m_pcurve.get(); }
  surface* getBasisSurface() const { return m_pcurve->getBasisSurface(); }
  bounded_curve* getCurve2d() const { return dynamic_cast<bounded_curve*>(m_pcurve->getCurve2d()); }
  void replaceBasisSurface(const kr::Reference<surface>& basis) {
    m_pcurve->replaceBasisSurface(basis);
  }
  virtual void replaceCurve2d(const kr::Reference<bounded_curve>& curve2d) {
    m_pcurve->replaceCurve2d(curve2d);
  }

  int dim() const override { return 3; }
  bool isDomainClosed() const override { return m_pcurve->isDomainClosed(); }
  void getDomain(parametric_domain& domain) const override { m_pcurve->getDomain(domain); }
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override {
    m_pcurve->eval(t, p, d1, d2);
  }
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override {
    m_pcurve->eval(t, p, d1);
  }
  void eval(double t, krLinear::Point& p) const override { m_pcurve->eval(t, p); }
  double project(const krLinear::Point& p) const override { return m_pcurve->project(p); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;

  part<pcurve, forwarding::values> m_pcurve;
};

// Whether the whole of a bounded curve in (u, v) maps to one point, as along a pole.
bool is_pcurve_singular(const kr::Reference<curve>& curve2d, const kr::Reference<surface>& basis);

// -1 at the first call in a process, then 0: nothing is counted.
int reset_pcurve_counter();

}  // namespace krModelDefn
