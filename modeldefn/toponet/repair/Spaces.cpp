// Both sides of each face are numbered. Around an edge, the sides that look at each other belong to
// one space, so union-find gives the spaces. A closed one has a volume, and what lies around a body
// a negative one.
#include "modeldefn/toponet/repair/Spaces.h"

#include "geometry/mesh/elements/JoinedSets.h"
#include "krLinear/operations.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/Ring.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/AreaAndVolume.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Normal, krLinear::Point, krLinear::Point2, krLinear::Vector;

// Whether the face has only seams and edges where more than two meet.
bool hasOnlyJoints(Face face) {
  const kr::vector<Coedge> sides = coedgesOf(face);
  return std::ranges::all_of(sides, [&](Coedge side) {
    const Edge edge = side.edge();
    return edge.numCoedges() > 2 || std::ranges::count(sides, edge, &Coedge::edge) == 2;
  });
}

bool hasNoJoints(Face face) {
  return std::ranges::none_of(coedgesOf(face),
                              [](Coedge side) { return side.edge().numCoedges() > 2; });
}

// The way into a face from a point of its edge, to the left of the step seen from the front. Of
// faces that touch there, it shows a step further on how they part.
Vector inwardsFrom(const Point& point, const Vector& step, Face face) {
  Point2 uv;
  krNQ::closestPoint(*face.surface(), point, uv);
  Point foot;
  Normal normal;
  face.evaluate(uv, foot, normal);
  krNQ::closestPoint(*face.surface(), foot + cross(normal, step), uv);
  return pointAt(*face.surface(), uv) - foot;
}

class Spaces {
 public:
  explicit Spaces(const Topology& topology);
  std::vector<Face> insideFaces();

 private:
  struct Space {
    double volume = 0;      // below 0 around a body
    bool isCut = false;     // by a sheet that has the space on both sides
    bool isCell = false;    // for certain, not a cavity: it is cut or has an outer face
    bool hasLid = false;    // with joints alone
    bool isPocket = false;  // of a cleaned body, and got its lid later
  };

  void add(Face face);
  int side(Face face, bool front) { return 2 * m_numbers[face] + front; }
  Space& spaceBehind(int face) { return m_spaces[m_joined.find(2 * face)]; }
  Space& spaceBefore(int face) { return m_spaces[m_joined.find(2 * face + 1)]; }
  // Whether both its sides look at closed spaces.
  bool isWithin(int face) { return spaceBehind(face).volume > 0 && spaceBefore(face).volume > 0; }
  void joinAround(Edge edge);
  void measure();
  void findCells();
  void findPockets();

  std::vector<Face> m_faces;
  std::vector<krNQ::NQSharedHandle<nq_face>> m_kernelFaces;
  kr::map<Face, int> m_numbers;
  kr::set<Loop> m_turnedLoops;            // that have their face on the right
  krGeom::JoinedSets m_joined, m_bodies;  // of sides, and of faces that hang together
  std::vector<Space> m_spaces;            // by the side that names them
};

Spaces::Spaces(const Topology& topology) {
  for (Face face = topology.firstFace(); face; face = topology.next(face)) add(face);
  for (Edge edge = topology.firstEdge(); edge; edge = topology.next(edge))
    if (edge.curve()) joinAround(edge);
  measure();
  findCells();
  findPockets();
}

// A hole that a host has wound the wrong way is turned round here, as it makes no difference to the
// mesh either.
void Spaces::add(Face face) {
  kr::map<Coedge, nq_tedge*> edges;
  const krNQ::NQSharedHandle<nq_face> kernelFace = convertToNQFace(face, edges);
  if (!kernelFace) return;
  m_numbers[face] = int(m_faces.size());
  m_faces.push_back(face);
  m_kernelFaces.push_back(kernelFace);
  for (nq_boundary* loop : nqi::Ring(kernelFace->bnd)) {
    if (nq_get_bnd_dir(loop) != (loop->hole ? 1 : -1)) continue;
    for (const auto& [coedge, edge] : edges)
      if (edge->bnd == loop) m_turnedLoops.insert(coedge.loop());
    nq_bnd_dir_rev(loop);
  }
}

