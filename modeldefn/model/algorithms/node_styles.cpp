#include "modeldefn/model/algorithms/node_styles.h"

#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material.h"
#include "modelbase/scene/scene_node.h"
#include "modelbase/style/colour.h"
#include "modelbase/style/fill_area_style.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"

namespace krModelDefn {

unsigned node_styles::kindsOf(const scene_node& node) {
  const bool hasSurface = node.getSurfaceStyle(true) || node.getSurfaceStyle(false) ||
                          node.getLayeredShader(true) || node.getLayeredShader(false);
  return (node.getPointStyle() ? kPointStyles : 0) | (node.getCurveStyle() ? kCurveStyles : 0) |
         (hasSurface ? kSurfaceStyles : 0);
}

kr::Reference<presentation_style_assignment> node_styles::createAssignment(
    const node_looks& looks) {
  const unsigned kinds = looks.node ? looks.kinds & kindsOf(*looks.node) : 0;
  if (kinds == 0) return nullptr;
  const scene_node& node = *looks.node;
  const kr::Reference styles = new presentation_style_assignment;
  if (kinds & kPointStyles) styles->setPointStyle(const_cast<point_style*>(node.getPointStyle()));
  if (kinds & kCurveStyles) styles->setCurveStyle(const_cast<curve_style*>(node.getCurveStyle()));
  if (!(kinds & kSurfaceStyles)) return styles;
  // The same picture may lie on both sides in other ways.
  const bool areSidesAlike = node.getSurfaceStyle(true) == node.getSurfaceStyle(false) &&
                             node.getLayeredShader(true) == node.getLayeredShader(false);
  const kr::Reference<surface_side_style> front = sideStyle(node, true);
  const kr::Reference<surface_side_style> back = areSidesAlike ? front : sideStyle(node, false);
  if (front)
    styles->setSurfaceStyle(new surface_style_usage(
        front == back ? surface_side::both : surface_side::positive, front));
  if (back && back != front)
    styles->setSurfaceStyle(new surface_style_usage(surface_side::negative, back));
  return styles;
}

// The node's style, or a new one if the node has a shader that its style lacks.
kr::Reference<surface_side_style> node_styles::sideStyle(const scene_node& node, bool front) {
  auto* const given = const_cast<surface_side_style*>(node.getSurfaceStyle(front));
  auto* const shader = const_cast<layered_shader*>(node.getLayeredShader(front));
  if (!shader || shader->isEmpty()) return given;
  if (given && given->getLayeredShader() == shader) return m_own.get(given);

  constexpr double kGrey = 0.8;
  double red, green, blue;
  if (!shader->getFirstShader()->getRGB(red, green, blue)) red = green = blue = kGrey;
  const kr::Reference fill =
      new fill_area_style(new fill_area_style_colour(new colour_rgb(red, green, blue)));
  const kr::Reference<layered_shader> own = m_target.getOwnShader(shader);
  const kr::Reference style = given ? given->copyWith(own) : new surface_side_style(own);
  style->setFillAreaStyle(fill);
  if (given && given->getTextureMapping())
    style->setTextureMapping(getNewSharedMapping(*given->getTextureMapping()));
  return style;
}

void node_styles::adoptFaceStyles(hierarchical_shell& shell) {
  hierarchical_shell::FaceStyles styles;
  for (const auto& style : shell.getFaceStyles()) styles.append(m_own.get(style));
  if (styles != shell.getFaceStyles()) shell.setFaceStyles(styles);
}

kr::Reference<texture_mapping> node_styles::getNewSharedMapping(const texture_mapping& original) {
  for (const auto& shared : m_sharedMappings)
    if (*shared == original) return shared;
  m_sharedMappings.append(new texture_mapping(original));
  return m_sharedMappings.back();
}

}  // namespace krModelDefn
