#include "krAbsent/VectorPlayer.h"

#include <map>
#include <memory>
#include <string>

namespace krAbsent {

namespace {

using namespace QVR::VXPlayer;

class BlankMovie : public IVFxMovie {
 public:
  bool Load(const char16_t*) override { return false; }
  void Advance() override {}
  void Viewport(int, int, int, int, int, int, int) override {}
  void Debug(bool) override {}
  void Interface(IVFxInterface* host) override { m_host.reset(host); }

  void SetDouble(const char* name, double value) override { m_numbers[name] = value; }
  double GetDouble(const char* name) const override {
    const auto found = m_numbers.find(name);
    return found == m_numbers.end() ? 0 : found->second;
  }
  void SetString(const char* name, const char* text) override { m_texts[name] = text; }
  const char* GetString(const char* name) const override {
    const auto found = m_texts.find(name);
    return found == m_texts.end() ? "" : found->second.c_str();
  }
  // Read as one text, an array has commas between its elements.
  void SetStrings(const char* name, const char* const* texts, int count) override {
    std::string joined;
    for (int i = 0; i < count; ++i) joined.append(i > 0 ? "," : "").append(texts[i]);
    m_texts[name] = std::move(joined);
  }
  bool Invoke(const char*, const char*, std::va_list) override { return true; }

  void MouseEvent(int, int, float, float, float) override {}
  bool HitTest(float, float, int, int) const override { return false; }

  void setLookingForIdle(bool on) override { m_lookingForIdle = on; }
  bool getLookingForIdle() const override { return m_lookingForIdle; }
  bool getAreWeIdle() const override { return true; }

 private:
  std::unique_ptr<IVFxInterface> m_host;
  std::map<std::string, double> m_numbers;
  std::map<std::string, std::string> m_texts;
  bool m_lookingForIdle = false;
};

class BlankPlayer : public IVFxPlayer {
 public:
  IClone* Clone() override { return new BlankPlayer; }
  bool Initialize(QVR::Devices::AVirtualDevice* device) override { return device; }
  IVFxMovie* Movie() override { return &m_movie; }
  void Render() override {}

 private:
  BlankMovie m_movie;
};

}  // namespace

void registerPlayer() {
  using namespace QVR::Objects;
  ObjModel::Factory().AddObject(Intern(u"VFxPlayerGL"), new BlankPlayer);
}

}  // namespace krAbsent
