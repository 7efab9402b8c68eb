#include "occlusion/TexelGrid.h"

#include <optional>

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/flattening/ChordLength.h"
#include "geometry/mesh/flattening/GridParameterization.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "image/ImageConvert.h"
#include "image/ImageFilter.h"
#include "image/ImageMask.h"
#include "krLinear/operations.h"
#include "occlusion/UvCoverage.h"

namespace krOcclusion {

using krGeom::PointMesh;
using krLinear::PointFlt;
using krLinear::Range2d;
using krLinear::VectorFlt;

namespace {

constexpr int kChordsPerSpan = 8;
constexpr float kUnreached = FLT_MAX;  // the uv of a texel that is not on the surface

// Finds the mesh above or below points of the surface that it stands for.
class MeshProbe {
 public:
  MeshProbe(const krGeom::CompactMesh& mesh, const Octree& octree)
      : m_tracer(octree.octree(), octree.tris(), &mesh) {
    m_tracer.setFindNearestHit(true);
    krLinear::Range3d box;
    mesh.getBoundingBox(box);
    m_reach = 0.01f * float(distance(box.min, box.max));  // the coarsest tessellation's deviation
  }

  // Rays start a little behind the point, so as to find a mesh that it lies on.
  std::optional<PointFlt> find(const PointFlt& point, const VectorFlt& normal) {
    std::optional<PointFlt> found;
    double nearest = m_reach;
    for (const VectorFlt& direction : {-normal, normal}) {
      const PointFlt start = point - direction * (0.1f * m_reach);
      if (!m_tracer.intersect(start, krLinear::Vector(direction))) continue;
      if (m_tracer.intersectionDist() >= nearest) continue;
      nearest = m_tracer.intersectionDist();
      found = start + direction * float(nearest);
    }
    return found;
  }

