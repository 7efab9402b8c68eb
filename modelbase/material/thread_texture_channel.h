/*
 * Keeps the parameters of a screw thread in one record and attaches it to a colour and a value
 * texture channel. Both channels take their constructors and the keeping of the record from
 * described_texture_channel and differ in the file texture class they build on. The record is set
 * whole, so changing one parameter of a channel means copying the record, altering the copy and
 * handing it back through setThreadInfo.
 */
#pragma once

#include "krLinear/Point.h"
#include "modelbase/material/file_texture_channel.h"

// Pictures that stand for screw threads, which CAD models seldom have as geometry.
namespace krModelDefn {

// The number itself goes into TPF packets, 0 for standard and 1 for tapered, so these two must
// keep their places and a new type goes at the end.
enum ThreadType : int { eStandardThread, eTaperedThread };

// The thread as its CAD system described it, in that system's units. A plain value.
class thread_info {
 public:
  ThreadType getThreadType() const { return m_type; }
  double getPitch() const { return m_pitch; }
  double getRadius() const { return m_radius; }
  double getAngle() const { return m_angle; }
  double getLength() const { return m_length; }
  void getDirection(krLinear::Vector& direction) const { direction = m_direction; }
  void getBasePoint(krLinear::Point& point) const { point = m_basePoint; }
  bool getRightHanded() const { return m_rightHanded; }
  bool getFullThreaded() const { return m_fullThreaded; }
  bool getExternal() const { return m_external; }

  // The setters check and convert nothing: a direction that is not of unit length comes back from
  // getDirection as it was given.
  void setThreadType(const ThreadType& type) { m_type = type; }
  void setPitch(double pitch) { m_pitch = pitch; }
  void setRadius(double radius) { m_radius = radius; }
  void setAngle(double angle) { m_angle = angle; }
  void setLength(double length) { m_length = length; }
  void setDirection(const krLinear::Vector& direction) { m_direction = direction; }
  void setBasePoint(const krLinear::Point& point) { m_basePoint = point; }
  void setRightHanded(bool rightHanded) { m_rightHanded = rightHanded; }
  void setFullThreaded(bool fullThreaded) { m_fullThreaded = fullThreaded; }
  void setExternal(bool external) { m_external = external; }

  void dump(dump_file& file, int level) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);

 private:
  // A fresh record is a left-handed standard thread of zero size; its zero direction points
  // nowhere until setDirection is called.
  ThreadType m_type = eStandardThread;
  double m_pitch = 0, m_radius = 0, m_angle = 0, m_length = 0;
  krLinear::Vector m_direction{0, 0, 0};
  krLinear::Point m_basePoint{0, 0, 0};
  bool m_rightHanded = false, m_fullThreaded = false, m_external = false;
};

class thread_file_texture_colour_channel
    : public described_texture_channel<file_texture_colour_channel, thread_info> {
 public:
  using described_texture_channel::described_texture_channel;

  const thread_info& getThreadInfo() const { return getInfo(); }
  void setThreadInfo(const thread_info& info) { setInfo(info); }

  static void readTPF(tpf_read_interface& in);
};

class thread_file_texture_value_channel
    : public described_texture_channel<file_texture_value_channel, thread_info> {
 public:
  using described_texture_channel::described_texture_channel;

  const thread_info& getThreadInfo() const { return getInfo(); }
  void setThreadInfo(const thread_info& info) { setInfo(info); }

  static void readTPF(tpf_read_interface& in);
};

}  // namespace krModelDefn
