#pragma once

#include <vector>

#include "modeldefn/fillet/records/Header.h"

// Where a fillet passes from one side surface to the next. The header has sections; `selector` is
// the `split_side` of FitOptions. Only changes count that leave more than min_len of the shorter
// edge to the change before and to the fillet's ends. End patches make no change.

namespace msf {

// The parameters of the changes, rising.
std::vector<double> surfaceChanges(zs_msf_header* header, int selector, double min_len);

// While it lives, the header has a section just before and one just behind each change, or each
// corner of its rail.
class SplitSections {
 public:
  SplitSections(zs_msf_header* header, int selector, double min_len);
  SplitSections(zs_msf_header* header, const std::vector<double>& corners);
  SplitSections(const SplitSections&) = delete;
  SplitSections& operator=(const SplitSections&) = delete;
  ~SplitSections();

  // The index of the last section of each piece; the next piece starts behind it. A piece has at
  // least two.
  const std::vector<int>& pieceEnds() const { return m_pieceEnds; }

 private:
  zs_msf_xsection* insertBehind(zs_msf_xsection* after, OwnedSection x);  // `after` without x
  void setPieceEnds(const std::vector<const zs_msf_xsection*>& sections);

  zs_msf_header* m_header;
  std::vector<zs_msf_xsection*> m_inserted;
  std::vector<int> m_pieceEnds;
};

}  // namespace msf
