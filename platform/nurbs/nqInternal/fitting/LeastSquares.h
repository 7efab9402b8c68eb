#pragma once

#include <functional>
#include <queue>
#include <vector>

// Least squares with equations that must hold exactly. The unknowns x[i] are rows of numbers, one
// for each right-hand side.

namespace nqi {

struct Term {
  int i;
  double c;
};
using Terms = std::vector<Term>;

// The sum of c x[i] over the terms equals `right`; columns that `right` does not reach are 0.
struct Equation {
  Terms terms;
  std::vector<double> right;
  double weight = 1;
};

// A symmetric matrix without negative eigenvalues, of which each row is kept from its first entry
// to the diagonal. Factorising keeps to the same places, so banded matrices take linear time.
class Envelope {
 public:
  explicit Envelope(const std::vector<int>& first);  // first[i] <= i: where row i begins

  int size() const { return int(m_row.size()); }
  double& at(int i, int j) { return m_row[i][j]; }  // first[i] <= j <= i
  // False when rows depend on earlier ones; their unknowns are then solved as 0.
  bool factorise();
  void solve(double* x, int columns) const;  // size() rows of `columns` numbers, in place

 private:
  std::vector<int> m_first;
  std::vector<double> m_values;
  std::vector<double*> m_row;  // row i, shifted so that it is indexed by columns
};

// Equations that must hold, by Gaussian elimination as they come.
class Elimination {
 public:
  enum Verdict {
    kTaken,
    kHolds,      // follows from earlier ones
    kUntouched,  // has no unknown
    kDepends     // contradicts earlier ones
  };

  explicit Elimination(int unknowns) : m_pivot(unknowns, -1), m_work(unknowns) {}
  Verdict add(Equation equation);  // only what is taken has an effect
  int size() const { return int(m_rows.size()); }
  void truncate(int size);  // forgets the last ones

  // Every unknown as a combination of those that are still free, plus `right`.
  struct Resolved {
    std::vector<int> free;
    std::vector<Equation> unknowns;  // terms count places in `free`
  };
  Resolved resolve(int columns) const;

 private:
  struct Row {
    int pivot;  // its coefficient is 1
    Terms others;
    std::vector<double> right;
  };
  std::vector<Row> m_rows;
  std::vector<int> m_pivot;  // the row in which an unknown is the pivot

  // Of the equation being added: its factors, where they may not be 0, and the rows still to apply.
  std::vector<double> m_work;
  std::vector<int> m_touched;
  std::priority_queue<int, std::vector<int>, std::greater<>> m_pending;
};

// Finds the x nearest to `wishes`, the sum of weighted squares, under the hard equations. What they
// leave open is decided by `rest`, and what that leaves open stays. x holds `columns` numbers for
// each unknown. False, with x unchanged, when numbers are not finite.
bool minimise(const Elimination& hard, const std::vector<Equation>& wishes,
              const std::function<std::vector<Equation>()>& rest, int columns,
              std::vector<double>& x);

}  // namespace nqi
