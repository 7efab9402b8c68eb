// The discrete conformal map of Desbrun, Meyer and Alliez: two vertices of the outer boundary stay,
// and the others go where the angles change least, which is a linear system with the cotangents of
// the triangles' angles, u and v coupled at the boundary alone. The system is factored, in about n
// to the power of 1.5; iterations only polish the result.
//
// Holes are filled for it, or a tube would be pressed flat and a slit could close too far. The fill
// has the shape that the hole gets when the sheet is unrolled. So it doesn't hinder that.

#include "geometry/mesh/flattening/MeshReparameterize.h"

#include <cmath>
#include <set>
#include <span>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/editing/MeshSplit.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/flattening/CutSurface.h"
#include "geometry/mesh/flattening/SurfaceRim.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/solve/ConjugateGradient.h"
#include "geometry/solve/SparseFactor.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

namespace {

class Equations {
 public:
  // The free index is -1 for a vertex whose place is known.
  Equations(SparseMatrix& a, NVector& b, const Array<int>& freeIndex,
            const kr::vector<Point>& places)
      : m_a(a), m_b(b), m_freeIndex(freeIndex), m_places(places) {}

  void add(const shapedTriangle& triangle) {
    for (int i = 0; i < 3; ++i) {
      if (m_freeIndex[triangle.corners[i]] >= 0) add(triangle, i);
    }
  }

 private:
  // The share that a triangle has in the two equations of its corner i, in which u and v of the
  // corners come with the cotangents of the opposite angles. What is known goes to the right side.
  void add(const shapedTriangle& t, int i) {
    const int j = nextCorner(i), k = previousCorner(i);
    const Vector ij = t.shape[i] - t.shape[j], ik = t.shape[i] - t.shape[k],
                 jk = t.shape[j] - t.shape[k];
    const double atJ = cross(ij, jk).length(), atK = cross(ik, jk).length();
    if (atJ < krLinear::epsilonTol || atK < krLinear::epsilonTol) return;
    const double cotJ = -t.weight * (ij * jk) / atJ, cotK = t.weight * (ik * jk) / atK;
    const int r = 2 * m_freeIndex[t.corners[i]];
    m_a.addToElement(r, r, cotJ + cotK);
    m_a.addToElement(r + 1, r + 1, cotJ + cotK);
    addNeighbour(r, t.corners[j], cotK, t.weight);
    addNeighbour(r, t.corners[k], cotJ, -t.weight);
  }

  void addNeighbour(int r, int vertex, double cot, double exchange) {
    if (m_freeIndex[vertex] < 0) {
      const Point& place = m_places[vertex];
      m_b[r] += cot * place.x + exchange * place.y;
      m_b[r + 1] += cot * place.y - exchange * place.x;
      return;
    }
    const int c = 2 * m_freeIndex[vertex];
    if (std::abs(cot) >= krLinear::epsilonTol) {
      m_a.addToElement(r, c, -cot);
      m_a.addToElement(r + 1, c + 1, -cot);
    }
    m_a.addToElement(r, c + 1, -exchange);
    m_a.addToElement(r + 1, c, exchange);
  }

