#pragma once

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "krString/IString.h"

namespace krModelDefn {

class file_texture;
class model;

// Writes the pictures that a model holds into a folder, and has its channels name those files. No
// file is overwritten: an equal one is used, and beside another the picture gets "_dup01" and so on
// added to its name. For one run.
class file_texture_externalize {
 public:
  using IString = krString::IString;

  // The counters start at 0 and must outlive this object.
  file_texture_externalize(model* owner, const IString& directory, int& reusedCount,
                           int& dupNameCount);
  ~file_texture_externalize();

  // A picture that can't be written stays in the model; the others go on, and the answer is false.
  bool externalizeAllFileTextures();

 private:
  template <class Channel>
  bool externalizeFileTexture(Channel& channel);
  bool externalizeTexture(IString& name,
                          file_texture* texture);  // the name becomes the file's path
  // True when the file that it finds holds the picture already.
  bool createExternalFilename(const IString& name, IString& path, const file_texture& texture);
  IString nameForModel(const IString& path) const;

  model& m_model;
  const IString m_directory;
  int& m_reusedCount;
  int& m_dupNameCount;
  kr::unordered_map<kr::Reference<file_texture>, IString> m_written;
};

}  // namespace krModelDefn
