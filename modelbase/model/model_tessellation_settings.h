#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class label;
class tessellation_settings;

// The model's named tessellation settings, in the order in which they were made.
class model_tessellation_settings : public model_aspect {
 public:
  model_tessellation_settings();
  ~model_tessellation_settings();

  int getNumSettings() const { return m_settings.size(); }
  tessellation_settings* getTessellationSettings(int i) const { return m_settings[i].get(); }
  // The first of that name, or null.
  tessellation_settings* getTessellationSettings(const krString::IString& name) const;
  tessellation_settings* getTessellationSettings(const label* name) const;
  tessellation_settings* createTessellationSettings(const label* name);  // unless there are some
  // The same for a level of an assembly, with which its parts get one. That is no edit of a part.
  tessellation_settings* createForAssembly(const label* name);
  // Whether the host has made some since this was asked last that no level has been made with.
  bool takeNew();
  void newTessellationSettings(tpf_read_interface& reader, tessellation_settings* settings);

  void dump(dump_file& out, int level) const;
  void writeTPF(tpf_write_interface& writer) const;

 private:
  kr::vector<kr::Reference<tessellation_settings>> m_settings;
};

}  // namespace krModelDefn
