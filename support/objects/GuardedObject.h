#pragma once

#include "kr/small_vector.h"
#include "krString/IString.h"

namespace krSupport {

// A marker that pins the objects it is registered with. It removes itself before it ends.
class Guard {
 public:
  Guard() = default;
  Guard(const Guard&) = default;
  Guard& operator=(const Guard&) = default;

  virtual const krString::IString& getGuardType() const = 0;

 protected:
  virtual ~Guard() = default;
};

// Knows its guards, in the order of adding, without keeping them alive. Takes no lock: classes
// that several threads share override the operations.
class GuardedObject {
 public:
  GuardedObject() = default;
  GuardedObject(const GuardedObject&) = default;
  GuardedObject& operator=(const GuardedObject&) = default;
  virtual ~GuardedObject() = default;

  virtual bool addGuard(Guard* guard);     // false if it is one already
  virtual bool removeGuard(Guard* guard);  // false if it is none
  virtual bool hasGuard(Guard* guard);
  virtual int getGuardCount() const;
  virtual Guard* getGuard(int index);  // null outside the list

 private:
  kr::small_vector<Guard*> m_guards;
};

}  // namespace krSupport
