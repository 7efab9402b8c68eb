/*
 * Bakes occlusion into textures, with one work item for a surface. An item builds its TexelGrid in
 * prepare, offers the grid's points as a SampleArray, and in finish writes the texture and frees
 * the grid. The textures are filled with white first, so that surfaces which fail a check, and
 * items without valid texels, keep that value.
 */
#include "occlusion/computeTextures.h"

#include <optional>

#include "krOS/StopWatch.h"
#include "occlusion/TaskBatcher.h"
#include "occlusion/TexelGrid.h"

namespace krOcclusion {
namespace {

// The grid is some thirty times as large as the texture, so it lives only while it is sampled.
class SurfaceTaskObject : public SampleArrayTaskObject {
 public:
  SurfaceTaskObject(SampleContext& context, const Surface& surface, TexelGrid::Bitmap& texture)
      : SampleArrayTaskObject(context),
        m_surface(surface),
        m_texture(texture),
        m_numTexels(int(texture.area())) {}

  // Known from the texture's size before there is a grid, whereas workDone is 0 until prepare has
  // counted the valid texels.
  int numItems() const override { return m_numTexels; }
  double workDone() const override { return m_validTexels; }

  void prepare() override {
    m_grid.emplace(m_surface, m_texture.xSize(), m_texture.ySize(), m_context.options());
    // The array refers to points of the grid, which therefore has to live until finish.
    m_array = m_grid->samples();
    m_validTexels = m_grid->countValidTexels();
  }

  void finish() override {
    bool closedU = false, closedV = false;
    if (m_surface.nurbs()) m_surface.getForm(closedU, closedV);
    // Set before writeTexture, so that its filter can tell which sides join. For a mesh both stay
    // open.
    m_texture.setWrap(closedU, closedV);
    if (m_validTexels > 0) m_grid->writeTexture(m_texture, m_context.options().filterSize);
    m_grid.reset();
  }

 private:
  const Surface& m_surface;
  TexelGrid::Bitmap& m_texture;
  const int m_numTexels;
  std::optional<TexelGrid> m_grid;
  int m_validTexels = 0;
};

}  // namespace

void computeTextures(const Options& options, const Octree* octree,
                     const kr::vector<Surface>& surfaces, TextureSet& textures,
                     krUtil::Progress* progress) {
  // Leaves before initialize, so that the texture set stays as it was.
  if (!octree || octree->isEmpty() || surfaces.isEmpty()) return;
  krOS::StopWatch watch;
  watch.start();
  textures.initialize(options.useChordLength, 255);
  SampleContext context(numBakeThreads(), options, *octree);
  WorkItems items;
  for (int i = 0; i < std::min(surfaces.size(), textures.size()); ++i) {
    const Surface& surface = surfaces[i];
    if (!hasArea(surface.textureDomain(options.useMeshUvRange))) continue;
    if (!surface.nurbs() && !surface.mesh->getNormals()) continue;
    if (textures.getTexture(i).area() == 0) continue;
    // Faces share the curves of their edges, whose boxes threads would else make at the same time.
    if (surface.face) nq_box(surface.face);
    // The items keep references, so neither the surfaces nor the images behind getTexture may move
    // before runItems returns.
    items.push_back(std::make_unique<SurfaceTaskObject>(context, surface, textures.getTexture(i)));
  }
  runItems(std::move(items), context.options().numSamples, progress);
  debugChannel().print("Occlusion texture: %.0f seconds.\n", watch.clear());
}

}  // namespace krOcclusion
