#include "tessellation/surface/TessSurfaceTovra.h"

#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"
#include "tessellation/curve/splineWrapper.h"
#include "tessellation/surface/QuadTreeCleanup.h"
#include "tessellation/surface/QuadTreeMesher.h"
#include "tessellation/surface/QuadTreeSubdivision.h"

namespace krTess {

bool TessSurfaceTovra::createQuadTree(kr::vector<double>& uKnots, kr::vector<double>& vKnots,
                                      kr::vector<int>& uMults, kr::vector<int>& vMults) {
  KR_CHECK(m_allocator);
  const krNQ::nqCompactSurface& surface = getSurface();
  surface.setReallyRational(kEqualWeightsTol);
  getSurfaceBreaks(surface, 0, uKnots, uMults);
  getSurfaceBreaks(surface, 1, vKnots, vMults);
  m_allocator->clear();
  m_root = nullptr;
  const auto hasLength = [](const kr::vector<double>& knots) {
    return knots.size() >= 2 && std::isfinite(knots.back() - knots.front());
  };
  if (!hasLength(uKnots) || !hasLength(vKnots)) return false;

  m_root = subdivideSurface(surface, getTessProperties(), getFlipNorm(),
                            {{{uKnots, uMults}, {vKnots, vMults}}}, *m_allocator);
  consolidateQuadTree(m_root);
  assignCornerSamples(m_root, m_root->getUVBBox(), *m_allocator);
  reconcileSeamsAndPoles(m_root);
  return true;
}

bool TessSurfaceTovra::compute() {
  krOS::StopWatch watch;
  watch.start();
  SurfaceQuadAllocator allocator(1000);
  provideAllocator(&allocator);
  kr::vector<double> uKnots, vKnots;
  kr::vector<int> uMults, vMults;
  const bool built = createQuadTree(uKnots, vKnots, uMults, vMults);
  const double treeSeconds = watch.check();
  if (built && triangulate() && getTessProperties().getGenerateStrips())
    buildTriangleStrips(getMesh());
  const double seconds = watch.stop();

  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  output(2, "    Surface tessellation elapsed time: %s\n", output.elapsed(seconds));
  output(2, "      quad tree construction: %s\n", output.elapsed(treeSeconds));
  output(2, "      triangulation: %s\n", output.elapsed(seconds - treeSeconds));
  output(2, "    %d samples and %d quads\n", allocator.getNumSamples(), allocator.getNumQuads());
  m_allocator = nullptr;
  m_root = nullptr;
  return built;
}

bool TessSurfaceTovra::triangulate() {
  const krNQ::nqCompactSurface& surface = getSurface();
  const SurfaceContext context = borrowContext(surface);
  const FaceSurface face{&surface, context.get(), domainOf(surface), getFlipNorm()};
  std::optional<double> deviation;
  if (promisesDeviation(getTessProperties(), *m_root))
    deviation = getTessProperties().getChordalDeviation();
  return meshQuadTree(m_root, *m_allocator, face, deviation, *getMesh());
}

}  // namespace krTess
