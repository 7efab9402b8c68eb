#pragma once

#include <mutex>

#include "QVR/BrixtelShaderInterface.h"
#include "kr/map.h"
#include "qvr/Types.h"
#include "support/objects/Singleton.h"
#include "support/parameters/ValueParameterGroup.h"

namespace krQVR {

using QVR::BrixtelShaderInterface::AEnvironment;
using QVR::BrixtelShaderInterface::AShader;

// What all viewports share: the values that every shader can read, and the register of ray-traced
// material instances ("MICs"). A material is registered by whoever makes it, realized by the first
// BrixtelProxy that updates afterwards, and must be unregistered before it ends: the register owns
// nothing. Any thread may use the register.
class Globals : public krSupport::Singleton<Globals> {
 public:
  GroupRef getGlobalParameters() const { return m_parameters; }

  // A backplate replaces the one before; a shader that is no environment leaves none.
  void registerMIC(AShader* shader, bool isBackplate);
  bool realizeMIC(AShader* shader);  // false unless it was waiting for it
  void unregisterMIC(AShader* shader);
  kr::set<AShader*> getMICs() const;  // the realized ones
  kr::set<AShader*> getUnrealizedMICs() const;

  AEnvironment* getBackplateMIC() const;  // null while the backplate is not in use
  void setUseBackplate(bool use);

 private:
  friend Singleton;
  Globals();
  ~Globals() = default;

  GroupRef m_parameters;
  mutable std::mutex m_mutex;  // for all below
  kr::set<AShader*> m_realized, m_unrealized;
  AEnvironment* m_backplate = nullptr;
  bool m_useBackplate = false;
};

}  // namespace krQVR
