#pragma once

#include <memory>
#include <span>

#include "nqInternal/fitting/LeastSquares.h"
#include "nqInternal/splines/SplineArrays.h"

namespace nqi {

// Linear conditions on the control points of one spline or surface, and their solution, which is
// written through the nodes. Coordinates and dimension are those found when the system is made.
class PointSystem {
 public:
  explicit PointSystem(nq_ob* geometry);  // a spline or surface with spans

  nq_ob* geometry() const { return m_geometry; }
  int dim() const { return m_dim; }
  int points(int dir) const { return m_points[dir]; }    // 1 across a spline
  int degree(int dir) const { return m_axis[dir].deg; }  // 0 across a spline
  int form(int dir) const;

  // Which points are unknown. Once conditions have come this is settled.
  void hold(int i, int j, bool held) { m_held[index(i, j)] = held; }
  void holdRows(int dir, int from, int to);  // as far as they exist
  // The last `rows` rows, counted from `from`, are the first ones again.
  void joinRows(int dir, int from, int rows);
  void joinEdge(int dir, int row);  // all its points are one
  void number();
  bool numbered() const { return m_elimination != nullptr; }
  int freedoms() const;  // numbers that no hard condition has taken yet

  // The sum of c P over the terms, plus the sum of c V over the symbolic vectors, is `value`; only
  // its part along a direction counts when one is given.
  struct Condition {
    Terms terms;
    std::vector<double> value;
    Terms symbols = {};
    std::vector<double> along = {};
    double weight = 1;
  };
  // Derivative of order d[0] (and d[1]) at t as a combination of control points; false for
  // parameters or orders that make no sense.
  bool derivative(const double* t, const int* d, double factor, Terms& out) const;
  // All or none: 0, 2 when no unknown is touched, 3 when they depend on earlier ones.
  // Those that hold from now on are moved out of `conditions`.
  int demand(std::span<Condition> conditions);
  void wish(Condition condition);
  void dropWishes() { m_wishes.clear(); }
  Condition open;  // being put together by its user
  // Control points stay where they are or, when all are still 0, near to their neighbours.
  std::vector<Condition> rest() const;

  bool solve();
  // The control points as functions of the symbolic vectors.
  struct Response {
    nq_ob* geometry;
    int dim;
    std::vector<double> vectors;  // their present values
    std::vector<double*> points;
    std::vector<double> rows;  // for each coordinate: constant, then a factor per vector coordinate
  };
  std::unique_ptr<Response> solveSymbolic();

 private:
  int index(int i, int j) const { return i * m_points[1] + j; }
  int root(int i) const;
  void join(int a, int b);
  int columns() const { return m_split ? 1 + m_vectors * m_dim : m_dim; }
  void split();  // from here on every coordinate is an unknown of its own
  void equations(const Condition& condition, std::vector<Equation>& out) const;
  bool minimum(std::vector<double>& x) const;
  void changed();  // drops the box and a form that need not hold any more

  nq_ob* m_geometry;
  int m_dim, m_points[2] = {1, 1};
  SplineArrays m_axis[2];  // knots only
  std::vector<double*> m_crd;
  std::vector<double> m_weights;  // of rational points
  std::vector<bool> m_held;
  std::vector<int> m_next;  // towards the first of the points that are joined
  bool m_joined[2] = {};

  std::vector<int> m_unknown;  // of each point, -1 when held
  std::vector<int> m_source;   // the point whose coordinates count
  int m_unknowns = 0, m_vectors = 0;
  bool m_split = false;
  std::unique_ptr<Elimination> m_elimination;
  std::vector<Condition> m_demands, m_wishes;
};

}  // namespace nqi

struct nq_mvls : nq_ob {
  nqi::PointSystem* system;
};
struct nq_mvls_mod : nq_ob {
  nqi::PointSystem::Response* response;
};
