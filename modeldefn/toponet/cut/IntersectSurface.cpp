// Each face's surface is intersected with the plane first, whatever the boundary. Every section is
// then cut where it crosses edges, and each piece that lies inside divides that part of the face in
// which it runs. Sections that end inside, where the plane touches the surface, are joined before.

#include "modeldefn/toponet/cut/IntersectSurface.h"

#include <optional>

#include "krLinear/operations.h"
#include "modeldefn/toponet/convert/FaceRegion.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/cut/BoundaryCrossings.h"
#include "modeldefn/toponet/cut/FaceCut.h"
#include "modeldefn/toponet/cut/SectionNetwork.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "modeldefn/toponet/surfaces/PullBack.h"
#include "nq/Ring.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"
#include "nqInternal/faces/AreaAndVolume.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point, krLinear::Point2;

// The kernel's curves go on across seams and poles. Sections end there.
void addSections(const nq_xseg& segment, const krNQ::nqCompactSurface& surface,
                 std::vector<CurveOnSurface>& sections) {
  std::vector<std::vector<CurveOnSurface>> runs;
  for (int k = 0; k < nq_count(segment.crv); ++k) {
    const CurveOnSurface piece{compactSpline(static_cast<nq_spline*>(nq_index(segment.crv, k))),
                               compactSpline(static_cast<nq_spline*>(nq_index(segment.uv0, k)))};
    if (!piece.curve || !piece.uv) return;
    if (runs.empty() || !goesOn(runs.back().back(), piece, surface)) runs.emplace_back();
    runs.back().push_back(piece);
  }
  if (runs.size() > 1 && goesOn(runs.back().back(), runs.front().front(), surface)) {
    runs.back().insert(runs.back().end(), runs.front().begin(), runs.front().end());
    runs.erase(runs.begin());
  }
  for (const std::vector<CurveOnSurface>& run : runs) sections.push_back(joined(run));
}

// Joins two sections where the second goes on from the end of the first in the next period. False
// if there are none.
bool joinAcrossSeam(const krNQ::nqCompactSurface& surface, std::vector<CurveOnSurface>& sections) {
  for (CurveOnSurface& section : sections) {
    const Point2 end = uvAt(*section.uv, domainOf(*section.uv).max);
    for (CurveOnSurface& other : sections) {
      const krLinear::Vector periods =
          periodsBetween(uvAt(*other.uv, domainOf(*other.uv).min), end, surface);
      if (&other == &section || periods == krLinear::Vector::zero ||
          (periods.x != 0 && surface.formU == kOpen) || (periods.y != 0 && surface.formV == kOpen))
        continue;
      const CurveOnSurface next{other.curve, translatedCopy(other.uv, periods)};
      if (!goesOn(section, next, surface)) continue;
      section = joined({section, next});
      sections.erase(sections.begin() + (&other - sections.data()));
      return true;
    }
  }
  return false;
}

// The part of the surface around the face, which may be small. A face across a seam or around a
// pole may need all of it.
krNQ::OwnedSurface surfaceAround(Face face) {
  constexpr double kMargin = 0.1;  // of the face
  krNQ::OwnedSurface surface = kernelSurface(face.surface());
  const krLinear::Range2d domain = face.surface() ? domainOf(*face.surface()) : krLinear::Range2d();
  krLinear::Range2d box = face.paramBBox();
  if (!surface || box.isUnbounded() || !hasParamCurves(face) ||
      !domain.contains(box) ||  // it goes on behind a seam
      std::ranges::any_of(loopsOf(face), [](Loop loop) { return bool(findSeamJump(loop)); }))
    return surface;
  for (int dir : {0, 1}) {
    const double margin = kMargin * (box.max[dir] - box.min[dir]);
    box.min[dir] = std::max(box.min[dir] - margin, domain.min[dir]);
    box.max[dir] = std::min(box.max[dir] + margin, domain.max[dir]);
  }
  if (nq_srf_sub_trim(coordinates(box.min), coordinates(box.max), surface) != 0)
    return kernelSurface(face.surface());
  return surface;
}

