#pragma once

#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// This library doesn't know the geometry of placements. Another one installs, before any traversal,
// the function that gives the transform which carries the frame of item 1 onto that of item 2.
// Either item may be null.
using item_defined_transform_hook = void (*)(const representation_item* item1,
                                             const representation_item* item2,
                                             transformation_matrix& result);
void set_item_defined_transform_hook(item_defined_transform_hook hook);  // null removes it
// False, with the result reset, when there is no hook.
bool eval_item_defined_transform(const representation_item* item1, const representation_item* item2,
                                 transformation_matrix& result);

// A transform that is given by two items, either of which may be null. Then nothing is moved: to
// move from or to a space's own frame, give a placement at its origin.
class item_defined_transformation : public entity {
 public:
  item_defined_transformation(const kr::Reference<label>& name,
                              const kr::Reference<text>& description,
                              const kr::Reference<representation_item>& item1,
                              const kr::Reference<representation_item>& item2);

  const label* getName() const override { return m_name.get(); }
  const text* getDescription() const { return m_description.get(); }
  representation_item* getTransformItem1() const { return m_item1.get(); }
  representation_item* getTransformItem2() const { return m_item2.get(); }

  void setName(const kr::Reference<label>& name);
  void setDescription(const kr::Reference<text>& description);
  void replaceTransformItem1(const kr::Reference<representation_item>& item);
  void replaceTransformItem2(const kr::Reference<representation_item>& item);

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  part<label, forwarding::appearance> m_name;
  part<text, forwarding::appearance> m_description;
  part<representation_item> m_item1, m_item2;
};

}  // namespace krModelDefn
