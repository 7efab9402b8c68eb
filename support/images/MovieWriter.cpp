#include "support/images/MovieWriter.h"

#include <algorithm>
#include <array>
#include <climits>
#include <fstream>
#include <memory>
#include <set>

#include "krOS/File.h"
#include "support/application/Trash.h"
#include "support/images/JpegFile.h"
#include "support/images/TiffFile.h"

namespace krSupport {

using krString::IString;

namespace {

// Shot names come from scenes, and must not lead into other folders.
IString safeInFileName(IString name) {
  for (unsigned i = 0; i < name.length(); ++i) {
    char16_t& c = name[i];
    if (c == u'/' || c == u'\\' || c < 0x20 || (c >= 0x7F && c < 0xA0)) c = u'_';
  }
  return name;
}

// Bytes of a file's name beside the names of movie and shot, at their most, and in the trash more.
constexpr int kAroundMovie = sizeof "_.avi" - 1, kAroundFrames = sizeof " ()_1234567.tiff" - 1,
              kInTrash = sizeof ".9999.trashinfo" - 1;

// A shot's name, cut if with it the file's name would be too long.
IString fittingName(const IString& shot, const IString& movie, int around) {
  const auto bytes = [](const IString& name) { return int(krOS::systemPath(name).length()); };
  const int room = NAME_MAX - bytes(krOS::Filename(movie).basename()) - around;
  IString name = safeInFileName(shot);
  if (bytes(name) <= room) return name;

  constexpr int kTelling = 20;  // it rather stays so long than that the trash can take the file
  const int most = std::max({room - kInTrash, std::min(room, kTelling), 0});
  name = name.substr(0, most + 1);
  while (bytes(name) > most) {
    const bool endsInPair = (name[name.length() - 1] & 0xFC00) == 0xDC00;
    name.erase(name.length() - (endsInPair ? 2 : 1));
  }
  return name;
}

float clampedToUnit(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

// What each byte of a channel becomes.
using FadeTable = std::array<unsigned char, 256>;

FadeTable fadeTable(float fade, float target) {
  const double share = clampedToUnit(fade), goal = 255.0 * clampedToUnit(target);
  FadeTable table;
  for (int in = 0; in < 256; ++in) table[in] = static_cast<unsigned char>(in + (goal - in) * share);
  return table;
}

unsigned char laidOver(unsigned char page, unsigned char color, unsigned char alpha) {
  return static_cast<unsigned char>((color * alpha + page * (255 - alpha) + 127) / 255);
}

}  // namespace

void MovieWriter::setParameters(int width, int height, int framesPerSecond, int frames, int shots,
                                int type, bool splitShots, const IString& compressor,
                                long quality) {
  setFrameResolution(width, height);
  setFramesPerSecond(framesPerSecond);
  setNumberOfFrames(frames);
  setNumberOfShots(shots);
  setMovieType(type);
  setSplitShots(splitShots);
  setCompressor(compressor);
  setQuality(quality);
}

void MovieWriter::setFrameResolution(int width, int height) {
  m_width = width;
  m_height = height;
}

void MovieWriter::setNumberOfFrames(int count) {
  if (count > 0) m_frames.resize(count);
}

void MovieWriter::setNumberOfShots(int count) {
  if (count <= 0) return;
  m_shots.resize(count);
  for (Shot& shot : m_shots) shot.firstFrame = -1;
}

void MovieWriter::setShotName(int shot, const IString& name) {
  if (hasShot(shot)) m_shots[shot].name = name;
}

IString MovieWriter::getShotName(int shot) const {
  return hasShot(shot) ? m_shots[shot].name : IString();
}

bool MovieWriter::addImage(const IString& path, int frame, int shot) {
  if (!hasFrame(frame) || !hasShot(shot)) return false;
  m_frames[frame].image = path;
  m_frames[frame].shot = shot;
  int& first = m_shots[shot].firstFrame;
  if (first < 0 || first > frame) first = frame;
  return true;
}

bool MovieWriter::addFTB(const IString& path, int frame) {
  if (!hasFrame(frame)) return false;
  m_frames[frame].fadeFile = path;
  return true;
}

bool MovieWriter::readFTB(const IString& path, float* fade, float* red, float* green, float* blue) {
  std::ifstream file(krOS::systemPath(path).asChar());
  if (!file) return false;
  std::string text;
  std::getline(file, text, '\0');
  const char* next = text.c_str();
  for (float* value : {fade, red, green, blue}) {
    const char* start = next;
    const double number = krString::toDouble(start, &next);
    if (next == start) break;
    *value = float(number);
  }
  return true;
}

bool MovieWriter::startMovie(const IString& name) {
  m_name = name;
  m_page = {255, 255, 255};
  if (m_type != kAvi) return true;
  leaveOlderMovies();
  m_movies = std::vector<Movie>(m_splitShots ? m_shots.size() : 1);
  for (int i = 0; i < std::ssize(m_movies); ++i) {
    auto& [path, file] = m_movies[i];
    path = m_splitShots ? getIndexedMovieName(i) : name + u".avi";
    const int frameCount =
        int(m_splitShots ? std::ranges::count(m_frames, i, &Frame::shot) : m_frames.size());
    if (!file.create(path, m_width, m_height, m_framesPerSecond, frameCount, m_compressor,
                     m_quality))
      return false;
    m_outputs.push_back(path);
  }
  return true;
}

bool MovieWriter::saveFrame(int frame) {
  constexpr int kMissingImageCode = 363;
  if (!hasFrame(frame)) return false;
  if (m_frames[frame].image.isEmpty()) {
    std::fprintf(stderr, "*** Warning: Missing(%d) on %d\n", kMissingImageCode, frame);
    return true;
  }
  const int shot = m_splitShots ? m_frames[frame].shot : 0;
  std::vector<unsigned char> pixels;
  if (!hasShot(shot) || !readFaded(m_frames[frame], pixels)) return false;
  if (m_type == kAvi)
    return shot < std::ssize(m_movies) && m_movies[shot].file.addFrame(pixels.data());

  const IString path = framePath(frame);
  if (!writePicture(path, pixels.data())) return false;
  m_outputs.push_back(path);
  return true;
}

// The bottom row first; RGBA for TIFF frames, else RGB.
bool MovieWriter::readFaded(const Frame& frame, std::vector<unsigned char>& pixels) {
  TiffFile image;
  if (!krOS::doesFileExist(frame.image) || !image.read(frame.image)) return false;
  const std::unique_ptr<unsigned char[]> rgba(image.getImageBuffer());
  if (image.getWidth() != m_width || image.getHeight() != m_height ||
      image.getSamplesPerPixel() != 4)
    return false;

  float fade = 0, red = 1, green = 1, blue = 1;
  readFTB(frame.fadeFile, &fade, &red, &green, &blue);
  const FadeTable tables[] = {fadeTable(fade, red), fadeTable(fade, green), fadeTable(fade, blue),
                              fadeTable(fade, 1)};
  const std::size_t channels = m_type == kTiffFrames ? 4 : 3;
  const std::size_t count = std::size_t(m_width) * m_height;
  if (channels == 3) layOverPage({rgba.get(), 4 * count});
  pixels.resize(count * channels);
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t c = 0; c < channels; ++c)
      pixels[i * channels + c] = tables[c][rgba[4 * i + c]];
  return true;
}

// Snapshots have their page's colour where nothing is. A frame without such a place goes over the
// page of the one before, so that the film doesn't flicker.
void MovieWriter::layOverPage(std::span<unsigned char> rgba) {
  for (std::size_t i = 0; i < rgba.size(); i += 4)
    if (rgba[i + 3] == 0) {
      std::copy_n(&rgba[i], 3, m_page.begin());
      break;
    }
  for (std::size_t i = 0; i < rgba.size(); i += 4)
    for (std::size_t c = 0; c < 3; ++c) rgba[i + c] = laidOver(m_page[c], rgba[i + c], rgba[i + 3]);
}

IString MovieWriter::framePath(int frame) const {
  IString base = m_name;
  int number = frame;
  if (m_splitShots) {
    const int shot = m_frames[frame].shot;
    base += u" (";
    base += countsByShot() ? uniqueShotName(shot)
                           : fittingName(getShotName(shot), m_name, kAroundFrames);
    base += u')';
    if (countsByShot()) number -= std::max(m_shots[shot].firstFrame, 0);
  }
  IString ending;
  ending.format(m_type == kTiffFrames ? u"_%05d.tiff" : u"_%05d.jpg", number);
  return base + ending;
}

bool MovieWriter::writePicture(const IString& path, const unsigned char* pixels) const {
  if (m_type == kTiffFrames) {
    TiffFile file;
    file.setRGBA(pixels, m_width, m_height, true);
    return file.write(path);
  }
  if (m_type != kJpegFrames && !countsByShot()) return false;
  JpegFile file;
  file.setRGB(pixels, m_width, m_height, true);
  return file.write(path, 100);
}

bool MovieWriter::endMovie() {
  bool complete = true;
  for (Movie& movie : m_movies) complete &= movie.file.close();
  return complete;
}

void MovieWriter::cleanup() {
  for (Frame& frame : m_frames) {
    if (!frame.image.isEmpty()) krOS::fileDelete(frame.image);
    if (!frame.fadeFile.isEmpty()) krOS::fileDelete(frame.fadeFile);
    frame.image.erase();
  }
  m_outputs.clear();
}

void MovieWriter::cleanupOutput() {
  leaveOlderMovies();
  for (const IString& path : m_outputs) moveToTrash(path);
  m_outputs.clear();
}

// A movie that isn't whole has no file: what lies in its place is no output.
void MovieWriter::leaveOlderMovies() {
  for (const Movie& movie : m_movies)
    if (!movie.file.isInPlace()) std::erase(m_outputs, movie.path);
  m_movies.clear();
}

IString MovieWriter::uniqueShotName(int shot) const {
  if (!hasShot(shot)) return {};
  const int around = m_type == kAvi ? kAroundMovie : kAroundFrames;
  std::set<IString> taken;
  IString name;
  for (int i = 0; i <= shot; ++i) {
    std::string number;
    do {
      name = fittingName(m_shots[i].name, m_name, around + int(number.size()));
      name += IString(number.c_str(), krString::kUTF8);
      number += ' ' + std::to_string(i + 1);
    } while (!taken.insert(name).second);
  }
  return name;
}

IString MovieWriter::getIndexedMovieName(int shot) const {
  return m_name + u'_' + uniqueShotName(shot) + u".avi";
}

IString MovieWriter::getMovieName(const IString& base, const IString& shot) {
  return base + u'_' + fittingName(shot, base, kAroundMovie) + u".avi";
}

const IString& MovieWriter::getMovieNamePattern(bool avi) {
  static const IString kMovies = u"%s_*.avi", kAllFiles = u"%s_*";
  return avi ? kMovies : kAllFiles;
}

IString MovieWriter::getStageBasedShotLabel(const IString& shot, const IString& stage) {
  return stage.isEmpty() ? shot : stage + u" - " + shot;
}

}  // namespace krSupport
