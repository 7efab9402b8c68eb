/*
 * Builds the ray-traced material of an effect, with a worker for each family of material types. A
 * worker tells through accepts whether it takes a type; createMaterial then makes or fetches the
 * material, lets an InstanceFiller copy the layer's values into it and calls update, which passes
 * them on to the shader. A backplate isn't returned but attached to its effect, where
 * showBackplateOf finds it and registers it with the ray tracer. leaveOutHidden is a separate step
 * that sets the visible side and the clipping planes.
 */
#include "drawbridge/raytracing/workers/MICWorker.h"

#include "drawbridge/effects/workers/EFWorker.h"
#include "drawbridge/raytracing/instances/BackplateMIC.h"
#include "drawbridge/raytracing/instances/XRiteMIC.h"
#include "drawbridge/raytracing/workers/InstanceFiller.h"
#include "scene/appearance/ObjectProperties.h"

namespace krDrawBridge::RayTracing {
namespace {

using Filler = InstanceFiller;

constexpr Vec3f kWhite(1), kBlack(0);
constexpr unsigned kWholeChannel =
    Filler::kSource | Filler::kTexture | Filler::kInvert | Filler::kInverseMatrix;

constexpr FillRow kShadowRows[] = {{u"envShadow_color", u"envShadowColor", kBlack},
                                   {u"envShadow_intensity", u"envShadowIntensity", 1.f},
                                   {u"receiveshadow", u"rtreceiveshadow", 1.f}};

bool contains(const IString& text, std::u16string_view part) {
  return viewOf(text).find(part) != std::u16string_view::npos;
}

// Shared by two workers: the legacy one leaves unlit types of this kind to MICWorkerAmbientOnly.
bool isOcclusionOnly(const IString& type) { return contains(type, u"Unlit_DC"); }

UString* backplateAttachment() {
  // Interned once, since attaching and finding have to use the same name.
  static UString* const name = Intern(u"krDrawBridge.BackplateMIC");
  return name;
}

// A worker that asks the interface factory for its material.
class CreatingWorker : public MICWorker {
 public:
  // Both texts are kept as pointers, so they must outlive the worker, as literals do.
  CreatingWorker(const char* name, const char* instanceName)
      : m_name(name), m_instanceName(instanceName) {}

  const char* name() const override { return m_name; }
  AShader* createMaterial(DataRef data, EffectInstance*) override {
    AShader* const instance = createNamedInstance(m_instanceName);
    if (!instance) return nullptr;
    Filler filler(*instance, *data);
    fill(filler);
    // Has to come after the filling, since update writes the parameters into the shader as they
    // are at that moment.
    instance->update();
    return instance;
  }

 private:
  virtual void fill(Filler& to) const = 0;

  const char *m_name, *m_instanceName;
};

// The channels of LegacyBaseMIC.
void fillLegacyChannels(Filler& to) {
  // Without kSource the source parameters of diffuse and specular aren't written; that a picture
  // is missing shows only in a projection of 0 or -1.
  to.fillChannel(channel::kDiffuse, Filler::kTexture, kWhite);
  to.fillChannel(channel::kSpecular, Filler::kTexture, kWhite);
  to.fillChannel(channel::kBump, kWholeChannel, kWhite);
  to.fillParameter(u"bump_scale", u"bumpScale", 1.f);
}

struct MICWorkerBackgroundGeometry : CreatingWorker {
  MICWorkerBackgroundGeometry()
      : CreatingWorker("MICWorkerBackgroundGeometry", "BackgroundGeometryMIC") {}

