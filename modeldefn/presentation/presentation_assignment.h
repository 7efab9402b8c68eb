#pragma once

#include <array>

#include "krLinear/Point.h"
#include "krOS/Uuid.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/product/representation_item_collection.h"
#include "modelbase/style/curve_style.h"
#include "modelbase/style/point_style.h"
#include "modelbase/style/surface_side_style.h"

// What gives entities their layers, categories, groups and styles. Collections don't keep their
// members alive. Names, descriptions and styles may be null.

namespace krModelDefn {

class mapped_item;
class surface_material;
class topological_representation_item;

// Adds a description to a named collection.
template <class Collection>
class described : public Collection {
 public:
  const text* getDescription() const { return m_description.get(); }
  void setDescription(const kr::Reference<text>& description) {
    m_description.set(*this, description);
    this->sendChange(description_changed);
  }

 protected:
  described(const kr::Reference<label>& name, const kr::Reference<text>& description)
      : Collection(name), m_description(*this, description) {}

 private:
  appearance_part<text> m_description;
};

// A layer: entities that are hidden, coloured or mirrored together. None can be taken off again but
// by a new layer with the others, in place of this one in the layer_set.
class presentation_layer_assignment : public described<named_entity_ptr_collection> {
 public:
  presentation_layer_assignment() : described(nullptr, nullptr) {}
  presentation_layer_assignment(const kr::Reference<label>& name,
                                const kr::Reference<text>& description, int number)
      : described(name, description) {
    setNumber(number);
  }

  bool isItemPresent(const entity* item) const { return isItemPresentInCollection(item); }
  void addItem(entity* item);  // unless it is a layer

  bool getVisible() const { return m_visible; }
  void setVisible(bool visible);

  bool hasNumber() const { return m_number >= 0; }
  int getNumber() const { return hasNumber() ? m_number : 0; }
  void setNumber(int number);  // a negative one is ignored

  bool validUUID() const { return m_uuid.valid(); }
  const krOS::Uuid& getUUID() const { return m_uuid; }
  void setUUID(const unsigned int* words);  // four; an invalid one is ignored

  bool isSymmetric() const { return m_symmetric; }
  const krLinear::Point& getSymmetricPoint() const { return m_symmetricPoint; }
  const krLinear::Normal& getSymmetricDirection() const { return m_symmetricDirection; }
  void setSymmetric(bool symmetric);  // only what hangs below a transform is mirrored
  void setSymmetricInfo(const krLinear::Point& point, const krLinear::Normal& direction);

  bool hasColour() const { return m_hasColour; }
  void getColour(float* rgba) const;
  void setColour(const float* rgba);

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  bool m_visible = true, m_symmetric = false, m_hasColour = false;
  int m_number = -1;
  krLinear::Point m_symmetricPoint{0, 0, 0};
  krLinear::Normal m_symmetricDirection{0, 1, 0};
  std::array<float, 4> m_colour{1, 1, 1, 1};
  krOS::Uuid m_uuid;
};

// Whether the candidate could be put into the layer without the layer containing itself.
bool acyclic_presentation_layer_assignment(const presentation_layer_assignment* layer,
                                           const entity* candidate);

// A category: a set of layers.
class presentation_category_assignment : public described<named_entity_ptr_collection> {
 public:
  presentation_category_assignment(const kr::Reference<label>& name,
                                   const kr::Reference<text>& description)
      : described(name, description) {}

  void addLayer(const presentation_layer_assignment* layer) { addItemToCollection(layer); }
  bool isLayerPresent(const presentation_layer_assignment* layer) const {
    return isItemPresentInCollection(layer);
  }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  bool isItemValid(const entity* item) const override {
    return dynamic_cast<const presentation_layer_assignment*>(item);
  }
};

// A group: any items under a name, each once.
class applied_group_assignment : public described<representation_item_ptr_collection> {
 public:
  applied_group_assignment() : described(nullptr, nullptr) {}
  applied_group_assignment(const kr::Reference<label>& name, const kr::Reference<text>& description)
      : described(name, description) {}

  bool isItemPresent(const representation_item* item) const {
    return isItemPresentInCollection(item);
  }
  void addItem(representation_item* item) {
    if (!isItemPresent(item)) addItemToCollection(item);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
};

// The styles for points, curves and the two sides of surfaces.
class presentation_style_assignment : public entity {
 public:
  presentation_style_assignment() = default;

  point_style* getPointStyle() const { return m_point.get(); }
  curve_style* getCurveStyle() const { return m_curve.get(); }
  surface_style_usage* getSurfaceStyle(bool front) const {
    return front ? m_front.get() : m_back.get();
  }
  bool surfaceStyleBoth() const { return m_front.get() == m_back.get(); }
  surface_material* getSurfaceMaterial() const;  // the first of the front, or null

  void setPointStyle(const kr::Reference<point_style>& style);
  void setCurveStyle(const kr::Reference<curve_style>& style);
  // For the sides that the usage names; null clears both.
  void setSurfaceStyle(const kr::Reference<surface_style_usage>& usage);

  // A new plain assignment with these styles, as far as `newer` has none of their kind.
  kr::Reference<presentation_style_assignment> mergedWith(
      const presentation_style_assignment& newer) const;

  virtual bool isByContext() const { return false; }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void holdSides(kr::Reference<surface_style_usage> front, kr::Reference<surface_style_usage> back);

  appearance_part<point_style> m_point;
  appearance_part<curve_style> m_curve;
  appearance_part<surface_style_usage> m_front, m_back;
};

// Styles that hold only where one of the context items lies on the way to the entity.
class presentation_style_by_context : public presentation_style_assignment {
 public:
  int getNumContextItems() const { return m_contexts.getNumItems(); }
  void addContextItem(const representation_item* item) {
    m_contexts.addRepresentationItem(const_cast<representation_item*>(item));
    sendChange(appearance_changed);
  }

  bool isByContext() const override { return true; }
  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  friend class presentation_style_by_context_iterator;

  representation_item_ptr_collection m_contexts;
};

class presentation_layer_assignment_iterator : public named_entity_ptr_collection_iterator {
 public:
  explicit presentation_layer_assignment_iterator(const presentation_layer_assignment* layer)
      : named_entity_ptr_collection_iterator(layer) {}
};

class presentation_category_assignment_iterator : public named_entity_ptr_collection_iterator {
 public:
  explicit presentation_category_assignment_iterator(const presentation_category_assignment* of)
      : named_entity_ptr_collection_iterator(of) {}
};

class applied_group_assignment_iterator : public representation_item_ptr_collection_iterator {
 public:
  explicit applied_group_assignment_iterator(const applied_group_assignment* group)
      : representation_item_ptr_collection_iterator(group) {}
};

class presentation_style_by_context_iterator : public representation_item_ptr_collection_iterator {
 public:
  explicit presentation_style_by_context_iterator(const presentation_style_by_context* style)
      : representation_item_ptr_collection_iterator(style ? &style->m_contexts : nullptr) {}
};

}  // namespace krModelDefn
