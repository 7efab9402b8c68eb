// Copies of the objects are joined to one shell, always the next one that fits. A face is turned
// round if some of its edges ask for that and none speaks against it, as those do at which the
// faces meet at an angle. Up to n^2 joins are tried for n objects.

#include "modeldefn/fillet/rolling/SidePairs.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

using namespace msf;

namespace {

constexpr int kAsFound = 10;                     // a value of `want`
constexpr double kSmoothCosine = 0.99939082702;  // two degrees
constexpr int kJoinSamples = 10;

// The length of the edge on its surface. A trimming edge's tolerances are lowered to what it needs.
double zs_msf_coedge_len_gap(nq_tedge* edge, const nq_surface* srf, bool trimmed) {
  constexpr int kSteps = 7;
  const nq_curve* curve = trimmed ? nq_edge_of_te(edge) : nullptr;
  double length = 0, gap = 0;
  Vector before;
  for (int i = 0; i <= kSteps && edge->pcrv; ++i) {
    double uv[3] = {}, P[3] = {}, Q[3], t = 0;
    nq_eval1_0(domainOf(edge->pcrv).at(double(i) / kSteps), edge->pcrv, uv);
    nq_eval2_0(uv[0], uv[1], srf, P);
    if (i > 0) length += distance(before, Vector(P));
    before = Vector(P);
    if (curve && rma_clspt_crv(curve, P, 0, &t) == 0 && nq_eval1_0(t, curve, Q) == 0)
      gap = std::max(gap, distance(Vector(P), Vector(Q)));
  }
  for (double* tol : {&edge->tol, &edge->ptol})
    if (curve) *tol = std::min(*tol, gap + std::max(length, 1.0) * NQ_tol_dist);
  return length;
}

// The side of a square with the mean length of the loops.
double zs_msf_face_size(nq_face* face) {
  const bool trimmed = !nq_q_f_bnd_eq_srf(face);
  double length = 0;
  for (nq_tedge* edge : edgesOf(face)) length += zs_msf_coedge_len_gap(edge, face->srf, trimmed);
  return length / (4 * std::max(nqi::length(face->bnd), 1));
}

// Whether an edge of a starts near one of b.
bool zs_msf_faces_touch(const nq_face* a, const nq_face* b, double tol) {
  const std::vector<nq_tedge*> others = edgesOf(b);
  for (const nq_tedge* edge : edgesOf(a)) {
    if (!nq_edge_of_te(edge)) continue;
    double P[3];
    nq_set_pt_soe_crv(nq_edge_of_te(edge), 0, P);
    for (const nq_tedge* other : others) {
      const nq_mmbox* box = nq_box(nq_edge_of_te(other));
      const double reach = tol + edge->tol + edge->ptol + other->tol + other->ptol;
      if (box && nq_box_pt_eps2(box, P, reach * reach)) return true;
    }
  }
  return false;
}

// A face at a parameter of its edge's curve.
struct EdgePlace {
  SurfacePoint S;
  Vector N;        // the face's
  Vector inwards;  // unit, or zero where the edge stands still
};

std::optional<EdgePlace> placeOn(const nq_tedge* edge, double t) {
  const nq_face* face = nq_face_of_te(edge);
  double P[3], T[3], N[3], uv[2];
  if (nq_eval1_1(t, nq_edge_of_te(edge), P, T) != 0) return std::nullopt;
  const bool near =
      nq_eval_te(t, edge, uv, nullptr) == 0 && rma_clspt_srf(face->srf, P, 20, uv) == 0;
  if (!near && rma_clspt_srf(face->srf, P, 0, uv) != 0) return std::nullopt;
  const auto S = evalSurface(face->srf, uv, 2);
  if (!S || nq_eval2_0normal(uv[0], uv[1], face->srf, 1, P, N) != 0) return std::nullopt;
  return EdgePlace{*S, (face->rev ? -1 : 1) * Vector(N),
                   (edge->rev ? -1 : 1) * unit(cross(Vector(N), Vector(T)))};
}

double boxDiagonal(const nq_surface* srf) {
  const nq_mmbox* box = nq_box(srf);
  return distance(Vector(box->min), Vector(box->max));
}

enum class Vote { kNone, kKeep, kTurn };

Vote zs_msf_edge_flip_vote(const nq_tedge* edge) {
  if (!edge->twin || nq_face_of_te(edge->twin) == nq_face_of_te(edge)) return Vote::kNone;
  const double t = domainOf(nq_edge_of_te(edge)).middle();
  const auto own = placeOn(edge, t), other = placeOn(edge->twin, t);
  if (!own || !other) return Vote::kNone;
  if (std::abs(own->N * other->N) <= kSmoothCosine) return Vote::kKeep;
  const bool opposite = own->N * other->N < 0;
  if (own->inwards.length2() * other->inwards.length2() == 0) return Vote::kNone;
  if (own->inwards * other->inwards < 0) return opposite ? Vote::kTurn : Vote::kKeep;
  if (!opposite) return Vote::kTurn;
  // Faces that leave the edge on the same side: one lies on the other, or they make a cusp.
  const auto k0 = own->S.normalCurvature(own->inwards, own->N);
  const auto k1 = other->S.normalCurvature(other->inwards, other->N);
  const double size =
      boxDiagonal(nq_face_of_te(edge)->srf) + boxDiagonal(nq_face_of_te(edge->twin)->srf);
  if (!k0 || !k1 || size < NQ_tol_dist) return Vote::kNone;
  return std::abs(*k0 + *k1) < 0.1 / size ? Vote::kTurn : Vote::kKeep;
}

bool zs_msf_face_flip_vote(const nq_face* face) {
  bool turn = false;
  for (const nq_tedge* edge : edgesOf(face)) {
    const Vote vote = zs_msf_edge_flip_vote(edge);
    if (vote == Vote::kKeep) return false;
    turn |= vote == Vote::kTurn;
  }
  return turn;
}

// The copies of the objects, as far as they can be joined to the first.
class Patchwork {
 public:
  Patchwork(int n, nq_ob* const* objects) {
    for (int i = 0; i < n; ++i) {
      m_loose.push_back(faceCopyOf(objects[i]));
      m_faces.push_back(m_loose[i]);
      m_wasReversed.push_back(m_faces[i] && m_faces[i]->rev);
    }
  }

