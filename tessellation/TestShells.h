#pragma once

#include <numbers>
#include <vector>

#include "krLinear/Point.h"
#include "krNQ/NQShared.h"
#include "krNQ/Owned.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "tessellation/TessellationProperties.h"

// Curves, surfaces and shells for tests and benchmarks.
namespace krTess::test {

using Shell = krNQ::NQSharedHandle<nq_shell>;
using Polygon = std::vector<krLinear::Point2>;

inline constexpr double kPi = std::numbers::pi;
inline constexpr double kOrigin[] = {0, 0, 0}, kZAxis[] = {0, 0, 1};

inline TessellationProperties adaptive(double deviation, double degrees = -1) {
  TessellationProperties properties(TessellationProperties::kTessellationOn);
  properties.setChordalDeviation(deviation);
  properties.setNormalTolerance(degrees);
  return properties;
}

inline TessellationProperties fixed(int sampleType, int count) {
  TessellationProperties properties(TessellationProperties::kTessellationOn);
  properties.setIsAdaptive(false);
  properties.setSampleType(TessellationProperties::sampleType(sampleType));
  properties.setNumSamples(count);
  return properties;
}

// Clamped; `knots` are those of the domain, inner ones as often as they count.
inline krNQ::nqCompactSpline spline(int degree, const std::vector<double>& knots,
                                    const Polygon& points, int dim = 3) {
  const int n = int(knots.size()) - 1;
  krNQ::nqCompactSpline s(n, degree, 0, dim, false);
  for (int i = -degree; i <= n + degree; ++i) s.knots[i] = knots[std::clamp(i, 0, n)];
  for (int i = 0; i < n + degree; ++i)
    s.cvs[i * dim] = points[i].x, s.cvs[i * dim + 1] = points[i].y;
  return s;
}

// Counter-clockwise.
inline nq_spline* circle(const krLinear::Point2& centre, double radius, int dim) {
  const double c[] = {centre.x, centre.y, 0}, start[] = {centre.x + radius, centre.y, 0};
  return nq_bs_carc_ang(c, kZAxis, radius, start, 0, 2 * kPi, dim);
}

inline nq_surface* sphere(double radius) {
  int error;
  return nq_srf_sph(kOrigin, radius, &error);
}

inline nq_surface* torus(double ringRadius, double tubeRadius) {
  int error;
  return nq_srf_tor(kOrigin, kZAxis, ringRadius, tubeRadius, &error);
}

inline krNQ::nqCompactSurface compact(nq_surface* surface) {
  return krNQ::nqCompactSurface(krNQ::NQSharedHandle<nq_surface>(surface).get());
}

// Over the unit square of x and y, with height(i, j) for the control points.
template <class Height>
krNQ::nqCompactSurface terrain(int degree, int spans, Height height) {
  krNQ::nqCompactSurface s(spans, spans, degree, degree, 0, 0, 3, false);
  for (int i = -degree; i <= spans + degree; ++i)
    s.knotsU[i] = s.knotsV[i] = std::clamp(double(i) / spans, 0.0, 1.0);
  const auto place = [&](int i) {  // so that x = u and y = v
    double sum = 0;
    for (int k = 0; k < degree; ++k) sum += s.knotsU[i - k];
    return sum / degree;
  };
  for (int i = 0; i < spans + degree; ++i) {
    for (int j = 0; j < spans + degree; ++j) {
      double* p = s.cvs + i * s.strideU + j * s.strideV;
      p[0] = place(i), p[1] = place(j), p[2] = height(i, j);
    }
  }
  return s;
}

inline krNQ::nqCompactSurface unitSquare(double z = 0) {
  return terrain(1, 1, [z](int, int) { return z; });
}

inline krNQ::nqCompactSurface hills(int spans = 5) {
  return terrain(3, spans,
                 [](int i, int j) { return 0.1 * std::sin(1.3 * i) * std::cos(0.9 * j); });
}

// About a slanted axis: a disc, a cylinder and a cone, and when `closed` the way back on the axis.
inline krNQ::nqCompactSurface turnedHouse(double scale, bool closed) {
  const krLinear::Normal axis(1, 2, 3), out(axis.orthogonalVector());
  const krLinear::Point foot(51 * scale, -62 * scale, 73 * scale);
  const Polygon corners = {{0, 0}, {30, 0}, {30, 50}, {0, 70}, {0, 0}};
  krNQ::nqCompactSpline profile(3 + closed, 1, 0, 3, false);
  for (int i = -1; i <= profile.n + 1; ++i) profile.knots[i] = i;
  for (int i = 0; i <= profile.n; ++i) {
    const krLinear::Point corner = foot + (out * corners[i].x + axis * corners[i].y) * scale;
    std::copy_n(&corner.x, 3, profile.cvs + 3 * i);
  }
  krNQ::OwnedSurface turned;
  NQI_createSurfaceRevolution(krNQ::OwnedSpline(profile.toNQ()), &foot.x, &axis.x, 0, 2 * kPi, 1e-3,
                              3, 0, 1, turned.address());
  return krNQ::nqCompactSurface(turned);
}

// The straight sides of a closed polygon in (u, v).
inline std::vector<nq_spline*> sidesOf(const Polygon& corners) {
  std::vector<nq_spline*> sides;
  for (std::size_t i = 0; i < corners.size(); ++i)
    sides.push_back(nq_bs_line_t2pt(0, 1, &corners[i].x, &corners[(i + 1) % corners.size()].x, 2));
  return sides;
}

inline std::vector<nq_spline*> roundHole(const krLinear::Point2& centre, double radius) {
  nq_spline* curve = circle(centre, radius, 2);
  nq_bs_rev_dir(curve);
  return {curve};
}

inline const Polygon kWholeSquare = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

// Puts a shell together face by face. It takes over all that it is given.
class ShellBuilder {
 public:
  const Shell shell = nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr);