  SparseMatrix& m_a;
  NVector& m_b;
  const Array<int>& m_freeIndex;
  const kr::vector<Point>& m_places;
};

// The height over the longest side, by that side.
double heightOf(const shapedTriangle& triangle) {
  const auto& [p, q, r] = triangle.shape;
  const double side2 = std::max({distance2(p, q), distance2(q, r), distance2(r, p)});
  return cross(q - p, r - p).length() / side2;
}

// Whether the surface has shrunk to a point, and only slivers reach from there to the fixed vertex.
// Of a tube that becomes a ring at least the rim keeps its size. A ball with a pinhole also becomes
// small, as it comes to lie within that, but fills it.
bool isShrunk(const CompactMesh& mesh, const kr::vector<Point>& surface,
              const kr::vector<Point2>& flat) {
  constexpr double kSliver = 1e-3, kAreaLeft = 1e-5;
  double area = 0, areaLeft = 0;
  krLinear::Range2d reach;
  for (const MeshTriangle& v : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    const auto [a, b, c] = v.vertices;
    for (const int corner : v.vertices) reach.include(flat[corner]);
    if (!(heightOf({v, {surface[a], surface[b], surface[c]}, 1}) > kSliver)) continue;
    area += cross(surface[b] - surface[a], surface[c] - surface[a]).length();
    areaLeft += std::abs(cross(flat[b] - flat[a], flat[c] - flat[a]));
  }
  return areaLeft < kAreaLeft * std::min(area, distance2(reach.min, reach.max));
}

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

// The triangles on both sides of an edge cancel each other's exchange between u and v. What no
// triangle with an area holds stays where it is.
void tidy(SparseMatrix& a, NVector& b, const NVector& start) {
  for (int i = 0; i < a.size(); ++i) {
    kr::vector<SparseElement>& row = a.row(i);
    if (row.isEmpty()) {
      row.append({i, 1});
      b[i] = start[i];
    }
    const auto isZero = [](const SparseElement& e) { return e.value == 0; };
    row.setSize(int(std::remove_if(row.begin(), row.end(), isZero) - row.begin()));
  }
}

// Without slivers a part may hang on nothing: it stays near its place.
void holdLightly(SparseMatrix& a, NVector& b, const NVector& start) {
  for (int i = 0; i < a.size(); ++i) {
    const double weight = 1e-8 * a.getElement(i, i);
    a.addToElement(i, i, weight);
    b[i] += weight * start[i];
  }
}

// Whether a loop is no hole but a cut, whose sides are at the same places.
bool isCut(const MeshBoundaries& loops, int loop, const Remap& joined) {
  std::set<int> places;
  return std::any_of(loops.getStart(loop), loops.getEnd(loop),
                     [&](int v) { return !places.insert(joined(v)).second; });
}

// The solver needs thousands of steps for a large mesh, but one or two with the matrix's own
// factor.
class FactorPreconditioner : public Preconditioner {
 public:
  // Slivers can bring the matrix so close to a singular one that only a slightly larger diagonal
  // lets it be factored; the solver makes up for that.
  bool factorize(const SparseMatrix& a) {
    if (m_factor.factorize(a)) return true;
    for (double more = 1e-13; more < 1e-5; more *= 10) {
      SparseMatrix raised = a;
      for (int i = 0; i < a.size(); ++i) raised.addToElement(i, i, more * a.getElement(i, i));
      if (m_factor.factorize(raised)) return true;
    }
    return false;
  }
  void applyInverse(const NVector& r, NVector& z) const override {
    z = r;
    m_factor.solve(z);
  }

 private:
  SparseFactor m_factor;
};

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

// The plane points see the surface from below, so the solution is nearly their mirror image.
Point2 mirrorAt(const Point& a, const Point& b, const Point& p) {
  const krLinear::Vector2 along(b.x - a.x, b.y - a.y), v(p.x - a.x, p.y - a.y);
  const krLinear::Vector2 foot = along * (v * along / along.length2());
  return Point2(a.x, a.y) + (foot * 2 - v);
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
    if (caption) progress.setCaption(caption);
  };
  begin(0.025, "Copying Mesh");
  Remap remap;
  prepareMesh(phase, remap);
  if (progress.cancelled()) return false;

  begin(0.1, "Finding Mesh Boundaries");
  Boundaries boundaries;
  if (!makeDisk(boundaries) || progress.cancelled()) return false;

  begin(0.025, "Getting Extreme Vertices");
  int fixed[2];
  const kr::vector<SurfaceRim> sheetRims = findSheetRims(m_copy, *m_cache.getBoundaries(m_copy));
  const int outer = getExtremeVerts(boundaries, sheetRims, fixed);
  if (outer < 0) {
    m_output.error("There must be a boundary for the disk, none found. No changes made.\n");
    m_output.info("- - - MeshReparameterize: outerBoundary = %d\n", outer);
    return false;
  }
  begin(0.025, "Creating Plane");
  kr::vector<Point> plane;
  rotateAndProject(boundaries[outer], plane, fixed);
  begin(0.025, nullptr);
  Array<int> freeIndex;
  const int numFree = buildFreeIndex(freeIndex, fixed);
  begin(0.025, "Filling Mesh Holes");
  kr::vector<shapedTriangle> holes;
  fillHoles(boundaries, outer, sheetRims, plane, holes);

