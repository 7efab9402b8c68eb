#include "platform/graphics/fragments/Program.h"

#include <unordered_map>
#include <unordered_set>

#include "platform/graphics/fragments/Inputs.h"

namespace QVR::Devices {

int slotCount(const AParameter& parameter) {
  const int elements = std::max(int(parameter.Count()), 1);
  switch (parameter.Type()) {
    case AParameter::kBool:
    case AParameter::kInt:
    case AParameter::kFloat:
    case AParameter::kFloat2:
    case AParameter::kFloat3:
    case AParameter::kFloat4:
      return elements;
    case AParameter::kMatrix:
    case AParameter::kAffineMatrix:
      return 4 * elements;
    default:
      return 0;
  }
}

// One element has as many floats as its type; each starts a new slot.
void writeSlots(const AParameter& parameter, float* slots) {
  const int count = slotCount(parameter);
  if (!count) return;
  const float* numbers = parameter.Numbers();
  const int given = parameter.NumberCount();
  const int type = parameter.Type();
  const bool isMatrix = type == AParameter::kMatrix || type == AParameter::kAffineMatrix;
  const int width = isMatrix ? 4 : std::max(type - AParameter::kFloat + 1, 1);
  static const mat4<float> identity;
  if (isMatrix && !parameter.IsSet()) numbers = identity.m;
  for (int i = 0; i < count; ++i)
    for (int k = 0; k < 4; ++k)
      slots[4 * i + k] = k < width && i * width + k < given ? numbers[i * width + k] : 0;
}

namespace {

class Hash {
 public:
  void Add(std::uint64_t value) {
    for (int i = 0; i < 8; ++i) AddByte(value >> 8 * i);
  }
  void Add(const char* text) {
    for (; *text; ++text) AddByte(*text);
    AddByte(0);
  }
  void Add(const UString* text) { Add(std::uint64_t(reinterpret_cast<std::uintptr_t>(text))); }
  std::uint64_t mValue = 0xcbf29ce484222325;

 private:
  void AddByte(unsigned char byte) { mValue = (mValue ^ byte) * 0x100000001b3; }
};

// Numbers the fragments in the order of the walk, so that a connection is a number too.
class StructureWalk {
 public:
  void Visit(AFragment* fragment) {
    const auto [place, isNew] = mNumbers.emplace(fragment, mNumbers.size());
    mHash.Add(place->second);
    if (!isNew || !fragment) return;
    mHash.Add(std::uint64_t(fragment->FragmentType()));
    if (auto* shade = dynamic_cast<ShadeFragment*>(fragment))
      for (int i = 0; i < shade->ImplementationCount(); ++i)
        mHash.Add(shade->Implementation(i)->Source(0));
    for (int i = 0; i < fragment->InputCount(); ++i) AddInput(*fragment, *fragment->Input(i));
    for (int i = 0; i < fragment->OutputCount(); ++i) {
      OutParameter* inner = innerOutput(fragment->Output(i));
      if (inner == fragment->Output(i)) continue;
      mHash.Add(inner->Name());
      Visit(inner->ParentFragment());
    }
  }
  Hash mHash;

 private:
  void AddInput(const AFragment& fragment, const InParameter& input) {
    mHash.Add(input.Name());
    mHash.Add(std::uint64_t(input.Type()) | std::uint64_t(input.Count()) << 8 |
              std::uint64_t(input.IsNotSharableParam()) << 40);
    mHash.Add(input.Semantic());
    if (isStructureInput(fragment, input)) {
      mHash.Add(std::uint64_t(input.AsInt()));
      if (input.AsString()) mHash.Add(Intern(input.AsString()->String()));
    }
    if (OutParameter* source = input.Connection()) {
      mHash.Add(source->Name());
      Visit(source->ParentFragment());
    }
  }
  std::unordered_map<AFragment*, std::uint64_t> mNumbers;
};

// Runs through the open inputs that end in a parameter or a vertex value, once for each name that
// inputs share.
class ShapeBuilder {
 public:
  explicit ShapeBuilder(EffectShape& shape) : mShape(shape) {}

