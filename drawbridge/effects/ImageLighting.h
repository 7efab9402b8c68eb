#pragma once

#include "drawbridge/effects/MaterialValues.h"

namespace krDrawBridge {

// The settings of an environment that lights a scene with a picture.
struct IBLInstanceData {
  IBLInstanceData() = default;
  explicit IBLInstanceData(const ParametersRef& values);
  bool operator==(const IBLInstanceData& other) const {  // whatever the normals
    return transform == other.transform && gain == other.gain && sourceImage == other.sourceImage;
  }

  krLinear::AffineMatrix transform;
  float gain = -1;
  IString sourceImage;
  IString normalProperty;
};

// Keeps the one instance for image-based lighting, and makes it anew when the settings change.
class ImageLighting {
 public:
  explicit ImageLighting(AVirtualDevice& device) : m_device(device) {}

  // Borrowed. A material that reflects its own texture gets the present one, which may be null; so
  // is that of a picture that can't be read.
  IBLInstance* instanceFor(const ParametersRef& values);

 private:
  void rebuild(const ParametersRef& values);

  AVirtualDevice& m_device;
  IBLInstanceData m_data;
  AutoPtr<IBLInstance> m_instance;
};

}  // namespace krDrawBridge
