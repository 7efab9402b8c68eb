#pragma once

#include <functional>

#include "kr/ReferenceCount.h"
#include "krRTB/Signal.h"
#include "krString/IString.h"

namespace krPlugin {

// A loaded library. Loading runs its code, so it must be named by its full path, and neither file
// nor folder may be open for everyone to write.
class Plugin : public kr::ReferenceCount {
 public:
  explicit Plugin(const krString::IString& path);
  ~Plugin() override;  // sends the destroy signal before it releases the library

  bool isLoaded() const { return m_library; }
  virtual krString::IString getError() const { return m_error; }  // why it isn't

  void* getSymbol(const krString::IString& name) const;  // null when absent
  // Runs code of the library. What it throws ends here, as its type may go with the library: then
  // the result is false and getError() tells the text.
  bool run(const std::function<bool()>& code);
  const krString::IString& getName() const { return m_path; }
  krRTB::SignalArg<Plugin*>& getDestroySignal() { return m_destroySignal; }

 protected:
  krString::IString m_error;

 private:
  friend class PluginProxy;

  const krString::IString m_path;
  void* m_library = nullptr;
  void (*m_uninitialize)() = nullptr;
  krRTB::SignalArg<Plugin*> m_destroySignal;
};

// A small library that declares the services of a main one, which is loaded when first needed.
// Both lie in one folder. The declaring library exports
//   const char* getPluginProxyName()                  the main library's name, without a folder
//   bool installPluginServices(krPlugin::PluginProxy*)  makes and registers the services
// and the main one, if it wants to,
//   bool initializePlugin()      false: it can't be used
//   void uninitializePlugin()    called before it is released
class PluginProxy : public Plugin {
 public:
  explicit PluginProxy(const krString::IString& path);

  kr::Reference<Plugin> getMainPlugin();  // null on failure; the next call tries again
  const krString::IString& getProxyFor() const { return m_proxyFor; }

 private:
  krString::IString m_proxyFor;
  kr::Reference<Plugin> m_main;
};

}  // namespace krPlugin
