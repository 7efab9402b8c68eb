// Real CAD parts as shells of our NURBS kernel, with their measures from Open CASCADE (the peer).
//
//   for (const real::Part& part : real::load("screw.step")) use(part.shell.get(), part.volume);
//
// For benchmarks only: `kr_bench(<library> RealPartsBench realParts)` links all that is needed. The
// files are read where the Debian package occt-misc puts them.
//
// What a shell is like:
// - A face's outer loop comes first and runs counter-clockwise in (u, v); holes run clockwise.
//   `rev` tells that the normal out of the body is opposite to Su x Sv.
// - Loops close in (u, v) and lie in the domain, both within their edges' `tol` in space. A seam is
//   two twins in one loop; a pole is an edge with `sing` and without a curve in space.
// - Of two twins the first holds the curve in space. A (u, v) curve runs with its loop on that
//   curve's [a, b], or on [-b, -a] with `rev`; at equal parameters they agree within `tol`.
// - Surfaces with simple knots around a closed direction stay periodic; the others are clamped.
//
// The peer's conversion spoils a few faces of bottle.brep and Propeller.rle: their `tol` tells.
// The peer's area of terrain.brep (100 000 control points) is not confirmed.
#pragma once

#include <zlib.h>

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepGProp.hxx>
#include <BRepLib.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2dConvert_ApproxCurve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Conic.hxx>
#include <Geom2d_OffsetCurve.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <IGESControl_Reader.hxx>
#include <Message.hxx>
#include <STEPControl_Reader.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <memory>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

// The peer's readers leak.
extern "C" [[gnu::weak]] const char* __lsan_default_suppressions() { return "leak:libTK"; }

