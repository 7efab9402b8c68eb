#pragma once

#include "qvr/Types.h"

namespace krQVR {

// The three textures of image-based lighting for an environment picture: the picture itself, and
// filtered ones for glossy and for matt surfaces. Those two are made once for each picture and
// device, and stay in the device's texture cache.
class QVRIBLGenerator {
 public:
  using Texture = AutoPtr<TextureInstance>;

  explicit QVRIBLGenerator(AVirtualDevice& device) : myDevice(device) {}

  // False for a dynamic texture, and for a picture that cannot be read or doesn't fit into the
  // device's memory. `isCube` tells a cube from a latitude-longitude picture.
  bool compute(const IString& name, Texture& reflection, Texture& glossy, Texture& diffuse,
               bool& isCube);
  // The same without filtering: false, with the reflection only, while the others are not there.
  bool tryAcquireCachedResults(const IString& name, Texture& reflection, Texture& glossy,
                               Texture& diffuse, bool& isCube);

  // The name under which a texture instance tells the ray tracer that no file holds its pixels.
  static UString* inMemoryHintName();

 private:
  TextureInstance* acquireReflectionTexture(const IString& name, bool& isCube);
  bool acquireDiffuseAndGlossyTextures(const IString& name, Texture& glossy, Texture& diffuse);
  bool render(AFragment& generator);
  static void setBXTInMemTexHint(TextureInstance& texture);

  AVirtualDevice& myDevice;
};

}  // namespace krQVR
