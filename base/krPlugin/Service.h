#pragma once

#include "kr/map.h"
#include "kr/vector.h"
#include "krPlugin/Plugin.h"

namespace krPlugin {

// Something that the program can do, found by type and name. It may come from a plug-in.
class Service : public kr::ReferenceCount {
 public:
  Service(const krString::IString& name, bool overridePermission)
      : m_name(name), m_replaceable(overridePermission) {}
  Service(const krString::IString& name, PluginProxy* proxy) : m_name(name), m_proxy(proxy) {}

  virtual bool registerService();  // false when another one has the name and keeps it
  virtual krString::IString getServiceType() const = 0;

  const krString::IString& getName() const { return m_name; }
  bool isReplaceable() const { return m_replaceable; }
  bool isPlugin() const { return m_proxy; }
  PluginProxy* getPluginProxy() const { return m_proxy; }

 private:
  const krString::IString m_name;
  const bool m_replaceable = false;
  PluginProxy* const m_proxy = nullptr;  // the service manager keeps it
};

class ServiceManager {
 public:
  static ServiceManager& getInstance();

  // Loads the libraries "serviceDecl_*.so" (or "libserviceDecl_*.so") of a folder in the order of
  // their names and lets them register their services. Returns how many did.
  int registerServices(const krString::IString& folder);
  int registerServices();  // of "plugins" in the installation folder

  // A service takes the place of another of its type and name only if that one is replaceable.
  bool addService(Service* service);
  Service* getService(const krString::IString& type, const krString::IString& name) const;
  void getServices(const krString::IString& type, kr::vector<kr::Reference<Service>>& out) const;

 private:
  ServiceManager() = default;

  using Group = kr::map<krString::IString, kr::Reference<Service>>;

  kr::map<krString::IString, Group> m_services;        // by type and name
  kr::vector<kr::Reference<PluginProxy>> m_libraries;  // for good, as the services' code is theirs
};

}  // namespace krPlugin
