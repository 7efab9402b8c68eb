#pragma once

#include "kr/vector.h"
#include "krNQ/NQShared.h"

namespace krModeling {

// Sweeps a rib along one rail or between two, and tells the four boundaries of the last sweep. The
// surface has u along the rails, from the rib on, and v along the rib, from the first rail on. It
// is empty when the sweep fails, and the far rib is then still that of the sweep before.
class Rail {
 public:
  using Curve = krNQ::NQSharedHandle<nq_spline>;
  using Surface = krNQ::NQSharedHandle<nq_surface>;

  // The rail has one end at either end of the rib.
  Surface computeMonoRail(Curve rib, Curve rail);
  // Also gives the lines in (u, v) along rib 1, rail 1, rib 2 and rail 2, each in its curve's
  // direction.
  Surface computeMonoRail(Curve rib, Curve rail, kr::vector<Curve>& param_curves);
  // The rails have one end each at the rib's ends, whichever of them at which.
  Surface computeBiRail(Curve rib, Curve rail1, Curve rail2);

  // What was given is shared, the rest runs the way of the curve across from it.
  Curve getRib1() const { return m_rib1; }
  Curve getRail1() const { return m_rail1; }
  Curve getRail2() const { return m_rail2; }
  Curve getRib2() const { return m_rib2; }

  // Whether b runs less than a right angle off the way of a, where it is nearest to a's start.
  static bool areCurvesParallel(Curve a, Curve b);

  void print() const;  // the ends of the four curves, to standard output

 private:
  Surface computeRail(Curve rib, Curve rail1, Curve rail2);

  Curve m_rib1, m_rail1, m_rail2, m_rib2;
};

}  // namespace krModeling
