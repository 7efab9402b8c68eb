#include "scene/geometry/ImageGeometry.h"

#include "scene/node/keepAlive.h"

namespace krScene {

using krSupport::Parameter;

namespace {

constexpr const char16_t* kPath = u"src";
constexpr const char16_t* kBlendSource = u"blendSrc";
constexpr const char16_t* kBlendDestination = u"blendDst";
constexpr const char16_t* kMinFilter = u"minFilter";
constexpr const char16_t* kMagFilter = u"magFilter";
constexpr const char16_t* kWrapMode = u"wrapMode";
constexpr const char16_t* kColor = u"imageColor";

constexpr const char16_t* kOwnMaterial = u"_Internal_";  // the class of those made here

}  // namespace

ImageGeometry::ImageGeometry(bool usesXYPlane, const IString& materialType) {
  m_settings.usesXYPlane = usesXYPlane;
  m_settings.materialType = materialType;
  setDirty(kDirtyImage);
}

ImageGeometry::ImageGeometry(const ImageGeometry& other)
    : Geometry(other), m_settings(other.m_settings) {
  copyMaterial();
  setDirty(kDirtyImage);
}

ImageGeometry& ImageGeometry::operator=(const ImageGeometry& other) {
  if (this == &other) return *this;
  const auto self = keepAlive(this);
  m_settings = other.m_settings;
  Geometry::operator=(other);
  copyMaterial();
  return *this;
}

// It says which picture is shown, so each has its own. One that the host gave stays shared, as he
// may go on changing it.
void ImageGeometry::copyMaterial() {
  copyAppearance();
  if (hasMaterial() && getBaseMaterial()->getClass() == kOwnMaterial)
    setMaterial(getBaseMaterial()->clone());
}

void ImageGeometry::createMaterial() {
  const Appearance::Material material =
      new krSupport::ValueParameterGroup(m_settings.path, m_settings.materialType, kOwnMaterial);
  material->createParameter(kWrapMode, Parameter::kString, m_settings.wrapMode);
  material->createParameter(kMinFilter, Parameter::kString, m_settings.minFilter);
  material->createParameter(kMagFilter, Parameter::kString, m_settings.magFilter);
  material->createParameter(kBlendSource, Parameter::kString, m_settings.blendSource);
  material->createParameter(kBlendDestination, Parameter::kString, m_settings.blendDestination);
  material->createParameter(kPath, Parameter::kString, m_settings.path);
  setMaterial(material);
}

kr::Reference<krSupport::ParameterGroup> ImageGeometry::ensureMaterial() {
  if (!hasMaterial()) createMaterial();
  return getBaseMaterial();
}

void ImageGeometry::setImagePath(const IString& path) {
  krOS::FileStatus status;
  krOS::File::query(path, status);
  const krOS::FileVersion& version = status.getVersion();
  if (path == m_settings.path && status.exists() && version == m_settings.fileVersion) return;
  m_settings.path = path;
  m_settings.fileVersion = version;

  const auto self = keepAlive(this);
  const auto material = ensureMaterial();
  material->setName(path);
  material->forceParameter(kPath, Parameter::kString, path);
  setDirty(kDirtyAppearance);
  setDirty(kDirtyImage);
}

void ImageGeometry::setMaterialText(IString& field, const char16_t* parameter,
                                    const IString& text) {
  field = text;
  if (!hasMaterial()) return;
  getBaseMaterial()->forceParameter(parameter, Parameter::kString, text);
  setDirty(kDirtyAppearance);
}

void ImageGeometry::setBlendSourceFunction(const IString& function) {
  setMaterialText(m_settings.blendSource, kBlendSource, function);
}

void ImageGeometry::setBlendDestinationFunction(const IString& function) {
  setMaterialText(m_settings.blendDestination, kBlendDestination, function);
}

void ImageGeometry::setMinFilterMode(const IString& mode) {
  setMaterialText(m_settings.minFilter, kMinFilter, mode);
}

void ImageGeometry::setMagFilterMode(const IString& mode) {
  setMaterialText(m_settings.magFilter, kMagFilter, mode);
}

void ImageGeometry::setWrapMode(const IString& mode) {
  setMaterialText(m_settings.wrapMode, kWrapMode, mode);
}

void ImageGeometry::setColor(float r, float g, float b, float a) {
  const auto self = keepAlive(this);
  IString text;
  text.format(u"%f %f %f %f", r, g, b, a);
  ensureMaterial()->forceParameter(kColor, Parameter::kDouble4, text);
  setDirty(kDirtyAppearance);
}

void ImageGeometry::useColor(bool on) {
  const auto self = keepAlive(this);
  const auto material = ensureMaterial();
  if (on && !material->hasParameter(kColor)) setColor(0, 0, 0, 1);
  if (!on && material->removeParameterByName(kColor)) setDirty(kDirtyAppearance);
}

void ImageGeometry::setOrientationConstraint(int constraint) {
  if (constraint < kUnconstrained || constraint > kTurnAboutY) constraint = kUnconstrained;
  change(m_settings.orientationConstraint, constraint);
}

bool ImageGeometry::setDepthState(_State state) {
  m_settings.depthState = state;
  return true;
}

}  // namespace krScene
