#pragma once

#include <cstdarg>

#include "QVR/Devices.h"

// The player of vector-graphics user interfaces. Names and texts are UTF-8. For the viewer's
// thread.
namespace QVR::VXPlayer {

// Receives the calls that a movie makes to its host.
class IVFxInterface {
 public:
  virtual ~IVFxInterface() = default;
  virtual void handleExternalCall(const char* name, const Devices::ParameterList& parameters) = 0;
};

class IVFxMovie {
 public:
  virtual ~IVFxMovie() = default;

  virtual bool Load(const char16_t* file) = 0;
  virtual void Advance() = 0;
  virtual void Viewport(int width, int height, int x, int y, int viewWidth, int viewHeight,
                        int flags) = 0;
  virtual void Debug(bool on) = 0;
  virtual void Interface(IVFxInterface* host) = 0;  // takes it over

  // A variable that was never set is 0, or empty. A text is good until its variable is set again.
  virtual void SetDouble(const char* name, double value) = 0;
  virtual double GetDouble(const char* name) const = 0;
  virtual void SetString(const char* name, const char* text) = 0;
  virtual const char* GetString(const char* name) const = 0;
  virtual void SetStrings(const char* name, const char* const* texts, int count) = 0;
  virtual bool Invoke(const char* name, const char* format, std::va_list arguments) = 0;

  // The kinds are 1 move, 2 wheel, 3 button down and 4 button up.
  virtual void MouseEvent(int kind, int button, float x, float y, float wheel) = 0;
  virtual bool HitTest(float x, float y, int kind, int flags) const = 0;

  virtual void setLookingForIdle(bool on) = 0;
  virtual bool getLookingForIdle() const = 0;
  virtual bool getAreWeIdle() const = 0;
};

// Made by the class factory; its maker deletes it.
class IVFxPlayer : public Objects::IClone {
 public:
  virtual bool Initialize(Devices::AVirtualDevice* device) = 0;
  virtual IVFxMovie* Movie() = 0;  // the player's own
  virtual void Render() = 0;
};

}  // namespace QVR::VXPlayer

namespace krAbsent {

// Puts the only player of this platform into the class factory, as "VFxPlayerGL". It reads no
// movie: it keeps variables, draws nothing, is never hit and is always idle.
void registerPlayer();

}  // namespace krAbsent
