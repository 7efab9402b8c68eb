#include <algorithm>
#include <cmath>
#include <numbers>

#include "nq/Ring.h"
#include "nq/nq_curve.h"

namespace {

struct Map {
  double m[3][4];

  // Coordinates that a point of lower dimension lacks are 0; those behind the third stay.
  void apply(double* P, int dim) const {
    double in[3] = {}, out[3];
    std::copy_n(P, std::min(dim, 3), in);
    for (int i = 0; i < 3; ++i) out[i] = nq_v_dot(m[i], in, 3) + m[i][3];
    std::copy_n(out, std::min(dim, 3), P);
  }
  double determinant() const {
    double cross[3];
    nq_V_AxB(m[1], m[2], cross);
    return nq_v_dot(m[0], cross, 3);
  }
};

int transform(nq_ob* ob, const Map& map) {
  nq_boxdel(ob);
  switch (nq_id_object(ob)) {
    case NQ_K_BS: {
      auto* s = static_cast<nq_spline*>(ob);
      nq_cnd* node = s->first;
      for (int i = 0; i < s->n + s->deg && node; ++i, node = node->next)
        map.apply(node->crd, s->dim);
      return 0;
    }
    case NQ_K_CRV:
      for (nq_spline* s : nqi::Ring(static_cast<nq_curve*>(ob)->first)) transform(s, map);
      return 0;
    case NQ_K_SRF: {
      auto* s = static_cast<nq_surface*>(ob);
      for (nq_snd* row = s->first; row; row = row->nu)
        for (nq_snd* node = row; node; node = node->nv)
          if (node->crd) map.apply(node->crd, s->dim);
      return 0;
    }
    case NQ_K_OSRF: {
      auto* offset = static_cast<nq_osrf*>(ob);
      offset->d *= std::cbrt(map.determinant());  // the normal turns over with a mirror
      return transform(offset->base, map);
    }
    case NQ_K_TE: {
      nq_curve* crv = static_cast<nq_tedge*>(ob)->crv;
      return crv ? transform(crv, map) : 0;
    }
    case NQ_K_BND:
      for (nq_tedge* edge : nqi::Ring(static_cast<nq_boundary*>(ob)->te)) transform(edge, map);
      return 0;
    case NQ_K_FACE: {
      auto* face = static_cast<nq_face*>(ob);
      for (nq_boundary* bnd : nqi::Ring(face->bnd)) transform(bnd, map);
      return face->srf ? transform(face->srf, map) : 0;
    }
    case NQ_K_SH: {
      auto* shell = static_cast<nq_shell*>(ob);
      for (nq_face* face : nqi::Ring(shell->face)) transform(face, map);
      if (map.determinant() < 0) shell->type = -shell->type;  // a mirror turns it inside out
      return 0;
    }
    case NQ_K_CRVL:
      for (nq_crvs* member : nqi::Ring(static_cast<nq_crvl*>(ob)->first))
        if (member->crv) transform(member->crv, map);
      return 0;
    case NQ_K_SRFL:
      for (nq_srfs* member : nqi::Ring(static_cast<nq_srfl*>(ob)->first))
        if (member->srf) transform(member->srf, map);
      return 0;
    case NQ_K_CPL: {
      auto* list = static_cast<nq_cpl*>(ob);
      for (nq_cpt* point : nqi::Ring(list->first)) map.apply(point->crd, list->dim);
      return 0;
    }
    case NQ_K_CPLL:
      for (nq_cpls* member : nqi::Ring(static_cast<nq_cpll*>(ob)->first))
        if (member->cpl) transform(member->cpl, map);
      return 0;
  }
  return -1;
}

}  // namespace

int nq_transform(nq_ob* ob, const double m[3][4]) {
  Map map;
  for (int i = 0; i < 3; ++i) std::copy_n(m[i], 4, map.m[i]);
  return transform(ob, map);
}

int nq_transform_4x4(nq_ob* ob, const double* m) {
  Map map;
  for (int i = 0; i < 3; ++i) std::copy_n(m + 4 * i, 4, map.m[i]);
  return transform(ob, map);
}

int nq_translate(nq_ob* ob, const double* v) {
  return transform(ob, {{{1, 0, 0, v[0]}, {0, 1, 0, v[1]}, {0, 0, 1, v[2]}}});
}

int nq_rotate(nq_ob* ob, const double* P, const double* axis, double degrees) {
  double unit[3];
  if (!nq_V_unit(axis, unit, 3)) return -1;
  const double angle = degrees * std::numbers::pi / 180;
  Map map;
  for (int i = 0; i < 3; ++i) {
    const double e[3] = {double(i == 0), double(i == 1), double(i == 2)};
    double column[3];
    nq_V_rotate_3d(e, unit, angle, column);
    for (int j = 0; j < 3; ++j) map.m[j][i] = column[j];
  }
  for (auto& row : map.m) row[3] = 0;
  double moved[3] = {P[0], P[1], P[2]};
  map.apply(moved, 3);
  for (int i = 0; i < 3; ++i) map.m[i][3] = P[i] - moved[i];
  return transform(ob, map);
}

int nq_scale(nq_ob* ob, const double* P, double f) {
  const double g = 1 - f;
  return transform(ob, {{{f, 0, 0, g * P[0]}, {0, f, 0, g * P[1]}, {0, 0, f, g * P[2]}}});
}
