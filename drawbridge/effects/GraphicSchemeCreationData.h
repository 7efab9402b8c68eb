#pragma once

#include "scene/appearance/Appearance.h"
#include "support/parameters/ValueParameterGroup.h"

namespace krDrawBridge {

// What an appearance needs of its surroundings: a material worker fills it in, and the effect
// factory builds the graphic scheme from it. With none of the three needs there is no scheme.
class GraphicSchemeCreationData : public kr::Thing {
 public:
  using AppearanceRef = kr::Reference<krScene::Appearance>;
  using ParametersRef = kr::Reference<krSupport::ValueParameterGroup>;
  enum WorkerKind { kGenericWorker = 0, kAssetWorker = 1, kLegacyWorker = 2 };

  explicit GraphicSchemeCreationData(AppearanceRef appearance)
      : m_appearance(std::move(appearance)) {}

  AppearanceRef getAppearance() const { return m_appearance; }
  void setAppearance(AppearanceRef appearance) { m_appearance = std::move(appearance); }

  // The parameters that were set, else the appearance's, which are asked for only once; null
  // without both.
  ParametersRef getParameters() {
    if (!m_parameters && m_appearance) m_parameters = m_appearance->getParameters();
    return m_parameters;
  }
  void setParameters(ParametersRef parameters) { m_parameters = std::move(parameters); }

  int getWorkerKind() const { return m_workerKind; }
  void setWorkerKind(int kind) { m_workerKind = kind; }

  bool getUseLights() const { return m_useLights; }
  void setUseLights(bool use) { m_useLights = use; }
  bool getUseShadows() const { return m_useShadows; }
  void setUseShadows(bool use) { m_useShadows = use; }
  bool getUseIBL() const { return m_useIBL; }  // image-based lighting
  void setUseIBL(bool use) { m_useIBL = use; }

 private:
  AppearanceRef m_appearance;
  ParametersRef m_parameters;
  int m_workerKind = kGenericWorker;
  bool m_useLights = false, m_useShadows = false, m_useIBL = false;
};

}  // namespace krDrawBridge
