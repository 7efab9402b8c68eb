// The fragments of QVR/Brixtel.h, which run the ray tracer within a frame.
#include <chrono>
#include <cmath>

#include "QVR/SchemeLights.h"
#include "zbq/view.h"

namespace QVR::Brixtel {
namespace {

using Devices::AParameter;
using Objects::Intern;

constexpr int kPassesWithoutTarget = 63;  // that finish a picture nobody set a level for: level 12

struct Option {
  const char16_t* name;
  AParameter::EType type;
  // Zero leaves the new parameter as it is, since the constructor sets just the other values.
  float value = 0;
};
constexpr Option kInputs[] = {
    {u"world", AParameter::kWorld},
    {u"background", AParameter::kPointer},
    {u"camera", AParameter::kCamera},
    {u"final", AParameter::kTarget},
    {u"viewport", AParameter::kFloat4},
    {u"brixtelAOMaxDistanceDefault", AParameter::kFloat, 1000},
    {u"renderProgress", AParameter::kFloat},
    {u"staticFrame", AParameter::kBool},
    {u"brixtelSyncTimeout", AParameter::kFloat, 16},
    {u"brixtelProgressive", AParameter::kBool, 1},
    {u"brixtelAdaptiveSampling", AParameter::kFloat, 0.5f},
    {u"brixtelUseDoubleBuffering", AParameter::kBool, 1},
    {u"iblMethod", AParameter::kInt},
    {u"brixtelClusterEnable", AParameter::kBool},
    {u"brixtelClusterMasterHostname", AParameter::kString},
    {u"brixtelClusterMasterPort", AParameter::kInt, 50709},
    {u"brixtelClusterMaxTotalRenderThreads", AParameter::kInt},
    {u"brixtelClusterMaxTotalRenderCPUs", AParameter::kInt},
};

// Two levels more double the passes plus one: level 12 gives 2^6 - 1 = 63, level 5 gives 4.66,
// rounded up to 5. The cap at 40 keeps the result at 1048575, well within an int. Level 0 and
// negative levels give 0, which callers take as having no target. Show does the reverse to get a
// level from the passes.
int passesForLevel(int level) {
  return level < 0 ? 0 : static_cast<int>(std::ceil(std::exp2(std::min(level, 40) / 2.0) - 1));
}

}  // namespace

// The picture of a fragment, and what it was made for.
class ABrixtelFragment::Picture {
 public:
  // The fragment owns its picture, so the reference outlives it. The fragment is still being built
  // at this point, so nothing may be read from it here.
  explicit Picture(ABrixtelFragment& fragment) : m_fragment(fragment) {}

  // Brings scene and settings up to date, and starts anew when something in the picture may look
  // different. False when there is nothing to see or nowhere to show it.
  bool Prepare();
  bool IsNew() const { return m_isNew; }
  // Sets only the flag; the next Prepare is what restarts the view.
  void StartAnew() { m_isNew = true; }

  void Sketch() {
    // The floor of 0.01 keeps a frame rate of zero from dividing by zero and limits the result to
    // 100.
    m_view.sketch(m_scene, 1 / std::max(m_fragment.m_settings.m_applied.frameRate, 0.01f));
    m_isNew = false;
  }
  void Refine(int passes, const zbq::View::Stop& stop = nullptr) {
    m_view.refine(m_scene, passes, Number(u"brixtelAdaptiveSampling"), stop);
    m_isNew = false;
  }
  // Without a target level a picture is never finished, unless all of it is good enough.
  int TargetPasses() const { return passesForLevel(m_fragment.m_settings.m_applied.targetLevel); }
  int Passes() const { return m_view.passes(); }
  bool IsGoodEnough() const { return m_view.isFinished(); }
  void Show(bool isFinished);

  float Number(const char16_t* name) const { return m_fragment.Get(name).AsFloat(); }
  bool IsUserActive() const { return m_fragment.m_context && m_fragment.m_context->UserActivity(); }
  bool IsPaused() const { return m_fragment.m_paused; }

 private:
  zbq::SceneSource Source() const;

