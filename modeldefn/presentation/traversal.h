#pragma once

#include "modelbase/measure/tolerance_table.h"
#include "modeldefn/presentation/property_traversal.h"
#include "modeldefn/presentation/style_traversal.h"

namespace krModelDefn {

class model_definition;
class model_presentation;
class representation;
class shape_representation;

// A walk over a definition that can follow its presentation. Enable the properties that matter,
// hand over their data, connect to `callback`, and traverse.
class traversal : public traversal_base {
 public:
  traversal();

  void usePresentation(const model_presentation* presentation);  // for the enabled properties
  void useGroup(const applied_group_assignment* group) { groupTraversal.useGroup(group); }
  void useGroups(const model_definition* definition);

  // The innermost on the path, or null.
  const representation* getRepresentation() const;
  const shape_representation* getShapeRepresentation() const;
  // The innermost representation's own table. If there is none, a new one or null.
  kr::Reference<tolerance_table> getToleranceTable(bool create) const;

  bool preTraverseProperties(entity* visited) override;
  void postTraverseProperties(entity* visited) override;

  traversal_of_category categoryTraversal;
  traversal_of_layer layerTraversal;
  traversal_of_group groupTraversal;
  traversal_of_style styleTraversal;
  traversal_of_texture textureTraversal;

 protected:
  // Connects a member function of this object.
  template <class Self>
  void connect(traversal_callback::visit_signal& signal, void (Self::*slot)(entity*)) {
    signal.addCallback(new krRTB::MemberFunction(static_cast<Self*>(this), slot), signalClient);
  }

 private:
  struct Entered {
    int categories = 0, layers = 0, groups = 0;
    bool style = false, texture = false;
    bool operator==(const Entered&) const = default;
  };

  std::vector<Entered> m_entered;  // for each entity on the path that has entered anything
};

}  // namespace krModelDefn
