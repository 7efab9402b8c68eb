// Fillets and tubes against the peer's at equal deviation. Both results are measured against the
// exact shape, and the peer gets the loosest tolerance with which it is as good as ours.
// Its fillets hardly heed the tolerance, so they stay finer than ours; the figures are printed.
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepOffsetAPI_MakePipeShell.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <functional>
#include <gp_Circ.hxx>

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"
#include "modeldefn/fillet/tube/TubeFromCurve.h"
#include "tools/Compare.h"
#include "tools/RealParts.h"

using namespace msf;

namespace {

constexpr double kRadius = 2, kTolerance = 1e-3, kHeight = 50;
constexpr int kRounds = 25;

Handle(Geom_BSplineCurve) wave() {
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 41);
  // The array counts from 1. The sines bend with a curvature of at most 10/225 + 4/49, about
  // 0.126, which is a radius of nearly 8, so a ball of radius 2 can roll along the edge.
  for (int i = 0; i <= 40; ++i) {
    const double x = 5 * i;
    points->SetValue(i + 1, gp_Pnt(x, 10 * std::sin(x / 15) + 4 * std::sin(x / 7), 0));
  }
  GeomAPI_Interpolate through(points, false, 1e-7);
  through.Perform();
  return through.Curve();
}

// Closes the wave with three straight edges, each starting where the previous one ends, and raises
// the face by kHeight. The wave stays within 14 of y = 0, so it doesn't meet the side at y = -60.
TopoDS_Shape blockUnder(const Handle(Geom_BSplineCurve) & curve) {
  const gp_Pnt corners[] = {curve->EndPoint(), {200, -60, 0}, {0, -60, 0}, curve->StartPoint()};
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(curve).Edge());
  for (int i : {1, 2, 3}) outline.Add(BRepBuilderAPI_MakeEdge(corners[i - 1], corners[i]).Edge());
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(),
                               gp_Vec(0, 0, kHeight));
}

// All shapes here are parts of a tube, whose spine keeps a distance from a curve in the xy-plane.
struct ExactShape {
  const nq_curve* curve;
  double aside = 0, height = 0;  // of the spine

  // Works in the cross-section: the distance to the curve in the plane, less `aside`, and the
  // height above the spine give the distance to the spine, from which the radius is taken. With
  // aside 2 and height 48, a point on the top face 2 from the edge gives |hypot(0, 2) - 2| = 0,
  // and so does one on the side face at z = 48.
  double distanceTo(const Vector& P) const {
    const Vector below(P.x, P.y, 0);
    double t = 0;
    Triple foot;
    rma_clspt_crv(curve, Triple(below), 0, &t);
    if (t <= domainOf(curve).t0 || t >= domainOf(curve).t1) return 0;  // the ends are cut freely
    nq_eval1_0(t, curve, foot);
    return std::abs(std::hypot(distance(below, Vector(foot.xyz)) - aside, P.z - height) - kRadius);
  }

  // The largest distance over a grid, which is fine in either direction in turn.
  double deviationOf(const SurfaceDomain& domain,
                     const std::function<Vector(double, double)>& pointAt) const {
    // The constants are doubles so that i / kFine is not an integer division. Each surface is
    // measured at 2 * 1010 * 13 = 26260 points.
    constexpr double kFine = 1009, kCoarse = 12;
    double largest = 0;
    for (int i = 0; i <= kFine; ++i)
      for (int j = 0; j <= kCoarse; ++j)
        for (auto [s, t] : {std::pair(i / kFine, j / kCoarse), std::pair(j / kCoarse, i / kFine)})
          largest = std::max(largest, distanceTo(pointAt(domain.u.at(s), domain.v.at(t))));
    return largest;
  }
};

struct Quality {
  double deviation = 0;
  int points = 0;  // 0 for a cylinder
};

Quality qualityOf(const nq_srfl* surfaces, const ExactShape& exact) {
  Quality quality;
  for (const nq_srfs* member : nqi::Ring(surfaces->first)) {
    const nq_surface* s = member->srf;
    const auto pointAt = [&](double u, double v) {
      const double uv[] = {u, v};
      return evalSurface(s, uv, 0).value().P;
    };
    quality.deviation = std::max(quality.deviation, exact.deviationOf(surfaceDomainOf(s), pointAt));
    // Points add up over the patches, while the deviation is that of the worst patch.
    quality.points += (s->nsu + s->degu) * (s->nsv + s->degv);
  }
  return quality;
}

Quality qualityOf(const TopoDS_Shape& shape, const ExactShape& exact) {
  Quality quality;
  for (TopExp_Explorer i(shape, TopAbs_FACE); i.More(); i.Next()) {
    const BRepAdaptor_Surface s(TopoDS::Face(i.Current()));
    const auto pointAt = [&](double u, double v) {
      const gp_Pnt P = s.Value(u, v);
      return Vector(P.X(), P.Y(), P.Z());
    };
    const SurfaceDomain domain{{s.FirstUParameter(), s.LastUParameter()},
                               {s.FirstVParameter(), s.LastVParameter()}};
    quality.deviation = std::max(quality.deviation, exact.deviationOf(domain, pointAt));
    // Other kinds of surface have no poles to count, but their deviation has already been included
    // above.
    if (s.GetType() == GeomAbs_BSplineSurface) quality.points += s.NbUPoles() * s.NbVPoles();
  }
  return quality;
}

