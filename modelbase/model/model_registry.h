#pragma once

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "krOS/Uuid.h"
#include "krRTB/Signal.h"
#include "krString/IString.h"
#include "krThread/Mutex.h"

namespace krModelDefn {

class model;
class persistent_entity;

// Reads the TPF file or package entry of that name, which may be relative to the parent's file.
kr::Reference<model> model_registry_default_loader(const model* parent,
                                                   const krString::IString& name);

// All models of the process, none of them held. Models may come and go on any thread.
class model_registry {
 public:
  using loader = kr::Reference<model> (*)(const model* parent, const krString::IString& name);

  static model_registry& getInstance();

  int numModels() const;
  persistent_entity* findEntity(const krOS::Uuid& id) const;  // in any model; null for none

  // Loads an external model. Null also for the file of `parent` or of one of its parents, since
  // models that show each other would be loaded without end, below more than 100 parents, and
  // where the assembly has 100,000 models in memory.
  kr::Reference<model> readModel(const model* parent, const krString::IString& name) const;
  void registerModelLoader(loader function);  // null: the default one

  krRTB::SignalArg<model*> modelRegistered;  // sent by the model's constructor

 private:
  friend class model;
  friend class model_registry_iterator;

  model_registry() = default;
  void registerModel(model* m);
  void deregisterModel(model* m);

  mutable krThread::Mutex m_mutex;
  kr::unordered_set<model*> m_models;
  loader m_loader = model_registry_default_loader;
};

// Takes no lock: no model may come or go meanwhile.
class model_registry_iterator {
 public:
  model_registry_iterator() { reset(); }
  virtual ~model_registry_iterator() = default;

  void reset() { m_position = models().begin(); }
  bool valid() const { return m_position != models().end(); }
  void next() { ++m_position; }
  model* getModel() const { return *m_position; }

 private:
  static const kr::unordered_set<model*>& models() {
    return model_registry::getInstance().m_models;
  }

  kr::unordered_set<model*>::const_iterator m_position;
};

}  // namespace krModelDefn
