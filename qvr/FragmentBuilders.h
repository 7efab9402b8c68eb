#pragma once

#include "kr/map.h"
#include "kr/unordered_map.h"
#include "qvr/Types.h"

namespace krQVR {

// Builds fragments for the class factory, one after the other: `start`, the parameters in their
// order, then `create`, from which on the factory owns the fragment.
class FragmentBuilder {
 public:
  void start(AFragment* fragment, UString* name, EFragmentType type);

  // The struct name counts only for parameters that are structs. `count` is the length of an array.
  InParameter* createInParameter(UString* name, AParameter::EType type, bool notSharable,
                                 const CString& structName, unsigned count);
  OutParameter* createOutParameter(UString* name, AParameter::EType type,
                                   const CString& structName);
  // An output that gives the value of the input of that name; null when there is none.
  OutParameter* createAliasParameter(UString* name);

  void create();
  // Registers a copy of a registered fragment, if there is one, under another name.
  void copy(UString* newName, UString* sourceName);

 protected:
  static void setStructName(AFragmentParameter* parameter, AParameter::EType type,
                            const CString& structName);
  static AFragment* getFragment(UString* name);  // the factory's own, or null

  AutoPtr<AFragment> m_fragment;
};

enum DeviceTarget : int { kHLSL9Target = 1, kHLSL10Target = 2, kCgTarget = 4, kAllTargets = 7 };

// Fragments from the text of a shader function: `start`, `implement` for each group of targets,
// `setInputParameter` for each of the function's parameters, `create`. Only the text for
// kCgTarget is ever compiled.
class ShadeFragmentBuilder : public FragmentBuilder {
 public:
  ShadeFragment* start(UString* name, EFragmentType type);

  // Inputs of this name, in all fragments to come, get it in lower case as their semantic.
  void addSemantic(UString* name) { mySemantics.insert(name); }

  // The first call makes the inputs, without names, and the output from the signature of the first
  // function in the text. An alternate text, whose function runs for each vertex and has one more
  // letter in front of its name, gives the signature instead. False, and no change, for a text
  // without a signature, or with other types than the fragment has.
  bool implement(DeviceTarget targets, const CString& source, const CString& alternate);
  bool implement(const CString& source) { return implement(kAllTargets, source, ""); }
  // Lets the first text serve kHLSL10Target and kCgTarget too.
  void duplicateImplementation();
  void addSource(const CString& function, UString* language, float version, const CString& source,
                 const CString& alternate);

  // Names the next input; null when all have their names.
  AParameter* setInputParameter(UString* name, bool notSharable);

  // A type that none of the targets knows is a struct.
  static AParameter::EType getQVRType(const CString& typeName, DeviceTarget targets);

 private:
  using TypeMap = kr::unordered_map<CString, std::pair<AParameter::EType, DeviceTarget>>;
  static const TypeMap myTypeMap;

  ShadeFragment& shadeFragment() const { return static_cast<ShadeFragment&>(*m_fragment); }

  int myInputIndex = 0;
  kr::set<UString*> mySemantics;
};

// Fragments from render scripts, with the standard parameters of a pipeline.
class ScriptFragmentBuilder : public FragmentBuilder {
 public:
  void start(UString* name);
  // A command for each line, of at most seven words. A word in single quotes may hold blanks, or
  // nothing.
  void addScript(const CString& script);
  ScriptFragment* getScriptFragment() const {
    return static_cast<ScriptFragment*>(m_fragment.Get());
  }
};

}  // namespace krQVR