  bool accepts(const IString& type) const override { return type == u"BackgroundGeometryMIC"; }
  void fill(Filler& to) const override {
    fillLegacyChannels(to);
    to.fillColorAdjustment(u"diffuse_texture", u"diffuseTexture",
                           Filler::kGain | Filler::kSaturation);
    to.fillParameters(kShadowRows);
    to.fillTexture(u"reflect_latlong", u"sourceImage");
    to.fillParameter(u"use_overridden_reflection", u"RayTracingReflectIBLMaps", true);
    to.fillParameter(u"global_ibl_gain_value", u"globalIBLGainValue", 1.f);
    to.fillParameter(u"global_ibl_matrix", u"globalIBLMatrix", Mat3f());
  }
};

// The asset translator has made the material already; this adds what an asset doesn't know of.
struct MICWorkerHalcyonNacrene : MICWorker {
  const char* name() const override { return "MICWorkerHalcyonNacrene"; }
  bool accepts(const IString& type) const override { return EFWorker::isAssetType(type); }
  AShader* createMaterial(DataRef data, EffectInstance* effect) override {
    AShader* const instance =
        Singleton<QVR::Brixtel::BrixtelPalette>::Instance()->MaterialInterface(effect);
    // An accepted type can still give null: when the palette has no material for the effect, or
    // when the data isn't of type NcrMaterial. The palette's material is then left as it is.
    if (!instance || data->getMaterialType() != u"NcrMaterial") return nullptr;
    Filler to(*instance, *data);
    to.fillAmbientOcclusion();
    to.fillDecal();
    to.fillNormalOrientation(u"reverseNormal", u"faceForward");
    instance->update();
    return instance;
  }
};

struct MICWorkerLumivistLegacy : CreatingWorker {
  MICWorkerLumivistLegacy() : CreatingWorker("MICWorkerLumivistLegacy", "LumivistLegacyMIC") {}

  bool accepts(const IString& type) const override {
    return EFWorker::isLegacyType(type) || (EFWorker::isUnlitType(type) && !isOcclusionOnly(type));
  }
  void fill(Filler& to) const override {
    fillLegacyChannels(to);
    fillLighting(to);
    fillReflection(to);
    fillTransparency(to);
    to.fillAmbientOcclusion();
    to.fillDecal();
    to.fillNormalOrientation(u"reverse_normal", u"automatic");
    to.setIfChanged(u"triplanar_XY", to.data.getChannelValue(setting::kTriplanarY) == code::kTrue);

    const AppearanceRef appearance = to.data.getAppearance();
    const auto base = appearance->getMaterial();
    to.setIfChanged(u"normals_only",
                    appearance->getDrawState(krScene::Appearance::kDrawShowNormals));
    // On for the unlit setting as well as for an appearance whose material has an unlit type. That
    // material can be null, and then the setting alone decides.
    to.setIfChanged(u"self_illuminance", to.data.getChannelValue(setting::kUnlit) != 0 ||
                                             (base && EFWorker::isUnlitType(base->getType())));
  }

  static void fillLighting(Filler& to) {
    static constexpr FillRow kRows[] = {
        {u"diffuse_texture_tint_color", u"diffuseTextureTintColor", kWhite},
        {u"eccentricity", u"eccentricity", 0.25f},
        {u"rolloff", u"rolloff", 0.5f},
        {u"specular2_light_gain_value", u"specular2LightGainValue", 1.f},
        {u"eccentricity2", u"eccentricity2", 0.02f},
        {u"rolloff2", u"rolloff2", 2.f},
        {u"RT_global_illumination_intensity", u"RTglobalIlluminationIntensity", 0.3f}};
    to.fillParameters(kRows);
    to.fillParameters(kShadowRows);
    to.fillChannel(channel::kSpecular2, Filler::kSource, kWhite);
    // Unlit turns off both the lights and the IBL of diffuse and specular. Their adjustments are
    // written all the same.
    const bool isLit = !to.data.getChannelValue(setting::kUnlit);
    for (const int index : {channel::kDiffuse, channel::kSpecular}) {
      const IString& name = getChannelName(index);
      to.setIfChanged(name + u"_light", isLit);
      to.setIfChanged(name + u"_IBL", isLit);
      // For a channel named c this fills c_IBL_channel_gain_value from cIBLChannelGainValue, and
      // so on.
      to.fillColorAdjustment(name + u"_IBL_channel", name + u"IBLChannel", Filler::kAllAdjustments);
    }
  }

