#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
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
  struct PresentFile {
    std::int64_t size;
    std::optional<std::size_t> hash{};  // made when a picture of this size comes by
  };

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
  // What was found under a name and its numbers, by number. Else many pictures of one name would
  // each have to look at all the files of those before.
  kr::unordered_map<IString, kr::vector<PresentFile>> m_present;
};

}  // namespace krModelDefn