  begin(0.75, "Solving");
  kr::vector<Point2> solution;
  const int failure = doCG(solution, fixed, plane, freeIndex, numFree, holes, phase);
  if (failure || progress.cancelled()) return false;
  begin(0.025, "Applying to Mesh");
  applyUvsToMesh(solution, remap);
  return true;
}

// Leaves the copy without channels, so that these keep no vertices apart.
void reparameterizeMesh::prepareMesh(krUtil::Progress& progress, Remap& remap) {
  m_copy = m_mesh;
  while (const MeshAttributes* channel = m_copy.getAttributes(1)) {
    m_copy.deleteAttributes(channel->getName());
  }
  MeshModification modification(&m_copy, MeshModification::kContentChanged, nullptr);
  m_copy.modified(modification);
  const int numBoundaries = countBoundaries();
  CompactMesh apart = m_copy;
  joinVertices(m_copy, progress, remap);
  if (remap.getRangeSize() == remap.getDomainSize()) return;
  const int numCompacted = countBoundaries();
  m_output.info("prepareMesh: numBoundaries o = %d, c = %d\n", numBoundaries, numCompacted);
  const bool mustRevert = !m_keepsCompaction && numBoundaries != numCompacted;
  const int outline =
      mustRevert || numBoundaries < 1 ? -1 : findOutlineToKeep(apart, numCompacted, remap);
  if (!mustRevert && outline < 0) return;
  m_output.info("prepareMesh: compacting changed topology, reverting\n");
  meshSwap(m_copy, apart);
  m_copy.modified(modification);
  remap.resize(m_copy.getNumVertices(), m_copy.getNumVertices());
  remap.setSequential();
  if (outline >= 0) joinInside(outline, progress, remap);
}

// The outline of a sheet, which may have holes, that should stay as it is, although sides of it
// touch: a carton that was folded up, or a band that was cut open and would become a ring. Such a
// band is stretched the more, the more it bulges, and the ring, the wider it is; which one is
// better was found on the faces of 75 parts. -1 where all is joined.
int reparameterizeMesh::findOutlineToKeep(const CompactMesh& sheet, int numBoundariesJoined,
                                          const Remap& joined) {
  constexpr double kRounding = 0.1;  // a single corner of a box lacks 1.6
  constexpr double kBandByRing = 80;
  const kr::Reference<MeshBoundaries> loops = m_cache.getBoundaries(sheet);
  const kr::vector<SurfaceRim> rims = findSheetRims(sheet, *loops);
  if (loops->size() > 1 && rims.isEmpty()) return -1;
  double curvature = curvatureInside(sheet, *loops);
  int outline = 0, numHoles = 0;
  for (int i = 0; i < rims.size(); ++i) {
    if (rims[i].turn() > 0) {
      outline = i;
    } else {
      curvature += std::abs(rims[i].turn() + 2 * M_PI);
      numHoles += !isCut(*loops, i, joined);
    }
  }
  if (numBoundariesJoined - numHoles < 2) return curvature < kRounding ? outline : -1;
  const auto at = [&](int v) { return sheet.getVertices()[v].asPoint(); };
  const int *const begin = loops->getStart(outline), *const end = loops->getEnd(outline);
  double length = distance(at(*begin), at(end[-1])) / 2;  // of the band
  for (const int* v = begin + 1; v != end; ++v) {
    length += distance(at(v[-1]), at(*v)) / 2;
  }
  const double width = meshArea(sheet, MeshChannel::kVertices) / length;
  return curvature * curvature < kBandByRing * width / length ? outline : -1;
}

// Joins the sides of cuts inside the sheet. A channel keeps the outline's vertices apart.
void reparameterizeMesh::joinInside(int outline, krUtil::Progress& progress, Remap& remap) {
  const krString::CString name = "outline";
  const kr::Reference<MeshBoundaries> loops = m_cache.getBoundaries(m_copy);
  float* const places = m_copy.allocAttributes(name, 1)->asFloat();
  for (int i = 0; i < loops->getLength(outline); ++i) {
    places[loops->getStart(outline)[i]] = float(i + 1);
  }
  joinVertices(m_copy, progress, remap);
  m_copy.deleteAttributes(name);
}

