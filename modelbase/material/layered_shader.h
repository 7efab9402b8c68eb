#pragma once

#include "modelbase/material/surface_material.h"

namespace krModelDefn {

// The materials of a surface, in order. Whoever needs only one takes the first. Null materials
// never enter the list, and indices must lie within it.
class layered_shader : public entity {
 public:
  using Material = kr::Reference<surface_material>;

  layered_shader() = default;
  explicit layered_shader(const kr::vector<Material>& materials);

  int getNumShaders() const { return m_materials.size(); }
  bool isEmpty() const { return m_materials.isEmpty(); }
  const surface_material* getShader(int i) const { return m_materials[i].get(); }
  surface_material* getShader(int i) { return m_materials[i].get(); }
  const surface_material* getFirstShader() const { return isEmpty() ? nullptr : getShader(0); }
  surface_material* getFirstShader() { return isEmpty() ? nullptr : getShader(0); }

  void appendShader(const Material& material) { insertShader(getNumShaders(), material); }
  void insertShader(int i, const Material& material);
  void replaceShader(int i, const Material& material);  // announced as a value change only
  void eraseShader(int i);

  // The very same materials in the same order. Null and an empty list equal nothing.
  bool isEqual(const layered_shader* other) const;
  bool isEqual(const kr::vector<Material>& materials) const;

  // Each material takes the content of the other's at the same place, as far as both lists reach.
  void copyContentFrom(const layered_shader* other);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  part_list<surface_material, forwarding::appearance> m_materials;
};

}  // namespace krModelDefn
