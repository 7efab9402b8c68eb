#include "krTestScreen/TestScreen.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xtest.h>

#include <chrono>
#include <csignal>
#include <fstream>
#include <stdexcept>
#include <thread>

#include "krWindow/Window.h"
#include "krWindow/X11Reply.h"

namespace krWindow {
namespace {

void require(bool holds, const char* complaint) {
  if (!holds) throw std::runtime_error(complaint);
}

std::string readLine(int file) {
  std::string line;
  for (char c; read(file, &c, 1) == 1 && c != '\n';) line += c;
  return line;
}

}  // namespace

TestScreen::TestScreen(int width, int height) : m_width(width), m_height(height) {
  startServer();
  m_connection = xcb_connect(m_name.c_str(), nullptr);
  require(!xcb_connection_has_error(m_connection), "Xvfb doesn't answer");
  m_root = xcb_setup_roots_iterator(xcb_get_setup(m_connection)).data->root;
  if (const char* former = std::getenv("DISPLAY")) m_formerDisplay = former;
  setenv("DISPLAY", m_name.c_str(), 1);
  useDisplay(true);
  moveTo(width - 1, height - 1);
}

// The server finds a free number and tells it when it is ready. It ends with its last client, so a
// test that crashes leaves none behind.
void TestScreen::startServer() {
  int ends[2];
  require(pipe2(ends, O_CLOEXEC) == 0, "no pipe for Xvfb");
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, ends[1], STDOUT_FILENO);
  posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
  const std::string size = std::to_string(m_width) + "x" + std::to_string(m_height) + "x24";
  const char* arguments[] = {"Xvfb",       "-displayfd", "1",          "-screen", "0",
                             size.c_str(), "-terminate", "-extension", "GLX",     nullptr};
  const int error =
      posix_spawnp(&m_server, "Xvfb", &files, nullptr, const_cast<char**>(arguments), environ);
  posix_spawn_file_actions_destroy(&files);
  close(ends[1]);
  m_name = ":" + readLine(ends[0]);
  close(ends[0]);
  require(!error && m_name.size() > 1, "Xvfb doesn't start");
}

TestScreen::~TestScreen() {
  switchOff();
  xcb_disconnect(m_connection);
  if (m_formerDisplay)
    setenv("DISPLAY", m_formerDisplay->c_str(), 1);
  else
    unsetenv("DISPLAY");
}

void TestScreen::switchOff() {
  if (!m_server) return;
  kill(m_server, SIGTERM);
  waitpid(m_server, nullptr, 0);
  m_server = 0;
}

void TestScreen::finishRequests() const {
  require(ask(m_connection, xcb_get_input_focus, xcb_get_input_focus_reply) != nullptr,
          "the display is gone");
}

void TestScreen::fake(int type, int detail, int x, int y) {
  xcb_test_fake_input(m_connection, type, detail, XCB_CURRENT_TIME, m_root, x, y, 0);
  finishRequests();
}

void TestScreen::moveTo(int x, int y) { fake(XCB_MOTION_NOTIFY, 0, x, y); }
void TestScreen::press(Button button) { fake(XCB_BUTTON_PRESS, button); }
void TestScreen::release(Button button) { fake(XCB_BUTTON_RELEASE, button); }

void TestScreen::click(Button button) {
  press(button);
  release(button);
}

void TestScreen::drag(Button button, int fromX, int fromY, int toX, int toY, int steps) {
  moveTo(fromX, fromY);
  press(button);
  for (int i = 1; i <= steps; ++i)
    moveTo(fromX + (toX - fromX) * i / steps, fromY + (toY - fromY) * i / steps);
  release(button);
}

std::pair<int, int> TestScreen::pointer() const {
  const auto reply = ask(m_connection, xcb_query_pointer, xcb_query_pointer_reply, m_root);
  require(reply != nullptr, "the display is gone");
  return {reply->root_x, reply->root_y};
}

int TestScreen::keyCode(std::uint32_t symbol) const {
  const xcb_setup_t* setup = xcb_get_setup(m_connection);
  const int count = setup->max_keycode - setup->min_keycode + 1;
  const auto keys = ask(m_connection, xcb_get_keyboard_mapping, xcb_get_keyboard_mapping_reply,
                        setup->min_keycode, count);
  for (int i = 0; keys && i < count; ++i)
    if (xcb_get_keyboard_mapping_keysyms(keys.get())[i * keys->keysyms_per_keycode] == symbol)
      return setup->min_keycode + i;
  throw std::runtime_error("there is no such key");
}

