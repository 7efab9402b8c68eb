#include "platform/graphics/device/DeviceData.h"

#include <cstring>

#include "platform/graphics/objects/Widen.h"

namespace QVR::Devices {
namespace {

thread_local DeviceData* sCurrent = nullptr;

// Graphics cards take several texels of a pixel's strip almost for nothing. With Mesa's software
// driver, frames with pictures would take up to three times as long.
bool mayFilterAlongStrips() {
  const auto* const renderer = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
  return renderer && !std::strstr(renderer, "llvmpipe") &&
         epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic");
}

}  // namespace

DeviceData::DeviceData(AVirtualDevice& device)
    : mDevice(device), mTargets(device), mContext(device.WindowHandle()) {
  static std::atomic<int> sGenerations{0};
  if (!IsOpen()) return;
  mGeneration = ++sGenerations;
  Use();
  glClipControl(GL_UPPER_LEFT, GL_ZERO_TO_ONE);  // row 0 is on top, depth runs from 0 to 1
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  glEnable(GL_TEXTURE_CUBE_MAP_SEAMLESS);
  glVertexAttrib4f(1, 0, 0, 1, 0);  // normal, colour and coordinates of meshes without them
  glVertexAttrib4f(2, 1, 1, 1, 1);
  glVertexAttrib4f(3, 0, 0, 0, 1);
  glVertexAttrib4f(4, 0, 0, 0, 1);
}

DeviceData::~DeviceData() {
  if (!IsOpen()) return;
  Use();
  mTrash->Close();
  mContext.Release();
  sCurrent = nullptr;
}

void DeviceData::Use() {
  if (sCurrent == this) return;
  if (mContext.MakeCurrent())
    sCurrent = this;
  else
    reportErrorOnce(u"The device is in use on another thread");
}

bool DeviceData::IsInUse() const { return sCurrent == this; }

void DeviceData::ReleaseThread() {
  if (sCurrent != this) return;
  glFlush();
  mContext.Release();
  sCurrent = nullptr;
}

void DeviceData::Present(GlTexture& frame, int width, int height) {
  Use();
  mContext.Present(frame.Id(), width, height);
  mTargets.Rebind();
  ForgetStates();
}

void DeviceData::EmptyTrash() {
  std::vector<GLuint> names[GlTrash::kKinds];
  mTrash->Take(names);
  for (const GLuint texture : names[GlTrash::kTexture]) {
    mTargets.ForgetTexture(texture);
    for (GLuint& bound : mTextures)
      if (bound == texture) bound = 0;
  }
  for (const GLuint buffer : names[GlTrash::kBuffer])
    for (GLuint& bound : mBlocks)
      if (bound == buffer) bound = 0;
  if (!mBlocks[2]) mEffectValues.clear();
  if (auto& all = names[GlTrash::kTexture]; !all.empty())
    glDeleteTextures(int(all.size()), all.data());
  if (auto& all = names[GlTrash::kBuffer]; !all.empty())
    glDeleteBuffers(int(all.size()), all.data());
}

void DeviceData::BindTargets() {
  Use();
  mTargets.Bind(mAppliedStates);
}

// The pixels of an area that is given in fractions of the bound targets, y from the bottom.
PixelArea DeviceData::ToPixels(const vec4<float>& area) const {
  const auto round = [](float value) { return int(std::lround(value)); };
  const int width = mTargets.Width(), height = mTargets.Height();
  const int left = round(area.x * width), right = round((area.x + area.z) * width);
  const int bottom = round(area.y * height), top = round((area.y + area.w) * height);
  return {left, height - top, std::max(right - left, 0), std::max(top - bottom, 0)};
}

void DeviceData::ApplyStates() {
  const bool isStroke = mActiveProgram && !mActiveProgram->program.geometry.empty();
  RasterizerValues rasterizer = mState.rasterizer->Values();
  if (isStroke) rasterizer.cullMode = kCullNone, rasterizer.fillMode = kFillSolid;
  DepthStencilValues depth = mState.depthStencil->Values();
  BlendValues blend = mState.blend->Values();
  PixelArea scissor = ToPixels(mState.scissor);
  mClearSurfaces.Adapt(rasterizer, depth, blend, scissor);
  mAppliedStates.Apply(rasterizer);
  mAppliedStates.Apply(depth);
  mAppliedStates.Apply(blend);
  PixelArea viewport = ToPixels(mState.viewport);
  if (mPixelViewport) {
    viewport.left = int(mPixelViewport->x);
    viewport.top = int(mPixelViewport->y);
    viewport.width = int(mPixelViewport->z) - viewport.left;
    viewport.height = int(mPixelViewport->w) - viewport.top;
  }
  mAppliedStates.ApplyViewport(viewport);
  if (isStroke)
    glProgramUniform3f(mActiveProgram->id, Program::kStrokeLocation, viewport.width / 2.0f,
                       viewport.height / 2.0f, mStrokeWidth / 2);
  mAppliedStates.ApplyScissor(scissor);
}

GLuint DeviceData::Compile(GLenum stage, const std::string& text) {
  Use();
  const GLuint shader = glCreateShader(stage);
  const char* const start = text.data();
  const GLint size = GLint(text.size());
  glShaderSource(shader, 1, &start, &size);
  glCompileShader(shader);
  GLint good = 0;
  glGetShaderiv(shader, GL_COMPILE_STATUS, &good);
  if (good) return shader;
  char log[2048] = "";
  glGetShaderInfoLog(shader, sizeof log, nullptr, log);
  glDeleteShader(shader);
  reportError(KString(u"A shader text is wrong: ") + Intern(log));
  return 0;
}

GlProgram* DeviceData::Link(Program program) {
  std::string key = program.vertex + program.geometry + program.fragment + program.compute;
  if (const auto known = mPrograms.find(key); known != mPrograms.end())
    return known->second->id ? known->second.get() : nullptr;
  auto made = std::make_unique<GlProgram>();
  std::vector<GLuint> shaders;
  for (const auto& [stage, text] : {std::pair(GL_VERTEX_SHADER, &program.vertex),
                                    {GL_GEOMETRY_SHADER, &program.geometry},
                                    {GL_FRAGMENT_SHADER, &program.fragment},
                                    {GL_COMPUTE_SHADER, &program.compute}})
    if (!text->empty()) shaders.push_back(Compile(stage, *text));
  if (std::ranges::count(shaders, 0u) == 0) {
    made->id = glCreateProgram();
    for (const GLuint shader : shaders) glAttachShader(made->id, shader);
    glLinkProgram(made->id);
    GLint good = 0;
    glGetProgramiv(made->id, GL_LINK_STATUS, &good);
    if (!good) {
      char log[2048] = "";
      glGetProgramInfoLog(made->id, sizeof log, nullptr, log);
      reportError(KString(u"A program can't be linked: ") + Intern(log));
      glDeleteProgram(made->id);
      made->id = 0;
    }
  }
  for (const GLuint shader : shaders) glDeleteShader(shader);
  if (made->id) {
    made->usesInverse = glGetUniformLocation(made->id, "uWorldInverse") >= 0;
    made->usesObjectID = glGetUniformLocation(made->id, "uObjectID") >= 0;
  }
  made->program = std::move(program);
  GlProgram* result = made->id ? made.get() : nullptr;
  mPrograms.emplace(std::move(key), std::move(made));
  return result;
}

void DeviceData::UseProgram(const GlProgram& program) {
  if (mProgram == program.id) return;
  mProgram = program.id;
  glUseProgram(program.id);
}

void DeviceData::BindTexture(int unit, GlTexture* texture, GLuint sampler) {
  if (unit >= kUnits) return;
  const GLuint id = texture->Id();
  if (mTextures[unit] != id) glBindTextureUnit(unit, mTextures[unit] = id);
  if (mSamplers[unit] != sampler) glBindSampler(unit, mSamplers[unit] = sampler);
}

GLuint DeviceData::Sampler(const ASamplerState::Settings& settings, bool linearize) {
  linearize |= settings.linearizeInput;
  for (const SamplerEntry& entry : mSamplerObjects)
    if (entry.linearize == linearize && entry.settings == settings) return entry.id;
  GLuint id;
  glCreateSamplers(1, &id);
  const bool reduced = settings.filter & kFilterReduced;
  const bool between = settings.filter & kFilterBetweenLevels;
  static const GLint reducing[] = {GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_LINEAR,
                                   GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_LINEAR};
  glSamplerParameteri(id, GL_TEXTURE_MIN_FILTER, reducing[2 * reduced + between]);
  glSamplerParameteri(id, GL_TEXTURE_MAG_FILTER,
                      settings.filter & kFilterEnlarged ? GL_LINEAR : GL_NEAREST);
  if (settings.filter & kFilterSharper) glSamplerParameterf(id, GL_TEXTURE_LOD_BIAS, -1);
  constexpr float kMostTexels = 8;  // of a strip
  if (settings.filter & kFilterAlongStrips && mayFilterAlongStrips())
    glSamplerParameterf(id, GL_TEXTURE_MAX_ANISOTROPY_EXT, kMostTexels);
  static const GLenum axes[] = {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T, GL_TEXTURE_WRAP_R};
  static const GLint wraps[] = {GL_REPEAT, GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP_TO_EDGE,
                                GL_CLAMP_TO_BORDER};
  for (int i = 0; i < 3; ++i)
    glSamplerParameteri(id, axes[i], wraps[std::clamp(settings.address[i], 0, 4)]);
  glSamplerParameterfv(id, GL_TEXTURE_BORDER_COLOR, &settings.borderColor.x);
  glSamplerParameteri(id, GL_TEXTURE_SRGB_DECODE_EXT,
                      linearize ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT);
  mSamplerObjects.push_back({settings, linearize, id});
  return id;
}

GlTexture& DeviceData::BlackTexture(GLenum target) {
  auto& texture = mBlack[target == GL_TEXTURE_CUBE_MAP ? 2 : target == GL_TEXTURE_3D ? 1 : 0];
  if (!texture) {
    texture = std::make_unique<GlTexture>(mDevice, GlTexture::Shape{.target = target});
    const unsigned char black[4] = {0, 0, 0, 255};
    glClearTexImage(texture->Id(), 0, GL_RGBA, GL_UNSIGNED_BYTE, black);
  }
  return *texture;
}

void DeviceData::BindBlock(int binding, const GlBuffer& buffer) {
  if (mBlocks[binding] == buffer.Id()) return;
  glBindBufferBase(GL_UNIFORM_BUFFER, binding, mBlocks[binding] = buffer.Id());
}

// Many instances of an effect have equal values. Software drivers copy all that pixels are drawn
// with, 33 kB, before a draw that has another block, even if that holds the same.
void DeviceData::BindValues(const EffectInstance& instance) {
  const std::vector<float>& values = instance.Values().Block();
  if (values.empty() || values == mEffectValues) return;
  BindBlock(2, instance.Block(mDevice));
  mEffectValues = values;
}

// All meshes of a format share one vertex array, since a driver may take kilobytes for each. Fields
// that the format lacks are read as constants.
GLuint DeviceData::FindVertexArray(const AVertexFormat& format) {
  for (const VertexArray& array : mVertexArrays)
    if (*array.format == format) return array.id;
  static const int keys[] = {AVertexFormat::Key(kUsagePosition), AVertexFormat::Key(kUsageNormal),
                             AVertexFormat::Key(kUsageColor), AVertexFormat::Key(kUsageCoordinates),
                             AVertexFormat::Key(kUsageCoordinates, 1)};
  GLuint array;
  glCreateVertexArrays(1, &array);
  for (int location = 0; location < 5; ++location) {
    const int field = format.Find(keys[location]);
    if (field < 0) continue;
    glEnableVertexArrayAttrib(array, location);
    glVertexArrayAttribFormat(array, location, format.At(field).type + 1, GL_FLOAT, GL_FALSE,
                              4 * format.At(field).offset);
    glVertexArrayAttribBinding(array, location, 0);
  }
  mVertexArrays.push_back({format.Clone(), array});
  return array;
}

void DeviceData::BindGeometry(const AVertexFormat& format, GLuint vertices, std::size_t offset,
                              GLuint indices) {
  const GLuint array = FindVertexArray(format);
  if (mVertexArray != array) glBindVertexArray(mVertexArray = array);
  glBindVertexBuffer(0, vertices, GLintptr(offset), format.Stride());
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
}

void DeviceData::DrawSquares(const GlProgram& program, const GlBuffer& numbers, std::size_t offset,
                             int count, const PixelArea& area) {
  if (!mNumberArray) {
    glCreateVertexArrays(1, &mNumberArray);
    glEnableVertexArrayAttrib(mNumberArray, 0);
    glVertexArrayAttribIFormat(mNumberArray, 0, 1, GL_INT, 0);
    glVertexArrayBindingDivisor(mNumberArray, 0, 1);
  }
  glVertexArrayVertexBuffer(mNumberArray, 0, numbers.Id(), GLintptr(offset), 4);
  glBindVertexArray(mVertexArray = mNumberArray);
  UseProgram(program);
  mAppliedStates.Apply(RasterizerValues{});
  mAppliedStates.Apply(DepthStencilValues{false, false, kAlways});
  mAppliedStates.Apply(BlendValues{});
  mAppliedStates.ApplyViewport(area);
  glDrawArraysInstanced(GL_TRIANGLE_STRIP, 0, 4, count);
}

void DeviceData::UpdatePass(const ADrawContext& context) {
  static const mat4<float> identity;
  const mat4<float>& view = context.ViewMatrix() ? context.ViewMatrix()->mMatrix.mMatrix : identity;
  const mat4<float>& projection =
      context.ProjMatrix() ? context.ProjMatrix()->mMatrix.mMatrix : identity;
  const bool known = mPassBlock && !std::memcmp(mPassValues, view.m, sizeof view.m) &&
                     !std::memcmp(mPassValues + 32, projection.m, sizeof projection.m);
  if (!known) {
    const mat4<float> world = inverse(view);
    mat4<double> eye;
    std::copy_n(world.m + 12, 3, eye.m + 12);
    const mat4<double> eyeToClip = eye * widen(view) * widen(projection);
    std::copy_n(view.m, 16, mPassValues);
    std::copy_n(world.m, 16, mPassValues + 16);
    std::copy_n(projection.m, 16, mPassValues + 32);
    std::copy_n(eyeToClip.m, 16, mPassValues + 48);
    const vec3<float> direction = normalize(vec3<float>{world.m[8], world.m[9], world.m[10]});
    const float rest[8] = {world.m[12], world.m[13], world.m[14], projection.m[11] != 0 ? 1.0f : 0,
                           direction.x, direction.y, direction.z, 0};
    std::copy_n(rest, 8, mPassValues + 64);
    if (!mPassBlock)
      mPassBlock = std::make_unique<GlBuffer>(mDevice, sizeof mPassValues, nullptr, true);
    mPassBlock->Write(mPassValues, sizeof mPassValues);
    ++mPass;
  }
  BindBlock(0, *mPassBlock);
}

}  // namespace QVR::Devices
