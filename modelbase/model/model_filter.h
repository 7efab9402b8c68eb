#pragma once

#include <memory>

#include "kr/map.h"
#include "kr/vector.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class filter_pattern {
 public:
  virtual ~filter_pattern() = default;
  virtual bool matches(const krString::IString& name) const = 0;

  // "#10-20" is a range, "^wheel.*" a regular expression, anything else a name; "\" in front makes
  // a name of the rest. The caller owns the result.
  static filter_pattern* create(const krString::IString& text);
};

class filter_string : public filter_pattern {
 public:
  explicit filter_string(const krString::IString& name) : m_name(name) {}
  bool matches(const krString::IString& name) const override { return name == m_name; }

 private:
  krString::IString m_name;
};

// A PCRE expression that must match the whole name. A faulty one matches nothing.
class filter_regex : public filter_pattern {
 public:
  explicit filter_regex(const krString::IString& expression);
  bool matches(const krString::IString& name) const override;

 private:
  std::shared_ptr<const void> m_compiled;
};

// Names that are decimal numbers within "minimum-maximum". A faulty text matches nothing.
class filter_range : public filter_pattern {
 public:
  explicit filter_range(const krString::IString& range);
  bool matches(const krString::IString& name) const override;

 private:
  long m_minimum = 1, m_maximum = 0;
};

class filter_pattern_map {
 public:
  void addPattern(int kind, const filter_pattern* pattern);  // takes it over
  bool anyMatch(int kind, const krString::IString& name) const;
  bool empty(int kind) const { return m_patterns.find(kind) == m_patterns.end(); }
  void clear() { m_patterns.clear(); }

 private:
  kr::map<int, kr::vector<std::unique_ptr<const filter_pattern>>> m_patterns;
};

// Decides by name what the scene graph leaves out that is built from a model's definition. A model
// that is opened for editing is a new one without patterns, so set them there and not on its
// source. The kinds of name are the caller's; the model definition uses 0 for layers, 1 for
// appearance and 2 for entities.
class model_filter : public model_aspect {
 public:
  enum List { kInclude = 0, kExclude = 1 };

  void addPattern(int list, int kind, const krString::IString& text);
  void reset();

  // Unless a pattern excludes it and none includes it.
  bool includes(int kind, const krString::IString& name) const;
  bool excludes(int kind, const krString::IString& name) const { return !includes(kind, name); }

 private:
  void sendModificationMessage();

  filter_pattern_map m_included, m_excluded;
};

}  // namespace krModelDefn
