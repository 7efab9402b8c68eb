/*
 * Describes a decal and attaches that description to file texture channels, one for colours and
 * one for numbers. The setters of decal_info change nothing but the value itself. A channel gives
 * out its description as a const reference, so a change means copying it, altering the copy and
 * handing that back through setDecalInfo(). Both channels get their storage for it from
 * described_texture_channel.
 */
#pragma once

#include "krLinear/Line.h"
#include "modelbase/material/file_texture_channel.h"

// Pictures that are stuck onto a surface, like labels.
namespace krModelDefn {

// The decal as its CAD system described it. A plain value.
class decal_info {
 public:
  using Outline = kr::vector<krLinear::Point2>;

  const krString::IString& getFilename() const { return m_filename; }
  const krLinear::ParamPlane& getPlane() const { return m_plane; }
  const Outline& getBoundingBox() const { return m_outline; }  // in the plane's parameters
  bool getChainFaces() const { return m_chainFaces; }
  bool getWrapFace() const { return m_wrapFace; }
  bool getAlphaTransparency() const { return m_alphaTransparency; }
  bool getTransparencyMask() const { return m_transparencyMask; }

  void setFilename(const krString::IString& filename) { m_filename = filename; }
  void setPlane(const krLinear::ParamPlane& plane) { m_plane = plane; }
  void setBoundingBox(const Outline& points) { m_outline = points; }  // files hold the first eight
  void setChainFaces(bool chain) { m_chainFaces = chain; }
  void setWrapFace(bool wrap) { m_wrapFace = wrap; }
  void setAlphaTransparency(bool use) { m_alphaTransparency = use; }
  void setTransparencyMask(bool use) { m_transparencyMask = use; }

  void dump(dump_file& file, int level) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  // Overwrites all the fields, the outline included, and expects to stand at the sub-packet that
  // writeDataToTPF() began.
  bool readDataFromTPF(tpf_read_interface& in);

 private:
  void dumpOutline(dump_file& file, int level) const;
  void writeOutline(tpf_write_interface& out) const;
  void readOutline(tpf_read_interface& in);

  krString::IString m_filename;
  // Built from an origin and two directions, along x and y, with no normal passed. Reading a file
  // uses another constructor, which is also given the stored normal.
  krLinear::ParamPlane m_plane{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, false};
  // Holds any number of points in memory. The limit applies on writing, so an outline of 10 points
  // comes back from a file with 8.
  Outline m_outline;
  bool m_chainFaces = false, m_wrapFace = false;
  bool m_alphaTransparency = false, m_transparencyMask = false;
};

class decal_file_texture_colour_channel
    : public described_texture_channel<file_texture_colour_channel, decal_info> {
 public:
  using described_texture_channel::described_texture_channel;

  const decal_info& getDecalInfo() const { return getInfo(); }
  void setDecalInfo(const decal_info& info) { setInfo(info); }

  static void readTPF(tpf_read_interface& in);
};

// Differs from the colour variant in its base alone; a change to one wrapper usually belongs in
// the other too.
class decal_file_texture_value_channel
    : public described_texture_channel<file_texture_value_channel, decal_info> {
 public:
  using described_texture_channel::described_texture_channel;

  const decal_info& getDecalInfo() const { return getInfo(); }
  void setDecalInfo(const decal_info& info) { setInfo(info); }

  static void readTPF(tpf_read_interface& in);
};

}  // namespace krModelDefn