namespace real {

struct Delete {
  void operator()(nq_ob* ob) const { nq_delete(&ob); }
};
template <class T>
using Owned = std::unique_ptr<T, Delete>;

// One side of an edge: ours, and the same curves as the peer's, with the same parameters.
struct Edge {
  nq_tedge* te;
  Handle(Geom_BSplineCurve) curve;  // null at a pole
  Handle(Geom2d_BSplineCurve) uv;
};

struct Face {
  nq_face* face;
  Handle(Geom_BSplineSurface) surface;  // the same surface with the same parameters
  TopoDS_Face peer;                     // after the conversion; its (u, v) are ours less `shift`
  gp_Vec2d shift;
  std::vector<Edge> edges;  // loop by loop
  double area;
};

// A solid, a shell outside of solids, or all loose faces of a file.
struct Part {
  std::string name;  // file#index
  Owned<nq_shell> shell;
  std::vector<Face> faces;  // in the order of the shell's ring
  TopoDS_Shape peer;        // as it is in the file
  bool closed;              // every edge has a twin
  double area, volume;      // the volume is 0 unless closed
  nq_mmbox box;             // tight
  double size;              // its diagonal
  double tol;               // the largest of the edges'
};

// ---- Files

inline std::vector<std::string>& paths() {
  static std::vector<std::string> all = [] {
    const std::string occ = "/usr/share/opencascade/data/";
    std::vector<std::string> found = {occ + "step/screw.step", occ + "step/linkrods.step",
                                      occ + "iges/bearing.iges", occ + "iges/hammer.iges"};
    std::istringstream bodies(
        "Axis_of_bearing Ball Bottom CrankArm MODERN_Chair_1 MODERN_Cooker_1 MODERN_Exhaust_1 "
        "MODERN_Sink_1 MODERN_Table_1 Motor-c Pump_Nut Pump_TopCover Top bottle face face1 face2 "
        "fuse hammer mal_ecrou mal_tige mal_vis shell1 solid terrain wedge_ok wing");
    for (std::string name; bodies >> name;) found.push_back(occ + "occ/" + name + ".brep");
    for (const char* name : {"CylinderHead", "EngineBlock", "Piston", "Propeller"})
      found.push_back(occ + "occ/" + name + ".rle");
    return found;
  }();
  return all;
}

inline std::string nameOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// The shape in a file of paths(), given by its name. The loose faces of IGES files are sewn.
inline TopoDS_Shape read(const std::string& name) {
  const auto path = std::ranges::find(paths(), name, nameOf);
  const gzFile file = path == paths().end() ? nullptr : gzopen(path->c_str(), "rb");
  if (!file) throw std::runtime_error("no file " + name);
  std::stringstream text;
  char block[1 << 16];
  for (int n; (n = gzread(file, block, sizeof block)) > 0;) text.write(block, n);
  gzclose(file);

  Message::DefaultMessenger()->ChangePrinters().Clear();
  TopoDS_Shape shape;
  if (name.find(".st") != name.npos) {
    STEPControl_Reader reader;
    reader.ReadStream(name.c_str(), text);
    reader.TransferRoots();
    shape = reader.OneShape();
  } else if (name.ends_with(".iges")) {
    IGESControl_Reader reader;
    reader.ReadFile(path->c_str());
    reader.TransferRoots();
    Bnd_Box box;
    BRepBndLib::Add(reader.OneShape(), box);
    BRepBuilderAPI_Sewing sewing(1e-4 * std::sqrt(box.SquareExtent()));
    sewing.Add(reader.OneShape());
    sewing.Perform();
    shape = sewing.SewedShape();
  } else {
    BRepTools::Read(shape, text, BRep_Builder());
  }
  if (shape.IsNull()) throw std::runtime_error("nothing in " + name);
  BRepTools::Clean(shape);
  return shape;
}

// The shapes that become parts. A body that an assembly uses several times counts once.
inline std::vector<TopoDS_Shape> bodies(const TopoDS_Shape& shape) {
  std::vector<TopoDS_Shape> all;
  std::set<const TopoDS_TShape*> seen;
  const auto isNew = [&](const TopoDS_Shape& s) {
    return TopExp_Explorer(s, TopAbs_FACE).More() && seen.insert(s.TShape().get()).second;
  };
  for (TopExp_Explorer i(shape, TopAbs_SOLID); i.More(); i.Next())
    if (isNew(i.Current())) all.push_back(i.Current());
  for (TopExp_Explorer i(shape, TopAbs_SHELL, TopAbs_SOLID); i.More(); i.Next())
    if (isNew(i.Current())) all.push_back(i.Current());
  TopoDS_Compound loose;
  BRep_Builder().MakeCompound(loose);
  for (TopExp_Explorer i(shape, TopAbs_FACE, TopAbs_SHELL); i.More(); i.Next())
    if (isNew(i.Current())) BRep_Builder().Add(loose, i.Current());
  if (loose.NbChildren()) all.push_back(loose);
  return all;
}

// ---- The peer's splines as ours

// A periodic one must have a simple knot or a full one at its start.
template <class Curve>
nq_spline* splineOf(const Curve& c, int dim) {
  const TColStd_Array1OfReal& knots = c.KnotSequence();
  const int deg = c.Degree(), n = knots.Length() - 2 * deg - 1;
  krNQ::nqCompactSpline s(n, deg, 0, dim, c.IsRational());
  std::copy(knots.begin(), knots.end(), s.knots - deg);
  for (int i = 0; i < n + deg; ++i) {
    const int pole = i % c.NbPoles() + 1;
    for (int k = 0; k < dim; ++k) s.cvs[i * s.cvSize + k] = c.Pole(pole).Coord(k + 1);
    if (s.rational) s.cvs[i * s.cvSize + dim] = c.Weight(pole);
  }
  nq_spline* spline = s.toNQ();
  if (!spline) throw std::runtime_error("the kernel refuses a curve");
  nq_set_form_bs(spline);
  return spline;
}

inline nq_surface* surfaceOf(const Geom_BSplineSurface& p) {
  const TColStd_Array1OfReal &u = p.UKnotSequence(), &v = p.VKnotSequence();
  krNQ::nqCompactSurface s(u.Length() - 2 * p.UDegree() - 1, v.Length() - 2 * p.VDegree() - 1,
                           p.UDegree(), p.VDegree(), 0, 0, 3, p.IsURational() || p.IsVRational());
  std::copy(u.begin(), u.end(), s.knotsU - s.degU);
  std::copy(v.begin(), v.end(), s.knotsV - s.degV);
  for (int i = 0; i < s.getNumUCVs(); ++i)
    for (int j = 0; j < s.getNumVCVs(); ++j) {
      const int a = i % p.NbUPoles() + 1, b = j % p.NbVPoles() + 1;
      double* P = s.cvs + i * s.strideU + j * s.strideV;
      p.Pole(a, b).Coord(P[0], P[1], P[2]);
      if (s.rational) P[3] = p.Weight(a, b);
    }
  nq_surface* surface = s.toNQ();
  if (!surface) throw std::runtime_error("the kernel refuses a surface");
  nq_set_formuv(surface);
  return surface;
}

// The point at the nearest (u, v) of the domain.
inline gp_Pnt imageOf(const Geom_BSplineSurface& s, const gp_Pnt2d& uv) {
  double u0, u1, v0, v1;
  s.Bounds(u0, u1, v0, v1);
  return s.Value(std::clamp(uv.X(), u0, u1), std::clamp(uv.Y(), v0, v1));
}

namespace detail {

// The stretch [a, b] of a spline, with its parameters.
template <class Spline>
Handle(Spline) stretch(const Handle(Spline) & whole, double a, double b) {
  const Handle(Spline) c = Handle(Spline)::DownCast(whole->Copy());
  const double first = c->FirstParameter(), last = c->LastParameter();
  const bool all = std::abs(a - first) + std::abs(b - last) < 1e-9 * (b - a);
  if (!c->IsPeriodic() && !all)
    c->Segment(std::max(a, first), std::min(b, last));
  else if (c->IsPeriodic() && !(all && c->Multiplicity(1) == 1))
    c->Segment(a, std::min(b, a + c->Period()));
  const double from = c->FirstParameter(), to = c->LastParameter();
  TColStd_Array1OfReal knots = c->Knots();
  for (double& t : knots) t = t == to ? b : a + (t - from) * (b - a) / (to - from);
  c->SetKnots(knots);
  return c;
}

inline Handle(Geom_BSplineCurve) curveOf(const TopoDS_Edge& edge) {
  double a, b;
  Handle(Geom_Curve) c = BRep_Tool::Curve(edge, a, b);
  if (!c) throw std::runtime_error("an edge without curve");
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(c)) c = trimmed->BasisCurve();
  auto spline = Handle(Geom_BSplineCurve)::DownCast(c);
  // A trimmed Bezier curve would come back on [0, 1].
  if (c->IsKind(STANDARD_TYPE(Geom_BezierCurve))) spline = GeomConvert::CurveToBSplineCurve(c);
  if (!spline) spline = GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(c, a, b));
  return stretch(spline, a, b);
}