// Winds the copy's triangles alike before; -1 where that can't be done, as in a one-sided band.
int reparameterizeMesh::countBoundaries() {
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(m_copy);
  if (isAnyTurned(m_copy, *adjacency) && !meshMakeOriented(m_copy, *adjacency)) return -1;
  return m_cache.getBoundaries(m_copy)->size();
}

// Cuts the copy open if it has to be and may be.
bool reparameterizeMesh::makeDisk(Boundaries& boundaries) {
  if (countBoundaries() < 0) return false;
  const int genus = getMeshGenus(boundaries);
  m_output.info("- - - MeshReparameterize: genus = %d\n", genus);
  if (genus < 0) return false;
  if (genus == 0 && !boundaries.isEmpty()) return true;
  if (!m_cutsSurface) return false;
  cutSurface().makeDisk(m_copy);
  boundaries.clear();
  return getMeshGenus(boundaries) == 0;
}

bool reparameterizeMesh::testDegenerate(int triangle, int a, int b, int c) const {
  if (a != b && b != c && c != a) return false;
  m_output.error("Found degenerate triangle %d (%d,%d,%d), mesh not changed. \n", triangle, a, b,
                 c);
  return true;
}

// -1 for what is no surface in one piece. Vertices without triangles don't count.
int reparameterizeMesh::getMeshGenus(Boundaries& boundaries) {
  const int numTriangles = m_copy.getNumTriangles();
  for (int t = 0; t < numTriangles; ++t) {
    const auto [a, b, c] = m_copy.getTriangles()[t].vertices;
    if (testDegenerate(t, a, b, c)) {
      m_output.info("getMeshGenus: testDegenerate == true\n");
      return -1;
    }
  }
  const kr::Reference<MeshBoundaries> loops = m_cache.getBoundaries(m_copy);
  m_output.info("getMeshGenus: numBoundaries %d \n", loops->size());
  int numBoundaryEdges = 0;
  for (int i = 0; i < loops->size(); ++i) {
    if (loops->getLength(i) < 3) {
      m_output.info("getMeshGenus: boundary length < 3 \n");
      return -1;
    }
    numBoundaryEdges += loops->getLength(i);
  }
  MeshTriAdjTris neighbours;  // what hangs together by a corner alone can turn there
  meshTriAdjTris(m_copy, neighbours);
  if (meshComponents(m_copy, neighbours, nullptr) > 1) return -1;
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(m_copy);
  int numVertices = 0;
  for (int v = 0; v < m_copy.getNumVertices(); ++v) numVertices += adjacency->numTris(v) > 0;
  const int numEdges = int((numBoundaryEdges + 3L * numTriangles) / 2);
  const int chi = loops->size() + numVertices + numTriangles - numEdges;
  const int genus = (2 - chi) / 2;
  m_output.info("getMeshGenus: numBoundaryEdges %d \n", numBoundaryEdges);
  m_output.info("getMeshGenus: numVertices %d \n", numVertices);
  m_output.info("getMeshGenus: numTriangles %d \n", numTriangles);
  m_output.info("getMeshGenus: numEdges %d \n", numEdges);
  m_output.info("getMeshGenus: chi = %d + %d + %d - %d = %d \n", loops->size(), numVertices,
                numTriangles, numEdges, chi);
  m_output.info("getMeshGenus: genus = ( 2 - %d ) / 2 = %d \n", chi, genus);
  if (genus < 0) {
    m_output.info("getMeshGenus: genus = %d \n", genus);
    return -1;
  }
  for (int i = 0; i < loops->size(); ++i) {
    Boundary boundary;
    for (const int* v = loops->getStart(i); v != loops->getEnd(i); ++v) {
      boundary.append({*v, v + 1 != loops->getEnd(i) ? v[1] : *loops->getStart(i)});
    }
    boundaries.append(boundary);
  }
  return genus;
}

