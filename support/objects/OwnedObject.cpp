/*
 * Keeps an object's owners and tells them when it becomes dirty. The plain class hands its work to
 * the owner list; the synchronizable one takes the object's mutex and then calls the plain
 * version. The holder may lock that mutex again, so an owner can add or remove owners from within
 * its call.
 */
#include "support/objects/OwnedObject.h"

#include <vector>

namespace krSupport {

int OwnedObject::getOwnerCount() const { return m_owners.size(); }
bool OwnedObject::addOwner(Owner* owner) { return m_owners.add(owner); }
bool OwnedObject::removeOwner(Owner* owner) { return m_owners.remove(owner); }
bool OwnedObject::hasOwner(Owner* owner) { return m_owners.contains(owner); }

Owner* OwnedObject::getOwner(int index) const {
  return index >= 0 && index < m_owners.size() ? m_owners.inOrder()[index] : nullptr;
}

void OwnedObject::dirtyOwners() {
  if (!m_tellsOwners) return;
  if (m_owners.size() == 1) {  // the usual case needs no copy
    // Null can be registered like any owner, but is not called.
    if (Owner* owner = m_owners.inOrder()[0]) owner->onOwnedObjectDirty(this);
    return;
  }
  // The calls may change the list, which ends the use of its span.
  const std::vector<Owner*> owners(m_owners.inOrder().begin(), m_owners.inOrder().end());
  // The place in the copy is usually still the owner's slot, which saves a search. An owner that
  // has left fails the test.
  for (int i = 0; i < std::ssize(owners); ++i)
    if (owners[i] && m_owners.contains(owners[i], i)) owners[i]->onOwnedObjectDirty(this);
}

int SynchronizableOwnedObject::getOwnerCount() const {
  const krThread::Lock lock(getMutex());
  return OwnedObject::getOwnerCount();
}

bool SynchronizableOwnedObject::addOwner(Owner* owner) {
  const krThread::Lock lock(getMutex());
  return OwnedObject::addOwner(owner);
}

bool SynchronizableOwnedObject::removeOwner(Owner* owner) {
  const krThread::Lock lock(getMutex());
  return OwnedObject::removeOwner(owner);
}

bool SynchronizableOwnedObject::hasOwner(Owner* owner) {
  const krThread::Lock lock(getMutex());
  return OwnedObject::hasOwner(owner);
}

Owner* SynchronizableOwnedObject::getOwner(int index) const {
  const krThread::Lock lock(getMutex());
  return OwnedObject::getOwner(index);
}

void SynchronizableOwnedObject::dirtyOwners() {
  const krThread::Lock lock(getMutex());
  OwnedObject::dirtyOwners();
}

}  // namespace krSupport
