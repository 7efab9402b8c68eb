// Real CAD parts go into a topology, through its file and back to the kernel. Their meshes are
// measured against those of the parts as they came. Argument: a part of a file's name.
#include <cstdio>
#include <ctime>

#include "krOS/TestFolder.h"
#include "modeldefn/toponet/convert/FromKernel.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/files/TopologyFile.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestShells.h"
#include "tools/RealParts.h"

namespace {

using namespace krModeling::CNetTopo;

krTess::test::Measures measure(nq_shell* shell, double size) {
  krTess::TesselateShell tessellator(shell, krTess::test::adaptive(2e-4 * size, 10));
  tessellator.compute();
  return krTess::test::measure(krTess::test::faceMeshes(tessellator));
}

double percentOff(double value, double expected) {
  return expected ? 100 * (value / expected - 1) : 0;
}

bool comesBack(const real::Part& part, const krString::IString& path) {
  const std::clock_t start = std::clock();
  Topology topology;
  Topology* reread = nullptr;
  if (!convertFromNQ(krNQ::NQSharedHandle(nq_copy(part.shell.get())), topology) ||
      !write(topology, path) || !read(reread, path)) {
    std::printf("%-26s is LOST\n", part.name.c_str());
    return false;
  }
  const kr::Reference<Topology> owner = reread;
  kr::map<Face, nq_face*> faces;
  const auto shell = CNetToNQConverter(*reread, false).convert(faces);
  const double milliseconds = 1e3 * double(std::clock() - start) / CLOCKS_PER_SEC;

  const auto was = measure(part.shell.get(), part.size), is = measure(shell.get(), part.size);
  const double area = percentOff(is.area, was.area);
  const double volume = part.closed ? percentOff(is.volume, was.volume) : 0;
  // Conversion unrolls a face that winds out of its surface's domain, as a thread does. The mesh of
  // the input is wrong there, so the peer has the say.
  const bool isUnrolled = std::abs(percentOff(was.area, part.area)) > 1 &&
                          std::abs(percentOff(is.area, part.area)) < 0.1 &&
                          std::abs(percentOff(is.volume, part.volume)) < 0.1;
  const bool same = (isUnrolled || (std::abs(area) < 0.02 && std::abs(volume) < 0.02)) &&
                    is.emptyMeshes <= was.emptyMeshes &&
                    (!part.closed || is.openEdges <= was.openEdges);
  std::printf("%-26s %6d %+8.3f%% %+8.3f%% %+8.3f%% %+8.3f%% %5d %8.1f %s\n", part.name.c_str(),
              faces.size(), area, volume, percentOff(is.area, part.area),
              percentOff(is.volume, part.volume), part.closed ? is.openEdges : 0, milliseconds,
              same ? "" : "CHANGED");
  std::fflush(stdout);
  return same;
}

}  // namespace

int main(int argc, char** argv) {
  nq_init();
  const krOS::TestFolder folder;
  std::printf("%33s %19s %19s\n", "", "against the input", "against the peer");
  std::printf("%-26s %6s %9s %9s %9s %9s %5s %8s\n", "", "faces", "area", "volume", "area",
              "volume", "open", "ms");
  int parts = 0, changed = 0;
  for (const std::string& path : real::paths()) {
    const std::string name = real::nameOf(path);
    if (argc > 1 && name.find(argv[1]) == std::string::npos) continue;
    for (const real::Part& part : real::load(name))
      ++parts, changed += !comesBack(part, folder.path(u"part"));
  }
  std::printf("%d parts, %d changed\n", parts, changed);
  return changed != 0;
}