  bool isApartPair(double tol) const {
    return m_faces.size() == 2 && m_faces[0] && m_faces[1] &&
           !zs_msf_faces_touch(m_faces[0], m_faces[1], tol) &&
           !zs_msf_faces_touch(m_faces[1], m_faces[0], tol);
  }

  // Small faces must not drown in it.
  double toleranceBelow(double tol) const {
    for (nq_face* face : m_faces)
      if (face) tol = std::min(tol, std::max(0.1 * zs_msf_face_size(face), 50 * NQ_tol_dist));
    return tol;
  }

  void join(double tol, bool orient) {
    if (!m_loose[0]) return;
    m_shell.reset(nq_sh_face(m_loose[0].release()));
    const auto joins = [&](const krNQ::Owned<nq_face>& face) {
      return face && nq_sh_join_face_e(m_shell, face, tol, tol, 0, kJoinSamples) > 0;
    };
    for (auto next = m_loose.begin();
         (next = std::ranges::find_if(m_loose, joins)) != m_loose.end();) {
      nq_face* face = next->release();
      if (orient && zs_msf_face_flip_vote(face)) face->rev = !face->rev;
    }
  }

  int flagOf(int i) const {
    const nq_face* face = m_faces[i];
    const auto leadsAway = [&](const nq_tedge* edge) {
      return edge->twin && nq_face_of_te(edge->twin) != face;
    };
    if (!face || std::ranges::none_of(edgesOf(face), leadsAway)) return kLeaveOut;
    return (face->rev != 0) != m_wasReversed[i];
  }

