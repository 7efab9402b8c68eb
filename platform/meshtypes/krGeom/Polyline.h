#pragma once

#include "kr/ReferenceCount.h"
#include "krGeom/Array.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"

namespace krGeom {

// Points with ascending parameters. Closed when the first and the last of at least three points
// are the same within krLinear::epsilonTol.
class Polyline : public kr::ReferenceCount {
 public:
  struct vertex {
    krLinear::Point point;
    double t = 0;
  };

  Polyline() = default;
  Polyline(int n, const vertex* vertices) { initialize(n, vertices); }
  void initialize(int n, const vertex* vertices);  // these may lie in the polyline itself
  void swap(Polyline& other) noexcept;

  int getNumVertices() const { return m_vertices.size(); }
  vertex& getVertex(int i) { return m_vertices[i]; }
  const vertex& getVertex(int i) const { return m_vertices[i]; }
  void modified();  // to be called after writing vertices

  const krLinear::Range3d& getBoundingBox() const { return m_box; }  // unbounded when empty
  bool getClosed() const { return m_closed; }
  krLinear::Range1d getDomain() const;

  // Parameters are clamped to the domain; without vertices the results are 0.
  krLinear::Point eval(double t) const;
  double getLength() const;
  double getLength(double t0, double t1) const;

 private:
  struct Place {  // on the segment that starts at the vertex
    int vertex;
    double fraction;
  };
  Place find(double t) const;
  double lengthUpTo(double t) const;

  Array<vertex> m_vertices;
  Array<double> m_lengths;  // from the first vertex to each
  krLinear::Range3d m_box;
  bool m_closed = false;
};

// A closed one repeats its first vertex as the last.
class Polyline2d {
 public:
  struct vertex {
    krLinear::Point2 point;
    double t = 0;
  };

  Polyline2d() = default;
  Polyline2d(int n, const vertex* vertices) { initialize(n, vertices); }
  // Finds it closed when the ends agree within krLinear::epsilonTol.
  void initialize(int n, const vertex* vertices);

  int getNumVertices() const { return m_vertices.size(); }
  vertex& getVertex(int i) { return m_vertices[i]; }
  const vertex& getVertex(int i) const { return m_vertices[i]; }

  // The vertex's index becomes its parameter. Drops a point that equals the last one; one that
  // equals the first closes the polyline, which then takes no more.
  void appendVertex(const krLinear::Point2& point);

  bool getClosed() const { return m_closed; }
  const krLinear::Range2d& getBoundingBox() const { return m_box; }
  // At k + s the point at fraction s of segment k, whatever the parameters of the vertices.
  krLinear::Point2 eval(double u) const;

 private:
  Array<vertex> m_vertices;
  krLinear::Range2d m_box;
  bool m_closed = false;
};

}  // namespace krGeom

template <>
inline constexpr bool kr::relocatable<krGeom::Polyline2d> = true;
