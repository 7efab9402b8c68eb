/*
 * Edits, searches, compares and hashes text of one or two bytes per unit, with bodies shared by
 * CString and IString. Inserting, erasing and stripping all end in the positional replace, which
 * clamps the range, makes room and moves the tail. A text is local as long as its capacity equals
 * kLocalCapacity, and reserve is what moves it to the heap. replace, reserveNew and the case
 * conversions call changed() of the derived class before they touch units, and setLength writes
 * the terminator along with the length.
 */
#include "krString/String.h"

#include <wctype.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <new>

#include "krString/CString.h"
#include "krString/IString.h"

namespace krString {
namespace {

// The Unicode tables of the C library, whatever locale the process is in.
locale_t unicode() {
  // Made once, at the first call, and kept for the life of the process. newlocale gives null if
  // the locale doesn't exist, which is why the callers test the result.
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return locale;
}

char lower(char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; }
char upper(char c) { return c >= 'a' && c <= 'z' ? c - ('a' - 'A') : c; }
char16_t lower(char16_t c) {
  // ASCII is settled without the table, by the overload for char.
  return c < 0x80 || !unicode() ? lower(static_cast<char>(c)) : towlower_l(c, unicode());
}
char16_t upper(char16_t c) {
  return c < 0x80 || !unicode() ? upper(static_cast<char>(c)) : towupper_l(c, unicode());
}
bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool isBlank(char16_t c) { return isSpace(c); }

// Mixes eight bytes at a time. The length is the seed, so texts that differ only in zero units at
// the end start from different values. An empty text gives 0.
template <class C>
unsigned hashText(View<C> text) {
  const auto* bytes = reinterpret_cast<const char*>(text.data());
  std::size_t n = text.size() * sizeof(C);
  std::uint64_t hash = n;
  for (; n;) {
    // Cleared in each round, so that the unused bytes of a last, shorter step count as zero.
    // memcpy also copes with text that isn't aligned to eight bytes.
    std::uint64_t word = 0;
    const std::size_t step = std::min<std::size_t>(n, 8);
    std::memcpy(&word, bytes, step);
    hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
    hash ^= hash >> 32;
    bytes += step;
    n -= step;
  }
  return static_cast<unsigned>(hash);
}

}  // namespace

// A heap pointer changes hands together with the capacity that tells it from local text, so
// neither side allocates or frees.
template <class T, class C>
void Text<T, C>::swapText(Text& other) noexcept {
  std::swap(m_length, other.m_length);
  std::swap(m_capacity, other.m_capacity);
  std::swap(m_local, other.m_local);  // as large as the union
}

// Makes room for `length` units and the terminator, and keeps the present text. Nothing has
// changed yet if it throws for a length above kMost.
template <class T, class C>
void Text<T, C>::reserve(std::size_t length) {
  if (length <= m_capacity) return;
  constexpr std::size_t kMost = std::numeric_limits<int>::max();
  if (length > kMost) throw std::bad_alloc();
  // An empty text gets exactly what is asked for; one with content at least doubles. A full local
  // text of 15 chars that needs 16 gets max(16, 30) = 30. The result exceeds kLocalCapacity, so
  // isLocal() turns false.
  const std::size_t capacity =
      std::min(m_length ? std::max(length, m_capacity * std::size_t{2}) : length, kMost);
  const bool local = isLocal();
  C* heap = static_cast<C*>(kr::reallocate(local ? nullptr : m_heap, (capacity + 1) * sizeof(C)));
  // Must come before m_heap is set, because the pointer shares its bytes with m_local.
  if (local) std::copy_n(m_local, kLocalCapacity + 1, heap);
  m_heap = heap;
  m_capacity = static_cast<unsigned>(capacity);
}

// The length becomes 0 before reserve, so the new block has the exact size instead of a doubled
// one, and the text is a valid empty one until the caller sets the length.
template <class T, class C>
C* Text<T, C>::reserveNew(std::size_t length) {
  self().changed();
  setLength(0);
  reserve(length);
  return data();
}

// Takes writes through the writable operator[] beyond the end. It is zeroed at each call, so a
// value stored there earlier isn't read back.
template <class T, class C>
C& Text<T, C>::outside() {
  thread_local C none;
  none = 0;
  return none;
}

// `text` must not lie in this text's own storage, since reserve may move that away before the
// copy.
template <class T, class C>
void Text<T, C>::fill(View<C> text) {
  reserve(text.size());
  std::copy_n(text.data(), text.size(), data());
  setLength(text.size());
}
template <class T, class C>
void Text<T, C>::fill(unsigned count, C c) {
  reserve(count);
  std::fill_n(data(), count, c);
  setLength(count);
}

// With "abcdef", replace(1, 2, "XYZ") has a tail of 3 and a new length of 7: "def" moves one place
// up, then "XYZ" goes in at 1.
template <class T, class C>
T& Text<T, C>::replace(unsigned position, unsigned count, View<C> text) {
  position = std::min(position, m_length);
  // Taken from what is left after `position`, so npos becomes the rest and no sum can overflow.
  count = std::min(count, m_length - position);
  // std::less orders pointers into unrelated arrays too, which the plain operator doesn't promise.
  const std::less<const C*> before;
  if (!text.empty() && !before(text.data(), data()) && before(text.data(), data() + m_length)) {
    // A part of this very text would be shifted or reallocated during the edit, so a copy is used.
    // The copy has storage of its own, hence the recursion is one level deep.
    const T own(text);
    return replace(position, count, own);
  }
  const std::size_t tail = m_length - position - count;
  const std::size_t length = position + text.size() + tail;
  self().changed();
  reserve(length);
  // Taken only after reserve, which may have moved the text.
  C* start = data() + position;
  if (tail && count != text.size())
    std::memmove(start + text.size(), start + count, tail * sizeof(C));
  if (!text.empty()) std::memcpy(start, text.data(), text.size() * sizeof(C));
  setLength(length);
  return self();
}

// Collects the result in a separate text, so matches don't overlap and inserted text isn't
// searched again. `what` and `with` may even be this text, which is assigned last. Without a match
// nothing is touched.
template <class T, class C>
T& Text<T, C>::replace(const T& what, const T& with) {
  unsigned found = what.isEmpty() ? npos : find(what);
  if (found == npos) return self();
  T result;
  unsigned from = 0;
  for (; found != npos; found = find(what, from)) {
    result.append({data() + from, found - from}).append(with);
    from = found + what.m_length;
  }
  result.append({data() + from, m_length - from});
  return self() = std::move(result);
}

template <class T, class C>
unsigned Text<T, C>::find(View<C> text, unsigned from) const {
  // The cast turns the npos of the standard view into ours, ~0u. Clamping `from` lets an empty
  // text be found at the end even if `from` lies beyond it.
  return static_cast<unsigned>(View<C>(*this).find(text, std::min(from, m_length)));
}
template <class T, class C>
unsigned Text<T, C>::find(C c, unsigned from) const {
  return find(View<C>(&c, 1), from);
}
template <class T, class C>
unsigned Text<T, C>::rfind(View<C> text, unsigned from) const {
  return static_cast<unsigned>(View<C>(*this).rfind(text, from));
}
template <class T, class C>
unsigned Text<T, C>::rfind(C c, unsigned from) const {
  return rfind(View<C>(&c, 1), from);
}

template <class T, class C>
T Text<T, C>::substr(unsigned position, unsigned count) const {
  return T(View<C>(View<C>(*this).substr(std::min(position, m_length), count)));
}

template <class T, class C>
T& Text<T, C>::strip(C c) {
  const C* text = data();
  // If every unit equals `c`, find_if returns the end and the whole text goes.
  return erase(0, std::find_if(text, text + m_length, [c](C x) { return x != c; }) - text);
}
template <class T, class C>
T& Text<T, C>::stripSpaces() {
  const C* text = data();
  return erase(0, std::find_if(text, text + m_length, [](C x) { return !isBlank(x); }) - text);
}
template <class T, class C>
T& Text<T, C>::rstrip(C c) {
  unsigned n = m_length;
  while (n && data()[n - 1] == c) --n;
  return erase(n);
}
template <class T, class C>
T& Text<T, C>::rstripSpaces() {
  unsigned n = m_length;
  while (n && isBlank(data()[n - 1])) --n;
  return erase(n);
}

template <class T, class C>
T& Text<T, C>::toLowerCase() {
  self().changed();
  // The lambda picks the overload for C. For char that changes ASCII letters only, so the bytes of
  // longer UTF-8 sequences stay as they are.
  std::transform(data(), data() + m_length, data(), [](C c) { return lower(c); });
  return self();
}
template <class T, class C>
T& Text<T, C>::toUpperCase() {
  self().changed();
  std::transform(data(), data() + m_length, data(), [](C c) { return upper(c); });
  return self();
}

template <class T, class C>
int Text<T, C>::compare(const T& other) const {
  return View<C>(*this).compare(other);
}
// Compares in lower case, so '_' (0x5F) sorts before letters of either case. If one text is the
// start of the other, the shorter comes first.
template <class T, class C>
int Text<T, C>::compareNoCase(const T& other) const {
  const unsigned n = std::min(m_length, other.m_length);
  for (unsigned i = 0; i < n; ++i) {
    using Unit = std::make_unsigned_t<C>;
    // Without the unsigned type, chars from 0x80 could count as negative and sort before ASCII.
    const int difference = static_cast<Unit>(lower(data()[i])) - static_cast<Unit>(lower(other[i]));
    if (difference) return difference;
  }
  return (m_length > other.m_length) - (m_length < other.m_length);
}

// The bodies are in this file, so other files can link only against these two instances.
template class Text<CString, char>;
template class Text<IString, char16_t>;

unsigned hashfunction(View<char> text) { return hashText(text); }
unsigned hashfunction(View<char16_t> text) { return hashText(text); }

bool isDigit(char16_t c) { return c >= '0' && c <= '9'; }
bool isSpace(char16_t c) {
  // Without the locale, units from 0x80 count as no space.
  return c < 0x80 || !unicode() ? c < 0x80 && isBlank(static_cast<char>(c))
                                : iswspace_l(c, unicode());
}

// The result lasts until the same thread uses the same buffer again; 1 and 9 are the same one. The
// longest value has 20 characters with its sign, so it fits.
const char* int64ToAscii(std::int64_t value, int buffer) {
  thread_local char buffers[8][24];
  char* text = buffers[buffer & 7];
  *std::to_chars(text, text + 23, value).ptr = 0;
  return text;
}

}  // namespace krString
