#pragma once

#include "support/objects/Singleton.h"
#include "support/parameters/ValueParameterGroup.h"

namespace krSupport {

// The machine that the application runs on, the display device chosen for it, and the switches of
// the configuration. Takes no lock: the host sets it up before the renderer starts.
class SystemInformation : public Singleton<SystemInformation> {
 public:
  using IString = krString::IString;

  static constexpr const char16_t* kOpenGLDevice = u"VirtualDeviceGL";
  static constexpr const char16_t* kDx9Device = u"VirtualDeviceDx9";
  static constexpr const char16_t* kDx11Device = u"VirtualDeviceDx11";
  // Is stored as kDx11Device with the type kSoftwareDevice.
  static constexpr const char16_t* kDx11SoftwareDevice = u"VirtualDeviceDx11SW";
  enum DeviceType { kHardwareDevice = 1, kSoftwareDevice = 3 };

  enum Shortcoming {
    kNoVertexProfile = 1,
    kNoFragmentProfile = 2,
    kTooLittleVideoMemory = 4,
    kTooLittleSystemMemory = 8
  };

  // "unknown" where the system doesn't tell, as for the video processor.
  const IString& getOSName() const { return m_osName; }
  const IString& getProcessorName() const { return m_processorName; }
  const IString& getVideoProcessorName() const { return m_videoProcessorName; }
  int getSystemMemorySizeInMB() const { return m_systemMemoryMB; }
  // The driver moves textures out to the machine's memory, so that is their limit.
  int getVideoMemorySizeInMB() const { return m_systemMemoryMB; }

  // Items like "vp=vp40|fp=fp40|vram=500|ram=2000", the memory in MB; others are ignored.
  void setMinimumRequirements(const IString& text);
  const IString& getMinimumVertexProfile() const { return m_minimumVertexProfile; }
  const IString& getMinimumFragmentProfile() const { return m_minimumFragmentProfile; }
  void setVertexProfileSupport(bool supported) { m_hasVertexProfile = supported; }
  void setFragmentProfileSupport(bool supported) { m_hasFragmentProfile = supported; }
  bool isSystemProfileSet() const { return m_hasVertexProfile && m_hasFragmentProfile; }
  int checkMinimumRequirementStatus() const;  // the sum of the known Shortcomings

  kr::Reference<ValueParameterGroup> configuration() const { return m_configuration; }
  const IString& getConfigurationValue(const IString& name) const;  // empty if there is none
  bool isConfigSwitch(const IString& name) const;
  void setConfigSwitch(const IString& name, bool on);

  // Empty until a device is stored. With `choose` one is stored then: that of LUMIVIST_DEVICE_API
  // ("GL", "DX9", "DX11", "DX11SW"), else the user's preference, else Direct3D 11.
  const IString& getDisplayDevice(bool choose);
  // False for an unknown device. Without `force` a stored one stays, and the answer is whether it
  // is this one.
  bool setDisplayDevice(const IString& device, bool force);
  bool isDisplayDeviceOpenGL(bool choose) { return getDisplayDevice(choose) == kOpenGLDevice; }
  bool isDisplayDeviceDx9(bool choose) { return getDisplayDevice(choose) == kDx9Device; }
  bool isDisplayDeviceDx11(bool choose);
  bool isDisplayDeviceDx11SW(bool choose);
  bool isDisplayDeviceDx1x(bool choose) { return isDisplayDeviceDx11(choose); }
  IString getDisplayDeviceLabel();  // for users
  int getDisplayDeviceType() const { return m_displayDeviceType; }
  bool setDisplayDeviceType(int type);

  // The user's preference in the registry: 1 OpenGL, 9, 11, or 111 for software; else 0, none.
  static int getDisplayDevicePrefValue();
  static void setDisplayDevicePrefValue(int value);

  // Hosts ask for these, but they belong to another operating system: the answer is always no.
  bool get3GBSwitch() const { return false; }
  bool switchToWindowsBasicTheme() const { return false; }
  void setDisableThemeSwitch(bool) {}
  bool isSolidWorksInstalled() const { return false; }

 private:
  friend Singleton;

  SystemInformation();
  ~SystemInformation() = default;

  static void getDisplayDeviceDefaultValue(IString& device);

  IString m_osName, m_processorName, m_videoProcessorName;
  int m_systemMemoryMB;

  IString m_minimumVertexProfile = u"vp40";
  IString m_minimumFragmentProfile = u"fp40";
  int m_minimumSystemMemoryMB = 2000;
  int m_minimumVideoMemoryMB = 500;
  std::optional<bool> m_hasVertexProfile, m_hasFragmentProfile;  // once the renderer has told

  kr::Reference<ValueParameterGroup> m_configuration;
  int m_displayDeviceType = kHardwareDevice;
};

}  // namespace krSupport
