#pragma once

#include "kr/vector.h"
#include "nq/nq_records.h"

namespace krModelDefn {

// A parameter line of a face across which the surface normal jumps.
class shell_crease {
 public:
  enum alignment : int { constant_u = 1, constant_v = 2 };  // other values describe no line

  class isoline {
   public:
    isoline(alignment direction, double value) : m_value(value), m_alignment(direction) {}

    alignment getAlignment() const { return m_alignment; }
    double getValue() const { return m_value; }

    // The line across the whole surface, in its parameters. The caller owns the curve.
    nq_curve* asCOS(const nq_surface& surface) const;
    // Whether the line passes a box of parameters farther than `tolerance` from its sides.
    bool intersects(const nq_mmbox& box, double tolerance) const;

   private:
    double m_value;
    alignment m_alignment;
  };

  shell_crease(const isoline& line, int faceIndex) : m_isoline(line), m_faceIndex(faceIndex) {}

  const isoline& getIsoline() const { return m_isoline; }
  int getFaceIndex() const { return m_faceIndex; }  // from 0, in the shell's ring

 private:
  isoline m_isoline;
  int m_faceIndex;
};

// Cuts the faces of a shell along their creases, so that each piece is smooth. It has no state:
// any thread may use it on a shell of its own.
class shell_crease_manager {
 public:
  static const shell_crease_manager& getInstance();

  // Replaces `creases`: face by face, the lines of constant u and then those of constant v, rising.
  void findCreases(const nq_shell& shell, double angleRadians,
                   kr::vector<shell_crease>& creases) const;

  // Uses up `creases`, which must be ordered by face, from the end. `error` becomes 0, or 1 when a
  // split fails; then the creases that were not tried are left.
  void splitFaces(nq_shell& shell, kr::vector<shell_crease>& creases, double tolerance,
                  int& error) const;

 private:
  shell_crease_manager() = default;
};

}  // namespace krModelDefn
