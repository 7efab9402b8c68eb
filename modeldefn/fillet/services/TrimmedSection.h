#pragma once

#include "krNQ/Owned.h"
#include "modeldefn/fillet/extend/EndSections.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"

namespace msf {

constexpr int kOwnArc = -1;  // in place of a section type

// Sections over the part of a tube between its line v = v_keep and a curve in its (u, v): the
// tube's own arc, or a section of any type between the same points and tangent planes. Beyond
// tangency the kept edge follows side 0 of the tube's header. Borrows all it is given.
class TrimmedSections {
 public:
  enum Failure { kNoCrossing = -1, kTooWide = -2, kNoShape = -3 };

  TrimmedSections(const zs_msf_header* header, const nq_surface* tube, double v_keep,
                  const nq_curve* trim, const SectionShape& shape)
      : m_header(header), m_tube(tube), m_keep(v_keep), m_trim(trim), m_shape(shape) {}

  // The section from v_keep on, with its (u, v) on the tube and no surfaces. 1 when the curve lies
  // below v_keep, 0 above; else a Failure and null.
  int zs_msf_tube_trim_xse(double u, OwnedSection& section);

 private:
  struct End {
    Vector P, T, N;  // T runs from v_keep to the curve, N points inwards
  };

  std::optional<double> crossingAt(double u) const;
  std::optional<WallPoint> supportOf(double u, const Vector& P);
  int reshape(zs_msf_xsection* x, End start, End end);

  const zs_msf_header* m_header;
  const nq_surface* m_tube;
  double m_keep;
  const nq_curve* m_trim;
  SectionShape m_shape;
  WallPoint m_lastSupport;
};

}  // namespace msf
