/*
 * Loads small libraries built for the tests from temporary folders and checks how plug-ins and
 * services deal with good, broken and refused ones. The ServiceManager is one object for the whole
 * program, so what a test registers stays there; the service types "own" and "sample" keep the
 * tests apart.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "krOS/TestFolder.h"
#include "krPlugin/Service.h"

namespace krPlugin {
namespace {

using krString::IString;

// Copies a library that was built for the tests.
void install(const char16_t* name, const IString& path) {
  ASSERT_EQ(krOS::fileCopy(krOS::Filename(SAMPLE_FOLDER, name), path, true).num(), 0);
}

struct Own : Service {
  Own(const IString& name, bool replaceable) : Service(name, replaceable) {}
  IString getServiceType() const override { return u"own"; }
};

TEST(ServiceManager, ReplacesOnlyServicesThatPermitIt) {
  ServiceManager& manager = ServiceManager::getInstance();
  kr::Reference<Own> firm(new Own(u"b", false)), soft(new Own(u"a", true)), a(new Own(u"a", false)),
      b(new Own(u"b", true));
  EXPECT_TRUE(firm->registerService() && soft->registerService() && a->registerService());
  // The old service's permission counts, not the newcomer's: "b" is held by firm, which isn't
  // replaceable.
  EXPECT_FALSE(b->registerService());
  EXPECT_TRUE(firm->registerService());  // once more
  kr::vector<kr::Reference<Service>> services;
  manager.getServices(u"own", services);
  ASSERT_EQ(services.size(), 2);
  EXPECT_TRUE(services[0] == a && services[1] == firm);
  EXPECT_EQ(manager.getService(u"own", u"c"), nullptr);
}

TEST(ServiceManager, LoadsDeclarationLibraries) {
  const krOS::TestFolder folder;
  for (const char16_t* name : {u"libserviceDecl_failing.so", u"libserviceDecl_sample.so"})
    install(name, folder.path(name));
  krOS::writeFile(folder.path(u"serviceDecl_broken.so"), "no library");
  krOS::writeFile(folder.path(u"other.so"), "not looked at");
  ServiceManager& manager = ServiceManager::getInstance();
  // Of the three fitting names only the sample counts: failing throws while it installs, and
  // broken is no library.
  EXPECT_EQ(manager.registerServices(folder.path()), 1);
  Service* const service = manager.getService(u"sample", u"from plug-in");
  ASSERT_TRUE(service && service->isPlugin());

  PluginProxy& proxy = *service->getPluginProxy();
  EXPECT_EQ(proxy.getProxyFor(), u"serviceDecl_sample");
  // The sample's start function fails at its first call. Its counter survives the failed attempt
  // because proxy and main library are the same file, which the proxy keeps loaded; so the second
  // call counts 2 and succeeds.
  EXPECT_FALSE(proxy.getMainPlugin());
  EXPECT_FALSE(proxy.getError().isEmpty());
  const auto main = proxy.getMainPlugin();
  ASSERT_TRUE(main);
  EXPECT_EQ(proxy.getMainPlugin(), main);
  // Still 2, as the third getMainPlugin() returned the kept library without another start.
  EXPECT_EQ(reinterpret_cast<int (*)()>(main->getSymbol(u"getStarts"))(), 2);
  EXPECT_EQ(main->getSymbol(u"none"), nullptr);
}

TEST(PluginProxy, TellsWhatTheMainPluginThrows) {
  const krOS::TestFolder folder;
  // x.so names "failing" as its main library, so a copy must lie beside it as failing.so.
  for (const char16_t* name : {u"x.so", u"failing.so"})
    install(u"libserviceDecl_failing.so", folder.path(name));
  PluginProxy proxy(folder.path(u"x.so"));
  EXPECT_FALSE(proxy.getMainPlugin());
  EXPECT_NE(proxy.getError().find(u"no licence"), IString::npos);
}

TEST(Plugin, RefusesLibrariesFromUnsafePlaces) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"x.so");
  install(u"libserviceDecl_outside.so", path);
  EXPECT_TRUE(Plugin(path).isLoaded());
  EXPECT_FALSE(Plugin(u"x.so").isLoaded());
  EXPECT_FALSE(PluginProxy(path).getMainPlugin());  // names a library in another folder
  const char* const name = path.asMultibyte();
  chmod(name, 0777);
  EXPECT_FALSE(Plugin(path).isLoaded());
  chmod(name, 0755);
  const krOS::TestFolder open;
  const IString link = open.path(u"x.so");
  ASSERT_EQ(symlink(name, link.asMultibyte()), 0);
  EXPECT_TRUE(Plugin(link).isLoaded());
  // The library and its own folder are unchanged; the link's folder alone now causes the refusal.
  chmod(open.path().asMultibyte(), 0777);
  const Plugin refused(link);
  EXPECT_FALSE(refused.isLoaded());
  EXPECT_FALSE(refused.getError().isEmpty());
}

struct Listener {
  int calls = 0;
  void gone(Plugin*) { ++calls; }
};

TEST(Plugin, TellsOfItsEnd) {
  Listener listener;
  {
    // Nothing is loaded from this path, yet the signal has to come. The listener stands outside
    // the block because it must outlive the plug-in.
    Plugin plugin(u"/none");
    plugin.getDestroySignal().addCallback(
        new krRTB::FunctionArgMember<Plugin*, Listener>(&listener, &Listener::gone));
  }
  EXPECT_EQ(listener.calls, 1);
}

}  // namespace
}  // namespace krPlugin
