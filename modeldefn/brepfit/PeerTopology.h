/*
 * Rebuilds a shape of Open CASCADE, the peer, as face entities with their surfaces, bounds, edges
 * and vertices. The constructor does all the work: it numbers the peer's faces and converts them
 * in turn, each by way of its wires and edges down to the vertices. Edges and vertices are looked
 * up in maps that all faces share, so neighbours get the same entity and the shell hangs together.
 * Surfaces and curves stay analytic where there is a matching entity and become splines otherwise.
 */
#pragma once

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>

#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/surfaces/surface_of_linear_extrusion.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "tools/RealParts.h"

// For benchmarks: the peer's shapes as our entities, as a translator would describe them. Nothing
// in (u, v) is handed over.
namespace krModelDefn {

class PeerTopology {
 public:
  // Files come with seam edges and without.
  explicit PeerTopology(const TopoDS_Shape& shape, bool withSeams = true) : m_withSeams(withSeams) {
    // The map numbers its shapes from 1 in the order found. Entry i + 1 becomes m_faces[i] with
    // step ID i + 1, so an index into faces() also serves for peerFace().
    TopExp::MapShapes(shape, TopAbs_FACE, m_peerFaces);
    for (int i = 0; i < m_peerFaces.Extent(); ++i) {
      m_faces.append(faceOf(peerFace(i)));
      m_faces.back()->setStepID(i + 1);
    }
  }

  const face_list& faces() const { return m_faces; }
  const TopoDS_Face& peerFace(int i) const { return TopoDS::Face(m_peerFaces(i + 1)); }

  static kr::Reference<b_spline_curve> splineOf(const Geom_BSplineCurve& peer) {
    const krNQ::OwnedSpline spline(real::splineOf(peer, 3));
    return create_b_spline_curve(krNQ::nqCompactSpline(spline), UnspecifiedSplineForm, false);
  }
  static kr::Reference<b_spline_surface> splineOf(const Geom_BSplineSurface& peer) {
    // A copy, because the calls below change the surface, which the peer's shape still uses.
    const auto copy = Handle(Geom_BSplineSurface)::DownCast(peer.Copy());
    // A periodic direction stays so only if its first knot is simple. With a multiplicity of 2 or
    // more it is rewritten as a non-periodic one. Where the direction is not periodic anyway, the
    // call changes nothing.
    if (copy->UMultiplicity(1) > 1) copy->SetUNotPeriodic();
    if (copy->VMultiplicity(1) > 1) copy->SetVNotPeriodic();
    const krNQ::OwnedSurface patch(real::surfaceOf(*copy));
    return create_b_spline_surface(krNQ::nqCompactSurface(patch), UnspecifiedSurfaceForm, false);
  }

 private:
  static krLinear::Point pointOf(const gp_Pnt& p) { return {p.X(), p.Y(), p.Z()}; }
  static krLinear::Vector vectorOf(const gp_Vec& v) { return {v.X(), v.Y(), v.Z()}; }
  // Only the origin, z and x are passed on, and y follows from them by the right-hand rule. A
  // left-handed frame of the peer thus loses its handedness, which haveSameNormal() makes up for.
  template <class Frame>
  static kr::Reference<axis2_placement_3d> placementOf(const Frame& frame) {
    const krLinear::Point origin = pointOf(frame.Location());
    const krLinear::Vector z = vectorOf(frame.Direction()), x = vectorOf(frame.XDirection());
    // Passes the address of the first coordinate, which relies on x, y and z lying next to each
    // other.
    return create_axis2_placement_3d(&origin.x, &z.x, &x.x);
  }

  // Null unless it is a line, a circle or an ellipse.
  static kr::Reference<curve> analyticCurveOf(const Adaptor3d_Curve& peer) {
    // The curve comes without its trims, as the vertices of the edge bound it.
    switch (peer.GetType()) {
      case GeomAbs_Line:
        return lineThrough(pointOf(peer.Line().Location()), vectorOf(peer.Line().Direction()));
      case GeomAbs_Circle:
        return new circle(placementOf(peer.Circle().Position()), peer.Circle().Radius());
      case GeomAbs_Ellipse:
        return new ellipse(placementOf(peer.Ellipse().Position()), peer.Ellipse().MajorRadius(),
                           peer.Ellipse().MinorRadius());
      default:
        return nullptr;
    }
  }
  static kr::Reference<curve> profileOf(const Adaptor3d_Surface& peer) {
    const Handle(Adaptor3d_Curve) profile = peer.BasisCurve();
    // A B-spline profile is taken over its whole range, not just the part that the face uses. A
    // profile of another kind may come back null, and surfaceOf() then turns the whole surface
    // into a spline.
    if (profile->GetType() != GeomAbs_BSplineCurve) return analyticCurveOf(*profile);
    const Handle(Geom_BSplineCurve) whole = profile->BSpline();
    return splineOf(*real::detail::stretch(whole, whole->FirstParameter(), whole->LastParameter()));
  }

