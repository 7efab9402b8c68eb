// The face fitter beside an open kernel's conversion to NURBS, and its projection of an edge.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <GeomAPI_PointsToBSpline.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <ShapeConstruct_ProjectCurveOnSurface.hxx>

#include "modeldefn/brepfit/PeerTopology.h"
#include "modeldefn/fit/surface_curve_projector.h"
#include "tools/Compare.h"

namespace {

using namespace krModelDefn;

// 27 faces: six planes, twelve cylinders, eight spheres and the hole.
TopoDS_Shape roundedPlate() {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(40, 30, 10);
  BRepFilletAPI_MakeFillet rounded(box);
  for (TopExp_Explorer i(box, TopAbs_EDGE); i.More(); i.Next())
    rounded.Add(2, TopoDS::Edge(i.Current()));
  return BRepAlgoAPI_Cut(rounded, BRepPrimAPI_MakeCylinder(gp_Ax2({20, 15, -1}, {0, 0, 1}), 5, 12));
}

bool compareShells() {
  const TopoDS_Shape plate = roundedPlate();
  TopoDS_Compound plates;
  BRep_Builder().MakeCompound(plates);
  for (int i = 0; i < 370; ++i) {
    gp_Trsf shift;
    shift.SetTranslation(gp_Vec(0, 0, 20 * i));
    BRep_Builder().Add(plates, plate.Moved(shift));
  }
  const kr::Reference shell = new closed_shell(PeerTopology(plates).faces());
  bool closed = true;
  bench::compare(
      "fitShell, 10,000 faces", 0.3,
      [&] {
        const kr::Reference<brep_fitter> fitter = fitterWithTolerance(1e-3);
        fitter->add(shell.get(), true);
        closed &= fitter->fitShell() && fitter->getShell()->type == 1;
      },
      [&] { bench::keep(BRepBuilderAPI_NurbsConvert(plates, true).Shape()); }, 1);
  return closed;
}

// Slanted curves on a B-spline torus.
bool compareProjections() {
  constexpr double kTolerance = 1e-3;
  const Handle(Geom_Surface) torus = new Geom_ToroidalSurface(gp_Ax3(), 50, 10);
  const Handle(Geom_BSplineSurface) peerPatch = GeomConvert::SurfaceToBSplineSurface(torus);
  std::vector<Handle(Geom_Curve)> peerEdges;
  std::vector<kr::Reference<b_spline_curve>> edges;
  for (int k = 0; k < 100; ++k) {
    TColgp_Array1OfPnt points(0, 20);
    for (int i = 0; i <= 20; ++i)
      points(i) = torus->Value(0.1 + 0.05 * k + 0.03 * i, 0.3 + 0.04 * k + 0.05 * i);
    const Handle(Geom_BSplineCurve) through =
        GeomAPI_PointsToBSpline(points, 3, 3, GeomAbs_C2, 1e-4);
    peerEdges.push_back(through);
    edges.push_back(PeerTopology::splineOf(*through));
  }
  const auto projector =
      createSurfaceCurveProjector(PeerTopology::splineOf(*peerPatch).get(),
                                  surface_fitter(tableWithTolerance(kTolerance).get()));
  projector->setFitTolerance(kTolerance);
  ShapeConstruct_ProjectCurveOnSurface peer;
  peer.Init(peerPatch, kTolerance);
  bool held = true;
  bench::compare(
      "100 edges into (u, v)", 0.2,
      [&] {
        for (const auto& each : edges) {
          bool missed;
          held &= projector->project(each.get(), nullptr, nullptr, false, missed) && !missed;
        }
      },
      [&] {
        for (Handle(Geom_Curve) & each : peerEdges) {
          Handle(Geom2d_Curve) uv;
          peer.Perform(each, each->FirstParameter(), each->LastParameter(), uv);
        }
      });
  return held;
}

}  // namespace

int main() {
  nq_init();
  const bool held = compareProjections();
  return compareShells() && held ? 0 : 1;
}
