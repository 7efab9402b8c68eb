/*
 * Replaces a side style by a copy when the target model has its own shader for it.
 */
#include "modelbase/style/own_side_styles.h"

#include "modelbase/model/model_style.h"

namespace krModelDefn {

kr::Reference<surface_side_style> own_side_styles::get(const Style& style) {
  layered_shader* const shader = style ? style->getLayeredShader() : nullptr;
  layered_shader* const own = m_target.getOwnShader(shader);
  // Nothing to replace, so the style stays shared and is not entered in the map.
  if (own == shader) return style;
  Style& copy = m_copies[style];
  if (!copy) copy = style->copyWith(own);
  return copy;
}

}  // namespace krModelDefn
