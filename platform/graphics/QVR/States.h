/*
 * Describes how the device rasterizes, tests depth and blends, as plain value structs that compare
 * by content. Reference-counted state objects wrap one such struct each, and a cache shares those
 * objects by content or by name. A setter gathers single changes, puts them on top of the current
 * states at Commit and brings the old states back at Restore. Since state objects are shared, a
 * change goes into a clone or a fresh set of values, not into an object that others may hold.
 */
#pragma once

#include <array>

#include "QVR/Textures.h"

namespace QVR::Devices {

// Less one, each number is a mask of the outcomes that pass: 1 less, 2 equal, 4 greater. So
// kLessEqual is 4 = 1 + (1 | 2) and kNotEqual is 6 = 1 + (1 | 4). Zero is no valid comparison.
enum ECompare : int {
  kNever = 1,
  kLess = 2,
  kEqual = 3,
  kLessEqual = 4,
  kGreater = 5,
  kNotEqual = 6,
  kGreaterEqual = 7,
  kAlways = 8,
};
// Factors for the new colour and for the one already in the target. With kBlendSourceAlpha and
// kBlendInvSourceAlpha, a source of 0.8 at alpha 0.25 over 0.4 gives 0.2 + 0.3 = 0.5.
enum EBlend : int {
  kBlendZero = 1,
  kBlendOne = 2,
  kBlendSourceColor = 3,
  kBlendInvSourceColor = 4,
  kBlendSourceAlpha = 5,
  kBlendInvSourceAlpha = 6,
};
enum EBlendOperation : int { kBlendAdd = 1 };
enum ECullMode : int { kCullNone = 1, kCullFront = 2, kCullBack = 3 };  // front: counter-clockwise
enum EFillMode : int { kFillWireFrame = 2, kFillSolid = 3 };

// States are never changed while they are set: change a clone and set that.
struct RasterizerValues {
  ECullMode cullMode = kCullNone;
  EFillMode fillMode = kFillSolid;
  bool scissorEnable = false, multiSampleEnable = true;
  bool operator==(const RasterizerValues&) const = default;
};
struct DepthStencilValues {
  bool depthEnable = true, depthWriteEnable = true;
  // Equal depth passes, so a surface drawn a second time at the same depth is not rejected.
  ECompare depthFunction = kLessEqual;
  bool operator==(const DepthStencilValues&) const = default;
};
struct BlendValues {
  static constexpr int kTargets = 4;
  struct Target {
    bool enable = false;
    EBlendOperation operation = kBlendAdd;
    // One and zero replace what the target holds, so switching on enable alone changes no colour.
    EBlend source = kBlendOne, destination = kBlendZero;
    EBlend alphaSource = kBlendOne, alphaDestination = kBlendZero;
    EColorWriteEnable colorWrite = kWriteAll;
    bool operator==(const Target&) const = default;
  } targets[kTargets];
  // Compares the targets one by one with their own operator, so a field added to Target counts
  // without further work here.
  bool operator==(const BlendValues&) const = default;
};

class ARasterizerState : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(ARasterizerState, IBaseInterface, u"QVR.Devices.ARasterizerState")
  explicit ARasterizerState(AVirtualDevice* = nullptr) {}
  explicit ARasterizerState(const RasterizerValues& values) : mValues(values) {}
  // Goes through the values, so the clone starts with a reference count of its own instead of a
  // copy of this one.
  ARasterizerState* Clone() const { return new ARasterizerState(mValues); }

  ECullMode CullMode() const { return mValues.cullMode; }
  void CullMode(ECullMode mode) { mValues.cullMode = mode; }
  EFillMode FillMode() const { return mValues.fillMode; }
  void FillMode(EFillMode mode) { mValues.fillMode = mode; }
  bool ScissorEnable() const { return mValues.scissorEnable; }
  void ScissorEnable(bool on) { mValues.scissorEnable = on; }
  bool MultiSampleEnable() const { return mValues.multiSampleEnable; }
  void MultiSampleEnable(bool on) { mValues.multiSampleEnable = on; }
  const RasterizerValues& Values() const { return mValues; }

 private:
  // The whole state: the device given to the other constructor is not kept, so a state depends on
  // its values alone.
  RasterizerValues mValues;
};

class ADepthStencilState : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(ADepthStencilState, IBaseInterface, u"QVR.Devices.ADepthStencilState")
  explicit ADepthStencilState(AVirtualDevice* = nullptr) {}
  explicit ADepthStencilState(const DepthStencilValues& values) : mValues(values) {}
  ADepthStencilState* Clone() const { return new ADepthStencilState(mValues); }

  bool DepthEnable() const { return mValues.depthEnable; }
  void DepthEnable(bool on) { mValues.depthEnable = on; }
  bool DepthWriteEnable() const { return mValues.depthWriteEnable; }
  void DepthWriteEnable(bool on) { mValues.depthWriteEnable = on; }
  ECompare DepthFunction() const { return mValues.depthFunction; }
  void DepthFunction(ECompare function) { mValues.depthFunction = function; }
  const DepthStencilValues& Values() const { return mValues; }

 private:
  DepthStencilValues mValues;
};

