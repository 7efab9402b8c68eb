/*
 * Prints an interface as text to standard output. Vertices come first, then each face with its
 * segments twice, as one list and by edge, and last the splines and surfaces that the interface
 * refers to. Objects are named by their addresses, which tie the parts of a dump together but can
 * differ from run to run.
 */
#include <cstdio>

#include "modeldefn/curvenet/surfacing/CNetInterface.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {
namespace {

using namespace nqv;

// %p wants a void pointer, and printf's variable arguments are not converted to one.
const void* address(const void* object) { return object; }

void printPoint(const char* name, const Vec& point) {
  std::printf("\t%s=(%f,%f,%f)\n", name, point.x, point.y, point.z);
}

void printEnds(const nq_spline* spline) {
  printPoint("P0", pointAt(spline, domainOf(spline).t0));
  printPoint("PN", pointAt(spline, domainOf(spline).t1));
}

void printSegments(const CNetSegmentInfoList& segments) {
  for (const CNetSegmentInfo* s : segments) {
    std::printf("segment 0x%p 0x%p-0x%p 0x%p %d\n", address(s), address(s->V1()), address(s->V2()),
                address(s->Spline()), s->RevSpline());
    std::printf("\t\tuserCurve 0x%p - %d\n", s->UserCurveSegment().Curve(),
                s->UserCurveSegment().Ordinal());
    printPoint("V1", s->V1()->Position());
    printPoint("V2", s->V2()->Position());
    // These ends follow the spline's own direction, not the segment's: with RevSpline set, P0 is
    // the end near V2 and PN the one near V1.
    printEnds(s->Spline());
  }
}

}  // namespace

void CNetFaceInfo::PrintEdgeLists() const {
  for (int i = 0; i < Edges(); ++i) {
    std::printf("Edge %d\n", i);
    printSegments(Edge(i));
  }
}

void CNetInterface::DumpNetwork(const char* label) const {
  std::printf("DumpNetwork %s\n{\n", label);
  for (const CNetVertexInfo* vertex : m_vertices) {
    std::printf("vertex 0x%p with %d splines\n", address(vertex), vertex->Splines());
    printPoint("pos", vertex->Position());
    for (const nq_spline* spline : vertex->SplineList())
      std::printf("\tspline 0x%p\n", address(spline));
  }
  for (const CNetFaceInfo* face : m_faces) {
    // The network file test searches the output for the end of this line, "with 3 edges 6
    // segments", so the wording can't change without it.
    std::printf("face 0x%p with %d edges %d segments\n", address(face), face->Edges(),
                face->Segments());
    std::printf("segment list\n");
    printSegments(face->SegmentList());
    face->PrintEdgeLists();
  }
  std::printf("splines {\n");
  for (const nq_spline* spline : m_splines) {
    std::printf("spline 0x%p\n", address(spline));
    printEnds(spline);
  }
  std::printf("}\nsurfaces {\n");
  for (const nq_surface* surface : m_surfaces) std::printf("surface 0x%p\n", address(surface));
  std::printf("}\n}\n");
}

}  // namespace krModeling
