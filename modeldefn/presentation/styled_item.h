#pragma once

#include "modelbase/texture/bitmap_texture.h"
#include "modeldefn/presentation/presentation_assignment.h"

namespace krModelDefn {

// Says something about an entity without keeping it alive, and passes its changes on.
class presenting_item : public representation_item {
 public:
  const entity* getItem() const { return m_item; }  // null after the entity's end

 protected:
  explicit presenting_item(const entity* item);

 private:
  void itemDestroyed(entity*);

  const entity* m_item;
};

// Gives an entity and all below it styles, or hides them. Of several styles the outermost wins: a
// steel grip in a door that is painted red is red, unless the door's item has an override for the
// grip. The plain assignment, if there is one, is the first. In the scene graph each shape's node
// has the style that won. Only those of external models don't, as all instances share them: ask a
// traversal for getSurfaceLooks().
class styled_item : public presenting_item {
 public:
  using Style = kr::Reference<presentation_style_assignment>;

  explicit styled_item(const entity* item) : presenting_item(item) {}
  ~styled_item() override;

  bool getVisible() const { return m_visible; }
  void setVisible(bool visible);

  int getNumStyles() const { return m_styles.size(); }
  presentation_style_assignment* getStyle(int i) const { return m_styles[i].get(); }
  // A second plain assignment is merged with the first into a new one; neither is changed.
  void addStyle(const Style& style);

  // An override takes this item's place below the entity that it names, such as one instance. One
  // that names a face has no effect: a plain item of the face wins over all others.
  int getNumOverrides() const { return m_overrides.size(); }
  styled_item* getOverride(int i) const { return m_overrides[i].get(); }
  const kr::Reference<styled_item>& addOverride(const entity* item, const Style& style);
  bool isOverride() const { return m_overridden; }
  styled_item* getOverRiddenStyle() const { return m_overridden; }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  part_list<presentation_style_assignment, forwarding::appearance> m_styles;
  part_list<styled_item> m_overrides;
  styled_item* m_overridden = nullptr;
  bool m_visible = true;
};

class textured_item : public presenting_item {
 public:
  explicit textured_item(const entity* item) : presenting_item(item) {}

  bitmap_texture* getTexture() const { return m_texture.get(); }
  void addTexture(const kr::Reference<bitmap_texture>& texture) {  // in place of the one it had
    m_texture.set(*this, texture);
    sendChange(appearance_changed);
  }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  appearance_part<bitmap_texture> m_texture;
};

}  // namespace krModelDefn
