/*
 * Checks when model_spline_fit runs its builder and drops fits, and what an entity_spline_fit
 * still tells while its geometry is unloaded. The first two tests install small builders that
 * leave their findings in static variables; the third updates a fit directly.
 */
#include <gtest/gtest.h>

#include "krOS/AppMain.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/measure/measure_value.h"
#include "modelbase/model/TestModels.h"
#include "nq/TestShapes.h"

namespace krModelDefn {
namespace {

bool sOwnFitter = false;
int sNumFound = 0;

// Counts the fits before adding its own: 1 means that the last one survived, 0 that create()
// dropped it.
void fitTheModelItself(model* m, bool, bool, bool, bool ownFitter) {
  sOwnFitter = ownFitter;
  sNumFound = m->splineFit.getNumLocalFitEntities();
  m->splineFit.createEntitySplineFit(m);
}

TEST(model_spline_fit, OtherOptionsDropTheFits) {
  const krOS::TestFolder installation;
  const krString::IString base = krOS::AppMain::getInstance().getBaseLocation();
  // An empty folder acts as an installation without the library. The old location is put back at
  // the end, since the instance is shared.
  krOS::AppMain::getInstance().setBaseLocation(installation.path());
  model m;
  m.splineFit.setBuilder(fitTheModelItself);
  EXPECT_TRUE(m.splineFit.required() && m.splineFit.hasBeenCreated());

  // The own fitter is chosen again, so the options equal those of the first run and its fit is
  // still there.
  m.splineFit.create(true, true, true, false);  // the other fitter is not installed
  EXPECT_TRUE(sOwnFitter);
  EXPECT_EQ(sNumFound, 1);
  krOS::writeFile(installation.path(u"QLK12A.DLL"), "");
  m.splineFit.create(true, true, true, true);
  EXPECT_TRUE(sOwnFitter);
  const TestVariable preferOther("USE_QLK_FITTER");
  // With both the file and the variable in place the library is chosen; the options now differ and
  // the fit goes.
  m.splineFit.create(true, true, true, true);
  EXPECT_FALSE(sOwnFitter);
  EXPECT_EQ(sNumFound, 0);

  m.splineFit.setBuilder(nullptr);  // as in a model from a file
  // Without a builder create() returns before it compares the options.
  m.splineFit.create(false, true, true, true);
  EXPECT_EQ(m.splineFit.getNumLocalFitEntities(), 1);
  krOS::AppMain::getInstance().setBaseLocation(base);
}

TEST(model_spline_fit, AListenerThatAsksForFitsStartsNoFurtherRun) {
  static int sNumRuns;
  sNumRuns = 0;
  const auto fitThings = [](model* m, bool, bool, bool, bool) {
    // A nested run would raise the count and stop here, rather than announce more records and
    // recurse.
    if (++sNumRuns > 1) return;
    for (const double size : {1, 2, 3})
      m->splineFit.createEntitySplineFit(kr::Reference(new length_measure(size)).get());
  };
  model m;
  m.splineFit.setBuilder(fitThings);
  struct Listener {
    void hear(value_modification&) { fits.required(); }
    model_spline_fit& fits;
    krRTB::SignalClient client = {};
  } listener{m.splineFit};
  m.valueSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear), listener.client);
  m.splineFit.required();
  EXPECT_EQ(sNumRuns, 1);
}

TEST(entity_spline_fit, NewFitTakesThePlaceOfAnUnloadedOne) {
  model m;
  const kr::Reference<length_measure> thing = new length_measure(1);
  entity_spline_fit* const fit = m.splineFit.createEntitySplineFit(thing.get());
  const auto fitLineTo = [&](double x) {
    fit->update(0.1, new krNQ::nqCompactSpline(shapes::bezier(3, {{0, 0, 0}, {x, 1, 1}})));
  };
  fitLineTo(2);
  ASSERT_TRUE(m.unload.unloadEverything());
  // The kind is among the facts that stay in memory, so isSpline() holds while getSpline() is
  // null.
  thing->set(3);
  EXPECT_TRUE(fit->isModified() && fit->isSpline() && !fit->getSpline());

  fitLineTo(3);
  EXPECT_FALSE(fit->isModified());
  ASSERT_TRUE(m.unload.unloadEverything() && fit->load());
  // Index 3 is the x of the second point, behind three coordinates of the first: 3 from the new
  // line, 2 from the old.
  EXPECT_EQ(fit->getSpline()->cvs[3], 3);

  // A null shell still makes a fit of the shell kind, with no faces.
  fit->update(0.1, nullptr, {0}, false, true);
  EXPECT_TRUE(fit->isShell() && fit->isLoaded() && !fit->getShell());
  EXPECT_EQ(fit->getNumFaces(), 0);
}

}  // namespace
}  // namespace krModelDefn
