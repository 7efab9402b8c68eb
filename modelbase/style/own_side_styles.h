#pragma once

#include "kr/unordered_map.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {

class model_style;

// Side styles for a model that copied the materials of another. An object serves one walk over what
// shows them.
class own_side_styles {
 public:
  explicit own_side_styles(model_style& target) : m_target(target) {}

  // The style itself, or one copy of it for all who ask, in which the model's materials stand for
  // the originals. Null for null.
  kr::Reference<surface_side_style> get(const kr::Reference<surface_side_style>& style);

 private:
  using Style = kr::Reference<surface_side_style>;

  model_style& m_target;
  kr::unordered_map<Style, Style> m_copies;
};

}  // namespace krModelDefn
