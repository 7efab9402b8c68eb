/*
 * Replaces a trimmed face by an untrimmed surface, fitted to the old one as seen through a map of
 * the unit square. Copies of the loop's parameter curves are paired and given new parameters, the
 * map takes them over, and the black box fit then samples the old surface through it. The face
 * itself is only read.
 */
#include "modeldefn/surfalign/fit/FourSidedFace.h"

#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/fit/FourSidedMap.h"
#include "modeldefn/surfalign/fit/UvFlow.h"

using namespace surfalign;

namespace {

using Sides = std::array<MapSide, 4>;
using Classes = int[4][2];  // FlowClass by side and coordinate

// The sides in the loop's order, opposite ones running the same way.
std::optional<Sides> sidesOf(const nq_face* face) {
  if (!face || !isSound(face->srf) || !face->bnd) return std::nullopt;
  const nq_boundary* loop = face->bnd;
  if (loop->next && loop->next != loop) return std::nullopt;
  Sides sides;
  const nq_tedge* edge = loop->te;
  // `edge` becomes null on coming back to the start. A loop of three thus runs out within these
  // four rounds, and one of five leaves an edge over, which is refused below.
  for (int k = 0; k < 4; ++k) {
    if (!edge || !edge->pcrv || (edge->pcrv->dim != 2 && edge->pcrv->dim != 3)) return std::nullopt;
    const OwnedCurve curve(nq_crv_copy(edge->pcrv));
    if (curve->dim == 3) nq_crv_dim_down(curve, 2);
    // A loop runs around, so its last two edges go against the first two until they are reversed.
    if (k >= 2) nq_crv_rev_dir(curve);
    sides[k].curve = asOneSpline(curve);
    if (!isSound(sides[k].curve)) return std::nullopt;
    edge = edge->next == loop->te ? nullptr : edge->next;
  }
  if (edge) return std::nullopt;
  return sides;
}

// The coordinate that sides 0 and 2 run along, if one pair is of parameter lines and the other is
// monotone across them.
std::optional<int> flowOfFirstPair(const Classes& classes) {
  for (int side : {0, 1})
    for (int along : {0, 1}) {
      if (classes[side][along] != kIsoLine || classes[side + 2][along] != kIsoLine) continue;
      const int other = 1 - side, across = 1 - along;
      if (classes[other][across] == kNotMonotone || classes[other + 2][across] == kNotMonotone)
        return std::nullopt;
      // Lines along u (0) at sides 1 and 3 give 1 here, since sides 0 and 2 then follow v;
      // chooseParameters makes the modes 1, 0, 1, 0 of it.
      return side == 0 ? along : across;
    }
  return std::nullopt;
}

void chooseParameters(Sides& sides, const nq_surface* surface, int degreeU, int degreeV) {
  Classes classes;
  for (int k = 0; k < 4; ++k)
    zs_classify_bsuv_monouv(sides[k].curve, &classes[k][0], &classes[k][1]);
  const std::optional<int> flow = flowOfFirstPair(classes);
  for (int k = 0; k < 4; ++k) {
    if (flow) {
      sides[k].mode = MapSide::Mode((*flow + k) % 2);
      zs_bsuv_straighten(sides[k].curve.address(), classes[k][sides[k].mode] == kIsoLine);
    } else {
      zs_bsuv_reparam_arclen_3d(sides[k].curve.address(), surface, k % 2 ? degreeV : degreeU);
    }
  }
}

}  // namespace

int zs_4sided_face_to_srf(const nq_face* face, int degreeU, int degreeV, int spansU, int spansV,
                          int edgePasses, double distTol, double angleTol, int status[5],
                          double deviation[5], double normalDeviation[4], int* rotation,
                          nq_surface** result) {
  clearFitReport(status, deviation, normalDeviation, result);
  std::optional<Sides> sides = sidesOf(face);
  if (!sides || !result) return -1;
  chooseParameters(*sides, face->srf, degreeU, degreeV);
  const zs_4sided_map map(std::move(*sides));
  if (rotation) *rotation = map.rotation();
  // Points to the local map, so it must not be used after this call.
  zs_4sided_eval_data data{face->srf, &map};
  return zs_fit_black_box_srf(&data, zs_4sided_face_eval, nullptr, degreeU, degreeV, spansU, spansV,
                              -1, kFitInterior, edgePasses, distTol, angleTol, status, deviation,
                              normalDeviation, result);
}