// The peer's conversion lays some seams of surfaces of revolution slantwise: their ends are a
// period off.
inline void straightenSeam(Geom2d_BSplineCurve& uv, const TopoDS_Edge& edge,
                           const TopoDS_Face& face) {
  double u0, u1, v0, v1;
  BRep_Tool::Surface(face)->Bounds(u0, u1, v0, v1);
  const gp_Vec2d way(uv.StartPoint(), uv.EndPoint());
  if (!BRep_Tool::IsClosed(edge, face) || std::abs(way.X()) < 0.5 * (u1 - u0) ||
      std::abs(way.Y()) < 1e-6 * (v1 - v0))
    return;
  const double u = uv.StartPoint().X();
  for (int i = 1; i <= uv.NbPoles(); ++i) uv.SetPole(i, {u, uv.Pole(i).Y()});
}

// In the direction of the edge's curve in space.
inline Handle(Geom2d_BSplineCurve) uvOf(const TopoDS_Edge& edge, const TopoDS_Face& face) {
  double a, b;
  Handle(Geom2d_Curve) c = BRep_Tool::CurveOnSurface(edge, face, a, b);
  if (!c) throw std::runtime_error("an edge without (u, v) curve");
  if (const auto trimmed = Handle(Geom2d_TrimmedCurve)::DownCast(c)) c = trimmed->BasisCurve();
  auto spline = Handle(Geom2d_BSplineCurve)::DownCast(c);
  if (spline) return stretch(spline, a, b);
  const Handle(Geom2d_Curve) part = new Geom2d_TrimmedCurve(c, a, b);
  // The exact spline of a conic would have other parameters.
  if (c->IsKind(STANDARD_TYPE(Geom2d_Conic)) || c->IsKind(STANDARD_TYPE(Geom2d_OffsetCurve)))
    return Geom2dConvert_ApproxCurve(part, 1e-9, GeomAbs_C2, 200, 7).Curve();
  spline = Geom2dConvert::CurveToBSplineCurve(part);
  TColStd_Array1OfReal knots = spline->Knots();
  knots.ChangeFirst() = a, knots.ChangeLast() = b;  // a line or a Bezier curve: one span
  spline->SetKnots(knots);
  return spline;
}

