#pragma once

#include "qvr/Types.h"

namespace krQVR {

// A report of the graphics layer, thrown. Texts that are null stay empty.
class QVRException {
 public:
  explicit QVRException(const KString* severity = nullptr, const KString* second = nullptr,
                        const KString* message = nullptr, const KString* fourth = nullptr);

  KString myText1, myText2, myText3, myText4;
};

// Drops the graphics layer's reports, or throws them as QVRExceptions, through the layer, to
// whoever called it.
class QVRErrorHandler : public IErrorHandler {
 public:
  QVRErrorHandler() = default;
  QVRErrorHandler(bool throwOnError, bool throwOnWarning)
      : myThrowOnError(throwOnError), myThrowOnWarning(throwOnWarning) {}

  bool ThrowExceptionOnError() const { return myThrowOnError; }
  void ThrowExceptionOnError(bool on) { myThrowOnError = on; }
  bool ThrowExceptionOnWarning() const { return myThrowOnWarning; }
  void ThrowExceptionOnWarning(bool on) { myThrowOnWarning = on; }

  void LogError(KString* severity, KString* second, KString* message, KString* fourth,
                const char16_t* file, int line) override;

 protected:
  // For derived handlers: a line on the standard output.
  void onWarning(const char16_t* file, int line, const IString& message);
  void onError(const char16_t* file, int line, const IString& message);

 private:
  bool myThrowOnError = false, myThrowOnWarning = false;
};

class LargeTextureException : public QVRException {};

// Is the graphics layer's handler for as long as it lives, and ends the load of a texture that
// would take more than four fifths of the free device memory by a LargeTextureException. The layer
// tells the size in a warning; any other warning in plain English ends the load too.
class LargeTextureErrorHandler : public QVRErrorHandler {
 public:
  LargeTextureErrorHandler();
  LargeTextureErrorHandler(const LargeTextureErrorHandler&) = delete;
  ~LargeTextureErrorHandler() override;

  void LogError(KString* severity, KString* second, KString* message, KString* fourth,
                const char16_t* file, int line) override;

 private:
  IErrorHandler* const m_handlerBefore = ObjModel::ErrorHandler();
  const bool m_warningsBefore = ObjModel::WarningLogEnabled();
};

}  // namespace krQVR
