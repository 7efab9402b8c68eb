#include "support/application/Product.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "krUtil/build.h"

namespace krSupport {

using krString::IString;

namespace {

void appendWord(IString& text, const IString& word) {
  if (!word.isEmpty()) text += IString(u" ") + word;
}

}  // namespace

const IString& Product::getCompanyName() const {
  static const IString name = u"Tremvale";
  return name;
}

const IString& Product::getCutId() const {
  static const IString id(gCutIdentifier, krString::kUTF8);
  return id;
}

const IString& Product::getChangeSet() const {
  static const IString changeSet(gBuildChangeSet, krString::kUTF8);
  return changeSet;
}

IString Product::getFullName(bool withFlavour, bool withRevision) const {
  IString name = getCompanyName();
  appendWord(name, m_name);
  if (withFlavour) appendWord(name, m_flavour);
  if (!m_skipModelYear) appendWord(name, m_modelYear);
  if (withRevision) appendWord(name, m_modelYearRevision);
  return name;
}

IString Product::getSimpleName() const {
  IString name = m_name;
  appendWord(name, m_modelYearRevision.isEmpty() ? m_modelYear : m_modelYearRevision);
  return name;
}

IString Product::getProductVersion() const {
  return (m_modelYear.isEmpty() ? IString(u"0") : m_modelYear) + u'.' + m_minorVersion;
}

IString Product::getVersionString() const {
  return getFullNameFlavoured() + u", Version " + getProductVersion() + u" (" + getCutId() + u')';
}

int Product::forceCrash(int kind) {
  std::fprintf(stderr, "Crash choice %d\n", kind);
  if (kind == 1 || kind == 2)
    std::raise(SIGSEGV);
  else if (kind != 3 && kind != 4)
    std::abort();
  std::fprintf(stderr, "No crash (%d)?\n", kind);
  return kind;
}

}  // namespace krSupport