  static kr::Reference<surface> surfaceOf(const BRepAdaptor_Surface& peer) {
    switch (peer.GetType()) {
      case GeomAbs_Plane:
        return new plane(placementOf(peer.Plane().Position()));
      case GeomAbs_Cylinder:
        return new cylindrical_surface(placementOf(peer.Cylinder().Position()),
                                       peer.Cylinder().Radius());
      case GeomAbs_Cone:
        return new conical_surface(placementOf(peer.Cone().Position()), peer.Cone().RefRadius(),
                                   peer.Cone().SemiAngle());
      case GeomAbs_Sphere:
        return new spherical_surface(placementOf(peer.Sphere().Position()), peer.Sphere().Radius());
      case GeomAbs_Torus: {
        const double major = peer.Torus().MajorRadius(), minor = peer.Torus().MinorRadius();
        // With minor > major the tube crosses the axis and the torus has two sheets. The signed
        // distance from the axis, in the middle of the face's v range, tells them apart. For major
        // 1 and minor 2, v = 0 gives 3, the outer sheet, and v = pi gives -1, the inner one.
        const double v = (peer.FirstVParameter() + peer.LastVParameter()) / 2;
        return new toroidal_surface(placementOf(peer.Torus().Position()), major, minor,
                                    minor > major, major + minor * std::cos(v) > 0);
      }
      case GeomAbs_SurfaceOfRevolution:
        if (const auto profile = profileOf(peer))
          return new surface_of_revolution(
              profile,
              new axis1_placement(new cartesian_point(pointOf(peer.AxeOfRevolution().Location())),
                                  new direction(vectorOf(peer.AxeOfRevolution().Direction()))));
        break;
      case GeomAbs_SurfaceOfExtrusion:
        if (const auto profile = profileOf(peer))
          return new surface_of_linear_extrusion(profile, new vector(vectorOf(peer.Direction())));
        break;
      case GeomAbs_BSplineSurface:
        return splineOf(*peer.BSpline());
      default:
        break;
    }
    // Reached by the other kinds of surface, and by swept ones without a usable profile. It is
    // trimmed to the face's range first, since the conversion needs finite bounds.
    return splineOf(*GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(
        BRep_Tool::Surface(peer.Face()), peer.FirstUParameter(), peer.LastUParameter(),
        peer.FirstVParameter(), peer.LastVParameter())));
  }

  // The peer's frames may be left-handed.
  static bool haveSameNormal(const BRepAdaptor_Surface& peer, const surface& ours) {
    // A spline keeps the directions of the peer's u and v, and with them the normal.
    if (dynamic_cast<const b_spline_surface*>(&ours)) return true;
    gp_Pnt p;
    gp_Vec su, sv;
    // At 0.4 of both ranges the sample keeps off their ends. On a full sphere, v from -pi/2 to
    // pi/2 gives -0.1 pi, well away from the poles, where su vanishes and there would be no
    // normal.
    peer.D1(std::lerp(peer.FirstUParameter(), peer.LastUParameter(), 0.4),
            std::lerp(peer.FirstVParameter(), peer.LastVParameter(), 0.4), p, su, sv);
    double u = 0, v = 0;
    // Our u and v need not match the peer's, so the same point is found again by projection.
    ours.project(pointOf(p), u, v);
    return vectorOf(su ^ sv) * ours.evalNormal(u, v) > 0;
  }

  kr::Reference<vertex> vertexOf(const TopoDS_Vertex& peer) {
    // Add() gives the number of a shape it knows already, or the next free one. With two vertices
    // stored, a new one gets 3, so index 2 equals the size of the list and the entity is appended.
    const int index = m_peerVertices.Add(peer) - 1;
    const krLinear::Point position = pointOf(BRep_Tool::Pnt(peer));
    if (index == m_vertices.size()) m_vertices.append(createVertex(&position.x));
    return m_vertices[index];
  }

