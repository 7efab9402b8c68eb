#include "nqInternal/splines/SplineArrays.h"

#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"

// Every change of layout goes through the polar form (blossom) of the curve: a control point is its
// value at deg consecutive knots, whatever the other knots are. For inserted knots this is the Oslo
// algorithm. A new point costs deg^2 / 2 steps, one whose knots stay is copied.

namespace nqi {
namespace {

// The polar form of the polynomial over span k at deg rising arguments, by de Boor's scheme.
//
// The last levels divide by the shortest intervals, so they get the arguments next to the span.
// When the arguments hold all old knots between them, whatever lies outside an interval then has
// the weight 0 exactly: the result is a convex combination, however short the span is.
void blossom(const SplineArrays& b, int k, const double* args, double* work, double* out) {
  const int m = b.deg, width = b.stride();
  std::copy_n(b.point(k), size_t(m + 1) * width, work);
  const double *lowest = args, *highest = args + m - 1;
  for (int r = 1; r <= m; ++r) {
    const double x = *lowest < b.knot(k) ? *lowest++ : *highest--;
    for (int i = m; i >= r; --i) {
      const double left = b.knot(k - m + i), right = b.knot(k + i - r + 1);
      const double a = (x - left) / (right - left);
      double* to = work + size_t(i) * width;
      const double* from = to - width;
      for (int c = 0; c < width; ++c) to[c] = (1 - a) * from[c] + a * to[c];
    }
  }
  std::copy_n(work + size_t(m) * width, width, out);
}

// A span of `b` whose polynomial gives control point j of `r`, -1 when there is none. Any non-empty
// span that the point influences will do. Where knots are dropped or moved the polynomial has to be
// continued, which the longest one bears best.
int sourceSpan(const SplineArrays& b, const SplineArrays& r, int j) {
  double longest = 0, middle = 0;
  for (int k = std::max(0, j - r.deg); k <= std::min(r.n - 1, j); ++k) {
    const double length = r.knot(k + 1) - r.knot(k);
    if (length > longest) longest = length, middle = r.knot(k) + 0.5 * length;
  }
  return longest > 0 ? span(b, middle) : -1;
}

// The point of `b` that belongs to these knots, if there is one among those of span k.
const double* pointOf(const SplineArrays& b, int k, const double* knots) {
  for (int i = k; i <= k + b.deg; ++i)
    if (std::equal(knots, knots + b.deg, &b.t[i])) return b.point(i);
  return nullptr;
}

void elevateOnce(SplineArrays& b) {
  // Every knot occurs once more, those before and behind the domain as well.
  std::vector<double> all;
  int start = 0, end = -1;
  for (size_t i = 0; i < b.t.size();) {
    size_t next = i + 1;
    while (next < b.t.size() && b.t[next] - b.t[i] <= NQ_tol_knot) ++next;
    const bool holdsStart = i <= size_t(b.deg - 1) && size_t(b.deg - 1) < next;
    if (end < 0 && next > size_t(b.n + b.deg - 1)) end = int(all.size());
    all.insert(all.end(), next - i + 1, b.t[i]);
    if (holdsStart) start = int(all.size()) - 1;
    i = next;
  }
  if (end <= start) {  // no span at all: only the layout grows
    all.assign(b.n + 2 * b.deg + 1, b.start());
    start = b.deg;
    end = start + b.n;
  }
  SplineArrays r{b.dim, b.deg + 1, end - start, b.rat, b.form, {}, {}};
  r.t.assign(all.begin() + (start - b.deg), all.begin() + (end + b.deg + 1));
  r.P.resize(size_t(r.points()) * r.stride());

  const int width = b.stride();
  std::vector<double> work(size_t(b.deg + 1) * width), value(width), args(b.deg);
  for (int j = 0; j < r.points(); ++j) {
    const double* knots = &r.t[j];
    double* out = r.point(j);
    const int k = sourceSpan(b, r, j);
    if (k < 0) {
      std::copy_n(b.point(std::min(j, b.points() - 1)), width, out);
      continue;
    }
    // The mean over leaving out one argument at a time; equal arguments count together.
    for (int skip = 0; skip <= b.deg;) {
      int next = skip + 1;
      while (next <= b.deg && knots[next] == knots[skip]) ++next;
      std::copy_n(knots, skip, args.data());
      std::copy(knots + skip + 1, knots + b.deg + 1, args.data() + skip);
      const double* known = pointOf(b, k, args.data());
      if (!known) blossom(b, k, args.data(), work.data(), value.data());
      const double* add = known ? known : value.data();
      const double share = double(next - skip) / (b.deg + 1);
      for (int c = 0; c < width; ++c) out[c] += share * add[c];
      skip = next;
    }
  }
  b = std::move(r);
}

bool periodic(const SplineArrays& b) {
  if (b.form != 2) return false;
  const double period = b.end() - b.start();
  for (int i = 1; i < b.deg; ++i) {
    if (std::abs(b.knot(b.n - i) - period - b.knot(-i)) > NQ_tol_knot) return false;
    if (std::abs(b.knot(i) + period - b.knot(b.n + i)) > NQ_tol_knot) return false;
  }
  return true;
}

// The last deg points repeat the first ones; with fewer spans than that, more than once.
// First points whose knots all lie at the start have no span there, only where they are repeated.
void wrapPoints(SplineArrays& b) {
  for (int i = 0; i + 1 < b.deg && b.knot(i + 1) == b.start(); ++i)
    std::copy_n(b.point(b.n + i), b.stride(), b.point(i));
  for (size_t i = 0, step = size_t(b.n) * b.stride(); i + step < b.P.size(); ++i)
    b.P[i + step] = b.P[i];
}

}  // namespace

void lift(const double* crd, int dim, int rat, double* out) {
  const double w = rat ? crd[dim] : 1;
  for (int i = 0; i < dim; ++i) out[i] = w * crd[i];
  if (rat) out[dim] = w;
}
void lower(const double* in, int dim, int rat, double* crd) {
  const double w = rat ? in[dim] : 1;
  for (int i = 0; i < dim; ++i) {
    // A point that was only read must come back unchanged, not divided by what it was
    // multiplied with.
    if (rat && crd[dim] == w && crd[i] * w == in[i]) continue;
    crd[i] = w != 0 ? in[i] / w : in[i];
  }
  if (rat) crd[dim] = w;
}

SplineArrays load(const nq_spline* s) {
  SplineArrays b{s->dim, s->deg, s->n, s->rat ? 1 : 0, s->form, {}, {}};
  b.t.resize(b.n + 2 * b.deg - 1);
  b.P.resize(size_t(b.points()) * b.stride());
  const nq_cnd* node = s->first;
  for (int i = -1; i > -b.deg; --i) {
    if (node->prev) node = node->prev;
    b.knot(i) = *node->kn;
  }
  node = s->first;
  for (int i = 0; i < b.points(); ++i) {
    b.knot(i) = *node->kn;
    if (node->crd) lift(node->crd, b.dim, b.rat, b.point(i));
    if (node->next) node = node->next;
  }
  return b;
}

void store(nq_spline* s, const SplineArrays& b) {
  const size_t nodes = b.t.size(), width = b.stride();
  void* block = nullptr;
  double* crd;
  auto* node = storeAllocate<nq_cnd>(&block, nodes, b.points() * width + nodes, &crd);
  double* cell = crd + b.points() * width;
  for (size_t i = 0; i < nodes; ++i) {
    node[i].prev = i ? node + i - 1 : nullptr;
    node[i].next = i + 1 < nodes ? node + i + 1 : nullptr;
    if (i && b.t[i] - *node[i - 1].kn <= NQ_tol_knot)
      node[i].kn = node[i - 1].kn;
    else
      *(node[i].kn = cell + i) = b.t[i];
    if (const int p = int(i) - (b.deg - 1); p >= 0) {
      node[i].crd = crd + p * width;
      if (b.rat) node[i].crd[b.dim] = 0;
      lower(b.point(p), b.dim, b.rat, node[i].crd);
    }
  }
  storeRelease(&s->store);
  s->store = block;
  s->first = node + b.deg - 1;
  s->end = s->first + b.n;
  *s->first->kn = b.start();
  *s->end->kn = b.end();
  s->cur = nullptr;
  s->dim = b.dim;
  s->deg = b.deg;
  s->n = b.n;
  s->rat = b.rat;
  s->form = b.form;
  s->boxed = 0;
}

SplineArrays loadRaw(const nq_spline* s) {
  nq_spline raw = *s;
  raw.dim += s->rat;
  raw.rat = 0;
  return load(&raw);
}

void storeRaw(nq_spline* s, const SplineArrays& b) {
  const int dim = s->dim, rat = s->rat;
  store(s, b);
  s->dim = dim;
  s->rat = rat;
}

nq_spline* make(const SplineArrays& b) {
  nq_spline* s = create<nq_spline>(NQ_K_BS);
  link<nq_spline>(s, nullptr, nullptr);
  store(s, b);
  return s;
}

void write(nq_spline* s, const SplineArrays& b) {
  const nq_cnd* node = s->first;
  for (int i = -1; i > -b.deg && node->prev; --i) {
    node = node->prev;
    *node->kn = b.knot(i);
  }
  node = s->first;
  for (int i = 0; i < b.points() && node; ++i, node = node->next) {
    *node->kn = b.knot(i);
    lower(b.point(i), b.dim, b.rat, node->crd);
  }
  s->form = b.form;
  s->boxed = 0;
}

int span(const SplineArrays& b, double t, int side) {
  const auto first = b.t.begin() + b.deg - 1, last = first + b.n;  // t[0], t[n]
  // The last knot not above t (below t for the left side), then the nearest non-empty span.
  auto at = side < 0 ? std::lower_bound(first, last, t) : std::upper_bound(first, last, t);
  int k = std::max(int(at - first) - 1, 0);
  for (int down = k; down >= 0; --down)
    if (b.knot(down) < b.knot(down + 1)) return down;
  for (; k < b.n; ++k)
    if (b.knot(k) < b.knot(k + 1)) return k;
  return -1;
}

void eval(const SplineArrays& b, double t, int side, int k, double* out) {
  const int width = b.stride(), m = b.deg, at = span(b, t, side);
  std::fill_n(out, size_t(k + 1) * width, 0.0);
  if (at < 0) {
    std::copy_n(b.point(0), width, out);
    return;
  }
  Scratch<64> N((k + 1) * (m + 1));
  basis(m, &b.t[at], t, k, N);
  for (int r = 0; r <= k; ++r)
    for (int i = 0; i <= m; ++i)
      for (int c = 0; c < width; ++c) out[r * width + c] += N[r * (m + 1) + i] * b.point(at + i)[c];
}

void dehomogenise(int dim, int k, const double* in, double* out) {
  const int width = dim + 1;
  for (int r = 0; r <= k; ++r)
    for (int c = 0; c < dim; ++c) {
      double value = in[r * width + c], binomial = 1;
      for (int i = 1; i <= r; ++i) {
        binomial = binomial * (r - i + 1) / i;
        value -= binomial * in[i * width + dim] * out[(r - i) * dim + c];
      }
      out[r * dim + c] = value / in[dim];
    }
}

std::vector<KnotRun> knotRuns(const SplineArrays& b, double eps) {
  std::vector<KnotRun> runs;
  int first = 0, last = b.n;
  while (first > -(b.deg - 1) && b.start() - b.knot(first - 1) <= eps) --first;
  while (last < b.n + b.deg - 1 && b.knot(last + 1) - b.end() <= eps) ++last;
  for (int i = first; i <= last; ++i) {
    if (!runs.empty() && b.knot(i) - runs.back().t <= eps)
      ++runs.back().mult;
    else
      runs.push_back({b.knot(i), 1});
  }
  if (runs.size() < 2) runs.push_back(runs[0]);  // an interval without length still has two ends
  runs.front().t = b.start();
  runs.back().t = b.end();
  return runs;
}

bool clamped(const SplineArrays& b, bool atEnd) {
  return atEnd ? b.t.back() - b.end() <= NQ_tol_knot : b.start() - b.t.front() <= NQ_tol_knot;
}

int classify(const SplineArrays& b, int dim, int rat, double epsk, double eps) {
  if (span(b, b.start()) < 0) return -1;
  const int width = dim + rat;
  const auto same = [&](const double* A, const double* B) {
    for (int i = 0; i < b.stride(); i += width) {
      double d2 = 0;
      for (int c = i; c < i + dim; ++c) {
        const double d = A[c] / (rat ? A[i + dim] : 1) - B[c] / (rat ? B[i + dim] : 1);
        d2 += d * d;
      }
      if (!(d2 <= eps * eps)) return false;
    }
    return true;
  };
  if (b.points() < 3) return 0;

  if (!clamped(b, false) && !clamped(b, true)) {
    const double period = b.end() - b.start();
    bool wraps = true;
    for (int i = 1; i < b.deg && wraps; ++i)
      wraps = std::abs(b.knot(b.n - i) - period - b.knot(-i)) <= epsk &&
              std::abs(b.knot(i) + period - b.knot(b.n + i)) <= epsk;
    for (int i = 0; i < b.deg && wraps; ++i) wraps = same(b.point(i), b.point(b.n + i));
    if (wraps) return 2;
  }
  std::vector<double> ends(2 * size_t(b.stride()));
  eval(b, b.start(), 1, 0, ends.data());
  eval(b, b.end(), -1, 0, ends.data() + b.stride());
  return same(ends.data(), ends.data() + b.stride());
}

SplineArrays reknot(const SplineArrays& b, int n, std::vector<double> t) {
  SplineArrays r{b.dim, b.deg, n, b.rat, b.form, std::move(t), {}};
  const int width = b.stride();
  r.P.resize(size_t(r.points()) * width);
  std::vector<double> work(size_t(b.deg + 1) * width);
  for (int j = 0; j < r.points(); ++j) {
    const int k = sourceSpan(b, r, j);
    const double* known = k < 0 ? b.point(std::min(j, b.points() - 1)) : pointOf(b, k, &r.t[j]);
    if (known)
      std::copy_n(known, width, r.point(j));
    else
      blossom(b, k, &r.t[j], work.data(), r.point(j));
  }
  return r;
}

std::vector<double> clampedKnots(int deg, std::span<const KnotRun> runs) {
  std::vector<double> t(deg, runs.front().t);
  for (const KnotRun& run : runs.subspan(1, runs.size() - 2))
    t.insert(t.end(), std::min(run.mult, deg), run.t);
  t.insert(t.end(), deg, runs.back().t);
  return t;
}

SplineArrays reknot(const SplineArrays& b, std::span<const KnotRun> runs) {
  std::vector<double> t = clampedKnots(b.deg, runs);
  const int n = int(t.size()) - 2 * b.deg + 1;
  return reknot(b, n, std::move(t));
}

int insert(SplineArrays& b, double t, int mult, double eps, int* at) {
  if (!(t > b.start() + eps && t < b.end() - eps)) return 0;
  // The nearest knot within eps stands for t.
  int have = 0, behind = 0;
  double value = t, gap = eps;
  for (int i = 1; i < b.n; ++i)
    if (std::abs(b.knot(i) - t) <= gap) gap = std::abs((value = b.knot(i)) - t);
  for (int i = 0; i < b.n; ++i) {
    have += i && b.knot(i) == value;
    if (b.knot(i) <= value) behind = i + 1;
  }
  const int add = std::min(mult, b.deg) - have;
  if (add <= 0) return 0;

  if (at) *at = b.deg - 1 + behind;
  const bool wraps = periodic(b);
  std::vector<double> knots = b.t;
  knots.insert(knots.begin() + b.deg - 1 + behind, add, value);
  const int n = b.n + add;
  if (wraps) {
    const double period = b.end() - b.start();
    double* t0 = &knots[b.deg - 1];
    for (int i = 1; i < b.deg; ++i) {
      t0[-i] = t0[n - i] - period;
      t0[n + i] = t0[i] + period;
    }
  }
  b = reknot(b, n, std::move(knots));
  if (wraps) wrapPoints(b);
  return add;
}

void clamp(SplineArrays& b, bool start, bool end) {
  start = start && b.t.front() != b.start();
  end = end && b.t.back() != b.end();
  if (!start && !end) return;
  // Copies of an end knot inside the domain go: the end has exactly deg of them.
  int from = 0, to = b.n;
  if (start)
    while (from + 1 < to && b.knot(from + 1) == b.start()) ++from;
  if (end)
    while (to - 1 > from && b.knot(to - 1) == b.end()) --to;
  std::vector<double> t(&b.knot(from) - (b.deg - 1), &b.knot(to) + b.deg);
  if (start) std::fill_n(t.begin(), b.deg - 1, b.start());
  if (end) std::fill_n(t.end() - (b.deg - 1), b.deg - 1, b.end());
  b = reknot(b, to - from, std::move(t));
  if (b.form == 2) b.form = 1;
}

void wrap(SplineArrays& b, int seam) {
  clamp(b);
  const std::vector<KnotRun> runs = knotRuns(b);
  const double period = b.end() - b.start();
  std::vector<double> inner{b.start()};  // t[0] ... t[n], the last copy of the seam at both ends
  for (const KnotRun& run : std::span(runs).subspan(1, runs.size() - 2))
    inner.insert(inner.end(), run.mult, run.t);
  inner.insert(inner.end(), std::min(seam, b.deg), b.end());
  const int n = int(inner.size()) - 1, lead = b.deg - 1;
  std::vector<double> t(n + 1 + 2 * lead);
  std::copy(inner.begin(), inner.end(), t.begin() + lead);
  for (int i = 1; i <= lead; ++i) {
    t[lead - i] = t[lead + n - i] - period;
    t[lead + n + i] = t[lead + i] + period;
  }
  b = reknot(b, n, std::move(t));
  b.form = 2;
  wrapPoints(b);
}

SplineArrays part(const SplineArrays& b, double t0, double t1) {
  std::vector<KnotRun> runs{{t0, b.deg}};
  for (const KnotRun& run : knotRuns(b))
    if (run.t > t0 + NQ_tol_knot && run.t < t1 - NQ_tol_knot && run.t > b.start() &&
        run.t < b.end())
      runs.push_back(run);
  runs.push_back({t1, b.deg});
  return reknot(b, runs);
}

bool moveEnd(SplineArrays& b, double t, bool atEnd) {
  const double end = atEnd ? b.end() : b.start(), by = t - end;
  const int at = span(b, end, atEnd ? -1 : 1);
  if (at < 0 || !std::isfinite(t) ||
      (atEnd ? t <= b.knot(at) + NQ_tol_knot : t >= b.knot(at + 1) - NQ_tol_knot))
    return false;
  std::vector<double> knots = b.t;
  for (double& k : knots)
    if (atEnd ? k >= end : k <= end) k = k == end ? t : k + by;
  b = reknot(b, b.n, std::move(knots));
  return true;
}

void bezier(SplineArrays& b) {
  std::vector<KnotRun> runs = knotRuns(b);
  for (KnotRun& run : runs) run.mult = b.deg;
  b = reknot(b, runs);
}

void elevate(SplineArrays& b, int deg) {
  if (b.deg >= deg) return;
  const int seam = periodic(b) ? knotRuns(b).front().mult + deg - b.deg : 0;
  if (seam) clamp(b);
  while (b.deg < deg) elevateOnce(b);
  if (seam) wrap(b, seam);
}

void makeRational(SplineArrays& b) {
  if (b.rat) return;
  std::vector<double> P;
  P.reserve(size_t(b.points()) * (b.dim + 1));
  for (int i = 0; i < b.points(); ++i) {
    P.insert(P.end(), b.point(i), b.point(i) + b.dim);
    P.push_back(1);
  }
  b.P = std::move(P);
  b.rat = 1;
}

void reverse(SplineArrays& b) {
  std::reverse(b.t.begin(), b.t.end());
  for (double& t : b.t) t = -t;
  for (int i = 0, j = b.points() - 1; i < j; ++i, --j)
    std::swap_ranges(b.point(i), b.point(i) + b.stride(), b.point(j));
}

void mapTo(SplineArrays& b, double t0, double t1) {
  const double from = b.start(), to = b.end(), f = (t1 - t0) / (to - from);
  for (double& t : b.t) t = t == to ? t1 : t0 + (t - from) * f;
}

void shift(SplineArrays& b, double by) {
  if (by != 0)
    for (double& t : b.t) t += by;
}

// Gives both the higher degree, and weights when one has them.
static void unifyKind(SplineArrays& a, SplineArrays& b) {
  const int deg = std::max(a.deg, b.deg);
  elevate(a, deg);
  elevate(b, deg);
  if (a.rat || b.rat) {
    makeRational(a);
    makeRational(b);
  }
}

void join(SplineArrays& a, SplineArrays b) {
  unifyKind(a, b);
  clamp(a, false, true);
  clamp(b, true, false);
  // The first distinct knots of both stay apart by what they were.
  const double start = b.start(), by = a.end() - start;
  for (double& t : b.t) t = t == start ? a.end() : t + by;

  double* last = a.point(a.points() - 1);
  if (a.rat) {  // the same weight on both sides of the joint
    const double f = last[a.dim] / b.point(0)[b.dim];
    if (f != 1)
      for (double& x : b.P) x *= f;
  }
  for (int i = 0; i < a.dim; ++i)
    if (last[i] != b.point(0)[i]) last[i] = 0.5 * (last[i] + b.point(0)[i]);
  a.P.insert(a.P.end(), b.P.begin() + b.stride(), b.P.end());
  a.t.insert(a.t.end(), b.t.begin() + a.deg, b.t.end());
  a.n += b.n + a.deg - 1;
  a.form = -2;  // a periodic one would stay so
}

void makeCompatible(SplineArrays& a, SplineArrays& b, double eps) {
  unifyKind(a, b);
  mapTo(b, a.start(), a.end());
  clamp(a);
  clamp(b);

  // The ends agree; inner knots are merged.
  const std::vector<KnotRun> ra = knotRuns(a), rb = knotRuns(b);
  std::vector<KnotRun> both{ra.front()};
  const size_t endA = ra.size() - 1, endB = rb.size() - 1;
  auto t = b.t.begin();
  for (size_t i = 1, j = 1; i < endA || j < endB;) {
    if (j == endB || (i < endA && ra[i].t < rb[j].t - eps)) {
      both.push_back(ra[i++]);
    } else if (i == endA || rb[j].t < ra[i].t - eps) {
      both.push_back(rb[j++]);
    } else {  // one knot: b takes a's value
      while (*t < rb[j].t - NQ_tol_knot) ++t;
      for (; *t <= rb[j].t + NQ_tol_knot; ++t) *t = ra[i].t;
      both.push_back({ra[i].t, std::max(ra[i].mult, rb[j].mult)});
      ++i, ++j;
    }
  }
  both.push_back(ra.back());
  a = reknot(a, both);
  b = reknot(b, both);
}

}  // namespace nqi
