#include "modeldefn/fillet/rolling/SetUpQueries.h"

#include <limits>

#include "modeldefn/fillet/sections/ContactSolve.h"
#include "modeldefn/nqvalues/UsualTolerance.h"

using namespace msf;

namespace {

constexpr double kMostBoxGaps = 1000;  // the largest radius tried

// A side's surface in the middle of its domain.
struct Middle {
  const nq_surface* srf;
  int sign;
  double uv[2];
  Vector P, N;
};

std::optional<Middle> middleOf(const zs_msf_multiSrf_srf* entry) {
  const SurfaceDomain domain = surfaceDomainOf(entry->srf);
  const double uv[] = {domain.u.middle(), domain.v.middle()};
  const auto N = orientedNormal(entry, uv);
  if (!N) return std::nullopt;
  return Middle{surfaceOf(entry),
                zs_msf_get_fsrf(entry, nullptr, nullptr),
                {uv[0], uv[1]},
                evalSurface(entry->srf, uv, 0)->P,
                *N};
}

// The steps to a ball in the plane half way between the middles; 0 when there is none.
int zs_msf_ball_centre_on_offsets(Middle a, Middle b, double r) {
  Vector axis = cross(a.N, b.N);
  if (!makeUnit(axis)) return 0;
  Walker sides[] = {{a.srf, a.sign, a.uv}, {b.srf, b.sign, b.uv}};
  return std::max(
      0, zs_msf_x_sspl_off_it(sides[0].data(), sides[1].data(), a.sign, b.sign, r,
                              Triple((a.P + b.P) / 2), Triple(axis), Triple(), contactTolerance()));
}

int zs_msf_srf_pair_guess_side(Middle a, Middle b, int* f0, int* f1) {
  const double heights[] = {(b.P - a.P) * a.N / 2, (a.P - b.P) * b.N / 2};
  const bool turned[] = {heights[0] < -NQ_tol_dist, heights[1] < -NQ_tol_dist};
  if (turned[0]) a.sign = -a.sign;
  if (turned[1]) b.sign = -b.sign;
  const double r0 = std::abs(heights[0]), r1 = std::abs(heights[1]);
  for (double r : {(r0 + r1) / 2, r0, r1})
    if (const int steps = zs_msf_ball_centre_on_offsets(a, b, r)) {
      *f0 = turned[0];
      *f1 = turned[1];
      return steps;
    }
  return 0;
}

bool ballFits(const zs_msf_header* header, double r) {
  for (const zs_msf_multiSrf_srf* entry : *header->multiSrf[0]) {
    const auto a = middleOf(entry);
    bool partnered = false;
    for (const zs_msf_multiSrf_srf* other : *header->multiSrf[1]) {
      const auto b = middleOf(other);
      partnered = partnered || (a && b && zs_msf_ball_centre_on_offsets(*a, *b, r));
    }
    if (!partnered) return false;
  }
  return true;
}

Vector boxCentre(const zs_msf_multiSrf_srf* entry) {
  const nq_mmbox* box = nq_box(surfaceOf(entry));
  return box ? (Vector(box->min) + Vector(box->max)) / 2 : Vector();
}

// How far the loneliest surface of side 0 is from side 1.
double zs_msf_multiSrf_box_gap(const zs_msf_header* header) {
  double widest = 0;
  for (const zs_msf_multiSrf_srf* entry : *header->multiSrf[0]) {
    double nearest = std::numeric_limits<double>::max();
    for (const zs_msf_multiSrf_srf* other : *header->multiSrf[1])
      nearest = std::min(nearest, distance(boxCentre(entry), boxCentre(other)));
    widest = std::max(widest, nearest);
  }
  return widest;
}

}  // namespace

int zs_msf_guess_multisrfs_side(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                                nq_ob* const* srfs1, const int* flips1, int* f0, int* f1) {
  if (!f0 || !f1) return 0;
  *f0 = *f1 = 0;
  if (!srfs0 || !flips0 || !srfs1 || !flips1) return 0;
  const auto middle = [](nq_ob* object, int flip) {
    zs_msf_multiSrf_srf entry;
    entry.srf = object;
    entry.flip = flip;
    return middleOf(&entry);
  };
  for (int i = 0; i < nsrf0; ++i)
    for (int j = 0; j < nsrf1; ++j) {
      const auto a = middle(srfs0[i], flips0[i]), b = middle(srfs1[j], flips1[j]);
      if (const int found = a && b ? zs_msf_srf_pair_guess_side(*a, *b, f0, f1) : 0) return found;
    }
  return 0;
}

double zs_msf_find_radius(const zs_msf_header* header) {
  if (!header || !header->multiSrf[0] || !header->multiSrf[1]) return -1;
  const double small = 100 * usualTolerance(), least = usualTolerance() / 10;
  const double gap = std::max(zs_msf_multiSrf_box_gap(header), small);
  if (!std::isfinite(kMostBoxGaps * gap)) return -1;
  const auto inRange = [&](double r) { return r > least && r < kMostBoxGaps * gap; };
  const auto lastFitting = [&](double r, double factor) {
    while (inRange(r * factor) && ballFits(header, r * factor)) r *= factor;
    return r;
  };
  if (ballFits(header, small)) return (small + lastFitting(small, 2)) / 2;
  for (double factor : {0.5, 2.0})
    for (double r = gap; inRange(r); r *= factor)
      if (ballFits(header, r)) return (lastFitting(r, 0.5) + lastFitting(r, 2)) / 2;
  return -1;
}
