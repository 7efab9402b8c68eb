// Points are projected once and get six bits, one for each side of the view that they lie beyond.
// Most segments and triangles are decided by these; only the others are cut.

#include "geometry/space/Clip.h"

#include <algorithm>

namespace krGeom::Clip {
namespace {

using krLinear::HPoint;
using krLinear::ProjMatrixFlt;

// Multiplies the row vector (x, y, z, 1) by the matrix, whose last row starts at m[12]. There is
// no division by w, which would lose the sign that tells points behind the eye from those before
// it.
Vertex project(const float* p, const ProjMatrixFlt& matrix) {
  const float* m = matrix.data();
  Vertex v;
  v.x = p[0] * m[0] + p[1] * m[4] + p[2] * m[8] + m[12];
  v.y = p[0] * m[1] + p[1] * m[5] + p[2] * m[9] + m[13];
  v.z = p[0] * m[2] + p[1] * m[6] + p[2] * m[10] + m[14];
  v.w = p[0] * m[3] + p[1] * m[7] + p[2] * m[11] + m[15];
  // So written, a value that is not a number lies beyond, too.
  const auto side = [&](float value) { return !(-v.w <= value) ? 1 : !(value <= v.w) ? 2 : 0; };
  // Two bits for each axis: with w = 1, x = -2, y = 0 and z = 3 give 1 | 0 | 2 << 4 = 33. When w
  // is negative no value can satisfy both comparisons, so such a point never gets code 0.
  v.code = side(v.x) | side(v.y) << 2 | side(v.z) << 4;
  return v;
}

// Hands every projected vertex to take, which may end the loop with false.
template <class Take>
Result classify(const float* xyz, int n, const ProjMatrixFlt& matrix, Take take) {
  // Without points nothing can be seen, and common would otherwise still have all its bits set and
  // mean nothing.
  if (n < 1) return kHidden;
  int common = 63;
  bool visible = false;
  for (int i = 0; i < n; ++i) {
    const Vertex v = project(xyz + 3L * i, matrix);
    // Keeps only the sides that all points so far lie beyond. One bit left at the end proves that
    // everything between the points is beyond that side, too.
    common &= v.code;
    visible |= v.code == 0;
    // Stopping early is right only after a seen vertex, which settles the result. After any other,
    // common would speak for a part of the points.
    if (!take(i, v)) break;
  }
  return visible ? kVisible : common ? kHidden : kUndecided;
}

HPoint toPoint(const Vertex& v) { return {v.x, v.y, v.z, v.w}; }

// Cuts the segment down to what each side of the view volume leaves of it. An end behind the eye
// lies beyond one of two opposite sides at least, whatever its code says of the other.
bool isSegmentVisible(const Vertex& a, const Vertex& b) {
  if (a.code & b.code) return false;
  // The cut below therefore only deals with segments whose ends are both outside, but not beyond a
  // common side.
  if (a.code == 0 || b.code == 0) return true;
  const float from[] = {a.x, a.y, a.z}, to[] = {b.x, b.y, b.z};
  // Widens the volume by a millionth of w, so that a segment through its very edge is not lost to
  // rounding. From (-2, 0) to (0, 2) with w = 1 it passes the corner (-1, 1), where enter and
  // leave would both be .5.
  const float touching = 1.000001f;
  float enter = 0, leave = 1;
  for (int axis = 0; axis < 3; ++axis) {
    for (const float sign : {-1.f, 1.f}) {
      // How far each end is inside this side, negative when beyond it. The value changes linearly
      // along the segment, so its zero is the crossing.
      const float start = a.w * touching - sign * from[axis],
                  end = b.w * touching - sign * to[axis];
      if (start >= 0 && end >= 0) continue;
      // Written as a negation so that two values that are not numbers end here as well.
      if (!(start >= 0 || end >= 0)) return false;
      // The signs differ here, so the divisor is not 0. With start = -1 and end = 3, t is .25 and
      // the segment enters there.
      const float t = start / (start - end);
      if (!(t >= 0)) return false;  // not a number
      if (end >= 0)
        enter = std::max(enter, t);
      else
        leave = std::min(leave, t);
    }
  }
  // From (-3, 0) to (0, 3) with w = 1 it enters x at 2/3 but has left y at 1/3, so nothing
  // remains.
  return enter <= leave;
}

}  // namespace

Result projectVertices(const float* xyz, int n, const ProjMatrixFlt& matrix,
                       kr::vector<Vertex>& out, bool stopWhenVisible) {
  // Sized before the loop, which writes by index. A negative n counts as none.
  out.setSize(std::max(n, 0));
  const Result result = classify(xyz, n, matrix, [&](int i, const Vertex& v) {
    out[i] = v;
    return v.code != 0 || !stopWhenVisible;
  });
  // The loop stopped at the seen vertex and the rest of the array was never filled, so none of it
  // is handed out.
  if (result == kVisible && stopWhenVisible) out.clear();
  return result;
}

Result projectVertices(const PointMesh& mesh, const ProjMatrixFlt& matrix, kr::vector<Vertex>& out,
                       bool stopWhenVisible) {
  return projectVertices(mesh.getVerticesRaw(), mesh.getNumVertices(), matrix, out,
                         stopWhenVisible);
}

Result clipVertices(const float* xyz, int n, const ProjMatrixFlt& matrix) {
  return classify(xyz, n, matrix, [](int, const Vertex& v) { return v.code != 0; });
}

Result clipVertices(const PointMesh& mesh, const ProjMatrixFlt& matrix) {
  return clipVertices(mesh.getVerticesRaw(), mesh.getNumVertices(), matrix);
}

bool evaluatePoint(const float* xyz, const ProjMatrixFlt& matrix) {
  return project(xyz, matrix).code == 0;
}

bool LineAlgorithm::evaluate(int a, int b) {
  // The indices refer to the vertices that run has projected just before.
  const Vertex &from = m_vertices[a], &to = m_vertices[b];
  if (!isSegmentVisible(from, to)) return false;
  if (m_function) m_function(m_user, toPoint(from), toPoint(to));
  return true;
}

// Calls evaluate when looking at the vertices does not decide.
template <class Evaluate>
bool LineAlgorithm::run(const float* xyz, int n, const ProjMatrixFlt& matrix, Evaluate evaluate) {
  // With a function every vertex is needed, as every visible segment has to be reported, so
  // projecting must not stop early.
  const Result result = projectVertices(xyz, n, matrix, m_vertices, !m_function);
  if (result == kHidden) return false;
  // Has to come before evaluate, because m_vertices is empty in this case.
  if (result == kVisible && !m_function) return true;
  return evaluate();
}

bool LineAlgorithm::evaluateStrip(const float* xyz, int n, const ProjMatrixFlt& matrix) {
  return n >= 2 && run(xyz, n, matrix, [&] {
           bool visible = false;
           for (int i = 1; i < n && (m_function || !visible); ++i) {
             // Set before the call, so that the function can ask for the number of its segment.
             m_segment = i - 1;
             visible |= evaluate(i - 1, i);
           }
           return visible;
         });
}

bool LineAlgorithm::evaluateSegments(const float* xyz, int n, const ProjMatrixFlt& matrix) {
  return n >= 2 && run(xyz, n, matrix, [&] {
           bool visible = false;
           // Takes the points in pairs; a last one without a partner is ignored. Five points give
           // the segments 0 to 1 and 2 to 3.
           for (int i = 1; i < n && (m_function || !visible); i += 2) visible |= evaluate(i - 1, i);
           return visible;
         });
}

bool LineAlgorithm::evaluateMesh(const CompactMesh& mesh, const ProjMatrixFlt& matrix) {
  const int n = mesh.getNumTriangles();
  return n > 0 && run(mesh.getVerticesRaw(), mesh.getNumVertices(), matrix, [&] {
           bool visible = false;
           for (int i = 0; i < n && (m_function || !visible); ++i) {
             const auto [a, b, c] = mesh.getTriangles()[i].vertices;
             // The first visible edge keeps the others from being tested. An edge shared by two
             // triangles can be handed out for both.
             visible |= evaluate(a, b) || evaluate(b, c) || evaluate(c, a);
           }
           return visible;
         });
}

bool TriangleAlgorithm::evaluateMesh(const CompactMesh& mesh, const ProjMatrixFlt& matrix) {
  m_continue = true;
  // What evaluate returns depends on this flag, so one left from an earlier mesh would hide
  // triangles whose function never calls cullFace.
  m_culled = false;
  m_triangle = 0;
  const int n = mesh.getNumTriangles();
  if (mesh.getNumVertices() < 3 || n == 0) return false;
  // Not so with a selection, since the seen vertex may belong to triangles that are not selected.
  const bool any = !m_function && !m_selectedOnly;  // one vertex is enough
  const Result result = projectVertices(mesh, matrix, m_vertices, any);
  if (result == kHidden) return false;
  if (result == kVisible && any) return true;
  bool visible = false;
  // The counter is a member so that getTriangleNum works inside the function.
  for (; m_triangle < n && m_continue && (m_function || !visible); ++m_triangle) {
    if (m_selectedOnly && !mesh.getSelectedTriangles().isBitSet(m_triangle)) continue;
    visible |= evaluate(mesh.getTriangles()[m_triangle], mesh.getUVs());
  }
  return visible;
}

bool TriangleAlgorithm::evaluate(const MeshTriangle& triangle, const MeshUV* uvs) {
  int common = 63;
  // Codes 1, 5 and 9 share bit 0, so that triangle is dropped without being cut.
  for (const int v : triangle.vertices) common &= m_vertices[v].code;
  if (common) return false;

  ClipPolygon polygon;
  polygon.count = 3;
  // Bits 7 and 8 stand for the places in values where u and v are put below. A mesh without UVs
  // leaves them unset.
  if (uvs) polygon.mask |= 1 << 7 | 1 << 8;
  for (int i = 0; i < 3; ++i) {
    const Vertex& v = m_vertices[triangle[i]];
    polygon.vertices[i] = {{v.x, v.y, v.z, v.w}};
    if (!uvs) continue;
    polygon.vertices[i].values[7] = uvs[triangle[i]].u;
    polygon.vertices[i].values[8] = uvs[triangle[i]].v;
  }
  if (clipTriangle(polygon, ClipBox()) == kIntersectionOutside) return false;
  // Cutting can leave more than three corners. Five give the fan 0 1 2, 0 2 3 and 0 3 4. Without a
  // function there is nothing to hand out, and the triangle simply counts as seen.
  for (int i = 2; m_function && m_continue && i < polygon.count; ++i) {
    HPoint points[3];
    const int corners[] = {0, i - 1, i};
    for (int k = 0; k < 3; ++k) {
      const double* values = polygon.vertices[corners[k]].values;
      points[k] = {values[0], values[1], values[2], values[3]};
      // Stored before the call, so getUVs matches the three points that the function receives.
      if (uvs) m_uvs[k].set(values[7], values[8]);
    }
    // False ends this fan and also the loop over the mesh.
    m_continue = m_function(m_user, points[0], points[1], points[2]);
  }
  return !m_culled;
}

bool TriangleAlgorithm::cullFace(const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                                 const krLinear::PointFlt& c) {
  // For (0, 0), (1, 0), (0, 1) the z is 1, which is counterclockwise with y upwards. A triangle
  // without area gives 0 and is treated the same way.
  const bool counterclockwise = cross(c - b, a - b).z >= 0;
  m_frontFacing = counterclockwise != m_clockwiseFront;
  // Also remembered, as evaluate reads it after the fan to decide whether the triangle counts as
  // seen.
  return m_culled = m_frontFacing ? m_cullFront : m_cullBack;
}

}  // namespace krGeom::Clip
