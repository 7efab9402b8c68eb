/*
 * Takes down the krQTPClient and then, unless m_releaseAllMemory is set, runs the exit callbacks,
 * deletes the temporary folders and ends the process.
 */
#include <cstdlib>

#include "krOS/File.h"
#include "support/application/ApplicationSettings.h"
#include "support/services/krQTPClient.h"

namespace krSupport {

void ApplicationSettings::exit() {
  krQTPClient::instance().uninitialize();
  krQTPClient::destruct();
  if (m_releaseAllMemory) return;

  runExitCallbacks();
  // A path that names a plain file is left alone.
  for (const IString& path : {m_productTemporaryDirectory, m_unzipTemporaryDirectory})
    if (krOS::File folder(path); !path.isEmpty() && folder.isDirectory())
      folder.deleteSelf(krOS::File::kWithContents);
  std::exit(0);
}

}  // namespace krSupport
