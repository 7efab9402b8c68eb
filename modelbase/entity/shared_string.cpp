/*
 * Writes and reads texts in TPF packets, both plain strings and entities that hold one, and also
 * dumps them and builds names with a suffix. The text itself comes down to a byte count and the
 * bytes. The entities write the data of a base class first and then a sub-packet of their own, and
 * the readers have to take these in the same order. The V1 functions add a reference to the text,
 * so that a shared entity can be found again by its number.
 */
#include "modelbase/entity/shared_string.h"

#include <atomic>

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

using krString::CString;
using krString::IString;

void writeBytes(tpf_write_interface& out, const char* bytes, int count) {
  out.context().writeInt(count);
  if (count > 0) out.context().writeChars(bytes, count);
}

// IString::asUTF8 would keep the narrow text with every name of a model that is saved.
void writeUTF8(tpf_write_interface& out, const IString& value) {
  const IString copy = value;
  // The size less one leaves out the terminating zero, as the reader goes by the count.
  writeBytes(out, copy.asUTF8(), copy.asUTF8StoreSize() - 1);
}

CString readBytes(tpf_read_interface& in) {
  const int count = in.readCount();
  // Made at full length first, so that readChars() has room to write into.
  CString bytes(count, ' ');
  if (count > 0) in.context().readChars(&bytes[0], count);
  return bytes;
}

// A null text is written as an empty one with a null reference, which readV1() turns back into
// null.
template <class T>
void writeV1(tpf_write_interface& out, const T* shared) {
  {
    const sub_packet group(out);
    writeUTF8(out, shared ? shared->asString() : IString());
    out.context().startChunk();
    const no_edit number(out);  // the text tells all
    out.writeReference(shared);
  }
  // Comes after the brace that ends the sub-packet, so the entity's packet follows it instead of
  // lying inside.
  if (shared) shared->writeTPF(out, true);
}

// Takes the entity already known by the number if there is one. Otherwise the text in place makes
// a new one: for number 7 and "abc", a label "abc" is defined as 7, so later packets with 7 can
// share it. Without the chunk there is no number, and each read makes an entity of its own, even
// from empty text.
template <class T>
kr::Reference<T> readV1(tpf_read_interface& in) {
  const sub_packet group(in);
  const CString bytes = readBytes(in);
  const bool hasReference = enterChunk(in);
  const int number = hasReference ? in.context().readReference() : 0;
  if (T* const known = in.getObject<T>(number)) return known;
  if (hasReference && number == 0 && bytes.isEmpty()) return nullptr;
  const kr::Reference<T> made = new T(IString(bytes, krString::kUTF8));
  if (number > 0) in.define<entity>(number, made.get());
  return made;
}

}  // namespace

void writeToTPF(tpf_write_interface& out, const CString& value) {
  const sub_packet group(out);
  writeBytes(out, value.asChar(), value.length());
}

void writeToTPF(tpf_write_interface& out, const IString& value) {
  const sub_packet group(out);
  writeUTF8(out, value);
}

void readFromTPF(tpf_read_interface& in, CString& value) {
  const sub_packet group(in);
  value = readBytes(in);
}

void readFromTPF(tpf_read_interface& in, IString& value) {
  const sub_packet group(in);
  value.assign(readBytes(in), krString::kUTF8);
}

void writeV1LabelToTPF(tpf_write_interface& out, const kr::Reference<label>& name) {
  writeV1(out, name.get());
}

void writeV1TextToTPF(tpf_write_interface& out, const kr::Reference<text>& description) {
  writeV1(out, description.get());
}

kr::Reference<label> readV1LabelFromTPF(tpf_read_interface& in) { return readV1<label>(in); }
kr::Reference<text> readV1TextFromTPF(tpf_read_interface& in) { return readV1<text>(in); }

bool nameIsEmpty(const IString& name) { return name.isEmpty() || name == u" "; }
bool nameIsEmpty(const label* name) { return !name || nameIsEmpty(name->asString()); }

bool shared_cstring::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  shared_cstring = \"%s\"\n", file.spaces(level + 1), asChar());
  return true;
}

void shared_cstring::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  // writeToTPF() opens a second sub-packet inside this one, and the reader has to open the same
  // two.
  const sub_packet group(out);
  writeToTPF(out, m_value);
}

bool shared_cstring::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  readFromTPF(in, m_value);
  return true;
}

IString shared_istring::append_(const IString& name, int number) {
  CString suffix;
  suffix.format("%d", number);
  return append_(name, suffix.asChar());
}

// Makes "bolt_3" of "bolt" and "3"; the suffix is widened from the locale's encoding.
IString shared_istring::append_(const IString& name, const char* suffix) {
  return name + u'_' + widened(suffix);
}

// The form of %p depends on the platform and the address on the run, so do not expect the same
// name again.
IString shared_istring::append_(const IString& name, void* address) {
  CString suffix;
  suffix.format("%p", address);
  return append_(name, suffix.asChar());
}

bool shared_istring::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  shared_istring = \"%s\"\n", file.spaces(level + 1), asMultibyte());
  return true;
}

void shared_istring::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  writeToTPF(out, m_value);
}

bool shared_istring::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  readFromTPF(in, m_value);
  return true;
}

// Older readers know only ASCII identifiers, so one comes first; for other text it is made up.
void identifier::writeDataToTPF(tpf_write_interface& out) const {
  // Counts for the whole process and is atomic, so saves on several threads get different numbers.
  // Writing the same non-ASCII identifier twice gives two made-up names.
  static std::atomic<int> sNumMadeUp = 0;
  CString ascii;
  if (m_value.isAscii())
    m_value.convertToCString(ascii);
  else
    ascii.format("_identifier%d", ++sNumMadeUp);
  {
    const no_edit forOlderReaders(out);
    shared_cstring(ascii).writeDataToTPF(out);
  }

  const sub_packet group(out);
  out.context().startChunk();
  shared_istring::writeDataToTPF(out);
}

bool identifier::readDataFromTPF(tpf_read_interface& in) {
  shared_cstring ascii;
  ascii.readDataFromTPF(in);
  const sub_packet group(in);
  // With the chunk, the full text wins and the ASCII one is dropped; without it, the ASCII is all
  // there is.
  if (enterChunk(in)) return shared_istring::readDataFromTPF(in);
  m_value = widened(ascii.asChar());
  return true;
}

void identifier::readTPF(tpf_read_interface& in) { in.defineAndRead(new identifier(in)); }

void label::writeDataToTPF(tpf_write_interface& out) const {
  shared_istring::writeDataToTPF(out);
  // Carries no data, but the reader takes it in turn, so both sides must keep it.
  emptySubPacket(out);
}

bool label::readDataFromTPF(tpf_read_interface& in) {
  if (!shared_istring::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void label::readTPF(tpf_read_interface& in) { in.defineAndRead(new label(in)); }

void text::writeDataToTPF(tpf_write_interface& out) const {
  shared_istring::writeDataToTPF(out);
  emptySubPacket(out);
}

bool text::readDataFromTPF(tpf_read_interface& in) {
  if (!shared_istring::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void text::readTPF(tpf_read_interface& in) { in.defineAndRead(new text(in)); }

}  // namespace krModelDefn
