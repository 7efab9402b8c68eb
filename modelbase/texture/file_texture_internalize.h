#pragma once

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "krString/IString.h"

namespace krModelDefn {

class file_texture;
class model;

// Reads the picture files that a model's materials name into the model. Channels that name the same
// unchanged file share one copy. For one run.
class file_texture_internalize {
 public:
  using IString = krString::IString;

  // The counters start at 0 and must outlive this object. The second counts files that differ from
  // the copy which the model already held.
  file_texture_internalize(model* owner, int& missingCount, int& differentCount);
  ~file_texture_internalize();

  // Always true: what is missing is reported and counted, and its channel stays as it is.
  bool internalizeAllFileTextures();

 private:
  struct Source;

  void createTextureNameMap();
  template <class Channel>
  void internalizeFileTexture(Channel& channel);
  // `foundName` is set when the file lay elsewhere.
  file_texture* internalizeTexture(const IString& name, IString& foundName);
  Source locate(const IString& name) const;
  file_texture* read(const IString& name, Source& source);

  model& m_model;
  int& m_missingCount;
  int& m_differentCount;
  kr::unordered_map<IString, kr::Reference<file_texture>> m_textures;  // by the channels' names
};

}  // namespace krModelDefn
