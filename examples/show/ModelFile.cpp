// From a model file to scene nodes: the model's surfaces, with those of the files that it names,
// are tessellated twice, and each of its leaves becomes a part with these two levels of detail, or
// several if its faces differ in their looks.
#include <array>
#include <map>

#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "examples/show/show.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_data.h"
#include "modelbase/lod/tessellation_settings.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/model/model.h"
#include "modelbase/model/tovra_mesh.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_node_kinds.h"
#include "modelbase/scene/traverse_mesh_data.h"
#include "modelbase/style/render_info.h"
#include "modelbase/tpf/tpf_read_model.h"
#include "scene/assets/NacreneParameterGroup.h"

namespace show {
namespace {

using namespace krModelDefn;

constexpr double kCentimetre = 0.01;  // in metres

// What a material is made from: its asset if it has one, else its colour.
struct Look {
  NacreneExt::NacreneAssetInstance* asset = nullptr;
  std::array<float, 4> color{0.6f, 0.6f, 0.62f};
  auto operator<=>(const Look&) const = default;
};

Look lookOf(const scene_node& node) {
  const layered_shader* shader = node.getLayeredShader(true);
  if (const surface_material* first = shader ? shader->getFirstShader() : nullptr)
    if (auto* asset = dynamic_cast<NacreneExt::NacreneAssetInstance*>(first->getAsset().get()))
      return {asset};
  Look look;
  extract_surfaceRenderInfo(&node, true).getColour(look.color.data());
  return look;
}

Look lookOf(const surface_side_style& ofFace) {
  scene_null face;
  face.setSurfaceStyle(true, &ofFace);
  return lookOf(face);
}

Material materialOf(const Look& look) {
  if (look.asset) return new krScene::NacreneParameterGroup(look.asset->getAssetInstance()->copy());
  return makePlainMaterial(look.color[0], look.color[1], look.color[2]);
}

// Materials have real sizes: their pictures are laid by texture coordinates in centimetres. Those
// of a surface are its parameters, in any range, so each gets the mean length that a step of it
// has. Instances share their mesh, and so what the first one needs.
void layByLength(krGeom::CompactMesh& mesh, double centimetresPerUnit) {
  const krGeom::MeshUV* const uvs = mesh.getUVs();
  if (!uvs || mesh.getSTs()) return;
  double lengthU = 0, lengthV = 0, area = 0;
  for (const krGeom::MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    if (!krGeom::hasCorners(mesh, t)) continue;
    const krLinear::Point corner = mesh.getVertices()[t[0]].asPoint();
    const krLinear::Vector a = mesh.getVertices()[t[1]].asPoint() - corner,
                           b = mesh.getVertices()[t[2]].asPoint() - corner;
    const double au = uvs[t[1]].u - uvs[t[0]].u, av = uvs[t[1]].v - uvs[t[0]].v,
                 bu = uvs[t[2]].u - uvs[t[0]].u, bv = uvs[t[2]].v - uvs[t[0]].v;
    lengthU += (a * bv - b * av).length();
    lengthV += (b * au - a * bu).length();
    area += std::abs(au * bv - av * bu);
  }
  if (!(area > 0)) return;
  const double scaleU = centimetresPerUnit * lengthU / area,
               scaleV = centimetresPerUnit * lengthV / area;
  mesh.allocSTArray();
  for (int i = 0; i < mesh.getNumVertices(); ++i)
    mesh.getSTs()[i].set(scaleU * uvs[i].u, scaleV * uvs[i].v);
}

class PartCollector : public traverse_mesh_data {
 public:
  explicit PartCollector(model& source)
      : traverse_mesh_data(&source, source.sceneGraph.getGraph(), all_details, true, false) {
    setTargetUnitMagnitude(kCentimetre);
    enableInvisibleCulling(true);
    enableLayerSymmetry(true);
  }

  // The levels of one leaf come in a row, the coarsest first. Its faces make a part for each look.
  void processMeshData(entity_spline_fit*, mesh_data* data, int level, int) override {
    if (level == 0) m_parts.clear();
    const Look ofLeaf = lookOf(*getSurfaceLooks(true));
    std::map<Look, Meshes> looks;
    for (int i = 0; data && i < data->getNumMesh(); ++i) {
      const auto mesh = data->getMesh(i)->getMesh();
      layByLength(*mesh, std::abs(getTransform().getAverageScale()));
      const surface_side_style* const style = findFaceStyle(i);
      looks[style ? lookOf(*style) : ofLeaf].append(mesh);
    }
    for (const auto& [look, meshes] : looks) {
      Reference<krScene::LodGroup>& part = m_parts[look];
      if (!part) {
        part = addPart(*product, nearestName(), getTransform().getMatrix(), materialOf(look));
        // Both sides may be seen, and nobody knows which way it faces.
        if (dynamic_cast<const scene_surface*>(getPath()->getNode()))
          part->getAppearance()->forceDrawPropertyS(u"normal", u"automatic");
      }
      part->insertChild(makeMeshNode(meshes));
    }
  }

  const Reference<krScene::Group> product = makeNode<krScene::Group>();

