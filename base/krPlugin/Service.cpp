/*
 * Keeps services in a table by type and name, and fills it from plug-in libraries.
 * registerServices() loads each fitting file of a folder and calls its install function, which
 * makes services that come back through registerService() to addService().
 */
#include "krPlugin/Service.h"

#include "krOS/AppMain.h"
#include "krOS/AppOutput.h"
#include "krOS/File.h"

namespace krPlugin {

using krString::IString;

namespace {

bool declaresServices(const krOS::Filename& file) {
  IString name = file.basename();
  if (name.find(u"lib") == 0) name.erase(0, 3);
  return name.find(u"serviceDecl_") == 0 && file.baseSuffix() == u"so";
}

}  // namespace

bool Service::registerService() { return ServiceManager::getInstance().addService(this); }

ServiceManager& ServiceManager::getInstance() {
  // Never deleted, so the services and the libraries with their code outlast the destruction of
  // static objects at exit.
  static ServiceManager& manager = *new ServiceManager;
  return manager;
}

int ServiceManager::registerServices() {
  return registerServices(
      krOS::Filename::join(krOS::AppMain::getInstance().getBaseLocation(), u"plugins"));
}

int ServiceManager::registerServices(const IString& folder) {
  int loaded = 0;
  krOS::DirectoryIterator at(folder);
  for (at.next(); at.valid(); at.next()) {
    if (at.onDirectory()) at.prune();
    if (!at.onFile() || !declaresServices(at.getName())) continue;
    const kr::Reference<PluginProxy> library(new PluginProxy(at.getName()));
    const auto install =
        reinterpret_cast<bool (*)(PluginProxy*)>(library->getSymbol(u"installPluginServices"));
    // Kept before the install function runs: it may register a service and then fail, and that
    // service still needs the library's code and proxy.
    if (install) m_libraries.append(library);
    // A library that returns false without an exception isn't counted, but isn't reported either.
    if (install && library->run([&] { return install(library.get()); }))
      ++loaded;
    else if (!install || !library->getError().isEmpty())
      krOS::AppOutput::getInstance().error("Cannot load the plug-in %S: %S\n", at.getName(),
                                           library->getError());
  }
  return loaded;
}

bool ServiceManager::addService(Service* service) {
  // The brackets make an empty place for a new name, so a null place means that nobody holds it.
  // Assigning takes a reference and lets go of the former service.
  kr::Reference<Service>& place = m_services[service->getServiceType()][service->getName()];
  if (place && place != service && !place->isReplaceable()) return false;
  place = service;
  return true;
}

// The table keeps ownership; whoever needs the service beyond a replacement must hold a reference
// of its own.
Service* ServiceManager::getService(const IString& type, const IString& name) const {
  const auto group = m_services.find(type);
  if (group == m_services.end()) return nullptr;
  const auto service = group->second.find(name);
  return service == group->second.end() ? nullptr : service->second.get();
}

void ServiceManager::getServices(const IString& type,
                                 kr::vector<kr::Reference<Service>>& out) const {
  out.clear();
  const auto group = m_services.find(type);
  if (group == m_services.end()) return;
  for (const auto& entry : group->second) out.append(entry.second);
}

}  // namespace krPlugin
