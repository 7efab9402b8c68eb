// Parts are checked before the whole: the tests of a face evaluate its curves and its surface, and
// are left out when one of these is broken. The tens of a code tell the place: 1 points and knots,
// 2 curves, 3 edges, 4 the parts of a face, 5 edges on the surface, 6 boundaries, 7 shells.

#include <algorithm>
#include <cmath>

#include "krNQ/shells.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/TrimLoops.h"
#include "nqInternal/records/NetWalking.h"

// When it is not 0, the calls on this thread leave out the findings 60 to 62.
constinit thread_local int nq_o_check_allow_bad_boundary_orientation = 0;

namespace krNQ {
namespace {

using nqi::Ring;

// Descends from an object to its parts and counts what it finds. The methods that return bool tell
// their caller whether the part can be evaluated, so a face goes on to its geometric tests after
// its surface, curves and loops have passed.
class Checker {
 public:
  explicit Checker(nqCheckInfo* info) : m_info(info) {}

  void check(const nq_ob* ob) {
    switch (nq_id_object(ob)) {
      case NQ_K_BS:
        spline(static_cast<const nq_spline*>(ob));
        return;
      case NQ_K_CRV:
        curve(static_cast<const nq_curve*>(ob));
        return;
      case NQ_K_SRF:
        surface(static_cast<const nq_surface*>(ob));
        return;
      case NQ_K_TE:
        edge(static_cast<const nq_tedge*>(ob));
        return;
      case NQ_K_BND:
        // A boundary by itself has its edges checked one by one; gaps and directions are judged
        // from the face, whose surface they need.
        for (const nq_tedge* e : Ring(static_cast<const nq_boundary*>(ob)->te)) edge(e);
        return;
      case NQ_K_FACE:
        face(static_cast<const nq_face*>(ob));
        return;
      case NQ_K_SH:
        shell(static_cast<const nq_shell*>(ob));
        return;
    }
    // Each known kind has returned by now, so an unknown one yields exactly one finding.
    add(1, "no object that can be checked");
  }
  int count() const { return m_count; }

 private:
  void add(int code, const char* msg) {
    // Findings are counted even when there is no list to put them in.
    ++m_count;
    if (m_info) m_info->findings.append({code, msg});
  }

  // ---- Geometry

  bool counts(int dim, int deg, int n, const void* first, const void* end) {
    // The walks that follow rely on this: they follow both pointers and take at least one step.
    if (dim >= 1 && deg >= 1 && n >= 1 && first && end) return true;
    add(10, "empty, or a degree or count below 1");
    return false;
  }

  // A line of nodes from the first one of its domain on; true when whole.
  template <class Node>
  bool line(const Node* first, const Node* end, Node* Node::*next, Node* Node::*prev,
            double* Node::*kn, int deg, int n) {
    // There are degree - 1 nodes before the domain. For degree 3 and 2 spans the walk goes back 2
    // nodes and then follows 6 links through 7 nodes. Counts bound each loop, so a list that runs
    // in a circle cannot hold it up.
    const Node* node = first;
    for (int i = 1; i < deg; ++i) {
      if (!(node = node->*prev)) return add(11, "nodes are missing"), false;
    }
    int mult = 1;
    bool rising = true, fits = true;
    for (int i = 1; i < n + 2 * deg - 1; ++i) {
      const Node* to = node->*next;
      if (!to || to->*prev != node)
        return add(11, "nodes are missing or not linked both ways"), false;
      const double a = *(node->*kn), b = *(to->*kn);
      rising &= std::isfinite(a) && std::isfinite(b) && a <= b;
      // Nodes share a knot when they point to the same number, and this counts such nodes. Two
      // knots of equal value at different addresses start a new count.
      mult = node->*kn == to->*kn ? mult + 1 : 1;
      fits &= mult <= deg;
      node = to;
    }
    const Node* at = first;
    for (int i = 0; i < n && at; ++i) at = at->*next;
    if (at != end) return add(11, "the domain's end is not where it should be"), false;
    // Equal neighbours are allowed, but the domain as a whole must have a length above 0.
    if (!rising || !(*(first->*kn) < *(end->*kn))) add(12, "knots do not rise");
    if (!fits) add(13, "a knot occurs more often than the degree allows");
    return true;
  }

  // The flags gather over all points of a net, so a hundred bad ones make one finding. A weight
  // follows the coordinates, at P[dim].
  void point(const double* P, int dim, int rat, bool& finite, bool& positive) {
    if (!P) {
      finite = false;
      return;
    }
    for (int c = 0; c < dim + rat; ++c) finite &= std::isfinite(P[c]);
    positive &= !rat || P[dim] > 0;
  }
  void points(bool finite, bool positive) {
    if (!finite) add(14, "a control point is missing or not finite");
    if (!positive) add(15, "a weight is not positive");
  }

