/*
 * Keeps track of which models show which others as external models, from both ends: m_parents has
 * the models above with the shapes that show this one, m_shown the shapes through which this one
 * shows others. addPlace and removePlace keep the two in step and choose one parent among several.
 * A model at the top can also hold an index, m_parts, of all that lies below it by file. It is
 * made when first asked for, updated or dropped as places come and go, and used by findPart and
 * joinParts.
 */
#include "modelbase/model/model_assembly.h"

#include <algorithm>
#include <utility>

#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"

namespace krModelDefn {

using krString::IString;

namespace {

// How many models the longest chain from one on has. Each is asked once, as many may share a part.
template <class NextOf>
int countLevels(const model& from, const NextOf& nextOf,
                kr::unordered_map<const model*, int>& known) {
  // The entry goes in with 1 before the search goes on, so a model met again gives its number
  // instead of being walked anew. A chain of three models gives 3 for the first, 2 for the second
  // and 1 for the last.
  const auto [entry, isNew] = known.insert(&from, 1);
  if (!isNew) return entry.value();
  int levels = 1;
  nextOf(from.assembly, [&](const model& next) {
    levels = std::max(levels, 1 + countLevels(next, nextOf, known));
  });
  // Looked up again, as the calls in between may have added entries and moved this one.
  return known[&from] = levels;
}

// What was edited counts most, then what is as the file.
std::pair<bool, bool> newnessOf(const external_shape* shape) {
  // Pairs compare by their first member, then by the second: an edited shape that is out of date,
  // {true, false}, beats an unedited one that is up to date, {false, true}.
  return {shape->isEdited(), !shape->isOutOfDate()};
}

}  // namespace

model_assembly::model_assembly() = default;
model_assembly::~model_assembly() = default;

// The destructor of model calls this first, while the other aspects are still there for parentEnds
// in the models below. The index goes before the signal, so that removeFrom has nothing to update
// here.
void model_assembly::end() {
  m_parts.reset();
  m_endSignal.send(m_owner);
}

// ---- Parents

const model* model_assembly::getRoot() const {
  // The walk ends, since chooseParent accepts no parent whose own chain leads back to the model.
  const model* root = m_owner;
  while (root->assembly.m_parent) root = root->assembly.m_parent;
  return root;
}

const std::shared_ptr<char>& model_assembly::sizeOf(const model* root) {
  return root->assembly.m_size;
}

std::vector<external_shape*> model_assembly::getPlaces() const {
  std::vector<external_shape*> places;
  for (const Parent& entry : m_parents)
    for (external_shape* const shape : entry.shapes) places.push_back(shape);
  return places;
}

// Without a shape, as from setModelParent, the parent is a mere stand-by. At most one such entry
// exists, and the next call with a parent takes it out.
void model_assembly::addPlace(const model* parent, external_shape* shape) {
  if (!parent) return;
  const auto isUnplaced = [](const Parent& entry) { return entry.shapes.isEmpty(); };
  const auto unplaced = std::ranges::find_if(m_parents, isUnplaced);
  if (unplaced != m_parents.end()) eraseParent(unplaced);

  // Fetched after the erasing, which moves elements of m_parents and would spoil the reference.
  Parent& entry = parentEntry(parent);
  if (shape) {
    entry.shapes.insert(shape);
    // With a model above it, this one is no longer a top, and nobody would keep its index up to
    // date.
    m_parts.reset();
    parent->assembly.m_shown.insert(shape);
    parent->assembly.forEachTop([&](const model_assembly& top) {
      if (top.m_parts) parent->assembly.addTo(*top.m_parts, shape);
    });
  }
  chooseParent();
}

// As the latest one.
model_assembly::Parent& model_assembly::parentEntry(const model* parent) {
  const auto known = std::ranges::find(m_parents, parent, &Parent::parent);
  if (known != m_parents.end()) {
    // Moves the entry to the end and keeps the order of the others: a, b, c becomes b, c, a when a
    // is placed again. chooseParent searches from the end.
    std::rotate(known, known + 1, m_parents.end());
  } else {
    krRTB::Connection* const end = parent->assembly.m_endSignal.addCallback(
        new krRTB::MemberFunction(this, &model_assembly::parentEnds), m_client);
    m_parents.push_back({parent, {}, end});
  }
  return m_parents.back();
}

void model_assembly::removePlace(const model* parent, external_shape* shape) {
  const auto entry = std::ranges::find(m_parents, parent, &Parent::parent);
  if (entry == m_parents.end() || !entry->shapes.contains(shape)) return;
  // The index comes first: removeFrom asks fileOf, which would put the shape back into m_shown if
  // it had been erased already.
  parent->assembly.forEachTop(
      [&](const model_assembly& top) { parent->assembly.removeFrom(top.m_parts, shape); });
  parent->assembly.m_shown.eraseMatching(shape);
  entry->shapes.eraseMatching(shape);
  if (entry->shapes.isEmpty()) eraseParent(entry);
  chooseParent();
}

void model_assembly::eraseParent(std::vector<Parent>::iterator entry) {
  entry->parent->assembly.m_endSignal.disconnect(entry->end);
  m_parents.erase(entry);
}

void model_assembly::parentEnds(const model* parent) {
  const auto entry = std::ranges::find(m_parents, parent, &Parent::parent);
  if (entry == m_parents.end()) return;
  // A copy, as the calls below may change the entry's set or erase the entry.
  const kr::unordered_set<external_shape*> shapes = entry->shapes;
  // No shape will take such an entry out, so it is done here.
  if (shapes.isEmpty()) {
    eraseParent(entry);
    chooseParent();
  }
  for (external_shape* const shape : shapes) shape->belongsToModel(nullptr);
}

// The latest one, but none that is itself below this model.
void model_assembly::chooseParent() {
  // Follows the chosen parents upwards. If A shows B and B then shows A, the way from B leads to
  // A, so A passes B over and stays the root.
  const auto isBelow = [&](const Parent& known) {
    const model* above = known.parent;
    while (above && above != m_owner) above = above->assembly.m_parent;
    return above == m_owner;
  };
  const auto latest = std::find_if_not(m_parents.rbegin(), m_parents.rend(), isBelow);
  const model* const chosen = latest == m_parents.rend() ? nullptr : latest->parent;
  if (chosen == m_parent) return;
  m_parent = chosen;
  m_size = chosen ? sizeOf(chosen->assembly.getRoot()) : std::make_shared<char>();
}

int model_assembly::countLevelsAbove(kr::unordered_map<const model*, int>& known) const {
  const auto forEachParent = [](const model_assembly& assembly, const auto& visit) {
    for (const Parent& entry : assembly.m_parents) visit(*entry.parent);
  };
  return countLevels(*m_owner, forEachParent, known);
}

bool model_assembly::mayShow(const model& part) const {
  const auto forEachPart = [](const model_assembly& assembly, const auto& visit) {
    for (const auto& [shape, file] : assembly.m_shown) visit(*shape->getModel());
  };
  kr::unordered_map<const model*, int> above, below;
  // Both counts include their own model, so the sum is the longest chain through the new link: 2
  // levels down to this model and 2 from the part on make 4.
  const int levels = countLevelsAbove(above) + countLevels(part, forEachPart, below);
  // The map above holds this model and all those over it, so a part among them would close a ring.
  return !above.contains(&part) && levels <= kMostLevels;
}

// ---- Parts

// All that a model is below and that no other one shows.
void model_assembly::forEachTop(const std::function<void(const model_assembly&)>& visit) const {
  kr::vector<const model_assembly*> above = {this};
  kr::unordered_set<const model_assembly*> known = {this};
  // The list grows during the loop, hence the index instead of an iterator. The set lets a model
  // in once, however many ways lead up to it.
  for (int i = 0; i < above.size(); ++i) {
    bool isTop = true;
    for (const Parent& entry : above[i]->m_parents) {
      if (entry.shapes.isEmpty()) continue;
      isTop = false;
      if (known.insert(&entry.parent->assembly).second) above.append(&entry.parent->assembly);
    }
    if (isTop) visit(*above[i]);
  }
}

const IString& model_assembly::fileOf(external_shape* shape) const {
  // An empty path means that it hasn't been looked up yet. The brackets add an entry for an
  // unknown shape, so the shape should be in m_shown.
  IString& file = m_shown[shape];
  if (file.isEmpty()) file = shape->getFile().sourcePath();
  return file;
}

void model_assembly::addTo(Parts& parts, external_shape* shape) const {
  const model* const part = shape->getModel();
  std::vector<external_shape*>& places = parts.places[fileOf(shape)];
  // Comparing with the last place is enough: where a file has two models, some neighbours in the
  // list differ.
  if (!places.empty() && places.back()->getModel() != part) parts.doubtful.push_back(fileOf(shape));
  places.push_back(shape);
  // What a part shows is entered with its first place and not again for further ones.
  if (++parts.numPlaces[part] > 1) return;
  for (const auto& [inner, file] : part->assembly.m_shown) part->assembly.addTo(parts, inner);
}

// What lies below the part may still be shown elsewhere, so all are looked up anew then.
void model_assembly::removeFrom(std::optional<Parts>& parts, external_shape* shape) const {
  if (!parts) return;
  const model* const part = shape->getModel();
  if (!part->assembly.m_shown.isEmpty()) return parts.reset();
  const auto places = parts->places.find(fileOf(shape));
  std::erase(places.value(), shape);
  // findPart takes the last place of any list it finds, so no empty one may stay.
  if (places.value().empty()) parts->places.erase(places);
  if (--parts->numPlaces[part] == 0) parts->numPlaces.eraseMatching(part);
}

model_assembly::Parts& model_assembly::getParts() const {
  if (!m_parts) {
    m_parts.emplace();
    for (const auto& [shape, file] : m_shown) addTo(*m_parts, shape);
  }
  return *m_parts;
}

model* model_assembly::findPart(const IString& file) const {
  model* part = nullptr;
  forEachTop([&](const model_assembly& top) {
    // forEachTop can't be stopped early, so the tops after the first hit are passed by.
    if (part) return;
    const auto& places = top.getParts().places;
    if (const auto found = places.find(file); found != places.end())
      part = found.value().back()->getModel();
  });
  return part;
}

void model_assembly::forgetFiles() const {
  for (auto&& [shape, file] : m_shown) file = IString();
  // The indexes are keyed by the old paths, and removeFrom would look under the new ones.
  forEachTop([](const model_assembly& top) { top.m_parts.reset(); });
}

void model_assembly::joinParts() {
  // Collected first and shown later, since show() may alter the lists being walked. The references
  // keep shapes and models alive until then.
  std::vector<std::pair<kr::Reference<external_shape>, kr::Reference<model>>> replaced;
  forEachTop([&](const model_assembly& top) {
    for (const IString& file : top.getParts().doubtful) {
      const auto found = top.getParts().places.find(file);
      // removeFrom leaves the file among the doubtful ones even when its last place has gone.
      if (found == top.getParts().places.end()) continue;
      // Among equals the place entered first wins. Edited shapes keep their own model, whatever is
      // chosen here.
      external_shape* const newest = *std::ranges::max_element(found.value(), {}, newnessOf);
      for (external_shape* const shape : found.value())
        if (shape->getModel() != newest->getModel() && !shape->isEdited())
          replaced.emplace_back(shape, newest->getModel());
    }
  });
  // Asked for each shape in its turn, as the replacements before it may have changed the levels.
  for (const auto& [shape, newest] : replaced)
    if (shape->getOwner()->assembly.mayShow(*newest)) shape->show(newest);
}

}  // namespace krModelDefn
