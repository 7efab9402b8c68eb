#pragma once

#include "modelbase/material/channel.h"
#include "modelbase/material/texture_mapping.h"

// Channels that vary over a surface. The pictures are named in file_texture_channel.h.
namespace krModelDefn {

class colour_balance;

class texture_colour_channel : public colour_channel {
 public:
  ~texture_colour_channel() override;

  bool isTexture() const override { return true; }
  const texture_transform& getTransform() const { return m_transform; }
  void setTransform(const texture_transform& transform);

  const colour_balance* getColourBalance() const { return m_balance.get(); }
  colour_balance* getColourBalance() { return m_balance.get(); }
  // It must not lead back to this channel: ask colour_assignment::references first. In reading,
  // a balance that holds 100 levels of others is dropped.
  void setColourBalance(const kr::Reference<colour_balance>& balance);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  texture_colour_channel();

 private:
  texture_transform m_transform;
  appearance_part<colour_balance> m_balance;
};

class texture_value_channel : public value_channel {
 public:
  bool isTexture() const override { return true; }
  const texture_transform& getTransform() const { return m_transform; }
  void setTransform(const texture_transform& transform);

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  texture_value_channel() = default;

 private:
  texture_transform m_transform;
};

}  // namespace krModelDefn