  bool spline(const nq_spline* s) {
    const int before = m_count;
    if (!counts(s->dim, s->deg, s->n, s->first, s->end) ||
        !line(s->first, s->end, &nq_cnd::next, &nq_cnd::prev, &nq_cnd::kn, s->deg, s->n))
      return false;
    bool finite = true, positive = true;
    const nq_cnd* node = s->first;
    // A spline has n + deg control points, counted from the first node of the domain; line has
    // already shown that these nodes exist.
    for (int i = 0; i < s->n + s->deg; ++i, node = node->next)
      point(node->crd, s->dim, s->rat, finite, positive);
    points(finite, positive);
    return m_count == before;
  }

  bool curve(const nq_curve* c) {
    const int before = m_count;
    if (!c->first) add(20, "a curve without pieces");
    // The pieces are counted afresh, since the stored number is itself under test.
    int n = 0;
    for (const nq_spline* s : Ring(c->first)) {
      spline(s);
      if (s->dim != c->dim) add(21, "pieces of different dimensions");
      ++n;
    }
    if (n != c->n) add(22, "the number of pieces is wrong");
    return m_count == before;
  }

  bool surface(const nq_surface* s) {
    const int before = m_count;
    // The smaller degree and the smaller count stand for both directions: if they are at least 1,
    // so are the others.
    if (!counts(s->dim, std::min(s->degu, s->degv), std::min(s->nsu, s->nsv), s->first, s->end))
      return false;
    // The way from first to end leads along v to the corner and from there along u. Each leg is
    // tested as a line with the knots of its direction.
    const nq_snd *corner = s->first, *row = s->first;
    for (int i = 0; i < s->nsv && corner; ++i) corner = corner->nv;
    if (!corner ||
        !line(s->first, corner, &nq_snd::nv, &nq_snd::pv, &nq_snd::kv, s->degv, s->nsv) ||
        !line(corner, static_cast<const nq_snd*>(s->end), &nq_snd::nu, &nq_snd::pu, &nq_snd::ku,
              s->degu, s->nsu)) {
      // Without a corner no line was tested and nothing has been reported yet; a line that failed
      // has added its own finding.
      if (m_count == before) add(11, "nodes are missing");
      return false;
    }
    bool finite = true, positive = true;
    // The net has (nsu + degu) times (nsv + degv) points. The inner loop tests each row's first
    // node before the outer one steps on from it.
    for (int i = 0; i < s->nsu + s->degu; ++i, row = row->nu) {
      const nq_snd* node = row;
      for (int j = 0; j < s->nsv + s->degv; ++j, node = node->nv) {
        if (!node || (node->nu && node->nu->pu != node) || (node->nv && node->nv->pv != node))
          return add(11, "nodes are missing or not linked both ways"), false;
        // One rational direction is enough for the points to carry weights.
        point(node->crd, s->dim, s->ratu || s->ratv, finite, positive);
      }
    }
    points(finite, positive);
    return m_count == before;
  }

  // ---- Topology

  bool edge(const nq_tedge* e) {
    if (!e->pcrv) {
      add(30, "an edge without (u, v) curve");
      return false;
    }
    // A curve in space is optional here, but one that exists must be sound as well.
    bool good = curve(e->pcrv);
    if (e->crv) good &= curve(e->crv);
    if (e->pcrv->dim != 2 || (e->crv && e->crv->dim != 3)) {
      add(31, "a curve of an edge has the wrong dimension");
      return false;
    }
    // This finding leaves the result as it is, so a face still goes on to its later tests.
    if (!e->sing && !nq_edge_of_te(e)) add(32, "an edge without curve in space");
    return good;
  }

  void face(const nq_face* f) {
    if (!f->srf) return add(40, "a face without surface");
    bool good = surface(f->srf);
    // Evaluation writes three numbers for each point in space, so any other dimension rules out
    // the later tests.
    if (f->srf->dim != 3) add(41, "the surface does not lie in space"), good = false;
    if (!f->bnd) add(42, "a face without boundary");
    for (const nq_boundary* bnd : Ring(f->bnd)) {
      if (bnd->face != f) add(43, "a boundary does not know its face");
      if (!bnd->te) add(44, "a boundary without edges"), good = false;
      for (const nq_tedge* e : Ring(bnd->te)) {
        good &= edge(e);
        if (e->bnd != bnd) add(45, "an edge does not know its boundary");
      }
    }
    if (!good) return;  // what follows evaluates the parts
    const nqi::Periods periods(f->srf);
    // A boundary that runs round a periodic surface has no inside in the (u, v) plane, so one such
    // loop is enough to skip the arrangement.
    bool wrapped = false;
    for (const nq_boundary* bnd : Ring(f->bnd)) {
      for (const nq_tedge* e : Ring(bnd->te)) onSurface(f, e, periods);
      joints(f, bnd, periods);
      wrapped |= nqi::wrapDirection(bnd, periods) >= 0;
    }
    if (!wrapped) arrangement(f);
    crossings(f);
  }

