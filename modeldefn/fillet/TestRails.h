#pragma once

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/rolling/TestCorners.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/sections/SectionFrame.h"

// Sides with rails on them, for the tests of fillets that follow given curves.

namespace msf::test {

struct RailedCorner : Corner {
  std::vector<Curve> ownedRails;
  std::vector<const nq_curve*> rails[2];
  std::vector<int> railSrfIdx[2];

  RailedCorner() = default;
  explicit RailedCorner(Corner corner) : Corner(std::move(corner)) {}

  void addRail(int side, int index, nq_curve* uv) {
    ownedRails.emplace_back(uv);
    rails[side].push_back(uv);
    railSrfIdx[side].push_back(index);
  }
  SideInput side(int i) const {
    return {int(srfs[i].size()),  srfs[i].data(),       flips[i].data(),
            int(rails[i].size()), railSrfIdx[i].data(), rails[i].data()};
  }
};

// The curved corner with a slanted rail on each side; side 1's is drawn against side 0's.
inline RailedCorner railedCurvedCorner(double scale = 1, const Vector& shift = {}) {
  RailedCorner c(curvedCorner(scale, shift));
  c.addRail(0, 1, uvLine(0.1, 0.7, 0.5, 0.74));
  c.addRail(0, 0, uvLine(0.5, 0.74, 0.9, 0.78));
  c.addRail(1, 0, uvLine(0.9, 0.72, 0.7, 0.74));
  c.addRail(1, 1, uvLine(0.7, 0.74, 0.3, 0.78));
  c.addRail(1, 2, uvLine(0.3, 0.78, 0.1, 0.8));
  return c;
}

// Closed outlines about the origin of a plane, which start at the x axis: in a kink of half a
// degree, in a corner, and in one where they stand still, as those of fonts do.
enum class Outline { kOval, kDrop, kStandingDrop };
inline void addOutline(RailedCorner& c, Outline outline) {
  const double drop[][2] = {{40, 0}, {-40, 50}, {-40, -50}, {40, 0}};
  const double upper[][2] = {{40, 0}, {40, 0}, {-30, 40}, {-30, 0}};
  const double lower[][2] = {{-30, 0}, {-30, -40}, {40, 0}, {40, 0}};
  const auto add = [&](const double(&points)[4][2]) {
    std::vector<std::vector<double>> rows;
    for (const double* P : points) rows.push_back({P[0], P[1]});
    c.addRail(0, 0, nq_crv_bs(shapes::bezier(2, rows).release()));
  };
  if (outline == Outline::kDrop) add(drop);
  if (outline == Outline::kStandingDrop) add(upper), add(lower);
  if (outline != Outline::kOval) return;
  const double half = 89.75 * kDegree, r = 30;
  for (int side : {1, -1})
    c.addRail(0, 0,
              nq_crv_carc_ang(Triple({0, -side * r * std::cos(half), 0}), Triple({0, 0, 1}), r,
                              Triple({side * r * std::sin(half), 0, 0}), 0, 2 * half, 2));
}

// The largest gap and angle between the edges of any surfaces and the header's sides.
inline FilletMeasure measureAgainst(zs_msf_header* header, nq_srfl* surfaces) {
  const ScopedValue own(header->filSrf, surfaces);
  return measure(header, 0);
}

// A floor and a wall as in wedge(), 30 long where they meet. Their ends and the joint of their two
// faces each run off at a slant.
inline Corner slantedCorner() {
  Corner c;
  for (int side : {0, 1}) {
    const Vector out = side ? Vector(0, 0, 20) : Vector(0, 20, 0), X = Vector::xAxis;
    const double x[] = {0, 14, 30}, slants[2][3] = {{6, -5, -8}, {-4, 7, 5}};
    for (int i : {0, 1}) {
      const Spline near(nq_bs_line_t2pt(0, 1, Triple(x[i] * X), Triple(x[i + 1] * X), 3));
      const Spline far(nq_bs_line_t2pt(0, 1, Triple((x[i] + slants[side][i]) * X + out),
                                       Triple((x[i + 1] + slants[side][i + 1]) * X + out), 3));
      c.add(side, nq_face_srf(nq_srf_rule(near, far, 0, 1, 1)), side);
    }
  }
  return c;
}

// How far a control point moves at most between two of a thousand sections.
inline double largestStep(zs_msf_header* header) {
  const Interval range = railDomain(header);
  double largest = 0;
  OwnedSection before = sectionAt(header, range.t0);
  for (int k = 1; k <= 1000; ++k) {
    OwnedSection x = sectionAt(header, range.at(k / 1000.0));
    for (int i = 0; i <= x->deg; ++i)
      largest = std::max(largest, distance(cv(x.get(), 0, i), cv(before.get(), 0, i)));
    before = std::move(x);
  }
  return largest;
}

inline Spline linearLaw(double from, double to) { return nq_bs_line_t2pt(0, 1, &from, &to, 1); }

// Of a list of surfaces, at fractions of its range in u and of v.
inline SurfacePoint pointOn(const nq_srfl* list, double along, double across) {
  const double u = uRangeOf(list).at(along);
  const nq_surface* srf = surfaceNearU(u, list);
  const SurfaceDomain domain = surfaceDomainOf(srf);
  const double uv[] = {domain.u.clamp(u), domain.v.at(across)};
  return evalSurface(srf, uv, 2).value();
}

inline Vector normalOf(const SurfacePoint& S) { return unit(cross(S.Su, S.Sv)); }

}  // namespace msf::test
