#pragma once

#include <optional>

#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/core/Topology.h"

// For the sources of Topology: the steps that all its operations are made of.
namespace krModeling::CNetTopo {

// An Annotator that costs nothing where nobody would see the annotations.
class Topology::Operation {
 public:
  explicit Operation(Topology& topology) {
    if (topology.getAnnotator() || topology.annotationSignal.isConnected())
      m_annotator.emplace(topology);
  }

  template <class Kind, class... Arguments>
  void annotate(const Arguments&... arguments) {
    if (m_annotator) m_annotator->add(new Kind(arguments...));
  }

 private:
  std::optional<Annotator> m_annotator;
};

// Undo needs only the value from before the transaction, so a field is saved once in each. This and
// set() are inlined by force, since a network takes dozens of them for each face; compilers begin
// to call them as soon as the bulletins grow.
template <class Owner, class T>
[[gnu::always_inline]] inline void Topology::store(Owner& owner, T& field,
                                                   std::type_identity_t<T> value) {
  Transaction* transaction = getCurrentTransaction();
  if (owner.stamp != m_history.serial()) owner.stamp = m_history.serial(), owner.saved = 0;
  const auto offset = reinterpret_cast<char*>(&field) - reinterpret_cast<char*>(&owner);
  const int bit = 1 << offset / 8;
  if (owner.saved & bit) {
    field = std::move(value);
    return;
  }
  transaction->edit(field, std::move(value));
  owner.saved |= bit;
}

template <class Record, class T>
[[gnu::always_inline]] inline void Topology::set(Record* record, T& field,
                                                 std::type_identity_t<T> value, ModType type) {
  store(*record, field, std::move(value));
  modifiedSignal.send(*this, EntityHandle(record), type);
}

template <class T>
T* Topology::create() {
  Operation operation(*this);
  auto& all = std::get<EntityList<T>>(m_lists);
  T* record = all.allocate();
  getCurrentTransaction()->lifeBulletin<false>(all).add(record);
  // Before this transaction nothing leads to it, so it has no values worth saving.
  record->stamp = m_history.serial();
  record->saved = 0xffff;
  modifiedSignal.send(*this, EntityHandle(record), kModCreated);

  store(all, all.count, all.count + 1);
  if (!all.first) store(all, all.first, record);
  T* first = all.first;
  T* last = first == record ? record : first->prev;
  set(record, record->prev, last);
  set(record, record->next, first);
  if (first != record) {
    set(last, last->next, record);
    set(first, first->prev, record);
  }
  operation.annotate<AllocEntityAnnotation>(EntityHandle(record));
  return record;
}

template <class T>
void Topology::destroy(T* record) {
  auto& all = std::get<EntityList<T>>(m_lists);
  T *prev = record->prev, *next = record->next;
  set(prev, prev->next, next);
  set(next, next->prev, prev);
  if (all.first == record) store(all, all.first, next == record ? nullptr : next);
  store(all, all.count, all.count - 1);
  modifiedSignal.send(*this, EntityHandle(record), kModDeleted);
  getCurrentTransaction()->lifeBulletin<true>(all).add(record);
}

}  // namespace krModeling::CNetTopo
