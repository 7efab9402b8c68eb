/*
 * Asks an attachment for its consent, tells it the outcome at once and returns that; without an
 * attachment the answer is yes.
 */
#include "tremvale/core/streams.h"

namespace tremvale::platform::core::io {

bool IDataReader::detachFromRead(IDataAttachment* attachment) {
  if (!attachment) return true;
  const bool agreed = attachment->mayDetach();
  attachment->detached(agreed);
  return agreed;
}

bool IDataReader::reattachToRead(IDataAttachment* attachment) {
  if (!attachment) return true;
  const bool agreed = attachment->mayReattach();
  attachment->reattached(agreed);
  return agreed;
}

}  // namespace tremvale::platform::core::io
