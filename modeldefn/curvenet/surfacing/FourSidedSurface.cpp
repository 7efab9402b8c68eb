/*
 * Builds a simple surface from a face's four sides, and from it a number for how curved the face
 * is and a ribbon along one side. Each of the two builds the surface anew and frees it; nothing is
 * stored in the face.
 */
#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/EdgeStrip.h"
#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

OwnedSpline splineOf(const CNetEdge& edge) {
  std::vector<OwnedSpline> pieces;
  for (const CNetNetworkSegment* segment : edge.SegmentList())
    pieces.emplace_back(nq_bs_copy(segment->Spline()));
  return joinSplines(std::move(pieces));
}

// Only the part of the second derivative across the tangent bends the curve. On a circle of radius
// 2 run by angle both derivatives have length 2, which gives 2 / 4 = 0.5.
double curvature(const Vec& first, const Vec& second) {
  const double speed2 = first.length2();
  return speed2 > NQ_tol_mach10 ? across(second, unit(first)).length() / speed2 : 0;
}

}  // namespace

// The caller owns the result, which is null when the last side can't be joined.
nq_surface* CNetFace::Build4SidedSurface() const {
  nq_surface* surface = nullptr;
  const OwnedSpline left = splineOf(*Edge(3));
  if (left)
    NQI_createBoundarySurface(splineOf(*Edge(0)), splineOf(*Edge(1)), splineOf(*Edge(2)), left, 0,
                              0, &surface);
  return surface;
}

double CNetFace::AssignComplexityNum() const {
  const OwnedSurface surface(Build4SidedSurface());
  if (!surface) return 0;
  double sum = 0;
  for (double u : {0.25, 0.75})
    for (double v : {0.25, 0.75}) {
      const SurfacePoint at = evaluate(surface, u, v, 2);
      double k1 = 0, k2 = 0;
      nq_curva_srf(u, v, surface, &k1, &k2);
      // On a cylinder of radius 2 with lines along and around it, each point adds 0 + 0.5 + 0.5 +
      // 0 = 1, and the result is 4 / 12.
      sum += curvature(at.Su, at.Suu) + curvature(at.Sv, at.Svv) + std::abs(k1) + std::abs(k2);
    }
  return sum / 12;  // the principal curvatures of a point count as one
}

nq_surface* CNetFace::EdgeToRibbonSrf(int side, bool tilt, const Vec& point,
                                      const Vec& normal) const {
  OwnedSurface ribbon = ExtractEdgeStrip(OwnedSurface(Build4SidedSurface()), side);
  if (ribbon && tilt) AlignStripToNormal(ribbon, footOn(ribbon, point)[0], normal);
  return ribbon.release();
}

}  // namespace krModeling
