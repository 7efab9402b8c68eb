#pragma once

namespace krModelDefn {

class dump_file;
class entity;
class model;
class persistent_entity;
class tpf_read_interface;
class tpf_write_interface;

// What the aspects of a model have in common: they stay with the model whose members they are.
class model_aspect {
 public:
  model_aspect(const model_aspect&) = delete;
  model_aspect& operator=(const model_aspect&) = delete;

  void setOwner(model* owner) { m_owner = owner; }

 protected:
  model_aspect() = default;
  ~model_aspect() = default;

  model* m_owner = nullptr;
};

}  // namespace krModelDefn