// Where an edge touches the plane in its vertex, the kernel takes the nearest stretch of that edge
// for the section, and the curve that runs to the vertex ends short of it. A vertex that the
// section passes on its way is none that it should end at. To a pole it keeps its own direction.
void reachVertices(Face face, const nq_surface* surface, const krLinear::Plane& plane,
                   double tolerance, double reach, CurveOnSurface& section) {
  struct End {
    Point curve, uv;
  } ends[2];
  krNQ::evaluateEndPoints(*section.curve, ends[0].curve, ends[1].curve);
  krNQ::evaluateEndPoints(*section.uv, ends[0].uv, ends[1].uv);
  const Point2 size = domainOf(*face.surface()).size();
  const auto passes = [&](const Point& vertex, double gap) {
    double t = 0;
    return krNQ::closestPoint(*section.curve, vertex, t) >= 0 &&
           distance(vertex, pointAt(*section.curve, t)) < gap / 2;
  };
  bool moved = false;
  for (End& end : ends) {
    constexpr double kNear = 0.01;  // of the domain; the other side of a seam is farther
    double nearest = reach;
    const End from = end;
    for (Coedge coedge : coedgesOf(face)) {
      const Point vertex = coedge.v1().position();
      Point2 uv = uvAt(*coedge.paramCurve(), domainOf(*coedge.paramCurve()).min);
      if (const int pole = nq_q_srf_at_pole(coordinates(uv), surface)) {
        constexpr int kPolesOfU = 1 | 2;
        const int around = (pole & kPolesOfU) != 0;
        uv[around] = Point2(from.uv.x, from.uv.y)[around];
      }
      const double gap = distance(vertex, from.curve);
      if (gap >= nearest || std::abs(plane.eval(vertex)) > tolerance ||
          std::abs(uv.x - from.uv.x) > kNear * size.x ||
          std::abs(uv.y - from.uv.y) > kNear * size.y || passes(vertex, gap))
        continue;
      nearest = gap;
      end = {vertex, {uv.x, uv.y, 0}};
      moved = true;
    }
  }
  if (moved)
    section = {withEndsAt(section.curve, ends[0].curve, ends[1].curve),
               withEndsAt(section.uv, ends[0].uv, ends[1].uv)};
}

// Beside a pole a section would turn sharply, so a plane that passes one of the face within the
// tolerance is led through it.
krLinear::Plane throughPoles(krLinear::Plane plane, Face face, double tolerance) {
  const krNQ::nqCompactSurface& surface = *face.surface();
  const krNQ::OwnedSurface kernel = kernelSurface(face.surface());
  const krLinear::Range2d domain = domainOf(surface);
  std::optional<Point> first;
  for (const Point2& corner : {domain.min, domain.max})
    for (int dir : {0, 1}) {
      Point2 uv = domain.mid();
      uv[dir] = corner[dir];
      const Point pole = pointAt(surface, uv);
      if (!nq_q_srf_at_pole(coordinates(uv), kernel) || std::abs(plane.eval(pole)) > tolerance ||
          FaceRegion(face).locate(uv, tolerance) == Place::kOutside)
        continue;
      if (!first) {
        plane.point = pole;
        first = pole;
      } else if (distance(pole, *first) > 4 * tolerance) {
        const krLinear::Normal axis(pole - *first);
        plane.normal = krLinear::Normal(plane.normal - axis * (plane.normal * axis));
      }
    }
  return plane;
}

std::vector<CurveOnSurface> sectionsOf(Face face, const krLinear::Plane& plane, double tolerance) {
  const krNQ::OwnedSurface surface = surfaceAround(face);
  const nq_mmbox* box = nq_box(surface);
  const double *point = coordinates(plane.point), *normal = coordinates(plane.normal);
  const krNQ::OwnedSurface cutter(box ? nq_srf_ipl(point, normal, box) : nullptr);
  std::vector<CurveOnSurface> sections;
  if (!cutter) return sections;
  nq_Hsegs segments{surface, cutter, 0, tolerance, 0, nullptr};
  if (nq_xss_3cvs(&segments) == 0)
    for (const nq_xseg* segment : nqi::Ring(segments.first))
      addSections(*segment, *face.surface(), sections);
  nq_db_Hsegs_contents(&segments);
  std::erase_if(sections, [](const CurveOnSurface& s) { return !s.curve || !s.uv; });
  // A circle as large as the surface stays that long within the tolerance of its tangent.
  const double reach = std::sqrt(8 * tolerance * distance(Point(box->min), Point(box->max)));
  if (hasParamCurves(face))
    for (CurveOnSurface& section : sections)
      reachVertices(face, surface, plane, tolerance, reach, section);
  return sections;
}

Crossings crossingsOf(const CurveOnSurface& section, const kr::vector<Face>& faces,
                      double tolerance) {
  const krNQ::OwnedSpline curve = kernelSpline(section.curve);
  Crossings crossings;
  for (Face face : faces) intersectSplineWithFaceBoundaries(face, curve, crossings, tolerance);
  return crossings;
}

