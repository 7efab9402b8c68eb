#pragma once

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "modelbase/model/model.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/representation_context.h"
#include "modelbase/product/shape_representation.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/colour.h"
#include "modelbase/style/fill_area_style.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/items/affine_transformation_operator.h"
#include "modeldefn/items/placement.h"
#include "modeldefn/presentation/model_definition.h"

// For tests: definitions, and what their scene graphs show.

namespace krModelDefn {

inline kr::Reference<hierarchical_item> pointLeaf(const char* name,
                                                  const krLinear::Point& at = {}) {
  const kr::Reference leaf = new hierarchical_point(new cartesian_point(at));
  leaf->setName(new label(name));
  return leaf;
}

template <class Group = hierarchical_group>
kr::Reference<Group> groupOf(std::initializer_list<kr::Reference<hierarchical_item>> members,
                             const krLinear::AffineMatrix& matrix = {}) {
  const kr::Reference group = new Group;
  if (matrix != krLinear::AffineMatrix::Identity)
    group->setLocalTransform(new hierarchical_transform_matrix(matrix));
  for (const auto& member : members) group->appendItem(member);
  return group;
}

inline krLinear::AffineMatrix shift(double x, double y = 0, double z = 0) {
  return krLinear::AffineMatrix().translate(x, y, z);
}

// Test styles are told apart by their share of red.
inline kr::Reference<surface_side_style> redStyle(double red) {
  return new surface_side_style(
      kr::Reference(new fill_area_style(new fill_area_style_colour(new colour_rgb(red, 0, 0)))));
}

inline double redOf(const surface_side_style* style) {
  double red = -1, green, blue;
  if (style) style->getRGB(red, green, blue);
  return red;
}

template <class Assignment = presentation_style_assignment>
kr::Reference<Assignment> painted(double red) {
  const kr::Reference styles = new Assignment;
  styles->setSurfaceStyle(new surface_style_usage(surface_side::both, redStyle(red)));
  return styles;
}

struct TestDefinition {
  static geometric_shape_representation* newShape() {
    return new geometric_shape_representation(
        nullptr, new geometric_representation_context(new identifier(" "), new text(" "), 3));
  }

  geometric_shape_representation* product(
      std::initializer_list<kr::Reference<geometric_representation_item>> items = {}) {
    auto* const shape = newShape();
    for (const auto& item : items) shape->addItem(item.get());
    owner->product.addProductShape(kr::Reference(new shape_definition_representation(
        new product_definition(new product_origin_system(new identifier("test")),
                               new label("part")),
        shape)));
    return shape;
  }

  static mapped_item* instance(geometric_shape_representation* assembly, representation* of,
                               const krLinear::AffineMatrix& matrix) {
    auto* const item =
        new mapped_item(new representation_map(create_axis2_placement_3d_at_origin(), of),
                        new affine_transformation_operator_3d(matrix));
    assembly->addItem(item);
    return item;
  }

  static shape_representation::placed_relationship* place(shape_representation& part,
                                                          shape_representation& assembly,
                                                          const krLinear::AffineMatrix& matrix) {
    const kr::Reference related = new shape_representation::placed_relationship(
        nullptr, nullptr, &part, &assembly,
        new item_defined_transformation(nullptr, nullptr, create_axis2_placement_3d_at_origin(),
                                        new affine_transformation_operator_3d(matrix)));
    assembly.relateShapeRepresentation(related);
    return related.get();
  }

  styled_item* style(const entity* styled, const styled_item::Style& styles = nullptr) {
    auto* const item = new styled_item(styled);
    item->addStyle(styles);
    presentation->getStyleSet()->addItem(item);
    return item;
  }

  presentation_layer_assignment* layer(const char* name, std::initializer_list<entity*> members) {
    auto* const made = new presentation_layer_assignment(new label(name), nullptr, -1);
    for (entity* member : members) made->addItem(member);
    presentation->getLayerSet()->addLayer(made);
    return made;
  }

  const kr::Reference<model> owner = new model;
  model_definition* const definition = new model_definition(owner.get());
  const kr::Reference<model_presentation> presentation =
      definition->styleLayer.createPresentation();
};

// A sorted line for each point that can be seen: name, place, what of red, width and size is
// styled, and layer if any.
inline std::vector<std::string> visiblePoints(model& shown) {
  struct Lister : scene_graph_traversal {
    explicit Lister(const scene_graph* graph) : scene_graph_traversal(graph) {
      enableTransform(true);
      enableInvisibleCulling(true);
    }
    void visitPoint(scene_point* node) override {
      const krLinear::Point p = node->getPoint() * getTransform().getMatrix();
      std::string line = node->getName() ? node->getName()->asUTF8() : "";
      const auto append = [&](const char* format, double value) {
        char number[40];
        std::snprintf(number, sizeof number, format, std::round(value * 1e6) / 1e6 + 0.0);
        line += number;
      };
      for (const double coordinate : {p.x, p.y, p.z}) append(" %.10g", coordinate);
      const surface_side_style* const style = getSurfaceLooks(true)->getSurfaceStyle(true);
      if (style) append(" red %g", redOf(style));
      if (const curve_style* const curve = getCurveLooks()->getCurveStyle())
        append(" width %g", curve->getCurveWidth());
      if (const point_style* const point = getPointLooks()->getPointStyle())
        append(" size %g", point->getMarkerSize());
      if (const auto* layer = getPath()->getLayer()) (line += " on ") += layer->getName()->asUTF8();
      lines.push_back(line);
    }
    std::vector<std::string> lines;
  };
  shown.sceneGraph.required(false);
  Lister lister(shown.sceneGraph.getGraph());
  lister.traverse();
  std::ranges::sort(lister.lines);
  return lister.lines;
}

using Lines = std::vector<std::string>;

template <class Kind>
std::vector<Kind*> nodesOf(const model& shown) {
  std::vector<Kind*> found;
  forEachNode(shown.sceneGraph.getGraph(), node_range::kOwn, [&](scene_node& node) {
    if (auto* const wanted = dynamic_cast<Kind*>(&node)) found.push_back(wanted);
  });
  return found;
}

}  // namespace krModelDefn
