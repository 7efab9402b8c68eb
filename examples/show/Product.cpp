// From shapes to a model file. Shapes and materials go into a model's definition; the model makes
// its splines and its scene graph from that, and these are what a file holds.
#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "examples/show/Kettle.h"
#include "examples/show/show.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/model/model.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/representation_context.h"
#include "modelbase/product/shape_representation.h"
#include "modelbase/tpf/tpf_write_model.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/presentation/model_definition.h"
#include "modeldefn/surfaces/b_spline_surface.h"

namespace show {
namespace {

using namespace krModelDefn;
using Style = Reference<presentation_style_assignment>;

class Product {
 public:
  explicit Product(const char* name) {
    if (!m_library.loadSystemLibrary()) throw Failure("The library of materials can't be read.");
    m_model->product.addProductShape(Reference(new shape_definition_representation(
        new product_definition(new product_origin_system(new identifier("show")), new label(name)),
        m_shape)));
  }

  // A material of one of the library's kinds, in a colour. Traced glass only has it where it is as
  // thick as its material_ColorDepth, at first 100 mm: less for a small stone.
  Style makeStyle(const IString& kind, const NacreneExt::assets::Color& color) {
    auto* const asset = m_library.createAsset(kind);
    asset->findProperty(u"material_Color")
        ->valueAs<NacreneExt::assets::IColorValue>()
        ->set(color, 0);
    surface_material* const material = m_model->style.createSurfaceMaterial(freeName(kind));
    material->setAsset(new NacreneExt::NacreneAssetInstance(asset));

    const Style style = new presentation_style_assignment;
    style->setSurfaceStyle(new surface_style_usage(
        surface_side::both,
        new surface_side_style(Reference(m_model->style.createLayeredShader(material)))));
    return style;
  }

  void addPart(const char* name, const Solid& solid, const Style& style) {
    addLeaf(name, new hierarchical_shell(solid, true), style);
  }

  void addPart(const char* name, const Shape& shape, const Style& style) {
    for (const krNQ::nqCompactSurface& patch : shape) {
      const Reference surface =
          new b_spline_surface(patch, UnspecifiedSurfaceForm, UnspecifiedKnotType, {});
      addLeaf(name, new hierarchical_surface(surface, true), style);
    }
  }

  bool save(const IString& file) {
    m_model->unload.open();  // where the model keeps its splines
    m_model->splineFit.required();
    m_model->sceneGraph.required(true);
    return tpf_write_model(m_model.get(), file).perform();
  }

 private:
  // There may be other materials of that kind, and no two can have one name.
  Reference<label> freeName(const IString& kind) const {
    for (int number = 1;; ++number) {
      const Reference name = new label(label::append_(kind, number));
      if (!m_model->style.getSurfaceMaterial(name.get())) return name;
    }
  }

  void addLeaf(const char* name, const Reference<hierarchical_item>& leaf, const Style& style) {
    leaf->setName(new label(name));
    m_shape->addItem(leaf.get());
    const Reference styled = new styled_item(leaf.get());
    styled->addStyle(style);
    m_presentation->getStyleSet()->addItem(styled.get());
  }

  NacreneExt::NacreneAssetLibrary m_library;
  const Reference<model> m_model = new model;
  const Reference<model_presentation> m_presentation =
      (new model_definition(m_model.get()))->styleLayer.createPresentation();
  const Reference<geometric_shape_representation> m_shape = new geometric_shape_representation(
      nullptr, new geometric_representation_context(new identifier("space"), new text("3D"), 3));
};

}  // namespace

void saveProduct(const IString& file) {
  say(u"Modelling a kettle");
  const Kettle kettle;
  Product product("kettle");
  const Style paint = product.makeStyle(u"MetallicPaint", {0.66, 0.1, 0.08, 1}),
              steel = product.makeStyle(u"Metal", {0.9, 0.9, 0.92, 1}),
              plastic = product.makeStyle(u"PlasticVinyl", {0.22, 0.22, 0.24, 1}),
              glass = product.makeStyle(u"SolidGlass", {0.97, 0.99, 0.98, 1});
  product.addPart("base", kettle.base, plastic);
  product.addPart("body", kettle.body, paint);
  product.addPart("collar", kettle.collar, steel);
  product.addPart("handle", kettle.handle, steel);
  product.addPart("spout", kettle.spout, steel);
  product.addPart("lid", kettle.lid, steel);
  product.addPart("knob", kettle.knob, glass);
  if (!product.save(file)) throw Failure(file.asUTF8() + std::string(" can't be written."));
}

}  // namespace show
