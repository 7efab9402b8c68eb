#include "qvr/QVRIBLGenerator.h"

#include "QVR/Brixtel.h"
#include "qvr/Constants.h"
#include "qvr/Convert.h"
#include "qvr/Fragments.h"
#include "qvr/QVRErrorHandler.h"
#include "qvr/Textures.h"

namespace krQVR {
namespace {

// A picture that is saved again under its name is another one.
KString keyOf(const char16_t* kind, const IString& name) {
  KString file = AssignKString(name);
  ObjModel::FileHandler()->FindFile(file, 3);
  const std::string time = std::to_string(fileTimeOf(file.String()));
  return KString(kind) + Intern(time.c_str()) + u":" + name.asWChar();
}
KString glossyKey(const IString& name) { return keyOf(u"GlossyIBL_of:", name); }
KString diffuseKey(const IString& name) { return keyOf(u"DiffuseIBL_of:", name); }

EEnvMapType layoutOf(std::int64_t width, std::int64_t height) {
  if (width == 2 * height) return kLatLong;
  if (width == height) return kMirrorBall;
  if (4 * width == 3 * height) return kUprightCross;
  return 3 * width == 4 * height ? kLyingCross : kOtherEnvMap;
}

class CacheLock {
 public:
  explicit CacheLock(TextureCache& cache) : m_cache(cache) { cache.Lock(); }
  CacheLock(const CacheLock&) = delete;
  ~CacheLock() { m_cache.Unlock(); }

 private:
  TextureCache& m_cache;
};

// False when the fragment lacks one of the inputs.
bool setGeneratorInputs(AFragment& generator, TextureInstance* picture, bool isCube) {
  const auto set = [&](const char16_t* name, auto value) {
    InParameter* const input = generator.Input(Intern(name));
    setIfChanged(input, value);
    return input != nullptr;
  };
  return set(isCube ? u"Cube" : u"latLong", picture) && set(u"MinShininess", 1.0f) &&
         set(u"MaxShininess", 256.0f) && set(u"ShininessCount", 8) && set(u"Dimension", 0) &&
         set(u"UseMRT", true);
}

TextureInstance* result(AFragment& generator, const char16_t* name) {
  const OutParameter* const output = generator.Output(Intern(name));
  return output ? output->AsTexture() : nullptr;
}

// The key may still name one of an earlier pair whose other half was dropped; that one goes.
bool fileUnder(TextureCache& cache, IBaseRaster* raster, const KString& key) {
  if (!cache.RemoveAt(cache.IndexOf(raster))) return false;
  UString* const name = Intern(key.String());
  cache.Remove(name);
  raster->Name(name);
  cache.Add(raster);
  return true;
}

}  // namespace

bool QVRIBLGenerator::compute(const IString& name, Texture& reflection, Texture& glossy,
                              Texture& diffuse, bool& isCube) {
  if (tryAcquireCachedResults(name, reflection, glossy, diffuse, isCube)) return true;
  if (!reflection) return false;
  const AutoPtr<AFragment> generator(CreateFragment(Intern(u"IBLImageGeneratorFragment")));
  if (!generator || !setGeneratorInputs(*generator, reflection, isCube) || !render(*generator))
    return false;
  glossy = result(*generator, u"GlossyVolumeMap");
  diffuse = result(*generator, u"DiffuseMap");
  if (!glossy || !diffuse) return false;
  setBXTInMemTexHint(*glossy);
  setBXTInMemTexHint(*diffuse);

  TextureCache& cache = *myDevice.Caches()->Textures();
  const CacheLock lock(cache);
  return fileUnder(cache, glossy->TheTexture(), glossyKey(name)) &&
         fileUnder(cache, diffuse->TheTexture(), diffuseKey(name));
}

bool QVRIBLGenerator::tryAcquireCachedResults(const IString& name, Texture& reflection,
                                              Texture& glossy, Texture& diffuse, bool& isCube) {
  glossy = diffuse = nullptr;
  reflection = acquireReflectionTexture(name, isCube);
  return reflection && acquireDiffuseAndGlossyTextures(name, glossy, diffuse);
}

TextureInstance* QVRIBLGenerator::acquireReflectionTexture(const IString& name, bool& isCube) {
  if (isDynamicTextureName(name)) return nullptr;
  ImageInfo picture;
  KString file = AssignKString(name);
  const bool exists = ObjModel::FileHandler()->FindFile(file, 3);
  if (!exists || !Sys::ImageHandler()->Describe(file, picture)) {
    reportErrorOnce(
        KString(exists ? u"The picture can't be read: " : u"There is no texture file ") + file);
    return nullptr;
  }
  const EEnvMapType layout = layoutOf(picture.width, picture.height);
  isCube = layout == kUprightCross;
  IBaseRaster* raster = nullptr;
  try {
    LargeTextureErrorHandler handler;
    myDevice.Caches()->Textures()->AcquireEnvironmentMap(raster, AssignUString(name), layout, 1, 0);
  } catch (const LargeTextureException&) {
    return nullptr;
  }
  return raster ? new TextureInstance(raster) : nullptr;
}

bool QVRIBLGenerator::acquireDiffuseAndGlossyTextures(const IString& name, Texture& glossy,
                                                      Texture& diffuse) {
  TextureCache& cache = *myDevice.Caches()->Textures();
  const CacheLock lock(cache);
  IBaseRaster* const glossyRaster = cache.Find(glossyKey(name));
  IBaseRaster* const diffuseRaster = cache.Find(diffuseKey(name));
  if (!glossyRaster || !diffuseRaster) return false;
  glossy = new TextureInstance(glossyRaster);
  diffuse = new TextureInstance(diffuseRaster);
  setBXTInMemTexHint(*glossy);
  setBXTInMemTexHint(*diffuse);
  return true;
}

bool QVRIBLGenerator::render(AFragment& generator) {
  const AutoPtr<ADrawContext> context(new ADrawContext(&myDevice));
  ScriptInterpreter interpreter(context);
  StateSetter states(&myDevice);
  for (const char16_t* name : {u"FillNoCull", u"ZOff", u"BlendOff"})
    states.RenderState(Intern(name));
  states.Commit();
  myDevice.BeginDraw();
  const bool done = interpreter.RenderFragment(&generator);
  myDevice.EndDraw();
  states.Restore();
  return done;
}

UString* QVRIBLGenerator::inMemoryHintName() {
  return Intern(u"QVR.Brixtel.BrixtelInMemoryHintAttachment");
}

void QVRIBLGenerator::setBXTInMemTexHint(TextureInstance& texture) {
  texture.AddRefCountedAttachment(inMemoryHintName(),
                                  new QVR::Brixtel::BrixtelInMemoryHintAttachment);
}

}  // namespace krQVR
