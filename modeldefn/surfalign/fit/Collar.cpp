/*
 * Builds a narrow strip along a row of boundary points, to continue a neighbour with its tangent
 * plane or also its curvature. The input is checked first, and chord lengths along the points
 * become parameters from 0 to 1. Each point then yields a cross section whose control points are
 * the targets for the rows of the surface. A ruled surface between the first and last section is
 * the start, which the edge strip fit moves and refines towards these targets.
 */
#include "modeldefn/surfalign/fit/Collar.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/fit/EdgeStrip.h"

using namespace surfalign;

namespace {

struct Boundary {
  int n;
  const double *const *points, *const *normals, *const *crossDirs;
  const double* curvatures;

  // The order of the checks matters: the count and each array are tested before anything is read
  // through them. Curvatures are looked at only for continuity 2, so they may be null for 1.
  bool complete(int continuity) const {
    if (n < 2 || (continuity == 2 && !curvatures)) return false;
    for (const double* const* vectors : {points, normals, crossDirs})
      if (!vectors ||
          !std::all_of(vectors, vectors + n, [](const double* v) { return v && isFinite(Vec(v)); }))
        return false;
    return continuity == 1 ||
           std::all_of(curvatures, curvatures + n, [](double k) { return std::isfinite(k); });
  }

  std::vector<double> lengthsFromStart() const {
    std::vector<double> lengths{0};
    for (int i = 1; i < n; ++i)
      lengths.push_back(lengths.back() + nq_v_dist(points[i - 1], points[i], 3));
    return lengths;
  }
};

// The control points of the cross sections: segments, or parabolas with the apex on the boundary.
void addSections(const Boundary& boundary, int continuity, double width, StripTarget& target) {
  target.rows.resize(continuity + 1);
  for (int i = 0; i < boundary.n; ++i) {
    const Vec point(boundary.points[i]), normal = unit(Vec(boundary.normals[i]));
    // The part of the direction along the normal is taken out before scaling, so that the strip
    // leaves within the tangent plane and has the full width.
    const Vec way = width * unit(across(Vec(boundary.crossDirs[i]), normal));
    target.normals.push_back(normal);
    target.rows[0].push_back(point);
    target.rows[1].push_back(point + way / continuity);
    // A parabola's curvature at its start is half the rise of its third point over the squared
    // first leg. With width 2 and curvature 0.1 the leg is 1 and the rise 0.2, which gives 0.1
    // again.
    if (continuity == 2)
      target.rows[2].push_back(point + way + boundary.curvatures[i] * width * width / 2 * normal);
  }
}

// Ruled between the first and the last section.
OwnedSurface startSurface(const StripTarget& target, int degree, int spans) {
  const int rows = int(target.rows.size());
  OwnedSurface surface(
      nq_bld_srf_uv_bs(3, uniformSpline(degree, spans), uniformSpline(rows - 1, 1)));
  const krNQ::SplineBasis basis(surface, 0);
  const ControlNet net(surface);
  for (int i = 0; i < basis.count(); ++i)
    for (int j = 0; j < rows; ++j)
      store(mix(target.rows[j].front(), target.rows[j].back(), basis.greville(i)), net.at(i, j));
  // At Greville parameters the mix gives rows that run straight and evenly in u.
  return surface;
}

}  // namespace

int zs_collar_srf(int continuity, int degree, double distTol, double angleTol, double carried,
                  int spans, int spanLimit, int passes, double widthFactor, int n,
                  const double* const* points, const double* const* normals,
                  const double* const* crossDirs, const double* curvatures, nq_surface** result,
                  double* maxDist, double* maxAngle, double* carriedOut) {
  // Without a place for every output nothing is written; after this, each early return leaves null
  // and -1 behind.
  if (!result || !maxDist || !maxAngle || !carriedOut) return -1;
  *result = nullptr;
  *maxDist = *maxAngle = *carriedOut = -1;
  const Boundary boundary{n, points, normals, crossDirs, curvatures};
  if (spanLimit < 0 || (continuity != 1 && continuity != 2) || !boundary.complete(continuity) ||
      !std::isfinite(widthFactor) || std::isnan(distTol + angleTol))
    return -1;
  StripTarget target{boundary.lengthsFromStart(), {}, {}, distTol, angleTol};
  const double length = target.parameters.back();
  // Put this way round, the test refuses a length that is not a number too, before it is divided
  // by.
  if (!(length > NQ_tol_dist)) return -1;
  for (double& t : target.parameters) t /= length;
  addSections(boundary, continuity, widthFactor * length, target);

  OwnedSurface collar = startSurface(target, degree, spans);
  const StripDeviation deviation =
      zs_fit_srf_edge_strip(0, collar, target, {.passes = passes, .spanLimit = spanLimit});
  reclassify(collar);
  *result = collar.release();
  *maxDist = deviation.distance;
  *maxAngle = deviation.angle;
  // A distance of -1 means that no pass measured anything, and then `carried` isn't handed on
  // either.
  if (deviation.distance >= 0) *carriedOut = carried;
  return deviation.within;
}
