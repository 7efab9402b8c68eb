#pragma once

#include "kr/list.h"
#include "scene/assets/NacreneSourceParameter.h"
#include "support/parameters/ParameterGroup.h"

namespace krScene {

// A material asset as a group of parameters. First come the extension parameters, which are the
// group's own and no part of the asset, by name. Then come the native ones: each property, and for
// one with a map its "_source" and the map's parameters as "<property>_<name>".
//
// A path such as "material_Color|map_Color1" names the map that is reached through these
// properties. One thread at a time, even for reading.
//
// The sizes of maps are lengths in the scene, also on a mesh in another unit that a group scales.
// Wood, marble, noise and other solid maps lie in the part. Pictures, tiles, checkers and gradients
// are laid by the mesh's texture coordinates: its STs, or else its UVs. There one step is a
// centimetre, or what the appearance's draw property "uvUnit" says, such as "mm" or "in". The ray
// tracer lays most solid maps so, too. A tessellated surface has its parameters as UVs, which may
// be in any range; examples/show/ModelFile.cpp makes lengths of them.
//
// Where UVs run from 0 to 1, as in OBJ files, a picture covers them once if
// "material_Color_map_Width" and "material_Color_map_Height" are a centimetre.
//
// "Water" may fill a basin exactly. Between very coarse meshes it had better reach into the wall,
// as with the basin's inner surfaces moved by half of that (nq_srf_offset). In an aquarium, drawn
// water is too light before opaque things that are nearer to it than 4 % of its least extent. What
// is opaque, as milk, has stripes where it touches clear glass, unless it reaches into the wall.
class NacreneParameterGroup : public krSupport::ParameterGroup {
 public:
  using Parameter = krSupport::Parameter;
  template <class T>
  using Iterator = kr::Reference<krSupport::ParameterIteratorBase<T>>;

  // Takes over the caller's count of the asset and converts its lengths to the scene's unit.
  // Without an asset the group is empty.
  explicit NacreneParameterGroup(assets::IAssetInstance* asset);
  NacreneParameterGroup(const NacreneParameterGroup&) = delete;
  kr::Reference<ParameterGroup> clone() const override;  // over a copy of the asset; null without

  assets::IAssetInstance* getAssetInstance() const { return m_asset.get(); }  // borrowed
  IString getAssetIdentifier() const;
  unsigned getUIDefinitionCount() const;
  IString getUIDefinition(int i) const;  // a path below the library's definitions, or empty

  // Also finds "<name>_source" of a property without a map, "<path>:<name>", and the asset's
  // "thumbnail", "keyword" and "description".
  kr::Reference<Parameter> getParameterByName(const IString& name) const override;
  int getParameterCount() const override;  // as it was when first asked for
  Iterator<Parameter> getIterator() const override;
  Iterator<NacreneParameter> getNativeIterator() const;
  Iterator<Parameter> getExtensionParameterIterator() const;

  // An extension parameter. Nothing else can be added, and nothing removed.
  kr::Reference<Parameter> createParameter(const IString& name, Parameter::Type type,
                                           const IString& value) override;
  bool addParameter(const kr::Reference<Parameter>&) override { return false; }
  bool removeParameter(const kr::Reference<Parameter>&) override { return false; }
  bool removeAllParameters() override { return false; }

  // A new group over the map itself; null if a connection on the way is off.
  kr::Reference<ParameterGroup> getConnectedParameterGroup(const IString& path) const override;
  // Append the path of each map that has a property of that name; the second those below `asset`.
  void getNacreneLinkedParametersPaths(kr::list<IString>& paths, const IString& name) const;
  void handleLinkTextureTransforms(const assets::IAssetInstance* asset, const IString& path,
                                   kr::list<IString>& paths, const IString& name) const;

  // Extension parameters don't count.
  bool isEquivalent(const NacreneParameterGroup& other) const;
  bool isEquivalent(const ParameterGroup& other) const override;
  bool operator==(const ParameterGroup& other) const override;

  void dbgPrintParameters(const char* prefix) const;

 protected:
  ~NacreneParameterGroup() override = default;

 private:
  std::vector<kr::Reference<NacreneParameter>> nativeParameters() const;
  std::vector<kr::Reference<Parameter>> extensionParameters() const;
  kr::Reference<NacreneSourceParameter> findSource(const IString& name) const;
  kr::Reference<Parameter> describe(const IString& name) const;

  const kr::Reference<assets::IAssetInstance> m_asset;
  std::map<IString, kr::Reference<Parameter>> m_extensions;
  // Those that were asked for by name, for the maps that they keep.
  mutable std::map<IString, kr::Reference<NacreneSourceParameter>> m_sources;
  mutable int m_parameterCount = -1;
};

}  // namespace krScene
