// To make a disk, the triangles are joined to a tree, breadth first, and all edges that it doesn't
// use are cut. Sorting the edges takes the time, n log n. A cut doubles vertices: the triangles
// around one, its fan, fall into parts between the cut edges, and every part but one gets a copy.

#include "geometry/mesh/flattening/CutSurface.h"

#include <algorithm>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"

namespace krGeom {
namespace {

using Items = kr::list<itineraryItem>;
using Partitions = kr::vector<kr::vector<int>>;

// The corners after the vertex in a triangle: counterclockwise it is (vertex, x, y).
struct Wedge {
  int x = -1, y = -1;

  Wedge(int vertex, const int* corners) {
    for (int i = 0; i < 3; ++i) {
      if (corners[i] != vertex) continue;
      x = corners[(i + 1) % 3];
      y = corners[(i + 2) % 3];
      return;
    }
  }
};

// For each edge of each triangle another triangle that has it the other way round; -1 without one.
Array<int> findNeighbours(const int* triangles, int numTriangles) {
  Array<MeshLine> edges(3 * numTriangles);
  int numVertices = 0;
  for (int e = 0; e < edges.size(); ++e) {
    edges[e] = {triangles[e], triangles[e % 3 == 2 ? e - 2 : e + 1]};
    numVertices = std::max(numVertices, triangles[e] + 1);
  }
  const Array<int> order = sortEdges(numVertices, edges);
  Array<int> neighbours(edges.size());
  std::fill(neighbours.begin(), neighbours.end(), -1);
  for (int begin = 0, end; begin < order.size(); begin = end) {
    for (end = begin + 1; end < order.size(); ++end) {
      if (!sameEnds(edges[order[begin]], edges[order[end]])) break;
    }
    int first[2] = {-1, -1};  // of each direction
    for (int i = end - 1; i >= begin; --i)
      first[triangles[order[i]] == edges[order[i]][0]] = order[i];
    for (int i = begin; i < end; ++i) {
      const int opposite = first[triangles[order[i]] != edges[order[i]][0]];
      if (opposite >= 0 && opposite / 3 != order[i] / 3) neighbours[order[i]] = opposite / 3;
    }
  }
  return neighbours;
}

// The triangle with the edge from a to b, other than t; -1 without one.
int findTriangle(int a, int b, int t, const int* triangles, const MeshAdjTris& adjacency) {
  const int* tris = adjacency.triIndices(a);
  for (int i = 0; i < adjacency.numTris(a); ++i) {
    if (tris[i] != t && Wedge(a, triangles + 3 * tris[i]).x == b) return tris[i];
  }
  return -1;
}

struct Change {
  int triangle, old, vertex;
};

void replaceCorner(int* corners, int old, int vertex) {
  int* end = corners + 3;
  int* corner = std::find(corners, end, old);
  if (corner != end) *corner = vertex;
}

void apply(const kr::vector<Change>& changes, const kr::vector<int>& originals, int* triangles,
           CompactMesh& mesh) {
  appendVertexCopies(mesh, originals.size(), originals.data());
  for (const Change& c : changes) replaceCorner(triangles + 3 * c.triangle, c.old, c.vertex);
}

// Follows the triangles from one to the next: first from the ends of open fans, then around closed
// ones.
void sortFan(int vertex, int n, int* fan, const int* triangles) {
  struct Item {
    int x, y, triangle;
    bool used = false;
  };
  kr::vector<Item> items;
  kr::vector<int> ends;
  for (int i = 0; i < n; ++i) {
    const Wedge wedge(vertex, triangles + 3 * fan[i]);
    items.append({wedge.x, wedge.y, fan[i]});
    ends.append(wedge.y);
  }
  const kr::vector<Item> inOrder = items;
  const auto less = [](const Item& a, const Item& b) { return a.x < b.x; };
  std::stable_sort(items.begin(), items.end(), less);
  std::sort(ends.begin(), ends.end());
  const auto follow = [&](int edge) {
    for (;;) {
      Item* item = std::lower_bound(items.begin(), items.end(), Item{edge, 0, 0}, less);
      while (item != items.end() && item->x == edge && item->used) ++item;
      if (item == items.end() || item->x != edge) return;
      item->used = true;
      *fan++ = item->triangle;
      edge = item->y;
    }
  };
  for (const Item& item : inOrder) {
    if (!std::binary_search(ends.begin(), ends.end(), item.x)) follow(item.x);
  }
  for (const Item& item : inOrder) follow(item.x);
}

// Splits the triangles around a vertex where neighbours do not touch, as at the ends of an open
// fan, and at the edges that isCut(other end) names.
template <class IsCut>
void splitFan(int vertex, const int* triangles, const MeshAdjTris& adjacency, IsCut isCut,
              Partitions& partitions) {
  const int n = adjacency.numTris(vertex);
  kr::vector<int> fan(n);
  std::copy_n(adjacency.triIndices(vertex), n, fan.begin());
  sortFan(vertex, n, fan.data(), triangles);
  const auto startsPartition = [&](int i) {
    const int edge = Wedge(vertex, triangles + 3 * fan[i]).x;
    const int before = fan[i > 0 ? i - 1 : n - 1];
    return isCut(edge) || Wedge(vertex, triangles + 3 * before).y != edge;
  };
  int first = 0;
  while (first < n && !startsPartition(first)) ++first;
  partitions.clear();
  for (int i = first; i < first + n && first < n; ++i) {
    if (startsPartition(i % n)) partitions.append(kr::vector<int>());
    partitions.back().append(fan[i % n]);
  }
}

// The ends of the edges that start at each vertex, ascending.
ArrayOfSets edgeEnds(int numVertices, const Items& items) {
  Array<int> pairs;
  for (const itineraryItem& item : items) {
    pairs.append(item.first);
    pairs.append(item.second);
  }
  ArrayOfSets sets;
  sets.assignFromPairs(numVertices, pairs.size() / 2, pairs.data());
  for (int v = 0; v < numVertices; ++v) {
    std::sort(sets.data() + sets.starts()[v], sets.data() + sets.starts()[v + 1]);
  }
  return sets;
}

}  // namespace

void cutSurface::makeDisk(CompactMesh& mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  Items cut;
  if (mesh.getNumVertices() > 0) {
    findUnresolvedBoundary(cut, mesh.getTrianglesRaw(), mesh.getNumTriangles(), adjacency);
    processCut(cut, mesh.getTrianglesRaw(), adjacency, mesh);
  }
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
}

// Goes from triangle to triangle, breadth first, from around the first vertex in use. An edge
// beyond which it finds a triangle that was reached already is cut.
void cutSurface::findUnresolvedBoundary(Items& cut, const int* triangles, int numTriangles,
                                        const MeshAdjTris& adjacency) {
  const Array<int> neighbours = findNeighbours(triangles, numTriangles);
  BitVector visited(numTriangles);
  kr::vector<itineraryItem> queue;
  const auto visitNeighbours = [&](int t) {
    for (int i = 0; i < 3; ++i) {
      const int a = triangles[3 * t + i], b = triangles[3 * t + (i + 1) % 3];
      const int neighbour = neighbours[3 * t + i];
      if (neighbour < 0)
        cut.append({-1, t, a, b});
      else if (!visited.isBitSet(neighbour))
        queue.append({neighbour, t, a, b});
    }
  };
  if (numTriangles == 0) return;
  const int first = *std::min_element(triangles, triangles + 3L * numTriangles);
  kr::vector<int> root(adjacency.numTris(first));
  std::copy_n(adjacency.triIndices(first), root.size(), root.begin());
  const auto isCut = [](int) { return false; };
  Partitions fans;
  splitFan(first, triangles, adjacency, isCut, fans);
  if (fans.size() > 1) root = fans[0];  // holes touch there: only one side, or two trees would grow
  for (const int t : root) visited.setBit(t);
  for (const int t : root) visitNeighbours(t);
  for (int i = 0; i < queue.size(); ++i) {
    const itineraryItem item = queue[i];
    if (visited.isBitSet(item.tri)) {
      cut.append(item);
      cut.append({item.fromTri, item.tri, item.second, item.first});
    } else {
      visited.setBit(item.tri);
      visitNeighbours(item.tri);
    }
  }
}

// Each part of a vertex's fan but the first gets a vertex of its own.
void cutSurface::processCut(const Items& itinerary, int* triangles, const MeshAdjTris& adjacency,
                            CompactMesh& mesh) {
  const int numVertices = mesh.getNumVertices();
  const ArrayOfSets ends = edgeEnds(numVertices, itinerary);
  BitVector isOnCut(numVertices);
  for (const itineraryItem& item : itinerary) {
    isOnCut.setBit(item.first);
    isOnCut.setBit(item.second);
  }
  kr::vector<Change> changes;
  kr::vector<int> originals;
  Partitions partitions;
  for (int v = 0; v < numVertices; ++v) {
    if (!isOnCut.isBitSet(v)) continue;
    const int* begin = ends.getSet(v);
    const int* end = begin + ends.getSetSize(v);
    splitFan(
        v, triangles, adjacency, [&](int edge) { return std::binary_search(begin, end, edge); },
        partitions);
    for (int i = 1; i < partitions.size(); ++i) {
      for (const int t : partitions[i]) changes.append({t, v, numVertices + originals.size()});
      originals.append(v);
    }
  }
  apply(changes, originals, triangles, mesh);
}

// After an edge comes the next one to cut that is met when turning around its end, through the
// triangles on its side.
void cutSurface::sequenceEdges(Items& cut, Items& itinerary, const int* triangles,
                               const MeshAdjTris& adjacency) {
  kr::vector<itineraryItem> items;
  Array<int> pairs;
  int numVertices = 0;
  for (const itineraryItem& item : cut) {
    pairs.append(item.first);
    pairs.append(items.size());
    numVertices = std::max(numVertices, item.first + 1);
    items.append(item);
  }
  cut.clear();
  ArrayOfSets starting;  // the items that start at each vertex
  starting.assignFromPairs(numVertices, items.size(), pairs.data());
  BitVector taken(items.size());
  const auto find = [&](int from, int to) {
    if (from >= numVertices) return -1;
    const int* begin = starting.getSet(from);
    const int* end = begin + starting.getSetSize(from);
    const int* item = std::find_if(
        begin, end, [&](int i) { return items[i].second == to && !taken.isBitSet(i); });
    return item == end ? -1 : *item;
  };
  const auto findNext = [&](const itineraryItem& item) {
    const int pivot = item.second;
    int t = item.fromTri;
    for (int turns = adjacency.numTris(pivot); turns > 0 && t >= 0; --turns) {
      const int edge = Wedge(pivot, triangles + 3 * t).x;
      const int next = find(pivot, edge);
      if (next >= 0) return next;
      t = findTriangle(edge, pivot, t, triangles, adjacency);
    }
    return -1;
  };
  for (int start = 0; start < items.size(); ++start) {
    if (taken.isBitSet(start)) continue;
    for (int i = start; i >= 0; i = findNext(items[i])) {
      taken.setBit(i);
      itinerary.append(items[i]);
    }
  }
}

// The walk passes a vertex once for each part that the cut makes of the triangles around it.
void cutSurface::updateVertReferences(Items& itinerary, int* triangles, CompactMesh& mesh) {
  const Array<int> neighbours = findNeighbours(triangles, mesh.getNumTriangles());
  // The triangle's edge that starts at the vertex.
  const auto edgeFrom = [&](int vertex, int t) {
    return int(std::find(triangles + 3 * t, triangles + 3 * t + 2, vertex) - triangles);
  };
  Array<itineraryItem*> cut(neighbours.size());
  for (itineraryItem& item : itinerary) cut[edgeFrom(item.first, item.fromTri)] = &item;

  BitVector seen(mesh.getNumVertices());
  kr::vector<int> originals;
  kr::vector<Change> changes;
  for (itineraryItem& item : itinerary) {
    if (!seen.isBitSet(item.first)) {
      seen.setBit(item.first);
      continue;
    }
    item.newFirst = mesh.getNumVertices() + originals.size();
    originals.append(item.first);
    int t = item.fromTri;
    do {  // turns counterclockwise to the edge on which the walk came
      changes.append({t, item.first, item.newFirst});
      const int edge = edgeFrom(Wedge(item.first, triangles + 3 * t).y, t);
      if (cut[edge]) cut[edge]->newSecond = item.newFirst;
      t = cut[edge] ? -1 : neighbours[edge];
    } while (t >= 0 && t != item.fromTri);
  }
  apply(changes, originals, triangles, mesh);
}

void cutSurface::sortFanTriangles(int vertex, int numTriangles, int* fan, const int* triangles) {
  sortFan(vertex, numTriangles, fan, triangles);
}

void cutSurface::sortEdgePartitions(int vertex, const Items& itinerary, const int* triangles,
                                    const MeshAdjTris& adjacency, Partitions& partitions) {
  const auto isCut = [&](int edge) {
    return std::any_of(itinerary.begin(), itinerary.end(), [&](const itineraryItem& item) {
      return item.first == vertex && item.second == edge;
    });
  };
  splitFan(vertex, triangles, adjacency, isCut, partitions);
}

void cutSurface::processSingleCurveCut(Items& curve, int* triangles, const MeshAdjTris& adjacency,
                                       CompactMesh& mesh, MeshCache&) {
  kr::vector<Change> changes;
  kr::vector<int> originals;
  // Returns the vertex on the right of the way that comes from one neighbour and goes to another.
  const auto split = [&](int vertex, int before, int after) {
    const auto isCut = [&](int edge) { return edge == before || edge == after; };
    const int copy = mesh.getNumVertices() + originals.size();
    Partitions partitions;
    splitFan(vertex, triangles, adjacency, isCut, partitions);
    if (partitions.size() < 2) return vertex;
    bool used = false;
    for (const kr::vector<int>& part : partitions) {
      const int first = Wedge(vertex, triangles + 3 * part.front()).x;
      const int last = Wedge(vertex, triangles + 3 * part.back()).y;
      if (first != before && last != after) continue;
      for (const int t : part) changes.append({t, vertex, copy});
      used = true;
    }
    if (used) originals.append(vertex);
    return used ? copy : vertex;
  };
  itineraryItem* previous = nullptr;
  for (itineraryItem& item : curve) {
    item.newFirst = split(item.first, previous ? previous->first : -1, item.second);
    if (previous) previous->newSecond = item.newFirst;
    previous = &item;
  }
  if (previous) previous->newSecond = split(previous->second, previous->first, -1);
  apply(changes, originals, triangles, mesh);
}

void cutSurface::makeSingleCurveCut(Items& curve, const CompactMesh& mesh, MeshCache& cache) {
  const kr::Reference<MeshAdjVertices> neighbours = cache.getAdjVertices(mesh);
  for (int i = 0, vertex = 0; i < 4 && mesh.getNumVertices() > 0; ++i) {
    if (neighbours->numVertices(vertex) < 2) return;
    const int next = neighbours->vertexIndices(vertex)[1];
    curve.append({0, 0, vertex, next});
    vertex = next;
  }
}

}  // namespace krGeom
