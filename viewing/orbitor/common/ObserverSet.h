#pragma once

#include <set>

namespace Orbitor {

// Distinct borrowed observers, told in the order of their addresses. Any of them may be added or
// removed during a notification.
template <class Observer>
class ObserverSet {
 public:
  // False for null.
  bool Add(Observer* observer) {
    if (observer) m_observers.insert(observer);
    return observer != nullptr;
  }
  void Remove(Observer* observer) { m_observers.erase(observer); }

  // The arguments are copies, since an observer may change what they came from.
  template <class Method, class... Arguments>
  void Notify(Method method, Arguments... arguments) const {
    NotifyUntil([&](Observer& observer) {
      (observer.*method)(arguments...);
      return false;
    });
  }

  // Calls `handle(observer)` until that answers true, and says whether it did.
  template <class Handle>
  bool NotifyUntil(Handle handle) const {
    for (auto next = m_observers.begin(); next != m_observers.end();) {
      Observer* observer = *next;
      if (handle(*observer)) return true;
      next = m_observers.upper_bound(observer);
    }
    return false;
  }

 private:
  std::set<Observer*> m_observers;
};

}  // namespace Orbitor
