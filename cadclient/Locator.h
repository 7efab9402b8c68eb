#pragma once

#include "krOS/Filename.h"
#include "krString/CString.h"
#include "krString/IString.h"

// Where the outside CAD translator is installed. Its setup leaves a key in the registry and, for
// editions known here, a folder below the common files. Every call looks anew.
namespace tovraAPI {

extern const krString::CString current;  // the translator version that this library is made for

// The translator's program, or an empty name. A program named by the registry alone may be gone.
krOS::Filename getTovraLocation(const krString::CString& version);

// Empty when not known.
krString::IString getTovraVersion(const krString::CString& version);
krString::IString getTovraInternalVersion(const krString::CString& version);

}  // namespace tovraAPI
