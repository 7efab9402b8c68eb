#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "kr/unordered_map.h"
#include "krRTB/Signal.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class external_shape;

// Where a model stands among those that are loaded: which models show it, and which ones it shows.
//
// All that is loaded below a model that no other one shows is an assembly. It has one model for
// each part's file, however often and wherever that is shown. A part may be in several assemblies,
// as in that of a definition and in that of its source.
class model_assembly : public model_aspect {
 public:
  using IString = krString::IString;

  // Saving and freeing recurse through external models. Real assemblies nest a few deep.
  static constexpr int kMostLevels = 101;

  model_assembly();
  ~model_assembly();
  void end();  // while the model is still whole: those below lose their parent

  const model* getParent() const { return m_parent; }
  const model* getRoot() const;
  int getSize() const { return static_cast<int>(sizeOf(getRoot()).use_count()); }

  // Each external shape says in which model it shows this one. Without a shape, as while a model is
  // read, that holds until one comes.
  void addPlace(const model* parent, external_shape* shape);
  void removePlace(const model* parent, external_shape* shape);
  std::vector<external_shape*> getPlaces() const;

  // What one of the model's assemblies shows for a file, by its sourcePath(); null for nothing.
  model* findPart(const IString& file) const;
  // Whether the model may show that one: they would form no ring, nor be nested too deep.
  bool mayShow(const model& part) const;
  int countLevelsAbove() const {  // with the model's own
    kr::unordered_map<const model*, int> known;
    return countLevelsAbove(known);
  }
  // The names of its parts may lead elsewhere now.
  void forgetFiles() const;

  // A part that comes with parts of its own may bring another model for a file. One of the two
  // gives way to the other, unless both were edited.
  void joinParts();

 private:
  struct Parent {
    const model* parent;
    kr::unordered_set<external_shape*> shapes;  // none yet while the model is read
    krRTB::Connection* end;
  };
  // All places below a model that no other one shows.
  struct Parts {
    kr::unordered_map<IString, std::vector<external_shape*>> places;  // by file
    kr::unordered_map<const model*, int> numPlaces;
    std::vector<IString> doubtful;  // files for which there was more than one model
  };

  static const std::shared_ptr<char>& sizeOf(const model* root);
  Parent& parentEntry(const model* parent);
  void eraseParent(std::vector<Parent>::iterator entry);
  void parentEnds(const model* parent);
  void chooseParent();

  int countLevelsAbove(kr::unordered_map<const model*, int>& known) const;
  void forEachTop(const std::function<void(const model_assembly&)>& visit) const;
  const IString& fileOf(external_shape* shape) const;
  void addTo(Parts& parts, external_shape* shape) const;
  void removeFrom(std::optional<Parts>& parts, external_shape* shape) const;
  Parts& getParts() const;

  std::vector<Parent> m_parents;  // the latest one last
  const model* m_parent = nullptr;
  mutable krRTB::SignalArg<const model*> m_endSignal;
  krRTB::SignalClient m_client;
  std::shared_ptr<char> m_size = std::make_shared<char>();  // its owners are counted

  mutable kr::unordered_map<external_shape*, IString> m_shown;  // with its file, if that is known
  mutable std::optional<Parts> m_parts;                         // made when it is needed
};

}  // namespace krModelDefn
