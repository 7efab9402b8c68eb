/*
 * Tells the process number, user name and memory size through an object whose private constructor
 * is open to sysInfo().
 */
#pragma once

#include "krString/IString.h"

namespace krOS {

class SysInfo {
 public:
  int getProcessID() const;
  int totalPhysicalMemory() const { return m_memory; }  // in KB
  krString::IString getUserName() const;

 private:
  friend SysInfo& sysInfo();
  SysInfo();

  int m_memory;
};

SysInfo& sysInfo();

void sleep(int milliseconds);

}  // namespace krOS
