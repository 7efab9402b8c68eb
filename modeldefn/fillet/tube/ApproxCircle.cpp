/*
 * Builds polynomial splines that come close to circles, in three ways: from a regular polygon of
 * control points, from the profile that tubes use, and from fixed tables for a single span. The
 * first two return a new spline, while the last fills one the caller may pass in again.
 */
#include "modeldefn/fillet/tube/ApproxCircle.h"

#include <utility>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/tube/TubeProfile.h"
#include "nq/nq_curve.h"

using nqv::Vector;

namespace {

// Multiples of X and Y. The first and last points agree and their neighbours lie on x = 1 to
// either side, so the circle closes without a corner.
constexpr double kQuinticCircle[6][2] = {{1.0, 0.0},
                                         {1.0, 1.61602215433731},
                                         {-2.19293288873176, 2.14322784293644},
                                         {-2.19293288873176, -2.14322784293644},
                                         {1.0, -1.61602215433731},
                                         {1.0, 0.0}};
constexpr double kSepticCircle[8][2] = {{1.0, 0.0},
                                        {1.0, 0.99638097837233},
                                        {-0.158522168185636, 1.87197956234948},
                                        {-1.96197980666138, 1.10772460206363},
                                        {-1.96197980666151, -1.10772460206363},
                                        {-0.158522168185582, -1.87197956234948},
                                        {1.0, -0.99638097837233},
                                        {1.0, 0.0}};

}  // namespace

// The control polygon is a regular n-gon, turned and scaled so that the curve starts on the x axis.
nq_spline* zs_approx_circle_periodic(int dim, int deg, int n, double radius) {
  if (dim != 2 && dim != 3) return nullptr;
  n = std::max(n, 3);
  nq_spline* circle = nq_bld_bs_kn(dim, nullptr, nullptr, 0, std::max(deg, 2), n, 0, 2, 0);
  if (!circle) return nullptr;
  const auto placePolygon = [&](double size, double turn) {
    int i = 0;
    for (nq_cnd* node = circle->first; node; node = node->next, ++i) {
      // The points after the first n repeat those at the start, which closes the curve.
      const double angle = 2 * std::numbers::pi * (i % n) / n + turn;
      node->crd[0] = size * std::cos(angle);
      node->crd[1] = size * std::sin(angle);
    }
  };
  // A trial at size 1 shows where the curve starts. With degree 2, n = 4 and even knots that is
  // (0.5, 0.5), so the final polygon is 1.414 times the radius and turned back by 45 degrees.
  placePolygon(1, 0);
  double start[3];
  nq_eval1_0(0, circle, start);
  placePolygon(radius / nq_v_len(start, 2), -std::atan2(start[1], start[0]));
  nq_bs_chv_ln01(circle);
  nq_boxdel(circle);
  return circle;
}

nq_spline* zs_msf_approx_circle(int dim, int deg, int n, double ang0, double ang1, double radius) {
  // The upper limit of deg + n and the order of the angles are left to zs_msf_update_tube_data.
  if ((dim != 2 && dim != 3) || deg < 2 || deg > 9 || n < 4 - deg) return nullptr;
  const msf::OwnedHeader header(new zs_msf_header);
  if (!zs_msf_update_tube_data(header.get(), 0, 0, deg, n, ang0, ang1)) return nullptr;
  // Taken out of the header, which would otherwise free the arc along with itself.
  nq_spline* arc = std::exchange(header->tube_data->tube_crv, nullptr);
  if (dim == 2) nq_bs_dim_down(arc, 2);
  for (nq_cnd* node = arc->first; node; node = node->next)
    nq_V_aA(radius, node->crd, node->crd, dim);
  nq_boxdel(arc);
  return arc;
}

void zs_msf_bs_1span_full_circ(int degree, const double* C, const double* X, const double* Y,
                               double r, nq_spline** bs) {
  if (degree != 5) degree = 7;
  // A spline of the right shape is filled again in place. Otherwise the next line relies on
  // nq_delete having set the pointer to null.
  if (*bs && ((*bs)->deg != degree || (*bs)->n != 1 || (*bs)->dim != 3)) nq_delete(bs);
  if (!*bs) *bs = nq_Bez_get(degree, 0, 0, 3);
  nq_bs_chv_ln01(*bs);
  const double(*row)[2] = degree == 5 ? kQuinticCircle : kSepticCircle;
  for (nq_cnd* node = (*bs)->first; node; node = node->next, ++row)
    nqv::store(Vector(C) + r * (*row)[0] * Vector(X) + r * (*row)[1] * Vector(Y), node->crd);
  // The points are new, so what was noted about the old curve's form and box no longer holds.
  nq_set_form_bs_invalid(*bs);
  nq_boxdel(*bs);
}
