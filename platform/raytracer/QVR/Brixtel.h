#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "QVR/BrixtelShaderInterface.h"
#include "QVR/Scene.h"

// The ray tracer as a part of the graphics system: it mirrors worlds, lights and materials, and its
// fragments make pictures of them. Everything here is called on the loop thread; other threads work
// only while a fragment runs.
namespace QVR::Brixtel {

class ABrixtelFragment;
class BrixtelObjectManager;
class BrixtelProgressiveFragment;

// Of a render cluster, which doesn't exist: the settings are only kept.
class ClusterSettings {
 public:
  bool Enabled() const { return m_enabled; }
  void Enabled(bool on) { m_enabled = on; }
  const Objects::KString& MasterHostname() const { return m_masterHostname; }
  void MasterHostname(const Objects::KString& name) { m_masterHostname = name; }
  int MasterPort() const { return m_masterPort; }
  void MasterPort(int port) { m_masterPort = port; }
  int MaxTotalRenderCPUs() const { return m_maxTotalRenderCPUs; }
  void MaxTotalRenderCPUs(int count) { m_maxTotalRenderCPUs = count; }
  int MaxTotalRenderThreads() const { return m_maxTotalRenderThreads; }
  void MaxTotalRenderThreads(int count) { m_maxTotalRenderThreads = count; }

 private:
  bool m_enabled = false;
  Objects::KString m_masterHostname;
  int m_masterPort = 50709, m_maxTotalRenderCPUs = 0, m_maxTotalRenderThreads = 0;
};

class RenderDevice {
 public:
  zbq::Device* BrixtelDevice() { return &m_device; }

  // Only that fragment: viewports share the device. Always true.
  bool Pause(ABrixtelFragment* fragment);
  bool Resume(ABrixtelFragment* fragment);
  void Stop() {}  // nothing runs between calls
  // Brings the mirrored worlds up to date. Fragments do so themselves at every run.
  void Update();
  int State() const { return m_cluster.Enabled() ? 4 : 0; }  // 4: no connection to the cluster
  ClusterSettings& Cluster() { return m_cluster; }
  void AttachView(BrixtelProgressiveFragment*) {}  // views need no announcement
  void DetachView(BrixtelProgressiveFragment*) {}

 private:
  zbq::Device m_device;
  ClusterSettings m_cluster;
};

class LightAttributes : public Objects::ARefCounted {
 public:
  float Radius = 0;    // of a scene light, in its units; of a directional one the angle in degrees
  float SunAngle = 0;  // that the light of the surroundings covers, in degrees
  int Tag = 0;         // 0 scene light, 1 light of the surroundings, 2 and 0x400 off
  bool CastsShadows = true;

  bool operator==(const LightAttributes& other) const {
    return Radius == other.Radius && SunAngle == other.SunAngle && Tag == other.Tag &&
           CastsShadows == other.CastsShadows;
  }
  void ApplyAttributes(const zbq::LightHandle& light) const;
};

class LightTranslationOptions {};

// The ray tracer's lights for one light instance. Its root group places them: it lights along -z,
// and a directional light comes from where -z points to.
class ALightSet : public Objects::ARefCounted {
 public:
  explicit ALightSet(zbq::Device* device);
  ALightSet(const ALightSet& other);  // shares the lights, under a root of its own
  ALightSet& operator=(const ALightSet& other);

  const zbq::GroupHandle& Root() const { return m_root; }
  void Add(BrixtelShaderInterface::ALight* light);  // takes it over
  BrixtelShaderInterface::ALight* Get(int i) const { return m_lights[i].get(); }
  int Count() const { return static_cast<int>(m_lights.size()); }

  // Takes the instance's values over and uploads them. True when something changed.
  bool Update(Devices::EnvironmentInstance& instance, const LightTranslationOptions& options,
              const LightAttributes* attributes);

 protected:
  virtual bool DoUpdate(Devices::EnvironmentInstance& instance,
                        const LightTranslationOptions& options,
                        const LightAttributes* attributes) = 0;
  virtual void DoUpdateAttributes(const LightAttributes* attributes) = 0;

