#pragma once

#include "krString/IString.h"

namespace krOS {
class AppOutputStream;
}

// A model file is partitions back to back, each a header of plain text and one packet stream.
//
// With all data loaded it is one model partition. Otherwise it is a dynamic header that tells where
// the model partition lies, a partition for each piece of unloaded data, and the model partition.
// An unload file is an empty partition of its own type, then such pieces.
namespace krModelDefn {

enum tpf_file_type : int {
  tpfUnknownPartition = 0,
  tpfModelPartition = 1,
  tpfLevelOfDetailPartition = 2,
  tpfSplineFitPartition = 3,
  tpfFileTexturePartition = 4,
  tpfBitmapTexturePartition = 5,
  tpfDynamicHeaderPartition = 6,
  tpfUnloadFilePartition = 7
};

enum tpf_file_mode : int { tpfReadMode, tpfWriteMode, tpfUnloadMode, tpfClosedMode };

enum tpf_status : int {
  tpfOk = 0,
  tpfFailed = 1,
  tpfOpenError = 2,
  tpfWriteError = 3,
  tpfCorrupt = 4,
  tpfDiskFull = 5,
  tpfHalted = 6,
  tpfNotTPFFile = 7,
  tpfNewerVersion = 8,
  tpfRenameFailed = 9,
  tpfFilenameTooLong = 10,
  tpfTempDirectoryMissing = 11,
  tpfTempNotDirectory = 12,
  tpfTempFileExists = 13,
  tpfBadChecksum = 14,
  tpfVerificationFailed = 15,
  tpfInternalError = 20
};

// The enumerators' own names; null for other values.
const char* get_tpf_file_type_name(tpf_file_type type);
const char* getTPFFileModeName(tpf_file_mode mode);
tpf_file_type get_tpf_file_type_from_name(const char* name);

// `what` is the operation, such as "reading"; the file name may be null.
void reportTPFError(tpf_status status, krOS::AppOutputStream& out, const krString::CString& what,
                    const krString::IString* filename);

// Who writes the files, as headers and product origins record it. The host may point them to texts
// of its own before it builds models.
extern const char* gTovraProductName;
extern const char* gApplicationVersion;

}  // namespace krModelDefn
