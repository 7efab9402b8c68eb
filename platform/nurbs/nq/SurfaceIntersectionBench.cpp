#include <GeomAPI_IntSS.hxx>
#include <Geom_Curve.hxx>
#include <random>

#include "nq/PeerShapes.h"
#include "nq/nq_intersect.h"
#include "tools/Compare.h"

// Two wavy bicubic surfaces of 10 x 10 spans that cross in several curves, ours and the peer's.

namespace {

shapes::Surface waves(unsigned seed, double height, double tilt) {
  const shapes::Layout layout{3, 10, 1, 0, 0};
  shapes::Surface s = shapes::surface(layout, layout, seed);
  std::mt19937 random(seed);
  int i = 0;
  for (nq_snd* row = s->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j) {
      node->crd[0] = i;
      node->crd[1] = j;
      node->crd[2] = height * (random() / 4294967296.0 - 0.5) + tilt * (i - 6);
    }
  }
  return s;
}

double length(const nq_Hsegs& h) {
  double all = 0;
  const nq_xseg* segment = h.first;
  for (int i = 0; i < h.n; ++i, segment = segment->next) all += nq_len_crv(segment->crv, 1e-4);
  return all;
}

double length(const GeomAPI_IntSS& x) {
  double all = 0;
  for (int i = 1; x.IsDone() && i <= x.NbLines(); ++i) {
    const Handle(Geom_Curve) c = x.Line(i);
    const int n = 2000;
    const double a = c->FirstParameter(), b = c->LastParameter();
    for (int k = 0; k < n; ++k)
      all += c->Value(a + k * (b - a) / n).Distance(c->Value(a + (k + 1) * (b - a) / n));
  }
  return all;
}

void measure(const char* name, const nq_surface* a, const nq_surface* b) {
  const Handle(Geom_Surface) peerA = shapes::peerOf(a), peerB = shapes::peerOf(b);
  double ours = 0, theirs = 0;
  int curves = 0, lines = 0;
  bench::compare(
      name, 0.7,
      [&] {
        nq_Hsegs h{const_cast<nq_surface*>(a), const_cast<nq_surface*>(b), 0, 1e-5, 0, nullptr};
        nq_xss_3cvs(&h);
        if (ours == 0) ours = length(h);
        curves = h.n;
        nq_db_Hsegs_contents(&h);
      },
      [&] {
        const GeomAPI_IntSS x(peerA, peerB, 1e-5);
        if (theirs == 0) theirs = length(x);
        lines = x.NbLines();
      },
      3);
  std::printf("  %d curves, length %.4f; peer %d, %.4f\n", curves, ours, lines, theirs);
}

}  // namespace

int main() {
  const shapes::Surface flat = waves(1, 1, 0), steep = waves(2, 1, 0.5), wild = waves(3, 4, 0);
  measure("one surface leans", flat, steep);
  measure("many loops", flat, wild);
}
