#pragma once

#include "support/services/QTPItems.h"

namespace krSupport {

class DZQSession;

// Collects facts about how the application is used and hands them to the ZRLFacade. The host starts
// a waypoint, anybody sets its attributes, and submitting it reports those that were set. The host
// drives the client on one thread; any thread may look attributes up and set them.
class krQTPClient {
 public:
  using IString = krString::IString;

  static krQTPClient& instance();
  static void destruct();  // must not overlap any use of the client or its attributes

  virtual ~krQTPClient() = default;

  // Reports the start-up and starts kQTPShutdown, unless the settings have reports switched off.
  // With a parent window the user is asked to opt in.
  virtual void initialize(int parentWindow, const IString& presentationMode, const IString& plugIns,
                          bool useHiddenOwner) = 0;
  virtual void uninitialize() = 0;
  virtual void displayOptInDialog() = 0;
  virtual void onCrash(DZQSession& session) = 0;

  // These do nothing before `initialize`. A waypoint that is started already keeps its values.
  virtual void startWaypoint(short waypoint) = 0;
  virtual void submitWaypoint(short waypoint) = 0;

  // Null unless the attribute is of that kind and its waypoint is started. It lives as long as the
  // client; what is set after its waypoint was submitted is lost.
  virtual krQTPAttrString* getStringAttribute(int index) = 0;
  virtual krQTPAttrNumber* getNumberAttribute(int index) = 0;
  virtual krQTPAttrBoolean* getBooleanAttribute(int index) = 0;
  virtual krQTPAttrBitfield* getBitfieldAttribute(int index) = 0;
  virtual krQTPAttrAccumulatedNumber* getAccumulatedNumberAttribute(int index) = 0;
  virtual krQTPAttrAverageNumber* getAverageNumberAttribute(int index) = 0;
};

}  // namespace krSupport
