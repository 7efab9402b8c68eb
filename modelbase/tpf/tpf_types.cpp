/*
 * Translates file types, modes and statuses into text. Tables indexed by enumerator value serve
 * the names, one of them in both directions, and a switch supplies the explanations that
 * reportTPFError adds to its messages.
 */
#include "modelbase/tpf/tpf_types.h"

#include <cstring>
#include <iterator>

#include "krOS/AppOutput.h"

namespace krModelDefn {
namespace {

// The position is the value of the tpf_file_type, so the order must follow the enumeration: index
// 1 is tpfModelPartition. Index 0 is null, since the unknown type has no name.
constexpr const char* kTypeNames[] = {nullptr,
                                      "tpfModelPartition",
                                      "tpfLevelOfDetailPartition",
                                      "tpfSplineFitPartition",
                                      "tpfFileTexturePartition",
                                      "tpfBitmapTexturePartition",
                                      "tpfDynamicHeaderPartition",
                                      "tpfUnloadFilePartition"};
// Indexed by tpf_file_mode, which starts at 0 with a real mode, so there is no null in front.
constexpr const char* kModeNames[] = {"tpfReadMode", "tpfWriteMode", "tpfUnloadMode",
                                      "tpfClosedMode"};

// Null for tpfOk, for tpfFailed and for values outside the enumeration.
const char* explanationOf(tpf_status status) {
  switch (status) {
    case tpfOpenError:
      return "There was an error in opening the file.";
    case tpfWriteError:
      return "General error in writing the file.";
    case tpfCorrupt:
      return "The TPF file is corrupt.";
    case tpfDiskFull:
      return "The disk the file is being written to is full.";
    case tpfHalted:
      return "The processing of the file has been halted.";
    case tpfNotTPFFile:
      return "The file is not a valid TPF file.";
    case tpfNewerVersion:
      // The second line brings its own four spaces, to match the indent that reportTPFError puts
      // before the first.
      return "This executable can not read the file as it is a newer version of the\n"
             "    TPF file and is not supported.";
    case tpfRenameFailed:
      return "The rename of the temporary file to the final filename failed.";
    case tpfFilenameTooLong:
      return "The filename is too long.";
    case tpfTempDirectoryMissing:
      return "The temporary directory is not present.";
    case tpfTempNotDirectory:
      return "What should be the temporary directory is not a directory.";
    case tpfTempFileExists:
      return "Internal error: the temporary file already exists.";
    case tpfBadChecksum:
      return "The checksum in the file is incorrect, the file is corrupt.";
    case tpfVerificationFailed:
      return "The verification of the file failed, the file is corrupt.";
    case tpfInternalError:
      return "Internal implementation error.";
    default:
      return nullptr;
  }
}

}  // namespace

// Only the pointer is held, so a text that the host puts here must outlive its use.
const char* gTovraProductName = "Transfera";
const char* gApplicationVersion = "1901.01.01";

const char* get_tpf_file_type_name(tpf_file_type type) {
  // The table has eight places: 7 gives the last name, while 8 and -1 give null.
  return type >= 0 && type < std::ssize(kTypeNames) ? kTypeNames[type] : nullptr;
}

const char* getTPFFileModeName(tpf_file_mode mode) {
  return mode >= 0 && mode < std::ssize(kModeNames) ? kModeNames[mode] : nullptr;
}

tpf_file_type get_tpf_file_type_from_name(const char* name) {
  // Starts at 1 because strcmp must not get the null at index 0. A null name skips the loop and
  // gives the unknown type, as does a name that differs in case.
  for (int type = tpfModelPartition; name && type < std::ssize(kTypeNames); ++type)
    if (std::strcmp(name, kTypeNames[type]) == 0) return static_cast<tpf_file_type>(type);
  return tpfUnknownPartition;
}

void reportTPFError(tpf_status status, krOS::AppOutputStream& out, const krString::CString& what,
                    const krString::IString* filename) {
  const char* const name = filename ? filename->asMultibyte() : "<unknown>";
  // Success takes one line and returns before the error text.
  if (status == tpfOk) return out("Info: TPF %s succeeded on file: %s\n", what.asChar(), name);
  out("Error while %s on file: %s\n", what.asChar(), name);
  // A status without an explanation, such as tpfFailed, leaves just the line above.
  if (const char* const explanation = explanationOf(status)) out("    %s\n", explanation);
}

}  // namespace krModelDefn
