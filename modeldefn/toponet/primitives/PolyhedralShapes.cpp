#include "modeldefn/toponet/primitives/PolyhedralShapes.h"

#include "geometry/topo/SplitTopoMesh.h"
#include "modeldefn/toponet/convert/MeshConversion.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"

namespace krModeling::CNetTopo {

using krLinear::Normal, krLinear::ParamPlane, krLinear::Point, krLinear::Vector;

namespace {

ParamPlane planeAbout(const Point& origin, const Normal& axis) {  // with unit axes
  const Normal u(axis.orthogonalVector());
  return {origin, axis, u, cross(axis, u), false};
}

}  // namespace

Box::Box(Topology* topology, const Tolerances& tolerances, const Point& corner, const Normal& u,
         const Normal& v, double a, double b, double c)
    : Primitive(tolerances, topology) {
  m_fromUnitCube.setFrame(corner, u * a, v * b, Normal(cross(u, v)) * c);
}

void Box::createVertices() {
  const Point corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0},
                           {1, 0, 1}, {1, 1, 1}, {0, 1, 1}, {0, 0, 1}};
  for (const Point& corner : corners) addVertex(corner * m_fromUnitCube);
}

void Box::createEdges() {
  addLines({{0, 1}, {1, 2}, {2, 3}, {3, 0}});  // bottom
  addLines({{4, 5}, {5, 6}, {6, 7}, {7, 4}});  // top
  addLines({{0, 7}, {1, 6}, {2, 5}, {3, 4}});  // upwards
}

void Box::createFaces() {
  addBoundaryFace({along(0), along(1), along(2), along(3)});
  addBoundaryFace({along(4), along(5), along(6), along(7)});
  addBoundaryFace({along(8), against(6), against(9), against(0)});
  addBoundaryFace({along(9), against(5), against(10), against(1)});
  addBoundaryFace({along(10), against(4), against(11), against(2)});
  addBoundaryFace({along(11), against(7), against(8), against(3)});
}

void TriPrism::createVertices() {
  const Point corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 1}, {0, 1, 1}};
  for (const Point& corner : corners)
    m_vertices.append(m_withGeometry ? topo().allocVertex(corner) : topo().allocVertex());
}

void TriPrism::createEdges() {
  addLines({{0, 1}, {1, 2}, {2, 0}, {3, 4}, {4, 5}, {5, 3}, {0, 3}, {1, 4}, {2, 5}});
}

void TriPrism::createFaces() {
  addBoundaryFace({along(0), along(1), along(2)});
  addBoundaryFace({against(5), against(4), against(3)});
  addBoundaryFace({against(0), along(6), along(3), against(7)});
  addBoundaryFace({against(1), along(7), along(4), against(8)});
  addBoundaryFace({against(2), along(8), along(5), against(6)});
}

void Octahedron::createVertices() {
  const ParamPlane plane = planeAbout(m_centre, m_axis);
  for (const Vector& direction : {Vector(plane.normal), plane.u, plane.v}) {
    addVertex(m_centre + direction * m_radius);
    addVertex(m_centre - direction * m_radius);
  }
}

void Octahedron::createEdges() {
  addLines({{2, 4}, {4, 0}, {0, 2}, {4, 3}, {3, 0}, {3, 5}});
  addLines({{5, 0}, {5, 2}, {2, 1}, {1, 4}, {3, 1}, {1, 5}});
}

void Octahedron::createFacesTopology() {
  addFace({along(0), along(1), along(2)});
  addFace({along(3), along(4), against(1)});
  addFace({along(5), along(6), against(4)});
  addFace({along(7), against(2), against(6)});
  addFace({against(0), along(8), along(9)});
  addFace({against(7), against(11), against(8)});
  addFace({against(5), along(10), along(11)});
  addFace({against(3), against(9), against(10)});
}

void Octahedron::faceLoopNormal(Face face, Normal& normal) {
  const Coedge first = face.firstLoop().firstCoedge();
  normal = krLinear::Plane(first.v1().position(), first.v2().position(),
                           first.nextLoopCoedge().v2().position())
               .normal;
}

void Octahedron::createFaces() {
  createFacesTopology();
  for (Face face : m_faces) {
    Normal normal;
    faceLoopNormal(face, normal);
    makePolygonFace(topo(), normal, face);
  }
}

Polyhedron::Polyhedron(const Tolerances& tolerances, double radius, int level)
    : Polyhedron(nullptr, tolerances, radius, level, planeAbout(Point::origin, Normal::zAxis)) {}

void Polyhedron::createFaces() {
  const kr::Reference<krGeom::TopoMesh> mesh =
      krGeom::constructSubdividedOctahedron(m_plane, m_level, m_radius);
  if (mesh) CNetFromTopoMesh(*mesh, topo());
}

}  // namespace krModeling::CNetTopo
