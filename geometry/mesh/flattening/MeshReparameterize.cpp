#include "geometry/mesh/flattening/MeshReparameterize.h"

#include <cmath>
#include <memory>
#include <set>
#include <span>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/flattening/CutSurface.h"
#include "geometry/mesh/flattening/SurfaceUnrolling.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;
using Complex = std::complex<double>;

// The mesh with its vertices joined in one way, and without channels.
struct Sheet {
  CompactMesh mesh;
  Remap remap;             // from the vertices of the caller's mesh
  int numBoundaries = -1;  // -1 if the triangles can't be wound alike
  MeshBoundaries boundaries;
  MeshTriAdjTris neighbours;
  SurfaceOutline outline;
  std::optional<SurfaceScales> scales;
};

const krOS::AppOutput& output() { return krOS::AppOutput::getInstance(); }

// Whether two triangles pass their edge the same way. Where more of them meet, nothing is said.
bool isAnyTurned(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    for (int i = 0; i < 3; ++i) {
      const int a = mesh.getTriangles()[t][i], b = mesh.getTriangles()[t][nextCorner(i)];
      const int pivot = quietEnd(adjacency, a, b);
      int numOthers = 0;
      bool runsSameWay = false;
      for (int k = 0; k < adjacency.numTris(pivot); ++k) {
        const int other = adjacency.triIndices(pivot)[k];
        if (other == t || findEdge(mesh.getTriangles()[other], a, b) < 0) continue;
        runsSameWay = findDirectedEdge(mesh.getTriangles()[other], a, b) >= 0;
        ++numOthers;
      }
      if (numOthers == 1 && runsSameWay) return true;
    }
  }
  return false;
}

// Triangles that lose their area go, as at the poles of textured balls: the surface goes on beside
// them. Those that named a vertex twice before stay.
void joinVertices(CompactMesh& mesh, krUtil::Progress& progress, Remap& remap) {
  const auto triangles = [&] { return std::span(mesh.getTriangles(), mesh.getNumTriangles()); };
  const bool wasSound = std::ranges::none_of(triangles(), repeatsVertex);
  meshCompact(mesh, progress, remap);
  const int numCollapsed = int(std::ranges::count_if(triangles(), repeatsVertex));
  if (!wasSound || numCollapsed == 0) return;
  std::ranges::remove_if(triangles(), repeatsVertex);
  mesh.resizeTriangleArray(mesh.getNumTriangles() - numCollapsed);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
}

// Joins the sides of cuts inside the sheet. A channel keeps the outline's vertices apart.
void joinInside(Sheet& sheet, std::span<const int> outline, krUtil::Progress& progress) {
  const krString::CString name = "outline";
  float* const places = sheet.mesh.allocAttributes(name, 1)->asFloat();
  for (std::size_t i = 0; i < outline.size(); ++i) places[outline[i]] = float(i + 1);
  Remap remap;
  joinVertices(sheet.mesh, progress, remap);
  sheet.mesh.deleteAttributes(name);
  for (int v = 0; v < sheet.remap.getDomainSize(); ++v) sheet.remap.set(v, remap(sheet.remap(v)));
}

// Winds the triangles alike before.
void findBoundaries(Sheet& sheet) {
  sheet.numBoundaries = -1;
  MeshAdjTris adjacency;
  meshAdjTris(sheet.mesh, adjacency);
  if (isAnyTurned(sheet.mesh, adjacency) && !meshMakeOriented(sheet.mesh, adjacency)) return;
  MeshAdjVertices neighbours;
  meshAdjVertices(sheet.mesh, adjacency, neighbours);
  meshComputeBoundary(sheet.mesh, adjacency, neighbours, sheet.boundaries);
  sheet.numBoundaries = sheet.boundaries.size();
}

std::unique_ptr<Sheet> copyMesh(const CompactMesh& mesh) {
  auto sheet = std::make_unique<Sheet>(mesh);
  while (const MeshAttributes* channel = sheet->mesh.getAttributes(1)) {
    sheet->mesh.deleteAttributes(channel->getName());
  }
  sheet->remap.resize(mesh.getNumVertices(), mesh.getNumVertices());
  sheet->remap.setSequential();
  findBoundaries(*sheet);
  return sheet;
}