  kr::Reference<edge> edgeOf(const TopoDS_Edge& peer) {
    // The map ignores orientation, so the two faces at an edge, which run through it in opposite
    // directions, share one edge entity.
    const int index = m_peerEdges.Add(peer) - 1;
    if (index < m_edges.size()) return m_edges[index];
    kr::Reference<curve> geometry = analyticCurveOf(BRepAdaptor_Curve(peer));
    if (!geometry) geometry = splineOf(*real::detail::curveOf(peer));
    // First and last vertex are taken without regard to the edge's orientation, so they fit the
    // direction of the curve whichever face comes first. The direction of use goes into the
    // oriented_edge.
    m_edges.append(new edge_curve(vertexOf(TopExp::FirstVertex(peer)),
                                  vertexOf(TopExp::LastVertex(peer)), geometry, true));
    m_edges.back()->setStepID(index + 1);
    return m_edges.back();
  }

  // A loop that loses a seam edge falls into two.
  void addLoops(const edge_list& edges, const kr::Reference<vertex>& ifEmpty,
                reference_list<loop>& loops) const {
    // With seams kept this loop never runs. Otherwise it looks for an edge used twice in the loop
    // and cuts there. The wall of a cylinder, [seam, top, seam, bottom], gives between = [top] and
    // around = [bottom]; both are searched again for further seams.
    for (int i = 0; !m_withSeams && i < edges.size(); ++i)
      for (int j = i + 1; j < edges.size(); ++j) {
        if (edges[i]->getEdgeElement() != edges[j]->getEdgeElement()) continue;
        edge_list between, around = edges;
        between.insert(between.end(), edges.begin() + i + 1, edges.begin() + j);
        around.erase(around.begin() + i, around.begin() + j + 1);
        // Nothing may be left between the two uses. A sphere bounded by [seam, seam] gives two
        // empty lists, which become vertex loops at the seam's end and start, the two poles.
        addLoops(between, edges[i]->getEdgeEnd(), loops);
        return addLoops(around, edges[i]->getEdgeStart(), loops);
      }
    if (edges.isEmpty())
      loops.append(new vertex_loop(ifEmpty));
    else
      loops.append(new edge_loop(edges));
  }

  reference_list<loop> loopsOf(const TopoDS_Face& forward) {
    reference_list<loop> loops;
    for (TopExp_Explorer wire(forward, TopAbs_WIRE); wire.More(); wire.Next()) {
      const std::vector<real::detail::Side> sides = real::detail::loopOf(wire.Current(), forward);
      edge_list edges;
      // Degenerated edges, as at the tip of a cone, have no curve in space and are left out.
      for (const auto& [peer, uv] : sides)
        if (!BRep_Tool::Degenerated(peer))
          edges.append(new oriented_edge(edgeOf(peer), peer.Orientation() == TopAbs_FORWARD));
      // If the wire had nothing but degenerated edges, this vertex stands for the whole loop.
      if (!sides.empty()) addLoops(edges, vertexOf(TopExp::FirstVertex(sides[0].edge)), loops);
    }
    return loops;
  }

  kr::Reference<face> faceOf(const TopoDS_Face& peer) {
    // The wires are walked on the forward face, so the edges run as the bare surface has them. The
    // face's own orientation comes back in through the bounds and the sense below.
    const TopoDS_Face forward = TopoDS::Face(peer.Oriented(TopAbs_FORWARD));
    const bool isForward = peer.Orientation() != TopAbs_REVERSED;
    reference_list<face_bound> bounds;
    for (const auto& bound : loopsOf(forward)) bounds.append(new face_bound(bound, isForward));
    const BRepAdaptor_Surface adaptor(forward);
    const kr::Reference<surface> geometry = surfaceOf(adaptor);
    // Two reversals cancel out: a reversed face whose surface has the opposite normal in our
    // description gives false == false, so the sense is true.
    return new face_surface(geometry, isForward == haveSameNormal(adaptor, *geometry), bounds);
  }

  const bool m_withSeams;
  // Each map belongs to the list of the same name, whose index is one less. The two must grow
  // together, and nothing may be removed.
  TopTools_IndexedMapOfShape m_peerFaces, m_peerEdges, m_peerVertices;
  face_list m_faces;
  reference_list<edge> m_edges;
  reference_list<vertex> m_vertices;
};

}  // namespace krModelDefn
