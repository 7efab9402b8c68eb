#include "drawbridge/fragments/Names.h"

#include "support/parameters/ParameterConstants.h"

namespace krDrawBridge {

using krSupport::ParameterConstants;
using QVR::Objects::Intern;

#define KR_NAME(constant, text) QVR::Objects::UString* constant;
#define KR_APPEARANCE_NAME(constant, entry) QVR::Objects::UString* constant;
#include "drawbridge/fragments/NameList.h"
#undef KR_NAME
#undef KR_APPEARANCE_NAME

namespace {

// With a priority it runs before the library's static initialisers, so their tables may hold names.
[[gnu::constructor(101)]] void internNames() {
  const ParameterConstants& vocabulary = ParameterConstants::instance();
#define KR_NAME(constant, text) constant = Intern(text);
#define KR_APPEARANCE_NAME(constant, entry) \
  constant = Intern(vocabulary[ParameterConstants::entry].asWChar());
#include "drawbridge/fragments/NameList.h"
#undef KR_NAME
#undef KR_APPEARANCE_NAME
}

}  // namespace
}  // namespace krDrawBridge
