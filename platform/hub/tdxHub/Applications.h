#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "tdxHub/Hub.h"

// The applications that the user has made known to the hub, and their processes.
namespace tdxHub {

struct Application {
  std::string name, path;
  std::array<std::uint32_t, 4> version{};

  bool operator==(const Application&) const = default;
  bool isRunBy(pid_t process) const;
  // -1 if it can't be started.
  pid_t start(std::span<const char* const> arguments,
              std::span<const char* const> environment) const;
};

std::filesystem::path applicationsFolder();
// Those with a name and an absolute path, read anew.
std::vector<Application> readApplications(const std::filesystem::path& folder);
Application applicationOf(pid_t process,
                          const std::filesystem::path& folder);  // or one without name

// Equal entries have one handle, and last as long as the process.
TdxHandle handleOf(const Application& application);
const Application& applicationNamedBy(TdxHandle handle);  // or one without name

}  // namespace tdxHub
