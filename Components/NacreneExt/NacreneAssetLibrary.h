#pragma once

#include "Components/NacreneExt/platform.h"
#include "krString/IString.h"

namespace NacreneExt {

// A library of material definitions, and where its files lie. It stays loaded until
// unloadLibrary(), also beyond the end of this object; copies refer to the same one.
class NacreneAssetLibrary {
 public:
  using IString = krString::IString;

  bool loadSystemLibrary();
  // For "A/B/x.trvllib" the textures lie in "A/Textures/".
  bool loadAlternativeLibrary(const IString& path);
  bool unloadLibrary();

  const assets::IAssetLibrary* library() const { return m_library.get(); }
  const IString& libraryId() const { return m_id; }
  const IString& libraryPath() const { return m_path; }
  const IString& libraryTexturePath() const { return m_texturePath; }
  const IString& libraryDefinitionDir() const { return m_definitionDir; }

  // Instances and definitions are the caller's to release; null if there is no such definition.
  // `classId` is a definition's id, or a material type such as "NcrMaterial::Metal". Those of the
  // system library, with their properties, stand in platform/assets/library/System.trvllib. Of the
  // two kinds of glass "SolidGlass" is for closed bodies, "Glazing" for sheets without a thickness.
  assets::IAssetInstance* createAsset(const IString& classId) const;
  static assets::IAssetInstance* createAsset(const assets::IAssetLibrary* library,
                                             const IString& id);
  static assets::IAssetDefinition* getAssetDefinition(const assets::IAssetLibrary* library,
                                                      const IString& id);
  // Null if it isn't loaded.
  static kr::Reference<const assets::IAssetLibrary> getAssetLibrary(const IString& id);

 private:
  bool load(const IString& path, const IString& texturePath);
  void determineLibraryDefinitionDir();

  kr::Reference<const assets::IAssetLibrary> m_library;
  IString m_id, m_path, m_texturePath, m_definitionDir;
};

}  // namespace NacreneExt
