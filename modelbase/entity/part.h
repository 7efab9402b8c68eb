#pragma once

#include <type_traits>
#include <utility>

#include "kr/vector.h"
#include "modelbase/entity/entity.h"

namespace krModelDefn {

// Which changes of a part its owner passes on as its own.
enum class forwarding { none, values, appearance, both };

// The connections of an owner to one of its parts. Nothing but end() ends them.
class part_connections {
 public:
  // Each takes the place of the connection that there was to the same signal.
  void forward(const entity& part, const entity& owner, forwarding what);
  void listen(const entity& part, krRTB::Function<value_modification&>* slot);
  void listen(const entity& part, krRTB::Function<appearance_modification&>* slot);
  void end(const entity& part);

 private:
  krRTB::Connection* m_values = nullptr;
  krRTB::Connection* m_appearance = nullptr;
};

// A member in which an entity holds another, or null, and hears of its changes. Each has
// connections of its own, so an owner may hold one entity in two roles.
//
//   m_point.set(*this, point);                             // changes are passed on
//   m_point.replace(*this, point, &line::pointModified);   // value changes go to that slot
//
// A slot takes a value_modification& or an appearance_modification&, and takes the place of
// forwarding for that kind.
template <class T, forwarding kForwarding = forwarding::both>
class part {
 public:
  part() = default;
  template <class Owner, class... Slots>
  part(Owner& owner, kr::Reference<T> held, Slots... slots) {
    set(owner, std::move(held), slots...);
  }
  part(part&& other) noexcept { *this = std::move(other); }
  part& operator=(part&& other) noexcept {
    m_held.swap(other.m_held);
    std::swap(m_connections, other.m_connections);
    return *this;
  }
  ~part() { hold(nullptr); }

  // Holds without listening, as objects do that were read from a file.
  void hold(kr::Reference<T> held) {
    if (m_held) m_connections.end(*m_held);
    m_held = std::move(held);
  }
  // Begins to listen to what is held.
  template <class Owner, class... Slots>
  void connect(Owner& owner, Slots... slots) {
    if (!m_held) return;
    m_connections.forward(*m_held, owner, kForwarding);
    (listen(owner, slots), ...);
  }
  template <class Owner, class... Slots>
  void set(Owner& owner, kr::Reference<T> held, Slots... slots) {
    hold(std::move(held));
    connect(owner, slots...);
  }
  // Sets, and announces the new part as an attribute assignment.
  template <class Owner, class... Slots>
  void replace(Owner& owner, kr::Reference<T> held, Slots... slots) {
    set(owner, std::move(held), slots...);
    owner.sendEntityAttributeAssignment(get());
  }

  T* get() const { return m_held.get(); }
  T* operator->() const { return m_held.operator->(); }
  T& operator*() const { return *m_held; }
  explicit operator bool() const { return static_cast<bool>(m_held); }
  const kr::Reference<T>& reference() const { return m_held; }

 private:
  template <class Owner, class Slot, class Change>
  class slot_call : public krRTB::Function<Change&> {
   public:
    slot_call(Owner& owner, Slot slot) : m_owner(owner), m_slot(slot) {}
    void call(Change& change) override { (m_owner.*m_slot)(change); }

   private:
    Owner& m_owner;
    Slot m_slot;
  };

  template <class Owner, class Slot>
  void listen(Owner& owner, Slot slot) {
    using Change = std::conditional_t<std::is_invocable_v<Slot, Owner&, value_modification&>,
                                      value_modification, appearance_modification>;
    m_connections.listen(*m_held, new slot_call<Owner, Slot, Change>(owner, slot));
  }

  kr::Reference<T> m_held;
  part_connections m_connections;
};

}  // namespace krModelDefn

template <class T, krModelDefn::forwarding kForwarding>
inline constexpr bool kr::relocatable<krModelDefn::part<T, kForwarding>> = true;

namespace krModelDefn {

// Parts in a row. An element is changed through its own `set` or `replace`.
template <class T, forwarding kForwarding = forwarding::both>
class part_list {
 public:
  using element = part<T, kForwarding>;

  template <class Owner, class... Slots>
  void append(Owner& owner, kr::Reference<T> held, Slots... slots) {
    m_parts.reserve(2);  // most lists of a large model have one part, and growing begins with eight
    m_parts.append(element(owner, std::move(held), slots...));
  }
  void erase(int i) { m_parts.erase(m_parts.begin() + i); }
  void clear() { m_parts.clear(); }
  void reserve(int count) { m_parts.reserve(count); }

  int size() const { return m_parts.size(); }
  bool isEmpty() const { return m_parts.isEmpty(); }
  int find(const T* wanted) const {  // -1 for none
    for (int i = 0; i < size(); ++i)
      if (m_parts[i].get() == wanted) return i;
    return -1;
  }

  element& operator[](int i) { return m_parts[i]; }
  const element& operator[](int i) const { return m_parts[i]; }
  element* begin() { return m_parts.begin(); }
  element* end() { return m_parts.end(); }
  const element* begin() const { return m_parts.begin(); }
  const element* end() const { return m_parts.end(); }

 private:
  kr::vector<element> m_parts;
};

}  // namespace krModelDefn
