/*
 * Finds the shortest ways along mesh edges, a step being as long as the distance between its two
 * vertices. One search fills a distance and a previous vertex for each vertex; callers get both
 * arrays, or one path that is read back from the target and then reversed. The neighbours must
 * belong to the same mesh, as their numbers index its vertices and both arrays.
 */
#include "geometry/mesh/connectivity/MeshShortestPath.h"

#include <algorithm>
#include <cfloat>
#include <queue>
#include <vector>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

// Dijkstra's algorithm. Ends at the target, if there is one.
void search(const CompactMesh& mesh, const MeshAdjVertices& neighbours, int source, int target,
            Array<double>& distances, Array<int>& previous) {
  const int n = mesh.getNumVertices();
  distances.resize(n);
  previous.resize(n);
  std::fill(distances.begin(), distances.end(), DBL_MAX);
  std::fill(previous.begin(), previous.end(), -1);
  if (source < 0 || source >= n) return;

  using Place = std::pair<double, int>;  // distance, vertex
  // std::greater puts the nearest vertex on top. An entry stays in the queue when a shorter way to
  // its vertex turns up, so a vertex can be in it several times.
  std::priority_queue<Place, std::vector<Place>, std::greater<>> open;
  distances[source] = 0;
  previous[source] = source;
  open.emplace(0, source);
  while (!open.empty()) {
    const auto [reached, v] = open.top();
    open.pop();
    if (v == target) return;
    if (reached > distances[v]) continue;  // a shorter way was found since
    const krLinear::Point p = mesh.getVertices()[v].asPoint();
    for (int i = 0; i < neighbours.numVertices(v); ++i) {
      const int w = neighbours.vertexIndices(v)[i];
      const double distance = reached + krLinear::distance(p, mesh.getVertices()[w].asPoint());
      // Put this way round, the test also turns away a distance that is NaN.
      if (!(distance < distances[w])) continue;
      distances[w] = distance;
      previous[w] = v;
      open.emplace(distance, w);
    }
  }
}

}  // namespace

void meshSingleSourceShortestPath(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                                  int source, Array<double>& distances, Array<int>& previous) {
  search(mesh, neighbours, source, -1, distances, previous);
}

void meshShortestPathBetweenVertices(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                                     int source, int target, Array<int>& path) {
  path.clear();
  if (target < 0 || target >= mesh.getNumVertices()) return;
  Array<double> distances;
  Array<int> previous;
  search(mesh, neighbours, source, target, distances, previous);
  if (previous[target] < 0) return;
  path.append(target);
  // For a source that is its own target the loop ends at once, and the two appends give it twice.
  for (int v = previous[target]; v != source; v = previous[v]) path.append(v);
  path.append(source);
  std::reverse(path.begin(), path.end());
}

}  // namespace krGeom
