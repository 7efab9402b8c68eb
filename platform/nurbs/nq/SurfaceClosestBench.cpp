#include <Extrema_GenLocateExtPS.hxx>
#include <Extrema_POnSurf.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <random>

#include "nq/PeerShapes.h"
#include "tools/Compare.h"

// Closest points of a wavy bicubic surface from a start nearby, ours and the peer's.

int main() {
  const shapes::Layout layout{3, 10, 1, 0, 0};
  shapes::Surface s = shapes::surface(layout, layout);
  std::mt19937 random(1);
  const auto uniform = [&](double a, double b) { return a + (b - a) * (random() / 4294967296.0); };
  int i = 0;
  for (nq_snd* row = s->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j)
      node->crd[0] = i, node->crd[1] = j, node->crd[2] = uniform(-1, 1);
  }
  double d[4];
  nq_domain(s, d);
  const GeomAdaptor_Surface peer(shapes::peerOf(s));

  struct Query {
    double P[3], uv[2];
  };
  std::vector<Query> queries;
  for (int k = 0; k < 10000; ++k) {
    Query q;
    double N[3];
    const double u = uniform(d[0], d[2]), v = uniform(d[1], d[3]);
    nq_eval2_0normal(u, v, s, 1, q.P, N);
    nq_V_peq(uniform(-0.3, 0.3), N, q.P, 3);
    q.uv[0] = std::clamp(u + uniform(-0.1, 0.1), d[0], d[2]);
    q.uv[1] = std::clamp(v + uniform(-0.1, 0.1), d[1], d[3]);
    queries.push_back(q);
  }
  double ours = 0, theirs = 0;
  bench::compare(
      "10,000 closest points with a start", 0.5,
      [&] {
        ours = 0;
        for (const Query& q : queries) {
          double uv[2] = {q.uv[0], q.uv[1]}, P[3];
          rma_clspt_srf(s, q.P, 20, uv);
          nq_eval2_0(uv[0], uv[1], s, P);
          ours += nq_v_dist(P, q.P, 3);
        }
        bench::keep(ours);
      },
      [&] {
        theirs = 0;
        Extrema_GenLocateExtPS search(peer, 1e-9, 1e-9);
        for (const Query& q : queries) {
          search.Perform(gp_Pnt(q.P[0], q.P[1], q.P[2]), q.uv[0], q.uv[1]);
          if (search.IsDone()) theirs += std::sqrt(search.SquareDistance());
        }
        bench::keep(theirs);
      });
  std::printf("sum of distances %.6f, peer %.6f\n", ours, theirs);
}
