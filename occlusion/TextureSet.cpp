/*
 * Picks a width and height in texels for the textures of surfaces. The occluders' box gives a
 * scale in texels for a unit of length, a coarse probe of a surface gives its two lengths, and
 * their products with the scale are cut to the limits on side and aspect. The sizes replace
 * m_resolutions and their sum goes to m_totalTexels, from which relativeSize takes its shares, so
 * computeResolutions has to run first.
 */
#include "occlusion/TextureSet.h"

#include <numbers>

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/flattening/ChordLength.h"
#include "geometry/mesh/flattening/GridParameterization.h"
#include "geometry/mesh/measuring/MeshMeasures.h"

namespace krOcclusion {
namespace {

constexpr int kShortestSide = 6, kLongestSide = 2048, kLargestAspect = 100;
constexpr int kProbeSide = 8;  // points; sizes need not be exact

struct Lengths {
  float u = 0, v = 0;
};

float areaOfWalls(const krGeom::BoundingBox& box) {
  const krLinear::VectorFlt d = box.halfDiagonal() * 2.0f;
  return box.isValid() ? 2 * (d.x * d.y + d.y * d.z + d.x * d.z) : 0;
}

// Texels for a unit of length.
float computeTextureScale(const krGeom::BoundingBox& box, float factor) {
  // The scale squared times the area is factor times 1024 squared. A box without walls gives 0,
  // which leaves textures at their shortest sides.
  const float area = areaOfWalls(box);
  return area > 0 ? std::sqrt(factor) * 1024 / std::sqrt(area) : 0;
}

Lengths measure(const Surface& surface, bool useMeshUvRange) {
  const krLinear::Range2d domain = surface.textureDomain(useMeshUvRange);
  if (!hasArea(domain)) return {};
  krGeom::GridMesh probe(kProbeSide, kProbeSide);
  createUniformParameterization(probe, krGeom::PointMesh::UVsName, domain, 0);
  krGeom::BitVector valid;
  surface.sample(probe, false, surface.nurbs() ? nullptr : &valid);
  // Moved before it is measured, so that the lengths are in the space of the occluders, as the
  // scale is.
  meshTransform(probe, surface.transform);

  Lengths lengths;
  if (surface.nurbs()) {
    measureMaximumChordLengths(probe, lengths.u, lengths.v);
  } else {
    krGeom::BoundingBox box;
    meshBoundingBox(probe, &valid, box);
    // A cube of side 1 has walls of 6, so u is about 2.45; v follows from the proportions of the
    // uv domain.
    lengths.u = std::sqrt(areaOfWalls(box));
    lengths.v = lengths.u * float(domain.size().y / domain.size().x);
  }
  return lengths;
}

// A number of texels as an int, also if it is no number or too large for one.
int atLeast(int least, float texels) {
  return texels > least ? int(std::min(texels, 1e9f)) : least;
}

void limit(int& side, int& other) {
  // 1000 by 6 becomes 600 by 6. With the aspect cut first, the other side keeps 20 texels or more
  // when the longer one shrinks to 2048.
  if (side / other > kLargestAspect) side = other * kLargestAspect;
  if (side <= kLongestSide || side < other) return;
  other = int(float(other) * kLongestSide / float(side));
  side = kLongestSide;
}

}  // namespace

void TextureSet::computeResolutions(const kr::vector<Surface>& surfaces,
                                    const krGeom::BoundingBox& occluders, float factor,
                                    bool useMeshUvRange) {
  const float scale = computeTextureScale(occluders, factor);
  const int shortest = atLeast(kShortestSide, std::sqrt(factor) * m_minTileWidth);
  // Untrimmed surfaces may reach far beyond the scene: once around it is the most that counts.
  const float longest = 2 * std::numbers::pi_v<float> * occluders.halfDiagonal().length();
  const auto texels = [&](float length) {
    return atLeast(shortest, (length > longest ? longest / 2 : length) * scale);
  };
  m_resolutions.clear();
  m_totalTexels = 0;
  for (const Surface& surface : surfaces) {
    const Lengths lengths = measure(surface, useMeshUvRange);
    int width = texels(lengths.u), height = texels(lengths.v);
    limit(width, height);
    limit(height, width);
    m_resolutions.append({0, 0, width, height});
    // With sides up to 2048 the product fits an int; the sum over the surfaces is kept in 64 bits.
    m_totalTexels += width * height;
  }
}

double TextureSet::relativeSize(int i) const {
  return double(m_resolutions[i].width) * m_resolutions[i].height / double(m_totalTexels);
}

}  // namespace krOcclusion