  static double toleranceOf(const nq_tedge* e) { return std::max({e->tol, e->ptol, NQ_tol_dist}); }

  // True when a change of parameter k at uv is a matter of rounding, or no longer than `allowed` in
  // space. Along a pole any change is short, but a twentieth of the domain is a fault there too.
  static bool slight(const nq_surface* s, const double* uv, int k, double change, double rounding,
                     double allowed) {
    // The domain comes as both lower limits and then both upper ones, hence d[k] and d[2 + k].
    double d[4], S[2][3];
    nq_domain(s, d);
    const double range = d[2 + k] - d[k];
    // A negative change, as for a point well inside the domain, passes here at once.
    if (change <= rounding * range + NQ_tol_knot) return true;
    nq_eval2_1(uv[0], uv[1], s, nullptr, S[0], S[1]);
    // The length of the derivative turns the change into a distance: 0.001 at a speed of 5 is
    // 0.005 in space.
    return change <= 0.05 * range && change * nq_v_len(S[k], 3) <= allowed;
  }

  void onSurface(const nq_face* f, const nq_tedge* e, const nqi::Periods& periods) {
    double d[4], t[2];
    nq_domain(f->srf, d);
    nq_domain(e->pcrv, t);
    // This makes between 8 and 2000 steps along the curve.
    const int samples = 4 * std::clamp(nq_n_sp_in_crv(e->pcrv), 2, 500);
    bool inside = true;
    for (int i = 0; i <= samples; ++i) {
      double uv[2];
      nq_eval1_0(t[0] + i * (t[1] - t[0]) / samples, e->pcrv, uv);
      for (int k : {0, 1}) {
        // How far the point lies beyond the nearer limit, negative inside. In a periodic direction
        // a whole period is granted: with the domain 0 to 1 and period 1, u = 1.3 gives 0.3 - 1 =
        // -0.7 and passes.
        const double out = std::max(d[k] - uv[k], uv[k] - d[2 + k]) - periods.of[k];
        inside &= slight(f->srf, uv, k, out, 1e-6, 2 * toleranceOf(e));
      }
    }
    if (!inside) add(50, "a (u, v) curve leaves the surface");
    // Tolerances come from samples, and other samples find a little more.
    if (!(nqi::edgeGap(e) <= 1.5 * toleranceOf(e)))
      add(51, "an edge is farther from the surface than its tolerance");
  }

  // Every edge begins where the one before ends, a period away at most once.
  void joints(const nq_face* f, const nq_boundary* bnd, const nqi::Periods& periods) {
    double d[4];
    nq_domain(f->srf, d);
    int jumps = 0;
    for (const nq_tedge* e : Ring(bnd->te)) {
      // The last edge is followed by the first, which closes the loop; a single edge is compared
      // with itself.
      const nq_tedge* following = e->next ? e->next : bnd->te;
      double from[2], to[2], P[3], Q[3];
      nq_set_pt_soe_crv(e->pcrv, 1, from);
      nq_set_pt_soe_crv(following->pcrv, 0, to);
      // Either end may be off by its edge's tolerance.
      const double allowed = 2 * std::max(toleranceOf(e), toleranceOf(following));
      bool jump = false, far = false;
      for (int k : {0, 1}) {
        double gap = to[k] - from[k];
        // A gap of more than half a period is read as a step over the seam. With period 1, going
        // from 0.99 to 0.02 is a gap of -0.97, which becomes 0.03 and counts as a jump.
        if (periods.of[k] > 0 && std::abs(gap) > 0.5 * periods.of[k]) {
          gap -= std::copysign(periods.of[k], gap);
          jump = true;
        }
        far |= !slight(f->srf, from, k, std::abs(gap), 1e-3, 2 * allowed);
      }
      // A joint counts once even when it jumps in both directions.
      jumps += jump;
      // An end may lie a period outside the domain, so both are brought back before the surface is
      // evaluated.
      periods.bringInside(from);
      periods.bringInside(to);
      nq_eval2_0(from[0], from[1], f->srf, P);
      nq_eval2_0(to[0], to[1], f->srf, Q);
      // Both views must agree: close in the parameters and close in space. The first gap ends the
      // test of this boundary.
      if (far || !(nq_v_dist(P, Q, 3) <= allowed)) return add(52, "a boundary has a gap");
    }
    if (jumps > 1) add(53, "a boundary jumps over the seam");
  }

