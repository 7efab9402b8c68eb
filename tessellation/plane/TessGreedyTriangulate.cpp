/*
 * Cuts a polygon into triangles along its shortest diagonals. Lengths are measured in space, but
 * whether a diagonal fits is decided in (u, v), so both point lists must run in step. m_chains
 * holds the pieces as lists of point indices; it begins with the whole polygon, and each accepted
 * diagonal replaces one piece by two. It has succeeded when each piece has three points.
 */
#include "tessellation/plane/TessGreedyTriangulate.h"

#include <algorithm>
#include <numeric>

#include "krLinear/operations.h"
#include "tessellation/mesh/RegionExport.h"
#include "tessellation/mesh/TextDumps.h"
#include "tessellation/plane/Diagonals.h"

namespace krTess {
namespace {

struct Candidate {
  int start, end;
  double length2;
};

std::vector<Candidate> candidatesByLength(const kr::vector<krLinear::Point>& points) {
  std::vector<Candidate> candidates;
  // Neighbours are sides, not diagonals, so j starts at i + 2, and for i = 0 the last point is
  // left out as well. Four points give 0-2 and 1-3. The stable sort keeps this order among equal
  // lengths.
  for (int i = 0; i < points.size(); ++i)
    for (int j = i + 2; j < points.size() - (i == 0); ++j) {
      const double length2 = distance2(points[i], points[j]);
      if (length2 > 0 && !krLinear::equivalent(points[i], points[j], krLinear::epsilonTol))
        candidates.push_back({i, j, length2});
    }
  std::ranges::stable_sort(candidates, {}, &Candidate::length2);
  return candidates;
}

}  // namespace

bool TessGreedyTriangulate::triangulate(const kr::vector<krLinear::Point>& points,
                                        const kr::vector<krLinear::Point2>& uvs,
                                        kr::vector<int>& triangles) {
  triangles.clear();
  if (points.size() < 3) return false;
  m_chains.assign(1, Chain(points.size()));
  std::iota(m_chains[0].begin(), m_chains[0].end(), 0);
  for (const Candidate& candidate : candidatesByLength(points))
    addDiagonal(candidate.start, candidate.end, uvs);
  return convertToTriangleIndexArray(triangles);
}

// To the first chain that has both ends, if it fits there.
void TessGreedyTriangulate::addDiagonal(int start, int end,
                                        const kr::vector<krLinear::Point2>& uvs) {
  for (size_t i = 0; i < m_chains.size(); ++i) {
    const Chain& chain = m_chains[i];
    const size_t a = std::ranges::find(chain, start) - chain.begin();
    const size_t b = std::ranges::find(chain, end) - chain.begin();
    // A point that is not found has the position chain.size().
    if (std::max(a, b) == chain.size()) continue;
    kr::vector<krLinear::Point2> outline;
    for (const int point : chain) outline.append(uvs[point]);
    if (isDiagonal(uvs[start], uvs[end], std::move(outline)))
      splitChain(i, std::min(a, b), std::max(a, b));
    // Two pieces share no more than the ends of one diagonal, and each pair comes up once, so no
    // other piece can hold both ends. After a split, `chain` also refers to an element that is
    // gone.
    return;
  }
}

// Both pieces keep both ends and the sense of the polygon: 0 1 2 3 4 with low = 1 and high = 3
// becomes 1 2 3 and 3 4 0 1. The old chain is moved out first because the changes to m_chains
// would invalidate it.
void TessGreedyTriangulate::splitChain(size_t index, size_t low, size_t high) {
  const Chain chain = std::move(m_chains[index]);
  m_chains.erase(m_chains.begin() + index);
  m_chains.emplace_back(chain.begin() + low, chain.begin() + high + 1);
  Chain& rest = m_chains.emplace_back(chain.begin() + high, chain.end());
  rest.insert(rest.end(), chain.begin(), chain.begin() + low + 1);
}

bool TessGreedyTriangulate::convertToTriangleIndexArray(kr::vector<int>& triangles) const {
  for (const Chain& chain : m_chains) {
    // Triangles of the pieces before this one stay in the list.
    if (chain.size() != 3) return false;
    for (const int point : chain) triangles.append(point);
  }
  return true;
}

krOS::Filename TessGreedyTriangulate::drawTriangles(const kr::vector<krLinear::Point>& points,
                                                    const kr::vector<int>& triangles) const {
  if (triangles.size() < 3) return {};
  const krOS::Filename folder = krOS::createTmpFilename(u"triangulation", u"tmp");
  folder.makeDir();
  const krOS::Filename path(folder.getPath(), u"greedyTriangulation.tt");
  writeDumpFile(path, [&](std::FILE* file) {
    for (int first = 0; first + 3 <= triangles.size(); first += 3) {
      kr::vector<krLinear::Point> outline;
      for (const int corner : {0, 1, 2, 0}) outline.append(points[triangles[first + corner]]);
      CurveData data;
      pointsToData(outline, data);
      write_kanvas_tt_curve_tess(file, data);
    }
  });
  return path;
}

}  // namespace krTess