  static void fillReflection(Filler& to) {
    static constexpr FillRow kRows[] = {
        {u"reflect_value", u"reflectValue", 1.f},
        {u"fresnel", u"fresnel", Vec4f(0, 1, 3, 1)},
        {u"clearCoat_fresnel", u"clearCoatFresnel", Vec4f(0, 1, 3, 1)},
        {u"reflect_absorb", u"reflectAbsorbance", 0.f}};
    to.fillParameters(kRows);
    to.fillReflectOverride(u"reflectIBLTexture");
    to.fillFlag(u"reflect_reflect_light", u"reflectReflectLight");
    const IString source = textOf(to.values, u"reflectSource");
    to.setIfChanged(u"reflect_source", source == u"value"     ? ReflectSource::kValue
                                       : source == u"fresnel" ? ReflectSource::kFresnel
                                                              : ReflectSource::kNone);
    // The second value acts as a switch: a roughness of 0.4 stays 0.4 with 1, and becomes 0 with 0
    // or when the switch is missing.
    to.setIfChanged(u"reflect_glossy_roughness",
                    groupValueOr(to.values, u"reflectGlossyRoughness", 0.f) *
                        groupValueOr(to.values, u"reflectGlossyRoughnessEnable", 0.f));
    to.setIfChanged(u"reflect_use_IBL_texture",
                    textOf(to.values, u"reflectIBLSource") == u"texture");

    // The numbers that the material takes for the reflection, 0 to 2. Any code but the two tested
    // below falls to kTintedByDiffuse.
    enum : int { kTintedByDiffuse, kGrey, kTintedBySpecular };
    const int type = to.data.getChannelValue(channel::kReflect, property::kReflectType);
    to.setIfChanged<int>(u"reflect_type", type == code::kNormalReflection   ? kGrey
                                          : type == code::kCustomReflection ? kTintedBySpecular
                                                                            : kTintedByDiffuse);
  }

  static void fillTransparency(Filler& to) {
    static constexpr FillRow kRows[] = {
        {u"transparency_refractive_index", u"transparencyRefractiveIndex", 1.f},
        {u"transparency_simulate_thickness", u"transparencySimulateThickness", 0.f},
        {u"transparency_absorbance", u"transparencyAbsorbance", 1.f},
        {u"transparency_absorbance_color", u"transparencyAbsorbanceColor", kWhite}};
    to.fillParameters(kRows);
    // The whole channel but for the inverse projection matrix, which is filled for bump only.
    to.fillChannel(channel::kTransparency, kWholeChannel & ~Filler::kInverseMatrix, kBlack);
    to.fillFlag(u"transparency_no_highlights", u"transparencyNoHighlights");
    to.fillFlag(u"transparency_absorbance_enabled", u"transparencyAbsorbanceEnabled");
    to.fillFlag(u"transparency_absorbance_override", u"transparencyAbsorbanceOverride");
  }
};

struct MICWorkerAmbientOnly : CreatingWorker {
  MICWorkerAmbientOnly() : CreatingWorker("MICWorkerAmbientOnly", "AmbientOnlyMIC") {}

  bool accepts(const IString& type) const override { return isOcclusionOnly(type); }
  void fill(Filler& to) const override { to.fillAmbientOcclusion(); }
};

struct MICWorkerNormalsOnly : CreatingWorker {
  MICWorkerNormalsOnly() : CreatingWorker("MICWorkerNormalsOnly", "NormalsOnlyMIC") {}

  bool accepts(const IString& type) const override {
    return contains(type, u"Show Normals Material Type");
  }
  void fill(Filler& to) const override {
    // The orientation comes from the object here, not from the text that fillNormalOrientation
    // reads. Without these properties the material keeps its initial values, both false.
    const auto object = to.data.getAppearance()->getObjectProperties();
    if (!object) return;
    to.setIfChanged(u"reverseNormal", object->areNormalsFlipped());
    to.setIfChanged(u"faceForward", object->areNormalsAuto());
  }
};

struct MICWorkerSolid : CreatingWorker {
  MICWorkerSolid() : CreatingWorker("MICWorkerSolid", "SolidMIC") {}

  bool accepts(const IString& type) const override { return contains(type, u"EFWorkerSolid"); }
  void fill(Filler& to) const override {
    const int state = to.data.getChannelValue(setting::kPatchState);
    to.setIfChanged(u"patchState", state == code::kPatchSource        ? 1
                                   : state == code::kPatchDestination ? 2
                                                                      : 0);
    // SolidMIC calls this parameter automatic, but its uniform is faceForward.
    to.fillNormalOrientation(u"reverseNormal", u"automatic");
  }
};

// A backplate is no material for the palette: it lives with its effect, and the ray tracer finds it
// in krQVR::Globals.
struct MICWorkerBackplate : CreatingWorker {
  MICWorkerBackplate() : CreatingWorker("MICWorkerBackplate", "BackplateMIC") {}

  bool accepts(const IString& type) const override { return type == u"BackplateMIC"; }
  AShader* createMaterial(DataRef data, EffectInstance* effect) override {
    // The base class creates, fills and updates the material first; if that gives null, nothing is
    // attached. The cast relies on the factory giving a BackplateMIC under that name.
    if (AShader* const instance = CreatingWorker::createMaterial(data, effect))
      effect->AddRefCountedAttachment(backplateAttachment(), static_cast<BackplateMIC*>(instance));
    // Null even after success, so the caller gets no material; the backplate is reached through
    // the effect's attachment.
    return nullptr;
  }

