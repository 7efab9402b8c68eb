/*
 * Gathers facts about the machine at construction, holds them against minimum requirements, and
 * keeps the chosen display device in a parameter group. One table ties together a device's name,
 * its value in the environment variable and its number in the registry. A choice goes from the
 * environment to the registry to a default and then through setDisplayDevice, which splits it into
 * a stored name and a device type. The two must be read together, since the software device shares
 * its stored name with Direct3D 11.
 */
#include "support/application/SystemInformation.h"

#include <cstdio>
#include <cstdlib>

#include "krOS/Environment.h"
#include "krOS/SysInfo.h"
#include "krRegistry/Registry.h"
#include "krUtil/Error.h"
#include "krUtil/text.h"
#include "support/application/MachineFacts.h"
#include "support/parameters/ParameterConstants.h"

namespace krSupport {

using krString::IString;

namespace {

constexpr const char16_t* kDeviceParameter = u"displaydevice";
// The year is that of this edition.
constexpr const char16_t* kPreferenceKey =
    uR"(HKEY_CURRENT_USER\SOFTWARE\Tremvale\Lumivist\2027\DisplayDevice)";
constexpr const char16_t* kPreferenceName = u"LUMIVIST_DISPLAY_DEVICE";

struct Device {
  const char16_t* name;
  const char16_t* inEnvironment;
  int preference;
};
// No row may use the preference 0, which the functions below return for "no preference".
constexpr Device kDevices[] = {{SystemInformation::kOpenGLDevice, u"GL", 1},
                               {SystemInformation::kDx9Device, u"DX9", 9},
                               {SystemInformation::kDx11Device, u"DX11", 11},
                               {SystemInformation::kDx11SoftwareDevice, u"DX11SW", 111}};

// The device that has this value in the given field, or null.
const Device* findDevice(auto Device::*field, const auto& value) {
  // The match is exact, so "gl" in the environment finds no device.
  for (const Device& device : kDevices)
    if (value == device.*field) return &device;
  return nullptr;
}

// Serves both reading and writing: 11 stays 11, while 12 becomes 0.
int validPreference(int value) { return findDevice(&Device::preference, value) ? value : 0; }

IString orUnknown(const IString& name) { return name.isEmpty() ? u"unknown" : name; }

IString trimmed(IString text) { return text.stripSpaces().rstripSpaces(); }

// Setting and testing a switch both take their word from here, so that they agree.
const IString& wordFor(bool value) {
  return ParameterConstants::instance()[value ? ParameterConstants::kTrue
                                              : ParameterConstants::kFalse];
}

}  // namespace

SystemInformation::SystemInformation()
    : m_osName(orUnknown(machine::systemName())),
      m_processorName(orUnknown(machine::processorNames())),
      m_videoProcessorName(u"unknown"),
      m_systemMemoryMB(krOS::sysInfo().totalPhysicalMemory() / 1024),
      m_configuration(new ValueParameterGroup(u"configuration", u"global", u"system_information")) {
}

void SystemInformation::setMinimumRequirements(const IString& text) {
  // Keys that the text leaves out keep their values, and of two items with the same key the later
  // wins.
  for (const IString& item : krUtil::split(text, u'|', true, false)) {
    const kr::vector<IString> parts = krUtil::split(item, u'=', true, false);
    // "ram" gives one part and "ram=1=2" three, so both are passed over.
    if (parts.size() != 2) continue;
    const IString key = trimmed(parts[0]).toLowerCase(), value = trimmed(parts[1]);
    if (key == u"vp") m_minimumVertexProfile = value;
    if (key == u"fp") m_minimumFragmentProfile = value;
    // Text without a number gives 0, a minimum that no machine falls below.
    if (key == u"vram") m_minimumVideoMemoryMB = std::atoi(value.asUTF8());
    if (key == u"ram") m_minimumSystemMemoryMB = std::atoi(value.asUTF8());
  }
}

int SystemInformation::checkMinimumRequirementStatus() const {
  int status = 0;
  // A profile that the renderer hasn't reported on counts as supported.
  if (!m_hasVertexProfile.value_or(true)) status |= kNoVertexProfile;
  if (!m_hasFragmentProfile.value_or(true)) status |= kNoFragmentProfile;
  const int videoMemoryMB = getVideoMemorySizeInMB();
  // A size of 0 isn't held against the machine here, unlike in the next check.
  if (videoMemoryMB != 0 && videoMemoryMB < m_minimumVideoMemoryMB) status |= kTooLittleVideoMemory;
  if (m_systemMemoryMB < m_minimumSystemMemoryMB) status |= kTooLittleSystemMemory;
  return status;
}

const IString& SystemInformation::getConfigurationValue(const IString& name) const {
  // The result is a reference, so the empty answer must outlive the call.
  static const IString none;
  const auto parameter = m_configuration->getParameterByName(name);
  return parameter ? parameter->getValueAsString() : none;
}

bool SystemInformation::isConfigSwitch(const IString& name) const {
  return getConfigurationValue(name) == wordFor(true);
}

void SystemInformation::setConfigSwitch(const IString& name, bool on) {
  m_configuration->forceParameter(name, Parameter::kString, wordFor(on));
}

void SystemInformation::getDisplayDeviceDefaultValue(IString& device) {
  // A preference of 0 matches no row, which leads to the default.
  const Device* preferred = findDevice(&Device::preference, getDisplayDevicePrefValue());
  device = preferred ? preferred->name : kDx11Device;
}

const IString& SystemInformation::getDisplayDevice(bool choose) {
  if (choose && !m_configuration->hasParameter(kDeviceParameter)) {
    IString choice, wish;
    krOS::GetEnv(u"LUMIVIST_DEVICE_API", wish);
    // An unset or unknown value matches no row, so the preference is asked next.
    if (const Device* wished = findDevice(&Device::inEnvironment, wish))
      choice = wished->name;
    else
      getDisplayDeviceDefaultValue(choice);
    setDisplayDevice(choice, false);
  }
  return getConfigurationValue(kDeviceParameter);
}

bool SystemInformation::setDisplayDevice(const IString& device, bool force) {
  if (!force && m_configuration->hasParameter(kDeviceParameter))
    return getDisplayDevice(false) == device;
  // Comes before anything is stored, so an unknown name leaves the former device in place even
  // with `force`.
  if (!findDevice(&Device::name, device)) return false;
  const bool software = device == kDx11SoftwareDevice;
  m_configuration->forceParameter(kDeviceParameter, Parameter::kString,
                                  software ? kDx11Device : device);
  // The type is written along with each name, so going from software to OpenGL also turns it back
  // to hardware.
  return setDisplayDeviceType(software ? kSoftwareDevice : kHardwareDevice);
}

bool SystemInformation::isDisplayDeviceDx11(bool choose) {
  // The name has to be asked for first: with `choose` that call may set the type tested after it.
  return getDisplayDevice(choose) == kDx11Device && m_displayDeviceType == kHardwareDevice;
}

bool SystemInformation::isDisplayDeviceDx11SW(bool choose) {
  return getDisplayDevice(choose) == kDx11Device && m_displayDeviceType == kSoftwareDevice;
}

IString SystemInformation::getDisplayDeviceLabel() {
  // Passing false keeps a question about the label from storing a device. While none is stored,
  // the last line answers.
  if (isDisplayDeviceOpenGL(false)) return u"OpenGL";
  if (isDisplayDeviceDx9(false)) return u"DirectX 9";
  if (isDisplayDeviceDx11(false)) return u"DirectX 11";
  if (isDisplayDeviceDx11SW(false)) return u"DirectX 11 Software";
  return u"DirectX";
}

bool SystemInformation::setDisplayDeviceType(int type) {
  m_displayDeviceType = type;
  return true;
}

int SystemInformation::getDisplayDevicePrefValue() {
  try {
    krRegistryValue value;
    krRegistry(kPreferenceKey, true).getValue(kPreferenceName, value);
    unsigned number = 0;
    value.getData(number);
    return validPreference(int(number));
  } catch (const krUtil::Error&) {
    return 0;
  }
}

void SystemInformation::setDisplayDevicePrefValue(int value) {
  // Lets the handler tell the steps apart: only a failure before the key exists is printed.
  bool hasKey = false;
  try {
    krRegistry registry(u"HKEY_CURRENT_USER");
    registry.createKey(kPreferenceKey, true, IString());
    hasKey = true;
    krRegistryValue number(kPreferenceName, krRegistryValue::kDWord,
                           unsigned(validPreference(value)));
    registry.setValue(kPreferenceName, number);
  } catch (const krUtil::Error&) {
    if (!hasKey) std::printf("Couldn't create key: %s\n", IString(kPreferenceKey).asUTF8());
  }
}

}  // namespace krSupport
