#pragma once

#include <memory>

#include "kr/ReferenceCount.h"
#include "krString/IString.h"

namespace krModelDefn {

class model;
class tpf_read_model;

// The place where the names of a material's pictures start: that of the model which made, read or
// copied it, also after that has ended.
class material_home {
 public:
  explicit material_home(const model& owner);
  ~material_home();

  void modelEnds();
  // The model, or an empty one that finds the same files.
  std::shared_ptr<const model> getModel() const;

 private:
  const model* m_model;  // null once it has ended
  krString::IString m_folder, m_name;
  kr::Reference<tpf_read_model> m_package;
};

}  // namespace krModelDefn
