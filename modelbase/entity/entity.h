#pragma once

#include "kr/ReferenceCount.h"
#include "krRTB/Signal.h"
#include "krString/CString.h"
#include "modelbase/entity/modification.h"

namespace krModelDefn {

class dump_file;
class geometric_representation_item;
class label;
class tpf_read_interface;
class tpf_write_interface;
class traversal_base;

// The root of everything in a model: counted, with signals for its changes and its end, and able
// to dump, store and walk itself. An entity and those connected to it belong to one thread at a
// time.
//
// It may be a virtual base, so compare entities only as `const entity*`.
class entity : public kr::ReferenceCount {
 public:
  ~entity() override;
  entity(const entity&) = delete;
  entity& operator=(const entity&) = delete;

  virtual const label* getName() const { return nullptr; }
  // The item itself if it is one; a cast from a virtual base is slow.
  virtual geometric_representation_item* asGeometricItem() { return nullptr; }

  virtual void sendMessage(appearance_modification& change) const;
  virtual void sendMessage(value_modification& change) const;
  // Pass a part's change on as this entity's own.
  virtual void resendMessage(appearance_modification& cause) const;
  virtual void resendMessage(value_modification& cause) const;

  // Writes the heading; false if the entity is in the file already, and then nothing may follow.
  // `name` is the entity's role in its owner, or null.
  virtual bool dump(dump_file& file, int level, const char* name) const;

  // One packet. With a reference, others can refer to it, and it is written only once.
  virtual void writeTPF(tpf_write_interface& out, bool withReference) const;
  // Each class calls its base's and adds one sub-packet.
  virtual void writeDataToTPF(tpf_write_interface& out) const;
  virtual bool readDataFromTPF(tpf_read_interface& in);

  // Each hands entities to `traverse`: what this one is built from, what it contains, and what is
  // assembled below it.
  virtual void traverse_internal(traversal_base&) {}
  virtual void traverse_container(traversal_base&) {}
  virtual void traverse_assembly(traversal_base&) {}
  // Pushes or pops the entity's transform; false if it has none.
  virtual bool traverse_xform(traversal_base&, bool /*entering*/) { return false; }

  int getStepID() const { return stepID; }
  void setStepID(int id) { stepID = id; }

  void getTypeName(krString::CString& name) const;  // "class krModelDefn::label"
  krString::CString getTypeName() const;

  // The slots that pass changes on.
  void entityValueModified(value_modification& change) { resendMessage(change); }
  void entityAppearanceModified(appearance_modification& change) { resendMessage(change); }

  void sendEntityAttributeAssignment(const entity* newPart) const;

 protected:
  entity();

  // What a setter does last.
  void sendChange(value_modification_type type) const;
  void sendChange(appearance_modification_type type) const;
  void sendMembership(const entity* item, bool added) const;

  // Both take null. Disconnecting ends all connections made with these two or with listenTo; for
  // what is held in a member, `part` is the better choice.
  void connectSignals(const entity* part);
  void disconnectSignals(const entity* part);

  // Connects a member function of this object, until it dies or stops listening.
  template <class Self, class... Arguments>
  void listenTo(krRTB::Signal<Arguments...>& signal, void (Self::*slot)(Arguments...)) {
    signal.addCallback(new own_slot<Self, Arguments...>(dynamic_cast<Self*>(this), slot),
                       signalClient);
  }
  void stopListeningTo(krRTB::SignalBase& signal) { signal.disconnectInstance(this); }

 private:
  // Known by the address of its entity, which need not be that of the whole object.
  template <class Self, class... Arguments>
  class own_slot : public krRTB::Function<Arguments...> {
   public:
    own_slot(Self* self, void (Self::*slot)(Arguments...)) : m_self(self), m_slot(slot) {}
    bool isInstance(void* object) override { return static_cast<entity*>(m_self) == object; }
    void call(Arguments... arguments) override { (m_self->*m_slot)(arguments...); }

   private:
    Self* m_self;
    void (Self::*m_slot)(Arguments...);
  };

  int stepID = 0;  // first, to fill the gap behind the count

 public:
  // While its end is sent, the object is no more than a plain entity.
  mutable krRTB::SignalArg<entity*> destroySignal;
  mutable krRTB::SignalArg<value_modification&> valueSignal;
  mutable krRTB::SignalArg<appearance_modification&> appearanceSignal;
  mutable krRTB::SignalClient signalClient;
};

int number_of_active_entities();
void decrement_active_entities();  // for an entity that lives as long as the process

// "class a::b" for the name in a class's type_info; any other text stays as it is.
void demangle_cpp_typeid_name(krString::CString& out, const char* name);

}  // namespace krModelDefn
