/*
 * Brings marked data up to date and translates the numbers of data types and their fields to
 * names. One table serves types and fields alike: the row is the type, the column the field's
 * place within it. Sources are kept by type in a map of references.
 */
#include "support/application/ExternalData.h"

#include <algorithm>

namespace krSupport {

using krString::IString;

namespace {

constexpr int kNumTypes = 5;
constexpr int kParametersPerType = 10;

struct TypeNames {
  IString type;
  IString parameters[kParametersPerType];
};

const TypeNames& namesOf(int type) {
  // Rows must follow DataType and columns Parameter. Unused columns and the extra last row stay
  // empty, so unknown numbers can still return a reference to lasting text.
  static const TypeNames names[kNumTypes + 1] = {
      {u"environments", {u"id", u"label", u"path", u"thumbnail_path"}},
      {u"recentfiles", {u"label", u"path", u"thumbnail_path"}},
      {u"camera", {u"focal_length", u"compensation"}},
      {u"styles", {u"id", u"label", u"thumbnail_path"}},
      {u"shots", {u"id", u"label", u"thumbnail_path"}},
      {}};
  return names[type >= 0 && type < kNumTypes ? type : kNumTypes];
}

}  // namespace

// The mark is taken off first, so that a change made meanwhile is not forgotten.
bool ExternalData::synchronize() {
  if (!m_unsynchronized.exchange(false)) return false;
  // Taken only when there is something to do, so unmarked data does not wait for the host's
  // scripts.
  const krPython::Tunnel::Lock lock(m_scriptLock.get());
  bool done = false;
  try {
    done = onSynchronize();
  } catch (...) {
    // Marked again before the exception goes on, so the next call retries.
    markUnsynchronized();
    throw;
  }
  if (!done) markUnsynchronized();
  return done;
}

bool ExternalDataAccess::registerAccess(DataType type, ExternalData& source) {
  return !isRegistered(type) && m_sources.insert(type, &source).second;
}

kr::Reference<ExternalData> ExternalDataAccess::getData(DataType type) const {
  const auto found = m_sources.find(type);
  return found == m_sources.end() ? nullptr : found.value();
}

bool ExternalDataAccess::hasUnsynchronizedData() const {
  return std::any_of(m_sources.begin(), m_sources.end(),
                     [](const auto& entry) { return entry.second->isUnsynchronized(); });
}

const IString& ExternalDataAccess::getTypeName(DataType type) { return namesOf(type).type; }

ExternalDataAccess::DataType ExternalDataAccess::getTypeFromName(const IString& name) {
  for (int type = 0; type < kNumTypes; ++type)
    if (name == namesOf(type).type) return DataType(type);
  return kCamera;
}

const IString& ExternalDataAccess::getParameterName(Parameter parameter) {
  // Without this, -1 would give row 0 and column -1, outside the array.
  if (parameter < 0) return namesOf(kNumTypes).type;
  // For example, 21 gives row 2 and column 1, "compensation".
  return namesOf(parameter / kParametersPerType).parameters[parameter % kParametersPerType];
}

}  // namespace krSupport