// Whether the surface leaves the plane inside a closed section. It doesn't where it only touches
// the plane, or lies in it but for rounding.
bool rises(const krNQ::nqCompactSurface& surface, const krLinear::Plane& plane,
           const CurveOnSurface& section, double tolerance) {
  constexpr int kChords = 8;
  const krLinear::Range1d domain = domainOf(*section.uv);
  for (int i = 0; i < kChords; ++i) {
    const double t = std::lerp(domain.min, domain.mid(), double(i) / kChords);
    const Point2 a = uvAt(*section.uv, t), b = uvAt(*section.uv, t + domain.size() / 2);
    if (std::abs(plane.eval(pointAt(surface, {(a.x + b.x) / 2, (a.y + b.y) / 2}))) > tolerance)
      return true;
  }
  return false;
}

// A closed section that meets no edge gets a vertex, and parts off what it encloses. A face without
// edges stays whole, as it would be left with a hole alone.
void cutAround(Topology& topology, const krLinear::Plane& plane, const CurveOnSurface& section,
               kr::vector<Face>& parts, double tolerance) {
  const auto part = std::ranges::find_if(
      parts, [&](Face f) { return f.firstLoop() && runsInside(f, section, tolerance); });
  if (part == parts.end() || !rises(*part->surface(), plane, section, tolerance)) return;
  const Vertex start = topology.allocVertex(pointAt(*section.curve, domainOf(*section.curve).min));
  Face newFace;
  if (cutLoop(topology, *part, {start, start, section.curve, section.uv}, newFace))
    parts.append(newFace);
  else
    topology.deleteVertex(start);
}

// A piece between seams that are edges, moved by whole periods to where the face's corners are.
SplineRef inDomain(const SplineRef& uv, const krNQ::nqCompactSurface& surface) {
  const Point2 middle = uvAt(*uv, domainOf(*uv).mid());
  return translatedCopy(uv, periodsBetween(middle, domainOf(surface).mid(), surface));
}

// `parts` are the faces that the one face has become so far.
void cutAlong(Topology& topology, const krLinear::Plane& plane, const CurveOnSurface& section,
              kr::vector<Face>& parts, double tolerance) {
  const Crossings crossings = crossingsOf(section, parts, tolerance);
  if (crossings.isEmpty()) return cutAround(topology, plane, section, parts, tolerance);
  const krNQ::nqCompactSurface& surface = *parts[0].surface();
  const auto partWith = [&](const CurvePiece& piece) {
    return std::ranges::find_if(parts, [&](Face f) { return runsInside(f, piece, tolerance); });
  };
  std::vector<CurvePiece> pieces = piecesBetween(crossings, section, surface, tolerance);
  for (CurvePiece& piece : pieces) piece.uv = inDomain(piece.uv, surface);
  std::erase_if(pieces, [&](const CurvePiece& piece) { return partWith(piece) == parts.end(); });
  const kr::vector<Vertex> vertices = splitEdgesAt(topology, crossings, pieces);
  for (const CurvePiece& piece : pieces) {
    const Vertex from = vertices[piece.from], to = vertices[piece.to];
    const auto part = parts.size() == 1 ? parts.begin() : partWith(piece);
    if (part == parts.end()) continue;
    const FaceCut cut{from, to, piece.curve, piece.uv};
    Face newFace;
    if (!cutFace(topology, *part, cut, newFace)) cutLoop(topology, *part, cut, newFace);
    if (newFace) parts.append(newFace);
  }
}

// Sections through a pole end there. Where it lies in the face, the first of them becomes an edge
// to a vertex at the pole, from which the others go on.
void openAtPoles(Topology& topology, Face face, double tolerance,
                 std::vector<CurveOnSurface>& sections) {
  const SurfaceRef surface = face.surface();
  const krNQ::OwnedSurface kernel = kernelSurface(surface);
  const auto isPoleInside = [&](const Point2& end) {
    return nq_q_srf_at_pole(coordinates(end), kernel) &&
           FaceRegion(face).locate(end, tolerance) == Place::kInside;
  };
  for (CurveOnSurface& section : sections) {
    if (isPoleInside(uvAt(*section.uv, domainOf(*section.uv).min)))
      section = {reversedCopy(section.curve), reversedCopy(section.uv)};
    if (!isPoleInside(uvAt(*section.uv, domainOf(*section.uv).max))) continue;
    const Crossings crossings = crossingsOf(section, {face}, tolerance);
    if (crossings.isEmpty() || !leadsAroundSurface(crossings.back().loop)) continue;
    const EdgeSplineIntersectionPoint& foot = crossings.back();
    const Loop around = foot.loop;
    const double uvFoot = paramAtPoint(*section.uv, *surface, foot.point);
    const CurvePiece piece{
        {trimmedCopy(section.curve, foot.splineParam, domainOf(*section.curve).max),
         trimmedCopy(section.uv, uvFoot, domainOf(*section.uv).max)},
        0,
        0};
    openAtPole(topology, around,
               {splitEdgesAt(topology, {foot}, {piece})[0], {}, piece.curve, piece.uv});
  }
}

