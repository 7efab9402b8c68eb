/*
 * Binds material parameters to constants and textures, and colour balances to their two terms. A
 * shared template keeps, saves and reads both parts of a pair. Assignments can nest, since an
 * assignment's texture may have a balance whose terms are assignments again. Both the search below
 * an assignment and the forwarding of changes are therefore built to cope with terms that are
 * shared.
 */
#include "modelbase/material/assignment.h"

#include "kr/unordered_map.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

template <class First, class Second>
bool appearance_pair<First, Second>::dumpPair(dump_file& file, int level, const char* role,
                                              const char* firstRole, const char* secondRole) const {
  if (!entity::dump(file, level, role)) return false;
  file.dumpPart(m_first.get(), level + 1, firstRole);
  file.dumpPart(m_second.get(), level + 1, secondRole);
  return true;
}

template <class First, class Second>
void appearance_pair<First, Second>::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  // Both parts are written even when null, because the reader tells them apart only by their
  // order.
  out.writePart(m_first.get());
  out.writePart(m_second.get());
}

template <class First, class Second>
bool appearance_pair<First, Second>::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_first.set(*this, in.readReference<First>());
  m_second.set(*this, in.readReference<Second>());
  return true;
}

// The members are defined only in this file, so each pair that others use must be instantiated
// here.
template class appearance_pair<rgb_channel, texture_colour_channel>;
template class appearance_pair<constant_value_channel, texture_value_channel>;
template class appearance_pair<colour_assignment, colour_assignment>;

void colour_assignment::setColour(const kr::Reference<colour_channel>& source) {
  // The pointer has the type of another overload, which is chosen, so this does not call itself. A
  // null source fails both casts.
  if (auto* constant = dynamic_cast<rgb_channel*>(source.get())) setColour(constant);
  if (auto* texture = dynamic_cast<texture_colour_channel*>(source.get())) setTexture(texture);
}

// Walks down with a list instead of recursion, so deep nesting costs no stack. The start is not
// marked as seen, so an assignment that contains itself is found as well.
bool colour_assignment::references(const colour_assignment* other) const {
  kr::vector<const colour_assignment*> waiting{this};
  kr::unordered_set<const colour_assignment*> seen;
  while (!waiting.isEmpty()) {
    const texture_colour_channel* texture = waiting.back()->getTexture();
    waiting.eraseBack();
    const colour_balance* balance = texture ? texture->getColourBalance() : nullptr;
    if (!balance) continue;
    for (const colour_assignment* term : {balance->getRGBAmult(), balance->getRGBAoffset()}) {
      if (term == other) return true;
      // Each term is entered once. Without this, shared terms would be walked again on every way
      // to them, and a loop would never end.
      if (term && seen.insert(term).second) waiting.append(term);
    }
  }
  return false;
}

void colour_assignment::readTPF(tpf_read_interface& in) { in.defineAndRead(new colour_assignment); }

void value_assignment::setValue(const kr::Reference<value_channel>& source) {
  if (auto* constant = dynamic_cast<constant_value_channel*>(source.get())) setValue(constant);
  if (auto* texture = dynamic_cast<texture_value_channel*>(source.get())) setTexture(texture);
}

void value_assignment::readTPF(tpf_read_interface& in) { in.defineAndRead(new value_assignment); }

// A file may hold balances within balances that share their terms. Then a change, such as that of a
// picture's name, would climb from the innermost by 2^100 ways.
void colour_balance::takeTerms(const kr::Reference<colour_assignment>& factor,
                               const kr::Reference<colour_assignment>& offset) {
  const auto hasTexture = [](const auto& term) { return term && term->getTexture(); };
  m_first.hold(factor);
  m_second.hold(offset);
  // A term without a texture has no balance below it, so changes that are passed on come from one
  // level down at most and the ways cannot multiply.
  if (hasTexture(factor) || hasTexture(offset)) return;
  m_first.connect(*this);
  m_second.connect(*this);
}

bool colour_balance::readDataFromTPF(tpf_read_interface& in) {
  if (!appearance_pair::readDataFromTPF(in)) return false;
  // The base class has just set both parts by its general rule. Taking them again applies the
  // stricter one for textured terms to balances from files.
  takeTerms(m_first.reference(), m_second.reference());
  return true;
}

void colour_balance::readTPF(tpf_read_interface& in) { in.defineAndRead(new colour_balance); }

}  // namespace krModelDefn
