#include "viewing/hud/QVRRenderer.h"

#include "viewing/hud/PivotModels.h"

namespace Orbitor {

using namespace QVR::Graphics;
using krDrawBridge::queryAs;

namespace {

QVR::vec3<float> toFloats(const Vector3& v) { return {float(v.x), float(v.y), float(v.z)}; }

SolidEffectInstance* newSolidEffect(AVirtualDevice& device, const char16_t* name) {
  ARenderEffect* const effect = device.Caches()->Effects()->Acquire(Intern(name));
  return effect ? queryAs<SolidEffectInstance>(effect->NewInstance()) : nullptr;
}

// How far a span has to move to lie between 0 and `size`, if it is short enough for that.
float shiftInto(float low, float high, float size) {
  return low < 0 ? -low : high > size ? size - high : 0;
}

CameraParameters screenCamera(const Vector2& halfSize) {
  CameraParameters camera;
  camera.projection = CameraParameters::Orthographic;
  camera.orthoWidth = 2 * halfSize.x;
  camera.orthoHeight = 2 * halfSize.y;
  camera.position = {halfSize.x, halfSize.y, 0.1};
  camera.target = {halfSize.x, halfSize.y, 0};
  camera.up = {0, 1, 0};
  return camera;
}

ADevMatrix projectionOf(const CameraParameters& camera) {
  if (camera.IsOrthographic())
    return ADevMatrix::ComputeOrthoProjection(camera.orthoWidth, camera.orthoHeight, -1, 1, true);
  // A widget with a camera of its own is small, and lies about its target.
  const double distance = camera.ToTarget().Length();
  return ADevMatrix::ComputeFOVProjection(2 * camera.GetVerticalFOV() * kRadiansPerDegree,
                                          camera.GetHorizontalFOV() / camera.GetVerticalFOV(),
                                          0.001 * distance, 1.5 * distance, true);
}

// A quad without area, which stands for a line, faces nowhere.
bool facesAway(const float* quad, const Vector3& eye) {
  const Vector3 a(quad), b(quad + 3), c(quad + 6);
  return (c - b).Cross(b - a).Dot(a - eye) > 0;
}

}  // namespace

QVRRenderer::Equipment::Equipment(AVirtualDevice& device)
    : context(new ADrawContext(&device)),
      world(new SharedMatrix),
      view(new SharedMatrix),
      projection(new SharedMatrix),
      plain(newSolidEffect(device, u"Stock_Solid")),
      textured(newSolidEffect(device, u"Stock_SolidT")),
      sphere(krViewing::makePivotSphere(device)),
      rings(krViewing::makePivotRings(device)) {
  context->WorldMatrix(world);
}

QVRRenderer::QVRRenderer(AVirtualDevice* device, bool premultiplied)
    : m_premultiplied(premultiplied) {
  SetDevice(device);
}

void QVRRenderer::SetDevice(AVirtualDevice* device) {
  if (device == m_device) return;
  QVRRenderer::EndRender();
  m_equipment.reset();
  m_device = device;
  if (device) m_equipment.emplace(*device);
}

// Textures

bool QVRRenderer::Destroy() {
  m_textures.clear();
  m_dynamicTextures.clear();
  return m_device;
}

bool QVRRenderer::LoadTexture(TextureID texture) {
  if (texture == TextureID::None) return false;
  if (!m_textures.contains(texture)) m_textures[texture] = CreateTextureInstance(texture);
  return FindTexture(texture);
}

TextureInstance* QVRRenderer::FindTexture(TextureID texture) const {
  const auto found = m_textures.find(texture);
  return found == m_textures.end() ? nullptr : found->second.Get();
}

DynamicIcon2D* QVRRenderer::CreateDynamicIcon(TextureInstance* texture, bool rowsFlipped) {
  if (!texture || !texture->TheTexture()) return nullptr;
  m_dynamicTextures[m_nextDynamicId] = texture;
  auto* icon = new DynamicIcon2D(m_nextDynamicId++);
  icon->SetSize(texture->TheTexture()->Width(), texture->TheTexture()->Height());
  icon->flipped = rowsFlipped;
  return icon;
}

bool QVRRenderer::DestroyDynamicIcon(DynamicIcon2D*& icon) {
  if (!icon || !m_dynamicTextures.erase(icon->GetID())) return false;
  delete std::exchange(icon, nullptr);
  return true;
}

// Passes

bool QVRRenderer::BeginRender(const Box2& viewport, const CameraParameters& camera,
                              RenderMode mode) {
  const ATarget* const target = m_device ? m_device->Target(0) : nullptr;
  if (m_pass || !target || (mode == RenderMode::SceneCamera && !m_view)) return false;
  const Vector2 half = viewport.halfSize;
  const float width = target->Width(), height = target->Height();
  if (!(half.x >= 1 && half.y >= 1 && 2 * half.x <= width && 2 * half.y <= height)) return false;

  // The device draws only into an area inside the target; the projection makes up for the shift.
  Area area{float(viewport.Min().x), float(height - viewport.Max().y), float(viewport.Max().x),
            float(height - viewport.Min().y)};
  const float dx = shiftInto(area.x, area.z, width), dy = shiftInto(area.y, area.w, height);
  area = area + Area{dx, dy, dx, dy};

  m_device->OpenStates();
  m_device->PushRasterizerState();
  m_device->PushDepthStencilState();
  m_device->PushBlendState();
  DrawManager& manager = *Sys::mDrawManager;
  const CameraParameters& seen = mode == RenderMode::Overlay ? screenCamera(half) : camera;
  m_pass = {mode, seen.position, manager.Viewport(), manager.ViewportSet()};
  manager.VirtualDevice(m_device);
  manager.ViewportSet(true);
  manager.Viewport(area);
  m_device->BeginDraw();

  if (mode == RenderMode::SceneCamera) {
    m_equipment->context->ViewMatrix(m_view->ViewMatrix());
    m_equipment->context->ProjMatrix(m_view->ProjMatrix());
  } else {
    SetPassCamera(seen, {dx / half.x, dy / half.y});
    if (mode != RenderMode::Overlay) ClearDepth(area);
  }
  return true;
}

void QVRRenderer::SetPassCamera(const CameraParameters& camera, const Vector2& offset) {
  ADevMatrix mirror;  // undoes that of the view matrix
  mirror.M11(-1);
  Equipment& own = *m_equipment;
  own.view->mMatrix = ADevMatrix::ComputeViewMatrix(
      toFloats(camera.position), toFloats(camera.ToTarget()), toFloats(camera.up));
  own.projection->mMatrix = ADevMatrix::Multiply(
      ADevMatrix::Multiply(projectionOf(camera), ADevMatrix::Translation(offset.x, offset.y, 0)),
      mirror);
  own.context->ViewMatrix(own.view);
  own.context->ProjMatrix(own.projection);
}

// Clearing the whole window would cost more than all the widgets together.
void QVRRenderer::ClearDepth(const Area& area) {
  const float width = m_device->Target(0)->Width(), height = m_device->Target(0)->Height();
  const QVR::vec4<float> before = m_device->Viewport();
  m_device->Viewport(
      {area.x / width, 1 - area.w / height, (area.z - area.x) / width, (area.w - area.y) / height});
  m_device->Clear(kClearDepth, {}, 1, 0);
  m_device->Viewport(before);
}

bool QVRRenderer::EndRender() {
  if (!m_pass) return false;
  Sys::mDrawManager->Viewport(m_pass->areaBefore);
  Sys::mDrawManager->ViewportSet(m_pass->areaWasSet);
  m_device->PopRasterizerState();
  m_device->PopDepthStencilState();
  m_device->PopBlendState();
  m_device->CloseStates();
  m_pass.reset();
  return true;
}

// Materials

EffectInstance* QVRRenderer::PrepareEffect(const MaterialParams& material,
                                           TextureInstance* texture) {
  SolidEffectInstance* const effect = texture ? m_equipment->textured : m_equipment->plain;
  if (!effect) return nullptr;
  if (texture) {
    effect->Texture(texture);
    effect->TextureAlphaFlag(true);
  }
  const float factor = texture && m_premultiplied ? material.alpha : 1;
  effect->Color(material.red * factor, material.green * factor, material.blue * factor);
  effect->Opacity(material.alpha);
  ApplyStates(material.renderState, effect->IsTransparent(*m_equipment->context, nullptr), texture);
  return effect;
}

// The device passes a state on only when it changes.
void QVRRenderer::ApplyStates(RenderState state, bool transparent, bool textured) {
  static UString *const fill = Intern(u"MSAAFillCullCCW"), *const wire = Intern(u"MSAAWireCullCCW");
  static UString *const twoSided = Intern(u"MSAAFillNoCull"), *const off = Intern(u"ZOff");
  static UString *const tested = Intern(u"ZLessEqual"), *const always = Intern(u"ZAlways");
  static UString* const readOnly = Intern(u"ZLessEqualNoW");
  static UString *const opaque = Intern(u"BlendOff"), *const over = Intern(u"BlendOver");
  static UString* const multipliedOver = Intern(u"BlendMultOver");
  static const std::pair<UString*, UString*> byState[] = {
      {fill, tested},   {wire, tested}, {fill, always},    {wire, always},
      {fill, readOnly}, {fill, off},    {twoSided, always}};

  const RenderStateCache& named = *m_device->Caches()->RenderStates();
  if (unsigned(state) < std::size(byState)) {
    const auto [rasterizer, depth] = byState[int(state)];
    m_device->RasterizerState(queryAs<ARasterizerState>(named.Acquire(rasterizer)));
    m_device->DepthStencilState(queryAs<ADepthStencilState>(
        named.Acquire(m_pass->mode == RenderMode::Overlay ? off : depth)));
  }
  UString* const blend = !transparent                  ? opaque
                         : m_premultiplied && textured ? over
                                                       : multipliedOver;
  m_device->BlendState(queryAs<ABlendState>(named.Acquire(blend)));
}

// Drawing

bool QVRRenderer::RenderGeometry(unsigned vertexCount, const float* positions,
                                 const float* texCoords, const MaterialParams* material) {
  return material && DrawPrimitives(vertexCount, positions, texCoords, *material,
                                    FindTexture(material->texture));
}

bool QVRRenderer::DrawPrimitives(unsigned vertexCount, const float* positions,
                                 const float* texCoords, const MaterialParams& material,
                                 TextureInstance* texture) {
  const bool isLine = vertexCount == 2;
  if (!m_pass || !positions || vertexCount == 0 || (!isLine && vertexCount % 4 != 0)) return false;
  EffectInstance* const effect = PrepareEffect(material, texture);
  if (!effect) return false;

  const bool isWire =
      material.renderState == RenderState::Wire || material.renderState == RenderState::WireOnTop;
  m_indices.clear();
  if (isLine) m_indices = {0, 1};
  for (unsigned i = 0; i + 4 <= vertexCount; i += 4) {
    if (!isWire)
      m_indices.insert(m_indices.end(), {i, i + 1, i + 3, i + 3, i + 1, i + 2});
    else if (!facesAway(positions + 3 * i, m_pass->eye))
      m_indices.insert(m_indices.end(), {i, i + 1, i + 1, i + 2, i + 2, i + 3, i + 3, i});
  }
  constexpr int kCoordinateWidth = 2;
  return m_indices.empty() ||
         Sys::mDrawManager->DrawIndexedPrimitive(
             *m_equipment->context, isLine || isWire ? kLineList : kTriangleList, vertexCount,
             positions, effect, false, m_indices.data(), int(m_indices.size()), nullptr, nullptr, 1,
             &texCoords, &kCoordinateWidth);
}

bool QVRRenderer::RenderResourceIcon2D(ResourceIcon2D* icon) {
  return icon && DrawIcon(*icon, FindTexture(icon->GetTextureResourceID()), false);
}

bool QVRRenderer::RenderDynamicIcon2D(DynamicIcon2D* icon) {
  const auto found = icon ? m_dynamicTextures.find(icon->GetID()) : m_dynamicTextures.end();
  return found != m_dynamicTextures.end() && DrawIcon(*icon, found->second, icon->flipped);
}

bool QVRRenderer::DrawIcon(Icon2D& icon, TextureInstance* texture, bool rowsFlipped) {
  if (!texture) return false;
  Box2 bounds = icon.GetBounds();  // on whole pixels it stays sharp
  for (const int axis : {0, 1})
    bounds.center[axis] =
        std::floor(bounds.Min()[axis]) + std::floor(2 * bounds.halfSize[axis]) / 2;
  float positions[12];
  bounds.ToArray(positions, 0);
  const float top = rowsFlipped, bottom = !rowsFlipped;
  const float texCoords[] = {0, bottom, 0, top, 1, top, 1, bottom};

  constexpr double kMostLayers = 255;  // more change no pixel of 8 bits
  bool drawn = false;
  for (double left = std::min(icon.GetOpacity(), kMostLayers); left > 0; --left) {
    const MaterialParams layer{.alpha = float(std::min(left, 1.0)),
                               .renderState = RenderState::TwoSidedOnTop};
    drawn = DrawPrimitives(4, positions, texCoords, layer, texture);
  }
  return drawn;
}

bool QVRRenderer::RenderIcon3D(ResourceIcon3D* icon) {
  if (!icon || !m_pass) return false;
  const ModelID model = icon->GetModelResourceID();
  if (model != ModelID::PivotSphere && model != ModelID::PivotHalo) return false;
  const MaterialParams& material = icon->GetMaterial();
  EffectInstance* const effect = PrepareEffect(material, FindTexture(material.texture));
  if (!effect) return false;

  const auto [x, y, z] = toFloats(icon->GetPosition());
  const float size = icon->GetSize();
  Equipment& own = *m_equipment;
  own.world->mMatrix = ADevMatrix::Translation(x, y, z);
  own.world->M11(size);
  own.world->M22(size);
  own.world->M33(-size);  // turns the faces clockwise, as the render states want them
  own.context->ActiveGeometry(model == ModelID::PivotSphere ? own.sphere : own.rings);
  own.context->ActiveEffectInstance(effect);
  own.context->Invalidate(2);
  Sys::mDrawManager->StdDraw(*own.context);
  own.world->mMatrix = ADevMatrix::Identity();
  return true;
}

}  // namespace Orbitor
