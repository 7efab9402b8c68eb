#pragma once

#include "modeldefn/surfaces/spine_surface.h"

namespace krModelDefn {

// A strip that stands across a support surface. Each section is straight and runs from halfway
// between the spine and its foot on the support, through the foot at v = 0.5, as far again. The
// radius is only kept. It can't be fitted.
class blend_bound_surface : public spine_surface {
 public:
  blend_bound_surface(kr::Reference<surface> support, kr::Reference<curve> spine,
                      kr::Reference<positive_length_measure> radius)
      : spine_surface(std::move(spine), std::move(radius)), m_support(*this, std::move(support)) {}

  const surface* getSupportSurface() const { return m_support.get(); }
  const curve* getSpineCurve() const { return m_spine.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  section_point evalSection(double u, double v) const override;
  double guessV(const krLinear::Point&, double) const override { return 0.5; }
  bool fitSurface(surface_fitter&) const override { return false; }

  part<surface, forwarding::values> m_support;
};

}  // namespace krModelDefn
