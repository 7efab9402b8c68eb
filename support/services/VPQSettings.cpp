/*
 * Works out where the reporting files lie, from the product, the application's folder and the
 * error-reporting directory.
 */
#include "support/services/VPQSettings.h"

#include "krOS/File.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/Product.h"

namespace krSupport {

using krOS::Filename;
using krString::IString;

// Model year and folder are read once, here; a later change to either isn't followed.
VPQSettings::VPQSettings() {
  setRegAppRoot(IString(u"SOFTWARE\\Tremvale\\Lumivist\\") + Product::instance().getModelYear());
  setVpqRootDir(ApplicationSettings::instance().getApplicationDirectory());
}

VPQSettings& VPQSettings::operator=(const VPQSettings& other) {
  m_values = other.m_values;
  return *this;
}

void VPQSettings::setVpqRootDir(const IString& root) {
  // With a missing folder the earlier paths all stay, so the four never point to different roots.
  if (!krOS::doesFileExist(root)) return;
  m_values.senderResources = Filename::join(root, u"DZQ", u"en_US");
  m_values.senderOptions = Filename::join(root, u"DZQ", u"crashsender.opt");
  m_values.usageMap = Filename::join(root, u"ZP4", u"mapfile.mlm");
  m_values.configuration = Filename::join(root, u"VPQ", u"vpqconfig.xml");
}

void VPQSettings::setMiniDumpFileName(const IString& name) {
  m_values.miniDump =
      Filename::join(ApplicationSettings::instance().getErrorReportingDirectory(), name);
}

const IString& VPQSettings::getMiniDumpFullPath() {
  // Chosen at the first request unless a name was set before, then kept.
  if (m_values.miniDump.isEmpty()) setMiniDumpFileName(u"minidump.dmp");
  return m_values.miniDump;
}

}  // namespace krSupport
