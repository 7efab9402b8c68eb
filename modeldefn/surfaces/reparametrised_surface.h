#pragma once

#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// A basis surface, which must not be null, whose parameters are mapped linearly and may be
// exchanged. The u map belongs to the new u, also when that is the v of the basis. Exchanging turns
// the normal; reversing does not. Of the changes of the basis it passes on the first after each
// use. If a range of a map is empty, that direction stands still and the surface can't be fitted.
class reparametrised_surface : public surface {
 public:
  explicit reparametrised_surface(const kr::Reference<surface>& basis)
      : m_basis(*this, basis, &reparametrised_surface::isModified) {}

  surface* getBasisSurface() const { return m_basis.get(); }
  void replaceBasisSurface(const kr::Reference<surface>& basis);

  void mapUDomain(double basisMin, double basisMax, double newMin, double newMax);
  void mapVDomain(double basisMin, double basisMax, double newMin, double newMax);
  // Mirrors the new range about its minimum; without a map it has no effect.
  void reverseU(bool reversed) { m_u.reversed = reversed, mapChanged(); }
  void reverseV(bool reversed) { m_v.reversed = reversed, mapChanged(); }
  void transposeSurface(bool transposed) { m_transposed = transposed, mapChanged(); }

  bool isMapU() const { return m_u.isSet; }
  bool isMapV() const { return m_v.isSet; }
  bool isUReversed() const { return m_u.reversed; }
  bool isVReversed() const { return m_v.reversed; }
  bool isUVFlipped() const { return m_transposed; }
  double getNewMinU() const { return m_u.newMin; }
  double getNewMinV() const { return m_v.newMin; }
  double getUScale() const { return m_u.scale(); }  // new units for one of the basis
  double getVScale() const { return m_v.scale(); }
  void findBasisParams(double u, double v, double& basisU, double& basisV) const;
  void findReparametrisedParams(double basisU, double basisV, double& u, double& v) const;

  bool isUDomainClosed() const override { return uDomain().isClosed(); }
  bool isVDomainClosed() const override { return vDomain().isClosed(); }
  void getUDomain(parametric_domain& domain) const override;
  void getVDomain(parametric_domain& domain) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double u, double v, double tolerance) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  struct linear_map {
    double scale() const;
    double speed() const { return scale() == 0 ? 0 : 1 / scale(); }  // of the basis parameter
    double toBasis(double t) const { return basisMin + (t - newMin) * speed(); }
    double fromBasis(double t) const { return newMin + (t - basisMin) * scale(); }
    parametric_domain fromBasis(const parametric_domain& basis) const;
    void dump(dump_file& file, int level, const char* direction) const;

    bool isSet = false, reversed = false;
    double basisMin = 0, basisMax = 0, newMin = 0, newMax = 0;
  };

  bool fitSurface(surface_fitter& fitter) const override;
  void mapChanged();
  void isModified(value_modification& change);

  part<surface, forwarding::none> m_basis;
  linear_map m_u, m_v;
  bool m_transposed = false;
  mutable bool m_used = false;
};

// Closed directions from 0 to 360 are made to run from 0 to 2 pi. Without any, the surface itself.
kr::Reference<surface> reparameteriseToRadians(const kr::Reference<surface>& basis);

}  // namespace krModelDefn
