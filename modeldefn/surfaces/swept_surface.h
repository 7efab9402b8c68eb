#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// The base of the surfaces that one curve, which must not be null, sweeps out. Where the curve has a
// corner its mesh has one normal for both sides and is shaded as if it were round, so give each
// smooth stretch a surface of its own.
class swept_surface : public surface {
 public:
  curve* getSweptCurve() const { return m_curve.get(); }
  void replaceSweptCurve(const kr::Reference<curve>& swept);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  explicit swept_surface(const kr::Reference<curve>& swept)
      : m_curve(*this, swept, &swept_surface::sweptSurfaceModified) {}

  // Drops what was computed from the parts.
  virtual void forgetDerived() {}
  // Hears of a part's change; unless overridden it passes it on.
  virtual void sweptSurfaceModified(value_modification& change) { resendMessage(change); }

 private:
  part<curve, forwarding::none> m_curve;
};

// Two kinds that are only named: the system makes neither.
class fixed_reference_swept_surface : public swept_surface {};
class surface_curve_swept_surface : public swept_surface {};

}  // namespace krModelDefn
