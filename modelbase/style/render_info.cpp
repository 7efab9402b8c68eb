/*
 * Collects what is needed to draw a node: a name, a shader type, colours, values and maps. For a
 * surface a layered shader takes precedence over the fill style, and a curve goes by the colour of
 * its style. Entries are filled only where something is assigned, and m_source tells which kind of
 * source supplied them.
 */
#include "modelbase/style/render_info.h"

#include <algorithm>

#include "modelbase/scene/scene_node.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {

bool getRGBA(const colour_assignment* assignment, float* rgba) {
  // On false nothing has been written; otherwise all four floats are, so rgba needs room for them.
  const rgb_channel* constant = assignment ? assignment->getColour() : nullptr;
  if (!constant) return false;
  constant->getRGB(rgba[0], rgba[1], rgba[2]);
  const auto* alpha = dynamic_cast<const constant_value_channel*>(constant->getAlpha());
  // Only a constant alpha channel counts; with none, or one of another kind, the fourth value is
  // 0.
  rgba[3] = alpha ? alpha->getValue() : 0;
  return true;
}

bool getValue(const value_assignment* assignment, float& value) {
  const constant_value_channel* constant = assignment ? assignment->getValue() : nullptr;
  // Without a constant the caller's value is kept.
  if (constant) value = constant->getValue();
  return constant;
}

bool extract_renderInfo::Colour::get(float* out) const {
  // For a colour that is defined by its texture alone, these are the numbers that were there
  // before, as no constant replaced them.
  if (defined) std::ranges::copy(rgba, out);
  return defined;
}

bool extract_renderInfo::Value::get(float& out) const {
  if (defined) out = value;
  return defined;
}

void extract_renderInfo::extractSurface(const scene_node& node) {
  const layered_shader* shader = node.getLayeredShader(m_front);
  // Only the first shader is used. The fill style is not consulted after that, even if the
  // material assigns nothing.
  if (shader && !shader->isEmpty()) return extractMaterial(*shader->getFirstShader());

  const surface_side_style* style = node.getSurfaceStyle(m_front);
  const fill_area_style* fill = style ? style->getFillAreaStyle() : nullptr;
  if (!fill) return;
  // The name and shader type are taken even if the filling turns out to have no colour; m_source
  // then stays as it was.
  takeNameOf(*fill);
  m_shaderType = "step";
  double red, green, blue;
  if (fill->getRGB(red, green, blue)) setStyleColour(Source::kSurfaceStyle, red, green, blue);
}

void extract_renderInfo::extractCurve(const scene_node& node) {
  const curve_style* style = node.getCurveStyle();
  const colour* lineColour = style ? style->getCurveColour() : nullptr;
  if (!lineColour) return;
  // The colour's name comes first so that the style's replaces it if there is one: an unnamed
  // style with a colour called "red" yields "red".
  takeNameOf(*lineColour);
  takeNameOf(*style);
  m_shaderType = "step";
  double red, green, blue;
  lineColour->evalRGB(red, green, blue);
  setStyleColour(Source::kCurveStyle, red, green, blue);
}

void extract_renderInfo::extractMaterial(const surface_material& material) {
  takeNameOf(material);
  m_shaderType = material.getShaderType();
  collect(m_colour, material.getDiffuse());
  collect(m_emission, material.getEmission());
  collect(m_transparency, material.getTransparency());
  collect(m_specular, material.getSpecular());
  collect(m_reflection, material.getReflection());
  collect(m_reflectivity, material.getReflectivity());
  collect(m_specularRolloff, material.getSpecularRolloff());
  collect(m_specularExponent, material.getSpecularExponent());
  m_bumpMap = material.getBumpMap();
  m_displacementMap = material.getDisplacementMap();
  // A map alone is enough to make the material the source.
  if (m_bumpMap || m_displacementMap) m_source = Source::kSurfaceMaterial;
}

void extract_renderInfo::collect(Colour& colour, const colour_assignment* assignment) {
  if (!assignment) return;
  colour.texture = assignment->getTexture();
  // getRGBA() stands on the left so that it runs in any case: with both a constant and a texture,
  // both are kept.
  colour.defined = getRGBA(assignment, colour.rgba.data()) || colour.texture;
  if (colour.defined) m_source = Source::kSurfaceMaterial;
}

// Unlike a colour, a value isn't defined by a texture alone.
void extract_renderInfo::collect(Value& value, const value_assignment* assignment) {
  if (!getValue(assignment, value.value)) return;
  value.defined = true;
  value.texture = assignment->getTexture();
  m_source = Source::kSurfaceMaterial;
}

void extract_renderInfo::setStyleColour(Source source, double red, double green, double blue) {
  m_source = source;
  m_colour.defined = true;
  // The last value is 0, as getRGBA() gives for a colour without a constant alpha.
  m_colour.rgba = {float(red), float(green), float(blue), 0};
}

void extract_renderInfo::takeNameOf(const entity& named) {
  // An entity without a name leaves the earlier one in place, which extractCurve() relies on.
  if (const label* name = named.getName()) m_name = name->asIString();
}

}  // namespace krModelDefn