// Tessellated cones have a vertex at the tip for each triangle, because of its normal, so these
// hang together by corners at the rim alone. In such sheets, joins vertices at the same place that
// have a neighbour in common. That leaves the cone's seam open.
void joinTips(Sheet& sheet, const Remap& places) {
  meshTriAdjTris(sheet.mesh, sheet.neighbours);
  if (meshComponents(sheet.mesh, sheet.neighbours, nullptr) < 2) return;
  MeshAdjTris around;
  meshAdjTris(sheet.mesh, around);
  JoinedSets tips;
  Array<int> neighbours(places.getRangeSize()), ofVertex(places.getRangeSize());
  std::fill(ofVertex.begin(), ofVertex.end(), -1);
  for (int v = 0; v < sheet.mesh.getNumVertices(); ++v) {
    for (const int t : std::span(around.triIndices(v), around.numTris(v))) {
      for (const int other : sheet.mesh.getTriangles()[t].vertices) {
        const int place = places(other);
        if (std::exchange(ofVertex[place], v) != v) neighbours[place] = other;
        tips.join(neighbours[place], other);
      }
    }
  }
  for (int& v : std::span(sheet.mesh.getTrianglesRaw(), 3 * sheet.mesh.getNumTriangles())) {
    v = tips.find(v);
  }
  for (int v = 0; v < sheet.remap.getDomainSize(); ++v) sheet.remap.set(v, tips.find(v));
  findBoundaries(sheet);
}

// Joins only cuts inside the sheet. False if joining all would do the same, as no sides of the
// outline touch.
bool keepOutlineApart(Sheet& sheet, const Remap& joined, krUtil::Progress& progress) {
  if (sheet.numBoundaries < 1) return false;
  const int outline = findOutline(sheet.mesh, sheet.boundaries).loop;
  if (outline < 0) return false;
  const std::span loop(sheet.boundaries.getStart(outline), sheet.boundaries.getLength(outline));
  std::set<int> places;
  if (std::ranges::all_of(loop, [&](int v) { return places.insert(joined(v)).second; }))
    return false;
  joinInside(sheet, loop, progress);
  findBoundaries(sheet);
  return true;
}

MeshManifoldResult findFlaws(const CompactMesh& mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshManifoldResult flaws;
  meshManifold(mesh, adjacency, flaws);
  return flaws;
}

// The vertices of all boundaries but the outline.
BitVector findCuts(const Sheet& sheet) {
  const MeshBoundaries& loops = sheet.boundaries;
  const int outline = findOutline(sheet.mesh, loops).loop;
  BitVector cuts(sheet.mesh.getNumVertices());
  for (int i = 0; i < loops.size(); ++i) {
    if (i == outline) continue;
    for (const int v : std::span(loops.getStart(i), loops.getLength(i))) cuts.setBit(v);
  }
  return cuts;
}

// Whether a sheet in one piece is folded so that it lies on itself. Joined, it is no surface there:
// an edge gets a third triangle, as where the glue flap of a carton begins, or a vertex touches
// another place. Only the sides of a cut may do so, as they can have different vertices.
bool liesOnItself(Sheet& sheet, const Sheet& joined) {
  const MeshManifoldResult after = findFlaws(joined.mesh);
  if (after.badEdges.isEmpty() && after.badVertices.numSet() == 0) return false;
  meshTriAdjTris(sheet.mesh, sheet.neighbours);
  if (meshComponents(sheet.mesh, sheet.neighbours, nullptr) > 1) return false;
  const MeshManifoldResult before = findFlaws(sheet.mesh);
  if (after.badEdges.size() > before.badEdges.size()) return true;
  const BitVector cuts = findCuts(sheet);
  return std::ranges::any_of(
      std::span(sheet.mesh.getTrianglesRaw(), 3 * sheet.mesh.getNumTriangles()), [&](int v) {
        return after.badVertices.isBitSet(joined.remap(v)) && !before.badVertices.isBitSet(v) &&
               !cuts.isBitSet(v);
      });
}