// Makes the domain of a periodic u hold [low, high] + the shift that is returned.
inline double holdInU(Geom_BSplineSurface& s, double low, double high) {
  if (!s.IsUPeriodic()) return 0;
  const double period = s.UPeriod(), slack = 1e-6 * period;
  const double shift = -period * std::floor((low + slack - s.UKnot(1)) / period);
  if (high + shift > s.UKnot(1) + period + slack) {
    s.InsertUKnot(low + shift, s.UDegree(), 1e-9 * period, false);
    int below, above;
    s.LocateU(low + shift, 1e-9 * period, below, above);
    s.SetUOrigin(below);
  }
  if (s.UMultiplicity(1) > 1) s.IncreaseUMultiplicity(1, s.UDegree());
  return shift;
}

struct Side {
  TopoDS_Edge edge;
  Handle(Geom2d_BSplineCurve) uv;  // with the loop
};

// The sides of a wire, each followed by the one that starts at its end.
inline std::vector<Side> loopOf(const TopoDS_Shape& wire, const TopoDS_Face& face) {
  std::vector<Side> loop;
  for (TopoDS_Iterator i(wire); i.More(); i.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(i.Value());
    if (edge.Orientation() != TopAbs_FORWARD && edge.Orientation() != TopAbs_REVERSED) continue;
    const Handle(Geom2d_BSplineCurve) uv = uvOf(edge, face);
    straightenSeam(*uv, edge, face);
    if (edge.Orientation() == TopAbs_REVERSED) {
      const double b = uv->LastParameter();
      uv->Reverse();
      TColStd_Array1OfReal knots = uv->Knots();
      const double by = -b - uv->FirstParameter();
      for (double& t : knots) t += by;
      uv->SetKnots(knots);
    }
    loop.push_back({edge, uv});
  }
  for (auto side = loop.begin(); loop.end() - side > 2; ++side) {
    const auto gap = [&](const Side& next) {
      const bool met =
          TopExp::LastVertex(side->edge, true).IsSame(TopExp::FirstVertex(next.edge, true));
      return std::pair(!met, side->uv->EndPoint().Distance(next.uv->StartPoint()));
    };
    std::iter_swap(side + 1, std::ranges::min_element(side + 1, loop.end(), {}, gap));
  }
  return loop;
}

// In (u, v).
inline double areaOf(const std::vector<Side>& loop) {
  double area = 0;
  for (const Side& side : loop) {
    const int n = 8 * side.uv->NbKnots();
    gp_Pnt2d last = side.uv->StartPoint();
    for (int i = 1; i <= n; ++i) {
      const gp_Pnt2d next = side.uv->Value(
          std::lerp(side.uv->FirstParameter(), side.uv->LastParameter(), double(i) / n));
      area += 0.5 * last.XY().Crossed(next.XY());
      last = next;
    }
  }
  return std::abs(area);
}