 private:
  // A part's name often stands on a group above its shape.
  IString nearestName() const {
    for (const scene_graph_traversal_path* step = getPath(); step; step = step->getPrev())
      if (const label* name = step->getNode()->getName(); name && !name->asIString().isEmpty())
        return name->asIString();
    return u"unnamed";
  }

  // Of mesh i; null if it looks like the whole leaf. An instance of an external model that has a
  // look gives it to all faces.
  const surface_side_style* findFaceStyle(int i) const {
    const auto* const shell = dynamic_cast<const scene_shell*>(getSurfaceLooks(true));
    return shell && i < shell->numFaceStyles(true) ? shell->getFaceStyle(i, true) : nullptr;
  }

  std::map<Look, Reference<krScene::LodGroup>> m_parts;  // of the leaf
};

// A file of 3 kB may show a part 10^12 times. So they are counted before each gets its nodes.
bool hasTooManyParts(model& source) {
  struct Counter : traverse_mesh_data {
    using traverse_mesh_data::traverse_mesh_data;
    void processMeshData(entity_spline_fit*, mesh_data*, int, int) override {}
  };
  Counter counter(&source, source.sceneGraph.getGraph(), Counter::first_detail, false, false);
  counter.enableInvisibleCulling(true);
  counter.enableLayerSymmetry(true);
  counter.traverse();
  return !counter.isValid();
}

// Measures the largest surface itself.
class SizeFinder : public scene_graph_traversal {
 public:
  explicit SizeFinder(const scene_graph& graph) : scene_graph_traversal(&graph) {
    enableTransform(true);
    enableVisitOnce(true);
  }

  void visitSurface(scene_surface* node) override { measure(*node); }
  void visitShell(scene_shell* node) override { measure(*node); }

  double largest = 0;

 private:
  void measure(scene_node& node) {
    entity_spline_fit* const fit =
        node.getEntity() ? node.getEntity()->getEntitySplineFit() : nullptr;
    if (!fit) return;
    const temporary_load geometry(*fit);
    bounding_box box = boxOfShell(fit->getShell().get());
    if (const krNQ::nqCompactSurface* const surface = fit->getSurface())
      surface->getBoundingBox(&box.min.x, &box.max.x);
    if (box.isUnbounded()) return;
    largest = std::max(largest,
                       box.size().asVector().length() * std::abs(getTransform().getAverageScale()));
  }
};

double sizeOf(const scene_node& node) { return node.getBoundingBox().size().asVector().length(); }

// Normals turn by no more than that angle from the middle of a triangle's side to its ends, and the
// triangles leave the surfaces by no more than that length, which keeps the outlines of flat faces
// round.
bool tessellate(model& source, const IString& level, double degrees, double deviation) {
  tessellation_settings* settings =
      source.tessellationSettings.createTessellationSettings(new label(level));
  settings->setNormalTolerance(degrees);
  settings->setChordalDeviation(deviation);
  return source.lod.createLevel(settings);
}

// The box in a file is only a claim: with a tiny one a small file would take all memory for its
// triangles. So the coarse level also goes by the surfaces, of which faces may be small pieces, and
// the fine one by the meshes of the coarse one.
bool tessellateTwice(model& source, scene_node& root) {
  constexpr double kSmallestPiece = 0.01;
  SizeFinder surfaces(*source.sceneGraph.getGraph());
  surfaces.traverse();
  const double claimed = sizeOf(root);
  const double roughly = std::max(claimed, kSmallestPiece * surfaces.largest);
  if (!tessellate(source, u"coarse", 30, roughly / 500)) return false;
  root.initialize();
  return tessellate(source, u"fine", 6, std::max(claimed, sizeOf(root)) / 10000);
}

// Parts may lie in files of their own, and these may name others.
void loadExternalModels(model& source) {
  forEachLoadedModel(source, [](model& m) {
    for (const Reference<external_shape>& part : m.sceneGraph.getExternalShapes())
      if (!part->loadExternalModel())
        say(u"Leaving out " + part->name() + u", which can't be read");
  });
  source.sceneGraph.required(true);  // the boxes take them in, and the model's rules paint them
}

}  // namespace

Reference<krScene::Group> readModelFile(const IString& file) {
  const std::string name = file.asUTF8();
  const Reference<tpf_read_model> reader = new tpf_read_model(file);
  const Reference<model> source = reader->readModel();
  if (!source) throw Failure(name + " is no model file, or a damaged one.");

  loadExternalModels(*source);
  say(u"Tessellating");
  scene_graph* const graph = source->sceneGraph.getGraph();
  if (!graph || !graph->getRootNode()) throw Failure(name + " has no surfaces.");
  if (!tessellateTwice(*source, *graph->getRootNode()))
    throw Failure(name + " can't be tessellated.");
  if (hasTooManyParts(*source)) throw Failure(name + " has too many parts.");
  PartCollector collector(*source);
  collector.traverse();
  if (collector.product->childCount() == 0) throw Failure(name + " has no surfaces.");
  return collector.product;
}

}  // namespace show
