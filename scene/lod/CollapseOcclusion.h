#pragma once

#include "scene/lod/LodGroup.h"
#include "scene/lod/MergedSubgraphLoader.h"

// Carries baked occlusion over to the node that has merged some groups. New files "AOC-0001" and so
// on go to the working directory, and the node's appearance names them.
namespace krScene {

// Cuts the patches out of the groups' textures and packs them into one of at most 2048 by 2048.
// Their domains are those of the surfaces, which must be loaded, or else of the finest meshes.
// After a failure the node is as it was.
bool retainAmbientOcclusionTextures(LodGroup& merged,
                                    const kr::vector<kr::Reference<LodGroup>>& groups,
                                    bool useSurfaces);

// Writes one file of vertex values for each level, from those of the originals, which must be
// loaded. Meshes without values are open. True if any level got a file.
bool retainPolygonsAmbientOcclusionData(LodGroup& merged, const MergedSubgraphLoader& loader);

// That of the group's texture, or of its first level's values; empty without occlusion.
krString::IString firstOcclusionFile(const LodGroup& group);
void removeOcclusion(LodGroup& group);  // the files stay

}  // namespace krScene