// How far (u, v) lies outside the domain, in space.
inline double overhangOf(const Geom_BSplineSurface& s, const gp_Pnt2d& uv) {
  double u0, u1, v0, v1;
  s.Bounds(u0, u1, v0, v1);
  const double u = std::clamp(uv.X(), u0, u1), v = std::clamp(uv.Y(), v0, v1);
  if (u == uv.X() && v == uv.Y()) return 0;
  gp_Pnt P;
  gp_Vec Su, Sv;
  s.D1(u, v, P, Su, Sv);
  return ((uv.X() - u) * Su + (uv.Y() - v) * Sv).Magnitude();
}

// The largest gap between the curves of an edge, between it and the domain, and between its end and
// the next one's start.
inline double gapOf(const Geom_BSplineSurface& s, const Edge& e, const Edge& next) {
  const auto image = [&s](const gp_Pnt2d& uv) { return imageOf(s, uv); };
  double gap = image(e.uv->EndPoint()).Distance(image(next.uv->StartPoint()));
  if (!e.curve) return gap;
  const int n = 8 * std::clamp(std::max(e.uv->NbKnots(), e.curve->NbKnots()), 4, 1000);
  for (int i = 0; i <= n; ++i) {
    const double t = std::lerp(e.uv->FirstParameter(), e.uv->LastParameter(), double(i) / n);
    const gp_Pnt2d uv = e.uv->Value(t);
    gap =
        std::max({gap, image(uv).Distance(e.curve->Value(e.te->rev ? -t : t)), overhangOf(s, uv)});
  }
  return gap;
}

class ShellBuilder {
 public:
  explicit ShellBuilder(Part& part) : m_part(part) {
    part.shell.reset(nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr));
  }

  void add(const TopoDS_Face& peer, double area) {
    const TopoDS_Face forward = TopoDS::Face(peer.Oriented(TopAbs_FORWARD));
    Face f{nullptr, nullptr, peer, {}, {}, area};
    setSurface(f, forward);
    nq_shell* shell = m_part.shell.get();
    f.face = nq_bld_face(nullptr, shell->face ? shell->face->prev : nullptr, shell,
                         surfaceOf(*f.surface), peer.Orientation() == TopAbs_REVERSED, 0, nullptr);
    if (!shell->face) shell->face = f.face;
    std::vector<std::vector<Side>> loops;
    for (TopExp_Explorer i(forward, TopAbs_WIRE); i.More(); i.Next())
      loops.push_back(loopOf(i.Current(), forward));
    if (loops.empty()) throw std::runtime_error("a face without boundary");
    const auto outer = std::ranges::max_element(loops, {}, areaOf);
    std::rotate(loops.begin(), outer, outer + 1);
    for (const std::vector<Side>& loop : loops) addLoop(f, loop);
    m_part.faces.push_back(std::move(f));
  }

 private:
  static void setSurface(Face& f, const TopoDS_Face& forward) {
    Handle(Geom_Surface) s = BRep_Tool::Surface(forward);
    if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(s))
      s = trimmed->BasisSurface();
    f.surface = GeomConvert::SurfaceToBSplineSurface(s);  // a copy
    double u0, u1, v0, v1;
    BRepTools::UVBounds(forward, u0, u1, v0, v1);
    f.shift.SetX(holdInU(*f.surface, u0, u1));
    f.surface->ExchangeUV();
    f.shift.SetY(holdInU(*f.surface, v0, v1));
    f.surface->ExchangeUV();
  }

  void addLoop(Face& f, const std::vector<Side>& loop) {
    if (loop.empty()) return;
    nq_boundary*& first = f.face->bnd;
    nq_boundary* bnd =
        nq_bld_bnd(nullptr, first ? first->prev : nullptr, f.face, first != nullptr, nullptr);
    if (!first) first = bnd;
    const size_t start = f.edges.size();
    for (const Side& side : loop) {
      side.uv->Translate(f.shift);
      f.edges.push_back(addEdge(bnd, side));
    }
    for (size_t i = 0; i < loop.size(); ++i) {
      const Edge &e = f.edges[start + i], &next = f.edges[start + (i + 1) % loop.size()];
      const double tol = std::max(NQ_tol_dist, 1.1 * gapOf(*f.surface, e, next));
      for (nq_tedge* te : {e.te, e.te->twin})
        if (te) te->tol = te->ptol = std::max({tol, te->tol, e.te->tol});
      m_part.tol = std::max(m_part.tol, tol);
    }
  }

  Edge addEdge(nq_boundary* bnd, const Side& side) {
    const bool pole = BRep_Tool::Degenerated(side.edge);
    const size_t index = m_known.Add(side.edge) - 1;
    if (index == m_first.size())
      m_first.push_back({nullptr, pole ? nullptr : curveOf(side.edge), nullptr});
    Edge& first = m_first[index];
    nq_tedge* twin = pole ? nullptr : first.te;
    nq_curve* crv = pole || twin ? nullptr : nq_crv_bs(splineOf(*first.curve, 3));
    const bool rev = !pole && side.edge.Orientation() == TopAbs_REVERSED;
    nq_tedge* te =
        nq_bld_te(nullptr, bnd->te ? bnd->te->prev : nullptr, bnd, crv, twin ? twin->tol : 0, rev,
                  -1, pole, nq_crv_bs(splineOf(*side.uv, 2)), 0, twin);
    if (!bnd->te) bnd->te = te;
    if (!first.te) first.te = te;
    return {te, first.curve, side.uv};
  }

  Part& m_part;
  TopTools_IndexedMapOfShape m_known;
  std::vector<Edge> m_first;  // of each known edge
};

}  // namespace detail

