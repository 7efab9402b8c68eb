#pragma once

#include "geometry/solve/ConjugateGradient.h"

namespace krGeom {

// The whole Cholesky factor, with which the solver is done after a step or two. Made for matrices
// that link each unknown to a few neighbours on a surface: for n of them it takes a time of n^1.5
// and memory for some n log n numbers. Directions in which the matrix is 0 count as 1.
class CholeskyPreconditioner : public Preconditioner {
 public:
  explicit CholeskyPreconditioner(const SparseMatrix& a);

  // False when the unknowns are linked too closely for that. It must not be applied then.
  bool isValid() const { return m_isValid; }
  void applyInverse(const NVector& r, NVector& z) const override;

 private:
  // Unknowns that are eliminated together, as places in the order of elimination.
  struct Front {
    int begin, end;
    Array<int> border;        // later ones that depend on them, ascending
    Array<double> factor;     // a column for each unknown, with a row for each and for the border
    Array<double> remainder;  // of the border, columns again; until the next front has taken it

    int size() const { return end - begin + border.size(); }
    int rowOf(int place) const;
  };

  int dissect(int begin, int end);
  void search(int begin, int end, int start);
  int addFront(int begin, int end, int child, int otherChild);
  void addRemainder(Front& front, Array<double>& columns, int child);
  void eliminate(Array<double>& columns, int size, int numUnknowns) const;

  const SparseMatrix* m_a;  // while it is being factored
  double m_negligible = 0;
  bool m_isValid = true;
  Array<int> m_order, m_place;  // unknowns by place; places by unknown
  kr::vector<Front> m_fronts;   // each after those it depends on

  // The part that is being searched, in the order it is found, and how far each is from the start.
  Array<int> m_part, m_found, m_level;
  int m_numParts = 0;
};

}  // namespace krGeom
