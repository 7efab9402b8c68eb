#include "modelbase/product/product_definition.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

product_definition::product_definition(const kr::Reference<product_origin>& origin,
                                       const kr::Reference<label>& name)
    : m_origin(origin), m_name(*this, name) {}
product_definition::product_definition(tpf_read_interface&) {}
product_definition::~product_definition() = default;

void product_definition::setDescription(const kr::Reference<text>& description) {
  m_description.replace(*this, description);
}

bool product_definition::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  if (m_owner) file.printf("%s  owned by 0x%p\n", file.spaces(level + 1), m_owner);
  file.dumpPart(m_name.get(), level + 1);
  file.dumpPart(m_description.get(), level + 1, "description");
  file.dumpPart(m_origin.get(), level + 1);
  return true;
}

void product_definition::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.writePart(m_origin.get());
  out.writePart(m_name.get());
  out.writePart(m_description.get());
}

bool product_definition::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_origin = in.readReference<product_origin>();
  m_name.hold(in.readReference<label>());
  m_description.hold(in.readReference<text>());
  return true;
}

void product_definition::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new product_definition(in));
}

}  // namespace krModelDefn
