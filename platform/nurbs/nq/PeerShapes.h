#pragma once

#include <Geom_BSplineSurface.hxx>

#include "nq/TestShapes.h"

// Our shapes as the peer's, for benchmarks.

namespace shapes {

// A bicubic polynomial surface with simple inner knots.
inline Handle(Geom_BSplineSurface) peerOf(const nq_surface* s) {
  TColgp_Array2OfPnt points(1, s->nsu + s->degu, 1, s->nsv + s->degv);
  int i = 1;
  for (const nq_snd* row = s->first; row; row = row->nu, ++i) {
    int j = 1;
    for (const nq_snd* node = row; node; node = node->nv, ++j)
      points(i, j) = gp_Pnt(node->crd[0], node->crd[1], node->crd[2]);
  }
  TColStd_Array1OfReal u(1, s->nsu + 1), v(1, s->nsv + 1);
  TColStd_Array1OfInteger mu(1, s->nsu + 1), mv(1, s->nsv + 1);
  const nq_snd* node = s->first;
  for (i = 1; i <= s->nsu + 1; ++i, node = node->nu) u(i) = *node->ku, mu(i) = 1;
  node = s->first;
  for (i = 1; i <= s->nsv + 1; ++i, node = node->nv) v(i) = *node->kv, mv(i) = 1;
  mu(1) = mu(s->nsu + 1) = mv(1) = mv(s->nsv + 1) = 4;
  return new Geom_BSplineSurface(points, u, v, mu, mv, 3, 3);
}

}  // namespace shapes