// The rims of a sheet with holes that unrolls with little stretch. None for others, such as tubes.
kr::vector<SurfaceRim> reparameterizeMesh::findSheetRims(const CompactMesh& mesh,
                                                         const MeshBoundaries& loops) {
  kr::vector<SurfaceRim> rims;
  if (loops.size() < 2) return rims;
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(mesh);
  const kr::Reference<MeshAdjVertices> neighbours = m_cache.getAdjVertices(mesh);
  int numOutlines = 0;
  for (int i = 0; i < loops.size(); ++i) {
    rims.append(SurfaceRim(mesh, *adjacency, *neighbours,
                           std::span(loops.getStart(i), loops.getLength(i))));
    const bool isOutline = rims.back().turn() > 0;
    numOutlines += isOutline;
    if (numOutlines > 1 || !rims.back().turnsBy(isOutline ? 2 * M_PI : -2 * M_PI)) return {};
  }
  if (numOutlines == 0) rims.clear();
  return rims;
}

// The outline of a sheet, or else the longest boundary, measured along an axis, and its ends there.
int reparameterizeMesh::getExtremeVerts(const Boundaries& boundaries,
                                        const kr::vector<SurfaceRim>& sheetRims,
                                        int (&fixed)[2]) const {
  int outer = -1;
  double longest = 0;
  for (int i = 0; i < boundaries.size(); ++i) {
    if (!sheetRims.isEmpty() && sheetRims[i].turn() < 0) continue;
    for (int axis = 0; axis < 3; ++axis) {
      const auto less = [&](const boundaryEdge& a, const boundaryEdge& b) {
        return (&m_copy.getVertices()[a.from].x)[axis] < (&m_copy.getVertices()[b.from].x)[axis];
      };
      const int low = std::min_element(boundaries[i].begin(), boundaries[i].end(), less)->from;
      const int high = std::max_element(boundaries[i].begin(), boundaries[i].end(), less)->from;
      const double extent = double((&m_copy.getVertices()[high].x)[axis]) -
                            double((&m_copy.getVertices()[low].x)[axis]);
      if (!(extent > longest)) continue;
      longest = extent;
      outer = i;
      fixed[0] = low;
      fixed[1] = high;
    }
  }
  return outer;
}

// Turns the plane of the boundary, or one close to it through the fixed vertices, to z = 0.
krLinear::AffineMatrix reparameterizeMesh::determineRotMatrix(const Boundary& outer,
                                                              const int (&fixed)[2]) const {
  const auto at = [&](int v) { return m_copy.getVertices()[v].asPoint(); };
  const Vector between = at(fixed[0]) - at(fixed[1]);
  Vector sum;
  for (int i = 0; i < outer.size(); ++i) {
    const boundaryEdge& previous = outer[i ? i - 1 : outer.size() - 1];
    sum += cross(at(outer[i].to) - at(outer[i].from), at(outer[i].from) - at(previous.from));
  }
  Normal normal(sum);
  if (!normal.isValid()) {
    m_output.info(
        "Parameterization: failed to calculateD planeNormal.  Choosing Z-axis instead.\n");
    normal = Normal::zAxis;
  } else if (isParallel(normal, Normal(between))) {
    m_output.info(
        "Parameterization: calculated planeNormal is (anti-)parallel to the vector between the "
        "fixed vertices of the 3D-boundary.  Choosing a random orthogonal vector instead.\n");
    normal = Normal(between.orthogonalVector());
  } else {
    m_output.info(
        "Parameterization: calculated planeNormal is good.  Using orthogonal component.\n");
    normal = Normal(normal - project(Vector(normal), Normal(between)));
  }
  krLinear::AffineMatrix matrix;
  matrix.rotate(normal, Normal::zAxis);
  return matrix;
}

// The fixed vertices come to lie one apart, the first in the origin, so that the solver's
// tolerances suit meshes of any size and place.
void reparameterizeMesh::rotateAndProject(const Boundary& outer, kr::vector<Point>& plane,
                                          const int (&fixed)[2]) const {
  const krLinear::AffineMatrix matrix = determineRotMatrix(outer, fixed);
  const auto at = [&](int v) { return m_copy.getVertices()[v].asPoint(); };
  const Point origin = at(fixed[0]);
  const double scale = 1 / distance(origin, at(fixed[1]));
  plane.reserve(m_copy.getNumVertices());
  for (int v = 0; v < m_copy.getNumVertices(); ++v) {
    plane.append(Point() + (at(v) - origin) * scale * matrix);
  }
}

