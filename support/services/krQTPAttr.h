#pragma once

#include <mutex>

#include "support/services/ZRLFacade.h"

// The kinds of fact that the usage-report client collects. Any thread may set and read them: one
// mutex guards all attributes, and the client too. Copying takes no lock.
namespace krSupport {

enum QTPAttrType : int {
  kQTPNoValue,  // waypoints and states
  kQTPString,
  kQTPBoolean,
  kQTPBitfield,
  kQTPNumber,
  kQTPAccumulatedNumber,
  kQTPAverageNumber,
};

class krQTPAttrBase {
 public:
  // The caller owns it. Null for an unknown kind.
  static krQTPAttrBase* Create(QTPAttrType kind, int index);
  virtual ~krQTPAttrBase() = default;

  int getIndex() const { return m_index; }  // in sQTPItems
  bool isType(QTPAttrType kind) const { return kind == m_kind; }
  bool isDirty() const { return read(m_dirty); }  // whether it was set, if only to the same value

  virtual ZRLAttribute getAttribute(const char16_t* name) const = 0;

 protected:
  krQTPAttrBase(QTPAttrType kind, int index) : m_index(index), m_kind(kind) {}
  krQTPAttrBase(const krQTPAttrBase&) = default;
  krQTPAttrBase& operator=(const krQTPAttrBase&) = default;

  static std::recursive_mutex& mutex();
  void setDirty(bool dirty);

  template <class T>
  static T read(const T& member) {
    const std::lock_guard lock(mutex());
    return member;
  }
  template <class Change>
  void change(Change change) {
    const std::lock_guard lock(mutex());
    setDirty(true);
    change();
  }

 private:
  friend class krQTPClientImpl;

  void reset();  // as it was made
  virtual void clearValue() = 0;

  int m_index;
  QTPAttrType m_kind;
  bool m_dirty = false;
};

class krQTPAttrString : public krQTPAttrBase {
 public:
  explicit krQTPAttrString(int index) : krQTPAttrBase(kQTPString, index) {}

  void setString(const krString::IString& text);
  krString::IString getString() const { return read(m_value); }
  ZRLAttribute getAttribute(const char16_t* name) const override;

 private:
  void clearValue() override { m_value.erase(); }

  krString::IString m_value;
};

class krQTPAttrBoolean : public krQTPAttrBase {
 public:
  explicit krQTPAttrBoolean(int index) : krQTPAttrBase(kQTPBoolean, index) {}

  void setValue(bool value);
  bool getValue() const { return read(m_value); }
  ZRLAttribute getAttribute(const char16_t* name) const override;

 private:
  void clearValue() override { m_value = false; }

  bool m_value = false;
};

class krQTPAttrBitfield : public krQTPAttrBase {
 public:
  explicit krQTPAttrBitfield(int index) : krQTPAttrBase(kQTPBitfield, index) {}

  void setBit(int bit);  // numbers outside 0 to 31 only make it dirty
  void clearBit(int bit);
  int getValue() const { return int(read(m_bits)); }
  ZRLAttribute getAttribute(const char16_t* name) const override;

 private:
  void clearValue() override { m_bits = 0; }

  unsigned m_bits = 0;
};

class krQTPAttrNumber : public krQTPAttrBase {
 public:
  explicit krQTPAttrNumber(int index) : krQTPAttrBase(kQTPNumber, index) {}

  void setValue(double value);
  double getValue() const { return read(m_value); }
  ZRLAttribute getAttribute(const char16_t* name) const override;

 private:
  void clearValue() override { m_value = 0; }

  double m_value = 0;
};

// Reports the sum of its values.
class krQTPAttrAccumulatedNumber : public krQTPAttrBase {
 public:
  explicit krQTPAttrAccumulatedNumber(int index) : krQTPAttrBase(kQTPAccumulatedNumber, index) {}

  void addValue(double value);
  double getValue() const { return read(m_sum); }
  double getCount() const { return read(m_count); }
  ZRLAttribute getAttribute(const char16_t* name) const override;

 protected:
  krQTPAttrAccumulatedNumber(int index, QTPAttrType kind) : krQTPAttrBase(kind, index) {}

 private:
  void clearValue() override { m_sum = m_count = 0; }

  double m_sum = 0, m_count = 0;
};

// Reports their mean.
class krQTPAttrAverageNumber : public krQTPAttrAccumulatedNumber {
 public:
  explicit krQTPAttrAverageNumber(int index)
      : krQTPAttrAccumulatedNumber(index, kQTPAverageNumber) {}

  ZRLAttribute getAttribute(const char16_t* name) const override;
};

}  // namespace krSupport