  nq_face* addFace(nq_surface* surface, bool reversed = false) {
    nq_face* last = shell->face ? shell->face->prev : nullptr;
    nq_face* face = nq_bld_face(nullptr, last, shell.get(), surface, reversed, 0, nullptr);
    if (!last) shell->face = face;
    return face;
  }

  // Free edges along (u, v) curves; each gets a curve in space with the same knots.
  static std::vector<nq_tedge*> addLoop(nq_face* face, const std::vector<nq_spline*>& curves) {
    nq_boundary* last = face->bnd ? face->bnd->prev : nullptr;
    nq_boundary* loop = nq_bld_bnd(nullptr, last, face, last != nullptr, nullptr);
    if (!last) face->bnd = loop;
    std::vector<nq_tedge*> edges;
    for (nq_spline* uv : curves) {
      edges.push_back(nq_bld_te(nullptr, edges.empty() ? nullptr : edges.back(), loop,
                                nq_crv_bs(lifted(uv, face->srf)), NQ_tol_dist, 0, -1, 0,
                                nq_crv_bs(uv), NQ_tol_dist, nullptr));
    }
    loop->te = edges.front();
    return edges;
  }

  // The second edge gives up its curve in space.
  static void join(nq_tedge* first, nq_tedge* second, bool opposite) {
    nq_delete(&second->crv);
    first->twin = second, second->twin = first;
    second->rev = opposite;
  }

 private:
  // The image of the control points: exact on planes.
  static nq_spline* lifted(const nq_spline* uv, const nq_surface* surface) {
    const krNQ::nqCompactSpline flat(uv);
    krNQ::nqCompactSpline curve(flat.n, flat.deg, 0, 3, flat.rational);
    std::copy_n(flat.knots - flat.deg, flat.getNumKnots(), curve.knots - curve.deg);
    for (int i = 0; i < flat.getNumCVs(); ++i) {
      const double* p = flat.cvs + i * flat.cvSize;
      nq_eval2_0(p[0], p[1], surface, curve.cvs + i * curve.cvSize);
      if (flat.rational) curve.cvs[i * curve.cvSize + 3] = p[2];
    }
    return curve.toNQ();
  }
};

// Two faces on the unit square with the same loops, joined along all of them: a closed shell,
// whatever the loops are like. Face 0 bulges upwards, face 1 is flat and looks down.
template <class MakeLoops>
Shell pillow(MakeLoops makeLoops) {
  ShellBuilder builder;
  const auto bulge = [](int i, int j) { return i % 3 && j % 3 ? 0.02 * (i + j) : 0; };
  nq_face* top = builder.addFace(terrain(3, 1, bulge).toNQ());
  nq_face* bottom = builder.addFace(unitSquare().toNQ(), true);
  const std::vector<std::vector<nq_spline*>> upper = makeLoops(), lower = makeLoops();
  for (std::size_t i = 0; i < upper.size(); ++i) {
    const auto own = builder.addLoop(top, upper[i]), other = builder.addLoop(bottom, lower[i]);
    for (std::size_t k = 0; k < own.size(); ++k) builder.join(own[k], other[k], false);
  }
  return builder.shell;
}

// A plate of any outline, `height` thick, with a round hole in the middle. Faces: top, bottom, one
// for each side, and the wall of the hole, which has a seam.
template <class MakeOutline>
Shell drilled(MakeOutline makeOutline, double height, double radius) {
  ShellBuilder builder;
  const krLinear::Point2 centre(0.5, 0.5);
  nq_face* top = builder.addFace(unitSquare(height).toNQ());
  nq_face* bottom = builder.addFace(unitSquare().toNQ(), true);
  const auto topRim = builder.addLoop(top, makeOutline());
  const auto bottomRim = builder.addLoop(bottom, makeOutline());
  const auto topHole = builder.addLoop(top, roundHole(centre, radius));
  const auto bottomHole = builder.addLoop(bottom, roundHole(centre, radius));

  // Its edges: below, at the end, above, at the start.
  const auto addWall = [&](nq_tedge* below, nq_tedge* above) {
    double d[2];
    nq_domain(below->crv, d);
    nq_face* wall = builder.addFace(nq_srf_extr_bs(below->crv->first, kZAxis, height, 0, 1));
    const auto edges = builder.addLoop(wall, sidesOf({{d[0], 0}, {d[1], 0}, {d[1], 1}, {d[0], 1}}));
    builder.join(below, edges[0], false);
    builder.join(above, edges[2], true);
    return edges;
  };
  std::vector<std::vector<nq_tedge*>> sides;
  const std::size_t n = topRim.size();
  for (std::size_t i = 0; i < n; ++i) sides.push_back(addWall(bottomRim[i], topRim[i]));
  for (std::size_t i = 0; i < n; ++i) builder.join(sides[i][1], sides[(i + 1) % n][3], true);
  const auto wall = addWall(bottomHole[0], topHole[0]);
  builder.join(wall[1], wall[3], true);
  return builder.shell;
}

// With the unit square as its outline.
inline Shell drilledPlate(double height, double radius) {
  return drilled([] { return sidesOf(kWholeSquare); }, height, radius);
}

}  // namespace krTess::test