// Numbers the vertices whose places are to be found; returns how many there are.
int reparameterizeMesh::buildFreeIndex(Array<int>& freeIndex, const int (&fixed)[2]) {
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(m_copy);
  freeIndex.resize(m_copy.getNumVertices());
  int numFree = 0;
  for (int v = 0; v < freeIndex.size(); ++v) {
    const bool isFree = v != fixed[0] && v != fixed[1] && adjacency->numTris(v) > 0;
    freeIndex[v] = isFree ? numFree++ : -1;
  }
  return numFree;
}

// Nothing is known of the surface inside a hole of a sheet. So the fill is soft, which lets curved
// sheets keep their angles, and it does without slivers, which would be stiff all the same. Tubes
// get what closes them in space, but for triangles that the mesh has itself, as on a rough rim:
// wound against each other, both would be pressed to a line.
void reparameterizeMesh::fillHoles(const Boundaries& boundaries, int outer,
                                   const kr::vector<SurfaceRim>& sheetRims,
                                   const kr::vector<Point>& plane,
                                   kr::vector<shapedTriangle>& holes) {
  constexpr double kSoft = 0.1, kSliver = 0.03;
  const bool isSheet = !sheetRims.isEmpty();
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(m_copy);
  const auto isThere = [&](const MeshTriangle& corners) {
    const int* tris = adjacency->triIndices(corners[0]);
    return std::any_of(tris, tris + adjacency->numTris(corners[0]), [&](int t) {
      const MeshTriangle& other = m_copy.getTriangles()[t];
      return cornerOf(other, corners[1]) >= 0 && cornerOf(other, corners[2]) >= 0;
    });
  };
  for (int i = 0; i < boundaries.size(); ++i) {
    if (i == outer) continue;
    kr::vector<Point> points;
    if (isSheet) {
      points = sheetRims[i].unrollHole();
    } else {
      for (const boundaryEdge& edge : boundaries[i]) points.append(plane[edge.from]);
    }
    kr::vector<int> corners;
    triangulatePolygon(points, corners);
    for (int c = 0; c < corners.size(); c += 3) {
      shapedTriangle triangle{{}, {}, isSheet ? kSoft : 1};
      for (int k = 0; k < 3; ++k) {
        const int at = corners[c + 2 - k];
        triangle.corners[k] = boundaries[i][at].from;
        triangle.shape[k] = points[at];
      }
      if (isSheet ? heightOf(triangle) >= kSliver : !isThere(triangle.corners))
        holes.append(triangle);
    }
  }
}

// The equations of the free vertices, from the triangles of the mesh and those in its holes. Not
// from those lower than the given part of their longest side.
void reparameterizeMesh::setupCG(SparseMatrix& a, NVector& b, const kr::vector<Point>& plane,
                                 const Array<int>& freeIndex,
                                 const kr::vector<shapedTriangle>& holes,
                                 double leastHeight) const {
  Equations equations(a, b, freeIndex, plane);
  const auto addTriangle = [&](const shapedTriangle& triangle) {
    if (!(heightOf(triangle) < leastHeight)) equations.add(triangle);
  };
  std::for_each_n(m_copy.getTriangles(), m_copy.getNumTriangles(), [&](const MeshTriangle& v) {
    addTriangle({v, {plane[v[0]], plane[v[1]], plane[v[2]]}, 1});
  });
  std::for_each(holes.begin(), holes.end(), addTriangle);
}

// False when the equations have no solution.
bool reparameterizeMesh::iterateCG(ConjugateGradient& solver, krUtil::Progress& progress) const {
  const int n = solver.A().size();
  for (int i = 0; i < n && !progress.cancelled(); ++i) {
    if (i % 100 == 0) progress.set(double(i) / n);
    if (n > 100 && i % (n / 10) == 0) {
      m_output.info("Parameterization %5.1f%% complete\n", float(i) / float(n) * 90 + 5);
    }
    const ConjugateGradient::Status status =
        solver.iterate(krLinear::epsilonTol, krLinear::epsilonTol);
    if (!status.isDone()) continue;
    progress.set(1);
    if (status.code() == ConjugateGradient::kNotPositiveDefinite) {
      m_output.info(
          "Parameterization: CG FAILED - negative curvature detected in quadratic form\n");
      return false;
    }
    m_output.info("Parameterization: CG finished, code = %d\n", int(status.code()));
    break;
  }
  return true;
}

