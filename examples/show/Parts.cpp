// The scene nodes of a part, whatever file it comes from.
#include "examples/show/show.h"

namespace show {

Reference<krScene::LodGroup> addPart(krScene::Group& product, const IString& name,
                                     const krLinear::AffineMatrix& place,
                                     const Material& material) {
  const auto part = makeNode<krScene::LodGroup>();
  part->setLabel(name);
  part->setProperty(krScene::Node::kOriginal, true);  // a copy is drawn only with its original
  part->requestPreload(true);
  part->setMaterial(material);

  const auto group = makeNode<krScene::Group>();
  group->setMatrix(place);
  group->insertChild(part);
  product.insertChild(group);
  return part;
}

Reference<krScene::MeshGeometry> makeMeshNode(const Meshes& meshes) {
  const Reference<krSupport::GeometryData> data = new krSupport::GeometryData;
  for (const auto& mesh : meshes) data->addCompactMesh(mesh);
  data->setLoadState(krSupport::GeometryData::kLoaded);
  const auto node = makeNode<krScene::MeshGeometry>();
  node->setGeometryData(data);
  return node;
}

Material makePlainMaterial(float red, float green, float blue) {
  const Material material = new krSupport::ValueParameterGroup(u"plain", u"TPF", u"material");
  IString color;
  color.format(u"%g %g %g 1", red, green, blue);
  material->createParameter(u"diffuseColor", krSupport::Parameter::kDouble4, color);
  return material;
}

}  // namespace show
