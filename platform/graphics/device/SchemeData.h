#pragma once

#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {

// A scheme as the programs read it. While nothing but values changes, gathering allocates nothing.
class SchemeData {
 public:
  void Gather(const GraphicScheme& scheme, AVirtualDevice& device);

  const SchemeShape& Shape() const { return mShape; }
  const GlBuffer& Block() const { return *mBuffer; }
  TextureInstance* Texture(int value) const { return mTextures[value]; }
  ASamplerState* Sampler(int value) const { return mSamplers[value]; }
  int mStamp = -1;  // of the device when it was gathered

 private:
  struct Light {
    LightInstance* light;
    int number;  // its place in the scheme
    AFragment *fragment, *shadower;
    bool operator==(const Light&) const = default;
  };
  bool Changed(const GraphicScheme& scheme);
  void Rebuild();
  void WriteLights();
  void WriteValues();
  AParameter* ValueOf(const SchemeShape::Value& value) const;

  SchemeShape mShape;
  unsigned mEdits = 0;
  std::vector<Light> mFound, mLights;  // mLights in the order of the block
  AFragment* mEnvironment[3] = {};
  std::vector<vec4<int>> mGroups;  // for each kind its first light and their number
  std::vector<float> mBlock;
  std::vector<AutoPtr<TextureInstance>> mTextures;
  std::vector<AutoPtr<ASamplerState>> mSamplers;
  std::unique_ptr<GlBuffer> mBuffer;
};

}  // namespace QVR::Devices
