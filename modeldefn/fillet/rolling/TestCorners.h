#pragma once

#include <vector>

#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/TestMeasures.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"
#include "nq/nq_topo.h"

// Pairs of sides for the tests of rolling fillets.

namespace msf::test {

constexpr double kTol = 1e-3, kAngleTol = 0.2 * kDegree;

// Two sides, and the header of a fillet between them.
struct Corner {
  std::vector<shapes::Owned<nq_ob>> owned;
  std::vector<nq_ob*> srfs[2];
  std::vector<int> flips[2];
  OwnedHeader header;

  void add(int side, nq_ob* object, int flip = 0) {
    owned.emplace_back(object);
    srfs[side].push_back(object);
    flips[side].push_back(flip);
  }
  RollingInput input(double radius) const {
    const auto side = [&](int i) {
      return SideInput{int(srfs[i].size()), srfs[i].data(), flips[i].data()};
    };
    return {{side(0), side(1)}, 0, kTol, kAngleTol, {radius}};
  }
  // Calls an entry point with the header.
  template <class Entry, class Input>
  int run(Entry entry, const Input& in) {
    zs_msf_header* address = header.release();
    const int result = entry(in, &address);
    header.reset(address);
    return result;
  }
  int roll(const RollingInput& in) { return run(rollingFillet, in); }
  const nq_surface* fillet() const { return header->filSrf->first->srf; }
  Vector at(double along, double across) const {
    const SurfaceDomain domain = surfaceDomainOf(fillet());
    const double uv[] = {domain.u.clamp(domain.u.at(along)), domain.v.at(across)};
    return evalSurface(fillet(), uv, 0)->P;
  }
};

inline nq_surface* parallelogram(const Vector& P, const Vector& U, const Vector& V) {
  return nq_srf_pln(Triple(P), Triple(P + U), Triple(P + V));
}

// Half planes, 40 wide, that meet in the x axis from 0 to 30 and open by that angle from y to z.
inline Corner wedge(double degrees = 90) {
  Corner c;
  const Vector up(0, std::cos(degrees * kDegree), std::sin(degrees * kDegree));
  c.add(0, parallelogram({}, {30, 0, 0}, {0, 40, 0}));
  c.add(1, parallelogram({}, {30, 0, 0}, 40 * up), 1);
  return c;
}

// A cylinder of radius 10 about z that stands on a square face.
inline Corner boss() {
  Corner c;
  c.add(0, nq_face_srf(plane().release()));
  const Spline circle(
      nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({1, 0, 0}), 0, 360 * kDegree, 3));
  c.add(1, nq_face_srf(nq_srf_extr_bs(circle, Triple({0, 0, 1}), 20, 0, 1)));
  return c;
}

// A floor in two surfaces and a wall through it in three, both doubly curved.
inline Corner curvedCorner(double scale = 1, const Vector& shift = {}) {
  Corner c;
  for (int side : {0, 1}) {
    nq_surface* rest = nq_bld_srf(3, 1, 1, 3, 3, 0);
    int i = 0;
    for (nq_snd* row = rest->first; row; row = row->nu, ++i) {
      int j = 0;
      for (nq_snd* node = row; node; node = node->nv, ++j) {
        const double bump = 3 * std::sin(1.3 * i + 1.1 * j + 2 * side), s = 10.0 * j - 12;
        const Vector P = side ? Vector(15.0 * i - 2, bump, s) : Vector(14.0 * i, s, bump);
        store(scale * P + shift, node->crd);
      }
    }
    for (double u : side ? std::vector{0.7, 0.3} : std::vector{0.5}) {
      nq_surface* upper = nullptr;
      nq_srf_div(u, 1, &rest, &upper);
      c.add(side, upper, side);
    }
    c.add(side, rest, side);
  }
  return c;
}

}  // namespace msf::test
