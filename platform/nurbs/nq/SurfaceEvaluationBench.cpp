#include <GeomAdaptor_Surface.hxx>
#include <random>

#include "krNQ/nqCompactSurface.h"
#include "nq/PeerShapes.h"
#include "tools/Compare.h"

// Point and first derivatives of one bicubic surface, ours (as a record and in compact form) and
// the peer's.

int main() {
  const shapes::Layout layout{3, 10, 1, 0, 0};
  shapes::Surface s = shapes::surface(layout, layout);
  double d[4];
  nq_domain(s, d);
  const GeomAdaptor_Surface peer(shapes::peerOf(s));

  const int n = 300;
  std::vector<std::array<double, 2>> grid, scattered;
  std::mt19937 random(1);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j) {
      grid.push_back({d[0] + i * (d[2] - d[0]) / n, d[1] + j * (d[3] - d[1]) / n});
      scattered.push_back({d[0] + random() / 4294967296.0 * (d[2] - d[0]),
                           d[1] + random() / 4294967296.0 * (d[3] - d[1])});
    }
  const krNQ::nqCompactSurface compact(s);
  krNQ::nqCompactSurfaceEval* context = krNQ::getSurfaceEvalCtx(compact);
  const auto compare = [&](const char* name, const auto& uv, bool asRecord) {
    bench::compare(
        name, 0.7,
        [&] {
          double P[3], Su[3], Sv[3], sum = 0;
          for (const auto& [u, v] : uv) {
            if (asRecord)
              nq_eval2_1(u, v, s, P, Su, Sv);
            else
              compact.eval(context, u, v, P, Su, Sv);
            sum += P[0] + Su[1] + Sv[2];
          }
          bench::keep(sum);
        },
        [&] {
          gp_Pnt P;
          gp_Vec Su, Sv;
          double sum = 0;
          for (const auto& [u, v] : uv) {
            peer.D1(u, v, P, Su, Sv);
            sum += P.X() + Su.Y() + Sv.Z();
          }
          bench::keep(sum);
        });
  };
  compare("90,000 points and partials, in grid order", grid, true);
  compare("90,000 points and partials, at random", scattered, true);
  compare("the same of a compact surface, in grid order", grid, false);
  compare("the same of a compact surface, at random", scattered, false);
  krNQ::returnSurfaceEvalCtx(context);
}
