// The toolkit, device and world of QVR/Brixtel.h.
#include "QVR/Brixtel.h"

namespace QVR::Brixtel {
namespace {

// Null before Initialize and again after Shutdown, so whoever calls Device() must be ready for
// null, as the constructor of BrixtelWorld is.
std::unique_ptr<RenderDevice> sDevice;

// A material with whoever ends it.
class PaletteEntry : public Objects::ARefCounted {
 public:
  // The cast finds out whether the material counts its references. If so, m_counted shares it and
  // the destructor leaves it alone; if not, the entry is what destroys it.
  explicit PaletteEntry(BrixtelShaderInterface::AMaterial* material)
      : material(material), m_counted(dynamic_cast<ARefCounted*>(material)) {}
  ~PaletteEntry() override {
    if (!m_counted) BrixtelShaderInterface::InterfaceFactory::destroyInterface(material);
  }
  BrixtelShaderInterface::AMaterial* const material;

 private:
  Objects::AutoPtr<ARefCounted> m_counted;
};

Objects::UString* materialName() {
  static Objects::UString* const name = Objects::Intern(u"QVR.Brixtel.Material");
  return name;
}

PaletteEntry* entryOf(const Devices::EffectInstance* instance) {
  // The cast relies on nothing but PaletteEntry objects being attached under this name, as
  // Register and Remap do.
  return instance ? static_cast<PaletteEntry*>(instance->GetAttachmentVoidData(materialName()))
                  : nullptr;
}

}  // namespace

bool BrixtelToolkit::Initialize() {
  BrixtelShaderInterface::InterfaceFactory::initialize();
  // A second call keeps the device that is there.
  if (!sDevice) sDevice = std::make_unique<RenderDevice>();
  return true;
}

void BrixtelToolkit::Shutdown() {
  sDevice.reset();
  BrixtelShaderInterface::InterfaceFactory::shutdown();
}

RenderDevice* BrixtelToolkit::Device() { return sDevice.get(); }

LightMap& BrixtelToolkit::GetLightMap() {
  static LightMap map;
  return map;
}

bool RenderDevice::Pause(ABrixtelFragment* fragment) {
  if (fragment) fragment->m_paused = true;
  return true;
}

bool RenderDevice::Resume(ABrixtelFragment* fragment) {
  if (fragment) fragment->m_paused = false;
  return true;
}

void ARefCountedEnvironment::LazyCreateInterface() {
  if (!m_environment) m_environment = new BrixtelShaderInterface::AEnvironment;
}

BrixtelShaderInterface::AMaterial* BrixtelPalette::MaterialInterface(
    Devices::EffectInstance* instance) const {
  const PaletteEntry* entry = entryOf(instance);
  return entry ? entry->material : nullptr;
}

void BrixtelPalette::Register(Devices::EffectInstance* instance,
                              BrixtelShaderInterface::AMaterial* material) {
  // Registering the same material again must do nothing: a second entry for an uncounted material
  // would replace the first, whose destructor would then destroy the material that the new entry
  // points to.
  if (!instance || material == MaterialInterface(instance)) return;
  if (material)
    instance->AddRefCountedAttachment(materialName(), new PaletteEntry(material));
  else
    instance->RemoveAttachment(materialName());
}

void BrixtelPalette::Remap(Devices::EffectInstance* from, Devices::EffectInstance* to) {
  PaletteEntry* entry = entryOf(from);
  // Both instances share one entry, so an uncounted material is destroyed once, when the last of
  // them lets go. If from has no entry, to keeps what it had.
  if (entry && to) to->AddRefCountedAttachment(materialName(), entry);
}

BrixtelWorld::BrixtelWorld() {
  // Without a device the root stays invalid, and WorldScheme and the object manager then pass this
  // world over.
  if (RenderDevice* device = BrixtelToolkit::Device())
    m_root = device->BrixtelDevice()->createGroup();
}

}  // namespace QVR::Brixtel
