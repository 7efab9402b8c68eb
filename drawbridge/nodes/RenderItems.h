#pragma once

#include <cstddef>

#include "drawbridge/Types.h"

namespace krDrawBridge {

// An item with depth and blend settings of its own. The device has its former ones back afterwards.
class RenderItem : public QVR::Devices::RenderItem {
 public:
  QVR_INTERFACE(RenderItem, QVR::Devices::RenderItem, u"krDrawBridge.RenderItem")
  enum _State { kOff, kOn, kUnchanged };

  _State getDepthEnable() const { return m_depthEnable; }
  bool setDepthEnable(_State state);  // always true
  _State getDepthWriteEnable() const { return m_depthWriteEnable; }
  bool setDepthWriteEnable(_State state);
  void setBlendState(ABlendState* state) { m_blendState = state; }

 protected:
  void Draw(ADrawContext& context, bool flag) override;

 private:
  DepthStencilValues wantedDepthValues(const AVirtualDevice& device) const;
  bool needDepthStateChange(ADrawContext& context) const;

  _State m_depthEnable = kUnchanged, m_depthWriteEnable = kUnchanged;
  AutoPtr<ABlendState> m_blendState;
};

// With a transparent effect it draws its back faces first, so that a closed shape blends in order.
// Those that the device's state culls are left out.
class BackFrontRenderItem : public QVR::Devices::RenderItem {
 public:
  QVR_INTERFACE(BackFrontRenderItem, QVR::Devices::RenderItem, u"krDrawBridge.BackFrontRenderItem")

  static void ClearStates();  // lets go of the two raster states that all of these share

 protected:
  void Draw(ADrawContext& context, bool flag) override;
};

// For items that are made in every frame: their memory comes from a pool of the graphics layer.
class PooledRenderItem : public QVR::Devices::RenderItem {
 public:
  QVR_INTERFACE(PooledRenderItem, QVR::Devices::RenderItem, u"krDrawBridge.PooledRenderItem")

  static void* operator new(std::size_t size);
  static void* operator new(std::size_t size, const char*, int) { return operator new(size); }
  static void* operator new(std::size_t, IFixedBlockAllocator& pool) { return pool.Allocate(); }
  static void operator delete(void* block) { QVRDelete(block); }
  static void operator delete(void* block, const char*, int) { QVRDelete(block); }
  static void operator delete(void* block, IFixedBlockAllocator&) { QVRDelete(block); }
};

}  // namespace krDrawBridge