 private:
  krGeom::RayTracer m_tracer;
  float m_reach;
};

}  // namespace

TexelGrid::TexelGrid(const Surface& surface, int width, int height, const Options& options)
    : m_points(width, height), m_mask(width, height) {
  const Range2d domain = surface.textureDomain(options.useMeshUvRange);
  if (surface.nurbs() && options.useChordLength)
    spreadByChordLength(surface, domain);
  else
    createUniformParameterization(m_points, PointMesh::UVsName, domain, getSampleOffset());
  sampleSurface(surface, domain);
  if (!surface.nurbs() && countValidTexels() == 0) sampleTriangles(surface, domain);
  // Points of a mere mesh lie on it already, and those beside it have no normal to sample with.
  if (surface.nurbs() && surface.mesh && surface.meshOctree && !surface.meshOctree->isEmpty())
    fitOntoMesh(surface, domain, options);
  m_points.deleteUVs();

  meshTransform(m_points, surface.transform);
  for (int i = 0; i < m_points.getNumVertices(); ++i)
    if (!m_mask.pixels()[i]) m_points.getNormals()[i] = {};
  m_points.allocAttributes(valueAttrName(), 1);
  dumpDebugImage("trimMask", m_mask);
}

void TexelGrid::spreadByChordLength(const Surface& surface, const Range2d& domain) {
  int spansU, spansV;
  surface.getSpans(spansU, spansV);
  krGeom::GridMesh measured(kChordsPerSpan * spansU, kChordsPerSpan * spansV);
  createUniformParameterization(measured, PointMesh::UVsName, domain, 0);
  surface.sample(measured, false, nullptr);
  meshTransform(measured, surface.transform);
  krGeom::ChordLengthParameterization chords;
  chords.measureChordLengths(measured, domain);

  krGeom::MeshAttributes& uvs = *m_points.allocAttributes(PointMesh::UVsName, 2);
  std::fill_n(uvs.asFloat(), 2 * uvs.getNumElements(), kUnreached);
  chords.invertChordLengthMapping(m_mask.xSize(), m_mask.ySize(), getSampleOffset(), uvs);
}

void TexelGrid::sampleSurface(const Surface& surface, const Range2d& domain) {
  std::vector<int> unreached;
  for (int i = 0; i < m_points.getNumVertices(); ++i) {
    if (m_points.getUVs()[i].u != kUnreached) continue;
    unreached.push_back(i);
    m_points.getUVs()[i].set(domain.min.x, domain.min.y);  // anything that can be evaluated
  }
  krGeom::BitVector valid;
  m_points.allocNormalArray();
  surface.sample(m_points, true, &valid);
  for (int i = 0; i < m_points.getNumVertices(); ++i)
    m_mask.pixels()[i] = valid.isBitSet(i) ? 255 : 0;
  for (int i : unreached) {
    m_mask.pixels()[i] = 0;
    m_points.getUVs()[i].u = kUnreached;
  }
}

// For a mesh that passes between the centres of all texels, as a narrow ring does: the middle of a
// triangle stands for the texel that it lies in.
void TexelGrid::sampleTriangles(const Surface& surface, const Range2d& domain) {
  const krGeom::CompactMesh& mesh = *surface.mesh;
  const auto texelOf = [&](double value, int axis, int texels) {
    const double texel = (value - domain.min[axis]) / domain.size()[axis] * texels;
    return texel > 0 ? int(std::min<double>(texel, texels - 1)) : 0;
  };
  for (int triangle = 0; triangle < mesh.getNumTriangles(); ++triangle) {
    krLinear::Point middle;
    VectorFlt normal(0, 0, 0);
    double u = 0, v = 0;
    for (const int corner : mesh.getTriangles()[triangle].vertices) {
      middle += mesh.getVertices()[corner].asPoint().asVector() / 3;
      normal += VectorFlt(mesh.getNormals()[corner]);
      u += mesh.getUVs()[corner].u / 3;
      v += mesh.getUVs()[corner].v / 3;
    }
    if (!(normal.length() > 0)) continue;
    normal /= surface.reverseNormals ? -normal.length() : normal.length();
    const int i = texelOf(v, 1, m_mask.ySize()) * m_mask.xSize() + texelOf(u, 0, m_mask.xSize());
    m_points.getVertices()[i].set(middle.x, middle.y, middle.z);
    m_points.getNormals()[i] = {normal.x, normal.y, normal.z};
    m_mask.pixels()[i] = 255;
  }
}

// Moves the points onto the mesh: along their normals where these meet it, else to its nearest
// point if that is within half a filter.
void TexelGrid::fitOntoMesh(const Surface& surface, const Range2d& domain, const Options& options) {
  const krGeom::CompactMesh& mesh = *surface.mesh;
  const auto halfFootprint = [&](double extent, int texels) {
    return float(extent * options.filterSize * 0.5 / std::max(2 * texels - 2, 1));
  };
  const UvCoverage coverage(mesh, {halfFootprint(domain.size().x, m_mask.xSize()),
                                   halfFootprint(domain.size().y, m_mask.ySize())});
  MeshProbe probe(mesh, *surface.meshOctree);
  const krGeom::MeshClosestPoint closest(mesh, surface.meshOctree->octree(),
                                         surface.meshOctree->tris());

  for (int i = 0; i < m_points.getNumVertices(); ++i) {
    unsigned char& mask = m_mask.pixels()[i];
    const krGeom::MeshUV uv = m_points.getUVs()[i];
    if (uv.u == kUnreached || (!mask && !options.sampleCulling)) continue;
    krGeom::MeshVertex& point = m_points.getVertices()[i];
    if (const auto hit = probe.find(point, m_points.getNormals()[i])) {
      point = {hit->x, hit->y, hit->z};
      continue;
    }
    const bool isBeside = coverage.overlaps({uv.u, uv.v});
    if (options.sampleCulling) mask = isBeside ? 255 : 0;
    krGeom::MeshCoord place;
    if (isBeside) closest.compute(point.asPoint(), &place);
    if (!place.valid()) continue;
    const krLinear::Point nearest = place.evaluate(mesh.getVertices(), mesh.getTriangles());
    point.set(nearest.x, nearest.y, nearest.z);
  }
}

SampleArray TexelGrid::samples() {
  return {.count = m_points.getNumVertices(),
          .period = std::min(m_mask.xSize(), m_mask.ySize()),
          .vertices = m_points.getVertices(),
          .normals = m_points.getNormals(),
          .values = m_points.getAttributes(valueAttrName())->asFloat(),
          .shown = m_mask.pixels()};
}

int TexelGrid::countValidTexels() const {
  return int(m_mask.area() - std::count(m_mask.pixels(), m_mask.pixels() + m_mask.area(), 0));
}

// Normalized convolution: the blurred values, which are 0 off the mask, over the blurred mask.
void TexelGrid::writeTexture(Bitmap& texture, int filterSize) {
  krImage::TypedImage<float> values;
  values.bind(samples().values, m_mask.xSize(), m_mask.ySize(), false);
  dumpDebugImage("trimBlack", m_mask);
  imageConvert(values, texture);
  dumpDebugImage("rawOcclusion", texture);
  if (countValidTexels() == 0) return;  // none is seen

  // In floats: at the rim of the blur bytes would be 1 or 2 over 3, which is then carried outwards.
  krImage::TypedImage<float> sums, shares(m_mask.xSize(), m_mask.ySize());
  imageBlur(values, sums, filterSize, false, false);
  for (std::int64_t i = 0; i < shares.area(); ++i) shares.pixels()[i] = m_mask.pixels()[i] != 0;
  imageBlur(shares, shares, filterSize, false, false);
  Bitmap blurred(m_mask.xSize(), m_mask.ySize()), weights(m_mask.xSize(), m_mask.ySize());
  imageConvert(sums, blurred);
  dumpDebugImage("blurredOcclusion", blurred);
  imageConvert(shares, weights);
  dumpDebugImage("blurredMask", weights);
  for (std::int64_t i = 0; i < blurred.area(); ++i) {
    if (!weights.pixels()[i]) continue;
    const float open = std::clamp(sums.pixels()[i] / shares.pixels()[i], 0.0f, 1.0f);
    blurred.pixels()[i] = static_cast<unsigned char>(255 * open + 0.5f);
  }
  dumpDebugImage("normalizedOcclusion", blurred);
  imageInterpolate(weights, blurred);
  dumpDebugImage("interpolated", blurred);
  std::copy_n(blurred.pixels(), blurred.area(), texture.pixels());
}

}  // namespace krOcclusion
