// A plug-in for the tests that throws an exception of its own wherever it is called.
#include <exception>

namespace {

struct NoLicence : std::exception {
  const char* what() const noexcept override { return "no licence"; }
};

}  // namespace

extern "C" {

const char* getPluginProxyName() { return "failing"; }

bool installPluginServices(void*) { throw NoLicence(); }

bool initializePlugin() { throw NoLicence(); }
}
