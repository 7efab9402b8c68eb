#pragma once

#include <map>

#include "modeldefn/curvenet/surfacing/CNetBuilder.h"
#include "modeldefn/curvenet/surfacing/CNetInterface.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"
#include "modeldefn/surfalign/TestShapes.h"

// Curve networks for tests, and measures of their surfaces that use the kernel alone.

namespace krModeling::sketches {

using namespace nqv;
using namespace surfalign::test;
using CNetCrvTopo::Topology;

using Mapping = std::function<Vec(const Vec&)>;
using Polyline = std::vector<Vec>;
using Polylines = std::vector<Polyline>;

inline Vec flat(const Vec& p) { return p; }
inline Vec dome(const Vec& p) {
  return {10 * p.x, 10 * p.y, 6 * std::sin(0.4 + 0.6 * p.x) * std::cos(0.5 * p.y - 0.6)};
}
inline Vec ball(const Vec& p) { return 10 * unit(p); }

// The image of a straight line, with its tangents.
inline OwnedSpline imageOf(const Vec& a, const Vec& b, const Mapping& map, int spans = 12) {
  const std::vector<double> parameters = Interval().divide(spans);
  std::vector<CurvePoint> samples;
  for (double t : parameters)
    samples.push_back(
        {map(mix(a, b, t)), (map(mix(a, b, t + 1e-4)) - map(mix(a, b, t - 1e-4))) / 2e-4});
  return surfacing::hermiteSpline(parameters, samples);
}

// A curve for every leg of the polylines, which meet where they have equal points.
inline std::unique_ptr<Topology> sketch(const Polylines& lines, const Mapping& map = flat,
                                        int spans = 12) {
  auto topology = std::make_unique<Topology>();
  std::map<std::array<double, 3>, CNetCrvTopo::Vertex*> vertices;
  const auto vertexAt = [&](const Vec& p) {
    CNetCrvTopo::Vertex*& vertex = vertices[{p.x, p.y, p.z}];
    if (!vertex) vertex = topology->createVertex(krLinear::Point() + map(p));
    return vertex;
  };
  for (const Polyline& line : lines)
    for (size_t i = 1; i < line.size(); ++i) {
      CNetCrvTopo::Vertex *from = vertexAt(line[i - 1]), *to = vertexAt(line[i]);
      topology->createCurve(imageOf(line[i - 1], line[i], map, spans).release(), from, to);
    }
  return topology;
}

// Moves a vertex with the ends of its curves.
inline void drag(CNetCrvTopo::Vertex& vertex, const Vec& by) {
  vertex.position += by;
  for (const CNetCrvTopo::VertexRef* ref : vertex.refs) {
    CNetCrvTopo::Curve& curve = *ref->curve;
    curve.spline = nq_copy(curve.spline.get());
    const Vec atStart = ref == curve.refs[0] ? by : Vec();
    addPolynomial(curve.spline.get(), {atStart, by - 2 * atStart});
  }
}

// A polyline in the plane, by x and y.
inline Polyline path(std::initializer_list<std::array<double, 2>> points) {
  Polyline line;
  for (const auto& [x, y] : points) line.emplace_back(x, y, 0);
  return line;
}

inline Polylines operator+(Polylines a, const Polylines& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

inline Polylines grid(int columns, int rows) {
  Polylines lines(columns + rows + 2);
  for (int j = 0; j <= rows; ++j)
    for (int i = 0; i <= columns; ++i) {
      lines[j].emplace_back(i, j, 0);
      lines[rows + 1 + i].emplace_back(i, j, 0);
    }
  return lines;
}

// Rings of a regular polygon round the z axis, from -1 to 1, and the lines that join them.
inline Polylines prism(int corners, int storeys) {
  Polylines lines(storeys + 1 + corners);
  for (int k = 0; k <= storeys; ++k) {
    for (int i = 0; i < corners; ++i) {
      const double angle = 2 * kPi * i / corners;
      const Vec point(1.4 * std::cos(angle), 1.4 * std::sin(angle), 2.0 * k / storeys - 1);
      lines[k].push_back(point);
      lines[storeys + 1 + i].push_back(point);
    }
    lines[k].push_back(lines[k][0]);
  }
  return lines;
}
inline Vec tube(const Vec& p) {
  return (10 + 2 * p.z * p.z) * unit({p.x, p.y, 0}) + Vec(0, 0, 10 * p.z);
}

inline Polylines square() { return {path({{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}})}; }
inline Polylines triangle() { return {path({{0, 0}, {2, 0}, {0.8, 2}, {0, 0}})}; }
inline Polylines pentagon() {
  return {path({{0, 0}, {2, 0}, {2.6, 1.5}, {1, 2.6}, {-0.4, 1.4}, {0, 0}})};
}
inline Polylines ell() { return grid(2, 1) + Polylines{path({{0, 1}, {0, 2}, {1, 2}, {1, 1}})}; }
// A long face with two short ones on it.
inline Polylines tee() {
  return {path({{0, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {0, 2}, {0, 1}, {0, 0}}),
          path({{0, 1}, {1, 1}, {2, 1}}), path({{1, 1}, {1, 2}})};
}

template <class Visit>
void forEachSide(const CNetNetwork& network, Visit visit) {
  for (CNetFace* face : network.FaceList())
    for (int side = 0; side < 4; ++side) visit(*face, side);
}

inline void askForTangency(const CNetNetwork& network) {
  forEachSide(network, [](CNetFace& face, int side) {
    for (const CNetNetworkSegment* segment : face.Edge(side)->SegmentList())
      if (segment->Twin()) face.Edge(side)->FinalContinuity(1);
  });
}

// All stages; the result is that of the continuity check.
inline int surface(CNetNetwork& network) {
  network.SortFacesByComplexity();
  network.VerifyConsistentFaces();
  network.ComputeQuinticBeziers();
  const int result = network.VerifyNetworkContinuity();
  network.AssignTwists();
  network.ComputeFinalSurfaces();
  return result;
}

inline OwnedNetwork build(const Polylines& lines, const Mapping& map = flat) {
  return OwnedNetwork(CNetBuilder().build(*sketch(lines, map)));
}

// An interface with one face, whose sides are not made yet.
inline CNetInterface interfaceOf(const Polyline& closedLine, const Mapping& map) {
  CNetInterface infos;
  infos.DistTolerance(1e-4);
  infos.AngTolerance(1e-3);
  const int count = int(closedLine.size()) - 1;
  for (int i = 0; i < count; ++i) infos.AddVertex(CNetVertexInfo(map(closedLine[i])));
  CNetFaceInfo* face = infos.AddFace(CNetFaceInfo());
  for (int i = 0; i < count; ++i) {
    CNetVertexInfo *from = infos.VertexList()[i], *to = infos.VertexList()[(i + 1) % count];
    nq_spline* spline = infos.KeepSpline(imageOf(closedLine[i], closedLine[i + 1], map).release());
    from->AddSpline(spline);
    to->AddSpline(spline);
    face->AddSegment({from, to});
  }
  return infos;
}

// A surface's point and normal nearest to a point.
inline CurvePoint footOf(const nq_surface* surface, const Vec& point) {
  double P[3], uv[2] = {};
  store(point, P);
  rma_clspt_srf(surface, P, 0, uv);
  return {pointAt(surface, uv[0], uv[1]), normalAt(surface, uv[0], uv[1])};
}

// The largest distance of a face's surface from a segment and from what lies across it, and the
// largest angle between the two, at other points than those of the fit.
struct Deviation {
  double toCurve = 0, toTwin = 0, angle = 0;
};
inline Deviation deviationAlong(const CNetNetworkSegment& segment, int steps = 23) {
  const nq_surface* twin = segment.TwinFace() ? segment.TwinFace()->FinalSurface()
                                              : CNetFace::GetTwinContactSurface(&segment);
  Deviation largest;
  const auto raise = [](double& value, double next) { value = next <= value ? value : next; };
  for (double f : Interval().divide(steps)) {
    const Vec point = at(segment.Spline(), f);
    const CurvePoint own = footOf(segment.Owner()->Owner()->FinalSurface(), point);
    raise(largest.toCurve, distance(own.point, point));
    if (!twin) continue;
    const CurvePoint other = footOf(twin, own.point);
    raise(largest.toTwin, distance(own.point, other.point));
    raise(largest.angle, distance(own.derivative, other.derivative));
  }
  return largest;
}

}  // namespace krModeling::sketches
