#pragma once

#include <vector>

#include "modelbase/entity/traversal.h"
#include "modeldefn/presentation/presentation_sets.h"

namespace krModelDefn {

// Rides along a `traversal` and knows the styles of the entity at hand, which may be null.
//
// Styles are inherited, and the outermost wins. An override is in force below the entity that it
// names, and replaces what is set. All below something invisible is invisible. The styled items are
// borrowed, and must not change during a walk.
class traversal_of_style : public traversal_of_property {
 public:
  const point_style* getPointStyle() const { return state().point; }
  const curve_style* getCurveStyle() const { return state().curve; }
  const surface_style_usage* getSurfaceStyle(bool front) const {
    return front ? state().front : state().back;
  }
  bool surfaceStyleBoth() const { return state().front == state().back; }
  bool getVisible() const { return state().visible; }

  // The styled items that these come from.
  const styled_item* getPointStyledItem() const { return state().pointItem; }
  const styled_item* getCurveStyledItem() const { return state().curveItem; }
  const styled_item* getSurfaceStyledItem() const { return state().surfaceItem; }
  const styled_item* getInvisibleStyledItem() const;  // if it is one of these or overridden by one

  // What a style applies to: its own entity for a plain one, else the step of the path that fits a
  // context; or null.
  const entity* getActiveStyledItemContext(const styled_item* styled) const {
    return findAssignment(*styled).context;
  }

 private:
  friend class traversal;

  using Items = std::vector<const styled_item*>;

  struct item_styles {
    const styled_item* base = nullptr;  // the entity's first that is no override
    Items overrides;
    int timesEntered = 0;
  };
  struct style_state {
    item_styles* record = nullptr;
    const styled_item *pointItem = nullptr, *curveItem = nullptr, *surfaceItem = nullptr;
    const point_style* point = nullptr;
    const curve_style* curve = nullptr;
    const surface_style_usage *front = nullptr, *back = nullptr;
    bool visible = true;
  };
  struct Choice {
    const presentation_style_assignment* assignment = nullptr;
    const entity* context = nullptr;
  };

  void useStyleSet(const style_set* set);  // adds to what it has
  bool visitItem(const entity* visited);   // whether it has styled items
  void unVisitItem();

  const style_state& state() const { return m_states.back(); }
  void registerItem(const styled_item& styled);
  Choice findAssignment(const styled_item& styled) const;
  const entity* findOnPath(const entity* context) const;
  bool isActiveBase(const styled_item* styled) const;
  const styled_item* resolve(const styled_item* base) const;
  void apply(const styled_item& styled);

  kr::unordered_map<const entity*, item_styles> m_records;
  kr::unordered_map<const styled_item*, Items> m_inForce;  // by the item that they override
  std::vector<style_state> m_states{style_state()};
};

}  // namespace krModelDefn
