/*
 * Turns pattern texts into matchers and decides with them which names pass. Patterns lie in an
 * included and an excluded map, each split by kind, and a name is tested only against those of its
 * kind. Changing the maps through model_filter is announced to the owner, if there is one; testing
 * a name changes nothing.
 */
#include "modelbase/model/model_filter.h"

// pcre2.h needs the width before it is included; 8 fits the UTF-8 bytes from bytesOf.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <cstdlib>

#include "modelbase/model/model.h"

namespace krModelDefn {

using krString::IString;

namespace {

PCRE2_SPTR bytesOf(const IString& text) { return reinterpret_cast<PCRE2_SPTR>(text.asUTF8()); }

}  // namespace

filter_pattern* filter_pattern::create(const IString& text) {
  switch (text[0]) {
    case u'#':
      return new filter_range(text.substr(1));
    case u'^':
      return new filter_regex(text.substr(1));
    case u'\\':
      return new filter_string(text.substr(1));
    default:
      return new filter_string(text);
  }
}

filter_regex::filter_regex(const IString& expression) {
  int error = 0;
  PCRE2_SIZE errorPosition = 0;
  // Both ends are anchored by option, so "a|ab" goes on to its second branch for "ab". A failed
  // compilation leaves null, which matches() checks for.
  m_compiled =
      std::shared_ptr<pcre2_code>(pcre2_compile(bytesOf(expression), PCRE2_ZERO_TERMINATED,
                                                PCRE2_UTF | PCRE2_ANCHORED | PCRE2_ENDANCHORED,
                                                &error, &errorPosition, nullptr),
                                  pcre2_code_free);
}

bool filter_regex::matches(const IString& name) const {
  if (!m_compiled) return false;
  // One pair is too few for an expression with groups; pcre2_match then returns 0 for a match,
  // hence the >= 0.
  const std::unique_ptr<pcre2_match_data, void (*)(pcre2_match_data*)> match(
      pcre2_match_data_create(1, nullptr), pcre2_match_data_free);
  return pcre2_match(static_cast<const pcre2_code*>(m_compiled.get()), bytesOf(name),
                     PCRE2_ZERO_TERMINATED, 0, 0, match.get(), nullptr) >= 0;
}

filter_range::filter_range(const IString& range) {
  const char* const text = range.asMultibyte();
  char *dash, *end;
  // "-5--1" gives -5, then the dash, then -1. After a faulty text the members keep 1 and 0, a
  // range that holds nothing.
  const long minimum = std::strtol(text, &dash, 10);
  if (dash == text || dash[0] != '-' || dash[1] == 0) return;
  const long maximum = std::strtol(dash + 1, &end, 10);
  if (*end != 0) return;
  m_minimum = minimum;
  m_maximum = maximum;
}

bool filter_range::matches(const IString& name) const {
  char* end;
  const long value = std::strtol(name.asMultibyte(), &end, 10);
  return *end == 0 && m_minimum <= value && value <= m_maximum;
}

void filter_pattern_map::addPattern(int kind, const filter_pattern* pattern) {
  m_patterns[kind].append(std::unique_ptr<const filter_pattern>(pattern));
}

bool filter_pattern_map::anyMatch(int kind, const IString& name) const {
  const auto ofKind = m_patterns.find(kind);
  if (ofKind == m_patterns.end()) return false;
  return std::ranges::any_of(ofKind->second, [&](const auto& p) { return p->matches(name); });
}

void model_filter::addPattern(int list, int kind, const IString& text) {
  KR_CHECK(list == kInclude || list == kExclude);
  (list == kInclude ? m_included : m_excluded).addPattern(kind, filter_pattern::create(text));
  sendModificationMessage();
}

void model_filter::reset() {
  m_included.clear();
  m_excluded.clear();
  sendModificationMessage();
}

// Included patterns only make exceptions to excluded ones: with "door" included and nothing
// excluded, "roof" passes too.
bool model_filter::includes(int kind, const IString& name) const {
  return m_included.anyMatch(kind, name) || !m_excluded.anyMatch(kind, name);
}

void model_filter::sendModificationMessage() {
  if (!m_owner) return;
  m_owner->splineFit.noteShapeChange();  // what was filtered out may have changed unheard
  m_owner->announceValueChange();
}

}  // namespace krModelDefn
