#include <Adaptor3d_CurveOnSurface.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomPlate_BuildPlateSurface.hxx>
#include <GeomPlate_CurveConstraint.hxx>
#include <TColgp_Array1OfPnt2d.hxx>

#include "modeldefn/surfalign/TestJoints.h"
#include "modeldefn/surfalign/driver/SurfaceAlign.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"
#include "nq/PeerShapes.h"
#include "tools/Compare.h"

// A G2 edge of a slave of 20 x 8 control points against a general kernel's plate surface, which
// deforms the same slave to the same edge. The plate is not converted to a spline.

using namespace surfalign;
using namespace surfalign::test;

int main() {
  constexpr double kDistance = 1e-3, kAngle = 1e-3, kCurvature = 0.01;
  const OwnedSurface master = surfaceLike(hill, 3, 9, 5);
  // It overlaps the master's edge, since the plate has to project that onto it.
  const auto shape = [](double u, double v) {
    return hill(1.02 * u - 0.01, 0.99 + v / 2) + Vec(0, 0, 0.5 + 3 * v * u);
  };
  const OwnedSurface slave = surfaceLike(shape, 3, 17, 5);

  OwnedSurface aligned;
  const auto ours = [&] {
    aligned = copyOf(slave);
    zs_alignSlider options;
    int ends[2] = {};
    double distance, angle;
    zs_srf_align_srf(master, aligned, 0, 2, -1, 10, 100, kDistance, kAngle, ends, kToEdge, 0,
                     nullptr, 2, 0, nullptr, 0, 1, &options, 0, nullptr, &distance, &angle);
  };

  const Handle(Geom_Surface) peerSlave = shapes::peerOf(slave);
  const Handle(GeomAdaptor_Surface) peerMaster = new GeomAdaptor_Surface(shapes::peerOf(master));
  TColgp_Array1OfPnt2d uv(1, 2);
  uv(1) = {0, 1};
  uv(2) = {1, 1};
  const Handle(Adaptor3d_Curve) edge =
      new Adaptor3d_CurveOnSurface(new Geom2dAdaptor_Curve(new Geom2d_BezierCurve(uv)), peerMaster);

  for (int points : {10, 100}) {  // at which the plate is held: its default, and our stations
    Joint plateErrors{};
    const auto plate = [&] {
      GeomPlate_BuildPlateSurface builder(4, points, 1);
      builder.LoadInitSurface(peerSlave);
      builder.Add(new GeomPlate_CurveConstraint(edge, 2, points, kDistance, kAngle, kCurvature));
      builder.Perform();
      plateErrors = {builder.G0Error(), builder.G1Error(), builder.G2Error()};
    };
    bench::compare(("G2 edge, plate held at " + std::to_string(points) + " points").c_str(), 0.2,
                   ours, plate, 5);
    std::printf("  the plate reports gap %.1e, angle %.1e, curvature %.1e\n", plateErrors[0],
                plateErrors[1], plateErrors[2]);
  }
  const Joint joint = measureJoint(master, aligned);
  std::printf("  ours has gap %.1e, angle %.1e, curvature %.1e, with %d spans\n", joint[0],
              joint[1], joint[2], aligned->nsu);
}
