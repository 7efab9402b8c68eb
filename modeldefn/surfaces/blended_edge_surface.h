#pragma once

#include "modeldefn/surfaces/spine_surface.h"

namespace krModelDefn {

struct ball_position;

// What a ball sweeps whose centre runs along the spine: arcs of its radius from the nearest point
// of side 0, at v = 0, to that of side 1. Each side is a surface or a curve. Parameters are
// clamped.
class blended_edge_surface : public spine_surface {
 public:
  template <class Side0, class Side1>
  blended_edge_surface(kr::Reference<Side0> side0, kr::Reference<Side1> side1,
                       kr::Reference<curve> spine, kr::Reference<positive_length_measure> radius)
      : spine_surface(std::move(spine), std::move(radius)) {
    setSide(0, side0.get());
    setSide(1, side1.get());
  }

  // For each side one of the two is null.
  const curve* getAdjacentCurve0() const { return m_curves[0].get(); }
  const curve* getAdjacentCurve1() const { return m_curves[1].get(); }
  const surface* getAdjacentSurface0() const { return m_surfaces[0].get(); }
  const surface* getAdjacentSurface1() const { return m_surfaces[1].get(); }
  const curve* getSpine() const { return m_spine.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  void setSide(int i, curve* side) { m_curves[i].set(*this, side); }
  void setSide(int i, surface* side) { m_surfaces[i].set(*this, side); }
  ball_position ballAt(double u) const;
  section_point evalSection(double u, double v) const override;
  double guessV(const krLinear::Point& p, double u) const override;
  // Never exact. False for degrees below 3 in u, below 2 in v or above 32.
  bool fitSurface(surface_fitter& fitter) const override;

  part<curve, forwarding::values> m_curves[2];
  part<surface, forwarding::values> m_surfaces[2];
};

}  // namespace krModelDefn
