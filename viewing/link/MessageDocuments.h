#pragma once

#include "viewing/link/MessageXml.h"
#include "viewing/link/PropertyData.h"

// The four kinds of document that partners exchange, each with Version="1.0":
//
//   <OneClickExecute Command="open"><Param>a.tpf</Param>...</OneClickExecute>
//   <OneClickBusyState State="Busy"/>                                      or "Ready"
//   <ApplicationMessage Encoder Name Id SenderProcessId><Data>properties</Data></...>
//   <ApplicationFeedback Encoder Id SenderProcessId IsFinal><Data>properties</Data></...>
//
// Encoders take an empty document. The tests look at the first element and its exact version.
namespace Tandema {

struct ApplicationMessageData {
  std::string Encoder;  // only read
  std::string Name;
  std::string Id;            // the sender's; feedback repeats it
  std::int32_t Version = 0;  // only read
  std::int32_t SenderProcessId = 0;
  PropertyMap Data;
};

// `Name` is neither written nor read.
struct ApplicationFeedbackData : ApplicationMessageData {
  std::int32_t IsFinal = 0;  // 0 or 1; any other value is not written
};

bool isApplicationMessage(const XmlDocument& document);
std::string applicationMessageName(const XmlDocument& document);
bool encodeApplicationMessage(XmlDocument& document, const ApplicationMessageData& message);
bool decodeApplicationMessage(const XmlDocument& document, ApplicationMessageData& message);

bool encodeApplicationFeedback(XmlDocument& document, const ApplicationFeedbackData& feedback);
bool decodeApplicationFeedback(const XmlDocument& document, ApplicationFeedbackData& feedback);
bool encodeWorkflowFeedback(std::int32_t senderProcessId, bool isFinal, const char* messageId,
                            const char* text, std::int32_t statusCode, XmlDocument& document);

// The decoders below fill nothing from a document that fails their test.
bool isOneClickExecute(const XmlDocument& document);
bool decodeOneClickExecute(const XmlDocument& document, std::string& command,
                           std::vector<std::string>& parameters);

bool isOneClickBusyState(const XmlDocument& document);
bool encodeBusyState(XmlDocument& document, const char* state);
bool encodeBusyState(XmlDocument& document, bool busy);
bool decodeBusyState(const XmlDocument& document, std::string& state);
bool decodeBusyFlag(const XmlDocument& document, bool& busy);  // not busy if it fails

}  // namespace Tandema
