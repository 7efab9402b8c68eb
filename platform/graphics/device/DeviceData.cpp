#include "platform/graphics/device/DeviceData.h"

#include <cstring>

#include "platform/graphics/objects/Widen.h"

namespace QVR::Devices {
namespace {

thread_local DeviceData* sCurrent = nullptr;

}  // namespace

DeviceData::DeviceData(AVirtualDevice& device) : mDevice(device), mContext(device.WindowHandle()) {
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
  for (auto& color : mColors) color = nullptr;
  mDepth = mScratchDepth = nullptr;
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

void DeviceData::ReleaseThread() {
  if (sCurrent != this) return;
  glFlush();
  mContext.Release();
  sCurrent = nullptr;
}

void DeviceData::Present(GlTexture& frame, int width, int height) {
  Use();
  mContext.Present(frame.Id(), width, height);
  mTargetsChanged = true;
  ForgetStates();
}

void DeviceData::EmptyTrash() {
  std::vector<GLuint> names[GlTrash::kKinds];
  mTrash->Take(names);
  for (const GLuint texture : names[GlTrash::kTexture]) {
    std::erase_if(mFramebuffers, [&](const Framebuffer& framebuffer) {
      if (std::find(std::begin(framebuffer.textures), std::end(framebuffer.textures), texture) ==
          std::end(framebuffer.textures))
        return false;
      if (mFramebuffer == framebuffer.id) mFramebuffer = 0, mTargetsChanged = true;
      glDeleteFramebuffers(1, &framebuffer.id);
      return true;
    });
    for (GLuint& bound : mTextures)
      if (bound == texture) bound = 0;
  }
  for (const GLuint buffer : names[GlTrash::kBuffer])
    for (GLuint& bound : mBlocks)
      if (bound == buffer) bound = 0;
  if (auto& all = names[GlTrash::kTexture]; !all.empty())
    glDeleteTextures(int(all.size()), all.data());
  if (auto& all = names[GlTrash::kBuffer]; !all.empty())
    glDeleteBuffers(int(all.size()), all.data());
}

GLuint DeviceData::FindFramebuffer(const GLuint (&textures)[kTargets + 1]) {
  for (const Framebuffer& framebuffer : mFramebuffers)
    if (std::equal(std::begin(textures), std::end(textures), framebuffer.textures))
      return framebuffer.id;
  Framebuffer made;
  std::copy_n(textures, kTargets + 1, made.textures);
  glCreateFramebuffers(1, &made.id);
  GLenum buffers[kTargets];
  for (int i = 0; i < kTargets; ++i) {
    buffers[i] = textures[i] ? GL_COLOR_ATTACHMENT0 + i : GL_NONE;
    if (textures[i]) glNamedFramebufferTexture(made.id, GL_COLOR_ATTACHMENT0 + i, textures[i], 0);
  }
  glNamedFramebufferDrawBuffers(made.id, kTargets, buffers);
  if (textures[kTargets])
    glNamedFramebufferTexture(made.id, GL_DEPTH_STENCIL_ATTACHMENT, textures[kTargets], 0);
  if (glCheckNamedFramebufferStatus(made.id, GL_DRAW_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE)
    reportErrorOnce(u"The device can't draw into this combination of targets");
  mFramebuffers.push_back(made);
  return made.id;
}

void DeviceData::BindTargets() {
  Use();
  if (!mTargetsChanged) return;
  mTargetsChanged = false;
  GLuint textures[kTargets + 1] = {};
  const ATarget* first = nullptr;
  for (int i = 0; i < mColorCount; ++i) {
    if (!mColors[i]) continue;
    if (!first) first = mColors[i];
    textures[i] = mColors[i]->DrawingTexture().Id();
  }
  const auto fits = [&](const ATarget* depth) {
    return depth &&
           (!first || (depth->Width() == first->Width() && depth->Height() == first->Height() &&
                       depth->MultiSampleType() == first->MultiSampleType()));
  };
  ATarget* depth = mDepth;
  if (!fits(depth) && first) {
    const bool isNew = !fits(mScratchDepth);
    if (isNew) {
      if (mScratchDepth) mScratchDepth->EndUse();
      mScratchDepth = mDevice.Caches()->Targets()->AcquireTarget(
          first->Width(), first->Height(), kFormatDepthStencil, first->MultiSampleType(), 0, 1,
          false, 0, false, false, false);
    }
    depth = mScratchDepth;
  }
  if (depth) textures[kTargets] = depth->DrawingTexture().Id();
  mFramebuffer = FindFramebuffer(textures);
  glBindFramebuffer(GL_FRAMEBUFFER, mFramebuffer);
  if (const ATarget* size = first ? first : depth) mWidth = size->Width(), mHeight = size->Height();
  if (depth && depth == mScratchDepth) {  // starts empty
    glDepthMask(GL_TRUE);
    glDisable(GL_SCISSOR_TEST);
    glClearNamedFramebufferfi(mFramebuffer, GL_DEPTH_STENCIL, 0, 1, 0);
    mStatesKnown = false;
  }
}

void DeviceData::ForgetTarget(const ATarget* target) {
  for (auto& color : mColors)
    if (color == target) color = nullptr, mTargetsChanged = true;
  if (mDepth == target) mDepth = nullptr, mTargetsChanged = true;
}

void DeviceData::MarkDrawn() {
  for (int i = 0; i < mColorCount; ++i)
    if (mColors[i]) mColors[i]->MarkDrawn();
  if (mDepth) mDepth->MarkDrawn();
}

namespace {

GLenum glCompare(ECompare function) {
  static const GLenum table[] = {GL_NEVER,   GL_NEVER,    GL_LESS,   GL_EQUAL, GL_LEQUAL,
                                 GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
  return function >= 1 && function <= 8 ? table[function] : GL_ALWAYS;
}

GLenum glBlend(EBlend blend) {
  static const GLenum table[] = {GL_ONE,
                                 GL_ZERO,
                                 GL_ONE,
                                 GL_SRC_COLOR,
                                 GL_ONE_MINUS_SRC_COLOR,
                                 GL_SRC_ALPHA,
                                 GL_ONE_MINUS_SRC_ALPHA};
  return blend >= 1 && blend <= 6 ? table[blend] : GL_ONE;
}

void enable(GLenum what, bool on) { on ? glEnable(what) : glDisable(what); }

// Fractions of the target, y from the bottom, to pixels from the top.
void toPixels(const vec4<float>& area, int width, int height, int (&out)[4]) {
  const auto round = [](float value) { return int(std::lround(value)); };
  const int left = round(area.x * width), right = round((area.x + area.z) * width);
  const int bottom = round(area.y * height), top = round((area.y + area.w) * height);
  out[0] = left;
  out[1] = height - top;
  out[2] = std::max(right - left, 0);
  out[3] = std::max(top - bottom, 0);
}

}  // namespace

void DeviceData::ApplyStates() {
  const bool isStroke = mActiveProgram && !mActiveProgram->program.geometry.empty();
  RasterizerValues rasterizer = mRasterizer.current->Values();
  if (isStroke) rasterizer.cullMode = kCullNone, rasterizer.fillMode = kFillSolid;
  if (!mStatesKnown || !(rasterizer == mAppliedRasterizer)) {
    enable(GL_CULL_FACE, rasterizer.cullMode != kCullNone);
    glCullFace(rasterizer.cullMode == kCullFront ? GL_FRONT : GL_BACK);
    glPolygonMode(GL_FRONT_AND_BACK, rasterizer.fillMode == kFillWireFrame ? GL_LINE : GL_FILL);
    enable(GL_SCISSOR_TEST, rasterizer.scissorEnable);
    enable(GL_MULTISAMPLE, rasterizer.multiSampleEnable);
    mAppliedRasterizer = rasterizer;
  }
  const DepthStencilValues& depth = mDepthStencil.current->Values();
  if (!mStatesKnown || !(depth == mAppliedDepthStencil)) {
    enable(GL_DEPTH_TEST, depth.depthEnable);
    glDepthMask(depth.depthWriteEnable);
    glDepthFunc(glCompare(depth.depthFunction));
    mAppliedDepthStencil = depth;
  }
  const BlendValues& blend = mBlend.current->Values();
  if (!mStatesKnown || !(blend == mAppliedBlend)) {
    for (int i = 0; i < BlendValues::kTargets; ++i) {
      const BlendValues::Target& target = blend.targets[i];
      target.enable ? glEnablei(GL_BLEND, i) : glDisablei(GL_BLEND, i);
      glBlendFuncSeparatei(i, glBlend(target.source), glBlend(target.destination),
                           glBlend(target.alphaSource), glBlend(target.alphaDestination));
      glColorMaski(
          i, bool(target.colorWrite & kWriteChannel0), bool(target.colorWrite & kWriteChannel1),
          bool(target.colorWrite & kWriteChannel2), bool(target.colorWrite & kWriteChannel3));
    }
    mAppliedBlend = blend;
  }
  int viewport[4], scissor[4];
  toPixels(mViewport, mWidth, mHeight, viewport);
  if (mHasPixelViewport) {
    viewport[0] = int(mPixelViewport.x);
    viewport[1] = int(mPixelViewport.y);
    viewport[2] = int(mPixelViewport.z) - viewport[0];
    viewport[3] = int(mPixelViewport.w) - viewport[1];
  }
  if (!mStatesKnown || !std::equal(viewport, viewport + 4, mAppliedViewport)) {
    glViewport(viewport[0], viewport[1], viewport[2], viewport[3]);
    std::copy_n(viewport, 4, mAppliedViewport);
  }
  if (isStroke)
    glProgramUniform3f(mActiveProgram->id, Program::kStrokeLocation, viewport[2] / 2.0f,
                       viewport[3] / 2.0f, mStrokeWidth / 2);
  toPixels(mScissor, mWidth, mHeight, scissor);
  if (!mStatesKnown || !std::equal(scissor, scissor + 4, mAppliedScissor)) {
    glScissor(scissor[0], scissor[1], scissor[2], scissor[3]);
    std::copy_n(scissor, 4, mAppliedScissor);
  }
  mStatesKnown = true;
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
  std::string key = program.vertex + program.geometry + program.fragment;
  if (const auto known = mPrograms.find(key); known != mPrograms.end())
    return known->second->id ? known->second.get() : nullptr;
  auto made = std::make_unique<GlProgram>();
  const GLuint vertex = Compile(GL_VERTEX_SHADER, program.vertex);
  const GLuint fragment = vertex ? Compile(GL_FRAGMENT_SHADER, program.fragment) : 0;
  const GLuint geometry =
      program.geometry.empty() ? 0 : Compile(GL_GEOMETRY_SHADER, program.geometry);
  if (fragment) {
    made->id = glCreateProgram();
    glAttachShader(made->id, vertex);
    if (geometry) glAttachShader(made->id, geometry);
    glAttachShader(made->id, fragment);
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
  for (const GLuint shader : {vertex, geometry, fragment}) glDeleteShader(shader);
  if (made->id) {
    made->usesInverse = glGetUniformLocation(made->id, "uWorldInverse") >= 0;
    made->usesObjectID = glGetUniformLocation(made->id, "uObjectID") >= 0;
  }
  made->program = std::move(program);
  GlProgram* result = made->id ? made.get() : nullptr;
  mPrograms.emplace(std::move(key), std::move(made));
  return result;
}

void DeviceData::UseProgram(GlProgram& program) {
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

// One for all meshes of a format, since a driver may take kilobytes for each. Fields that the
// format lacks are read as constants.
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

void DeviceData::MakeRing(std::size_t part) {
  if (mRing) {
    glFinish();
    glDeleteBuffers(1, &mRing);
  }
  for (GLsync& fence : mFences) {
    if (fence) glDeleteSync(fence);
    fence = nullptr;
  }
  const GLbitfield flags = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
  glCreateBuffers(1, &mRing);
  glNamedBufferStorage(mRing, GLsizeiptr(3 * part), nullptr, flags);
  mRingData =
      static_cast<unsigned char*>(glMapNamedBufferRange(mRing, 0, GLsizeiptr(3 * part), flags));
  mRingPart = part;
  mRingUsed = 0;
}

void DeviceData::NextRingFrame() {
  if (!mRing) return;
  if (mRingUsed) mFences[mRingFrame] = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
  mRingFrame = (mRingFrame + 1) % 3;
  if (GLsync& fence = mFences[mRingFrame]) {
    glClientWaitSync(fence, GL_SYNC_FLUSH_COMMANDS_BIT, 1'000'000'000);
    glDeleteSync(fence);
    fence = nullptr;
  }
  mRingUsed = 0;
}

DeviceData::Stream DeviceData::Allocate(std::size_t size) {
  size = (size + 63) & ~std::size_t(63);
  if (mRingUsed + size > mRingPart)
    MakeRing(std::max({std::size_t(1) << 18, 2 * mRingPart, 2 * size}));
  const std::size_t offset = mRingFrame * mRingPart + mRingUsed;
  mRingUsed += size;
  return {mRingData + offset, mRing, offset};
}

}  // namespace QVR::Devices
