/*
 * Finds the path of a ball rolling between two groups of surfaces and keeps it in the header as a
 * chain of pieces. The build compares the stored rail's stamp with the present settings and
 * returns early when they agree. Otherwise it drops the sections and makes up to two candidates,
 * one from shared edges and one from offset surfaces. Pairs of surfaces yield loose stretches,
 * which are gathered in the header's rail and then chained. All helpers work on that single slot,
 * so a finished candidate must be taken out before the next is built.
 */
#include "modeldefn/fillet/rolling/CentreRail.h"

#include <numeric>

#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/rolling/CentreRailChain.h"
#include "modeldefn/fillet/rolling/RailStretches.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

double quarterOfMeanChord(const zs_msf_header* header) {
  if (!header->radius_law) return header->chord / 4;
  const auto chords = samplesOf(header->radius_law);
  return std::accumulate(chords.begin(), chords.end(), 0.0) / chords.size() / 4;
}

// Contacts that are equally far from the rail must be 2.2 times as far apart as that is from the
// sides, and a little more where these are curved.
constexpr double kMostOfChord = 0.4;

// For chordal types this depends on the size settings alone, not on the stored radius. With
// samples spread evenly from 1 to 6 the usual value is 3.5 / 4 = 0.875, but the shortest chord
// allows 0.4 * 1 = 0.4, so the result is 0.4.
double offsetDistance(const zs_msf_header* header) {
  if (!zs_msf_is_chordType_chordal(header->chordType)) return header->radius;
  const double usual = quarterOfMeanChord(header);
  if (header->chordType != kChord || !header->radius_law) return usual;
  const double shortest = std::max(0.0, std::ranges::min(samplesOf(header->radius_law)));
  return std::min(usual, kMostOfChord * shortest);
}

// A piece's parameter range is the length of its contact curves, with weight on the longer one.
void addPieces(zs_msf_header* header, std::vector<RailStretch> stretches, zs_msf_multiSrf_srf* srf0,
               zs_msf_multiSrf_srf* srf1) {
  for (RailStretch& stretch : stretches) {
    if (!stretch.crv || !stretch.uv[0] || !stretch.uv[1]) continue;
    const double L0 = polygonLength(stretch.uv[0], 20, srf0->srf);
    const double L1 = polygonLength(stretch.uv[1], 20, srf1->srf), longer = std::max(L0, L1);
    // Negated so that a NaN in `longer` is skipped, too.
    if (!(longer >= std::max(header->dist_tol / 2, NQ_tol_dist))) continue;
    // All three curves get the same range, so one parameter finds the centre and both contacts.
    // Lengths of 10 and 13 give (10 + 13 + 13) / 3 = 12.
    for (nq_curve* curve : {stretch.crv.get(), stretch.uv[0].get(), stretch.uv[1].get()})
      nq_crv_chv_ln(curve, 0, (L0 + L1 + longer) / 3);
    zs_msf_add_cenRail_piece(header, stretch.crv.release(), stretch.uv[0].release(),
                             stretch.uv[1].release(), srf0, srf1);
  }
}

int chainAndMeasure(zs_msf_header* header, double* length) {
  const int count = zs_msf_cenRail_chain(header);
  // Measured after chaining, since a failed chain frees the rail and leaves nothing to measure.
  if (length) *length = count ? zs_msf_cenRail_len(header->cenRail) : 0;
  return count;
}

// The path of the ball with the header's radius.
int railOfBall(zs_msf_header* header, double* length) {
  std::vector<OffsetSide> others;
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[1])
    others.emplace_back(entry, header->radius);
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[0]) {
    const OffsetSide own(entry, header->radius);
    for (const OffsetSide& other : others)
      if (!zs_msf_check_abort())
        addPieces(header, stretchesOfOffsets(header, own, other), entry, other.entry);
  }
  // Has to come before chaining: a crumb would shrink the gap that the chain accepts, and has no
  // place in its order.
  zs_msf_cenRail_drop_duplicates(header);
  return chainAndMeasure(header, length);
}

// How much of a rail has chords that can lie there.
double usableLength(const zs_msf_header* header, double length) {
  // The product is not divided by the number of samples, so it serves just to rank rails under the
  // same law. It reads the header's current radius, which must be the one the rail was built with.
  const auto chords = samplesOf(header->radius_law);
  return length * std::ranges::count_if(chords, [&](double chord) {
           return kMostOfChord * std::max(0.0, chord) >= header->radius;
         });
}