// One or two readings of the mesh.
void prepareMesh(const CompactMesh& mesh, bool keepsCompaction, krUtil::Progress& progress,
                 std::unique_ptr<Sheet>& joined, std::unique_ptr<Sheet>& apart) {
  apart = copyMesh(mesh);
  joined = std::make_unique<Sheet>(apart->mesh);
  joinVertices(joined->mesh, progress, joined->remap);
  bool mustRevert = joined->remap.getRangeSize() == joined->remap.getDomainSize();
  if (!mustRevert) {
    joinTips(*apart, joined->remap);
    findBoundaries(*joined);
    output().info("prepareMesh: numBoundaries o = %d, c = %d\n", apart->numBoundaries,
                  joined->numBoundaries);
    mustRevert = (!keepsCompaction && apart->numBoundaries != joined->numBoundaries) ||
                 liesOnItself(*apart, *joined);
    if (mustRevert) output().info("prepareMesh: compacting changed topology, reverting\n");
  }
  if (mustRevert) joined.swap(apart);
  if (mustRevert || !keepOutlineApart(*apart, joined->remap, progress)) apart.reset();
}

bool testDegenerate(int triangle, int a, int b, int c) {
  if (a != b && b != c && c != a) return false;
  output().error("Found degenerate triangle %d (%d,%d,%d), mesh not changed. \n", triangle, a, b,
                 c);
  return true;
}

// -1 for what is no surface in one piece. Vertices without triangles don't count.
int getMeshGenus(Sheet& sheet) {
  const int numTriangles = sheet.mesh.getNumTriangles();
  BitVector isUsed(sheet.mesh.getNumVertices());
  for (int t = 0; t < numTriangles; ++t) {
    const auto [a, b, c] = sheet.mesh.getTriangles()[t].vertices;
    if (testDegenerate(t, a, b, c)) {
      output().info("getMeshGenus: testDegenerate == true\n");
      return -1;
    }
    for (const int v : {a, b, c}) isUsed.setBit(v);
  }
  const MeshBoundaries& loops = sheet.boundaries;
  output().info("getMeshGenus: numBoundaries %d \n", loops.size());
  int numBoundaryEdges = 0;
  for (int i = 0; i < loops.size(); ++i) {
    if (loops.getLength(i) < 3) {
      output().info("getMeshGenus: boundary length < 3 \n");
      return -1;
    }
    numBoundaryEdges += loops.getLength(i);
  }
  // What hangs together by a corner alone can turn there.
  meshTriAdjTris(sheet.mesh, sheet.neighbours);
  if (meshComponents(sheet.mesh, sheet.neighbours, nullptr) > 1) return -1;
  const int numVertices = isUsed.numSet();
  const int numEdges = int((numBoundaryEdges + 3L * numTriangles) / 2);
  const int chi = loops.size() + numVertices + numTriangles - numEdges;
  const int genus = (2 - chi) / 2;
  output().info("getMeshGenus: numBoundaryEdges %d \n", numBoundaryEdges);
  output().info("getMeshGenus: numVertices %d \n", numVertices);
  output().info("getMeshGenus: numTriangles %d \n", numTriangles);
  output().info("getMeshGenus: numEdges %d \n", numEdges);
  output().info("getMeshGenus: chi = %d + %d + %d - %d = %d \n", loops.size(), numVertices,
                numTriangles, numEdges, chi);
  output().info("getMeshGenus: genus = ( 2 - %d ) / 2 = %d \n", chi, genus);
  if (genus < 0) output().info("getMeshGenus: genus = %d \n", genus);
  return std::max(genus, -1);
}

// Cuts the sheet open if it has to be and may be.
bool makeDisk(Sheet& sheet, bool mayCut) {
  if (sheet.numBoundaries < 0) return false;
  const int genus = getMeshGenus(sheet);
  output().info("- - - MeshReparameterize: genus = %d\n", genus);
  if (genus < 0) return false;
  if (genus == 0 && sheet.numBoundaries > 0) return true;
  if (!mayCut) return false;
  cutSurface().makeDisk(sheet.mesh);
  findBoundaries(sheet);
  return getMeshGenus(sheet) == 0;
}

bool getExtremeVerts(Sheet& sheet) {
  sheet.outline = findOutline(sheet.mesh, sheet.boundaries);
  if (sheet.outline.loop >= 0) return true;
  output().error("There must be a boundary for the disk, none found. No changes made.\n");
  output().info("- - - MeshReparameterize: outerBoundary = %d\n", sheet.outline.loop);
  return false;
}

// Whether a sheet is better unrolled with its outline's sides apart than with these joined. A band
// that would become a ring is if it stretches less so. Else nearly all of the stretch must go, as
// each cut helps a little.
bool isBetterApart(const Sheet& apart, const Sheet& joined) {
  constexpr double kHelps = 0.25, kRounding = 1e-5;
  const double part = apart.numBoundaries < joined.numBoundaries ? 1 : kHelps;
  return apart.scales->stretch + kRounding < part * joined.scales->stretch;
}

