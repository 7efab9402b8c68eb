/*
 * Copies the aligned rows of control points into a surface and lets the rows behind them move
 * along by a fading share. It first exchanges knots along the edge so that both control nets have
 * the same columns, then works through them column by column.
 */
#include "modeldefn/surfalign/rows/RowBlend.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/Values.h"

using namespace surfalign;

namespace {

// With 4 rows available, 9 blend rows are cut to 4, and without blend rows a `keepRows` of 3 lets
// 1 follow. When neither number is positive, none does.
int rowsThatFollow(int available, int blendOn, int blendRows, int keepRows) {
  if (available <= 0 || !blendOn) return 0;
  if (blendRows > 0) return std::min(blendRows, available);
  return keepRows > 0 ? std::max(available - keepRows, 0) : 0;
}

}  // namespace

void surfalign::insertKnotsOf(const nq_surface* from, int dir, nq_surface* to) {
  const krNQ::SplineBasis basis(from, dir);
  // Equal knots go in by one call: 0.3, 0.3, 0.6 gives two copies of 0.3, then one of 0.6. The
  // loop leaves out the knots at both ends of the domain.
  for (int i = 1, copies = 1; i < basis.spans(); i += copies) {
    copies = 1;
    while (i + copies < basis.spans() && basis.knot(i + copies) == basis.knot(i)) ++copies;
    (dir == 0 ? nq_srf_add_knu : nq_srf_add_knv)(basis.knot(i), copies, to, NQ_tol_knot);
  }
}

void zs_align_update_CVs_then_blend(nq_surface* surface, nq_surface* aligned, int blendOn,
                                    int blendRows, int keepRows, double power, int continuity,
                                    int mode, const double* dir, double* maxMove) {
  if (maxMove) *maxMove = 0;
  if (!surface || !aligned || continuity < 0) return;
  insertKnotsOf(aligned, 0, surface);
  insertKnotsOf(surface, 0, aligned);
  // The nets are taken after the insertions, which change the number of columns. If the counts
  // still differ, no point moves, but the inserted knots stay.
  const ControlNet net(surface), source(aligned);
  if (surface->nsu != aligned->nsu || net.count(0) != source.count(0)) return;

  const int last = std::min({continuity, net.count(1) - 1, source.count(1) - 1});
  const int following = rowsThatFollow(net.count(1) - last - 1, blendOn, blendRows, keepRows);
  const auto record = [&](const Vec& move) {
    if (mode == 1 && dir && maxMove) *maxMove = std::max(*maxMove, across(move, Vec(dir)).length());
  };
  for (int i = 0; i < net.count(0); ++i) {
    // This must be read before the loop below overwrites row `last`, or the way would be zero and
    // nothing would follow.
    const Vec way = source.point(i, last) - net.point(i, last);
    for (int j = 0; j <= last; ++j) {
      if (following == 0) record(source.point(i, j) - net.point(i, j));
      store(source.point(i, j), net.at(i, j));
    }
    for (int k = 1; k <= following; ++k) {
      // With 3 rows following, power 1 and a way of 8, the moves are 6, 4 and 2. Power 0 gives
      // each row the full 8.
      const Vec move = std::pow(1 - k / (following + 1.0), power) * way;
      record(move);
      store(net.point(i, last + k) + move, net.at(i, last + k));
    }
  }
  nq_boxdel(surface);
}

double zs_vec_dist_off_dir(const double* A, const double* B, const double* dir) {
  return across(Vec(B) - Vec(A), Vec(dir)).length();
}
