// Says what a host gets that differs from what the libraries' own tests get.
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <random>

#include "kr/vector.h"
#include "krLinear/operations.h"
#include "limits.h"
#include "tremvale/assets/IAssetLibraryManager.h"

namespace {

// Products and sums in one step leave a rest of what is zero.
bool parallelVectorsHaveNoNormal() {
  // The fixed seed repeats the same vectors in each run with the same standard library.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anywhere(-300, 300);
  for (int i = 0; i < 1000; ++i) {
    const krLinear::Vector v(anywhere(random), anywhere(random), anywhere(random));
    // Doubling is exact, so the two products in each component round alike and cancel to zero. A
    // fused step rounds just one of them.
    if (krLinear::Normal(krLinear::cross(v, v * 2)).isValid()) return false;
  }
  return true;
}

bool librariesUseOurTolerance() {
  // The segment is 0.02 long, a fifth of this tolerance, so the check holds if no hit is found.
  // The value stays set for the checks after this one.
  krLinear::epsilonTol = 0.1;  // longer than the segment
  double t, s;
  bool single;
  return !krLinear::doesRayIntersectLineSegment({0, 0}, {1, 0}, {1, -0.01}, {1, 0.01}, t, s, single,
                                                0);
}

bool singletonsAreSingle() {
  // Written through the header, read back in limits.cpp: a second instance there would still hold
  // 0.
  Limits::instance().parts = 7;
  return partsAllowed() == 7;
}

bool materialsAreThere() {
  auto& manager = *tremvale::platform::assets::GetIAssetLibraryManager();
  manager.initialize();
  for (const auto& location : manager.libraryLocations())
    if (manager.loadLibrary(location.path)) return true;
  return false;
}

bool debugBuildsCheckIndices() {
#ifndef NDEBUG
  // The child makes the bad access, and the parent wants it killed by a signal. If fork() fails,
  // status stays 0 and the check fails.
  if (const pid_t child = fork()) {
    int status = 0;
    return waitpid(child, &status, 0) == child && WIFSIGNALED(status);
  }
  std::fclose(stderr);
  const kr::vector<int> three{1, 2, 3};
  // Index 3 is one past the end. Where nothing stops the child, it exits normally and the check
  // fails.
  _exit(three[3]);
#endif
  return true;
}

}  // namespace

int main() {
  const struct {
    const char* what;
    bool holds;
  } checks[] = {
      {"parallel vectors have no normal", parallelVectorsHaveNoNormal()},
      {"the libraries use our tolerance", librariesUseOurTolerance()},
      {"singletons are single", singletonsAreSingle()},
      {"the materials are there", materialsAreThere()},
      {"debug builds check indices", debugBuildsCheckIndices()},
  };
  int failures = 0;
  for (const auto& check : checks)
    if (!check.holds) std::printf("Not so: %s\n", check.what), ++failures;
  // The exit status is the number of failed checks, so 0 means that all of them hold.
  return failures;
}