// Between sides that end before they meet a small ball has less of a rail, or none. So the usual
// one is kept if more of the fillet can lie there.
int railOfGrowingChord(zs_msf_header* header, double* length) {
  double near, far;
  railOfBall(header, &near);
  const double radius = header->radius, usable = usableLength(header, near);
  // Empties the slot, or the second ball's pieces would be added to the first one's.
  zs_msf_cenRail* const nearRail = std::exchange(header->cenRail, nullptr);
  header->radius = quarterOfMeanChord(header);
  railOfBall(header, &far);
  // Equal scores keep the small ball. With chords spread evenly from 1 to 6, all fit the radius
  // 0.4, but 0.875 needs a chord of 2.19, which about 76 percent reach. The larger ball then wins
  // if its rail is over 1.3 times as long.
  const bool keepsNear = usable >= usableLength(header, far);
  keepOneRail(header, nearRail, keepsNear);
  if (keepsNear) header->radius = radius;
  if (length) *length = keepsNear ? near : far;
  return header->cenRail ? header->cenRail->count : 0;
}

}  // namespace

void dropOutdatedRail(zs_msf_header* header) {
  const zs_msf_cenRail* rail = header->cenRail;
  if (rail && (differs(rail->distance, offsetDistance(header)) ||
               rail->chord_class != zs_msf_is_chordType_chordal(header->chordType)))
    dropRails(header);
}

void stampRail(zs_msf_header* header) {
  // Taken from the settings, not from header->radius, which the larger ball may have raised. With
  // that value dropOutdatedRail would find a difference and discard the rail on the next build.
  header->cenRail->distance = offsetDistance(header);
  header->cenRail->chord_class = zs_msf_is_chordType_chordal(header->chordType);
}

void keepOneRail(zs_msf_header* header, zs_msf_cenRail* takenOut, bool keepTakenOut) {
  // After the swap the rejected rail is the one in the header, where it can be freed. Either may
  // be null.
  if (!keepTakenOut) std::swap(header->cenRail, takenOut);
  zs_msf_cenRail_dbl(header);
  header->cenRail = takenOut;
}

}  // namespace msf

using namespace msf;

int zs_msf_cenRail_from_offsets(zs_msf_header* header, int wantLength, double* length,
                                int* closed) {
  // Stored before the checks, so the header has the new radius even when 0 is returned there. The
  // outputs are not written in that case, so callers set them beforehand.
  header->radius = offsetDistance(header);
  // With a law, the sides' own intersection serves as well as any offset.
  const bool sized = header->radius > 0 || (header->radius == 0 && header->radius_law);
  if (!header->multiSrf[0] || !header->multiSrf[1] || !sized || !std::isfinite(header->radius))
    return 0;
  if (!wantLength) length = nullptr;
  // Without a law both values are equal, so this holds only with one, and railOfGrowingChord can
  // take its samples.
  const bool grows = header->chordType == kChord && header->radius < quarterOfMeanChord(header);
  const int count = grows ? railOfGrowingChord(header, length) : railOfBall(header, length);
  if (closed) *closed = zs_msf_q_closed(header);
  return count;
}

int zs_msf_cenRail_from_common_edges(zs_msf_header* header, int wantLength, double* length) {
  if (!header->multiSrf[0] || !header->multiSrf[1]) return 0;
  for (zs_msf_multiSrf_srf* srf0 : *header->multiSrf[0])
    for (zs_msf_multiSrf_srf* srf1 : *header->multiSrf[1])
      if (!zs_msf_check_abort())
        addPieces(header, stretchesOfCommonEdges(header, srf0, srf1), srf0, srf1);
  return chainAndMeasure(header, wantLength ? length : nullptr);
}

int zs_msf_cenRail_bld(zs_msf_header* header) {
  if (!header) return 0;
  dropOutdatedRail(header);
  if (header->cenRail) return header->cenRail->count;
  dropSections(header);
  if (header->rail_mode == kFreeRails) return 0;

  const bool setback = zs_msf_is_chordType_chordal(header->chordType) == 2;
  double edgeLength = 0, offsetLength = 0;
  if (setback) zs_msf_cenRail_from_common_edges(header, 1, &edgeLength);
  zs_msf_cenRail* alongEdges = std::exchange(header->cenRail, nullptr);
  zs_msf_cenRail_from_offsets(header, alongEdges != nullptr, &offsetLength, nullptr);
  // If the offsets measure 40, the edges need more than 30. Without a rail along edges 0 > 0 is
  // false and the offset rail stays; without an offset rail, an edge rail of any length wins.
  keepOneRail(header, alongEdges, edgeLength > 0.75 * offsetLength);
  if (!header->cenRail) return 0;
  if (setback) zs_msf_cenRail_reNURB(header->cenRail, header->dist_tol, header->angle_tol);
  stampRail(header);
  return header->cenRail->count;
}
