/*
 * Reads render commands given as words and carries them out. Insert turns each command into a
 * member function and parsed words; Run first links the If blocks and then steps through the list,
 * with mNext naming the command that follows. Commands work together through named locals, which
 * hold a target, a render list, a state setter or an effect, and through the current renderer,
 * camera and bound targets. Words are resolved while running, by way of the fragment's parameters,
 * the locals and the interpreter. Targets, lists and the current choices are dropped at the end of
 * a run.
 */
#include "platform/graphics/scripts/Script.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "krPicture/Text.h"
#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Library.h"

namespace QVR::Graphics {
namespace {

// Names that stand for a number.
const std::pair<UString*, int> kConstants[] = {
    {Intern(u"true"), 1},
    {Intern(u"false"), 0},
    {Intern(u"ECullNone"), kCullNone},
    {Intern(u"EFillWireFrame"), kFillWireFrame},
    {Intern(u"LessEqual"), kLessEqual},
    {Intern(u"Greater"), kGreater},
    {Intern(u"SourceAlpha"), kBlendSourceAlpha},
    {Intern(u"InvSourceAlpha"), kBlendInvSourceAlpha},
    {Intern(u"EFORMAT_R16G16B16A16_FLOAT"), kFormatRGBA16F},
    {Intern(u"EFORMAT_R16G16_FLOAT"), kFormatRG16F},
};

using StateFunction = void (*)(StateSetter& setter, int value, int target);
// The last argument is the index of a colour target. It matters to the blend entries; the others
// ignore it.
const std::pair<UString*, StateFunction> kStates[] = {
    {Intern(u"CullMode"), [](StateSetter& s, int v, int) { s.CullMode(ECullMode(v)); }},
    {Intern(u"FillMode"), [](StateSetter& s, int v, int) { s.FillMode(EFillMode(v)); }},
    {Intern(u"ScissorEnable"), [](StateSetter& s, int v, int) { s.ScissorEnable(v); }},
    {Intern(u"DepthEnable"), [](StateSetter& s, int v, int) { s.DepthEnable(v); }},
    {Intern(u"DepthWriteEnable"), [](StateSetter& s, int v, int) { s.DepthWriteEnable(v); }},
    {Intern(u"DepthFunction"), [](StateSetter& s, int v, int) { s.DepthFunction(ECompare(v)); }},
    {Intern(u"SetBlendEnable"), [](StateSetter& s, int v, int i) { s.BlendEnable(v, i); }},
    {Intern(u"SourceBlend"), [](StateSetter& s, int v, int i) { s.SourceBlend(EBlend(v), i); }},
    {Intern(u"DestinationBlend"),
     [](StateSetter& s, int v, int i) { s.DestinationBlend(EBlend(v), i); }},
    {Intern(u"AlphaDestinationBlend"),
     [](StateSetter& s, int v, int i) { s.AlphaDestinationBlend(EBlend(v), i); }},
};

template <class Table>
auto find(const Table& table, UString* name) {
  // Names are compared as pointers, so both sides must come from Intern.
  return std::find_if(std::begin(table), std::end(table),
                      [&](const auto& entry) { return entry.first == name; });
}

// Up to four numbers with commas between them; 0 for any other text.
int readNumbers(const std::u16string& text, float (&numbers)[4]) {
  const std::string narrow = krPicture::toUtf8(text);
  const char *at = narrow.data(), *const end = at + narrow.size();
  // The step of the loop skips the comma that at was left on. "0.5, 1" gives 2 numbers. "1," fails
  // because no number follows, and "1,2,3,4,5" leaves the loop after the fourth and gives 0.
  for (int count = 0; count < 4; ++at) {
    while (at < end && *at == ' ') ++at;
    const auto [next, error] = std::from_chars(at, end, numbers[count++]);
    if (error != std::errc()) return 0;
    if (next == end) return count;
    // Only a comma may follow a number, so "1 " or "2x" is no number at all but an ordinary word.
    if (*next != ',') return 0;
    at = next;
  }
  return 0;
}

}  // namespace

// A place past the end gives an empty word, which lets commands read optional words without
// checking how many there are.
const Script::Word& Script::Command::operator[](std::size_t i) const {
  static const Word empty;
  return i < words.size() ? words[i] : empty;
}

// Sorts a word by its beginning: "@" marks a parameter of the fragment, "::" an argument of the
// interpreter, and the rest are names or numbers. "@final.size" becomes the parameter "final" with
// the property kSize.
Script::Word Script::Read(const std::u16string& text) {
  static const std::pair<std::u16string_view, Property> properties[] = {
      {u".size", kSize},
      {u".format", kFormat},
      {u".NumMSAASamples", kSamples},
      {u".ViewMatrix", kViewMatrix},
      {u".ProjectionMatrix", kProjectionMatrix}};
  Word word;
  // A pair of single quotes is a place left empty on purpose, so that later words keep their
  // positions.
  if (text.empty() || text == u"''") return word;
  if (text.starts_with(u"@")) {
    word.kind = Word::kParameter;
    std::u16string name = text.substr(1);
    for (const auto& [end, property] : properties)
      if (name.ends_with(end)) {
        word.property = property;
        name.resize(name.size() - end.size());
        break;
      }
    word.name = Intern(name.c_str());
    return word;
  }
  // A number is also a kName and keeps its text as the name: "1" has count 1 and the name "1".
  // Whoever wants numbers must therefore look at the count first.
  word.kind = text.starts_with(u"::") ? Word::kArgument : Word::kName;
  word.name = Intern(text.c_str());
  if (const auto constant = find(kConstants, word.name); constant != std::end(kConstants)) {
    word.numbers[0] = float(constant->second);
    word.count = 1;
  } else {
    word.count = readNumbers(text, word.numbers);
  }
  return word;
}

// Parses a command and puts it at the given place. Empty commands are ignored. The whole line is
// kept for messages and for Remove.
void Script::Insert(int place, const std::vector<std::u16string>& words) {
  static const std::pair<UString*, void (Script::*)(const Command&)> commands[] = {
      {Intern(u"If"), &Script::If},
      {Intern(u"Else"), &Script::Else},
      {Intern(u"EndIf"), &Script::EndIf},
      {Intern(u"SetRenderer"), &Script::SetRenderer},
      {Intern(u"SetRenderParameter"), &Script::SetRenderParameter},
      {Intern(u"Declare"), &Script::Declare},
      {Intern(u"AssignTarget"), &Script::AssignTarget},
      {Intern(u"AcquireTarget"), &Script::AcquireTarget},
      {Intern(u"SetTarget"), &Script::SetTarget},
      {Intern(u"SetDepthStencil"), &Script::SetDepthStencil},
      {Intern(u"Clear"), &Script::Clear},
      {Intern(u"SetCamera"), &Script::SetCamera},
      {Intern(u"SetViewport"), &Script::SetViewport},
      {Intern(u"SetScissorRect"), &Script::SetScissorRect},
      {Intern(u"SetStateParameter"), &Script::SetStateParameter},
      {Intern(u"SetRenderState"), &Script::SetRenderState},
      {Intern(u"CommitNewState"), &Script::CommitNewState},
      {Intern(u"RestorePreviousState"), &Script::RestorePreviousState},
      {Intern(u"Render"), &Script::Render},
      {Intern(u"VE_SortRenderListByZ"), &Script::SortRenderListByZ},
      {Intern(u"SetEffect"), &Script::SetEffect},
      {Intern(u"SetFragmentEffect"), &Script::SetEffect},
      {Intern(u"SetTexture"), &Script::SetTexture},
      {Intern(u"SetEffectParameter"), &Script::SetEffectParameter},
      {Intern(u"SetParameter"), &Script::SetParameter},
      {Intern(u"RestoreOverrideEffect"), &Script::RestoreOverrideEffect},
  };
  if (words.empty()) return;
  // "SetStateCommand" and "Call" stand before the command that is meant.
  const std::size_t first = words[0] == u"SetStateCommand" || words[0] == u"Call" ? 1 : 0;
  if (first == words.size()) return;
  Command command;
  std::u16string line;
  for (const std::u16string& word : words) line += (line.empty() ? u"" : u" ") + word;
  command.line = line;
  // An unknown command is stored all the same, without a function, and reported when the script
  // gets to it.
  const auto known = find(commands, Intern(words[first].c_str()));
  if (known != std::end(commands)) command.run = known->second;
  // The words after the command's own name are counted from 0: in "Call Clear 0,0,0,1 1" the
  // colour is word 0 and the depth word 1.
  for (std::size_t i = first + 1; i < words.size(); ++i) command.words.push_back(Read(words[i]));
  // The place is clamped, so a negative one means the front and one that is too large means the
  // end.
  mCommands.insert(mCommands.begin() + std::clamp(place, 0, int(mCommands.size())),
                   std::move(command));
  // The jumps of the If blocks are positions in the list, so they have to be found again.
  mLinked = false;
}

void Script::Remove(const char16_t* word) {
  // The space on both sides limits the match to whole words: "SetTarget 0" removes "SetTarget 0
  // @final" but not "SetTarget 01". All commands that begin so are removed, and a leading "Call"
  // counts as part of the line.
  const std::u16string begin = std::u16string(word) + u" ";
  std::erase_if(mCommands, [&](const Command& command) {
    return (std::u16string(command.line.String()) + u" ").starts_with(begin);
  });
  mLinked = false;
}

// Finds where If and Else jump to. For If, Clear, Else, Clear, EndIf at 0 to 4, the If gets 3, the
// first command after Else, and the Else gets 5, the one after EndIf. The open blocks are kept on
// a stack, so blocks may be nested.
void Script::Link() {
  if (std::exchange(mLinked, true)) return;
  std::vector<std::size_t> open;
  for (std::size_t i = 0; i < mCommands.size(); ++i) {
    const auto run = mCommands[i].run;
    const bool ends = run == &Script::Else || run == &Script::EndIf;
    mCommands[i].next = i + 1;
    if (ends && open.empty()) continue;  // without an If
    if (ends) {
      // An Else closes the block of its If here and opens its own below.
      mCommands[open.back()].next = i + 1;
      open.pop_back();
    }
    if (run != &Script::If && run != &Script::Else) continue;
    // Holds if no Else or EndIf follows: the block then reaches to the end of the script.
    mCommands[i].next = mCommands.size();
    open.push_back(i);
  }
}

// Carries out the commands in order. The fragment and interpreter are noted for the commands,
// which find all else through them.
void Script::Run(ScriptFragment& fragment, ScriptInterpreter& interpreter) {
  Link();
  mFragment = &fragment;
  mInterpreter = &interpreter;
  if (std::exchange(mGeneration, Device().StateGeneration()) != mGeneration) mLocals.clear();
  for (std::size_t i = 0; i < mCommands.size(); i = mNext) {
    const Command& command = mCommands[i];
    // Set before the command runs, because If and Else overwrite it to jump.
    mNext = i + 1;
    if (command.run)
      (this->*command.run)(command);
    else
      reportErrorOnce(KString(u"There is no such render command: ") + command.line);
  }
  // The locals themselves stay, with their effects and setters, for the next run. Lists and
  // targets must go, since the interpreter gives acquired targets back after the call.
  for (Local& local : mLocals) {
    local.list.Clear();
    local.target = nullptr;
  }
  for (auto& color : mColors) color = nullptr;
  mDepth = nullptr;
  mRenderer = nullptr;
  mCamera = nullptr;
}

AVirtualDevice& Script::Device() const { return *mInterpreter->DrawContext()->VirtualDevice(); }

Script::Local* Script::Find(const Word& word) {
  for (Local& local : mLocals)
    if (local.name == word.name) return &local;
  return nullptr;
}

// Creates the local on first use, so commands that write to one need no Declare before them.
Script::Local& Script::Declared(const Word& word) {
  if (Local* known = Find(word)) return *known;
  mLocals.emplace_back();
  mLocals.back().name = word.name;
  mLocals.back().setter = StateSetter(&Device());
  return mLocals.back();
}

InParameter* Script::Input(const Word& word) {
  return word.kind == Word::kParameter ? mFragment->Input(word.name) : nullptr;
}

// An input hides an output of the same name. A plain name is no parameter and gives null without a
// report, while an unknown "@" name is reported.
AParameter* Script::Parameter(const Word& word) {
  if (word.kind == Word::kArgument) return mInterpreter->Argument(word.name);
  if (word.kind != Word::kParameter) return nullptr;
  if (InParameter* input = mFragment->Input(word.name)) return &valueOf(*input);
  if (OutParameter* output = mFragment->Output(word.name)) return output;
  reportErrorOnce(KString(mFragment->Name()) + u" has no parameter " + word.name);
  return nullptr;
}

bool Script::IsTrue(const Word& word) {
  // Numbers and named constants decide by themselves: "false" has count 1 and the number 0.
  if (word.count) return word.numbers[0] != 0;
  const AParameter* parameter = Parameter(word);
  if (!parameter) return false;
  // Asks whether the parameter has something to work with: a text that is not empty, or an object.
  // Targets, cameras and worlds are asked for through the interpreter, so that one given with the
  // call counts too.
  switch (parameter->Type()) {
    case AParameter::kString:
      return parameter->AsString() && !parameter->AsString()->IsEmpty();
    case AParameter::kTarget:
      return TargetOf(word);
    case AParameter::kCamera:
      return CameraOf(word);
    case AParameter::kWorld:
      return mInterpreter->WorldOf(Input(word));
    case AParameter::kRenderer:
      return parameter->AsRenderer();
    case AParameter::kPointer:
      return parameter->AsPointer();
    default:
      return AParameter::IsTextureType(parameter->Type()) ? bool(parameter->AsTexture())
                                                          : parameter->AsBool();
  }
}

// Returns a pointer and a count, with a count of 0 when there is no value. Camera matrices and
// target properties are put into mScratch, which the next such request overwrites, so a caller
// must copy what it needs before it asks again.
Script::Numbers Script::NumbersOf(const Word& word) {
  if (word.count) return {word.numbers, word.count};
  if (word.property == kViewMatrix || word.property == kProjectionMatrix) {
    const IRenderCamera* camera = CameraOf(word);
    if (!camera) return {};
    const SharedMatrix* matrix =
        word.property == kViewMatrix ? camera->ViewMatrix() : camera->ProjMatrix();
    std::copy_n(matrix->mMatrix.mMatrix.m, 16, mScratch);
    return {mScratch, 16};
  }
  if (word.property != kWhole) {
    const ATarget* target = TargetOf(word);
    if (!target) return {};
    // Width and height count as two numbers for the size. For format and samples the count is 1,
    // which hides the height written below.
    mScratch[0] = word.property == kSize     ? float(target->Width())
                  : word.property == kFormat ? float(target->Format())
                                             : float(target->MultiSampleType());
    mScratch[1] = float(target->Height());
    return {mScratch, word.property == kSize ? 2 : 1};
  }
  const AParameter* parameter = Parameter(word);
  if (!parameter || !parameter->IsSet()) return {};
  return {parameter->Numbers(), parameter->NumberCount()};
}

// A plain name means a local. Inputs go through the interpreter, which may supply the target of
// the call; outputs and arguments give just their own value.
ATarget* Script::TargetOf(const Word& word) {
  if (word.kind == Word::kName) {
    const Local* local = Find(word);
    return local ? local->target.Get() : nullptr;
  }
  if (InParameter* input = Input(word)) return mInterpreter->TargetOf(input);
  const AParameter* parameter = Parameter(word);
  return parameter ? parameter->AsTarget() : nullptr;
}

IRenderCamera* Script::CameraOf(const Word& word) { return mInterpreter->CameraOf(Input(word)); }

// A target comes before a texture. The flag is written for a texture alone, so the caller has to
// give it a starting value.
IBaseRaster* Script::RasterOf(const Word& word, bool& linearize) {
  if (ATarget* target = TargetOf(word)) return target;
  const AParameter* parameter =
      word.kind == Word::kParameter || word.kind == Word::kArgument ? Parameter(word) : nullptr;
  const TextureInstance* texture = parameter ? parameter->AsTexture() : nullptr;
  if (!texture) return nullptr;
  linearize = texture->LinearizeSRGB();
  return texture->TheTexture();
}

void Script::If(const Command& command) {
  if (!IsTrue(command[0])) mNext = command.next;
}

void Script::Else(const Command& command) { mNext = command.next; }  // the block before it ran

// The text of a parameter or argument is the list of agents; failing that, a plain word is the
// list itself. Anything else asks for the standard agents with an empty text.
void Script::SetRenderer(const Command& command) {
  const Word& word = command[1];
  const AParameter* parameter = Parameter(word);
  if (parameter && parameter->AsString())
    mRenderer = mInterpreter->Renderer(*parameter->AsString());
  else
    mRenderer = mInterpreter->Renderer(word.kind == Word::kName ? word.name : KString());
}

void Script::SetRenderParameter(const Command& command) {
  // The interpreter empties a renderer's parameters whenever it hands one out, so SetRenderer has
  // to come before the parameters meant for it.
  if (!mRenderer) mRenderer = mInterpreter->Renderer({});
  AParameter* parameter = mRenderer->Parameters().Get(command[1].name);
  if (!parameter) return;
  Local* local = command[2].kind == Word::kName ? Find(command[2]) : nullptr;
  if (local)
    parameter->AsPointer(&local->list);
  else
    parameter->AsBool(IsTrue(command[2]));
}

// Empties the list and the setter of a local that is already there; its target and effect stay.
void Script::Declare(const Command& command) {
  Local& local = Declared(command[0]);
  local.list.Clear();
  local.setter.Clear();
}

void Script::AssignTarget(const Command& command) {
  ATarget* target = TargetOf(command[1]);
  // Falls back to a new target like the one in word 2, and without that, like the target of the
  // call.
  Declared(command[0]).target = target ? target : mInterpreter->AcquireLike(TargetOf(command[2]));
}

void Script::AcquireTarget(const Command& command) {
  const Numbers format = NumbersOf(command[1]);
  // Turned into a plain number at once, because asking for the size below may overwrite mScratch.
  const int formatNumber = format.count ? int(format.values[0]) : kFormatRGBA8;
  const Numbers size = NumbersOf(command[2]);
  Local& local = Declared(command[0]);
  // Cleared first, so that without a size the local holds no target, rather than an old one.
  local.target = nullptr;
  if (size.count < 2) return;
  // Copied for the same reason before the scale is read. A size of 1281 by 720 with "0.5,0.5"
  // gives 640.5 by 360, which rounds to 641 by 360. A side is at least 1.
  float sides[] = {size.values[0], size.values[1]};
  const Numbers scale = NumbersOf(command[3]);
  for (int i = 0; i < std::min(scale.count, 2); ++i) sides[i] *= scale.values[i];
  const Numbers samples = NumbersOf(command[4]);
  local.target = mInterpreter->AcquireTarget(
      std::max(int(std::lround(sides[0])), 1), std::max(int(std::lround(sides[1])), 1),
      EFormat(formatNumber), samples.count ? int(samples.values[0]) : 1);
}

// Hands all targets to the device together, because it takes colours and depth in one call.
void Script::BindTargets() {
  ATarget* colors[4];
  int count = 0;
  for (int i = 0; i < 4; ++i) {
    colors[i] = mColors[i];
    // The count reaches to the last used place, with null in the gaps: targets at 0 and 2 give a
    // count of 3.
    if (colors[i]) count = i + 1;
  }
  Device().SetTargets(count, colors, mDepth);
}

void Script::SetTarget(const Command& command) {
  const int i = command[0].count ? int(command[0].numbers[0]) : 0;
  if (i < 0 || i > 3) return;
  // A word without a target empties the place, which is how a script unbinds one.
  mColors[i] = TargetOf(command[1]);
  BindTargets();
}

void Script::SetDepthStencil(const Command& command) {
  mDepth = TargetOf(command[0]);
  BindTargets();
}

// Clears what is given: without numbers for the colour or the depth, that part is left alone. An
// empty first word and a depth of "1" thus clear the depth only.
void Script::Clear(const Command& command) {
  const Numbers color = NumbersOf(command[0]);
  vec4<float> value;
  // Copied before the depth is asked for, since both may use mScratch.
  for (int i = 0; i < std::min(color.count, 4); ++i) value[i] = color.values[i];
  const Numbers depth = NumbersOf(command[1]);
  const int flags = (color.count ? kClearColor : 0) | (depth.count ? kClearDepth : 0);
  Device().Clear(flags, value, depth.count ? depth.values[0] : 1,
                 command[2].count ? int(command[2].numbers[0]) : 0);
}

// Just remembered here. PrepareCamera activates it before drawing, when the targets are bound.
void Script::SetCamera(const Command& command) { mCamera = CameraOf(command[0]); }

namespace {
vec4<float> rectangle(const float* values, int count) {
  // Fewer than four numbers, as from a parameter that is not set, mean the whole target.
  return count >= 4 ? vec4<float>{values[0], values[1], values[2], values[3]}
                    : vec4<float>{0, 0, 1, 1};
}
}  // namespace

void Script::SetViewport(const Command& command) {
  const Numbers area = NumbersOf(command[0]);
  Device().Viewport(rectangle(area.values, area.count));
}

void Script::SetScissorRect(const Command& command) {
  const Numbers area = NumbersOf(command[0]);
  Device().ScissorRect(rectangle(area.values, area.count));
}

// Word 0 is the local with the setter, word 1 the state, word 2 its value and word 3 the colour
// target, 0 if left out. "SourceBlend SourceAlpha 1" after the local's name sets the source factor
// of target 1. An unknown state, a missing value or an index out of range is reported and changes
// nothing.
void Script::SetStateParameter(const Command& command) {
  const auto state = find(kStates, command[1].name);
  const Numbers value = NumbersOf(command[2]);
  const int target = command[3].count ? int(command[3].numbers[0]) : 0;
  if (state == std::end(kStates) || !value.count || target < 0 || target >= BlendValues::kTargets)
    reportErrorOnce(KString(u"There is no such render state: ") + command.line);
  else
    state->second(Declared(command[0]).setter, int(value.values[0]), target);
}

void Script::SetRenderState(const Command& command) {
  if (!Declared(command[0]).setter.RenderState(command[1].name))
    reportErrorOnce(KString(u"There is no such render state: ") + command.line);
}

// The states collected in the local's setter are committed here, so this has to come before the
// Render that needs them.
void Script::CommitNewState(const Command& command) { Declared(command[0]).setter.Commit(); }

void Script::RestorePreviousState(const Command& command) { Declared(command[0]).setter.Restore(); }

// The camera may depend on the size of the target.
void Script::PrepareCamera() {
  if (mCamera) mCamera->Activate(*mInterpreter->DrawContext());
}

// Draws one of three things: a quad with the effect chosen by SetEffect, the list of a local, or
// the world of an input. A name or an input that has none of these draws nothing.
void Script::Render(const Command& command) {
  static UString* const quad = Intern(u"Quad");
  ADrawContext& context = *mInterpreter->DrawContext();
  const Word& what = command[0];
  if (what.kind == Word::kName && what.name == quad) {
    mInterpreter->DrawQuad(context.OverrideEffectInstance());
    return;
  }
  PrepareCamera();
  if (what.kind == Word::kName) {
    if (Local* local = Find(what)) local->list.Draw(context);
  } else if (IWorld* world = mInterpreter->WorldOf(Input(what))) {
    // Without a SetRenderer in this run the standard agents do the work.
    if (!mRenderer) mRenderer = mInterpreter->Renderer({});
    mRenderer->Render(context, world);
  }
}

void Script::SortRenderListByZ(const Command& command) {
  Local* local = Find(command[0]);
  const IRenderCamera* camera = CameraOf(command[1]);
  // Sorts the list in place, so it belongs between the Render that fills the list and the one that
  // draws it.
  if (local && camera) local->list.SortByDepth(*camera);
}

// From the effect library, or made of the registered fragment of that name.
void Script::SetEffect(const Command& command) {
  ADrawContext& context = *mInterpreter->DrawContext();
  // Taken off first, so that an empty word or an unknown effect leaves none in force instead of
  // the previous one.
  context.OverrideEffectInstance(nullptr);
  if (command[0].kind == Word::kEmpty) return;
  ARenderEffect* effect = fragmentEffect(Device(), command[1].name);
  if (!effect) {
    reportErrorOnce(KString(u"There is no effect ") + command[1].name);
    return;
  }
  Local& local = Declared(command[0]);
  // The instance is kept from run to run while the effect stays the same. The textures belong to
  // the values of the old instance and go with it.
  if (!local.effect || local.effect->Effect() != effect) {
    local.effect = effect->NewInstance();
    local.textures.clear();
  }
  context.OverrideEffectInstance(local.effect);
}

// The index of the parameter that the command's second word names; -1, and a report, when there is
// none.
int Script::Place(const AParameterSet& parameters, const Command& command) {
  const int i = parameters.Find(command[1].name);
  if (i < 0) reportErrorOnce(KString(u"There is no such effect parameter: ") + command.line);
  return i;
}

// Word 0 is the local with the effect, word 1 the parameter, word 2 a sampler state and word 3 the
// source. Without a SetEffect for that local before it, nothing happens.
void Script::SetTexture(const Command& command) {
  Local* local = Find(command[0]);
  if (!local || !local->effect) return;
  ParameterValues& values = local->effect->Values();
  const int i = Place(local->effect->Effect()->Parameters(), command);
  if (i < 0) return;
  bool linearize = false;
  IBaseRaster* raster = RasterOf(command[3], linearize);
  local->textures.resize(values.Count());
  AutoPtr<TextureInstance>& texture = local->textures[i];
  // One texture instance is made per parameter and handed to the values once; later calls just
  // exchange its raster.
  if (!texture) {
    texture = new TextureInstance;
    values.AsTexture(i, texture);
  }
  texture->TheTexture(raster);
  texture->LinearizeSRGB(linearize);
  // Without a name the sampler stays as it was.
  if (command[2].kind == Word::kName)
    texture->Sampler(AcquireSamplerState(&Device(), command[2].name));
}

void Script::SetEffectParameter(const Command& command) {
  Local* local = Find(command[0]);
  if (!local || !local->effect) return;
  ParameterValues& values = local->effect->Values();
  const AParameterSet& parameters = local->effect->Effect()->Parameters();
  const int i = Place(parameters, command);
  if (i < 0) return;
  const AParameter& parameter = *parameters.At(i);
  // A sampler parameter takes the name of a sampler state, not a value.
  if (parameter.Type() == AParameter::kSampler) {
    values.AsSampler(i, AcquireSamplerState(&Device(), command[2].name));
    return;
  }
  // A whole parameter of the same type is assigned as it is. Properties such as ".size", and
  // parameters of other types, are passed on as numbers below.
  if (const AParameter* given = command[2].property == kWhole ? Parameter(command[2]) : nullptr;
      given && given->Type() == parameter.Type()) {
    values.Assign(i, *given);
    return;
  }
  const Numbers numbers = NumbersOf(command[2]);
  // Missing numbers are zero and surplus ones are dropped: a float4 given the size of a 1280 by
  // 720 target becomes (1280, 720, 0, 0).
  float all[16] = {};
  std::copy_n(numbers.values, std::min(numbers.count, 16), all);
  // Chosen by the underlying type of the parameter. Whatever is neither a matrix nor a vector gets
  // the first number.
  switch (AParameter::msRealType[parameter.Type()]) {
    case AParameter::kMatrix: {
      mat4<float> matrix;
      std::copy_n(all, 16, matrix.m);
      values.AsMatrix(i, matrix);
      break;
    }
    case AParameter::kFloat2:
      values.AsFloat2(i, {all[0], all[1]});
      break;
    case AParameter::kFloat3:
      values.AsFloat3(i, {all[0], all[1], all[2]});
      break;
    case AParameter::kFloat4:
      values.AsFloat4(i, {all[0], all[1], all[2], all[3]});
      break;
    default:
      values.AsFloat(i, all[0]);
  }
}

void Script::SetParameter(const Command& command) {
  AParameter* parameter = Parameter(command[0]);
  if (!parameter) return;
  // Parameters that are not targets are left alone. An acquired target put into an output of the
  // rendered fragment is recognised by GiveBackTargets and stays in use after the call.
  if (parameter->Type() == AParameter::kTarget) parameter->AsTarget(TargetOf(command[1]));
}

void Script::RestoreOverrideEffect(const Command&) {
  // The local keeps its effect instance, so a later SetEffect with the same effect finds the
  // values set before.
  mInterpreter->DrawContext()->OverrideEffectInstance(nullptr);
}

}  // namespace QVR::Graphics
