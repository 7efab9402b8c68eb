#pragma once

#include <gtest/gtest.h>

#include <numbers>

#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/core/Invariants.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/files/PacketTypes.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestShells.h"

// For tests: small networks, and checks of any.
namespace krModeling::CNetTopo::test {

using krLinear::Point, krLinear::Vector;
using testing::AssertionFailure, testing::AssertionResult, testing::AssertionSuccess;

inline constexpr double kPi = std::numbers::pi;
inline const Tolerances& tolerances() { return Tolerances::defaultUnitLength(); }

// All invariants, and that each coedge begins where the one before it ends: at its vertex or,
// across a pole, at the same point.
inline AssertionResult isSound(const Topology& t) {
  if (const char* fault = findBrokenInvariant(t)) return AssertionFailure() << fault;
  for (Coedge c = t.firstCoedge(); c; c = t.next(c)) {
    if (!c.loop()) continue;
    const Vertex end = c.v2(), start = c.nextLoopCoedge().v1();
    if (end != start && !(end.positionValid() && start.positionValid() &&
                          tolerances().isG0(end.position(), start.position())))
      return AssertionFailure() << "a loop has a gap";
  }
  return AssertionSuccess();
}

// Sound; open edges end at their vertices, and parameter curves follow their edges on the surface.
inline AssertionResult fitsTogether(const Topology& t, double tolerance = 1e-6) {
  if (AssertionResult sound = isSound(t); !sound) return sound;
  for (Coedge c = t.firstCoedge(); c; c = t.next(c)) {
    const SplineRef curve = c.computeTrimmedCurve(), uv = c.paramCurve();
    if (!curve) continue;
    Point ends[2];
    krNQ::evaluateEndPoints(*curve, ends[0], ends[1]);
    if (!c.periodic() && std::max(distance(ends[0], c.v1().position()),
                                  distance(ends[1], c.v2().position())) > tolerance)
      return AssertionFailure() << "a curve misses its vertex";
    if (!faceOf(c) || !faceOf(c).surface()) continue;
    if (!uv) return AssertionFailure() << "a parameter curve is missing";
    for (double share : {0.0, 0.3, 0.5, 0.8, 1.0}) {
      const Point at = pointAt(*uv, std::lerp(domainOf(*uv).min, domainOf(*uv).max, share));
      Point image;
      krNQ::evaluate(*faceOf(c).surface(), at.x, at.y, image);
      double foot = 0;
      krNQ::closestPoint(*curve, image, foot);
      const double gap =
          distance(image, share == int(share) ? ends[int(share)] : pointAt(*curve, foot));
      if (gap > tolerance)
        return AssertionFailure() << "a parameter curve is off by " << gap << " at " << share;
    }
  }
  return AssertionSuccess();
}

// Of the tessellated kernel shell.
inline krTess::test::Measures measure(const Topology& t, double deviation = 1e-4) {
  kr::map<Face, nq_face*> faces;
  const auto shell = CNetToNQConverter(t, false).convert(faces);
  krTess::TesselateShell tessellator(shell.get(), krTess::test::adaptive(deviation));
  tessellator.compute();
  return krTess::test::measure(krTess::test::faceMeshes(tessellator));
}

// Areas and volumes are met within what meshes and cubic circles leave.
inline bool isAbout(double value, double expected) {
  return std::abs(value - expected) <= 3e-3 * std::abs(expected);
}

inline AssertionResult hasArea(const Topology& t, double area) {
  const double found = measure(t, 3e-4).area;
  return isAbout(found, area) ? AssertionSuccess() : AssertionFailure() << "area " << found;
}

inline AssertionResult isSolid(const Topology& t, double area, double volume) {
  const auto m = measure(t, 2e-4 * std::sqrt(area / 6));
  if (isAbout(m.area, area) && isAbout(m.volume, volume) && !m.openEdges) return AssertionSuccess();
  return AssertionFailure() << "area " << m.area << " for " << area << ", volume " << m.volume
                            << " for " << volume << ", " << m.openEdges << " open edges";
}

inline std::array<int, 3> countsOf(const Topology& t) {
  return {t.numVertices(), t.numEdges(), t.numFaces()};
}

inline kr::Reference<Topology> built(auto&& primitive) {
  primitive.createAll();
  return primitive.stealTopo();
}

// Every field and attribute, with records told by their places in the lists: equal for equal
// topologies.
inline std::string describe(const Topology& t, bool withIdentifiers = true) {
  const auto forEachRecord = [&](auto visit) {
    const auto inList = [&](auto first) {
      for (auto handle = first; handle; handle = t.next(handle)) visit(*handle.data());
    };
    inList(t.firstVertex()), inList(t.firstEdge()), inList(t.firstCoedge());
    inList(t.firstLoop()), inList(t.firstFace());
  };
  std::unordered_map<const void*, size_t> places{{nullptr, 0}};
  forEachRecord([&](const auto& record) { places.emplace(&record, places.size()); });
  std::string text;
  const auto add = [&](auto number) { text += std::to_string(number), text += ' '; };
  forEachRecord([&](const auto& record) {
    forEachOwnField(record, [&]<class T>(const T& field) {
      if constexpr (std::is_pointer_v<T>)
        add(places.at(field));
      else if constexpr (std::is_arithmetic_v<T>)
        add(field);
      else if constexpr (std::is_same_v<T, Point>)
        add(field.x), add(field.y), add(field.z);
      else
        add(field && field->cvs ? field->cvs[0] : -1);
    });
    for (auto it = record.attributes().begin(); it != record.attributes().end(); ++it) {
      text += it.key().asChar();
      if (withIdentifiers) add(it.value().get()[0]);
    }
    text += '\n';
  });
  return text;
}

inline Edge addLine(Topology& t, Vertex from, Vertex to) {
  const Edge edge = t.allocEdge(from, to);
  setLineCurve(t, edge);
  return edge;
}

// Of straight edges; those that are there already are used again.
inline Loop addLoop(Topology& t, Face face, const std::vector<Vertex>& corners) {
  kr::vector<Edge> edges;
  kr::vector<bool> reversed;
  for (size_t i = 0; i < corners.size(); ++i) {
    const Vertex from = corners[i], to = corners[(i + 1) % corners.size()];
    edges.append(commonEdge(from, to) ? commonEdge(from, to) : addLine(t, from, to));
    reversed.append(edges.back().v1() != from);
  }
  return t.allocLoop(face, edges, reversed);
}

inline std::vector<Vertex> addVertices(Topology& t, const std::vector<Point>& points) {
  std::vector<Vertex> vertices;
  for (const Point& point : points) vertices.push_back(t.allocVertex(point));
  return vertices;
}

inline Face addPolygon(Topology& t, const std::vector<Point>& corners) {  // without a surface
  return addLoop(t, t.allocFace(nullptr), addVertices(t, corners)).face();
}

inline Face addSquare(Topology& t) {
  return addPolygon(t, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
}

// Counter-clockwise about z, from the side of x on.
inline SplineRef circle(const Point& centre, double radius, double radians = 2 * kPi) {
  const Point start = centre + Vector(radius, 0, 0);
  return compactSpline(krNQ::OwnedSpline(nq_bs_carc_ang(coordinates(centre), krTess::test::kZAxis,
                                                        radius, coordinates(start), 0, radians, 3))
                           .get());
}

inline Edge addCircle(Topology& t, const Point& centre, double radius) {
  const Vertex vertex = t.allocVertex(centre + Vector(radius, 0, 0));
  const Edge edge = t.allocEdge(vertex, vertex);
  setCurveWithEndPoints(t, edge, circle(centre, radius), false);
  return edge;
}

}  // namespace krModeling::CNetTopo::test
