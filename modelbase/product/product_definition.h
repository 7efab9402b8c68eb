#pragma once

#include "modelbase/entity/part.h"
#include "modelbase/entity/shared_string.h"

namespace krModelDefn {

class product_origin;
class shape_definition_representation;

// What a product is called and where it comes from. One that was read from a file may lack any of
// its parts, and doesn't pass on changes of name and description.
class product_definition : public entity {
 public:
  product_definition(const kr::Reference<product_origin>& origin, const kr::Reference<label>& name);
  ~product_definition() override;

  const label* getName() const override { return m_name.get(); }
  const text* getDescription() const { return m_description.get(); }
  void setDescription(const kr::Reference<text>& description);
  product_origin* getProductOrigin() const { return m_origin.get(); }
  shape_definition_representation* getShapeDefinitionRepresentation() const { return m_owner; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit product_definition(tpf_read_interface& in);

 private:
  friend shape_definition_representation;

  void ownedByShapeDefinitionRep(shape_definition_representation* owner) { m_owner = owner; }

  kr::Reference<product_origin> m_origin;
  part<label, forwarding::appearance> m_name;
  part<text, forwarding::appearance> m_description;
  shape_definition_representation* m_owner = nullptr;
};

}  // namespace krModelDefn
