#include "modeldefn/surfalign/curvefit/ArcLength.h"

#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "modeldefn/surfalign/rows/BasisModes.h"

using namespace surfalign;

void zs_bs_adjust_CVs_to_arclen(nq_spline* bs, int iterations) {
  if (!isSound(bs) || pointCount(bs) < 4 || iterations <= 0) return;
  nq_bs_mek(bs, 0);  // only then are the ends the control points that stay
  const BasisModes modes(bs);
  const ArcLengthMap lengths(bs);
  std::vector<Vec> targets;
  for (double t : modes.parameters())
    targets.push_back(pointAt(bs, lengths.parameterAt(domainOf(bs).fractionOf(t))));

  std::vector<Vec> polygon = controlPoints(bs);
  for (int round = 0; round < iterations; ++round)
    modes.pull(polygon, [&](int k, const Vec& point) { return targets[k] - point; });
  setControlPoints(bs, polygon);
}
