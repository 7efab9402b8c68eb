/*
 * Connects an owner to the value and appearance signals of a part, with at most one connection to
 * each. forward() hangs in a resender that calls the owner's resendMessage(), and listen() puts a
 * given slot in its place. Callers must pass the part that the connections were made to, as it is
 * the one asked to drop them.
 */
#include "modelbase/entity/part.h"

namespace krModelDefn {
namespace {

template <class Change>
class resender : public krRTB::Function<Change&> {
 public:
  explicit resender(const entity& owner) : m_owner(owner) {}
  void call(Change& change) override { m_owner.resendMessage(change); }

 private:
  const entity& m_owner;
};

}  // namespace

// Touches only the signals named by what: with none, connections made before stay.
void part_connections::forward(const entity& part, const entity& owner, forwarding what) {
  if (what == forwarding::values || what == forwarding::both)
    listen(part, new resender<value_modification>(owner));
  if (what == forwarding::appearance || what == forwarding::both)
    listen(part, new resender<appearance_modification>(owner));
}

void part_connections::listen(const entity& part, krRTB::Function<value_modification&>* slot) {
  part.valueSignal.disconnect(std::exchange(m_values, nullptr));
  m_values = part.valueSignal.addCallback(slot);
}

void part_connections::listen(const entity& part, krRTB::Function<appearance_modification&>* slot) {
  part.appearanceSignal.disconnect(std::exchange(m_appearance, nullptr));
  m_appearance = part.appearanceSignal.addCallback(slot);
}

void part_connections::end(const entity& part) {
  part.valueSignal.disconnect(std::exchange(m_values, nullptr));
  part.appearanceSignal.disconnect(std::exchange(m_appearance, nullptr));
}

}  // namespace krModelDefn
