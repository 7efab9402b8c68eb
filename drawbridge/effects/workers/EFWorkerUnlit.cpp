/*
 * Sets up materials that take no light and leaves their graph to EFWorkerLumiVist. createData
 * turns the endings in the material's type into overriding parameters, sets the sources of light,
 * reflection and bump to "none", and hands these to the base class. The request for the graphic
 * scheme comes from EFWorker instead, with the shadow setting added.
 */
#include "drawbridge/effects/workers/EFWorkerUnlit.h"

namespace krDrawBridge {
using krSupport::Parameter;

bool EFWorkerUnlit::accepts(const IString& type) const { return isUnlitType(type); }

DataRef EFWorkerUnlit::createData(AppearanceRef appearance, int layer, ParametersRef) {
  // The first ending that is found for a channel holds.
  static constexpr struct {
    const char16_t *ending, *channel, *name, *value;
  } kEndings[] = {{u"_DT", u"diffuse", u"Source", u"texture"},
                  {u"_DC", u"diffuse", u"Source", u"color"},
                  {u"_OT", u"transparency", u"Source", u"texture"},
                  {u"_OC", u"transparency", u"Source", u"color"},
                  {u"_OA", u"transparency", u"Source", u"alpha"},
                  {u"_AT", u"occlusion", u"Source", u"texture"},
                  {u"_AC", u"occlusion", u"Source", u"color"},
                  {u"_AS", u"occlusion", u"Enable", u"false"}};
  const auto base = appearance->getMaterial();
  const IString type = base ? base->getType() : IString();
  const ParametersRef overrides = new krSupport::ValueParameterGroup(u"Overrides", u"", u"");
  std::u16string_view decided;
  // A type with "_DT_OA" gives diffuseSource "texture" and transparencySource "alpha". Only the
  // last decided channel is remembered, so the rows of one channel must stay next to each other.
  for (const auto& row : kEndings) {
    if (decided == row.channel || viewOf(type).find(row.ending) == std::u16string_view::npos)
      continue;
    decided = row.channel;
    overrides->createParameter(IString(row.channel) + row.name, Parameter::kString, row.value);
  }
  for (const char16_t* name :
       {u"diffuseIBL", u"diffuseLight", u"specularIBL", u"specularLight", u"specularSource",
        u"specular2Source", u"reflectSource", u"bumpSource"})
    overrides->createParameter(name, Parameter::kString, u"none");
  // Overrides given by the caller are ignored; these take their place.
  return EFWorkerLumiVist::createData(appearance, layer, overrides);
}

SchemeDataRef EFWorkerUnlit::createGraphicSchemeData(AppearanceRef appearance) {
  const SchemeDataRef request = EFWorker::createGraphicSchemeData(appearance);
  request->setUseShadows(shadowReceiveCode(request->getParameters()) != code::kNone);
  return request;
}

}  // namespace krDrawBridge
