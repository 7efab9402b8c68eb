/*
 * Times `applyXML` on a group of 200 parameters against a bare libxml2 parse of the same text,
 * which `asXML` writes once before the timing starts.
 */
#include <libxml/parser.h>

#include "support/parameters/ParameterConstants.h"
#include "support/parameters/ValueParameterGroup.h"
#include "tools/Compare.h"

using namespace krSupport;

// The peer only parses the text and frees its tree.
int main() {
  const kr::Reference group(new ValueParameterGroup(u"Paint", u"material", u"SolidTechnique"));
  for (int i = 0; i < 200; ++i) {
    // Odd indices become kDouble3 and even ones kString, 100 of each.
    group->createParameter(ParameterConstants::instance()[i],
                           i % 2 ? Parameter::kDouble3 : Parameter::kString, u"0.25 0.125 1");
  }
  const krString::IString text = group->asXML();
  bench::compare(
      "applyXML, 200 parameters", 1.14, [&] { group->applyXML(text); },
      [&] { xmlFreeDoc(xmlReadMemory(text.asUTF8(), text.length(), nullptr, nullptr, 0)); }, 200);
}
