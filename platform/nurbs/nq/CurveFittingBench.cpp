#include <GeomAPI_PointsToBSpline.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>

#include "nq/TestShapes.h"
#include "nq/nq_fit.h"
#include "tools/Compare.h"

// Curves through 1,000 points within 1e-4, ours and the peer's.

namespace {

constexpr int kPoints = 1000;
constexpr double kTolerance = 1e-4;

struct Shape {
  const char* name;
  void (*at)(double s, double* P);
};
const Shape kShapes[] = {
    {"gentle", [](double s, double* P) { P[0] = 10 * s, P[1] = sin(6 * s), P[2] = cos(4 * s); }},
    {"helix",
     [](double s, double* P) { P[0] = 10 * cos(20 * s), P[1] = 10 * sin(20 * s), P[2] = 10 * s; }},
    {"waves",
     [](double s, double* P) {
       P[0] = 100 * s, P[1] = 5 * sin(30 * s * s), P[2] = 4 * sin(17 * s) * exp(-s);
     }},
    {"bumps",
     [](double s, double* P) {
       P[0] = 100 * s;
       P[1] = 20 / (1 + 400 * (s - 0.4) * (s - 0.4));
       P[2] = 10 * exp(-300 * (s - 0.7) * (s - 0.7));
     }},
};

// Largest distance of a point from the curve.
double error(const nq_spline* s, const std::vector<double*>& points) {
  double worst = 0, Q[3];
  for (const double* P : points) {
    double t;
    int status = 0;
    nq_cls_pt_bs(s, P, &t, &status);
    nq_eval1_0(t, s, Q);
    worst = std::max(worst, nq_v_dist(P, Q, 3));
  }
  return worst;
}

}  // namespace

int main() {
  for (const Shape& shape : kShapes) {
    std::vector<double> P(3 * kPoints);
    std::vector<double*> rows;
    TColgp_Array1OfPnt peer(1, kPoints);
    nq_cpl* list = nq_bld_cpl(nullptr, nullptr, 0, 3);
    for (int i = 0; i < kPoints; ++i) {
      double* at = &P[3 * i];
      shape.at(i / (kPoints - 1.0), at);
      rows.push_back(at);
      peer(i + 1) = gp_Pnt(at[0], at[1], at[2]);
      nq_cpl_app_pt(list, at);
    }
    for (int deg : {3, 5}) {
      shapes::Spline ours;
      Handle(Geom_BSplineCurve) theirs;
      const std::string name = std::string(shape.name) + (deg == 3 ? ", cubic" : ", any degree");
      bench::compare(
          name.c_str(), 0.5,
          [&] {
            int status = 0;
            if (deg == 3) {
              shapes::Curve c = nq_crv_cub_fit_cpl(list, kTolerance, nullptr, 3, nullptr, 3, 0);
              ours = nq_bs_crv(c);
            } else {
              ours = nq_bs_fit_lsq_pts_dir(3, deg, kPoints, rows.data(), nullptr, nullptr,
                                           kTolerance, 0, 1, nullptr, &status);
            }
          },
          [&] {
            theirs =
                GeomAPI_PointsToBSpline(peer, 3, deg == 3 ? 3 : 8, GeomAbs_C2, kTolerance).Curve();
          },
          3);
      std::printf("  control points %d, peer %d; error %.1e\n", ours->n + ours->deg,
                  theirs->NbPoles(), error(ours, rows));
    }
    nq_delete(&list);
  }
}