// ---- Parts

// Throws what the peer throws, and std::runtime_error for a body that makes no shell.
inline Part partOf(const TopoDS_Shape& body, const std::string& name) {
  Part part{};
  part.name = name;
  part.peer = body;
  BRepBuilderAPI_NurbsConvert nurbs(body, true);
  BRepLib::SameParameter(nurbs.Shape(), 1e-7);
  TopTools_IndexedMapOfShape before, after;
  TopExp::MapShapes(body, TopAbs_FACE, before);
  TopExp::MapShapes(nurbs.Shape(), TopAbs_FACE, after);
  if (before.Extent() != after.Extent()) throw std::runtime_error("faces were lost");
  detail::ShellBuilder builder(part);
  for (int i = 1; i <= after.Extent(); ++i) {
    GProp_GProps area;
    BRepGProp::SurfaceProperties(before(i), area, 1e-9);
    builder.add(TopoDS::Face(after(i)), area.Mass());
    part.area += area.Mass();
  }

  part.closed = true;
  for (const Face& f : part.faces)
    for (const Edge& e : f.edges) part.closed &= e.te->twin || e.te->sing;
  if (part.closed) {
    GProp_GProps volume;
    BRepGProp::VolumeProperties(body, volume, 1e-9);
    part.volume = volume.Mass();
    part.shell->type = part.volume > 0 ? 1 : -1;
  }
  Bnd_Box box;
  BRepBndLib::AddOptimal(body, box, false, false);
  nq_mmbox& b = part.box;
  box.Get(b.min[0], b.min[1], b.min[2], b.max[0], b.max[1], b.max[2]);
  part.size = std::sqrt(box.SquareExtent());
  return part;
}

// All parts of a file of paths(), given by its name.
inline std::vector<Part> load(const std::string& name) {
  std::vector<Part> parts;
  for (const TopoDS_Shape& body : bodies(read(name)))
    parts.push_back(partOf(body, name + "#" + std::to_string(parts.size())));
  return parts;
}

}  // namespace real
