#include "kr/ReferenceCount.h"

namespace kr {

// References that the destructor takes and drops can't bring the count back to 0.
void ReferenceCount::destroy() const {
  m_refs = kDying;
  delete this;
}

}  // namespace kr