  void Add(AFragment* fragment) {
    for (AFragment* f = fragment; f; f = f->Graph())
      if (!mSeen.insert(f).second) return;  // it is part of what is there already
    if (!fragment) return;
    Visit(fragment);
  }

 private:
  void Visit(AFragment* fragment) {
    for (int i = 0; i < fragment->InputCount(); ++i) {
      InParameter* input = fragment->Input(i);
      if (OutParameter* source = input->Connection()) {
        if (mSeen.insert(source->ParentFragment()).second) Visit(source->ParentFragment());
        continue;
      }
      if (isStructureInput(*fragment, *input)) continue;
      if (const Origin origin = originOf(*input); origin == Origin::kParameter)
        AddParameter(input);
      else if (origin == Origin::kVertex && mVertexValues.insert(input->Name()).second)
        mShape.vertexValues.push_back(input->Name());
    }
  }

  void AddParameter(InParameter* input) {
    if (!input->IsNotSharableParam())
      for (auto& parameter : mShape.parameters)
        if (parameter.input->Name() == input->Name() && !parameter.input->IsNotSharableParam() &&
            parameter.input->Type() == input->Type()) {
          parameter.sameAs.push_back(input);
          return;
        }
    mShape.parameters.push_back({input, {}, mSlots});
    mSlots += slotCount(*input);
  }

  EffectShape& mShape;
  int mSlots = 0;
  std::unordered_set<AFragment*> mSeen;
  std::unordered_set<UString*> mVertexValues;
};

}  // namespace

int lightSlotOf(const AParameter& input, int owner) {
  if (owner < 3) return -1;
  const int slot = lightSlotOf(input);
  const bool isShadower = (owner - 3) % 2 == 1;
  return isShadower && slot != SchemeShape::kShadowMatrix ? -1 : slot;
}

int lightSlotOf(const AParameter& input) {
  static UString* const names[] = {Intern(u"color"),
                                   Intern(u"specularColor"),
                                   Intern(u"position"),
                                   Intern(u"direction"),
                                   Intern(u"attenuation"),
                                   Intern(u"coneCosIO"),
                                   Intern(u"shadowMapTransform")};
  for (int i = 0; i < 7; ++i)
    if (input.FirstName() == names[i] || input.Name() == names[i]) return i;
  return -1;
}

std::uint64_t structureKey(AFragment* fragment) {
  StructureWalk walk;
  walk.Visit(fragment);
  return walk.mHash.mValue;
}

EffectShape EffectShape::of(AFragment* pixel, AFragment* normal, AFragment* gloss) {
  EffectShape shape;
  shape.pixel = pixel;
  shape.root = pixel ? pixel->Output(0) : nullptr;
  shape.normal = normal;
  shape.gloss = gloss;
  ShapeBuilder builder(shape);
  for (AFragment* fragment : {pixel, normal, gloss}) builder.Add(fragment);
  return shape;
}

void SchemeShape::finish() {
  static UString* const shadowMap = Intern(u"shadowMap");
  static UString* const gloss = Intern(u"gloss");
  values.clear();
  slots = 0;
  Hash hash;
  hash.Add(std::uint64_t(room));
  hash.Add(std::uint64_t(hasFirst));
  const auto add = [&](int owner, AFragment* fragment) {
    hash.Add(fragment ? structureKey(fragment) : 0);
    if (!fragment) return;
    for (int i = 0; i < fragment->InputCount(); ++i) {
      InParameter* input = fragment->Input(i);
      if (input->Connection() || originOf(*input) != Origin::kParameter) continue;
      if (input->Name() == gloss || lightSlotOf(*input, owner) >= 0) continue;
      const bool isShadowMap = owner >= 3 && input->FirstName() == shadowMap;
      values.push_back({owner, isShadowMap ? -1 : i, input, slots});
      slots += slotCount(*input);
    }
  };
  for (int i = 0; i < 3; ++i) add(i, environment[i]);
  for (std::size_t k = 0; k < kinds.size(); ++k) {
    add(3 + 2 * int(k), kinds[k].light);
    add(4 + 2 * int(k), kinds[k].shadower);
    hash.Add(std::uint64_t(kinds[k].single));
  }
  key = hash.mValue;
}

}  // namespace QVR::Devices