  ABrixtelFragment& m_fragment;
  zbq::Scene m_scene;
  zbq::View m_view;
  // This and the next two members hold what the view was last started for. Prepare compares them
  // with the present state to decide whether the passes so far still count.
  zbq::SceneSource m_source;
  zbq::Revision m_revision;
  zbq::ViewSettings m_settings;
  // Taken anew by each Prepare and written to by Show, so Show may follow only a Prepare that
  // returned true.
  Objects::AutoPtr<Devices::ATarget> m_target;
  int m_left = 0, m_top = 0;  // in the target
  bool m_isNew = true;
};

zbq::SceneSource ABrixtelFragment::Picture::Source() const {
  zbq::SceneSource source;
  // A world of another type leaves the root as it was made, without an error.
  if (const auto* world = dynamic_cast<BrixtelWorld*>(m_fragment.Get(u"world").AsWorld()))
    source.root = world->Root();
  const auto* background =
      dynamic_cast<ARefCountedEnvironment*>(m_fragment.Get(u"background").AsObject());
  if (background && background->Environment())
    source.environment = background->Environment()->getActiveShader();
  // lightsOf gives back the same pointer as long as the light groups of a scheme stay the same, so
  // an unchanged scheme doesn't make the source look different.
  for (const auto& [root, scheme] : m_fragment.m_schemes)
    source.lights.emplace_back(root, lightsOf(scheme));
  return source;
}

bool ABrixtelFragment::Picture::Prepare() {
  const RenderSettings::Values& applied = m_fragment.m_settings.m_applied;
  // Must come before Source: it opens a new round of light updates and brings noted nodes into the
  // scene, so that what is read below belongs to this frame.
  if (m_fragment.m_device) m_fragment.m_device->Update();
  m_target = m_fragment.Get(u"final").AsTarget();
  const Devices::IRenderCamera* camera = m_fragment.Get(u"camera").AsCamera();
  if (!m_target || !camera) return false;

  const vec4<float> area = m_fragment.Get(u"viewport").AsFloat4();
  // Edges are rounded, not sizes, so that neighbouring viewports neither overlap nor leave a gap.
  // With a target 101 wide, a left half covers 0 to 51 and a right half 51 to 101, which makes
  // them 51 and 50 pixels wide.
  const auto pixels = [](float share, int size) {
    return static_cast<int>(std::lround(zbq::clampUnit(share) * size));
  };
  const int width = m_target->Width(), height = m_target->Height();
  m_left = pixels(area.x, width);
  // The viewport counts from the bottom and the target from the top. With a height of 100, y =
  // 0.25 and a share of 0.5, the top is 100 - 75 = 25 and the height 100 - 25 - 25 = 50.
  m_top = height - pixels(area.y + area.w, height);

  zbq::ViewSettings settings;
  settings.width = pixels(area.x + area.z, width) - m_left;
  settings.height = height - pixels(area.y, height) - m_top;
  // Show takes the address of the first pixel, so a picture needs at least one.
  if (settings.width < 1 || settings.height < 1) return false;
  mat4<double> view, projection;
  std::copy_n(camera->ViewMatrix()->mMatrix.mMatrix.m, 16, view.m);
  std::copy_n(camera->ProjMatrix()->mMatrix.mMatrix.m, 16, projection.m);
  // Vectors are rows here, so the view matrix comes first in the product. The inverse is worked
  // out in doubles and leads from clip space back to the world.
  std::copy_n(inverse(view * projection).m, 16, settings.clipToWorld);
  if (const Devices::ADrawContext* context = m_fragment.m_context) {
    // Both are fractions of the whole view, of which the target is a tile.
    const vec2<float> scale = context->TileScale(), offset = context->TileOffset();
    if (scale.x > 0 && scale.y > 0) {
      // The offset divided by the scale counts tiles, and the width turns that into pixels: scale
      // 0.5, offset 0.5 and width 800 put the left edge at 800 in the whole view. The clamp keeps
      // a tiny scale from giving a number too large for an int.
      settings.left =
          static_cast<int>(std::lround(zbq::clamp(offset.x / scale.x, -1e4f, 1e4f) * width));
      settings.top =
          static_cast<int>(std::lround(zbq::clamp(offset.y / scale.y, -1e4f, 1e4f) * height));
    }
    settings.backgroundAlpha = zbq::clampUnit(context->BackgroundColor().w);
  }
  settings.filter = {applied.filter.Type, applied.filter.Width, applied.filter.Height};
  settings.trace.depth = std::clamp(applied.traceDepth, 0, 64);
  settings.trace.precision = applied.precision;
  settings.trace.shadows = applied.shadowsOn;
  settings.trace.occlusionDistance = Number(u"brixtelAOMaxDistanceDefault");

  zbq::SceneSource source = Source();
  m_scene.update(source);
  // Any one of these differences makes the passes so far worthless. The flag is set even when the
  // cause was another one, because Run asks IsNew to choose between sketching and refining. It
  // stays set until Sketch or Refine has drawn something.
  if (m_isNew || settings != m_settings || source != m_source || zbq::revision() != m_revision) {
    m_isNew = true;
    m_settings = settings;
    m_source = std::move(source);
    m_revision = zbq::revision();
    m_view.start(settings);
  }
  return true;
}

void ABrixtelFragment::Picture::Show(bool isFinished) {
  m_target->Write(&m_view.picture()[0].x, m_left, m_top, m_settings.width, m_settings.height);
  const int target = TargetPasses(), passes = Passes();
  m_fragment.Get(u"staticFrame").AsBool(isFinished);
  // Progress is the share of the target passes, so 21 of 63 gives a third. Without a target there
  // is nothing to measure against, and it stays 0 until the picture is finished.
  m_fragment.Get(u"renderProgress")
      .AsFloat(isFinished   ? 1
               : target > 0 ? std::min(float(passes) / target, 1.f)
                            : 0);
  // The reverse of passesForLevel: 63 passes give 2 * log2(64) = 12.
  const float level = 2 * std::log2(passes + 1.f);
  const int targetLevel = m_fragment.m_settings.m_applied.targetLevel;
  // A picture that is good enough early counts as having reached the target level, or whoever
  // waits for that level would wait on.
  m_fragment.m_settings.m_currentLevel =
      IsGoodEnough() ? std::max(level, static_cast<float>(targetLevel)) : level;
}

ABrixtelFragment::ABrixtelFragment(RenderDevice* device)
    : m_device(device), m_picture(std::make_unique<Picture>(*this)) {
  Name(ClassName());
  for (const Option& input : kInputs) {
    auto* parameter = new Devices::InParameter(this, Intern(input.name), input.type, 0);
    AddInput(parameter);
    // Flags are set through AsFloat as well, which is why the table can hold a single float for
    // each input.
    if (input.value != 0) parameter->AsFloat(input.value);
  }
  Get(u"viewport").AsFloat4({0, 0, 1, 1});
  // What a run tells can be read as an output as well.
  for (const char16_t* name : {u"renderProgress", u"staticFrame"}) {
    auto* output = new Devices::OutParameter(this, Intern(name), Get(name).Type(), 0);
    // Both parameters share one value, so what Show writes to the input appears at the output
    // without a copy.
    output->ShareValue(Get(name).Value());
    AddOutput(output);
  }
}

// Defined here because deleting the picture needs the complete Picture type.
ABrixtelFragment::~ABrixtelFragment() = default;

// The name must belong to an input that was added, such as those of kInputs, since a reference is
// returned.
Devices::InParameter& ABrixtelFragment::Get(const char16_t* name) { return *Input(Intern(name)); }

Objects::UString* ABrixtelFragment::PARAM_BACKGROUND() { return Intern(u"background"); }
Objects::UString* ABrixtelFragment::PARAM_BRIXTEL_AO_MAX_DISTANCE_DEFAULT() {
  return Intern(u"brixtelAOMaxDistanceDefault");
}

void ABrixtelFragment::ClearColorBuffer() { m_picture->StartAnew(); }

void ABrixtelFragment::WorldScheme(Objects::IWorld* world, Devices::GraphicScheme* scheme) {
  const auto* traced = dynamic_cast<BrixtelWorld*>(world);
  if (!traced || !traced->Root().valid()) return;
  // A world has at most one scheme in the list. The old entry goes first, so a null scheme just
  // removes it, and a replacement moves to the end.
  std::erase_if(m_schemes, [&](const auto& entry) { return entry.first == traced->Root(); });
  if (scheme) m_schemes.emplace_back(traced->Root(), scheme);
}

void BrixtelProgressiveFragment::Run() {
  Picture& picture = ThePicture();
  if (!picture.Prepare()) return;
  const bool progressive = picture.Number(u"brixtelProgressive") != 0;
  const float milliseconds = picture.Number(u"brixtelSyncTimeout");
  const int target = picture.TargetPasses();
  // This is the total at which the picture counts as finished. Without a target, a negative
  // timeout settles for 63 passes, because that run has nothing else to end it. With a timeout the
  // number is out of reach, so the clock ends each run and only a picture that is good enough is
  // finished.
  const int passes = !progressive                      ? 1
                     : target == 0 && milliseconds < 0 ? kPassesWithoutTarget
                     : target == 0                     ? INT32_MAX
                                                       : target;
  if (!progressive || milliseconds < 0) {
    // Here the run waits for all passes, with no clock and no regard for the user. A paused
    // fragment still draws a new picture, or it would go on showing a scene that has changed.
    if (!picture.IsPaused() || picture.IsNew()) picture.Refine(passes);
  } else if (picture.IsNew()) {
    // A new picture gets only a sketch in this run, even when paused. Sketch clears the flag, so
    // refining starts with the next run, if nothing has changed by then.
    picture.Sketch();
  } else if (!picture.IsPaused()) {
    // The timeout is in milliseconds, so the default of 16 becomes 16000 microseconds. The limit
    // of 1e6 keeps the product at 1e9, which fits even a 32-bit long.
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::microseconds(std::lround(std::min(milliseconds, 1e6f) * 1000));
    picture.Refine(
        passes, [&] { return std::chrono::steady_clock::now() >= end || picture.IsUserActive(); });
  }
  picture.Show(picture.Passes() >= passes || picture.IsGoodEnough());
}

void BrixtelSingleShotFragment::Run() {
  Picture& picture = ThePicture();
  // Must come before Prepare, which acts on the flag; each run thus traces the whole picture
  // again, even when nothing has changed.
  picture.StartAnew();
  if (!picture.Prepare()) return;
  const int target = picture.TargetPasses();
  picture.Refine(target > 0 ? target : kPassesWithoutTarget);
  picture.Show(true);
}

}  // namespace QVR::Brixtel
