#pragma once

#include <cstdint>

#include "kr/unordered_map.h"
#include "qvr/Parameters.h"
#include "support/objects/Thing.h"

namespace krQVR {

// Keeps a fragment in step with a group of values: after the group was replaced or marked as
// changed, the next `update` writes each value into the input of its name. It begins disabled and
// all dirty. Copies share fragment and group; the draw context is borrowed.
class ParameterProxy : public kr::Thing {
 public:
  static constexpr int kDirtyParameters = 0;  // the categories 1 to 31 are the subclasses'

  explicit ParameterProxy(ADrawContext* context = nullptr) : m_context(context) {}
  ParameterProxy(const ParameterProxy&) = default;
  ParameterProxy& operator=(const ParameterProxy&) = default;

  virtual void enable(bool on) { m_enabled = on; }
  bool isEnabled() const { return m_enabled; }

  virtual GroupRef getParameters() { return m_parameters; }
  virtual void setParameters(GroupRef group);
  AFragment* getFragment() const { return m_fragment; }
  void setFragment(AFragment* fragment) { m_fragment = fragment; }
  AVirtualDevice* getDevice() const { return m_context ? m_context->VirtualDevice() : nullptr; }

  // How many pixels the effect must see beyond each side of a tile.
  virtual int getTileMargin(ScriptInterpreter*) { return 0; }

  // For each frame; does nothing while disabled. False when there is no fragment to draw with.
  virtual bool update();
  virtual bool updateFragment() { return true; }
  virtual bool updateParameters();

  void setDirty(int category, bool dirty);
  void setAllDirty(bool dirty = true) { m_dirty = dirty ? ~0u : 0; }
  bool isDirty(int category) const { return m_dirty & bit(category); }
  bool isDirty() const { return m_dirty != 0; }

  // The parameters of the last update, whether the fragment had inputs for them or not.
  void clearActive() { m_active.clear(); }
  void setActive(const IString& name, bool active) { m_active[name] = active; }
  bool isActive(const IString& name) const;

  // False only for a parameter that doesn't exist.
  bool applyParameter(const ValueRef& parameter);
  bool applyParameter(UString* name);
  bool applyParameters();

 protected:
  ~ParameterProxy() override = default;

  ADrawContext* getDrawContext() const { return m_context; }
  bool takeDirty(int category);  // whether it was dirty, which it is no more

  // For the accessors of subclasses. A parameter that the group lacks is not created.
  template <class T>
  T getValue(UString* name, T otherwise = {}) const {
    return groupValueOr(m_parameters, name->String(), otherwise);
  }
  template <class T>
  void setValue(UString* name, const T& value) {
    setGroupValue(m_parameters, name->String(), value);
    setDirty(kDirtyParameters, true);
  }

  struct Setting {
    UString* name;
    const char16_t* value;
    krSupport::Parameter::Type type = krSupport::Parameter::kDouble;
  };
  static void addSettings(const GroupRef& group, std::initializer_list<Setting> settings);

 private:
  static std::uint32_t bit(int category) { return 1u << (category & 31); }

  bool m_enabled = false;
  std::uint32_t m_dirty = ~0u;
  kr::unordered_map<IString, bool> m_active;
  ADrawContext* m_context;
  AutoPtr<AFragment> m_fragment;
  GroupRef m_parameters;
};

}  // namespace krQVR