using Surfaces = real::Owned<nq_srfl>;

void compareEquals(const char* name, double aim, const ExactShape& exact,
                   const std::function<Surfaces()>& ours,
                   const std::function<TopoDS_Shape(double tolerance)>& peer) {
  const Quality own = qualityOf(ours().get(), exact);
  double tolerance = 16 * own.deviation;
  Quality other;
  // Each step divides the tolerance by the square root of 2. From 16 times our deviation down to a
  // hundredth of it takes 22 steps at most, so the loop ends even if the peer never gets as good.
  // `other` is measured in the condition and thus belongs to the tolerance that is timed below.
  while ((other = qualityOf(peer(tolerance), exact)).deviation > own.deviation &&
         tolerance > own.deviation / 100)
    tolerance /= std::numbers::sqrt2;
  bench::compare<bench::CpuClock>(
      name, aim, [&] { bench::keep(ours()); }, [&] { bench::keep(peer(tolerance)); }, kRounds);
  std::printf("    deviation %.2g with %d points; peer %.2g with %d, when asked for %.2g\n",
              own.deviation, own.points, other.deviation, other.points, tolerance);
}

// Rounds the body's edge that passes nearest to the point.
void compareFillets(const char* name, double aim, const TopoDS_Shape& body, const Vector& near,
                    const ExactShape& exact) {
  const real::Part part = real::partOf(body, name);
  // An edge is judged by the point at the middle of its parameter range. The search is made
  // separately in our part and in the peer's body, with the same measure, so that both round the
  // same edge.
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

  // The fillet runs between the two faces that meet at the edge, which are reached from the edge
  // and its twin. `in` points into these locals, so they must outlive the calls of the lambda
  // below.
  nq_ob* const faces[] = {nq_face_of_te(edge), nq_face_of_te(edge->twin)};
  const int inside = 1;
  RollingInput in{
      {{1, faces, &inside}, {1, faces + 1, &inside}}, 0, kTolerance, 0.5 * kDegree, {kRadius}};
  in.fit.u_max = 400;
  compareEquals(
      name, aim, exact,
      [&] {
        zs_msf_header* header = nullptr;
        if (rollingFillet(in, &header) != 1) throw std::runtime_error("no fillet");
        // The surfaces are taken out of the header and replaced by null, so they survive when the
        // temporary owner releases the header.
        return Surfaces(std::exchange(OwnedHeader(header)->filSrf, nullptr));
      },
      [&](double tolerance) {
        // Its defaults, which go with a tolerance of 1e-4, in proportion.
        BRepFilletAPI_MakeFillet fillet(body);
        // Only the last three values follow the tolerance: for 1e-3 they are 1e-3, 1e-4 and 1e-2.
        fillet.SetParams(1e-2, 1e-4, 1e-5, tolerance, tolerance / 10, 10 * tolerance);
        fillet.Add(kRadius, peerEdge);
        fillet.Build();
        // Only the face made from the edge is returned, so the rest of the body doesn't enter the
        // measurement.
        return fillet.Generated(peerEdge).First();
      });
}

void compareTubes(const Handle(Geom_BSplineCurve) & curve, const nq_curve* own) {
  const TopoDS_Wire spine = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(curve).Edge());
  // The profile has to stand across the spine, so its axis is the tangent at the start of the
  // curve.
  const gp_Circ circle(gp_Ax2(curve->StartPoint(), curve->DN(curve->FirstParameter(), 1)), kRadius);
  const TopoDS_Wire profile = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle).Edge());
  // `aside` and `height` stay 0 here, since the curve itself is the spine of the tube.
  compareEquals(
      "tube along the wavy edge", 1, {own},
      [&] {
        Surfaces tube(
            zs_tube_from_crv(own, kRadius, nullptr, 3, 0, 0, 0, 0, kTolerance, 5, 3, 0, 0));
        if (!tube) throw std::runtime_error("no tube");
        return tube;
      },
      [&](double tolerance) {
        BRepOffsetAPI_MakePipeShell pipe(spine);
        pipe.SetTolerance(tolerance, tolerance);
        pipe.SetMaxSegments(400);
        pipe.Add(profile);
        // Shape() builds the pipe on demand. MakeSolid isn't called, so the result is an open
        // shell without end faces that would spoil the deviation.
        return pipe.Shape();
      });
}

}  // namespace

int main() {
  const Handle(Geom_BSplineCurve) curve = wave();
  // ExactShape keeps bare pointers to these curves, so they must live until the comparisons are
  // done. Both lie at z = 0, where distanceTo looks for the foot.
  const real::Owned<nq_curve> wavy(nq_crv_bs(real::splineOf(*curve, 3)));
  const real::Owned<nq_curve> straight(nq_crv_line_t2pt(0, 1, Triple(), Triple({100, 0, 0}), 3));
  // The spine of the fillet lies one radius inside the side face and one below the top, at z = 48.
  compareFillets("fillet along a wavy edge", 0.5, blockUnder(curve), {100, 0, kHeight},
                 {wavy.get(), kRadius, kHeight - kRadius});
  compareFillets("fillet on a box edge", 1, BRepPrimAPI_MakeBox(100, 60, kHeight), {50, 0, kHeight},
                 {straight.get(), kRadius, kHeight - kRadius});
  compareTubes(curve, wavy.get());
}
