#pragma once

#include <set>

#include "kr/unordered_map.h"
#include "krString/IString.h"
#include "krThread/Mutex.h"

// How models name their parts and pictures. For the user: what was moved or copied together with a
// model is taken from its new place, anything else from where it lay.
//
//   parts/wheel.tpf                      the way from the model's folder
//   /pictures/wood.png                   the full path
//   /office/car/././../library/wood.png  both: the model lay in /office/car, where the way starts
//   package://textures/wood.png          an entry of the model's package
//
// Hosts give names of the first two kinds. Those that tell both are made by saving and importing.
// A new model may yet be saved anywhere, and no way leads out of a package, so for both the root
// takes the folder's place.
namespace krModelDefn {

class model;

// The files that somebody has brought beside a model by hand, in place of lost ones. What the model
// shows by another name is none of them. One that came with its folder is always taken, and one
// that came alone only if the folders of all the lost ones for which it may stand have one name.
//
// That is decided when a file is first seen there. So whoever sees a picture again may then choose
// it for other materials, too.
class brought_files {
 public:
  using IString = krString::IString;

  // Of a name that tells both, if neither way leads to a file. Empty for none.
  IString find(const model& owner, const IString& name);
  void forget() { m_owners.clear(); }  // when the model lies elsewhere

 private:
  void decide(const model& owner, const IString& asked);

  krThread::Mutex m_mutex;
  // By path: folder and name of the lost file, empty if there are several, or else the path itself.
  kr::unordered_map<IString, IString> m_owners;
};

// A name that tells both becomes the path that counts for the model; any other stays.
krString::IString chosenReference(const model& owner, const krString::IString& name,
                                  brought_files& brought);

// What of a name counts as an edit: not the folder where a way starts, since whoever has the same
// project may have it elsewhere.
krString::IString nameForEdits(const krString::IString& name);

// The names that tell both. They say more than counts as an edit.
std::set<krString::IString> namesTellingBoth(const model& owner);

// Where such names lead now, for a model in that folder: to what is there, or else along the way.
std::set<krString::IString> placesOf(const std::set<krString::IString>& names,
                                     const krString::IString& folder);

// Whether all are there now where they are looked for first, so that they won't lead elsewhere when
// a drive comes back.
bool leadThereForGood(const std::set<krString::IString>& names, const krString::IString& folder);

// The name of `file` for a model that is saved in `folder` and called it `oldName`. That stays,
// letter by letter, if it tells only one thing and leads there. But a full path below the folder
// would not move along.
krString::IString referenceTo(const krString::IString& file, const krString::IString& folder,
                              const krString::IString& oldName);

// The same for a missing file: its name stays, unless it would lead to another one.
krString::IString referenceToMissing(const krString::IString& file, const krString::IString& folder,
                                     const krString::IString& oldName);

// The same for what `owner` calls `name`, be it there or not.
krString::IString referenceFrom(const model& owner, const krString::IString& name,
                                const krString::IString& folder);

}  // namespace krModelDefn
