#pragma once

#include <vector>

#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/fit/surface_curve_projector.h"

namespace krModelDefn {

// Takes one loop of a face from space into the (u, v) of its patch, and mends its gaps on the way.
// Curves come in the order and direction of the loop. None is ever changed: one that has to move is
// replaced in its list. The calls follow each other as they stand here.
class brep_project_edge_loop {
 public:
  using curve_list = std::vector<kr::Reference<b_spline_curve>>;

  // The loop borrows the projector, which must have a patch, and that patch's poles.
  brep_project_edge_loop(surface_curve_projector& projector, const std::vector<impl::pole>& poles,
                         double fitTolerance, double faceSize)
      : m_projector(projector),
        m_patch(*projector.getSurface()),
        m_poles(poles),
        m_fitTolerance(fitTolerance),
        m_mostRepair(std::max(10 * fitTolerance, faceSize / 100)) {}

  // Moves the ends at each joint to their middle, or to a pole within the tolerance. A curve that
  // lies wholly at a pole becomes null, and the caller must remove it.
  void cleanup3DLoop(curve_list& curves);
  double getFitTolerance() const { return m_fitTolerance; }
  bool is3DLoopClosed() const { return m_biggestGap == 0; }
  // The farthest that an end has moved, if that is more than half the tolerance; else 0.
  double getBiggestGap() const { return m_biggestGap; }

  // `originals` are the curves before the clean-up. For `trustDirection` see brep_resolve_seam.
  bool project(const curve_list& curves, const curve_list& originals, bool trustDirection,
               curve_list& uvCurves);
  // A curve in (u, v) is far off its edge, the edge far off the surface, or an edge is lacking.
  bool hasStrayed() const { return m_hasStrayed || m_biggestGap > m_mostRepair; }
  // Closes the gaps that are too small for a line.
  static void cleanup2DLoop(curve_list& uvCurves);
  // Bridges gaps with lines, which get -1 in `curveIndex`, a list beside the curves. Along a side
  // of the domain it does so, with `ccwCheck`, only counter-clockwise. False if a gap is left.
  bool createClosedUVLoop(curve_list& uvCurves, std::vector<int>& curveIndex, bool ccwCheck) const;

  // For a loop that was given in (u, v): closes its gaps, but not those at poles and across seams.
  static void cleanupPCurveLoop(const surface& basis, curve_list& uvCurves);

 private:
  kr::Reference<b_spline_curve> intoDomain(kr::Reference<b_spline_curve> uv,
                                           double tolerance) const;
  bool strays(const b_spline_curve& uv, const b_spline_curve& inSpace, bool missed,
              double tolerance) const;
  bool isBridgeable(const krLinear::Point& from, const b_spline_curve& next, bool isAlone,
                    bool ccwCheck) const;
  kr::Reference<b_spline_curve> bridge(const krLinear::Point& from,
                                       const krLinear::Point& to) const;

  surface_curve_projector& m_projector;
  const b_spline_surface& m_patch;
  const std::vector<impl::pole>& m_poles;
  const double m_fitTolerance;
  const double m_mostRepair;  // files are careless, but what is farther off makes another face
  double m_biggestGap = 0;
  bool m_hasStrayed = false;
};

}  // namespace krModelDefn