// Turns the plane of the boundary, or one close to it through its extreme vertices, to z = 0.
krLinear::AffineMatrix determineRotMatrix(const Sheet& sheet) {
  const SurfaceOutline& outline = sheet.outline;
  const auto at = [&](int v) { return sheet.mesh.getVertices()[v].asPoint(); };
  const Vector between = at(outline.low) - at(outline.high);
  const std::span loop(sheet.boundaries.getStart(outline.loop),
                       sheet.boundaries.getLength(outline.loop));
  Vector sum;
  int before = loop.back(), previous = loop[loop.size() - 2];
  for (const int v : loop) {
    sum += cross(at(v) - at(before), at(before) - at(previous));
    previous = std::exchange(before, v);
  }
  Normal normal(sum);
  const bool isPlane = normal.isValid();
  if (!isPlane) {
    output().info(
        "Parameterization: failed to calculateD planeNormal.  Choosing Z-axis instead.\n");
    normal = Normal::zAxis;
  }
  if (isParallel(normal, Normal(between))) {
    output().info(
        "Parameterization: calculated planeNormal is (anti-)parallel to the vector between the "
        "fixed vertices of the 3D-boundary.  Choosing a random orthogonal vector instead.\n");
    normal = Normal(between.orthogonalVector());
  } else if (isPlane) {
    output().info(
        "Parameterization: calculated planeNormal is good.  Using orthogonal component.\n");
    normal = Normal(normal - project(Vector(normal), Normal(between)));
  }
  krLinear::AffineMatrix matrix;
  matrix.rotate(normal, Normal::zAxis);
  return matrix;
}

// Whether a triangle lies on its back. Those as thin as lines may, by rounding.
bool isAnyFolded(const Sheet& sheet, const kr::vector<Complex>& places) {
  constexpr double kThin = 1e-3;
  const auto isFolded = [&](const MeshTriangle& t) {
    const Complex ab = places[t[1]] - places[t[0]], ac = places[t[2]] - places[t[0]];
    const double longest2 = std::max({std::norm(ab), std::norm(ac), std::norm(ac - ab)});
    return (std::conj(ab) * ac).imag() < -kThin * longest2;
  };
  return std::ranges::any_of(std::span(sheet.mesh.getTriangles(), sheet.mesh.getNumTriangles()),
                             isFolded);
}

struct Fans {
  Array<MeshTriangle> triangles;
  Array<MeshVertex> middles;  // which follow the vertices that the mesh has
};

void addFan(const CompactMesh& mesh, std::span<const int> hole, Fans& fans) {
  const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
  const int middle = mesh.getNumVertices() + fans.middles.size();
  Vector sum;
  int before = hole.back();
  for (const int v : hole) {
    sum += at(v) - at(hole[0]);
    fans.triangles.append({{v, before, middle}});
    before = v;
  }
  const krLinear::Point place = at(hole[0]) + sum / double(hole.size());
  fans.middles.append({float(place.x), float(place.y), float(place.z)});
}

// A fan around its middle, of the same scale, keeps a hole open. Large holes stay: what spans them
// can be far from the surface, and would pull all around them out of shape. False without small
// ones.
bool fillSmallHoles(Sheet& sheet) {
  constexpr int kMostEdges = 16;
  const MeshBoundaries& loops = sheet.boundaries;
  Fans fans;
  kr::vector<kr::vector<int>> open;
  int outline = -1;
  for (int i = 0; i < loops.size(); ++i) {
    const std::span loop(loops.getStart(i), loops.getLength(i));
    const bool isOutline = i == sheet.outline.loop;
    if (!isOutline && loop.size() <= kMostEdges) {
      addFan(sheet.mesh, loop, fans);
      sheet.scales->logs.append(double(sheet.scales->logs[loop[0]]));
      continue;
    }
    if (isOutline) outline = open.size();
    open.append(kr::vector<int>(int(loop.size())));
    std::ranges::copy(loop, open.back().begin());
  }
  if (fans.middles.size() == 0) return false;
  const int n = sheet.mesh.getNumVertices();
  sheet.mesh.resizeVertexArray(n + fans.middles.size());
  std::ranges::copy(fans.middles, sheet.mesh.getVertices() + n);
  appendTriangles(sheet.mesh, fans.triangles.size(), fans.triangles.data());
  MeshSequence(open).swap(sheet.boundaries.getSequence());
  sheet.outline.loop = outline;
  meshTriAdjTris(sheet.mesh, sheet.neighbours);
  return true;
}