 private:
  zbq::GroupHandle m_root;
  std::vector<std::shared_ptr<BrixtelShaderInterface::ALight>> m_lights;
};

// Light sets hang on their light instances and end with them. An instance without one is
// translated by its kind, if that is a standard one.
class LightMap {
 public:
  void Add(Devices::LightInstance* instance, ALightSet* set);
  void Remove(Devices::LightInstance* instance);
  ALightSet* Find(Devices::LightInstance* instance) const;
};

struct BrixtelToolkit {
  static bool Initialize();
  static void Shutdown();
  static RenderDevice* Device();  // null outside Initialize ... Shutdown
  static LightMap& GetLightMap();
};

// Which rays see a node, and how far its ambient occlusion looks (0: as far as the picture says).
class NodeAttributes {
 public:
  bool TransmissionVisibility() const { return m_transmission; }
  void TransmissionVisibility(bool visible) { m_transmission = visible; }
  bool OcclusionVisibility() const { return m_occlusion; }
  void OcclusionVisibility(bool visible) { m_occlusion = visible; }
  bool ReflectionVisibility() const { return m_reflection; }
  void ReflectionVisibility(bool visible) { m_reflection = visible; }
  bool GlobalIlluminationVisibility() const { return m_globalIllumination; }
  void GlobalIlluminationVisibility(bool visible) { m_globalIllumination = visible; }
  float OcclusionMaxDistance() const { return m_occlusionMaxDistance; }
  void OcclusionMaxDistance(float distance) { m_occlusionMaxDistance = distance; }

 private:
  bool m_transmission = true, m_occlusion = true, m_reflection = true, m_globalIllumination = true;
  float m_occlusionMaxDistance = 0;
};

struct Attributes {
  static void GetNodeAttributes(Graphics::ARenderNode* node, NodeAttributes& attributes);
  // Also tells the manager, if there is one, that the node has changed.
  static void SetNodeAttributes(Graphics::ARenderNode* node, Graphics::IObjectManager* manager,
                                const NodeAttributes& attributes);
  static void SetLightAttributes(Devices::EnvironmentInstance* instance,
                                 const LightAttributes* attributes);
};

class ARefCountedMaterial : public BrixtelShaderInterface::AMaterial,
                            public Objects::ARefCounted {};

// Owns an environment. One that is both at once clears the pointer before it ends.
class ARefCountedEnvironment : public Objects::ARefCounted {
 public:
  explicit ARefCountedEnvironment(BrixtelShaderInterface::AEnvironment* environment = nullptr)
      : m_environment(environment) {}
  ARefCountedEnvironment(const ARefCountedEnvironment&) = delete;
  ARefCountedEnvironment& operator=(const ARefCountedEnvironment&) = delete;
  ~ARefCountedEnvironment() override { delete m_environment; }

  BrixtelShaderInterface::AEnvironment* Environment() const { return m_environment; }
  void Environment(BrixtelShaderInterface::AEnvironment* environment) {
    m_environment = environment;
  }
  void LazyCreateInterface();  // an environment without a shader when there is none

 private:
  BrixtelShaderInterface::AEnvironment* m_environment;
};

// The ray-traced material of each effect instance. It hangs on the instance and ends with it: a
// counted one by its count, any other through the factory that made it.
class BrixtelPalette {
 public:
  BrixtelShaderInterface::AMaterial* MaterialInterface(Devices::EffectInstance* instance) const;
  void Register(Devices::EffectInstance* instance, BrixtelShaderInterface::AMaterial* material);
  // Both instances share the material of the first.
  void Remap(Devices::EffectInstance* from, Devices::EffectInstance* to);
};

class BrixtelInMemoryHintAttachment : public Objects::ARefCounted {};

// The ray tracer's side of a world. Without a toolkit the root is invalid.
class BrixtelWorld {
 public:
  BrixtelWorld();
  virtual ~BrixtelWorld() = default;
  const zbq::GroupHandle& Root() const { return m_root; }

 private:
  zbq::GroupHandle m_root;
};

template <class T>
class BrixtelWorldWrapper : public T, public BrixtelWorld {
 public:
  using T::T;
};

template <class T>
concept ListOfWorlds = requires(T& worlds, Objects::IWorld* world) {
  worlds.WorldCount();
  worlds.RemoveAll();
  worlds.Add(world);
};

// Shows what its member worlds show. It only takes worlds that have a root.
template <ListOfWorlds T>
class BrixtelWorldWrapper<T> : public T, public BrixtelWorld {
 public:
  using T::Add;
  using T::Remove;
  using T::T;

