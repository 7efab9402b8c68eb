#include "viewing/viewer/VFxOverlay.h"

#include <cstdio>
#include <vector>

#include "krOS/Environment.h"
#include "support/application/ApplicationSettings.h"

using namespace QVR::Devices;
using krString::IString;

namespace {

enum MouseKind { kNotForTheMovie, kMove, kWheel, kButtonDown, kButtonUp };

MouseKind mouseKind(const krInput::Event& event) {
  if (event.type == krInput::kMotion) return kMove;
  if (event.type == krInput::kWheel) return kWheel;
  if (event.button != krInput::kLeftButton) return kNotForTheMovie;
  if (event.type == krInput::kPress) return kButtonDown;
  return event.type == krInput::kRelease ? kButtonUp : kNotForTheMovie;
}

float wheelSteps(const krInput::Event& event) {
  if (event.button == krInput::kWheelForward) return 1;
  return event.button == krInput::kWheelBackward ? -1 : 0;
}

}  // namespace

void krViewing::VFXInterface::handleExternalCall(const char* name,
                                                 const ParameterList& parameters) {
  static const bool traces = krOS::GetEnvExists(u"LUMIVIST_VECTRIX_TRACE");
  if (parameters.Count() != 1 || parameters[0]->Type() != AParameter::kString) return;
  const KString* argument = parameters[0]->AsString();
  const IString text = argument ? argument->String() : u"";
  krInput::MessageEvent::send(IString(name, krString::kMultibyte), text, true);
  if (traces) std::fprintf(stderr, "**** From Vectrix: %s(%s)\n", name, text.asUTF8());
}

void VFxOverlay::initializePlayer(AVirtualDevice* device) {
  UString* const playerClass = Intern(u"VFxPlayerGL");
  ClassFactory& factory = ObjModel::Factory();
  if (!factory.Contains(playerClass)) krAbsent::registerPlayer();
  m_player.reset(factory.CreateAs<QVR::VXPlayer::IVFxPlayer>(playerClass));
  m_movie = m_player && m_player->Initialize(device) ? m_player->Movie() : nullptr;
  if (!m_movie) return;

  bool debugs;
  krOS::GetEnv(u"LUMIVIST_DEBUG_VECTRIX", debugs, false);
  m_movie->Debug(debugs);
  m_movie->Load(krSupport::ApplicationSettings::instance().getVectrixUIFile().asWChar());
  m_movie->Interface(new krViewing::VFXInterface);
}

void VFxOverlay::setSize(unsigned width, unsigned height) {
  m_width = int(width);
  m_height = int(height);
  if (m_movie) m_movie->Viewport(m_width, m_height, 0, 0, m_width, m_height, 0);
}

// The band is a pixel larger all round.
void VFxOverlay::setUISize(int width, int height) {
  const int left = (m_width - width) / 2 - 1;
  m_band = {left, m_width - left + 1, m_height - height - 1, m_height + 1};
}

void VFxOverlay::render() {
  if (!m_movie) return;
  m_movie->Advance();
  m_player->Render();
}

void VFxOverlay::filterEvents(krInput::EventList& events) {
  if (!m_movie) return;
  for (auto event = events.begin(); event != events.end();)
    event = consumes(**event) ? events.erase(event) : event + 1;
}

bool VFxOverlay::consumes(const krInput::Event& event) {
  const MouseKind kind = mouseKind(event);
  const float x = (event.positionX + 1) / 2 * m_width, y = (1 - event.positionY) / 2 * m_height;
  if (kind == kNotForTheMovie || !m_band.contains(x, y)) return false;
  m_movie->MouseEvent(kind, 0, x, y, wheelSteps(event));
  return kind == kButtonDown && m_movie->HitTest(x, y, kind, 0);
}

void VFxOverlay::setVariableDouble(const IString& name, double value) {
  if (m_movie) m_movie->SetDouble(name.asUTF8(), value);
}

double VFxOverlay::getVariableDouble(const IString& name) const {
  return m_movie ? m_movie->GetDouble(name.asUTF8()) : 0;
}

void VFxOverlay::setVariableString(const IString& name, const IString& value) {
  if (m_movie) m_movie->SetString(name.asUTF8(), value.asUTF8());
}

IString VFxOverlay::getVariableString(const IString& name) const {
  return m_movie ? IString(m_movie->GetString(name.asUTF8()), krString::kUTF8) : IString();
}

void VFxOverlay::setVariableStringVector(const IString& name, const kr::vector<IString>& values) {
  if (!m_movie) return;
  std::vector<const char*> texts;
  for (const IString& value : values) texts.push_back(value.asUTF8());
  m_movie->SetStrings(name.asUTF8(), texts.data(), int(texts.size()));
}

bool VFxOverlay::invoke(const IString& name, const char* format, std::va_list arguments) {
  return m_movie && !name.isEmpty() && m_movie->Invoke(name.asUTF8(), format, arguments);
}

void VFxOverlay::setLookingForIdle(bool on) {
  if (m_movie) m_movie->setLookingForIdle(on);
}
