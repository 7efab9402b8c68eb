/*
 * Wraps a narrow or wide string in an entity that can be held by reference and stored in TPF
 * packets. shared_cstring and shared_istring carry the value with its comparisons, dump and
 * storing; identifier, label and text build on the wide one and add their own packet layout. The
 * text is set by a constructor or by readDataFromTPF(), and the other public methods leave it
 * alone. The free functions store strings without an entity, or a label or text together with its
 * reference.
 */
#pragma once

#include "krString/IString.h"
#include "modelbase/entity/entity.h"

// Texts as entities, so that several owners can share one. They never change.
namespace krModelDefn {

class shared_cstring : public entity {
 public:
  shared_cstring() = default;
  explicit shared_cstring(const krString::CString& value) : m_value(value) {}
  explicit shared_cstring(const char* value) : m_value(value) {}

  bool isEmpty() const { return m_value.isEmpty(); }
  const char* asChar() const { return m_value.asChar(); }
  // The reference is to the member, so it holds only as long as the entity does.
  const krString::CString& asString() const { return m_value; }

  // Comparisons take plain strings; for another entity, pass its asString().
  bool operator==(const krString::CString& other) const { return m_value == other; }
  bool operator==(const char* other) const { return m_value == other; }
  bool operator<(const krString::CString& other) const { return m_value < other; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 private:
  krString::CString m_value;
};

// Narrow text that comes in is taken to be in the locale's encoding.
class shared_istring : public entity {
 public:
  using CString = krString::CString;
  using IString = krString::IString;

  bool isEmpty() const { return m_value.isEmpty(); }
  const char16_t* asWChar() const { return m_value.asWChar(); }
  const char* asMultibyte() const { return m_value.asMultibyte(); }
  const char* asUTF8() const { return m_value.asUTF8(); }
  const IString& asIString() const { return m_value; }
  // The same as asIString(), under the name that shared_cstring uses and that writeV1() calls.
  const IString& asString() const { return m_value; }

  bool operator==(const IString& other) const { return m_value == other; }
  bool operator==(const CString& other) const { return *this == other.asChar(); }
  // Builds a wide copy on each call, so to look for one narrow text among many entities, make an
  // IString once and compare with that.
  bool operator==(const char* other) const { return m_value == widened(other); }
  bool operator<(const IString& other) const { return m_value < other; }

  // Names with "_" and something more at their end.
  static IString append_(const IString& name, int number);
  // The other forms turn their arguments into text and end up here.
  static IString append_(const IString& name, const char* suffix);
  static IString append_(const IString& name, void* address);
  static IString append_(const char* name, int number) { return append_(widened(name), number); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  // Protected like the others, so wide text exists only as a derived type. Leaves the text empty
  // for readDataFromTPF() to fill.
  shared_istring() = default;
  explicit shared_istring(const IString& value) : m_value(value) {}
  explicit shared_istring(const CString& value) : m_value(value, krString::kMultibyte) {}
  explicit shared_istring(const char* value) : m_value(widened(value)) {}

  static IString widened(const char* value) { return IString(value, krString::kMultibyte); }

  IString m_value;
};

class identifier : public shared_istring {
 public:
  explicit identifier(const IString& value) : shared_istring(value) {}
  explicit identifier(const char* value) : shared_istring(value) {}

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  // For readTPF(): starts with empty text and does not use the reader. label and text have the
  // same.
  explicit identifier(tpf_read_interface&) {}
};

// A name.
class label : public shared_istring {
 public:
  explicit label(const IString& value) : shared_istring(value) {}
  explicit label(const CString& value) : shared_istring(value) {}
  explicit label(const char* value) : shared_istring(value) {}

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit label(tpf_read_interface&) {}
};

// A description.
class text : public shared_istring {
 public:
  explicit text(const IString& value) : shared_istring(value) {}
  explicit text(const CString& value) : shared_istring(value) {}
  explicit text(const char* value) : shared_istring(value) {}

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit text(tpf_read_interface&) {}
};

// A single blank counts as empty, and so does no label at all.
bool nameIsEmpty(const krString::IString& name);
bool nameIsEmpty(const label* name);

// Plain texts in packets: a sub-packet with the number of bytes and the bytes, wide text as UTF-8.
void writeToTPF(tpf_write_interface& out, const krString::CString& value);
void writeToTPF(tpf_write_interface& out, const krString::IString& value);
// Replaces the whole value, so an empty text in the packet clears it.
void readFromTPF(tpf_read_interface& in, krString::CString& value);
void readFromTPF(tpf_read_interface& in, krString::IString& value);

// The text in place, for older readers, and a reference to its packet. Both may be null.
void writeV1LabelToTPF(tpf_write_interface& out, const kr::Reference<label>& name);
void writeV1TextToTPF(tpf_write_interface& out, const kr::Reference<text>& description);
// May give an entity that others already hold, when the number in the packet is known.
kr::Reference<label> readV1LabelFromTPF(tpf_read_interface& in);
kr::Reference<text> readV1TextFromTPF(tpf_read_interface& in);

}  // namespace krModelDefn