  void Add(Objects::IWorld* world) override {
    if (const zbq::GroupHandle root = RootOf(world); root.valid()) {
      T::Add(world);
      zbq::Edit(Root())->add(root);
    }
  }
  void Remove(Objects::IWorld* world) override {
    if (const zbq::GroupHandle root = RootOf(world); root.valid()) {
      T::Remove(world);
      zbq::Edit(Root())->remove(root);
    }
  }
  void RemoveAll() override {
    if (!Root().valid()) return;
    T::RemoveAll();
    zbq::Edit(Root())->removeAll();
  }

 private:
  zbq::GroupHandle RootOf(Objects::IWorld* world) const {
    const auto* traced = dynamic_cast<const BrixtelWorld*>(world);
    return traced && Root().valid() ? traced->Root() : zbq::GroupHandle();
  }
};

// Mirrors the nodes of a world, which must be a BrixtelWorld. It applies no changes: the world's
// own manager has done so before, and the nodes are read again.
class BrixtelObjectManager {
 public:
  explicit BrixtelObjectManager(int);
  ~BrixtelObjectManager();
  BrixtelObjectManager(const BrixtelObjectManager&) = delete;

  void World(Objects::IWorld* world);  // null drops all nodes
  bool AddNode(Graphics::ARenderNode* node);
  bool RemoveNode(Graphics::ARenderNode* node);
  void ChangeNode(Graphics::IChangePacket* packet);  // an unknown node is added
  void SyncChanges();
  void VirtualDevice(Devices::AVirtualDevice*) {}
  void DrawContext(Devices::ADrawContext* context) { m_context = context; }  // nodes need it

 private:
  friend class RenderDevice;

  struct Part {  // a render item in its place
    Objects::AutoPtr<Devices::IRenderItem> item;
    Objects::AutoPtr<Graphics::ARenderNode> node;
    mat4<float> matrix;
    Devices::GraphicScheme* scheme;  // of the groups above it
    zbq::EntityHandle entity;
  };
  struct Record {  // a node of the world with all that is below it
    Objects::AutoPtr<Graphics::ARenderNode> node;
    std::vector<Part> parts;
    std::vector<const Graphics::ARenderNode*> below;
  };
  using Records = std::unordered_map<const Graphics::ARenderNode*, Record>;

  bool Read(Record& record);
  bool Collect(Graphics::ARenderNode& node, const mat4<float>& above,
               Devices::GraphicScheme* scheme, bool shows, Record& record);
  void DropParts(std::vector<Part>& parts, std::size_t first);
  void UpdateLooks();

  zbq::GroupHandle m_root;
  Objects::AutoPtr<Devices::ADrawContext> m_context;
  Records m_records;
  std::unordered_map<const Graphics::ARenderNode*, const Graphics::ARenderNode*> m_above;
  std::vector<Objects::AutoPtr<Graphics::ARenderNode>> m_noted;
};

// An object manager that passes what it does on to the ray tracer while delegation is on.
template <class T>
class BrixtelObjectManagerDelegator : public T {
 public:
  using T::T;
  using T::World;

  bool Delegation() const { return m_delegation; }
  void Delegation(bool on) {
    if (on != m_delegation) m_tracer.World(on ? T::World() : nullptr);
    m_delegation = on;
  }

  void World(Objects::IWorld* world) override {
    T::World(world);
    if (m_delegation) m_tracer.World(world);
  }
  bool AddNode(Graphics::ARenderNode* node) override {
    const bool added = T::AddNode(node);
    if (m_delegation) m_tracer.AddNode(node);
    return added;
  }
  bool RemoveNode(Graphics::ARenderNode* node) override {
    const Objects::AutoPtr<Graphics::ARenderNode> hold(node);
    const bool removed = T::RemoveNode(node);
    if (m_delegation) m_tracer.RemoveNode(node);
    return removed;
  }
  void ChangeNode(Graphics::IChangePacket* packet) override {
    const Objects::AutoPtr<Graphics::IChangePacket> hold(packet);
    T::ChangeNode(packet);
    if (m_delegation) m_tracer.ChangeNode(packet);
  }
  void SyncChanges() override {
    T::SyncChanges();
    if (m_delegation) m_tracer.SyncChanges();
  }
  void VirtualDevice(Devices::AVirtualDevice* device) override { m_tracer.VirtualDevice(device); }
  virtual void DrawContext(Devices::ADrawContext* context) { m_tracer.DrawContext(context); }

