// What the host tells and asks the movie of the viewer's overlay.
#include <cstdarg>

#include "QVR/Text.h"
#include "krUtil/text.h"
#include "viewing/viewer/VFxOverlay.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {

using krString::IString;

void Viewer::setVectrixUISize(int width, int height) {
  Display::setVectrixUISize(width, height);
  if (m_overlay) m_overlay->setUISize(width, height);
}

void Viewer::handlerSetVariableDouble(const IString& name, double value) {
  if (m_overlay) m_overlay->setVariableDouble(name, value);
}

double Viewer::handlerGetVariableDouble(const IString& name) {
  return m_overlay ? m_overlay->getVariableDouble(name) : 0;
}

void Viewer::handlerSetVariableString(const IString& name, const IString& value) {
  if (m_overlay) m_overlay->setVariableString(name, value);
}

IString Viewer::handlerGetVariableString(const IString& name) {
  return m_overlay ? m_overlay->getVariableString(name) : IString();
}

void Viewer::handlerSetVariableStringVector(const IString& name,
                                            const kr::vector<IString>& values) {
  if (m_overlay) m_overlay->setVariableStringVector(name, values);
}

bool Viewer::handlerInvoke(const IString& name, const char* format, ...) {
  if (!m_overlay) return true;
  std::va_list arguments;
  va_start(arguments, format);
  const bool answer = m_overlay->invoke(name, format, arguments);
  va_end(arguments);
  return answer;
}

int Viewer::handlerSetFromExternalData(const IString& variable,
                                       krSupport::ExternalDataAccess::DataType type,
                                       const IString& field, int count, bool force) {
  using GroupList = krSupport::ListExternalData<kr::Reference<krSupport::ParameterGroup>>;
  const auto data = krSupport::ExternalDataAccess::instance().getData(type);
  if (!data || !(force || data->isUnsynchronized())) return count;
  data->synchronize();
  const auto* list = dynamic_cast<const GroupList*>(data.get());
  if (!list) return count;

  if (count < 0 || count > list->getCount()) count = list->getCount();
  kr::vector<IString> values;
  for (int i = 0; i < count; ++i) {
    const auto& item = list->getElement(i);
    const auto parameter = item ? item->getParameterByName(field) : nullptr;
    values.append(parameter ? parameter->getValueAsString() : IString());
  }
  handlerSetVariableStringVector(variable, values);
  return count;
}

float Viewer::CalculateTextExtent(const IString& text, const IString& font, float size) {
  if (text.isEmpty()) return 0;
  const AutoPtr<QVR::Text::SimpleTextNode> node = new QVR::Text::SimpleTextNode;
  QVR::Text::TextStyle style = node->DefaultTextStyle();
  style.FontName(font.asWChar());
  style.CharacterHeight(size);
  node->DefaultTextStyle(style);
  node->TextData(krUtil::escapeMarkupText(text).asWChar());

  QVR::Text::TextMetrics* metrics = node->Metrics();
  if (!metrics) return 0;
  QVR::Text::Box2 line;
  const bool hasLine = metrics->LineExtent(0, line);
  metrics->Release();
  return hasLine ? float(line.mMax.x - line.mMin.x) : 0;
}

}  // namespace krViewing
