/*
 * Opens shared libraries and, through a small declaring one, the main one behind it. The Plugin
 * constructor reports a refusal by an error text and a null library, so callers ask isLoaded()
 * first. PluginProxy learns the main library's name when it is built; getMainPlugin() later finds,
 * loads and starts that one, and keeps it after a successful start.
 */
#include "krPlugin/Plugin.h"

#include <dlfcn.h>
#include <sys/stat.h>

#include <cstdlib>
#include <exception>

#include "krOS/File.h"
#include "krOS/errors.h"
#include "krUtil/Error.h"

namespace krPlugin {

using krOS::Filename;
using krString::CString;
using krString::IString;

namespace {

// Also true if stat fails: what can't be examined is refused like a file with mode 0777.
bool isOpenToAll(const Filename& path) {
  struct stat info;
  return stat(krOS::systemPath(path.getPath()).asChar(), &info) != 0 || info.st_mode & S_IWOTH;
}

template <class Function>
Function* find(const Plugin& plugin, const char16_t* name) {
  return reinterpret_cast<Function*>(plugin.getSymbol(name));
}

}  // namespace

Plugin::Plugin(const IString& path) : m_path(path) {
  if (!Filename(path).isAbsolute()) {
    m_error.format("%S: a plug-in needs its full path", path);
    return;
  }
  char* const real = realpath(krOS::systemPath(path).asChar(), nullptr);  // links followed
  if (!real) {
    m_error.format("%S: %S", path, krOS::getLastWin32ErrorMessage());
    return;
  }
  const Filename target(IString(real, krString::kMultibyte));
  // The folder of the given path counts as well as the target's, since whoever can write there can
  // swap a link. RTLD_NOW makes missing functions fail here and not in a later call; RTLD_LOCAL
  // keeps equal export names of several libraries apart.
  if (isOpenToAll(target) || isOpenToAll(target.dirname()) || isOpenToAll(Filename(path).dirname()))
    m_error.format("%S: not loaded, since everyone may change it", path);
  else if (!(m_library = dlopen(real, RTLD_NOW | RTLD_LOCAL)))
    m_error.assign(dlerror(), krString::kMultibyte);
  std::free(real);
}

Plugin::~Plugin() {
  // The library goes last: listeners and the uninitialize function may still need its code.
  m_destroySignal.send(this);
  if (m_uninitialize) m_uninitialize();
  if (m_library) dlclose(m_library);
}

void* Plugin::getSymbol(const IString& name) const {
  return m_library ? dlsym(m_library, name.asMultibyte()) : nullptr;
}

// A plain false from the code leaves m_error as it was, so the caller can tell it from an
// exception.
bool Plugin::run(const std::function<bool()>& code) {
  const auto fail = [this](const char* text) {
    m_error.format("%S: %s", m_path, text);
    return false;
  };
  try {
    return code();
  } catch (const std::exception& error) {
    return fail(error.what());
  } catch (const krUtil::Error& error) {
    return fail(error.message());
  } catch (...) {
    return fail("the plug-in failed");
  }
}

PluginProxy::PluginProxy(const IString& path) : Plugin(path) {
  if (const auto name = find<const char*()>(*this, u"getPluginProxyName"))
    m_proxyFor.assign(name(), krString::kMultibyte);
}

kr::Reference<Plugin> PluginProxy::getMainPlugin() {
  if (m_main) return m_main;
  // "../x" differs from its basename "x" and is refused, which keeps the search in this folder.
  if (m_proxyFor.isEmpty() || Filename(m_proxyFor).basename() != m_proxyFor ||
      m_proxyFor == u"..") {
    m_error.format("%S: not the name of a plug-in: %S", getName(), m_proxyFor);
    return nullptr;
  }
  const IString folder = Filename(getName()).dirname().getPath();
  IString path = Filename::join(folder, m_proxyFor);
  // For "a" this tries "a", "a.so" and "liba.so". The last isn't looked for here: if it is
  // missing, Plugin reports the error.
  for (const char16_t* pattern : {u"%S.so", u"lib%S.so"}) {
    if (krOS::doesFileExist(path)) break;
    IString file;
    file.format(pattern, m_proxyFor);
    path = Filename::join(folder, file);
  }

  kr::Reference<Plugin> plugin(new Plugin(path));
  m_error = plugin->getError();
  if (!plugin->isLoaded()) return nullptr;
  const auto start = find<bool()>(*plugin, u"initializePlugin");
  if (start && !plugin->run(start)) {
    m_error = plugin->getError();
    if (m_error.isEmpty()) m_error.format("%S: the plug-in could not start", path);
    return nullptr;
  }
  // Set only after a successful start, so that a plug-in whose start failed is released without
  // this call.
  plugin->m_uninitialize = find<void()>(*plugin, u"uninitializePlugin");
  m_main = plugin;
  return m_main;
}

}  // namespace krPlugin
