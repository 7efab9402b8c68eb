#include "nqInternal/records/CompactKnots.h"

#include <algorithm>
#include <cmath>

namespace nqi {

void toCompactKnots(const std::vector<double>& t, int n, int deg, int form, double* out) {
  std::copy(t.begin(), t.end(), out + 1);
  const double period = t[deg - 1 + n] - t[deg - 1];
  const auto beyond = [&](double end, double neighbour, double oneSpanOff) {
    if (std::abs(end - neighbour) <= NQ_tol_knot) return end;
    return form == 2 ? oneSpanOff : 2 * end - neighbour;
  };
  // out[i] is knot i - deg.
  double* last = out + n + 2 * deg;
  if (deg == 1 && form != 2) {
    out[0] = out[1];
    *last = last[-1];
    return;
  }
  out[0] = beyond(out[1], out[2], out[n] - period);
  *last = beyond(last[-1], last[-2], out[2 * deg] + period);
}

bool fromCompactKnots(const double* knots, int n, int deg, std::vector<double>& t) {
  t.assign(knots - deg + 1, knots + n + deg);
  for (size_t i = 0; i < t.size(); ++i) {
    if (!std::isfinite(t[i]) || (i && t[i] < t[i - 1] - NQ_tol_knot)) return false;
    if (i) t[i] = std::max(t[i], t[i - 1]);
  }
  return true;
}

void dropSurplusKnots(SplineArrays& b) {
  if (b.end() - b.start() <= NQ_tol_knot) return;  // nothing but one knot
  const int m = b.deg, width = b.stride();
  for (size_t i = 0; i < b.t.size();) {
    size_t next = i + 1;
    while (next < b.t.size() && b.t[next] - b.t[i] <= NQ_tol_knot) ++next;
    const int surplus = int(next - i) - m;
    if (surplus > 0) {
      // At the domain's start the last of the points that belong to this knot begins the curve,
      // elsewhere the first one ends the piece before.
      const bool atStart = i < size_t(m) && next >= size_t(m);
      const size_t point = atStart ? i : i + 1;
      b.P.erase(b.P.begin() + point * width, b.P.begin() + (point + surplus) * width);
      b.t.erase(b.t.begin() + i, b.t.begin() + i + surplus);
      b.n -= surplus;
      next -= surplus;
    }
    i = next;
  }
}

}  // namespace nqi
