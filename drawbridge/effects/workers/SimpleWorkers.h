#pragma once

#include "drawbridge/effects/workers/EFWorker.h"

namespace krDrawBridge {

// The backdrop: a flat picture, or a cube or panorama with sun and sky.
class EFWorkerBackground : public EFWorker {
 public:
  using EFWorker::EFWorker;
  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*&) override;
};

// Image planes. They are blended by their alpha, whatever the blend functions, and the plane's
// matrix alone gives their size.
class EFWorkerImage : public EFWorker {
 public:
  using EFWorker::EFWorker;
  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*&) override;
};

// Materials whose type names a shade fragment.
class EFWorkerInternal : public EFWorker {
 public:
  using EFWorker::EFWorker;
  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*&) override;
};

// The flat look that tells front from back.
class EFWorkerSolid : public EFWorker {
 public:
  using EFWorker::EFWorker;
  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*&) override;
};

// Takes every material, and shows the normals. A type that nobody knows is reported, once.
class EFWorkerFallback : public EFWorker {
 public:
  using EFWorker::EFWorker;
  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*&) override;
};

}  // namespace krDrawBridge