class ABlendState : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(ABlendState, IBaseInterface, u"QVR.Devices.ABlendState")
  explicit ABlendState(AVirtualDevice* = nullptr) {}
  explicit ABlendState(const BlendValues& values) : mValues(values) {}
  ABlendState* Clone() const { return new ABlendState(mValues); }

  // The index is the render target's, 0 to 3.
  bool BlendEnable(int i) const { return mValues.targets[i].enable; }
  // The value comes first and the target second. Both convert silently here, so BlendEnable(0,
  // true) switches target 1 off rather than target 0 on. The index is not checked.
  void BlendEnable(bool on, int i) { mValues.targets[i].enable = on; }
  EBlendOperation Operation(int i) const { return mValues.targets[i].operation; }
  void Operation(EBlendOperation operation, int i) { mValues.targets[i].operation = operation; }
  EBlend SourceBlend(int i) const { return mValues.targets[i].source; }
  void SourceBlend(EBlend blend, int i) { mValues.targets[i].source = blend; }
  EBlend DestinationBlend(int i) const { return mValues.targets[i].destination; }
  void DestinationBlend(EBlend blend, int i) { mValues.targets[i].destination = blend; }
  EBlend AlphaSourceBlend(int i) const { return mValues.targets[i].alphaSource; }
  void AlphaSourceBlend(EBlend blend, int i) { mValues.targets[i].alphaSource = blend; }
  EBlend AlphaDestinationBlend(int i) const { return mValues.targets[i].alphaDestination; }
  void AlphaDestinationBlend(EBlend blend, int i) { mValues.targets[i].alphaDestination = blend; }
  EColorWriteEnable ColorWrite(int i) const { return mValues.targets[i].colorWrite; }
  void ColorWrite(EColorWriteEnable mask, int i) { mValues.targets[i].colorWrite = mask; }
  const BlendValues& Values() const { return mValues; }

 private:
  BlendValues mValues;
};

// Named states, and one shared state for each content that was ever asked for.
class RenderStateCache {
 public:
  RenderStateCache();
  // The state of that name, to be queried for its kind; null for an unknown name.
  IBaseInterface* Acquire(UString* name) const;
  // The result is shared by all who ask for equal values. Calling its setters would change it for
  // them too, and it would no longer match the content it was acquired for.
  ARasterizerState* Acquire(const RasterizerValues& values);
  ADepthStencilState* Acquire(const DepthStencilValues& values);
  ABlendState* Acquire(const BlendValues& values);

 private:
  // Keys are compared by address, so a name has to be the interned pointer; equal text elsewhere
  // is not found. The values are bare pointers and keep no state alive.
  std::map<UString*, IBaseInterface*> mNames;
  // These references keep the shared states alive as long as the cache, even when nobody else
  // holds them.
  std::vector<AutoPtr<ARasterizerState>> mRasterizerStates;
  std::vector<AutoPtr<ADepthStencilState>> mDepthStencilStates;
  std::vector<AutoPtr<ABlendState>> mBlendStates;
};

// Changes some of the device's states and brings back what was there before.
class StateSetter {
 public:
  explicit StateSetter(AVirtualDevice* device = nullptr);
  virtual ~StateSetter();

  // This and the setters below collect changes for Commit. What is not named here stays as the
  // device has it.
  void CullMode(ECullMode mode);
  void FillMode(EFillMode mode);
  void ScissorEnable(bool on);
  void MultiSampleEnable(bool on);
  void DepthEnable(bool on);
  void DepthWriteEnable(bool on);
  void DepthFunction(ECompare function);
  void BlendEnable(bool on, int i);
  void Operation(EBlendOperation operation, int i);
  void SourceBlend(EBlend blend, int i);
  void DestinationBlend(EBlend blend, int i);
  void AlphaSourceBlend(EBlend blend, int i);
  void AlphaDestinationBlend(EBlend blend, int i);
  void ColorWrite(EColorWriteEnable mask, int i);
  bool RenderState(UString* name);  // all of a named state; false for an unknown name

  // Setters that overlap must be restored in reverse order. If B commits after A, B remembers A's
  // states, so restoring A first and B last would leave A's changes on the device.
  void Commit();               // remembers all current states and sets the changed ones
  virtual bool Reapply(bool);  // the same again; false while nothing was committed
  virtual void Restore();      // what Commit remembered, whatever was set since
  void Clear();                // as if new

 private:
  // What was set, as the values and the places of them that count.
  struct Change {
    // One signature serves all three kinds of state, so a single list can hold every change. Flags
    // and modes travel as int: BlendEnable(true, 2) fits as value 1 and target 2.
    void (*apply)(RasterizerValues&, DepthStencilValues&, BlendValues&, int value, int target);
    int value, target;
  };
  void Set(Change change);

  AutoPtr<AVirtualDevice> mDevice;
  // Room for seven values without a target and seven for each of the four targets, 35 in all. A
  // new kind of setter needs the matching 7 raised.
  std::array<Change, 7 + 7 * BlendValues::kTargets> mChanges{};  // each value at most once
  // Only the entries below this count are valid; the rest have a null apply and must not be
  // called.
  int mChangeCount = 0;
  bool mCommitted = false;
  // The three states found at Commit, referenced so that they outlive being replaced on the
  // device.
  AutoPtr<ARasterizerState> mRasterizerBefore;
  AutoPtr<ADepthStencilState> mDepthStencilBefore;
  AutoPtr<ABlendState> mBlendBefore;
};

}  // namespace QVR::Devices