  void fill(Filler& to) const override {
    static constexpr FillRow kRows[] = {{u"global_ibl_matrix", u"globalIBLMatrix", Mat3f()},
                                        {u"global_ibl_gain_value", u"globalIBLGainValue", 1.f},
                                        {u"backplate_gain_value", u"backplateGainValue", 1.f},
                                        {u"backplate_cube_rotation", u"rtBackplateRotate", Mat3f()},
                                        {u"backplate_horizon", u"backplateHorizon", 0.f},
                                        {u"backplate_close_up", u"backplateCloseUp", 1.f}};
    constexpr Vec3f kUntilTheViewGivesItsOwn(0.3f, 0.7f, 0);
    // The shader turns the rays, not the picture.
    setDerived(to.values, u"rtBackplateRotate", backplateRotation(to.values).inverse());
    // Has to follow setDerived, since the row for backplate_cube_rotation reads the
    // rtBackplateRotate that was stored there.
    to.fillParameters(kRows);
    const int mode = backgroundMode(to);
    to.setIfChanged(u"backgroundMode", mode);
    to.fillTexture(u"sourceImage", u"sourceImage");
    // Needs the mode from above, since the picture is described as a cube only for kCubeImage.
    to.fillTexture(u"background_texture", u"backplateTexture", mode == BackplateMIC::kCubeImage);
    to.setIfChanged(u"background_color", kUntilTheViewGivesItsOwn);

    // Only scale and shift are taken from the matrix. With 2 and 0.5 in elements 0 and 5, and 0.1
    // and 0.2 in 12 and 13, the quad gets the scale (2, 0.5) and the offset (0.1, 0.2); a rotation
    // is dropped.
    const Mat4f placement = groupValueOr(to.values, u"backplateUVMatrix", Mat4f());
    to.setIfChanged(u"quad_scale", Vec2f(placement.m[0], placement.m[5]));
    to.setIfChanged(u"quad_offset", Vec2f(placement.m[12], placement.m[13]));
  }

  // A backplate counts only if it is given and isn't the environment picture itself; the mapping
  // then decides how it is shown. Otherwise, and for a mapping not listed, the environment is
  // shown if there is one, else a plain colour. With the source b.hdr and flat mapping, a plate
  // a.jpg gives kFlatImage, while a plate b.hdr gives kEnvironmentImage.
  static int backgroundMode(const Filler& to) {
    const auto firstFile = [&](const char16_t* name) {
      IString first, second;
      krSupport::Parameter::parseFilenames(textOf(to.values, name), first, second);
      return first;
    };
    const IString source = firstFile(u"sourceImage"), plate = firstFile(u"backplateTexture");
    if (!plate.isEmpty() && plate != source) {
      const int mapping = to.data.getChannelValue(setting::kMapping);
      if (mapping == code::kFlatMapping) return BackplateMIC::kFlatImage;
      if (mapping == code::kCubeMapping) return BackplateMIC::kCubeImage;
      if (mapping == code::kLatLongMapping) return BackplateMIC::kLatLongImage;
    }
    return source.isEmpty() ? BackplateMIC::kPlainColor : BackplateMIC::kEnvironmentImage;
  }
};

struct MICWorkerShadowPlane : CreatingWorker {
  MICWorkerShadowPlane() : CreatingWorker("MICWorkerShadowPlane", "ShadowPlaneMIC") {}

  bool accepts(const IString& type) const override { return type == u"ShadowPlaneMIC"; }
  void fill(Filler& to) const override {
    to.fillParameter(u"shadow_color", u"envShadowColor", kBlack);
    // Without the setting the intensity becomes 1, not the 0.7 that BaseShadowPlaneMIC starts
    // with.
    to.fillParameter(u"shadow_intensity", u"envShadowIntensity", 1.f);
    to.fillParameter(u"receiveshadow", u"rtreceiveshadow", 1.f);
  }
};

struct MICWorkerXRite : CreatingWorker {
  MICWorkerXRite() : CreatingWorker("MICWorkerXRite", "XRiteMIC") {}

