/*
 * Translates between XML documents and the data of the four kinds of message. Encoders add one top
 * element to an empty document and fill it; decoders open that element and read it back. Both work
 * on the document's current element, which scope objects move down and, when they end, up again,
 * so the order of scopes and attribute calls matters. Messages and feedback share one body, whose
 * properties are handled by the property map functions. The kind tests restore the position, so a
 * document can be tested and then decoded.
 */
#include "viewing/link/MessageDocuments.h"

namespace Tandema {
namespace {

// These names are both written and compared exactly, so a change to one cuts off partners that
// still use the old name.
constexpr const char* kExecute = "OneClickExecute";
constexpr const char* kBusyState = "OneClickBusyState";
constexpr const char* kMessage = "ApplicationMessage";
constexpr const char* kFeedback = "ApplicationFeedback";
constexpr const char* kVersion = "1.0";

// The version is compared as text: "1" and "1.00" fail although they are equal as numbers.
bool isOfKind(const XmlDocument& document, const char* kind) {
  const auto top = XmlElementScope::open(document, nullptr, 0);
  return xmlElementName(document) == kind && xmlAttributeEquals(document, "Version", kVersion);
}

// Opens the first child of that name, which is the one just added only if the parent had none
// before. Hence encoders need an empty document.
XmlElementScope addAndOpen(XmlDocument& document, const char* name) {
  xmlAddElement(document, name);
  return XmlElementScope::open(document, name, 0);
}

// What messages and feedback have in common.
bool encodeBody(XmlDocument& document, const ApplicationMessageData& message) {
  // The caller must have the top element open. These attributes have to be set before "Data" is
  // opened, or they would land on that element.
  xmlSetStringAttribute(document, "Version", kVersion);
  xmlSetStringAttribute(document, "Id", message.Id.c_str());
  document.setIntAttribute("SenderProcessId", message.SenderProcessId);
  const auto data = addAndOpen(document, "Data");
  return encodePropertyMap(document, message.Data);
}

bool decodeBody(const XmlDocument& document, ApplicationMessageData& message) {
  xmlReadStringAttribute(document, "Encoder", message.Encoder);
  message.Version = xmlIntAttribute(document, "Version");
  xmlReadStringAttribute(document, "Id", message.Id);
  message.SenderProcessId = xmlIntAttribute(document, "SenderProcessId");
  const auto data = XmlElementScope::open(document, "Data", 0);
  // A body without "Data" is valid: the result is true and message.Data stays as it was.
  return !data.opened() || decodePropertyMap(document, message.Data);
}

}  // namespace

bool isApplicationMessage(const XmlDocument& document) { return isOfKind(document, kMessage); }
bool isOneClickExecute(const XmlDocument& document) { return isOfKind(document, kExecute); }
bool isOneClickBusyState(const XmlDocument& document) { return isOfKind(document, kBusyState); }

// Gets the name without decoding the properties, enough to choose who handles a message.
std::string applicationMessageName(const XmlDocument& document) {
  const auto top = XmlElementScope::open(document, kMessage, 0);
  return xmlStringAttribute(document, "Name");
}

bool encodeApplicationMessage(XmlDocument& document, const ApplicationMessageData& message) {
  const auto top = addAndOpen(document, kMessage);
  xmlSetStringAttribute(document, "Encoder", "GenericMessageEncoder");
  xmlSetStringAttribute(document, "Name", message.Name.c_str());
  return encodeBody(document, message);
}

// Does not test kind or version, so callers use isApplicationMessage first.
bool decodeApplicationMessage(const XmlDocument& document, ApplicationMessageData& message) {
  const auto top = XmlElementScope::open(document, kMessage, 0);
  xmlReadStringAttribute(document, "Name", message.Name);
  return decodeBody(document, message);
}

bool encodeApplicationFeedback(XmlDocument& document, const ApplicationFeedbackData& feedback) {
  const auto top = addAndOpen(document, kFeedback);
  xmlSetStringAttribute(document, "Encoder", "GenericFeedbackEncoder");
  const bool encoded = encodeBody(document, feedback);
  // The scope of "Data" ended with encodeBody, so the top element is current again. A value such
  // as 2 leaves the attribute out, and it then reads back as 0.
  if (feedback.IsFinal == 0 || feedback.IsFinal == 1)
    xmlSetBoolAttribute(document, "IsFinal", feedback.IsFinal);
  return encoded;
}

bool decodeApplicationFeedback(const XmlDocument& document, ApplicationFeedbackData& feedback) {
  const auto top = XmlElementScope::open(document, kFeedback, 0);
  feedback.IsFinal = xmlBoolAttribute(document, "IsFinal");
  return decodeBody(document, feedback);
}

// Builds a feedback with two properties, the text and the status code. messageId and text must not
// be null, because they are assigned to strings.
bool encodeWorkflowFeedback(std::int32_t senderProcessId, bool isFinal, const char* messageId,
                            const char* text, std::int32_t statusCode, XmlDocument& document) {
  ApplicationFeedbackData feedback;
  feedback.IsFinal = isFinal;
  feedback.Id = messageId;
  feedback.SenderProcessId = senderProcessId;
  feedback.Data["MessageString"] = {.kind = PropertyKind::String, .text = text};
  feedback.Data["StatusCode"] = {.kind = PropertyKind::Int, .scalar = {.integer = statusCode}};
  return encodeApplicationFeedback(document, feedback);
}

// A document of another kind or version leaves command and parameters untouched.
bool decodeOneClickExecute(const XmlDocument& document, std::string& command,
                           std::vector<std::string>& parameters) {
  if (!isOneClickExecute(document)) return false;
  const auto top = XmlElementScope::open(document, nullptr, 0);
  xmlReadStringAttribute(document, "Command", command);
  const int count = xmlResizeToChildCount(document, parameters);
  for (int i = 0; i < count; ++i) {
    // Children count by position, whatever their names. The scope closes in each round, so the
    // next index is again counted from the top element.
    const auto parameter = XmlElementScope::open(document, nullptr, i);
    xmlReadText(document, parameters[i]);
  }
  return true;
}

bool encodeBusyState(XmlDocument& document, const char* state) {
  const auto top = addAndOpen(document, kBusyState);
  xmlSetStringAttribute(document, "Version", kVersion);
  return xmlSetStringAttribute(document, "State", state);
}

bool encodeBusyState(XmlDocument& document, bool busy) {
  // The conditional yields a const char*, which picks the overload above and not this one again.
  return encodeBusyState(document, busy ? "Busy" : "Ready");
}

bool decodeBusyState(const XmlDocument& document, std::string& state) {
  if (!isOneClickBusyState(document)) return false;
  const auto top = XmlElementScope::open(document, nullptr, 0);
  xmlReadStringAttribute(document, "State", state);
  return true;
}

// Only the exact text "Busy" counts: "busy", "Ready" and a missing state all give false. A failed
// decode leaves the state empty, so busy is set in that case too.
bool decodeBusyFlag(const XmlDocument& document, bool& busy) {
  std::string state;
  const bool decoded = decodeBusyState(document, state);
  busy = state == "Busy";
  return decoded;
}

}  // namespace Tandema
