#include "modelbase/model/model_registry.h"

#include "krOS/AppOutput.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_read_model.h"

namespace krModelDefn {

using krString::IString;

namespace {

IString pathOf(const model* parent, const IString& name) {
  IString path = name;
  if (parent) parent->file.expandFilename(name, path);
  return path;
}

bool isFileOfAParent(const model* parent, const IString& path) {
  const ioPackageFileEntry* const entry = parent ? parent->file.getPackageEntry(path) : nullptr;
  for (const model* m = parent; m; m = m->getModelParent()) {
    const IString location = m->file.getModelLocation();
    if (entry ? entry == m->file.getPackageEntry(location) : isSameFile(path, location))
      return true;
  }
  return false;
}

bool isTooDeep(const model* parent) {
  return parent && parent->assembly.countLevelsAbove() >= model_assembly::kMostLevels;
}

// A few small files that name each other could be loaded in millions of orders.
bool isTooLarge(const model* parent) {
  constexpr int kMostModels = 100'000;
  return parent && parent->getAssemblySize() >= kMostModels;
}

kr::Reference<model> reportFailure(const IString& name) {
  krOS::AppOutput::getInstance().error("Failed to load model: %S\n", name);
  return nullptr;
}

}  // namespace

kr::Reference<model> model_registry_default_loader(const model* parent, const IString& name) {
  const IString path = pathOf(parent, name);
  if (path.isEmpty()) return nullptr;
  kr::Reference<model> result;
  if (!parent || !model_file::isFilenameInPackage(path)) {
    result = kr::Reference(new tpf_read_model(path))->readModel(parent);
  } else if (tpf_read_model* const reader = parent->file.getTPFReader()) {
    result = reader->readModelFromPackage(parent, model_file::entryName(path));
  }
  return result ? result : reportFailure(path);
}

// Never destroyed, as models in other libraries' static objects may go later.
model_registry& model_registry::getInstance() {
  static model_registry& registry = *new model_registry;
  return registry;
}

void model_registry::registerModel(model* m) {
  {
    const krThread::Lock lock(m_mutex);
    m_models.insert(m);
  }
  modelRegistered.send(m);
}

void model_registry::deregisterModel(model* m) {
  const krThread::Lock lock(m_mutex);
  m_models.eraseMatching(m);
}

int model_registry::numModels() const {
  const krThread::Lock lock(m_mutex);
  return m_models.size();
}

persistent_entity* model_registry::findEntity(const krOS::Uuid& id) const {
  const krThread::Lock lock(m_mutex);
  for (const model* m : m_models)
    if (persistent_entity* const handle = m->uuid.getEntity(id)) return handle;
  return nullptr;
}

kr::Reference<model> model_registry::readModel(const model* parent, const IString& name) const {
  const IString path = pathOf(parent, name);
  if (isTooDeep(parent) || isTooLarge(parent) || isFileOfAParent(parent, path))
    return reportFailure(path);
  return m_loader(parent, name);
}

void model_registry::registerModelLoader(loader function) {
  m_loader = function ? function : model_registry_default_loader;
}

}  // namespace krModelDefn