void TestScreen::pressKey(std::uint32_t symbol) { fake(XCB_KEY_PRESS, keyCode(symbol)); }
void TestScreen::releaseKey(std::uint32_t symbol) { fake(XCB_KEY_RELEASE, keyCode(symbol)); }

void TestScreen::type(std::uint32_t symbol) {
  pressKey(symbol);
  releaseKey(symbol);
}

void TestScreen::openMenu() {
  const auto reply = ask(m_connection, xcb_grab_keyboard, xcb_grab_keyboard_reply, false, m_root,
                         XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
  require(reply && reply->status == XCB_GRAB_STATUS_SUCCESS, "another menu is open");
}

void TestScreen::closeMenu() {
  xcb_ungrab_keyboard(m_connection, XCB_CURRENT_TIME);
  finishRequests();
}

void TestScreen::useLayout(const std::string& layout) {
  require(std::system(("setxkbmap " + layout).c_str()) == 0, "there is no such layout");
}

TestScreen::WindowId TestScreen::shownWindow() const {
  WindowId uppermost = 0;
  const auto found = [&] {
    const auto tree = ask(m_connection, xcb_query_tree, xcb_query_tree_reply, m_root);
    for (int i = 0; tree && i < tree->children_len; ++i) {
      const xcb_window_t window = xcb_query_tree_children(tree.get())[i];
      const auto attributes =
          ask(m_connection, xcb_get_window_attributes, xcb_get_window_attributes_reply, window);
      if (attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE) uppermost = window;
    }
    return uppermost != 0;
  };
  require(eventually(found), "no window is shown");
  return uppermost;
}

void TestScreen::resize(WindowId window, int width, int height) {
  const int values[] = {width, height};
  xcb_configure_window(m_connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
                       values);
  finishRequests();
}

void TestScreen::focus(WindowId window) {
  xcb_set_input_focus(m_connection, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
  finishRequests();
}

void TestScreen::requestClose(WindowId window) {
  xcb_client_message_event_t request{};
  request.response_type = XCB_CLIENT_MESSAGE;
  request.format = 32;
  request.window = window;
  request.type = atomNamed(m_connection, "WM_PROTOCOLS");
  request.data.data32[0] = atomNamed(m_connection, "WM_DELETE_WINDOW");
  xcb_send_event(m_connection, false, window, 0, reinterpret_cast<const char*>(&request));
  finishRequests();
}

TestScreen::WindowId TestScreen::makeWindow(int x, int y, int width, int height, WindowId parent) {
  const xcb_window_t window = xcb_generate_id(m_connection);
  const std::uint32_t black = 0;
  xcb_create_window(m_connection, XCB_COPY_FROM_PARENT, window, parent ? parent : m_root, x, y,
                    width, height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                    XCB_CW_BACK_PIXEL, &black);
  xcb_map_window(m_connection, window);
  finishRequests();
  return window;
}

void TestScreen::destroy(WindowId window) {
  xcb_destroy_window(m_connection, window);
  finishRequests();
}

TestScreen::Picture TestScreen::picture() const {
  const auto image = ask(m_connection, xcb_get_image, xcb_get_image_reply,
                         XCB_IMAGE_FORMAT_Z_PIXMAP, m_root, 0, 0, m_width, m_height, 0xFFFFFF);
  Picture picture{m_width, m_height, std::vector<std::uint32_t>(m_width * m_height)};
  const int bytes = 4 * m_width * m_height;
  require(image && xcb_get_image_data_length(image.get()) == bytes, "no picture of the screen");
  std::memcpy(picture.pixels.data(), xcb_get_image_data(image.get()), bytes);
  return picture;
}

void TestScreen::Picture::write(const std::string& ppmFile) const {
  std::ofstream file(ppmFile, std::ios::binary);
  file << "P6\n" << width << ' ' << height << "\n255\n";
  for (std::uint32_t pixel : pixels) file << char(pixel >> 16) << char(pixel >> 8) << char(pixel);
  require(file.flush().good(), "the picture can't be written");
}

bool eventually(const std::function<bool()>& holds) {
  using namespace std::chrono;
  const auto end = steady_clock::now() + 30s;
  while (!holds()) {
    if (steady_clock::now() > end) return false;
    std::this_thread::sleep_for(2ms);
  }
  return true;
}

}  // namespace krWindow
