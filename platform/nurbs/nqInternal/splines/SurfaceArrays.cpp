#include "nqInternal/splines/SurfaceArrays.h"

#include <algorithm>

#include "nqInternal/records/Allocation.h"

namespace nqi {
namespace {

// The corner of the whole net, before the points begin.
nq_snd* cornerOf(const nq_surface* s) {
  nq_snd* node = s->first;
  for (int i = 1; i < s->degu && node->pu; ++i) node = node->pu;
  for (int i = 1; i < s->degv && node->pv; ++i) node = node->pv;
  return node;
}

}  // namespace

SplineArrays SurfaceArrays::along(int dir) const {
  const int across = points(1 - dir), width = stride();
  SplineArrays b{across * width, deg[dir], n[dir], 0, form[dir], t[dir], {}};
  if (dir == 0) {
    b.P = P;
    return b;
  }
  b.P.resize(P.size());
  for (int j = 0; j < points(1); ++j)
    for (int i = 0; i < across; ++i) std::copy_n(point(i, j), width, b.point(j) + i * width);
  return b;
}

void SurfaceArrays::setAlong(int dir, const SplineArrays& b) {
  const int across = points(1 - dir), width = stride();
  deg[dir] = b.deg;
  n[dir] = b.n;
  form[dir] = b.form;
  t[dir] = b.t;
  if (dir == 0) {
    P = b.P;
    return;
  }
  P.resize(b.P.size());
  for (int j = 0; j < points(1); ++j)
    for (int i = 0; i < across; ++i) std::copy_n(b.point(j) + i * width, width, point(i, j));
}

SurfaceArrays load(const nq_surface* s) {
  SurfaceArrays b;
  b.dim = s->dim;
  b.rat = s->ratu || s->ratv;
  b.deg[0] = s->degu, b.deg[1] = s->degv;
  b.n[0] = s->nsu, b.n[1] = s->nsv;
  b.form[0] = s->formu, b.form[1] = s->formv;
  for (int dir : {0, 1}) b.t[dir].resize(b.n[dir] + 2 * b.deg[dir] - 1);
  const nq_snd* corner = cornerOf(s);
  int i = 0;
  for (const nq_snd* node = corner; node && i < int(b.t[0].size()); node = node->nu)
    b.t[0][i++] = *node->ku;
  i = 0;
  for (const nq_snd* node = corner; node && i < int(b.t[1].size()); node = node->nv)
    b.t[1][i++] = *node->kv;

  const int width = b.stride();
  b.P.resize(size_t(b.points(0)) * b.points(1) * width);
  double* out = b.P.data();
  const nq_snd* row = s->first;
  for (i = 0; i < b.points(0) && row; ++i, row = row->nu) {
    const nq_snd* node = row;
    for (int j = 0; j < b.points(1); ++j, out += width) {
      if (!node) continue;
      lift(node->crd, b.dim, b.rat, out);
      node = node->nv;
    }
  }
  return b;
}

void store(nq_surface* s, const SurfaceArrays& b) {
  const int rows = int(b.t[0].size()), columns = int(b.t[1].size()), width = b.stride();
  void* block = nullptr;
  const size_t numbers = size_t(b.points(0)) * b.points(1) * width;
  double* crd;
  auto* nodes =
      storeAllocate<nq_snd>(&block, size_t(rows) * columns, numbers + rows + columns, &crd);
  double* cells[2] = {crd + numbers, crd + numbers + rows};
  std::vector<double*> knots[2];
  for (int dir : {0, 1}) {
    for (double t : b.t[dir]) {
      if (knots[dir].empty() || t - *knots[dir].back() > NQ_tol_knot) {
        *cells[dir] = t;
        knots[dir].push_back(cells[dir]++);
      } else {
        knots[dir].push_back(knots[dir].back());
      }
    }
    *knots[dir][b.deg[dir] - 1] = b.knot(dir, 0);
    *knots[dir][b.deg[dir] - 1 + b.n[dir]] = b.knot(dir, b.n[dir]);
  }
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j < columns; ++j) {
      nq_snd* node = nodes + size_t(i) * columns + j;
      node->pu = i ? node - columns : nullptr;
      node->nu = i + 1 < rows ? node + columns : nullptr;
      node->pv = j ? node - 1 : nullptr;
      node->nv = j + 1 < columns ? node + 1 : nullptr;
      node->ku = knots[0][i];
      node->kv = knots[1][j];
      const int pi = i - (b.deg[0] - 1), pj = j - (b.deg[1] - 1);
      if (pi < 0 || pj < 0) continue;
      node->crd = crd;
      lower(b.point(pi, pj), b.dim, b.rat, crd);
      crd += width;
    }
  storeRelease(&s->store);
  s->store = block;
  s->first = nodes + size_t(b.deg[0] - 1) * columns + b.deg[1] - 1;
  s->end = s->first + size_t(b.n[0]) * columns + b.n[1];
  s->dim = b.dim;
  s->degu = b.deg[0], s->degv = b.deg[1];
  s->nsu = b.n[0], s->nsv = b.n[1];
  s->ratu = s->ratv = b.rat;
  s->formu = b.form[0], s->formv = b.form[1];
  s->boxed = 0;
}

SurfaceArrays loadRaw(const nq_surface* s) {
  nq_surface raw = *s;
  raw.dim += s->ratu || s->ratv;
  raw.ratu = raw.ratv = 0;
  return load(&raw);
}

void storeRaw(nq_surface* s, const SurfaceArrays& b) {
  const int dim = s->dim, rat = s->ratu || s->ratv;
  store(s, b);
  s->dim = dim;
  s->ratu = s->ratv = rat;
}

nq_surface* make(const SurfaceArrays& b) {
  nq_surface* s = create<nq_surface>(NQ_K_SRF);
  store(s, b);
  return s;
}

void write(nq_surface* s, const SurfaceArrays& b) {
  const nq_snd* corner = cornerOf(s);
  size_t i = 0;
  for (const nq_snd* node = corner; node && i < b.t[0].size(); node = node->nu)
    *node->ku = b.t[0][i++];
  i = 0;
  for (const nq_snd* node = corner; node && i < b.t[1].size(); node = node->nv)
    *node->kv = b.t[1][i++];
  const nq_snd* row = s->first;
  for (int iu = 0; iu < b.points(0) && row; ++iu, row = row->nu) {
    const nq_snd* node = row;
    for (int iv = 0; iv < b.points(1) && node; ++iv, node = node->nv)
      lower(b.point(iu, iv), b.dim, b.rat, node->crd);
  }
  s->formu = b.form[0], s->formv = b.form[1];
  s->boxed = 0;
}

void makeRational(SurfaceArrays& b) {
  if (b.rat) return;
  std::vector<double> P;
  P.reserve(b.P.size() / b.dim * (b.dim + 1));
  for (size_t i = 0; i < b.P.size(); i += b.dim) {
    P.insert(P.end(), b.P.begin() + i, b.P.begin() + i + b.dim);
    P.push_back(1);
  }
  b.P = std::move(P);
  b.rat = 1;
}

}  // namespace nqi
