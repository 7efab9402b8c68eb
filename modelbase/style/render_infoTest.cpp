/*
 * Checks which source wins when a node is turned into a record, and which properties are carried
 * over. Each test changes one node step by step and extracts a new record after each step, since
 * an existing one doesn't follow the node.
 */
#include <gmock/gmock.h>

#include "modelbase/material/file_texture_channel.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/render_info.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {
namespace {

using testing::ElementsAre;

TEST(extract_renderInfo, MaterialWinsOverTheFillColour) {
  scene_surface node;
  const kr::Reference style(new surface_side_style(
      kr::Reference(new fill_area_style(new fill_area_style_colour(new colour_rgb(1, 0.5, 0))))));
  // A shader without any material must not hide the fill colour, so the first record still comes
  // from the style.
  style->setLayeredShader(new layered_shader);
  node.setSurfaceStyle(true, style.get());
  float rgba[4], value;

  const extract_surfaceRenderInfo filled(&node, true);
  EXPECT_TRUE(filled.isSurfaceStyle() && filled.getColour(rgba));
  EXPECT_THAT(rgba, ElementsAre(1, 0.5, 0, 0));
  EXPECT_EQ(filled.getShaderType(), "step");

  const kr::Reference paint(new surface_material(new label("paint")));
  const kr::Reference wood(new file_texture_colour_channel(u"wood.png"));
  paint->getDiffuse(true)->setTexture(wood);
  paint->getSpecular(true)->setColour(new rgb_channel(1, 2, 3));
  paint->getSpecular(true)->getColour()->setAlpha(new constant_value_channel(0.25f));
  paint->getAmbient(true)->setColour(new rgb_channel(1, 1, 1));
  paint->getSpecularExponent(true)->setValue(new constant_value_channel(30));
  // A value that is given just a texture counts as undefined, and its texture is not reported
  // either. The diffuse colour above, also given just a texture, does count as defined.
  paint->getReflectivity(true)->setTexture(new file_texture_value_channel(u"rust.png"));
  // The node already uses this style, so the material reaches it without another call of
  // setSurfaceStyle().
  style->getLayeredShader()->appendShader(paint);

  const extract_surfaceRenderInfo shaded(&node, true);
  EXPECT_TRUE(shaded.isSurfaceMaterial() && shaded.isColourDefined());
  EXPECT_EQ(shaded.getName(), u"paint");
  EXPECT_EQ(shaded.getColourTexture(), wood.get());
  EXPECT_TRUE(shaded.getSpecular(rgba) && shaded.getSpecularExponent(value));
  EXPECT_THAT(rgba, ElementsAre(1, 2, 3, 0.25));
  EXPECT_EQ(value, 30);
  EXPECT_FALSE(shaded.isAmbientDefined() || shaded.getEmission(rgba));
  EXPECT_FALSE(shaded.isReflectivityDefined() || shaded.getReflectivityTexture());

  // The style was set for the front only, so the back has nothing to show.
  EXPECT_FALSE(extract_surfaceRenderInfo(&node, false).isAnythingDefined());
  EXPECT_FALSE(extract_surfaceRenderInfo(nullptr, true).isAnythingDefined());
}

TEST(extract_renderInfo, CurveIsNamedAfterItsStyleOrElseItsColour) {
  scene_curve node;
  const kr::Reference style(new curve_style);
  node.setCurveStyle(style.get());
  EXPECT_FALSE(extract_curveRenderInfo(&node).isAnythingDefined());
  style->setCurveColour(new pre_defined_colour(pre_defined_colour::yellow));
  EXPECT_TRUE(extract_curveRenderInfo(&node).isCurveStyle());
  EXPECT_EQ(extract_curveRenderInfo(&node).getName(), u"yellow");
  // The colour is still there, but the style's own name now takes precedence over it.
  style->setName(new label("seam"));
  EXPECT_EQ(extract_curveRenderInfo(&node).getName(), u"seam");
}

}  // namespace
}  // namespace krModelDefn
