#include "support/environment/DynamicTextures.h"

namespace krSupport {
namespace {

DynTextureManagerHandler* sManager = nullptr;

}  // namespace

void DynamicTextures::setManager(DynTextureManagerHandler* manager) { sManager = manager; }
DynTextureManagerHandler* DynamicTextures::getManager() { return sManager; }

bool DynamicTextures::create(const IString& name, int width, int height) {
  return sManager && sManager->create(name, width, height);
}

bool DynamicTextures::createWithFormat(const IString& name, int width, int height, int format) {
  return sManager && sManager->createWithFormat(name, width, height, format);
}

bool DynamicTextures::set(const IString& name, const VoidPointer& pixels) {
  return sManager && sManager->set(name, pixels);
}

bool DynamicTextures::modified(const IString& name) { return sManager && sManager->modified(name); }

VoidPointer DynamicTextures::get(const IString& name) {
  return sManager ? sManager->get(name) : VoidPointer();
}

bool DynamicTextures::isBound(const IString& name) const {
  return sManager && sManager->isBound(name);
}

bool DynamicTextures::areAnyBound() const { return sManager && sManager->areAnyBound(); }

bool DynamicTextures::isModified(const IString& name) const {
  return sManager && sManager->isModified(name);
}

bool DynamicTextures::areAnyModified() const { return sManager && sManager->areAnyModified(); }

bool DynamicTextureCreators::addCreator(const IString& name, DynamicTextureCreator* creator) {
  return m_creators.insert(name, creator).second;
}

bool DynamicTextureCreators::removeCreator(const IString& name, bool deleteCreator) {
  DynamicTextureCreator* creator = getCreator(name);
  const bool removed = m_creators.eraseMatching(name) > 0;  // first: the name may be the creator's
  if (deleteCreator) delete creator;
  return removed;
}

DynamicTextureCreator* DynamicTextureCreators::getCreator(const IString& name) const {
  const auto found = m_creators.find(name);
  return found == m_creators.end() ? nullptr : found.value();
}

bool DynamicTextureCreators::load(const IString& name) {
  DynamicTextureCreator* creator = getCreator(name);
  return creator && creator->load();
}

bool DynamicTextureCreators::start(const IString& name) {
  DynamicTextureCreator* creator = getCreator(name);
  return creator && creator->start();
}

bool DynamicTextureCreators::show(const IString& name, bool on) {
  DynamicTextureCreator* creator = getCreator(name);
  return creator && creator->show(on);
}

VoidPointer DynamicTextureCreators::texture(const IString& name) {
  DynamicTextureCreator* creator = getCreator(name);
  return creator ? creator->texture() : VoidPointer();
}

int DynamicTextureCreators::width(const IString& name) {
  DynamicTextureCreator* creator = getCreator(name);
  return creator ? creator->width() : -1;
}

int DynamicTextureCreators::height(const IString& name) {
  DynamicTextureCreator* creator = getCreator(name);
  return creator ? creator->height() : -1;
}

}  // namespace krSupport