void Spaces::joinAround(Edge edge) {
  constexpr double kStep = 0.01;  // of half the edge
  struct Use {
    double angle;
    int behind, ahead;  // the sides, seen along the turn
  };
  std::vector<Use> around;
  const double t = std::midpoint(edge.t0(), edge.t1());
  const Point middle = edge.evaluate(t);
  const Normal along(derivativeAt(*edge.curve(), t)), x(along.orthogonalVector());
  const Vector step = along * (kStep * distance(edge.evaluate(edge.t0()), middle));
  const bool hasOneOrder = edge.numCoedges() <= 2;
  for (Coedge coedge : coedgesOf(edge)) {
    const Face face = faceOf(coedge);
    if (!m_numbers.contains(face)) continue;
    const bool looksAhead = coedge.curveReversed() == m_turnedLoops.contains(coedge.loop());
    const Vector inwards =
        hasOneOrder ? Vector() : inwardsFrom(middle, looksAhead ? step : -step, face);
    around.push_back({std::atan2(cross(along, x) * inwards, x * inwards), side(face, !looksAhead),
                      side(face, looksAhead)});
  }
  std::ranges::sort(around, {}, &Use::angle);
  for (size_t i = 0; i < around.size(); ++i) {
    const Use& next = around[(i + 1) % around.size()];
    m_joined.join(around[i].ahead, next.behind);
    m_bodies.join(around[i].ahead / 2, next.behind / 2);
  }
}

void Spaces::measure() {
  m_spaces.resize(2 * m_faces.size());
  for (int i = 0; i < int(m_faces.size()); ++i) {
    Space &behind = spaceBehind(i), &before = spaceBefore(i);
    if (&behind == &before) continue;
    // From a point of the body itself, since far away the parts would cancel badly.
    const krNQ::nqCompactSurface& first = *m_faces[m_bodies.find(i)].surface();
    const Point origin = pointAt(first, domainOf(first).min);
    const double flux = nqi::faceFlux(m_kernelFaces[i].get(), coordinates(origin));
    behind.volume += flux;
    before.volume -= flux;
  }
}

void Spaces::findCells() {
  for (int i = 0; i < int(m_faces.size()); ++i) {
    Space &behind = spaceBehind(i), &before = spaceBefore(i);
    if (!isWithin(i))
      behind.isCell = before.isCell = true;
    else if (&behind == &before && hasOnlyJoints(m_faces[i]))
      behind.isCell = behind.isCut = true;
  }
}

// A pin in a body has the same faces as a pocket under a plate, but was sunk from its lid. Faces
// come in the order of their creation.
void Spaces::findPockets() {
  for (int i = 0; i < int(m_faces.size()); ++i) {
    Space &behind = spaceBehind(i), &before = spaceBefore(i);
    if (hasOnlyJoints(m_faces[i]))
      behind.hasLid = before.hasLid = true;
    else if (isWithin(i) && behind.isCell && hasNoJoints(m_faces[i]))
      before.isPocket |= !before.hasLid;
  }
}

// Spaces, neither cut nor pockets, on both sides of a face that has only joints become one, and all
// that hold a cell are solid. What still parts two spaces then bounds a cavity. A sheet with an
// edge of its own stays.
std::vector<Face> Spaces::insideFaces() {
  const auto mayBeSolid = [](const Space& space) { return !space.isCut && !space.isPocket; };
  krGeom::JoinedSets emptied = m_joined;
  for (int i = 0; i < int(m_faces.size()); ++i)
    if (isWithin(i) && mayBeSolid(spaceBehind(i)) && mayBeSolid(spaceBefore(i)) &&
        hasOnlyJoints(m_faces[i]))
      emptied.join(2 * i, 2 * i + 1);
  std::vector<bool> isSolid(2 * m_faces.size());
  for (int side = 0; side < int(isSolid.size()); ++side)
    if (m_spaces[m_joined.find(side)].isCell) isSolid[emptied.find(side)] = true;
  std::vector<Face> inside;
  for (int i = 0; i < int(m_faces.size()); ++i) {
    const int behind = emptied.find(2 * i), before = emptied.find(2 * i + 1);
    if (isWithin(i) && (behind == before || (isSolid[behind] && isSolid[before])) &&
        (&spaceBehind(i) != &spaceBefore(i) || hasOnlyJoints(m_faces[i])))
      inside.push_back(m_faces[i]);
  }
  return inside;
}

}  // namespace

std::vector<Face> findInsideFaces(const Topology& topology) {
  Edge joint = topology.firstEdge();
  while (joint && joint.numCoedges() < 3) joint = topology.next(joint);
  return joint ? Spaces(topology).insideFaces() : std::vector<Face>();
}

}  // namespace krModeling::CNetTopo
