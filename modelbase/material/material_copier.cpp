/*
 * Copies a material part by part into new objects. A map from original to copy makes a part that
 * is reached twice come out as one object, and a second map resolves each picture name once.
 * Channels that hold their picture pass the same file_texture on; the others get a name for the
 * receiving model or, from another package, the bytes. Both maps last as long as the copier, so
 * materials whose common parts shall stay common must go through the same one.
 */
#include "modelbase/material/material_copier.h"

#include <algorithm>
#include <memory>

#include "io/PackageFile.h"
#include "modelbase/material/decal_texture_channel.h"
#include "modelbase/material/thread_texture_channel.h"
#include "modelbase/model/references.h"
#include "modelbase/texture/file_channels.h"

namespace krModelDefn {

using krString::IString;

namespace {

bool isInSamePackage(const model& a, const model& b) {
  const ioPackageFile *const ofA = a.file.getPackageFile(), *const ofB = b.file.getPackageFile();
  // Two models may have opened one package through different objects, so the file names decide
  // then. Two models without a package count as equal, as both pointers are null.
  return ofA == ofB || (ofA && ofB && ofA->getPackageFileName() == ofB->getPackageFileName());
}

}  // namespace

kr::Reference<surface_material> material_copier::copy(surface_material& original) {
  bool hasPictures = false;
  forEachFileChannel(original, [&](auto&) { hasPictures = true; });
  if (!hasPictures || !original.getName()) return nullptr;
  // The label is a new object with the same text. own_materials looks copies up by the label of
  // the original, so the two must not share one.
  return copyUnder(new label(original.getName()->asIString()), original);
}

// The asset and the shader strings are handed on as they are; only the parts are copied. A slot
// without a part stays empty, as copyPart() answers null for null.
kr::Reference<surface_material> material_copier::copyUnder(const kr::Reference<label>& name,
                                                           surface_material& original) {
  const kr::Reference made = new surface_material(name);
  made->setAsset(original.getAsset());
  made->setShaderType(original.getShaderType());
  made->setShaderImplementation(original.getShaderImplementation());
  made->setDiffuse(copyPart(original.getDiffuse(false)));
  made->setDiffuseValue(copyPart(original.getDiffuseValue()));
  made->setSpecular(copyPart(original.getSpecular(false)));
  made->setSpecularExponent(copyPart(original.getSpecularExponent(false)));
  made->setReflection(copyPart(original.getReflection(false)));
  made->setReflectivity(copyPart(original.getReflectivity(false)));
  made->setEccentricity(copyPart(original.getEccentricity(false)));
  made->setSpecularRolloff(copyPart(original.getSpecularRolloff(false)));
  made->setTransparency(copyPart(original.getTransparency(false)));
  made->setBumpMap(copyPart(original.getBumpMap()));
  made->setDisplacementMap(copyPart(original.getDisplacementMap()));
  made->setEmission(copyPart(original.getEmission(false)));
  made->setAmbient(copyPart(original.getAmbient(false)));
  return made;
}

template <class T>
kr::Reference<T> material_copier::copyPart(T* original) {
  if (!original) return nullptr;
  // If two materials share one rgb_channel, the first copy enters it here and the second finds it,
  // so both copies share one new channel. The keys are plain addresses, so the originals have to
  // stay alive while the copier is in use.
  if (!m_copies.contains(original))
    copyAsOneOf<colour_assignment, value_assignment, colour_balance, rgb_channel,
                constant_value_channel, file_texture_colour_channel, file_texture_value_channel,
                thread_file_texture_colour_channel, thread_file_texture_value_channel,
                decal_file_texture_colour_channel, decal_file_texture_value_channel>(*original);
  // The map holds plain entities. The cast back fits, as a copy has the very class of its
  // original.
  return dynamic_cast<T*>(m_copies[original].get());
}

// A part of a class that only the host knows stays shared.
template <class... Kinds>
void material_copier::copyAsOneOf(entity& original) {
  const auto tryAs = [&]<class Kind>(std::type_identity<Kind>) {
    // The class must match exactly. An object of a derived class would also pass a dynamic_cast,
    // but would be copied as its base and lose what it adds.
    if (typeid(original) != typeid(Kind)) return false;
    copyAs(dynamic_cast<Kind&>(original));
    return true;
  };
  // The fold stops at the first kind that fits. If none does, the part is entered as its own copy,
  // so copyPart() finds it like the others.
  if (!(tryAs(std::type_identity<Kinds>()) || ...)) m_copies[&original] = &original;
}

// Before its parts are copied, as these may lead back to it.
template <class T>
T& material_copier::note(const T& original, T* copy) {
  // From here on the map owns the copy, so the reference that is returned stays good while the
  // parts are filled in.
  m_copies[&original] = copy;
  return *copy;
}

void material_copier::copyAs(colour_assignment& original) {
  colour_assignment& made = note(original, new colour_assignment);
  made.setColour(copyPart(original.getColour()));
  made.setTexture(copyPart(original.getTexture()));
}

void material_copier::copyAs(value_assignment& original) {
  value_assignment& made = note(original, new value_assignment);
  made.setValue(copyPart(original.getValue()));
  made.setTexture(copyPart(original.getTexture()));
}

void material_copier::copyAs(colour_balance& original) {
  colour_balance& made = note(original, new colour_balance);
  // A statement of its own, so that the factor is copied before the offset; two calls among the
  // arguments would run in an unspecified order.
  const kr::Reference factor = copyPart(original.getRGBAmult());
  made.takeTerms(factor, copyPart(original.getRGBAoffset()));
}

void material_copier::copyAs(rgb_channel& original) {
  float red, green, blue;
  original.getRGB(red, green, blue);
  // The object before the dot is evaluated before the argument, so the copy is already noted when
  // copyPart() goes on to the alpha channel.
  note(original, new rgb_channel(red, green, blue)).setAlpha(copyPart(original.getAlpha()));
}

void material_copier::copyAs(constant_value_channel& original) {
  note(original, new constant_value_channel(original.getValue()));
}

template <class Channel>
void material_copier::copyAs(Channel& original) {
  const IString& name = original.getFilename();
  // A channel with bytes of its own needs no search: it keeps its name, and the copy refers to the
  // same file_texture.
  const Picture picture =
      original.getFileTexture() ? Picture{name, original.getFileTexture()} : pictureCalled(name);
  Channel& made = note(original, new Channel(picture.name));
  made.setFileTexture(picture.content.get());
  // Set only where the name does not yield it. If "wood.dat" was given the extension of another
  // format, the copy would otherwise answer that of its name.
  if (original.getExtension() != made.getExtension()) made.setExtension(original.getExtension());
  made.setTransform(original.getTransform());
  // Settled at compile time for each kind of channel. A class that offers getColourBalance() must
  // have an alpha channel too, as one test covers both.
  if constexpr (requires { original.getColourBalance(); }) {
    made.setAlpha(copyPart(original.getAlpha()));
    made.setColourBalance(copyPart(original.getColourBalance()));
  }
  if constexpr (requires { original.getThreadInfo(); })
    made.setThreadInfo(original.getThreadInfo());
  if constexpr (requires { original.getDecalInfo(); }) made.setDecalInfo(original.getDecalInfo());
}

const material_copier::Picture& material_copier::pictureCalled(const IString& name) {
  // Failures are kept as well, with null content, so a missing file is searched for once. Channels
  // that name the same packed picture get the same file_texture.
  if (!m_pictures.contains(name)) m_pictures[name] = findPicture(name);
  return m_pictures[name];
}

material_copier::Picture material_copier::findPicture(const IString& name) const {
  if (!m_from) return {name, nullptr};
  // A picture outside a package is not read; it only gets a name that starts from the base of the
  // receiving model.
  if (!model_file::isFilenameInPackage(name))
    return {referenceFrom(*m_from, name, m_to.file.getFilenameBase()), nullptr};

  const ioPackageFileEntry* const entry = m_from->file.getPackageEntry(name);
  kr::vector<char> bytes;
  // The name stays and no bytes are held if there is no such entry, if both models use the same
  // package, or if reading fails. The read comes last, so it is spared in the first two cases.
  if (!entry || isInSamePackage(*m_from, m_to) || !m_from->file.readFile(name, bytes))
    return {name, nullptr};
  // The array is left unset, as the copy fills all of it. The smart pointer owns it until
  // release() hands it to the texture.
  auto content = std::make_unique_for_overwrite<char[]>(bytes.size());
  std::ranges::copy(bytes, content.get());
  const int time = static_cast<int>(entry->getTimeStamp());
  const kr::Reference texture = new file_texture(bytes.size(), content.release(), time);
  // Done here because the channel gets this texture through setFileTexture(), which knows nothing
  // of the receiving model.
  if (m_to.unload.opened()) m_to.unload.unload(texture.get());
  return {name, texture};
}

}  // namespace krModelDefn
