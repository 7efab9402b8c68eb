#pragma once

#include "drawbridge/effects/MaterialValues.h"

namespace krDrawBridge {

// The settings of an environment that lights a scene with a picture.
struct IBLInstanceData {
  IBLInstanceData() = default;
  explicit IBLInstanceData(const ParametersRef& values);
  bool operator==(const IBLInstanceData&) const = default;

  krLinear::AffineMatrix transform;
  float gain = -1;
  IString sourceImage;  // one or more names for it, as of a texture
};

// Keeps the one instance for image-based lighting, and makes it anew when the settings or the
// picture's file change.
// It serves objects however they turn their normals: their effects hand it the turned ones.
class ImageLighting {
 public:
  explicit ImageLighting(AVirtualDevice& device) : m_device(device) {}

  // Borrowed; null without a picture that can be read.
  IBLInstance* instanceFor(const ParametersRef& values);

 private:
  void refreshIBLInstance(const ParametersRef& values);
  bool hasFileChanged();  // asks once for each update

  AVirtualDevice& m_device;
  IBLInstanceData m_data;
  IString m_file;
  std::int64_t m_fileTime = 0;
  int m_comparedIn = 0;  // the update in which the time was last compared
  AutoPtr<IBLInstance> m_instance;
};

}  // namespace krDrawBridge
