#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "tremvale/assets/Picture.h"

namespace tremvale::platform::assets {

// The value of a property: a list of entries of one kind.
class IValue {
 public:
  virtual ~IValue() = default;
  virtual int count() const = 0;
  virtual void resize(int count) = 0;  // new entries are zero or empty
  virtual std::unique_ptr<IValue> clone() const = 0;
};

// get and set answer false for an entry that isn't there.
template <class Entry, class Kind>
class ValueList : public IValue {
 public:
  int count() const override { return static_cast<int>(m_entries.size()); }
  void resize(int count) override { m_entries.resize(std::max(count, 0)); }
  std::unique_ptr<IValue> clone() const override {
    return std::make_unique<Kind>(static_cast<const Kind&>(*this));
  }

  bool get(Entry& entry, int i) const {
    if (i < 0 || i >= count()) return false;
    entry = m_entries[i];
    return true;
  }
  virtual bool set(const Entry& entry, int i) {
    if (i < 0 || i >= count()) return false;
    m_entries[i] = entry;
    return true;
  }
  const std::vector<Entry>& entries() const { return m_entries; }

 private:
  std::vector<Entry> m_entries;
};

class IStringValue : public ValueList<WideString, IStringValue> {};
class IBooleanValue : public ValueList<bool, IBooleanValue> {};
class IIntegerValue : public ValueList<int, IIntegerValue> {};
class IChoiceListValue : public ValueList<int, IChoiceListValue> {};

// Addresses of pictures: absolute paths, paths below a library's texture folder, or those of
// embedded pictures. These stay with the value until another address is set, so an asset can be
// written again even where they couldn't be extracted, or where their files are gone.
class IUriValue : public IStringValue {
 public:
  std::unique_ptr<IValue> clone() const override { return std::make_unique<IUriValue>(*this); }

  using IStringValue::get;
  bool get(UTF8String& address, int i) const;
  bool set(const WideString& address, int i) override;

  std::shared_ptr<const Picture> embedded(int i) const;  // null for other addresses
  void setEmbedded(std::shared_ptr<const Picture> picture, int i);
  void setExtracted(const WideString& path, int i);  // the embedded picture is now also that file

 private:
  struct Kept {
    WideString address;  // the entry for which it is kept
    std::shared_ptr<const Picture> picture;
  };
  void keep(const WideString& address, std::shared_ptr<const Picture> picture, int i);

  std::vector<Kept> m_pictures;  // by entry; may be shorter
};

enum Unit : int {
  kNoUnit = 0,
  kMeter = 8193,
  kKilometer = 8201,
  kCentimeter = 8205,
  kMillimeter = 8206,
  kInch = 8214,
  kFoot = 8215,
  kYard = 8221,
  kMile = 8225
};

class IScalarValue : public ValueList<double, IScalarValue> {
 public:
  int unit() const { return m_unit; }
  void setUnit(int unit) { m_unit = unit; }  // converts nothing

 private:
  int m_unit = kNoUnit;
};

using Color = std::array<double, 4>;  // red, green, blue as displayed, and alpha

class IColorValue : public ValueList<Color, IColorValue> {
 public:
  bool hasAlpha() const { return m_hasAlpha; }
  void setHasAlpha(bool hasAlpha) { m_hasAlpha = hasAlpha; }

 private:
  bool m_hasAlpha = false;
};

}  // namespace tremvale::platform::assets
