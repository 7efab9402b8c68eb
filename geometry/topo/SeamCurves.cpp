// As the triangles are the same, a point is brought over with its place in each triangle that holds
// it. Where these have different vertices or edges there, it becomes several points, all at exactly
// the same position.
//
// A curve that runs along a seam finds nothing to open there. What parts the two sides is a vertex
// on one of them that the other lacks.
//
// The surface goes on beside triangles without area, as at the poles of many balls. In the mesh a
// curve has to cross them.

#include "geometry/topo/SeamCurves.h"

#include <map>
#include <set>
#include <vector>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using Point = MeshCurveTopology::Point;
using Curve = MeshCurveTopology::Curve;

TopoMeshFace sameFace(TopoMeshFace face, const TopoMesh& mesh) {
  return {&mesh, std::ptrdiff_t(face.hash())};
}

// The half-edge that leaves the same corner of the same face.
TopoMeshEdge sameEdge(TopoMeshEdge e, const TopoMesh& mesh) {
  TopoMeshEdge there = sameFace(e.face(), mesh).edge();
  for (TopoMeshEdge i = e.face().edge(); i != e; i = i.next()) there = there.next();
  return there;
}

Point samePoint(const TopoMeshPoint& p, TopoMeshFace face, const TopoMesh& mesh) {
  const TopoMeshFace there = sameFace(face, mesh);
  if (p.type() == 0) {
    return new TopoMeshPoint(sameEdge(face.adjacent(p.vertex()), mesh).firstVertex(), there);
  }
  if (p.type() == 1) {
    const TopoMeshEdge e = p.edge().face() == face ? p.edge() : p.edge().twin();
    double w0, w1;
    p.getEdgeWeights(w0, w1);
    if (e.firstVertex() != p.edge().firstVertex()) std::swap(w0, w1);
    return new TopoMeshPoint(sameEdge(e, mesh), there, w0, w1);
  }
  TopoMeshCoord coord = p.coord();
  coord.face = there;
  return new TopoMeshPoint(coord, -1);  // stays inside, however close an edge is
}

TopoMeshEntity entityOf(const TopoMeshPoint& p) {
  if (p.type() == 0) return p.vertex();
  if (p.type() == 2) return p.face();
  return p.edge().twin() ? std::min(p.edge(), p.edge().twin()) : p.edge();
}

// The edge that leads back to where the given one starts, in a triangle that has two corners there
// or at its end. Null in others.
TopoMeshEdge findWayBack(TopoMeshEdge e) {
  if (!e) return {};
  const krLinear::Point p = e.prev().firstVertex().point();
  return p == e.firstVertex().point()    ? e.next()
         : p == e.secondVertex().point() ? e.prev()
                                         : TopoMeshEdge();
}

class SeamCrosser {
 public:
  explicit SeamCrosser(const TopoMesh& mesh) : m_mesh(mesh) {}

  void bring(const Curve& curve);
  SeamCurves& getResult() { return m_result; }

 private:
  using Images = std::map<TopoMeshEntity, Point>;

  const Point& bring(const Point& p, TopoMeshFace face);
  void crossFlatFaces(Images& images);
  void part(TopoMeshEdge seam, const TopoMeshPoint& p, const TopoMeshPoint& q);

  const TopoMesh& m_mesh;
  SeamCurves m_result;
  // What each point becomes, by the vertex, edge or face on which that lies.
  std::map<Point, Images> m_images;
  std::set<std::pair<Point, Point>> m_parted;  // stretches of seams
};

void SeamCrosser::bring(const Curve& curve) {
  Point last;
  for (auto p = curve.begin(), q = ++curve.begin(); q != curve.end(); ++p, ++q) {
    const TopoMeshEdge along = findEdgeAlong(**p, **q);
    const TopoMeshFace face = along ? along.face() : (*p)->adjacent(**q);
    if (!face) {
      last.reset();
      continue;
    }
    const Point start = bring(*p, face);
    if (start != last) {
      m_result.curves.append(Curve());
      m_result.curves.back().append(start);
    }
    last = bring(*q, face);
    const bool isSeam = along.twin() && !sameEdge(along, m_mesh).twin();
    if (isSeam && m_parted.insert(std::minmax(*p, *q)).second) {
      part(sameEdge(along, m_mesh), *start, *last);
    }
    m_result.curves.back().append(last);
  }
}

// The point as it is in this face.
const Point& SeamCrosser::bring(const Point& p, TopoMeshFace face) {
  const auto [found, isNew] = m_images.try_emplace(p);
  auto& images = found->second;
  if (isNew) {
    forEachFace(*p, [&](TopoMeshFace f) {
      const Point image = samePoint(*p, f, m_mesh);
      images.emplace(entityOf(*image), image);
    });
    crossFlatFaces(images);
    for (const auto& [entity, image] : images) {
      const bool isOnSeam = images.size() > 1 || image->onBoundary() != p->onBoundary();
      if (isOnSeam) m_result.seamPoints.append(image);
    }
  }
  return images.at(entityOf(*samePoint(*p, face, m_mesh)));
}

// Takes a point over the faces without area that lie between two of its images, or between one and
// a boundary.
void SeamCrosser::crossFlatFaces(Images& images) {
  std::vector<Point> reached;
  for (const auto& [entity, image] : images) reached.push_back(image);
  std::set<TopoMeshFace> crossed;
  for (std::size_t i = 0; i < reached.size(); ++i) {
    const Point p = reached[i];
    if (p->type() != 1) continue;
    for (const TopoMeshEdge e : {p->edge(), p->edge().twin()}) {
      const TopoMeshEdge back = findWayBack(e);
      if (!back || !crossed.insert(back.face()).second) continue;
      double w0, w1;
      p->getEdgeWeights(w0, w1);
      if (e.firstVertex() != p->edge().firstVertex()) std::swap(w0, w1);
      const Point image = new TopoMeshPoint(back, back.face(), w1, w0);
      const auto [found, isNew] = images.emplace(entityOf(*image), image);
      if (isNew) reached.push_back(image);
      m_result.curves.prepend(Curve{p, found->second});
    }
  }
}

// Puts a point between the two on this side of the seam.
void SeamCrosser::part(TopoMeshEdge seam, const TopoMeshPoint& p, const TopoMeshPoint& q) {
  const krLinear::Point middle = krLinear::combine(0.5, p.position(), 0.5, q.position());
  const double t = distance(middle, seam.firstVertex().point()) / seam.vector().length();
  const Point point = new TopoMeshPoint(seam, seam.face(), 1 - t, t);
  m_result.curves.back().append(point);
  m_result.seamPoints.append(point);
}

}  // namespace

SeamCurves bringOverSeams(const MeshCurveTopology::Curves& drawn, const TopoMesh& mesh) {
  SeamCrosser crosser(mesh);
  for (const Curve& curve : drawn) crosser.bring(curve);
  return std::move(crosser.getResult());
}

}  // namespace krGeom
