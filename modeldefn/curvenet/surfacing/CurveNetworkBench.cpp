#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomFill_BoundWithSurf.hxx>
#include <GeomFill_ConstrainedFilling.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <ctime>

#include "modeldefn/curvenet/surfacing/FaceLoops.h"
#include "modeldefn/curvenet/surfacing/TestSketches.h"
#include "nq/PeerShapes.h"
#include "tools/Compare.h"

// How the face search grows, and a face that is tangent on four sides against a general kernel.

using namespace krModeling;
using namespace krModeling::sketches;

namespace {

void faceSearch(int columns, int rows) {
  const auto topology = sketch(grid(columns, rows), flat, 1);
  double best = HUGE_VAL;
  size_t faces = 0;
  for (int round = 0; round < 3; ++round) {
    const std::clock_t start = std::clock();
    faces = surfacing::findFaceLoops(*topology).size();
    best = std::min(best, 1e3 * (std::clock() - start) / CLOCKS_PER_SEC);
  }
  const double aim = 0.01 * columns * rows;
  std::printf("face search, %5d x %3d: %6zu faces %8.1f ms  at most %4.0f  %s\n", columns, rows,
              faces, best, aim, best <= aim ? "ok" : "MISSED");
}

void tangentFace() {
  const OwnedSurface hills = surfaceLike(hill, 3, 4, 4);
  const Polyline corners = path({{0.3, 0.3}, {0.7, 0.3}, {0.7, 0.7}, {0.3, 0.7}, {0.3, 0.3}});
  CNetInterface infos =
      interfaceOf(corners, [&](const Vec& p) { return pointAt(hills, p.x, p.y); });
  for (CNetSegmentInfo* segment : infos.FaceList()[0]->SegmentList()) {
    segment->ContactSurface(hills);
    segment->Continuity(1);
  }
  infos.MakeG1Edges();

  const Handle(GeomAdaptor_Surface) peerHills = new GeomAdaptor_Surface(shapes::peerOf(hills));
  const auto peerSide = [&](int i) -> Handle(GeomFill_Boundary) {
    TColgp_Array1OfPnt2d ends(1, 2);
    for (int end : {0, 1}) ends(end + 1) = gp_Pnt2d(corners[i + end].x, corners[i + end].y);
    const Handle(Geom2dAdaptor_Curve) line = new Geom2dAdaptor_Curve(new Geom2d_BezierCurve(ends));
    return new GeomFill_BoundWithSurf(Adaptor3d_CurveOnSurface(line, peerHills), 1e-4, 1e-3);
  };

  OwnedNetwork network;
  bench::compare(
      "final surface, four tangent sides", 2,
      [&] {
        network.reset(infos.BuildNetwork());
        surface(*network);
      },
      [&] {
        GeomFill_ConstrainedFilling filling(8, 20);
        filling.Init(peerSide(0), peerSide(1), peerSide(2), peerSide(3));
        bench::keep(filling.Surface());
      });
  for (const CNetEdge* edge : network->Face(0)->EdgeList()) {
    const Deviation deviation = deviationAlong(*edge->Segment(0), 331);
    std::printf("  %.1e off, angle %.1e\n", deviation.toCurve, deviation.angle);
  }
}

}  // namespace

int main() {
  faceSearch(100, 100);
  faceSearch(200, 200);
  faceSearch(10000, 1);
  tangentFace();
}
