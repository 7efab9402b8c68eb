#pragma once

#include <vector>

#include "nqInternal/intersection/EdgeRun.h"
#include "nqInternal/intersection/Tracer.h"

namespace nqi {

// The intersection of two surfaces, step by step; each step needs the ones before it. The source
// tells the method. Borrows both objects; for one thread.
class SurfaceSurface {
 public:
  // Pieces that continue each other across seams, creases and poles, in order.
  struct Branch {
    std::vector<const Tracer::Path*> pieces;
    bool closed;
  };

  // Patches whose boxes are nearer than `gap` are looked at; the curves are exact within `tol`.
  SurfaceSurface(const nq_ob* a, const nq_ob* b, double gap, double tol);

  bool valid() const { return m_sheets[0].valid() && m_sheets[1].valid(); }
  void intersectEdges();
  void dropDoubles();
  void findNormals();
  void pairPatches();
  void follow();
  std::vector<Branch> branches() const;
  // False when the search took so long that it was given up: curves may be missing.
  bool complete() const { return m_looks <= mostLooks() && m_futile <= kMostFutile && !m_givenUp; }

  const Sheet& sheet(int i) const { return m_sheets[i]; }
  double tolerance() const { return m_tol; }

 private:
  static constexpr int kMostFutile = 100000;  // about a second

  struct Start {
    Place x;
    Tracer::Cells cells;
  };
  // Runs of places by their parameters on the first surface, in a grid of about one cell per span.
  struct Grid {
    int n[2] = {};
    double lo[2], size[2];
    std::vector<std::vector<std::pair<int, int>>> cells;  // path, run

    explicit Grid(const Sheet& sheet);
    void add(int path, int run, const double* from, const double* to);
    // True when f(path, run) is for a run in the cells that the rectangle touches.
    template <class F>
    bool any(const double* from, const double* to, F f) const;

   private:
    int cell(int dir, double x) const;
  };

  void intersectEdge(const EdgeRun::Edge& edge);
  void traceContact(const Place& x);
  void addRun(const EdgeRun& run);
  bool leavesContact(const EdgeRun& run) const;
  bool traceAlong(const EdgeRun& run);
  bool shadowed(const Place& x) const;
  bool joined(const Place& x, const Place& y) const;
  bool near(int i, int j) const;
  void collect(int i, int j);
  static bool misses(const Place& x, const nq_mmbox& box, double sine);
  // Pairs of patches that are looked at: wild surfaces need up to 200 for each pair of whole
  // patches.
  int mostLooks() const { return 100000 + 300 * int(m_pairs.size()); }
  void look(int i, int j);
  bool visited(const PatchTree::Node& a, const PatchTree::Node& b) const;
  bool known(const Place& x, const Tracer::Cells& cells, bool inAnyCell = false) const;
  bool knownAcrossSeam(Place x, const Tracer::Cells& cells) const;
  bool flat(const Tracer::Path& path) const;
  bool apart(const PatchTree::Node& a, const PatchTree::Node& b) const;
  bool besideContact(const PatchTree::Node& a, const PatchTree::Node& b) const;
  bool coincide(const PatchTree::Node& a, const PatchTree::Node& b) const;
  void keep(Tracer::Path path);
  std::vector<Tracer::Path> unshadowed(const Tracer::Path& path) const;
  bool keepUnshadowed(const std::vector<Tracer::Path>& paths);
  bool onRim(const Place& x, const Tracer::Cells& cells) const;
  bool isNew(const Tracer::Path& path) const;
  void trace(const Place& x, Tracer::Cells cells);
  void crossEnds(const Tracer::Path& path);
  void cross(const Place& end, const Tracer::Cells& cells);
  bool adjoin(const Tracer::Path& first, const Tracer::Path& second) const;

  double m_gap, m_tol;
  Sheet m_sheets[2];
  Tracer m_tracer;
  std::vector<EdgeRun> m_runs;
  std::vector<Place> m_touches;  // where an edge meets the other surface at hardly any angle
  std::vector<Start> m_starts;
  std::vector<std::pair<int, int>> m_pairs;
  std::vector<Tracer::Path> m_paths;
  Grid m_grid;
  bool m_givenUp = false;
  int m_looks = 0;
  int m_futile = 0;  // steps that were tried along curves and led to nothing new
};

}  // namespace nqi
