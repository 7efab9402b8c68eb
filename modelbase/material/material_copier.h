#pragma once

#include "kr/unordered_map.h"
#include "modelbase/material/file_texture.h"
#include "modelbase/material/surface_material.h"

namespace krModelDefn {

class model;

// Copies materials with pictures for a model that takes them over from another. Saving a model
// renames its pictures, and so does moving them into or out of it, so each needs channels of its
// own. For one import, in which what the materials share stays one object.
class material_copier {
 public:
  // Where `to` would not find a picture under the name that it has in `from`, the copy gets another
  // one, or holds the picture if that lies in a package. Without `from` all names stay.
  material_copier(const model* from, model& to) : m_from(from), m_to(to) {}

  // Null for a material without pictures, which can be shared, and for one without a name.
  kr::Reference<surface_material> copy(surface_material& original);
  kr::Reference<surface_material> copyUnder(const kr::Reference<label>& name,
                                            surface_material& original);

 private:
  using IString = krString::IString;
  struct Picture {
    IString name;
    kr::Reference<file_texture> content;
  };

  template <class T>
  kr::Reference<T> copyPart(T* original);
  template <class... Kinds>
  void copyAsOneOf(entity& original);
  template <class T>
  T& note(const T& original, T* copy);

  void copyAs(colour_assignment& original);
  void copyAs(value_assignment& original);
  void copyAs(colour_balance& original);
  void copyAs(rgb_channel& original);
  void copyAs(constant_value_channel& original);
  template <class Channel>
  void copyAs(Channel& original);  // of a picture

  const Picture& pictureCalled(const IString& name);
  Picture findPicture(const IString& name) const;

  const model* const m_from;
  model& m_to;
  kr::unordered_map<const entity*, kr::Reference<entity>> m_copies;
  kr::unordered_map<IString, Picture> m_pictures;
};

}  // namespace krModelDefn
