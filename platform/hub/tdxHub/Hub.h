#pragma once

#include <cstdint>

// Finds, starts and links the applications of one user on this machine, and carries texts and
// event codes between them. Any thread may call it; a document belongs to one thread at a time.
//
// An application is known by a file $XDG_CONFIG_HOME/tdxhub/*.app (else below ~/.config) with the
// lines name=..., version=1.2.3.4 and path=... The path is that of the program itself, by which its
// processes are known, not of a script that starts it. A process with a server listens on a socket
// named by its id in $XDG_RUNTIME_DIR/tdxhub, or in /tmp/tdxhub-<uid> if the user has no such
// folder.
//
// Unless said otherwise, an int result is 1 for success and 0 for failure. Every call takes a
// handle that names nothing, such as -1.
extern "C" {

using TdxHandle = std::int64_t;

enum TdxLinkState { kTdxStarting = 1, kTdxStarted = 2, kTdxStopped = 3 };
enum TdxEventCode { kTdxRaiseWindow = 0, kTdxStateChanged = 4 };

using TdxNotificationCallback = void (*)(void* user);
using TdxLinkStartedCallback = void (*)(void* user, TdxHandle link);
using TdxMessageCallback = void (*)(void* user, TdxHandle link, const char* text,
                                    std::uint64_t size);
using TdxFeedbackCallback = void (*)(void* user, TdxHandle link, const char* text);
using TdxEventCallback = void (*)(void* user, TdxHandle link, std::int32_t code);

// Links exist between the first `initialize` and the last `finalize`, which stops them all and
// gives what is still to be sent two seconds.
TdxHandle TdxHub_Init_initialize(const char* name);
void TdxHub_Init_finalize(TdxHandle token);

// The one callback that runs on the hub's thread: something waits for `dispatch`. When `clear`
// returns, no call runs.
int TdxHub_Dispatcher_setNotificationCallback(void* user, TdxNotificationCallback function);
int TdxHub_Dispatcher_clearNotificationCallback(void* user, TdxNotificationCallback function);
// Runs all other callbacks, in the order in which things arrived. Returns how many things.
int TdxHub_Dispatcher_dispatch();

int TdxHub_AppLink_startServerOnPort(std::uint16_t port);  // 0 is the local socket; no other works
void TdxHub_AppLink_stopServer();
int TdxHub_AppLink_addLinkStartedCallback(void* user, TdxLinkStartedCallback function);
int TdxHub_AppLink_removeLinkStartedCallback(void* user, TdxLinkStartedCallback function);
int TdxHub_AppLink_addMessageCallback(TdxHandle link, void* user, TdxMessageCallback function);
int TdxHub_AppLink_removeMessageCallback(TdxHandle link, void* user, TdxMessageCallback function);
int TdxHub_AppLink_addFeedbackCallback(TdxHandle link, void* user, TdxFeedbackCallback function);
int TdxHub_AppLink_removeFeedbackCallback(TdxHandle link, void* user, TdxFeedbackCallback function);
int TdxHub_AppLink_addEventCallback(TdxHandle link, void* user, TdxEventCallback function);
int TdxHub_AppLink_removeEventCallback(TdxHandle link, void* user, TdxEventCallback function);

// A link that the partner has closed counts as started until all that came over it is dispatched.
int TdxHub_AppLink_getState(TdxHandle link);
int TdxHub_AppLink_start(TdxHandle link, std::int32_t);  // 0 also when the partner has closed it
int TdxHub_AppLink_stop(TdxHandle link);                 // for good; what was sent still goes out
int TdxHub_AppLink_getInitiator(TdxHandle link);         // 1: the partner
// Who the partner is comes from the system, never from what it says. Without a link, -1 and no
// text.
std::int32_t TdxHub_AppLink_getRemoteAppProcessId(TdxHandle link);
// Both return the size with the zero: without a buffer the whole, else what was written.
int TdxHub_AppLink_getRemoteAppName(TdxHandle link, char* buffer, int size);
int TdxHub_AppLink_getRemoteAddress(TdxHandle link, char* buffer, int size);
// There is no network, so this link never starts.
TdxHandle TdxHub_AppLink_getRemoteAppLink(const char* name, const char* host, std::uint16_t port);
// Links, not yet started, to the other processes of an application. Returns how many there are.
int TdxHub_AppLink_getExistingAppLinks(TdxHandle info, TdxHandle* links, int capacity);
// They don't wait. 0 unless the link is started and no more than that is still to be sent.
constexpr std::uint64_t kTdxMostUnsent = 64 << 20;
int TdxHub_AppLink_sendMessage(TdxHandle link, const char* text, std::uint64_t size);
int TdxHub_AppLink_sendFeedback(TdxHandle link, const char* text);
int TdxHub_AppLink_sendEvent(TdxHandle link, std::int32_t code);

const char* TdxHub_AppInfo_getName(TdxHandle info);  // never null
const char* TdxHub_AppInfo_getExecutablePath(TdxHandle info);
int TdxHub_AppInfo_isInstalled(TdxHandle info);
int TdxHub_AppInfo_getArchitecture(TdxHandle info);  // 1: 64 bits
void TdxHub_AppInfo_getNumericVersion(TdxHandle info, std::uint32_t* numbers, int count);
// In the order of the files' names. Returns how many there are.
int TdxHub_AppDir_getAllInfos(TdxHandle* infos, int capacity);

TdxHandle TdxHub_AppProcess_getLocalAppInfo();
const char* TdxHub_AppProcess_getLocalAppName();
// No shell takes part. The "name=value" texts go over the inherited environment. The new process
// has no terminal, and its standard streams are /dev/null. The link starts when it runs its server,
// and stops if it ends before.
TdxHandle TdxHub_AppProcess_start(TdxHandle info, const char* const* arguments, int argumentCount,
                                  const char* const* environment, int environmentCount);

// XML documents in UTF-8, each with a current element. Here 0 is success. A text that is handed
// out lasts until the next call on its document.
using TdxXmlAllocator = char* (*)(void* context, std::uint64_t size);

TdxHandle TdxXml_createDocument();
// Not valid if it is ill-formed, declares entities or nests deeper than 257.
TdxHandle TdxXml_parseDocument(const char* text);
int TdxXml_isDocumentIdValid(TdxHandle document);  // 1 or 0
void TdxXml_closeDocument(TdxHandle document);
// Format 1 is indented.
int TdxXml_copyDocumentToString(TdxHandle document, std::int32_t format, TdxXmlAllocator allocate,
                                void* context);
int TdxXml_addElement(TdxHandle document, const char* name);
// A null name is any name. Opening the children one after the other takes constant time for each.
int TdxXml_openElement(TdxHandle document, const char* name, std::int32_t index);
int TdxXml_closeElement(TdxHandle document);
int TdxXml_getNbElements(TdxHandle document, const char* name);  // the count
int TdxXml_getElementName(TdxHandle document, const char** name);
int TdxXml_getText(TdxHandle document, const char** text);
int TdxXml_getStringAttribute(TdxHandle document, const char* name, const char** value);
int TdxXml_getIntAttribute(TdxHandle document, const char* name, std::int32_t* value);
int TdxXml_getDoubleAttribute(TdxHandle document, const char* name, double* value);
// What XML can't hold (most control characters, broken UTF-8) becomes U+FFFD.
int TdxXml_setStringAttribute(TdxHandle document, const char* name, const char* value);
int TdxXml_setIntAttribute(TdxHandle document, const char* name, std::int32_t value);
int TdxXml_setDoubleAttribute(TdxHandle document, const char* name, double value);

// Traces go to standard error. A level is enabled if TDX_TRACE, a list with commas, names its
// category when it is registered.
TdxHandle TdxTrace_registerLevel(const char* category, const char* source);
int TdxTrace_isEnabled(TdxHandle level);
// What the thread prints is indented until it leaves the scope.
TdxHandle TdxTrace_entering(TdxHandle level, const char* scope, const char* source, int line);
void TdxTrace_exiting(TdxHandle scope);  // 0 is none
void TdxTrace_print(const char* source, int line, const char* text);

}  // extern "C"
