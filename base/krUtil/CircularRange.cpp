/*
 * Does arithmetic on ranges of indices that may run past the end of a circle and go on at 0.
 * Operations on two ranges measure the other one from the start of the first, which turns wrapping
 * into plain comparisons, and part() turns the result back into indices. Both ranges must have the
 * same modulus; nothing here checks it.
 */
#include "krUtil/CircularRange.h"

#include <algorithm>

namespace krUtil {
namespace {

// % keeps the sign of the index: with modulus 8, -1 gives -1 and is raised to 7.
int wrapped(std::int64_t index, int modulus) {
  const int rest = static_cast<int>(index % modulus);
  return rest < 0 ? rest + modulus : rest;
}

}  // namespace

CircularRange::CircularRange(int start, int end, int modulus) : m_modulus(modulus) {
  if ((start == -1 && end == -1) || modulus <= 0) return;
  m_start = wrapped(start, modulus);
  m_end = wrapped(end, modulus);
  // A full circle gets one form wherever it began: 3 to 2 of 8 becomes 0 to 7.
  if (wrapped(m_end + 1, modulus) == m_start) m_start = 0, m_end = modulus - 1;
}

int CircularRange::size() const { return isValid() ? offset(m_end) + 1 : 0; }

bool CircularRange::contains(int index) const {
  return isValid() && index >= 0 && index < m_modulus && offset(index) < size();
}

bool CircularRange::contains(const CircularRange& other) const {
  if (!isValid() || !other.isValid()) return false;
  return full() || offset(other.m_start) + other.size() <= size();
}

// `size` indices from `offset` places after the start.
CircularRange CircularRange::part(int offset, int size) const {
  if (size <= 0) return {};
  const std::int64_t start = std::int64_t{m_start} + offset;
  return {wrapped(start, m_modulus), wrapped(start + size - 1, m_modulus), m_modulus};
}

// Joins ranges that overlap or touch. With modulus 10, 2 to 5 and 9 to 1 give other0 = 7 and end =
// 10, so the other one precedes and the result has 10 - 7 + 4 = 7 indices, 9 to 5.
bool CircularRange::merge(const CircularRange& other) {
  if (!isValid() || !other.isValid()) return false;
  const int other0 = offset(other.m_start), end = other0 + other.size();
  const bool follows = other0 <= size(), precedes = end >= m_modulus;
  if (!follows && !precedes) return false;
  if (follows && precedes)
    *this = {0, m_modulus - 1, m_modulus};
  else if (follows)
    *this = part(0, std::max(size(), end));
  else
    *this = other.part(0, std::max(other.size(), m_modulus - other0 + size()));
  return true;
}

// The overlap can be two pieces, of which the larger is kept, or on a tie the one where the other
// range begins. With modulus 10, 0 to 7 and 6 to 1 share 6 to 7 and 0 to 1; 6 to 7 remains.
bool CircularRange::intersect(const CircularRange& other) {
  if (!isValid()) return false;
  if (!other.isValid()) return *this = {}, false;
  const int other0 = offset(other.m_start), end = other0 + other.size();
  const int atEnd = std::min(end, size()) - other0;       // where the other one begins
  const int atStart = std::min(end - m_modulus, size());  // where it has come round
  *this = atEnd >= atStart ? part(other0, atEnd) : part(0, atStart);
  return isValid();
}

// An odd size gives the second half one more: 5 splits into 2 and 3, and 1 into an invalid range
// and the whole.
CircularRange CircularRange::firstHalf() const { return part(0, size() / 2); }
CircularRange CircularRange::secondHalf() const { return part(size() / 2, size() - size() / 2); }

void merge(kr::vector<CircularRange>& ranges, const CircularRange& range) {
  if (!range.isValid()) return;
  CircularRange sum = range;
  for (int i = 0; i < ranges.size();) {
    if (!sum.merge(ranges[i])) {
      ++i;
    } else {
      ranges.erase(ranges.begin() + i);
      // The grown sum may now touch a range passed over before. Adding 5 to 6 to {1 to 2, 3 to 4}
      // joins the second first, and only then the first.
      i = 0;
    }
  }
  ranges.append(sum);
}

void subtract(kr::vector<CircularRange>& ranges, const CircularRange& range) {
  if (!range.isValid()) return;
  kr::vector<CircularRange> rest;
  auto keep = [&](const CircularRange& part) {
    if (part.isValid()) rest.append(part);
  };
  for (const CircularRange& r : ranges) {
    const int modulus = r.m_modulus;
    if (r.full()) {  // one piece, even where the full range happens to begin
      keep(range.part(range.size(), modulus - range.size()));
      continue;
    }
    const int from = r.offset(range.m_start), end = from + range.size();
    const int start = std::max(0, end - modulus);  // covered where the range has come round
    keep(r.part(start, std::min(from, r.size()) - start));
    keep(r.part(end, r.size() - end));
  }
  ranges.swap(rest);
}

}  // namespace krUtil
