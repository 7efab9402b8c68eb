/*
 * Turns a surface back into sections and fits a new one through them. A caller picks the places
 * with zs_msf_refit_n_xses() and samplesInU(), makes a header, adds a section for each place, and
 * gets the result from fitAndTake(), which leaves the header without surfaces.
 */
#include "modeldefn/fillet/extend/Resample.h"

#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// The caller's array needs room for 3 * kMostSectionPoints numbers; longer curves are refused
// before anything is copied.
int zs_msf_srf_iso_u_cvs(const nq_surface* srf, double u, double* cvs) {
  const krNQ::OwnedSpline curve(nq_bs_srf_u(u, srf, nullptr));
  if (!curve || curve->rat || curve->deg + curve->n > msf::kMostSectionPoints) return 0;
  for (const nq_cnd* node = curve->first; node; node = node->next, cvs += 3)
    nq_V_copy(node->crd, cvs, 3);
  return curve->deg + curve->n;
}

int zs_msf_refit_n_xses(const nq_surface* srf, int degree) {
  constexpr double kMostWidths = 1000;  // a surface may have no width at all
  double length, width;
  zs_msf_get_srf_len(srf, &length, &width);
  // The comparison is false for a width of 0, so there is no division by it. With 4 spans, degrees
  // of 3 and 5 widths, the result is the largest of 24, 40 and 10.
  const int widths = int(length < kMostWidths * width ? length / width : kMostWidths);
  return std::max({(srf->degu + degree) * nq_n_spu_in_srf(srf), 8 * widths, 10});
}

namespace msf {

std::vector<double> samplesInU(const nq_surface* srf, int count, int perSpan) {
  const std::vector<double> knots = distinctKnotsInU(srf);
  const double step = (knots.back() - knots.front()) / count;
  std::vector<double> samples;
  // Each span adds its start but not its end, so no knot comes twice. Knots 0, 1, 10 with a count
  // of 10 and 2 per span give 2 + 9 samples and the last knot.
  for (size_t i = 1; i < knots.size(); ++i) {
    const Interval span{knots[i - 1], knots[i]};
    const int steps = std::max(perSpan, int(span.length() / step));
    for (int j = 0; j < steps; ++j) samples.push_back(span.at(double(j) / steps));
  }
  samples.push_back(knots.back());
  return samples;
}

// The surface is only borrowed, so it has to outlive the header.
OwnedHeader headerForSections(int degree, nq_surface* srf, double dist_tol, double angle_tol) {
  // Without rails the type only tells the degree.
  const int type =
      degree < 3 ? zs_msf_get_freeform_xsectType(0, degree - 1, 0) : arcOfDegree(degree);
  OwnedHeader header(zs_msf_header_bld(kFreeRails, dist_tol, angle_tol, type, nullptr, 0));
  if (srf)
    for (int side : {0, 1}) zs_msf_add_srf_to_multiSrf(header.get(), srf, side, kBorrowed, 0);
  return header;
}

void addSectionOn(zs_msf_header* header, double u, double v0, double v1, const double* cvs) {
  const double uv0[] = {u, v0}, uv1[] = {u, v1};
  zs_msf_add_xsection(
      header,
      zs_msf_new_xsection(u, -1, zs_msf_deg_from_xsectType(header), header->multiSrf[0]->first,
                          singleSided(header) ? nullptr : header->multiSrf[1]->first, uv0, uv1,
                          nullptr, cvs),
      nullptr);
}

krNQ::OwnedSurface takeSurface(zs_msf_header* header) {
  // The pointer is cleared in the list first, or dropSurfaces() would free the surface that is
  // handed out.
  krNQ::OwnedSurface srf(header->filSrf ? std::exchange(header->filSrf->first->srf, nullptr)
                                        : nullptr);
  dropSurfaces(header);
  return srf;
}

krNQ::OwnedSurface fitAndTake(zs_msf_header* header, const FitOptions& options, int* fit_flag) {
  fitSurfaces(header, options, true, fit_flag);
  return takeSurface(header);
}

// One such side is enough to lift the angle tolerance for the whole section.
double angleToleranceFor(int xsectType, double angle_tol) {
  return zs_msf_q_G0_freeform_xsectType_side(0, xsectType) ||
                 zs_msf_q_G0_freeform_xsectType_side(1, xsectType)
             ? kAnyAngle
             : angle_tol;
}

}  // namespace msf