 private:
  bool m_delegation = false;
  BrixtelObjectManager m_tracer{1};
};

// How a fragment traces. Changes count from ApplySettings on; the picture starts anew only when a
// value that shapes it has changed.
class RenderSettings {
 public:
  struct FilterSettings {
    int Type = 0;  // 0: box, else tent
    float Width = 1, Height = 1;
  };

  int LightingMode() const { return m_set.lightingMode; }  // only stored
  void LightingMode(int mode) { m_set.lightingMode = mode; }
  bool ShadowsOn() const { return m_set.shadowsOn; }
  void ShadowsOn(bool on) { m_set.shadowsOn = on; }
  int DesiredTraceDepth() const { return m_set.traceDepth; }
  void DesiredTraceDepth(int depth) { m_set.traceDepth = depth; }
  float Precision() const { return m_set.precision; }
  void Precision(float precision) { m_set.precision = precision; }
  const FilterSettings& Filter() const { return m_set.filter; }
  void Filter(const FilterSettings& filter) { m_set.filter = filter; }
  float DesiredFrameRate() const { return m_set.frameRate; }
  void DesiredFrameRate(float framesPerSecond) { m_set.frameRate = framesPerSecond; }
  int TargetRenderLevel() const { return m_set.targetLevel; }  // below 0: none
  void TargetRenderLevel(int level) { m_set.targetLevel = level; }
  // After n passes 2 * log2(n + 1).
  float CurrentRenderLevel() const { return m_currentLevel; }
  void ApplySettings() { m_applied = m_set; }

 private:
  friend class ABrixtelFragment;
  struct Values {
    int lightingMode = 0;
    bool shadowsOn = true;
    int traceDepth = 32;
    float precision = 1e-6f;
    FilterSettings filter;
    float frameRate = 10;
    int targetLevel = -1;
  };
  Values m_set, m_applied;
  float m_currentLevel = 0;
};

// Traces its "world" from its "camera" into its "final" target. Its other inputs: "background" (an
// ARefCountedEnvironment), "viewport" (fractions of the target, y from the bottom), and the options
// whose names begin with "brixtel".
class ABrixtelFragment : public Devices::AFragment {
 public:
  QVR_INTERFACE(ABrixtelFragment, AFragment, u"QVR.Brixtel.ABrixtelFragment")
  explicit ABrixtelFragment(RenderDevice* device);
  ~ABrixtelFragment() override;

  static Objects::UString* PARAM_BACKGROUND();
  static Objects::UString* PARAM_BRIXTEL_AO_MAX_DISTANCE_DEFAULT();

  virtual void Run() = 0;
  void DrawContext(Devices::ADrawContext* context) { m_context = context; }
  void ClearColorBuffer();  // the next run starts the picture anew
  RenderSettings& GetRenderSettings() { return m_settings; }
  // Lights the nodes of that world in place of their own schemes; null ends it.
  void WorldScheme(Objects::IWorld* world, Devices::GraphicScheme* scheme);

 protected:
  class Picture;
  RenderDevice* Device() const { return m_device; }
  Picture& ThePicture() { return *m_picture; }

 private:
  friend class RenderDevice;
  Devices::InParameter& Get(const char16_t* name);

  RenderDevice* m_device;
  Objects::AutoPtr<Devices::ADrawContext> m_context;
  RenderSettings m_settings;
  bool m_paused = false;
  std::vector<std::pair<zbq::GroupHandle, Objects::AutoPtr<Devices::GraphicScheme>>> m_schemes;
  std::unique_ptr<Picture> m_picture;
};

// A first coarse picture at once, which gets better run by run.
class BrixtelProgressiveFragment : public ABrixtelFragment {
 public:
  QVR_INTERFACE(BrixtelProgressiveFragment, ABrixtelFragment,
                u"QVR.Brixtel.BrixtelProgressiveFragment")
  using ABrixtelFragment::ABrixtelFragment;
  IClone* Clone() override { return new BrixtelProgressiveFragment(Device()); }
  void Run() override;
};

// The whole picture in one run, the same each time.
class BrixtelSingleShotFragment : public ABrixtelFragment {
 public:
  QVR_INTERFACE(BrixtelSingleShotFragment, ABrixtelFragment,
                u"QVR.Brixtel.BrixtelSingleShotFragment")
  using ABrixtelFragment::ABrixtelFragment;
  IClone* Clone() override { return new BrixtelSingleShotFragment(Device()); }
  void Run() override;
};

}  // namespace QVR::Brixtel
