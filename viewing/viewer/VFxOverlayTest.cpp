/*
 * Checks how mouse events and calls from a movie pass through the overlay, and how a viewer's
 * handler calls fill a movie's variables. A mocked movie stands behind a small player, which is
 * registered with the object factory under a name. The first test sends a table of events through
 * the filter, compares what is left for the host, then makes calls from the movie's side and reads
 * them back from an event queue. The second goes through the Stage fixture, with a list of
 * external data registered part of the way.
 */
#include <gmock/gmock.h>

#include "viewing/viewer/TestViewer.h"
#include "viewing/viewer/VFxOverlay.h"

namespace krViewing::stage {
namespace {

using namespace QVR::VXPlayer;
using testing::_;

struct MockMovie : IVFxMovie {
  MOCK_METHOD(bool, Load, (const char16_t*));
  MOCK_METHOD(void, Advance, ());
  MOCK_METHOD(void, Viewport, (int, int, int, int, int, int, int));
  MOCK_METHOD(void, Debug, (bool));
  MOCK_METHOD(void, SetDouble, (const char*, double));
  MOCK_METHOD(double, GetDouble, (const char*), (const));
  MOCK_METHOD(void, SetString, (const char*, const char*));
  MOCK_METHOD(const char*, GetString, (const char*), (const));
  MOCK_METHOD(void, SetStrings, (const char*, const char* const*, int));
  MOCK_METHOD(void, MouseEvent, (int, int, float, float, float));
  MOCK_METHOD(void, setLookingForIdle, (bool));
  MOCK_METHOD(bool, getLookingForIdle, (), (const));
  MOCK_METHOD(bool, getAreWeIdle, (), (const));
  bool Invoke(const char*, const char*, std::va_list) override { return true; }
  // With the overlay 1000 wide only its left half is hit: x = -0.25 gives 375, a hit, and 0.25
  // gives 625, a miss.
  bool HitTest(float x, float, int, int) const override { return x < 500; }
  // The movie owns the interface it is given; `host` deletes it with the mock or when another is
  // set.
  void Interface(IVFxInterface* interface) override { host.reset(interface); }
  std::unique_ptr<IVFxInterface> host;
};

struct Player : IVFxPlayer {
  explicit Player(MockMovie& movie) : movie(movie) {}
  // Clones share the one mock, so its expectations hold whichever copy is in use.
  IClone* Clone() override { return new Player(movie); }
  bool Initialize(AVirtualDevice*) override { return true; }
  IVFxMovie* Movie() override { return &movie; }
  void Render() override {}
  MockMovie& movie;
};

TEST(VFxOverlay, TakesThePressesThatHitItAndSendsItsCalls) {
  using namespace krInput;
  // Calls without any expectation pass quietly, but once MouseEvent has some, a call that matches
  // none fails the test.
  testing::NiceMock<MockMovie> movie;
  ObjModel::Factory().AddObject(Intern(u"VFxPlayerGL"), new Player(movie));
  VFxOverlay overlay;
  overlay.initializePlayer(nullptr);
  krAbsent::registerPlayer();
  // Event positions run from -1 to 1 with y upward, the movie's are pixels with y downward:
  // (-0.25, -0.75) becomes (375, 700).
  overlay.setSize(1000, 800);
  overlay.setUISize(400, 200);

  const struct {
    EventType type;
    unsigned button;
    float x, y;
    // The first argument expected in MouseEvent, or 0 when the movie must not hear of the event.
    int kindForMovie;
    bool reachesHost;
  } cases[] = {{kPress, kLeftButton, -0.25f, -0.75f, 3, false},
               {kPress, kLeftButton, 0.25f, -0.75f, 3, true},  // in the band, on nothing
               {kPress, kLeftButton, -0.5f, -0.75f, 0, true},
               {kPress, kLeftButton, -0.25f, 0.75f, 0, true},
               {kPress, kRightButton, -0.25f, -0.75f, 0, true},
               {kRelease, kLeftButton, -0.25f, -0.75f, 4, true},
               {kWheel, kWheelBackward, -0.25f, -0.75f, 2, true}};
  EventList events;
  std::vector<Ref<Event>> kept;
  for (const auto& c : cases) {
    const Ref<Event> event = new Event(c.type, c.button);
    event->positionX = c.x;
    event->positionY = c.y;
    events.append(event);
    if (c.reachesHost) kept.push_back(event);
    if (c.kindForMovie)
      EXPECT_CALL(movie, MouseEvent(c.kindForMovie, 0, (c.x + 1) * 500, 700, -(c.type == kWheel)));
  }
  overlay.filterEvents(events);
  EXPECT_EQ(std::vector(events.begin(), events.end()), kept);

  EventQueue queue;
  const MessageEvent messages(queue);
  const AutoPtr<AParameter> text = new AParameter(nullptr, nullptr, AParameter::kString, false, 0);
  text->AsString(u"red");
  ParameterList arguments;
  for (int i = 0; i < 2; ++i) {  // only the call with one argument counts
    // The list grows with each pass, so the first call carries one argument and the second two.
    arguments.Add(text);
    movie.host->handleExternalCall("paint", arguments);
  }
  // `events` still held the six the filter had left; the swap replaces them with what the queue
  // collected.
  queue.swap(events);
  ASSERT_EQ(int(events.size()), 1);
  EXPECT_TRUE(events[0]->name == u"paint" && events[0]->arguments == u"red");
}

// The middle group lacks `label`, which leaves a gap in the joined list.
struct Shots : krSupport::ListExternalData<Ref<krSupport::ParameterGroup>> {
  Shots() : ListExternalData(false) {
    for (const char16_t* field : {u"label", u"other", u"label"})
      m_elements.append(krScene::test::makeValues(field, u"Süd"));
  }
};

TEST_F(Stage, TheHostFillsTheMoviesVariables) {
  using Access = krSupport::ExternalDataAccess;
  const Ref<Shots> shots = new Shots;
  const auto fill = [&](int count, bool force) {
    return viewer.handlerSetFromExternalData(u"list", Access::kShots, u"label", count, force);
  };
  // Nothing is registered yet, so the count comes straight back, even with `force`.
  EXPECT_EQ(fill(7, true), 7);
  Access::instance().registerAccess(Access::kShots, *shots);
  EXPECT_EQ(fill(7, false), 7);
  EXPECT_EQ(fill(2, true), 2);
  // Now the list counts as changed, so it is read without `force`, and -1 takes all three items.
  shots->markUnsynchronized();
  EXPECT_EQ(fill(-1, false), 3);
  EXPECT_STREQ(viewer.handlerGetVariableString(u"list").asUTF8(), "Süd,,Süd");
  Access::destruct();

  EXPECT_TRUE(viewer.handlerInvoke(u"show", "%d", 1));
  EXPECT_FALSE(viewer.handlerInvoke(u"", ""));
  // Braces take up width like other characters instead of vanishing as markup.
  const float width = Viewer::CalculateTextExtent(u"{wide}", u"", 10);
  EXPECT_GT(width, Viewer::CalculateTextExtent(u"wide", u"", 10));
  EXPECT_NEAR(Viewer::CalculateTextExtent(u"{wide}", u"", 30), 3 * width, 1);
}

}  // namespace
}  // namespace krViewing::stage