// 0 when it is solved, 1 when it has no solution, -1 when cancelled. The weights of slivers are so
// large that their rounding can outweigh all others: then slivers have no say.
int reparameterizeMesh::doCG(kr::vector<Point2>& solution, const int (&fixed)[2],
                             const kr::vector<Point>& plane, const Array<int>& freeIndex,
                             int numFree, const kr::vector<shapedTriangle>& holes,
                             krUtil::Progress& progress) {
  int failure = 1;
  for (const double leastHeight : {0.0, 1e-4, 1e-2}) {
    if (failure != 1) break;
    failure = solve(solution, fixed, plane, freeIndex, numFree, holes, leastHeight, progress);
  }
  return failure;
}

int reparameterizeMesh::solve(kr::vector<Point2>& solution, const int (&fixed)[2],
                              const kr::vector<Point>& plane, const Array<int>& freeIndex,
                              int numFree, const kr::vector<shapedTriangle>& holes,
                              double leastHeight, krUtil::Progress& progress) const {
  ConjugateGradient solver(2 * numFree);
  NVector b(2 * numFree), start(2 * numFree);
  krUtil::Progress phase;
  progress.subPhase(0.1, phase);
  setupCG(solver.A(), b, plane, freeIndex, holes, leastHeight);
  for (int v = 0; v < freeIndex.size(); ++v) {
    if (freeIndex[v] < 0) continue;
    const Point2 p = mirrorAt(plane[fixed[0]], plane[fixed[1]], plane[v]);
    start[2 * freeIndex[v]] = p.x;
    start[2 * freeIndex[v] + 1] = p.y;
  }
  tidy(solver.A(), b, start);
  if (leastHeight > 0) holdLightly(solver.A(), b, start);
  if (progress.cancelled()) return -1;

  progress.subPhase(0.9, phase);
  auto factor = std::make_unique<FactorPreconditioner>();
  if (factor->factorize(solver.A()))
    solver.setPreconditioner(std::move(factor));
  else if (solver.A().isMMatrix())
    solver.initIncompleteCholeskyPreconditioner();
  else
    solver.initDiagonalPreconditioner();
  solver.initialize(b, start);
  if (!iterateCG(solver, phase)) return 1;
  if (progress.cancelled()) return -1;

  // Vertices without triangles go where they disturb nobody.
  solution.clear();
  solution.reserve(freeIndex.size());
  for (int v = 0; v < freeIndex.size(); ++v) {
    const int f = 2 * freeIndex[v];
    const Point& p = plane[v == fixed[1] ? v : fixed[0]];
    solution.append(f < 0 ? Point2(p.x, p.y) : Point2(solver.x()[f], solver.x()[f + 1]));
    if (!std::isfinite(solution.back().x) || !std::isfinite(solution.back().y)) return 1;
  }
  return isShrunk(m_copy, plane, solution) ? 1 : 0;
}

void reparameterizeMesh::applyUvsToMesh(const kr::vector<Point2>& solution, const Remap& remap) {
  krLinear::Range2d range(solution[0]);
  for (const Point2& p : solution) range.include(p);
  const krLinear::Vector2 size = range.max - range.min;
  const double scale = 1 / std::max(size.x, size.y);
  m_mesh.allocUVArray();
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    const krLinear::Vector2 uv = (solution[remap(v)] - range.min) * scale;
    m_mesh.getUVs()[v].set(uv.x, uv.y);
    if (m_mesh.getSTs()) m_mesh.getSTs()[v] = m_mesh.getUVs()[v];  // they are drawn first
  }
  MeshModification modification(&m_mesh, MeshModification::kAttributesChanged, nullptr);
  modification.uvsModified();
  if (m_mesh.getSTs()) modification.stsModified();
  m_mesh.modified(modification);
}

}  // namespace krGeom