// The way between the outline's extreme vertices gets the direction that it has in that plane.
void turnPlaces(const Sheet& sheet, kr::vector<Complex>& places) {
  const auto [loop, low, high] = sheet.outline;
  const auto at = [&](int v) { return sheet.mesh.getVertices()[v].asPoint(); };
  const Vector way = (at(high) - at(low)) * determineRotMatrix(sheet);
  const Complex turn = Complex(way.x, way.y) / (places[high] - places[low]);
  for (Complex& place : places) place *= turn;
}

}  // namespace

bool reparameterizeMesh::flatten() {
  krUtil::Progress progress;
  return flatten(progress);
}

bool reparameterizeMesh::flatten(krUtil::Progress& progress) {
  krUtil::Progress phase;
  const auto begin = [&](double share, const char* caption) {
    progress.subPhase(share, phase);
    progress.setCaption(caption);
  };
  begin(0.05, "Copying Mesh");
  std::unique_ptr<Sheet> joined, apart;
  prepareMesh(m_mesh, m_keepsCompaction, phase, joined, apart);
  if (progress.cancelled()) return false;

  begin(0.1, "Finding Mesh Boundaries");
  if (apart && !makeDisk(*apart, false)) apart.reset();
  if (!makeDisk(*joined, m_cutsSurface && !apart)) joined.reset();
  if (progress.cancelled()) return false;

  const auto keepIf = [&](const auto& isSound) {
    for (std::unique_ptr<Sheet>* sheet : {&joined, &apart}) {
      if (*sheet && !isSound(**sheet)) sheet->reset();
    }
  };
  begin(0.025, "Getting Extreme Vertices");
  keepIf(getExtremeVerts);
  begin(0.375, "Solving");
  keepIf([](Sheet& sheet) {
    sheet.scales = findScales(sheet.mesh, sheet.boundaries, sheet.outline);
    return sheet.scales.has_value();
  });
  if (apart && (!joined || isBetterApart(*apart, *joined))) joined.swap(apart);
  if (!joined || progress.cancelled()) return false;

  begin(0.375, "Solving");
  const auto solve = [&] {
    return findPlaces(joined->mesh, joined->neighbours, joined->boundaries, joined->scales->logs);
  };
  kr::vector<Complex> places = solve();
  begin(0.025, "Filling Mesh Holes");
  // Where the scale changes much from triangle to triangle, as in a body that is nearly closed, the
  // rims of small holes may fold.
  if (!places.isEmpty() && isAnyFolded(*joined, places) && fillSmallHoles(*joined)) {
    places = solve();
  }
  if (places.isEmpty() || progress.cancelled()) return false;
  begin(0.025, "Creating Plane");
  turnPlaces(*joined, places);
  begin(0.025, "Applying to Mesh");
  return applyUvsToMesh(places, joined->remap);
}

bool reparameterizeMesh::applyUvsToMesh(const kr::vector<Complex>& places, const Remap& remap) {
  const auto pointOf = [](const Complex& place) {
    return krLinear::Point2(place.real(), place.imag());
  };
  krLinear::Range2d range(pointOf(places[0]));
  for (const Complex& place : places) {
    if (!std::isfinite(std::norm(place))) return false;
    range.include(pointOf(place));
  }
  const krLinear::Vector2 size = range.max - range.min;
  const double scale = 1 / std::max(size.x, size.y);
  if (!std::isfinite(scale)) return false;
  m_mesh.allocUVArray();
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    const krLinear::Vector2 uv = (pointOf(places[remap(v)]) - range.min) * scale;
    m_mesh.getUVs()[v].set(uv.x, uv.y);
    if (m_mesh.getSTs()) m_mesh.getSTs()[v] = m_mesh.getUVs()[v];  // they are drawn first
  }
  MeshModification modification(&m_mesh, MeshModification::kAttributesChanged, nullptr);
  modification.uvsModified();
  if (m_mesh.getSTs()) modification.stsModified();
  m_mesh.modified(modification);
  return true;
}

}  // namespace krGeom