  // `least` is the sine from which on an edge counts; without it all samples do.
  nq_cpl* angleReport(std::optional<double> least) const {
    krNQ::Owned<nq_cpl> report(nq_bld_cpl(nullptr, nullptr, 0, 14));
    for (const nq_face* face : nqi::Ring(m_shell ? m_shell->face : nullptr))
      for (const nq_tedge* edge : edgesOf(face))
        if (edge->twin && nq_edge_of_te(edge)) zs_msf_validate_edge_angles(edge, least, report);
    return report->n > 0 ? report.release() : nullptr;
  }

 private:
  void zs_msf_validate_edge_angles(const nq_tedge* edge, std::optional<double> least,
                                   nq_cpl* report) const {
    constexpr int kSteps = 10;
    double row[14], largest = least.value_or(0);
    for (int i = 0; i <= kSteps; ++i) {
      const double t = domainOf(nq_edge_of_te(edge)).at(double(i) / kSteps);
      const auto a = placeOn(edge, t), b = placeOn(edge->twin, t);
      if (!a || !b) continue;
      const double sine = sineBetween(a->N, b->N);
      const double angle = a->N * b->N < 0 ? 2 * std::numbers::pi - sine : sine;
      if (least && angle <= largest) continue;
      largest = angle;
      store(a->S.P, row), store(b->S.P, row + 3), store(a->N, row + 6), store(b->N, row + 9);
      row[12] = indexOf(edge) + 0.001;  // so that cutting off the fraction is safe
      row[13] = indexOf(edge->twin) + 0.001;
      if (!least) nq_cpl_app_pt(report, row);
    }
    if (least && largest > *least) nq_cpl_app_pt(report, row);
  }

  int indexOf(const nq_tedge* edge) const {
    return int(std::ranges::find(m_faces, nq_face_of_te(edge)) - m_faces.begin());
  }

  std::vector<nq_face*> m_faces;
  std::vector<krNQ::Owned<nq_face>> m_loose;  // null once in the shell
  std::vector<bool> m_wasReversed;
  krNQ::Owned<nq_shell> m_shell;
};

}  // namespace

namespace msf {

krNQ::Owned<nq_face> faceCopyOf(const nq_ob* object) {
  nq_face* face;
  nq_surface* srf;
  zs_msf_get_srfobj_fsrf(const_cast<nq_ob*>(object), &face, &srf);
  return krNQ::Owned(!srf ? nullptr : face ? nq_face_copy(face) : nq_face_srf(nq_srf_copy(srf)));
}

std::vector<nq_tedge*> edgesOf(const nq_face* face) {
  std::vector<nq_tedge*> edges;
  for (const nq_boundary* loop : nqi::Ring(face->bnd))
    for (nq_tedge* edge : nqi::Ring(loop->te)) edges.push_back(edge);
  return edges;
}

}  // namespace msf

nq_cpl* zs_msf_validate_multisrf(int n, nq_ob* const* objects, int want, int mode, double dist_tol,
                                 double angle_tol, int* flags) {
  if (n < 1 || !objects || !flags) return nullptr;
  std::fill_n(flags, n, kLeaveOut);
  flags[0] = want == kAsFound ? 0 : want;
  if (n == 1) return nullptr;
  Patchwork patchwork(n, objects);
  if (mode == 0 && patchwork.isApartPair(dist_tol)) return nullptr;
  patchwork.join(mode == 0 ? patchwork.toleranceBelow(dist_tol) : dist_tol, mode == 0);
  const bool exchange = want == 1 - patchwork.flagOf(0);
  for (int i = 0; i < n; ++i) {
    const int flag = patchwork.flagOf(i);
    flags[i] = exchange && flag != kLeaveOut ? !flag : flag;
  }
  if (mode != 1) return nullptr;
  return patchwork.angleReport(want == kAsFound ? std::nullopt : std::optional(angle_tol));
}
