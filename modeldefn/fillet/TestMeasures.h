#pragma once

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_surface.h"

// A finished fillet measured against its sides by nearest points, whatever its header reports.

namespace msf::test {

// The largest found along one edge of the fillet.
struct EdgeMeasure {
  double gap = 0;
  double sine = 0;       // between the normals
  double curvature = 0;  // difference, across the edge
  int outside = 0;       // samples that lie in no face
};

struct Range {
  double lo = 1e300, hi = 0;

  void widen(double value) {
    lo = std::min(lo, value);
    hi = std::max(hi, value);
  }
};

struct FilletMeasure {
  EdgeMeasure sides[2];
  Range ball;         // distances of five points across from the ball's centre
  Range chord;        // between the contacts
  double length = 0;  // of the edge on side 0

  double gap() const { return std::max(sides[0].gap, sides[1].gap); }
  double sine() const { return std::max(sides[0].sine, sides[1].sine); }
};

// Returns the side's oriented normal.
inline Vector measureContact(const zs_msf_multiSrf* side, const SurfacePoint& own, double tol,
                             EdgeMeasure& worst) {
  double gap = 1e300;
  SurfacePoint foot;
  Vector N;
  bool inFace = false;
  for (const zs_msf_multiSrf_srf* entry : *side) {
    nq_face* face;
    nq_surface* srf;
    double uv[2] = {};
    zs_msf_get_fsrf(entry, &face, &srf);
    rma_clspt_srf(srf, Triple(own.P), 0, uv);
    const SurfacePoint S = evalSurface(srf, uv, 2).value();
    inFace |= !face || zs_msf_f_uv_act(face, uv, 3 * tol);
    if (distance(S.P, own.P) >= gap) continue;
    gap = distance(S.P, own.P);
    foot = S;
    N = orientedNormal(entry, uv).value_or(Vector());
  }
  const Vector crosswise = across(own.Sv, unit(own.Su));
  worst.gap = std::max(worst.gap, gap);
  worst.sine = std::max(worst.sine, sineBetween(N, unit(cross(own.Su, own.Sv))));
  worst.curvature =
      std::max(worst.curvature, std::abs(own.normalCurvature(crosswise, N).value_or(0) -
                                         foot.normalCurvature(crosswise, N).value_or(0)));
  worst.outside += !inFace;
  return N;
}

// `radius` places the ball's centre above the contact on side 0.
inline FilletMeasure measure(const zs_msf_header* header, double radius, int samples = 53) {
  FilletMeasure m;
  for (const nq_srfs* member : nqi::Ring(header->filSrf->first)) {
    const SurfaceDomain domain = surfaceDomainOf(member->srf);
    const auto at = [&](int i, double across) {
      const double uv[] = {domain.u.clamp(domain.u.at(double(i) / samples)), domain.v.at(across)};
      return evalSurface(member->srf, uv, 2).value();
    };
    for (int i = 0; i <= samples; ++i) {
      const Vector N = measureContact(header->multiSrf[0], at(i, 0), header->dist_tol, m.sides[0]);
      measureContact(header->multiSrf[1], at(i, 1), header->dist_tol, m.sides[1]);
      for (int j = 0; j <= 4; ++j)
        m.ball.widen(distance(at(i, j / 4.0).P, at(i, 0).P + radius * N));
      m.chord.widen(distance(at(i, 0).P, at(i, 1).P));
      if (i > 0) m.length += distance(at(i, 0).P, at(i - 1, 0).P);
    }
  }
  return m;
}

}  // namespace msf::test
