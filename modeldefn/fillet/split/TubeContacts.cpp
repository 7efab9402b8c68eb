/*
 * Finds where a tube's profile crosses the side surfaces and records the crossings in the
 * sections. One profile curve is reused: each section's points are loaded into it, then the
 * crossings are followed from a neighbouring section by a few Newton steps or, failing that,
 * searched for on the surfaces. The constructor settles which sides have contacts and then goes
 * through the sections; the destructor recomputes their coefficients, so the header must outlive
 * the object.
 */
#include "modeldefn/fillet/split/TubeContacts.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"

namespace msf {
namespace {

constexpr int kProbes = 10;
// A contact that moves further round the profile from one section to the next may be another one.
constexpr double kLargestStep = 0.05;
constexpr int kNewtonSteps = 5;

bool liesIn(const zs_msf_multiSrf_srf* entry, const double* uv, double tol) {
  nq_face* face;
  zs_msf_get_fsrf(entry, &face, nullptr);
  return !face || zs_msf_f_uv_act(face, uv, tol);
}

}  // namespace

TubeContacts::TubeContacts(zs_msf_header* header, int selector)
    : m_header(header),
      m_selector(selector == 1 ? 1 : 2),
      m_profile(nq_bs_copy(header->tube_data->tube_crv)),
      m_trees(header->multiSrf[0]->count) {
  m_selector = zs_msf_tube_find_contact_sides();
  if (m_selector < 0) return;
  // In list order, since each section starts from the finished contacts of the one before.
  for (zs_msf_xsection* x : *header->xsections)
    zs_msf_tube_xse_contacts(x, x == header->xsections->first ? nullptr : x->prev);
}

TubeContacts::~TubeContacts() {
  zs_msf_xse_Bez_coeffs_all(m_header);
  for (nq_spa_tr* tree : m_trees) nq_spa_tr_del(tree);
}

int TubeContacts::zs_msf_tube_find_contact_sides() {
  const int stride = m_header->xsections->count / kProbes;
  // Below 20 sections nothing is probed: 19 / 10 gives 1. With 45, every fourth is, from index 4
  // on.
  if (stride < 2) return 2;
  bool seen[2] = {};
  int i = 0;
  for (zs_msf_xsection* x : *m_header->xsections) {
    if (i > 0 && i % stride == 0) {
      zs_msf_tube_xse_contacts(x, nullptr);
      for (int side : {0, 1}) seen[side] |= x->srf(side) != nullptr;
      if (seen[0] && seen[1]) return 2;
    }
    ++i;
  }
  return seen[0] ? 0 : seen[1] ? 1 : -1;
}

void TubeContacts::zs_msf_tube_xse_contacts(zs_msf_xsection* x, const zs_msf_xsection* reference) {
  loadPoints(m_profile, x->ctl);
  x->srf0 = x->srf1 = nullptr;
  const auto settled = [&](int side) { return !wants(side) || follow(x, reference, side); };
  if (reference && settled(0) && settled(1)) return;
  // Side 0 may have been followed before side 1 failed; left set, it could let search() stop
  // before it has looked for side 0 anew.
  x->srf0 = nullptr;
  search(x);
}

bool TubeContacts::follow(zs_msf_xsection* x, const zs_msf_xsection* reference, int side) const {
  zs_msf_multiSrf_srf* entry = reference->srf(side);
  // The reference's values are the start of the iteration, so they are copied before it runs.
  x->centre[side] = reference->centre[side];
  std::copy_n(reference->uv(side), 2, x->uv(side));
  if (!entry ||
      !zs_msf_crv_srf_it(m_profile, surfaceOf(entry), &x->centre[side], x->uv(side), NQ_tol_dist,
                         kLargestStep, kNewtonSteps) ||
      !liesIn(entry, x->uv(side), m_header->dist_tol))
    return false;
  x->srf(side) = entry;
  return true;
}

void TubeContacts::search(zs_msf_xsection* x) {
  nq_spa_tr** tree = m_trees.data();
  for (zs_msf_multiSrf_srf* entry : *m_header->multiSrf[0]) {
    nq_csxh hits{{NQ_K_CSXH}, m_profile, surfaceOf(entry), NQ_tol_dist, 0, nullptr};
    // Each surface keeps its tree from section to section; the order of the list ties the two
    // together.
    nq_x_crv_srf_dat(&hits, tree++);
    for (const nq_csx* hit : nqi::Ring(hits.first)) {
      if (!(hit->d < NQ_tol_dist) || !liesIn(entry, hit->uv, m_header->dist_tol)) continue;
      const double ut[] = {x->u, hit->t};
      const int side = zs_msf_non_tan_tube_pt_LR(m_header, ut, m_profile);
      if (side < 0 || !wants(side)) continue;
      x->srf(side) = entry;
      x->centre[side] = hit->t;
      std::ranges::copy(hit->uv, x->uv(side));
    }
    nq_db_csxdl_eps(&hits.first);
    if (x->srf0 && x->srf1) return;
  }
}

}  // namespace msf
