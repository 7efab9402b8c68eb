/*
 * Receives the reports of the graphics layer and either drops them or throws them to the layer's
 * caller. The base handler goes by the severity text and its two flags. The large texture handler
 * first reads a size out of a warning, weighs it against the free device memory, and passes on
 * what it doesn't throw itself.
 */
#include "qvr/QVRErrorHandler.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <limits>

#include "support/application/SystemInformation.h"

namespace krQVR {
namespace {

using QVR::OS::wcstombs;

bool isError(const KString* severity) { return severity && *severity == u"QVR ERROR: "; }
bool isWarning(const KString* severity) { return severity && *severity == u"QVR WARNING: "; }

KString textOf(const KString* text) { return text ? *text : KString(); }

// The bytes that a message "LargeTextureSize(n)" tells; any other message asks for more than there
// can be.
std::uint64_t requestedBytes(const KString& message) {
  constexpr std::string_view kStart = "LargeTextureSize(";
  const std::string text = wcstombs(message.String());
  // from_chars leaves this value alone when it finds no number or one too large, so such a message
  // counts as a huge request too. "LargeTextureSize(4096)" gives 4096, as reading stops at the
  // bracket.
  std::uint64_t bytes = std::numeric_limits<std::uint64_t>::max();
  if (text.starts_with(kStart))
    std::from_chars(text.data() + kStart.size(), text.data() + text.size(), bytes);
  return bytes;
}

std::uint64_t budgetBytes() {
  const std::uint64_t megabytes = krSupport::SystemInformation::instance().getVideoMemorySizeInMB();
  const std::uint64_t all = std::min(ObjModel::mDeviceMemoryLimit, megabytes << 20);
  const std::uint64_t used =
      ObjModel::mMemoryMonitor ? ObjModel::mMemoryMonitor->GetUsedDeviceMemory() : 0;
  // Without the inner min, use above the limit would wrap round to a vast budget; with it the
  // result is 0. Of 1000 bytes with 500 used, 400 may be taken.
  return (all - std::min(used, all)) / 5 * 4;
}

}  // namespace

QVRException::QVRException(const KString* severity, const KString* second, const KString* message,
                           const KString* fourth)
    : myText1(textOf(severity)),
      myText2(textOf(second)),
      myText3(textOf(message)),
      myText4(textOf(fourth)) {}

void QVRErrorHandler::LogError(KString* severity, KString* second, KString* message,
                               KString* fourth, const char16_t*, int) {
  if ((myThrowOnError && isError(severity)) || (myThrowOnWarning && isWarning(severity)))
    throw QVRException(severity, second, message, fourth);
}

void QVRErrorHandler::onWarning(const char16_t* file, int line, const IString& message) {
  std::printf("%s: line %d : QVR Warning=%s\n", wcstombs(file).c_str(), line, message.asUTF8());
}

void QVRErrorHandler::onError(const char16_t* file, int line, const IString& message) {
  std::printf("%s: line %d : QVR Error=%s\n", wcstombs(file).c_str(), line, message.asUTF8());
}

// Sizes arrive as warnings, so these must be on. The members have saved the earlier handler and
// switch before this body runs.
LargeTextureErrorHandler::LargeTextureErrorHandler() {
  ObjModel::ErrorHandler(this);
  ObjModel::WarningLogEnabled(true);
}

// Handlers whose lives overlap must end in reverse order, or one puts back a handler that is
// already gone.
LargeTextureErrorHandler::~LargeTextureErrorHandler() {
  ObjModel::ErrorHandler(m_handlerBefore);
  ObjModel::WarningLogEnabled(m_warningsBefore);
}

void LargeTextureErrorHandler::LogError(KString* severity, KString* second, KString* message,
                                        KString* fourth, const char16_t* file, int line) {
  if (isWarning(severity) && message && message->IsEnglishString() && !message->IsEmpty() &&
      requestedBytes(*message) > budgetBytes())
    throw LargeTextureException();
  QVRErrorHandler::LogError(severity, second, message, fourth, file, line);
}

}  // namespace krQVR
