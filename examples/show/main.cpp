/*
 * Turns the command line into one run: a named model file, or a kettle saved first as show.tpf, is
 * read into a scene by its suffix and handed to a window or to the picture maker. The thread pool,
 * the task queue and a scratch folder are set up before that, since the later steps draw on them.
 * A Failure thrown on the way unwinds to main, which prints it and returns 1; a wrong command line
 * returns 2.
 */
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "cadclient/FileType.h"
#include "examples/show/show.h"
#include "krOS/AppOutput.h"
#include "krOS/File.h"
#include "krThread/Pool.h"
#include "krThread/TaskQueue.h"
#include "krWindow/X11Window.h"
#include "support/application/ApplicationSettings.h"

namespace show {
namespace {

constexpr char kUsage[] = R"(usage: show [--window] [FILE]
Draws a product in real time and by ray tracing, into show.jpg and show-raytraced.jpg.
  FILE      a .tpf model, or an .obj or .stl mesh in millimetres. Without one a kettle is
            modelled and saved as show.tpf
  --window  shows the product in a window instead
)";

// Holds the picture of the sky and the baked occlusion while the program runs.
struct ScratchFolder {
  ScratchFolder() { name.makeDir(); }
  // Also runs when a Failure unwinds run(), so an error leaves no folder behind.
  ~ScratchFolder() { krOS::File(name).deleteSelf(krOS::File::kWithContents); }

  const krOS::Filename name = krOS::createTmpFilename(u"show", u"tmp");
};

Reference<krScene::Group> readFile(const std::filesystem::path& path) {
  std::ifstream stream(path, std::ios::binary);
  char header[128];
  // A file shorter than the buffer sets failbit at its end, which is no error here; hence the test
  // of bad() below and the length from gcount().
  const int length = int(stream.read(header, sizeof header).gcount());
  if (!stream.is_open() || stream.bad()) throw Failure(path.string() + " can't be read.");
  if (length == 0) throw Failure(path.string() + " is empty.");

  const IString file(path.c_str(), krString::kMultibyte);
  const IString suffix = IString(krOS::Filename(file).baseSuffix()).toLowerCase();
  if (suffix == u"tpf") return readModelFile(file);
  if (suffix == u"obj") return readObjFile(file);
  if (suffix == u"stl") return readStlFile(file);
  // Both cases throw; the first bytes of the file just decide which reason is given.
  throw Failure(path.string() +
                (tovraAPI::testFile(file, header, length)
                     ? " needs the CAD translator, which is not installed."
                     : " is of an unknown kind: .tpf, .obj and .stl can be shown."));
}

struct GraphicsMessages : QVR::Objects::IErrorHandler {
  using Text = QVR::Objects::KString;
  void LogError(Text* severity, Text*, Text* message, Text*, const char16_t*, int) override {
    std::fprintf(stderr, "%s%s\n", IString(severity->String()).asUTF8(),
                 IString(message->String()).asUTF8());
  }
};

void run(const char* file, bool window) {
  // Asked before the threads and the scratch folder exist, so a missing display ends the run at
  // once.
  if (window && !krWindow::X11Window::connect())
    throw Failure("A window needs a display, which DISPLAY names.");
  krThread::Pool pool{int(std::thread::hardware_concurrency())};
  krUtil::ThreadPool::install(&pool);
  krThread::TaskQueue tasks;  // on the pool's threads
  krUtil::ThreadedTaskQueue::install(&tasks);
  // Declared before the studio, and so deleted after it: the studio's files lie in this folder.
  const ScratchFolder scratch;
  auto& settings = krSupport::ApplicationSettings::instance();
  settings.setWorkingDirectory(scratch.name.getPath());
  settings.setProductTemporaryDirectory(scratch.name.getPath());

  // The kettle takes the same way as a user's file: it is written, then read back.
  if (!file) saveProduct(u"show.tpf");
  const std::filesystem::path path = file ? file : "show.tpf";
  const Studio studio(readFile(path), scratch.name.getPath());
  if (window) return openWindow(studio, IString(path.filename().c_str(), krString::kMultibyte));
  unsetenv("DISPLAY");  // the viewer's window then lies on no screen
  takePictures(studio);
}

}  // namespace

void hearLibraries() {
  krOS::AppOutput::getInstance().open(u"-");  // all but the graphics layer
  // Static, because the graphics layer is given its address and may log long after this call.
  static GraphicsMessages sMessages;
  QVR::Objects::ObjModel::ErrorHandler(&sMessages);
  QVR::Objects::ObjModel::ErrorLogEnabled(true);
}

void say(const IString& what) { std::fprintf(stderr, "%s ...\n", what.asUTF8()); }

}  // namespace show

int main(int argc, char** argv) {
  const char* file = nullptr;
  bool window = false;
  // The first argument without a dash is the file. A second one or an unknown option prints the
  // usage.
  for (int i = 1; i < argc; ++i) {
    const std::string_view argument = argv[i];
    if (argument == "--help") return std::fputs(show::kUsage, stdout), 0;
    if (argument == "--window")
      window = true;
    else if (!file && !argument.starts_with('-'))
      file = argv[i];
    else
      return std::fputs(show::kUsage, stderr), 2;
  }
  // Failure is std::runtime_error itself, so standard errors derived from it, such as
  // filesystem_error, are reported here too.
  try {
    show::run(file, window);
  } catch (const show::Failure& failure) {
    return std::fprintf(stderr, "show: %s\n", failure.what()), 1;
  }
}
