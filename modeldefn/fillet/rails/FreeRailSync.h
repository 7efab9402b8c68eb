#pragma once

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// One parameter for both free rails, so that each u names a pair of points that belong together.
//
// A `rule` finds the partner of a point on the other rail: 1 its nearest point, else the point in
// the plane across the own rail. A `sideOpt` says which rail is sampled and keeps its parameter: 1
// side 0, 2 side 1. Results of -1 leave the rails' points and parameters as they were.

// Lays the pieces end to end from 0, scales side 1 onto the same range and turns it to run with
// side 0. Closed rails are then paired by `ff_opt` 0 (sideOpt) and 1 (rule); the ends of open ones
// are matched when `ff_opt` 2 is 1, by the rule in `ff_opt` 3.
void zs_msf_freeRail_sync(zs_msf_header* header);

int zs_msf_freeRail_q_opposed(const zs_msf_header* header);  // 1: side 1 runs against side 0
void zs_msf_freeRail_reverse(zs_msf_header* header, int side);

// Maps a side's parameter linearly, a0 to b0 and a1 to b1; its range becomes r0 to r1. 0, or -1
// unless the map rises.
int zs_msf_freeRail_map_linear(zs_msf_header* header, int side, double a0, double b0, double a1,
                               double b1, double* r0, double* r1);
// Lets a spline of the side's piece end at t. 1, 0 when a piece ends there, -1 outside the rail.
int zs_msf_freeRail_break_at(zs_msf_header* header, int side, double t);
// A table has rows (wanted parameter, present parameter), which rise in both. Maps a spline of
// the curve that lies between two rows: 0, else -1.
int zs_msf_bs_map_by_table(nq_curve* crv, nq_spline* span, const nq_cpl* table);
// Makes two pieces of one: 0, or -1 when u is not inside it.
int zs_msf_freeRail_split_piece(zs_msf_header* header, int side, zs_msf_freeRail_piece* piece,
                                double u);
// A closed rail starts at u from now on: 0, or -1 outside the rail.
int zs_msf_freeRail_set_start(zs_msf_header* header, int side, double u);

// Finds, of k samples of a side or of each of its pieces, the one nearest to its partner: 1 and
// both parameters, else 0 and -1.
int zs_msf_freeRail_find_start_pair(const zs_msf_header* header, int side, int rule, int k,
                                    int perPiece, double* us, double* ut);
// Starts both closed rails at partners. 1, 0 for sideOpt 0 or an open rail, -1 without partners.
int zs_msf_freeRail_match_closed_starts(zs_msf_header* header, int sideOpt, int rule);
// Gives the partners of n + 1 samples from ua to ub, the whole rail, the samples' parameters. 0, or
// -1 when they do not advance.
int zs_msf_freeRail_map_by_samples(zs_msf_header* header, double ua, double ub, int n, int sideOpt,
                                   int rule);
// Maps side 1 so that partners at the ends agree. The domain then ends with the shorter rail, or
// with the longer one at an extended end. 1, 0 when they agree already, -1 when nothing is left.
int zs_msf_freeRail_match_open_ends(zs_msf_header* header, int rule);

namespace msf {

Interval rangeOf(const zs_msf_freeRail* rail, int side);  // of a side with pieces

// The first step of a pairing: side 0 end to end from 0, which gives the domain, and side 1 over
// it.
void layOutFromZero(zs_msf_freeRail* rail);
// Lets the domain end with the shorter rail, or the longer at an extended end. False, and no
// change, when nothing is left.
bool meetRangeOfSide1(zs_msf_header* header, Interval range);

// Breaks a side at every row of a table and maps it. False when the table does not rise or does
// not cover the rail.
bool mapRailByTable(zs_msf_header* header, int side, const nq_cpl* table);

}  // namespace msf
