/*
 * Classifies surface points against a kernel copy of the face, made once by the constructor. That
 * copy's surface may span several periods, so locate brings a point into the first round, tries
 * its image in each round and keeps the best answer.
 */
#include "modeldefn/toponet/convert/FaceRegion.h"

#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {

using krLinear::Point2;

FaceRegion::FaceRegion(Face face) {
  kr::map<Coedge, nq_tedge*> edges;
  m_face = convertToNQFace(face, edges);
  krLinear::Range1d ranges[2];
  // Returning here leaves both counts of rounds at 0, so locate tries nothing and answers
  // kOutside.
  if (!m_face || krNQ::domain(m_face->srf, ranges[0], ranges[1]) != 0) return;
  for (const auto& [coedge, edge] : edges) m_edges.insert(edge);
  const krLinear::Point2 period = domainOf(*face.surface()).size();
  m_firstRound = {{ranges[0].min, ranges[1].min},
                  {ranges[0].min + period.x, ranges[1].min + period.y}};
  m_isClosed[0] = face.surface()->formU != kOpen;
  m_isClosed[1] = face.surface()->formV != kOpen;
  // A kernel range of 0 to 3 over a period of 1 gives 3 rounds; rounding absorbs small errors.
  for (int dir : {0, 1}) m_rounds[dir] = int(std::lround(ranges[dir].size() / period[dir]));
}

Place FaceRegion::locate(const Point2& uv, double margin) const {
  Point2 first = uv;
  const Point2 period = m_firstRound.size();
  for (int dir : {0, 1})
    if (m_isClosed[dir] && (uv[dir] < m_firstRound.min[dir] || uv[dir] > m_firstRound.max[dir]))
      first[dir] -= period[dir] * std::floor((uv[dir] - m_firstRound.min[dir]) / period[dir]);
  Place place = Place::kOutside;
  for (int i = 0; i < m_rounds[0]; ++i)
    for (int j = 0; j < m_rounds[1]; ++j) {
      const Point2 p(first.x + i * period.x, first.y + j * period.y);
      Place here = locateOnKernelFace(p, margin);
      nq_tedge* nearest = nullptr;
      if (here == Place::kNearBoundary) {
        nq_act_pt_face(m_face.get(), coordinates(p), margin, &nearest, nullptr);
        // The nearest edge is only a seam or pole that the kernel added, so the point counts as
        // inside.
        if (nearest && !m_edges.contains(nearest)) here = Place::kInside;
      }
      // Relies on the order of Place, where kInside is least: one round that contains the point is
      // enough.
      place = std::min(place, here);
    }
  return place;
}

Place FaceRegion::locateOnKernelFace(const Point2& uv, double margin) const {
  constexpr int kClearlyInside = 3;  // and its negative clearly outside
  const int answer = nq_act_pt_face(m_face.get(), coordinates(uv), margin, nullptr, nullptr);
  // Answers such as 2 or -1 count as near the boundary.
  if (std::abs(answer) != kClearlyInside) return Place::kNearBoundary;
  return answer > 0 ? Place::kInside : Place::kOutside;
}

}  // namespace krModeling::CNetTopo
