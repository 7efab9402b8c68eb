#pragma once

#include <memory>

#include "image/Irradiance.h"
#include "image/ReflectionMap.h"
#include "kr/map.h"
#include "krOS/Filename.h"
#include "krUtil/Error.h"

class ioReadContext;
class ioWriteContext;

namespace krImage {

// How a material reflects. The key names it in caches.
class ReflectanceFunction {
 public:
  ReflectanceFunction() = default;
  ReflectanceFunction(const ReflectanceFunction&) = default;
  ReflectanceFunction& operator=(const ReflectanceFunction&) = default;
  virtual ~ReflectanceFunction() = default;

  // Fills the grid of `computeBrdfCoeffs` and gives the energy that the expansion is measured
  // against; a channel without energy makes the function unusable.
  virtual void sampleBrdf(ReflectanceArray& samples, FloatPixel3<double>& energy) const = 0;

  void setKey(int key) { m_key = key; }
  int getKey() const { return m_key; }
  bool operator<(const ReflectanceFunction& other) const { return m_key < other.m_key; }
  bool operator==(const ReflectanceFunction& other) const { return m_key == other.m_key; }

 protected:
  bool m_flag = false;  // free for subclasses

 private:
  int m_key = 0;
};

// The light of one probe: a picture for reflections, matrices for diffuse light, and a specular map
// for each reflectance that was asked for. Made on first use. For one thread at a time.
class ImageBasedLighting {
 public:
  ImageBasedLighting() = default;
  // Copies share the pictures and compute their own light.
  ImageBasedLighting(const ImageBasedLighting& other) { *this = other; }
  ImageBasedLighting& operator=(const ImageBasedLighting& other);
  virtual ~ImageBasedLighting() = default;

  // The text file of rotation matrices (see initializeReflectance); without it there is no light.
  static void setRotationMatrixFilename(const krOS::Filename& filename);

  // A latitude-longitude map or a vertical cross. Anything else gives an error and no probe; null
  // takes the probe away.
  void setLightProbe(TypedImage<FloatPixel3<float>>* image, krUtil::Error& error);
  bool haveUsableLightProbe() const { return m_haveLightProbe; }

  EnvironmentMap* getReflectionMap() const { return m_reflectionMap.get(); }
  void getIrradiance(Irradiance& irradiance, krUtil::Progress* progress);
  // Null when there is no probe or light, or the function can't be used. Owned by the cache.
  EnvironmentMap* getSpecularMap(const ReflectanceFunction& function, krUtil::Progress* progress);

  void markSpecularMapUsed(int key);
  void markAllSpecularMapsUnused();
  void deleteUnusedSpecularMaps();

  void writeSubPacket(ioWriteContext& context) const;
  void readSubPacket(ioReadContext& context);  // needs a packetFile::ReadInterface on the context

 private:
  struct SpecularMap {
    kr::Reference<EnvironmentMap> map;  // null for an unusable function
    bool used = true;
  };

  void clear();
  bool updateLightCoeffs(krUtil::Progress* progress);
  kr::Reference<EnvironmentMap> smallProbe() const;

  bool m_haveLightProbe = false;
  kr::Reference<EnvironmentMap> m_reflectionMap;
  std::unique_ptr<LightCoefficients> m_light;
  Irradiance m_irradiance;
  kr::map<int, SpecularMap> m_specularMaps;
};

}  // namespace krImage
