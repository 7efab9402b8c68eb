// A plug-in for the tests: declares a service and is its own main library.
#include "krPlugin/Service.h"

namespace {

int sStarts = 0;

struct Sample : krPlugin::Service {
  using Service::Service;
  krString::IString getServiceType() const override { return u"sample"; }
};

}  // namespace

extern "C" {

const char* getPluginProxyName() { return SAMPLE_NAME; }

bool installPluginServices(krPlugin::PluginProxy* proxy) {
  return (new Sample(u"from plug-in", proxy))->registerService();
}

bool initializePlugin() { return ++sStarts > 1; }  // fails at first

int getStarts() { return sStarts; }
}
