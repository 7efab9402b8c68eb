#pragma once

#include <cstdarg>
#include <memory>

#include "krAbsent/VectorPlayer.h"
#include "krInput/Input.h"

namespace krViewing {

// Turns a movie's calls that have one text as their argument into messages for the host.
// LUMIVIST_VECTRIX_TRACE prints them too.
class VFXInterface : public QVR::VXPlayer::IVFxInterface {
 public:
  void handleExternalCall(const char* name, const QVR::Devices::ParameterList& parameters) override;
};

}  // namespace krViewing

// The host's user interface, a movie that the class factory's "VFxPlayerGL" plays over the frame.
// Until there is a player nothing is drawn or kept, and it is idle. For the thread that draws.
class VFxOverlay {
 public:
  using IString = krString::IString;

  void initializePlayer(QVR::Devices::AVirtualDevice* device);
  void setSize(unsigned width, unsigned height);  // of the frame
  void setUISize(int width, int height);  // of the band in the middle of its lower edge; after that
  void render();
  // Shows the movie what the mouse does in the band, and removes the presses that hit it.
  void filterEvents(krInput::EventList& events);

  void setVariableDouble(const IString& name, double value);
  double getVariableDouble(const IString& name) const;
  void setVariableString(const IString& name, const IString& value);
  IString getVariableString(const IString& name) const;
  void setVariableStringVector(const IString& name, const kr::vector<IString>& values);
  bool invoke(const IString& name, const char* format, std::va_list arguments);

  // The viewer sleeps only after a frame in which it has asked the movie to come to rest.
  void setLookingForIdle(bool on);
  bool getLookingForIdle() const { return !m_movie || m_movie->getLookingForIdle(); }
  bool getAreWeIdle() const { return !m_movie || m_movie->getAreWeIdle(); }

 private:
  struct Band {  // pixels, y downwards; with a negative left it is the whole frame
    int left = -1, right = -1, top = -1, bottom = -1;

    bool contains(float x, float y) const {
      return left < 0 || (x >= left && x <= right && y >= top && y <= bottom);
    }
  };

  bool consumes(const krInput::Event& event);

  int m_width = 0, m_height = 0;
  Band m_band;
  std::unique_ptr<QVR::VXPlayer::IVFxPlayer> m_player;
  QVR::VXPlayer::IVFxMovie* m_movie = nullptr;  // the player's
};
