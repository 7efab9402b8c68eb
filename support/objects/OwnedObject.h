#pragma once

#include "krString/IString.h"
#include "support/objects/OwnerList.h"
#include "support/objects/Synchronizable.h"

namespace krSupport {

class OwnedObject;

// Is told when an object that it has registered with becomes dirty. The object doesn't notice
// the owner's end: an owner removes itself first.
class Owner {
 public:
  Owner() = default;
  Owner(const Owner&) = default;
  Owner& operator=(const Owner&) = default;

  virtual const krString::IString& getOwnerType() const = 0;

 protected:
  friend OwnedObject;

  virtual ~Owner() = default;
  virtual void onOwnedObjectDirty(OwnedObject*) {}
};

// Knows its owners, without keeping them alive. Copies start with the same owners. Takes no lock.
class OwnedObject {
 public:
  OwnedObject() = default;
  OwnedObject(const OwnedObject&) = default;
  OwnedObject& operator=(const OwnedObject&) = default;

  virtual const krString::IString& getOwnedObjectType() const = 0;

  virtual int getOwnerCount() const;
  virtual bool addOwner(Owner* owner);     // false if it is one already
  virtual bool removeOwner(Owner* owner);  // false if it is none
  virtual bool hasOwner(Owner* owner);
  virtual Owner* getOwner(int index) const;  // null outside the list

  // Calls the owners, the oldest first. They may add and remove owners meanwhile: those that
  // leave or come are not called.
  virtual void dirtyOwners();
  void setDirtyOwners(bool on) { m_tellsOwners = on; }  // while off, dirtyOwners does nothing

 protected:
  virtual ~OwnedObject() = default;

 private:
  OwnerList m_owners;
  bool m_tellsOwners = true;
};

// The same for any thread. Owners are called while the object's mutex is held.
class SynchronizableOwnedObject : public OwnedObject, public krThread::Synchronizable {
 public:
  int getOwnerCount() const override;
  bool addOwner(Owner* owner) override;
  bool removeOwner(Owner* owner) override;
  bool hasOwner(Owner* owner) override;
  Owner* getOwner(int index) const override;
  void dirtyOwners() override;
};

}  // namespace krSupport