  // One loop around all others, which run the other way.
  void arrangement(const nq_face* f) {
    if (nq_o_check_allow_bad_boundary_orientation) return;
    const nq_boundary* outer = nullptr;
    // With none or several candidates there is no outer loop to hold the others against, so the
    // holes are not tested then.
    int outers = 0;
    for (const nq_boundary* bnd : Ring(f->bnd))
      if (nq_get_bnd_dir(bnd) > 0) outer = bnd, ++outers;
    if (outers != 1) return add(60, "not exactly one boundary runs counter-clockwise");
    for (const nq_boundary* bnd : Ring(f->bnd)) {
      if (bnd == outer) continue;
      if (nq_get_bnd_dir(bnd) == 0) add(61, "a boundary encloses nothing");
      if (!nq_q_bnd_ins_bnd(bnd, outer)) add(62, "a hole lies outside the outer boundary");
    }
  }

  void crossings(const nq_face* f) {
    // b starts behind a, so each pair is met once. Boxes are compared first to spare the search
    // for intersections.
    for (const nq_boundary* a : Ring(f->bnd))
      for (const nq_boundary* b = a->next; b && b != f->bnd; b = b->next)
        if (nq_box_Xover(nq_box(a), nq_box(b), 0, 2) && cross(a, b))
          return add(63, "boundaries cross");
  }
  static bool atEnd(const nq_curve* c, double t) {
    double d[2];
    nq_domain(c, d);
    // An end is taken as a millionth of the curve's domain wide, and a parameter beyond the domain
    // counts as an end too.
    return std::min(t - d[0], d[1] - t) <= 1e-6 * (d[1] - d[0]);
  }
  static bool cross(const nq_boundary* a, const nq_boundary* b) {
    for (const nq_tedge* e : Ring(a->te))
      for (const nq_tedge* g : Ring(b->te)) {
        if (!nq_box_Xover(nq_box(e->pcrv), nq_box(g->pcrv), 0, 2)) continue;
        nq_ccxh* hits = nq_bld_ccxh_eps(e->pcrv, g->pcrv, NQ_tol_knot, 0);
        nq_x_crv_crv_eps(hits);
        bool met = false;  // a common vertex is no crossing
        // A hit is left out when it is an end of both curves. Where the end of one touches the
        // middle of the other, the boundaries are taken to cross.
        for (const nq_ccx* hit : Ring(hits->first))
          met |= !atEnd(e->pcrv, hit->t1) || !atEnd(g->pcrv, hit->t2);
        nq_db_ccxh_eps(hits);
        if (met) return true;
      }
    return false;
  }

  void shell(const nq_shell* sh) {
    if (!sh->face) add(70, "a shell without faces");
    // The flags gather over the whole shell, so each kind of fault is reported once, after the
    // findings of the faces.
    bool mutual = true, opposite = true, open = false;
    for (const nq_face* f : Ring(sh->face)) {
      face(f);
      for (const nq_boundary* bnd : Ring(f->bnd))
        for (const nq_tedge* e : Ring(bnd->te)) {
          // A singular edge needs no partner and does not make a shell open.
          open |= !e->twin && !e->sing;
          if (!e->twin) continue;
          mutual &= e->twin->twin == e && e->twin != e;
          const nq_face* other = nq_face_of_te(e->twin);
          // An edge's direction counts together with that of its face, and the two sides must come
          // out different. If both faces have rev 0, one edge needs rev and its twin must not have
          // it; if one face is reversed, both edges agree. A twin without a face is not judged.
          opposite &= !other || (!e->rev != !f->rev) != (!e->twin->rev != !other->rev);
        }
    }
    if (!mutual) add(71, "twins do not know each other");
    if (!opposite) add(72, "faces disagree about their common edge's direction");
    // Type 0 is accepted for any shell, even one in which each edge has its twin.
    if (open && sh->type != 0) add(73, "an open shell is marked as closed");
  }

  nqCheckInfo* m_info;
  int m_count = 0;
};

}  // namespace

// The result is the number of findings, 0 when there are none; each call starts its count anew.
int nq_check(const nq_ob* ob, nqCheckInfo* info) {
  Checker checker(info);
  checker.check(ob);
  return checker.count();
}

}  // namespace krNQ