// Turning an edge that lies on the axis leaves a face without area between two others, and so does
// extruding a pole, there without a surface. It has no section, and is divided where theirs end.
void divideWithoutArea(Topology& topology, Face face, const krLinear::Plane& plane,
                       double tolerance) {
  std::vector<Coedge> ends;  // of pieces of its long sides
  for (const Coedge coedge : coedgesOf(face))
    if (coedge.edge().curve() && coedge.nextLoopCoedge().edge().curve() &&
        std::abs(plane.eval(coedge.v2().position())) < tolerance)
      ends.push_back(coedge);
  if (!face.hasSingleLoop() || ends.size() != 2) return;
  FaceCut cut{ends[0].v2(), ends[1].v2(), {}, {}};
  if (cut.from == cut.to || distance(cut.from.position(), cut.to.position()) > tolerance) return;
  if (face.surface()) {
    if (!hasParamCurves(face) || nqi::faceArea(convertToNQFace(face).get()) > tolerance * tolerance)
      return;
    const auto uvAtEnd = [](Coedge coedge) {
      return uvAt(*coedge.paramCurve(), domainOf(*coedge.paramCurve()).max);
    };
    cut.uv = paramLine(uvAtEnd(ends[0]), uvAtEnd(ends[1]));
  }
  Face newFace;
  cutFace(topology, face, cut, newFace);
}

// Where a vertex on the axis was turned, an edge without a curve leads to its copy. In the plane
// all other edges come to end at the first one, or the outline of the section would stay open.
void joinAcrossPoles(Topology& topology, const krLinear::Plane& plane, double tolerance) {
  for (Edge pole = topology.firstEdge(); pole; pole = topology.next(pole)) {
    const Vertex kept = pole.v1(), copy = pole.v2();
    if (pole.curve() || kept == copy || std::abs(plane.eval(kept.position())) > tolerance ||
        distance(kept.position(), copy.position()) > tolerance)
      continue;
    kr::set<Edge> edges;
    for (const Coedge coedge : coedgesOf(copy)) edges.insert(coedge.edge());
    for (const Edge edge : edges)
      if (Vertex end = kept; edge != pole) topology.detachEdgeAtVertex(edge, copy, end);
  }
}

}  // namespace

bool IntersectSurface::intersect(const krLinear::Plane& plane) {
  kr::vector<Face> faces;
  for (Face face = m_topology.firstFace(); face; face = m_topology.next(face)) faces.append(face);
  for (Face face : faces) intersectFace(face, plane);
  for (Face face : faces) divideWithoutArea(m_topology, face, plane, m_tolerances.g0Tol());
  joinAcrossPoles(m_topology, plane, m_tolerances.g0Tol());
  return false;
}

bool IntersectSurface::intersectFace(Face face, const krLinear::Plane& plane) {
  if (!face || !face.surface() || !plane.isValid()) return false;
  // Of sections, by that of their crossings. Where an edge touches the plane, a section ends short
  // of it by the root of this.
  constexpr double kAccuracy = 0.0003;
  const double nearEdges = crossingTolerance(face, m_tolerances);
  std::vector<CurveOnSurface> sections =
      sectionsOf(face, throughPoles(plane, face, nearEdges), kAccuracy * nearEdges);
  if (sections.empty()) return false;
  if (!hasParamCurves(face)) recomputeParamCurves(m_topology, m_tolerances, face);
  const double tolerance = crossingTolerance(face, m_tolerances);
  const auto entersFace = [&](const CurveOnSurface& section) {
    return runsInside(face, section, tolerance) ||
           std::ranges::any_of(crossingsOf(section, {face}, tolerance),
                               &EdgeSplineIntersectionPoint::isInterior);
  };
  if (isBand(face) && std::ranges::any_of(sections, entersFace))
    closeSeam(m_topology, face, m_tolerances.g0Tol());
  // Edges behind a seam are near in space, too. On a section that goes on there, they come in turn.
  while (joinAcrossSeam(*face.surface(), sections)) {
  }
  openAtPoles(m_topology, face, tolerance, sections);
  kr::vector<Face> parts{face};
  for (const CurveOnSurface& way : waysThrough(sections, *face.surface()))
    cutAlong(m_topology, plane, way, parts, tolerance);
  return true;
}

}  // namespace krModeling::CNetTopo
