#pragma once

#include <array>
#include <span>
#include <vector>

#include "support/images/AviFile.h"

namespace krSupport {

// Turns frames that were rendered to RGBA TIFF files into AVI movies or numbered pictures, faded as
// their "FTB" files say. Cut-outs are laid over their page, but for TIFF frames. Set the
// parameters, add the images, then startMovie, saveFrame for each in order, and endMovie. One
// thread at a time.
class MovieWriter {
 public:
  using IString = krString::IString;

  enum MovieType {
    kAvi,         // "name.avi", or with split shots "name_shot.avi"
    kJpegFrames,  // "name_00012.jpg", or with split shots "name (shot)_00012.jpg"
    kTiffFrames,  // the same as ".tiff", with alpha
    // JPEG frames for an encoder of the host's: each split shot counts from 0.
    kFirstEncoderType,
    kLastEncoderType = 6
  };

  MovieWriter() = default;
  ~MovieWriter() { cleanup(); }

  void setParameters(int width, int height, int framesPerSecond, int frames, int shots, int type,
                     bool splitShots, const IString& compressor, long quality);
  void setFrameResolution(int width, int height);
  void setFramesPerSecond(int count) { m_framesPerSecond = count; }
  void setNumberOfFrames(int count);  // these two ignore counts below 1
  void setNumberOfShots(int count);
  void setMovieType(int type) { m_type = type; }
  void setSplitShots(bool split) { m_splitShots = split; }
  void setCompressor(const IString& description) { m_compressor = description; }  // see AviFile
  void setQuality(long quality) { m_quality = quality; }                          // for AVI only

  // In file names "/", "\" and control characters become "_", and long names are cut. Where the
  // files of two shots would get one name, the later shot's number, counted from 1, is added to it.
  void setShotName(int shot, const IString& name);
  IString getShotName(int shot) const;
  int getNumberOfShots() const { return int(m_shots.size()); }

  // From here on these files are the writer's, which deletes them. False for a frame or shot that
  // isn't there.
  bool addImage(const IString& path, int frame, int shot);
  bool addFTB(const IString& path, int frame);
  // Four numbers from 0 to 1: how far to fade, and to which colour. Missing ones stay as they are.
  static bool readFTB(const IString& path, float* fade, float* red, float* green, float* blue);

  bool startMovie(const IString& name);  // a path without a suffix
  bool saveFrame(int frame);             // one without an image is skipped with a warning
  bool endMovie();                       // false if an AVI movie is incomplete

  // The path of a shot's AVI movie, which is there only with split shots.
  IString getIndexedMovieName(int shot) const;
  IString getLastOutputFile() const { return m_outputs.empty() ? IString() : m_outputs.back(); }
  void cleanup();  // deletes the images and FTB files, and forgets the outputs
  // Moves the outputs to the trash. Movies without an `endMovie` are given up, and older ones in
  // their places stay.
  void cleanupOutput();

  static IString getMovieName(const IString& base, const IString& shot);
  static const IString& getMovieNamePattern(bool avi);  // a format for the base name
  static IString getStageBasedShotLabel(const IString& shot, const IString& stage);

 private:
  struct Frame {
    IString image, fadeFile;
    int shot = 0;
  };
  struct Shot {
    IString name;
    int firstFrame = -1;
  };

  struct Movie {
    IString path;
    AviFile file;
  };

  bool hasFrame(int frame) const { return frame >= 0 && frame < std::ssize(m_frames); }
  bool hasShot(int shot) const { return shot >= 0 && shot < getNumberOfShots(); }
  bool countsByShot() const { return m_type >= kFirstEncoderType && m_type <= kLastEncoderType; }
  IString uniqueShotName(int shot) const;
  IString framePath(int frame) const;
  bool readFaded(const Frame& frame, std::vector<unsigned char>& pixels);
  void layOverPage(std::span<unsigned char> rgba);
  void leaveOlderMovies();
  bool writePicture(const IString& path, const unsigned char* pixels) const;

  int m_width = 0, m_height = 0, m_framesPerSecond = 0;
  int m_type = kAvi;
  bool m_splitShots = false;
  IString m_compressor;
  long m_quality = 0;

  std::vector<Frame> m_frames;
  std::vector<Shot> m_shots;
  IString m_name;
  std::vector<Movie> m_movies;
  std::array<unsigned char, 3> m_page{255, 255, 255};
  std::vector<IString> m_outputs;
};

}  // namespace krSupport