  bool accepts(const IString& type) const override { return type == u"X-Rite"; }
  void fill(Filler& to) const override {
    // These are the rows from which XRiteMIC makes its parameters, so a row added there is copied
    // here without further code. The initial value gives both type and fallback: without a
    // coarseness in the appearance it is 0.656.
    for (const UniformRow& row : XRiteMIC::kMeasuredValues) {
      const IString name(row.name, krString::kUTF8);
      std::visit([&](const auto& usual) { to.fillParameter(name, name, usual); }, row.initial);
    }
    to.setIfChanged(u"xriteIsSolid",
                    lookupCode(to.values, u"xriteIsSolid", kBooleans, code::kFalse) == code::kTrue);
    for (const char16_t* cube : {u"diffuseCube", u"specularCube", u"reflectCube"})
      to.fillTexture(cube, cube, true);
    to.fillTexture(u"flakeNormalTexture", u"flakeNormalTexture");
    to.fillAmbientOcclusion();
    to.fillNormalOrientation(u"reverseNormal", u"faceForward");
    to.fillDecal();
  }
};

struct MICWorkerUnlit : CreatingWorker {
  MICWorkerUnlit() : CreatingWorker("MICWorkerUnlit", "UnlitMIC") {}

  bool accepts(const IString& type) const override { return EFWorker::isLocatorType(type); }
  // No flags, so only the colour is copied. Its fallback is white, not the yellow that
  // BaseUnlitMIC starts with.
  void fill(Filler& to) const override { to.fillChannel(channel::kDiffuse, 0, kWhite); }
};

}  // namespace

// The references in the result own the workers. A new kind of worker has to be entered here to be
// part of the list.
std::vector<kr::Reference<MICWorker>> createMICWorkers() {
  return {new MICWorkerBackgroundGeometry,
          new MICWorkerHalcyonNacrene,
          new MICWorkerLumivistLegacy,
          new MICWorkerAmbientOnly,
          new MICWorkerNormalsOnly,
          new MICWorkerSolid,
          new MICWorkerBackplate,
          new MICWorkerShadowPlane,
          new MICWorkerXRite,
          new MICWorkerUnlit};
}

AShader* createNamedInstance(const char* name) {
  auto* const factory = krQVR::ShaderInterface::InterfaceFactory::getRef();
  return factory ? factory->createInterface(name) : nullptr;
}

void leaveOutHidden(AMaterial& material, EffectCreationData& data) {
  const int normals = data.getChannelValue(setting::kNormalMode);
  // A side is left out only if the material is one-sided and its orientation is fixed. Reversed
  // normals point inwards, so the inner side is then the one to keep. In the other cases setSides
  // isn't called at all.
  if (data.getChannelValue(setting::kTwoSided) == code::kFalse && normals != code::kAutomatic)
    material.setSides(normals == code::kReverse ? zbq::Entity::kInnerSide
                                                : zbq::Entity::kOuterSide);

  const ParametersRef values = data.getParameters();
  QVR::BrixtelShaderInterface::_BrixGlobalClippingPlaneContainer clips;
  for (int i = 0; i < data.getChannelValue(setting::kClipCount); ++i) {
    const auto read = [&](const char16_t* name, const Vec3f& usual) {
      return groupValueOr(values, withTwoDigits(name, i), usual);
    };
    zbq::Cut cut{.from = read(u"clipPosition", Vec3f()), .axes = {}};
    // A plane has the same direction on all three axes; a box replaces the second and third.
    // Without settings a plane gets (0, 0, 1) three times, and a box (0, 0, 1), (1, 0, 0) and (0,
    // 1, 0).
    std::ranges::fill(cut.axes, read(u"clipDirection", {0, 0, 1}));
    if (data.getChannelValue(channel::kFirstClip + i, property::kClipKind) == code::kClipBox) {
      cut.axes[1] = read(u"clipAxisMajor", {1, 0, 0});
      cut.axes[2] = read(u"clipAxisMinor", {0, 1, 0});
    }
    clips.cuts.push_back(cut);
  }
  // An empty list is passed on as well, so the material is also told when no planes are left.
  material.setGlobalClippingPlanes(&clips, true);
}

// Does nothing for an effect without a backplate. The void pointer is cast to the type under which
// MICWorkerBackplate attached it, and the two have to stay the same.
void showBackplateOf(EffectInstance& effect) {
  if (void* const backplate = effect.GetAttachmentVoidData(backplateAttachment()))
    krQVR::Globals::instance().registerMIC(static_cast<BackplateMIC*>(backplate), true);
}

}  // namespace krDrawBridge::RayTracing
