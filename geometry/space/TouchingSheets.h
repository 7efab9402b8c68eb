#pragma once

#include <functional>
#include <span>
#include <vector>

#include "krLinear/Point.h"

namespace krGeom {

// An edge of a sheet's boundary. Places on it are told by their distance from its start.
struct SheetEdge {
  int sheet, boundary;
  double offset;  // of its start from the boundary's
  double length;
};

// A stretch that two edges have in common.
struct SheetContact {
  int edge, other;
  double from, to;
  double otherFrom, otherTo;  // beside these
  double gap;                 // between the edges
  bool isWoundAlike;          // as neighbours on one surface are
};

struct SheetPlace {
  krLinear::Point point;
  // The edge, so that the sheet is on its left as seen from outside, and into the sheet.
  krLinear::Vector along, inward;
};

struct SheetFit {
  // Of each contact; the nearest edges belong together. Where solids touch, their sides are equally
  // near but for chance. There these gaps are in the order of the solid wedges between the sheets,
  // from the sharpest on. Sheets that lie on each other are the sides of two solids, and come last.
  std::vector<double> gaps;
  // The sheets that are wound against their neighbours. Of all that hang together, those with the
  // smaller area turn.
  std::vector<bool> isTurned;
};

// Finds out which sheets belong together, from all contacts between them. What the sheets are known
// to be like, for pairs that are joined already, holds before all contacts.
SheetFit fitSheets(std::span<const SheetEdge> edges, std::span<const SheetContact> contacts,
                   const std::vector<double>& areas, double tolerance,
                   const std::function<SheetPlace(int edge, double at)>& placeAt);
// The same without the gaps.
std::vector<bool> findTurnedSheets(std::span<const SheetEdge> edges,
                                   std::span<const SheetContact> contacts,
                                   const std::vector<double>& areas, double tolerance,
                                   const std::function<SheetPlace(int edge, double at)>& placeAt);

}  // namespace krGeom
