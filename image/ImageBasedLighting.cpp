/*
 * Turns a light probe image into matrices for diffuse light and into specular maps cached by
 * reflectance key. Setting or reading a probe only checks and stores it. The first request for
 * light goes through updateLightCoeffs, which shrinks the probe and fills m_irradiance and m_light
 * together, so a non-null m_light marks both as computed. Specular maps then combine m_light with
 * the sampled reflectance. The rotation matrices and their filename are shared by the whole
 * process and have to load before any light is computed.
 */
#include "image/ImageBasedLighting.h"

#include "image/ImageFilter.h"
#include "image/ImagePackets.h"
#include "krUtil/Progress.h"

namespace krImage {
namespace {

constexpr int kWidth = 200, kHeight = 100;  // of all that is computed

// The filename is made on first use and never destroyed, so it stays valid for code that runs
// while other statics are torn down.
krOS::Filename& rotationMatrixFilename() {
  static auto& sFilename = *new krOS::Filename;
  return sFilename;
}

// The map that an image makes as a light probe, or null and why not.
kr::Reference<EnvironmentMap> probeOf(Image* image, krUtil::Error& error) {
  if (!image) {
    error = krUtil::Error(1, "Image-based lighting file not found.");
    return nullptr;
  }
  kr::Reference<EnvironmentMap> map(newEnvironmentMap(*image));
  if (!map) {
    error = krUtil::Error(1,
                          "The image you have specified is not a recognized environment map shape."
                          "Please consult the documentation for descriptions of the supported "
                          "types.");
  } else if (map->type() == EnvironmentMap::kSphere) {
    // A sphere is recognized but refused, and dropping the map keeps the rule that a non-null
    // result is a usable probe. On success the error isn't touched, so an old one stays.
    error = krUtil::Error(1,
                          "Image based lighting only supports vertical cross and "
                          "latitude-longitude environment maps.");
    map.reset();
  }
  return map;
}

void report(krUtil::Progress* progress, double fraction) {
  if (progress) progress->set(fraction);
}

}  // namespace

void ImageBasedLighting::setRotationMatrixFilename(const krOS::Filename& filename) {
  rotationMatrixFilename() = filename;
}

// The light is held by a unique_ptr and isn't copied; the null m_light makes the copy compute its
// own on demand. Without the self-assignment check that reset would throw away the object's own
// light.
ImageBasedLighting& ImageBasedLighting::operator=(const ImageBasedLighting& other) {
  if (this == &other) return *this;
  m_haveLightProbe = other.m_haveLightProbe;
  m_reflectionMap = other.m_reflectionMap;
  m_light.reset();
  m_irradiance = other.m_irradiance;
  m_specularMaps = other.m_specularMaps;
  return *this;
}

void ImageBasedLighting::clear() {
  m_haveLightProbe = false;
  m_reflectionMap.reset();
  m_light.reset();
  m_irradiance.clear();
  m_specularMaps.clear();
}

void ImageBasedLighting::setLightProbe(TypedImage<FloatPixel3<float>>* image,
                                       krUtil::Error& error) {
  const kr::Reference<Image> keep(image);  // it may be the probe at hand
  clear();
  // Null is a request to remove the probe, so it clears the error here instead of reaching
  // probeOf, which would report a missing file.
  if (!image) {
    error = krUtil::Error();
    return;
  }
  m_reflectionMap = probeOf(image, error);
  m_haveLightProbe = bool(m_reflectionMap);
}

// The probe as a latitude-longitude image of the size that is computed with.
kr::Reference<EnvironmentMap> ImageBasedLighting::smallProbe() const {
  kr::Reference<Image> image(m_reflectionMap->image());
  if (m_reflectionMap->type() == EnvironmentMap::kLatLong) {
    // Strong reductions are blurred first, into a new image so that the stored probe stays sharp.
    // A width of 1600 passes 1600 / 200 + 1 = 9 to the blur; a width of 400 goes straight to
    // resize.
    if (image->xSize() > 2 * kWidth) {
      const kr::Reference<Image> blurred(image->createEmpty());
      imageBlur(*image, *blurred, image->xSize() / kWidth + 1, false, false);
      image = blurred;
    }
    image = resize(*image, kWidth, kHeight, true);
    return newEnvironmentMap(*image);
  }
  const kr::Reference<EnvironmentMap> map(
      newEnvironmentMap(*new TypedImage<FloatPixel3<float>>(kWidth, kHeight)));
  remap(*m_reflectionMap, *map);
  return map;
}

// Needs a non-null m_reflectionMap, which callers ensure by testing m_haveLightProbe. A failure
// leaves m_light null, so the next call tries again.
bool ImageBasedLighting::updateLightCoeffs(krUtil::Progress* progress) {
  if (m_light) return true;
  // The cast to float pixels below relies on this, since a map read from a packet may hold another
  // pixel type.
  if (m_reflectionMap->image()->pixelTypeId() != kPixelFloat3) return false;
  if (!initializeReflectance(krOS::systemPath(rotationMatrixFilename().getPath()).asChar(),
                             progress))
    return false;

  checkpoint(nullptr);
  const kr::Reference<EnvironmentMap> probe = smallProbe();
  IrradianceAlg irradiance;
  irradiance.accumulate(*probe);
  irradiance.getIrradiance(m_irradiance);
  checkpoint("irradiance");

  m_light = std::make_unique<LightCoefficients>(20);
  computeLightCoeffs(static_cast<TypedImage<FloatPixel3<float>>&>(*probe->image()), *m_light);
  return true;
}

// The result of the update is ignored on purpose of the fallback: if it fails, m_irradiance is
// given as it stands, which may be what a copy or a packet brought.
void ImageBasedLighting::getIrradiance(Irradiance& irradiance, krUtil::Progress* progress) {
  if (m_haveLightProbe) updateLightCoeffs(progress);
  irradiance = m_haveLightProbe ? m_irradiance : Irradiance();
}

EnvironmentMap* ImageBasedLighting::getSpecularMap(const ReflectanceFunction& function,
                                                   krUtil::Progress* progress) {
  if (!m_haveLightProbe) return nullptr;
  if (const auto known = m_specularMaps.find(function.getKey()); known != m_specularMaps.end()) {
    // This also answers for functions known to be unusable, whose entry holds a null map, without
    // sampling them again.
    known.value().used = true;
    return known.value().map.get();
  }
  // The matrices may have been freed since the light was computed. What fails for want of them may
  // succeed later, so it isn't remembered.
  if (!updateLightCoeffs(progress) ||
      !initializeReflectance(krOS::systemPath(rotationMatrixFilename().getPath()).asChar(),
                             nullptr))
    return nullptr;

  report(progress, 0.1);
  ReflectanceArray coefficients(21, 21, 21);
  FloatPixel3<double> energy(0);
  {
    // The block ends the life of the 100 * 100 * 200 = 2,000,000 samples before the reflection is
    // computed.
    checkpoint(nullptr);
    ReflectanceArray samples(100, 100, 200);
    function.sampleBrdf(samples, energy);
    checkpoint("brdf sampling");
    if (energy.r == 0 || energy.g == 0 || energy.b == 0) {
      // The empty entry has a null map and counts as used, so the failure is remembered until the
      // entry is swept or the probe changes.
      m_specularMaps[function.getKey()] = {};
      return nullptr;
    }
    computeBrdfCoeffs(samples, coefficients, 10);
  }
  report(progress, 0.4);

  int lightOrder, brdfOrder;
  computeOrder(*m_light, coefficients, energy, lightOrder, brdfOrder);
  TypedImage<SH10> reflection;
  computeReflectionCoeffs(*m_light, coefficients, lightOrder, brdfOrder, reflection, progress);
  const kr::Reference image(new TypedImage<FloatPixel3<float>>);
  // The view is fixed, so the map depends on the normal alone and one map for each key is enough.
  constexpr double kView[3] = {0, 0, 1};
  computeSpecularMap(reflection, kView, 10, 1, *image);
  report(progress, 1);

  const kr::Reference<EnvironmentMap> map(new LatLongMap(kWidth, kHeight));
  map->setImage(image.get());
  m_specularMaps[function.getKey()] = {map, true};
  return map.get();
}

void ImageBasedLighting::markSpecularMapUsed(int key) {
  // Looking up with find keeps an unknown key from creating an empty entry, which getSpecularMap
  // would take for an unusable function.
  if (const auto i = m_specularMaps.find(key); i != m_specularMaps.end()) i.value().used = true;
}

void ImageBasedLighting::markAllSpecularMapsUnused() {
  for (auto i = m_specularMaps.begin(); i != m_specularMaps.end(); ++i) i.value().used = false;
}

// Second half of a sweep: mark all unused, mark or request what is still needed, then call this.
// Pointers from getSpecularMap may dangle afterwards.
void ImageBasedLighting::deleteUnusedSpecularMaps() {
  for (auto i = m_specularMaps.begin(); i != m_specularMaps.end();) {
    if (i.value().used)
      ++i;
    else
      i = m_specularMaps.erase(i);
  }
}

void ImageBasedLighting::writeSubPacket(ioWriteContext& context) const {
  // Each image is written before the reference to it, and for cached maps also before the entry's
  // own subpacket starts. The order must match readSubPacket.
  const auto writeMap = [&](const EnvironmentMap* map) {
    const Image* image = map ? map->image() : nullptr;
    packetFile::writeImage(context, image);
    return image;
  };
  context.startSubPacket();
  context.writeBool(m_haveLightProbe);
  packetFile::writeIrradiance(context, m_irradiance);
  context.writeReference(writeMap(m_reflectionMap.get()), false);
  context.writeInt(m_specularMaps.size());
  for (auto i = m_specularMaps.begin(); i != m_specularMaps.end(); ++i) {
    const Image* image = writeMap(i.value().map.get());
    context.startSubPacket();
    context.writeInt(i.key());
    context.writeReference(image, false);
    context.endSubPacket();
  }
  context.endSubPacket();
}

void ImageBasedLighting::readSubPacket(ioReadContext& context) {
  clear();
  krUtil::Error ignored;
  const auto readMap = [&] {
    return probeOf(packetFile::ReadInterface::imageAt(context, context.readReferenceUsage()),
                   ignored);
  };
  context.startSubPacket();
  const bool haveLightProbe = context.readBool();
  packetFile::readIrradiance(context, m_irradiance);
  m_reflectionMap = readMap();
  m_haveLightProbe = haveLightProbe && m_reflectionMap;
  // The loop also ends when the data runs out, so a wrong count can't keep it going. Entries
  // without a map are dropped, and their functions are sampled again when asked for.
  for (int i = context.readInt(); i > 0 && context.hasPacketData(); --i) {
    context.startSubPacket();
    const int key = context.readInt();
    if (const kr::Reference<EnvironmentMap> map = readMap()) m_specularMaps[key] = {map, true};
    context.endSubPacket();
  }
  context.endSubPacket();
}

}  // namespace krImage
