#pragma once

#include "kr/map.h"
#include "kr/unordered_map.h"
#include "krString/IString.h"

namespace krModelDefn {

// Which of the models in a package names which texture and which other model, as a text for people.
class tpf_reference_index {
 public:
  using IString = krString::IString;

  void addTexture(const IString& model, const IString& texture) {
    m_references[model].textures.insert(texture);
  }
  void addModel(const IString& model, const IString& external) {
    m_references[model].models.insert(external);
  }

  // Depth first from the master; a model's own lines stand where it is first met. In UTF-8.
  krString::CString asText(const IString& master) const;

 private:
  struct tpfModelReferences {
    kr::set<IString> textures, models;
  };

  void list(const IString& model, int level, kr::unordered_set<IString>& visited,
            krString::CString& text) const;

  kr::unordered_map<IString, tpfModelReferences> m_references;
};

}  // namespace krModelDefn
