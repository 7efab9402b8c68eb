// Fillets and a tube against the peer's, with the deviation that each reaches.
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepOffsetAPI_MakePipe.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <gp_Circ.hxx>

#include "modeldefn/fillet/TestMeasures.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"
#include "modeldefn/fillet/tube/TubeFromCurve.h"
#include "tools/Compare.h"
#include "tools/RealParts.h"

using namespace msf;

namespace {

constexpr double kRadius = 2, kTolerance = 1e-3;

Handle(Geom_BSplineCurve) wave() {
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 41);
  for (int i = 0; i <= 40; ++i) {
    const double x = 5 * i;
    points->SetValue(i + 1, gp_Pnt(x, 10 * std::sin(x / 15) + 4 * std::sin(x / 7), 0));
  }
  GeomAPI_Interpolate through(points, false, 1e-7);
  through.Perform();
  return through.Curve();
}

TopoDS_Shape blockUnder(const Handle(Geom_BSplineCurve) & curve) {
  const gp_Pnt corners[] = {curve->EndPoint(), {200, -60, 0}, {0, -60, 0}, curve->StartPoint()};
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(curve).Edge());
  for (int i : {1, 2, 3}) outline.Add(BRepBuilderAPI_MakeEdge(corners[i - 1], corners[i]).Edge());
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 50));
}

// Rounds the body's edge that passes nearest to the point.
void compareFillets(const char* name, double aim, const TopoDS_Shape& body, const Vector& near) {
  const real::Part part = real::partOf(body, name);
  const auto gapTo = [&](const nq_tedge* edge) {
    Triple P;
    nq_eval1_0(domainOf(nq_edge_of_te(edge)).middle(), nq_edge_of_te(edge), P);
    return distance(Vector(P.xyz), near);
  };
  const nq_tedge* edge = part.faces[0].edges[0].te;
  for (const real::Face& face : part.faces)
    for (const real::Edge& e : face.edges) edge = gapTo(e.te) < gapTo(edge) ? e.te : edge;
  TopoDS_Edge peerEdge;
  double least = 1e300;
  for (TopExp_Explorer i(body, TopAbs_EDGE); i.More(); i.Next()) {
    const BRepAdaptor_Curve c(TopoDS::Edge(i.Current()));
    const gp_Pnt P = c.Value((c.FirstParameter() + c.LastParameter()) / 2);
    const double gap = distance({P.X(), P.Y(), P.Z()}, near);
    if (gap < least) least = gap, peerEdge = c.Edge();
  }

  nq_ob* const faces[] = {nq_face_of_te(edge), nq_face_of_te(edge->twin)};
  const int inside = 1;
  RollingInput in{
      {{1, faces, &inside}, {1, faces + 1, &inside}}, 0, kTolerance, 0.5 * kDegree, {kRadius}};
  in.fit.u_max = 400;
  OwnedHeader ours;
  TopoDS_Shape theirs;
  bench::compare(
      name, aim,
      [&] {
        zs_msf_header* header = nullptr;
        if (rollingFillet(in, &header) != 1) throw std::runtime_error("no fillet");
        ours.reset(header);
      },
      [&] {
        BRepFilletAPI_MakeFillet fillet(body);
        fillet.Add(kRadius, peerEdge);
        fillet.Build();
        theirs = fillet.Generated(peerEdge).First();
      });
  const auto describe = [&](const char* who) {
    const nq_surface* s = ours->filSrf->first->srf;
    std::printf("    %s: %d x %d points, gap %.2g\n", who, s->nsu + s->degu, s->nsv + s->degv,
                test::measure(ours.get(), kRadius, 1009).gap());
  };
  describe("ours");
  const auto spline =
      Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(theirs)));
  if (spline) std::printf("    peer: %d x %d points\n", spline->NbVPoles(), spline->NbUPoles());
}

void compareTubes(const Handle(Geom_BSplineCurve) & curve) {
  const real::Owned<nq_curve> ours(nq_crv_bs(real::splineOf(*curve, 3)));
  const TopoDS_Wire spine = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(curve).Edge());
  const gp_Circ circle(gp_Ax2(curve->StartPoint(), curve->DN(curve->FirstParameter(), 1)), kRadius);
  const TopoDS_Wire profile = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle).Edge());
  bench::compare(
      "tube along the wavy edge", 1,
      [&] {
        const real::Owned<nq_srfl> tube(
            zs_tube_from_crv(ours.get(), kRadius, nullptr, 3, 0, 0, 0, 0, kTolerance, 5, 3, 0, 0));
        if (!tube) throw std::runtime_error("no tube");
      },
      [&] { bench::keep(BRepOffsetAPI_MakePipe(spine, profile).Shape()); });
}

}  // namespace

int main() {
  compareFillets("fillet along a wavy edge", 0.5, blockUnder(wave()), {100, 0, 50});
  compareFillets("fillet on a box edge", 1, BRepPrimAPI_MakeBox(100, 60, 40), {50, 0, 40});
  compareTubes(wave());
}
