/*
 * Cuts and joins the half-edge loops of a region: it splits edges and faces, merges two faces,
 * drops a boundary vertex and clips faces into triangles. The general edge splits come down to
 * splitSide, while splitFace and the ear clipping share splitLoop, which lays a chain of twin
 * edges across a face. An edit reads the neighbours it needs before it overwrites their links. A
 * face that is merged away or cannot be clipped stays in the list, marked invalid.
 */
#include <algorithm>
#include <cmath>

#include "tessellation/mesh/tessMeshRegion.h"
#include "tessellation/plane/Predicates.h"

// The edits of a tessMeshRegion. Neighbours are all that holds an edge, so each edit takes
// references to the edges that it relinks.

namespace krTess {
namespace {

using krLinear::Point2;

constexpr double kSeamTolerance = 1e-6;  // a seam whose u changes less runs along v

// Is the corner at the edge's end convex, with no other corner in or on its triangle?
bool isEar(const tessMeshEdge& edge) {
  const Point2 &a = edge.startUV(), &b = edge.endUV(), &c = edge.next()->endUV();
  if (pointInRelationToDirectedEdge(c, a, b) != kLeftOfLine) return false;
  // Tests the corners after c up to the one before a. In the square (0,0), (2,0), (2,2), (0,2) the
  // first edge leaves only (0,2) to test, which is right of c to a.
  for (const tessMeshEdge* rest = edge.next()->next(); rest != edge.prev(); rest = rest->next()) {
    const auto isBeyond = [&](const Point2& from, const Point2& to) {
      return pointInRelationToDirectedEdge(rest->endUV(), from, to) == kRightOfLine;
    };
    // A corner on a side is not strictly right of it, so it blocks the ear.
    if (!isBeyond(a, b) && !isBeyond(b, c) && !isBeyond(c, a)) return false;
  }
  return true;
}

}  // namespace

// ---- Edges

EdgeRef tessMeshRegion::splitSide(const EdgeRef& edge, const tessMeshCorner& corner) {
  // With M as the new corner, A to B becomes A to M, and rest is M to B. Rest is made first, since
  // it takes B from edge, and is linked to the old next edge before edge is linked to rest and
  // loses that neighbour.
  const EdgeRef rest = createEdge(corner, edge->end(), edge->face());
  edge->setEndVert(corner.vertex);
  edge->setEndVertUV(corner.uv);
  if (corner.normal)
    edge->setEndVertNormal(corner.normal);
  else
    rest->setEndVertNormal(nullptr);
  linkEdges(rest, edge->next());
  linkEdges(edge, rest);
  return rest;
}

EdgeRef tessMeshRegion::splitBothSides(const EdgeRef& edge, const tessMeshCorner& corner,
                                       const tessMeshCorner& twinCorner) {
  const EdgeRef rest = splitSide(edge, corner);
  // The twin B to A becomes B to M plus a new M to A, so the halves pair crosswise: edge with the
  // new half, rest with the shortened twin.
  if (const EdgeRef twin = edge->twin()) {
    linkTwins(edge, splitSide(twin, twinCorner));
    linkTwins(rest, twin);
  }
  return rest;
}

EdgeRef tessMeshRegion::splitNonSeamEdge(EdgeRef edge, VertexRef vertex, UVRef uv,
                                         NormalRef normal) {
  return splitSeamEdge(edge, vertex, uv, uv, normal, normal);
}

EdgeRef tessMeshRegion::splitNonSeamEdge(EdgeRef edge, VertexRef vertex, double u, double v) {
  return splitNonSeamEdge(edge, vertex, new tessMeshVertexUV(u, v));
}

EdgeRef tessMeshRegion::splitSeamEdge(EdgeRef edge, VertexRef vertex, UVRef uv, UVRef twinUV,
                                      NormalRef normal, NormalRef twinNormal) {
  return splitBothSides(edge, {vertex, uv, normal}, {vertex, twinUV, twinNormal});
}

EdgeRef tessMeshRegion::splitEdge(EdgeRef edge, VertexRef vertex, UVRef uv, NormalRef normal) {
  if (!edge->isOnSeam()) return splitNonSeamEdge(edge, vertex, uv, normal);
  // The coordinate that is constant along the seam comes from the twin's side, the other from uv.
  // If the edge runs from (0,0) to (0,1) and its twin from (1,1) to (1,0), a split at (0,0.25)
  // puts (1,0.25) on the twin.
  const Point2 &here = uv->point(), &there = edge->twin()->endUV();
  const bool alongV = std::abs(edge->asVectorUV().x) < kSeamTolerance;
  const UVRef twinUV = createUVVertex(alongV ? Point2(there.x, here.y) : Point2(here.x, there.y));
  return splitSeamEdge(edge, vertex, uv, twinUV, normal, normal);
}

// ---- Faces

FaceRef tessMeshRegion::splitLoop(const EdgeRef& leavingStart, const EdgeRef& leavingEnd,
                                  std::span<const tessMeshCorner> chain) {
  // The old run from start to end goes to a new face, closed by the back edges; the remainder
  // stays in face, closed by the forth edges. A square 0-1-2-3 cut from 0 to 2 keeps 0-2-3 and
  // gives away 0-1-2.
  tessMeshFace* face = leavingStart->face();
  // Read before the relinking below, which replaces the prev of leavingEnd.
  const EdgeRef arrivingEnd = leavingEnd->prev();
  EdgeRef lastForth = leavingStart->prev(), firstBack = leavingStart;
  for (size_t i = 0; i + 1 < chain.size(); ++i) {
    const EdgeRef forth = createEdge(chain[i], chain[i + 1], face);
    const EdgeRef back = createEdge(chain[i + 1], chain[i], face);
    linkTwins(forth, back);
    linkEdges(lastForth, forth);
    linkEdges(back, firstBack);
    lastForth = forth;
    firstBack = back;
  }
  linkEdges(lastForth, leavingEnd);
  linkEdges(arrivingEnd, firstBack);
  // The old first edge may now be in the part cut off.
  face->setEdge(lastForth);
  const FaceRef cutOff = appendFace();
  cutOff->adoptLoop(firstBack);
  return cutOff;
}

FaceRef tessMeshRegion::splitFace(FaceRef face, const kr::vector<VertexRef>& vertices,
                                  const kr::vector<UVRef>& uvs,
                                  const kr::vector<NormalRef>& normals) {
  if (uvs.size() < 2) return nullptr;
  const EdgeRef start = face->edgeFrom(uvs.front()), end = face->edgeFrom(uvs.back());
  const auto isLinked = [](const EdgeRef& edge) {
    return edge && edge->prev() && edge == edge->prev()->next();
  };
  if (!isLinked(start) || !isLinked(end) || start == end) return nullptr;
  return splitLoop(start, end, cornersOf(vertices, uvs, normals));
}

FaceRef tessMeshRegion::splitFace(FaceRef face, VertexRef from, VertexRef to, UVRef fromUV,
                                  UVRef toUV, NormalRef fromNormal, NormalRef toNormal) {
  return splitFace(face, {from, to}, {fromUV, toUV}, {fromNormal, toNormal});
}

bool tessMeshRegion::splitTriangularFace(FaceRef face, VertexRef vertex, UVRef uv,
                                         NormalRef normal) {
  if (!hasThreeSides(face.get())) return false;
  const tessMeshCorner centre{vertex, uv, normal};
  const EdgeRef sides[] = {face->firstEdge(), face->firstEdge()->next(), face->firstEdge()->prev()};
  EdgeRef in[3], out[3];  // between the centre and the end of each side
  for (int i = 0; i < 3; ++i) in[i] = createEdge(sides[i]->end(), centre, face.get());
  for (int i = 0; i < 3; ++i) out[i] = createEdge(centre, sides[i]->end(), face.get());
  for (int i = 0; i < 3; ++i) {
    linkTwins(in[i], out[i]);
    // Side i starts where out[(i + 2) % 3] ends, and ends where in[i] starts. Triangle 0 already
    // uses out[2], so all six inner edges are made beforehand.
    makeTriangle(i < 2 ? *appendFace() : *face, in[i], out[(i + 2) % 3], sides[i]);
  }
  return true;
}

bool tessMeshRegion::splitTriangularEdge(EdgeRef edge, VertexRef vertex, UVRef uv,
                                         NormalRef normal) {
  const EdgeRef twin = edge->twin();
  if (!twin || twin->startVert() != edge->endVert() || twin->endVert() != edge->startVert() ||
      !hasThreeSides(edge->face()) || !hasThreeSides(twin->face()))
    return false;
  const tessMeshCorner middle{vertex, uv, normal};
  // Halves one triangle; returns the second half of its side.
  const auto halve = [&](const EdgeRef& side) {
    // For a side A to B with apex C, the face keeps C-M-B and a new face gets A-M-C. Rest takes B
    // from the side, so it is made before the side is shortened to M.
    tessMeshFace* face = side->face();
    const EdgeRef toApex = side->next(), fromApex = side->prev();
    const EdgeRef in = createEdge(toApex->end(), middle, face);
    const EdgeRef rest = createEdge(middle, side->end(), face);
    const EdgeRef out = createEdge(middle, toApex->end(), face);
    side->setEnd(middle);
    linkTwins(in, out);
    makeTriangle(*face, in, rest, toApex);
    makeTriangle(*appendFace(), side, out, fromApex);
    return rest;
  };
  linkTwins(twin, halve(edge));
  linkTwins(edge, halve(twin));
  return true;
}

bool tessMeshRegion::mergeFaces(EdgeRef edge) {
  const EdgeRef twin = edge ? edge->twin() : nullptr;
  if (!twin) return false;
  tessMeshFace *kept = edge->face(), *gone = twin->face();
  if (!kept || !gone || kept == gone || !kept->isValid() || !gone->isValid()) return false;
  // Triangles A-B-C and B-A-D merged across A to B give the loop D-B-C-A. Only the neighbours are
  // relinked, so the edge's own next still leads into the joined loop.
  linkEdges(twin->prev(), edge->next());
  linkEdges(edge->prev(), twin->next());
  kept->adoptLoop(edge->next());
  gone->setEdge(nullptr);
  gone->setIsValid(false);
  edge->detach();
  twin->detach();
  return true;
}

bool tessMeshRegion::removeBoundaryVertex(VertexRef vertex) {
  kr::vector<EdgeRef> leaving;
  // References are collected first, because the merges change the list that this loop walks.
  for (tessMeshEdge* edge : vertex->getEdges()) leaving.append(edge);
  if (std::ranges::all_of(leaving, [](const EdgeRef& edge) { return edge->twin(); })) return false;
  // Edges without a twin are refused by mergeFaces and stay. Three triangles around the vertex
  // become one face of five sides, and dropping the vertex leaves four. If the check below fails,
  // the merges remain.
  for (const EdgeRef& edge : leaving) mergeFaces(edge);

  const EdgeRef out = vertex->anyEdge();
  if (vertex->getNumEdges() != 1 || !out->face() || out->face()->getNumEdges() <= 3) return false;
  const EdgeRef in = out->prev();
  in->setEnd(out->end());
  linkEdges(in, out->next());
  out->face()->setEdge(in);
  out->detach();
  return true;
}

// ---- Ear clipping, quadratic for each cut

void tessMeshRegion::triangulate(bool clockwise) {
  // The count is taken first, because clipping appends faces that need no further cuts.
  for (int i = 0, count = m_faces.size(); i < count; ++i)
    if (m_faces[i]->isIn() && m_faces[i]->isValid()) triangulateSimplePolygon(face(i), clockwise);
}

void tessMeshRegion::triangulateSimplePolygon(FaceRef face, bool clockwise) {
  if (face && !clockwise) triangulateCCWFace(face);
}

void tessMeshRegion::triangulateCCWFace(const FaceRef& face) {
  const auto giveUpUnlessTriangle = [](const FaceRef& piece) {
    if (!piece->isFaceTriangle()) piece->setIsValid(false);
  };
  const int numEdges = face->getNumEdges();
  if (numEdges > 3 && !face->isFaceValid()) return face->setIsValid(false);
  // Each cut leaves face with one edge less, so a pentagon takes two cuts and gives three pieces.
  // If no corner passes as an ear, the first one is cut all the same, so the loop still ends; a
  // piece that is no triangle is then marked invalid.
  for (int left = numEdges; left > 3; --left) {
    tessMeshEdge* found = face->edges().find(isEar);
    const EdgeRef ear = found ? found : face->firstEdge();
    const tessMeshCorner diagonal[] = {ear->start(), ear->next()->end()};
    giveUpUnlessTriangle(splitLoop(ear, ear->next()->next(), diagonal));
  }
  giveUpUnlessTriangle(face);
}

}  // namespace krTess
