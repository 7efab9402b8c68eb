#pragma once

#include <cstdlib>
#include <map>
#include <optional>
#include <string>

#include "krOS/TestFolder.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/Product.h"
#include "support/application/SystemInformation.h"

namespace krSupport {

// For tests: a user who has never run the application, with an empty home folder and registry, and
// with fresh Product, ApplicationSettings and SystemInformation. All is put back at the end.
class TestAccount {
 public:
  TestAccount() {
    forgetRecords();
    setVariable("HOME", home.path().asMultibyte());
    for (const char* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "LUMIVIST_DEVICE_API"})
      setVariable(name, nullptr);
  }
  ~TestAccount() {
    forgetRecords();
    for (const auto& [name, value] : m_before) put(name.c_str(), value ? value->c_str() : nullptr);
  }

  void setVariable(const char* name, const char* value) {  // null removes it
    const char* before = std::getenv(name);
    m_before.emplace(name, before ? std::optional<std::string>(before) : std::nullopt);
    put(name, value);
  }

  const krOS::TestFolder home;

 private:
  static void put(const char* name, const char* value) {
    value ? setenv(name, value, 1) : unsetenv(name);
  }
  static void forgetRecords() {
    ApplicationSettings::destruct();
    SystemInformation::destruct();
    Product::destruct();
  }

  std::map<std::string, std::optional<std::string>> m_before;
};

}  // namespace krSupport
