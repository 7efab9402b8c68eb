#include "modeldefn/toponet/convert/FaceRegion.h"

#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {

using krLinear::Point2;

FaceRegion::FaceRegion(Face face) : m_face(convertToNQFace(face)) {
  krLinear::Range1d ranges[2];
  if (!m_face || krNQ::domain(m_face->srf, ranges[0], ranges[1]) != 0) return;
  m_period = domainOf(*face.surface()).size();
  for (int dir : {0, 1}) m_rounds[dir] = int(std::lround(ranges[dir].size() / m_period[dir]));
}

Place FaceRegion::locate(const Point2& uv, double margin) const {
  Place place = Place::kOutside;
  for (int i = 0; i < m_rounds[0]; ++i)
    for (int j = 0; j < m_rounds[1]; ++j)
      place = std::min(place,
                       locateOnKernelFace({uv.x + i * m_period.x, uv.y + j * m_period.y}, margin));
  return place;
}

Place FaceRegion::locateOnKernelFace(const Point2& uv, double margin) const {
  constexpr int kClearlyInside = 3;  // and its negative clearly outside
  const int answer = nq_act_pt_face(m_face.get(), coordinates(uv), margin, nullptr, nullptr);
  if (std::abs(answer) != kClearlyInside) return Place::kNearBoundary;
  return answer > 0 ? Place::kInside : Place::kOutside;
}

}  // namespace krModeling::CNetTopo
