#pragma once

// A small host of the libraries, to copy from. Its steps, a file for each:
//
//   Kettle.cpp     models the shapes of a product
//   Product.cpp    gives them materials and saves them as a model file
//   ModelFile.cpp  reads such a file, tessellates it and makes scene nodes; MeshFile.cpp does that
//                  for OBJ and STL files, and Parts.cpp has what both share
//   Studio.cpp     adds light, surroundings, a ground and baked occlusion
//   Pictures.cpp   has a viewer draw and trace the scene into files
//   Window.cpp     shows it in a window, to be turned with the mouse
//
// A step that fails throws a Failure. Scenes are in centimetres, z up, and their front faces +y.

#include <stdexcept>

#include "scene/geometry/MeshGeometry.h"
#include "scene/light/Light.h"
#include "scene/lod/LodGroup.h"
#include "viewing/viewer/Viewer.h"

namespace show {

using kr::Reference;
using krString::IString;
using Material = Reference<krSupport::ParameterGroup>;
using Meshes = kr::vector<Reference<krGeom::CompactMesh>>;
using Failure = std::runtime_error;

constexpr int kWidth = 1000, kHeight = 700;  // of window and pictures

void say(const IString& what);  // a line about the work in hand, on the error output
// Prints what the libraries complain about. Each new viewer switches the graphics layer off again.
void hearLibraries();

void saveProduct(const IString& file);

// Each gives a group with one group for each part, which places a LodGroup. Curves and lights of
// models and the colours and pictures of OBJ files are passed over. Lights and clip planes are
// linked to each LodGroup: it has a material of its own, and so inherits none.
Reference<krScene::Group> readModelFile(const IString& file);
Reference<krScene::Group> readObjFile(const IString& file);
Reference<krScene::Group> readStlFile(const IString& file);

// Lights, shadows and baking find nodes by their ids, so every node gets one.
template <class Node>
Reference<Node> makeNode() {
  const Reference<Node> node = new Node;
  node->setUniqueId(krScene::Node::generateUniqueId(u"node"));
  return node;
}
Reference<krScene::LodGroup> addPart(krScene::Group& product, const IString& name,
                                     const krLinear::AffineMatrix& place, const Material& material);
Reference<krScene::MeshGeometry> makeMeshNode(const Meshes& meshes);
Material makePlainMaterial(float red, float green, float blue);

// The product on a ground, under a sun and a sky. Its files go into `folder`.
class Studio {
 public:
  Studio(const Reference<krScene::Group>& product, const IString& folder);

  const krLinear::Range3d& box() const { return m_box; }
  void setUp(krViewing::Viewer& viewer) const;  // before it runs
  void lookAtProduct(krViewing::Camera& camera) const;
  void setClipping(krViewing::Camera& camera) const;     // after the eye has moved
  void switchOnLights(krViewing::Viewer& viewer) const;  // once it runs

 private:
  Reference<krScene::Light> addLight(const krLinear::Normal& direction);
  Reference<krScene::MeshGeometry> addGround(const krScene::Light& light, double depth);
  void addLamp();
  void shineOn(krScene::Node& node, const krScene::Light& light) const;
  void bakeOcclusion() const;
  void addGroundShadow(krViewing::Viewer& viewer, const krScene::Light& light,
                       const krScene::Node& ground, float softness, float density) const;

  const Reference<krScene::Group> m_root = makeNode<krScene::Group>(), m_product;
  krLinear::Range3d m_box;
  Reference<krSupport::ValueParameterGroup> m_sky;
  Reference<krScene::Light> m_sun, m_lamp;
  Reference<krScene::MeshGeometry> m_sunGround, m_lampGround;
};

void takePictures(const Studio& studio);
void openWindow(const Studio& studio, const IString& title);

}  // namespace show
