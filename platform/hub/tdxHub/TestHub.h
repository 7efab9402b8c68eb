#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

namespace tdxHub {

// For tests: folders of their own for the hub, in which the test program is the application
// "Twin", version 5. Make it before the hub starts.
class TestHub {
 public:
  TestHub() {
    char pattern[] = "/tmp/hubtest-XXXXXX";  // short, for the sake of the sockets' names
    m_folder = mkdtemp(pattern);
    setenv("XDG_RUNTIME_DIR", (m_folder / "").c_str(), 1);
    setenv("XDG_CONFIG_HOME", (m_folder / "config").c_str(), 1);
    std::filesystem::create_directories(m_folder / "config/tdxhub");
    add("Twin", "5.0.0.0", std::filesystem::read_symlink("/proc/self/exe"));
  }
  ~TestHub() { std::filesystem::remove_all(m_folder); }

  void add(const std::string& name, const std::string& version, const std::string& path) {
    std::ofstream(m_folder / "config/tdxhub" / (char('a' + m_count++) + std::string(".app")))
        << "name=" << name << "\nversion=" << version << "\npath=" << path << '\n';
  }
  std::filesystem::path socketOf(pid_t process) const {
    return m_folder / "tdxhub" / std::to_string(process);
  }

 private:
  std::filesystem::path m_folder;
  int m_count = 0;
};

// Dispatches until something holds; false if it doesn't after half a minute.
inline bool dispatchUntil(const std::function<void()>& dispatch,
                          const std::function<bool()>& holds) {
  using namespace std::chrono;
  for (const auto end = steady_clock::now() + 30s; steady_clock::now() < end;) {
    dispatch();
    if (holds()) return true;
    std::this_thread::sleep_for(1ms);
  }
  return false;
}

// Started with TEST_PARTNER=`name`, the test program runs `partner` instead of its tests.
inline bool definePartner(const std::string& name, void (*partner)()) {
  struct Role : testing::Environment {
    Role(const std::string& name, void (*partner)()) : name(name), partner(partner) {}
    void SetUp() override {
      const char* wanted = std::getenv("TEST_PARTNER");
      if (!wanted || wanted != name) return;
      partner();
      _exit(0);
    }
    std::string name;
    void (*partner)();
  };
  return testing::AddGlobalTestEnvironment(new Role(name, partner));
}

}  // namespace tdxHub
