/*
 * Times this converter against UDUNITS on foot to inch, first starting from the two units in every
 * call and then with converters made beforehand. Both sides run the same number of calls over the
 * same values.
 */
#include <udunits2.h>

#include "tools/Compare.h"
#include "units/Converter.h"

// A million calls each, so that a millisecond is a nanosecond for one.
constexpr int kCalls = 1'000'000;

int main() {
  // UDUNITS prints its messages to stderr unless another handler is set.
  ut_set_error_message_handler(ut_ignore);
  ut_system* system = ut_read_xml(nullptr);
  ut_unit* foot = ut_parse(system, "foot", UT_UTF8);
  ut_unit* inch = ut_parse(system, "inch", UT_UTF8);

  bench::compare(
      "convert between two units", 5 / 25.,
      [] {
        for (int i = 0; i < kCalls; ++i) {
          double result;
          Mensura::Converter::Convert(i, 0x2017, result, 0x2016);
          bench::keep(result);
        }
      },
      [&] {
        for (int i = 0; i < kCalls; ++i) {
          // Getting and freeing the converter is part of the timed work, because the other side
          // also starts from two units in each call.
          cv_converter* converter = ut_get_converter(foot, inch);
          bench::keep(cv_convert_double(converter, i));
          cv_free(converter);
        }
      });

  const Mensura::Converter ours(0x2017, 0x2016);
  cv_converter* theirs = ut_get_converter(foot, inch);
  bench::compare(
      "convert with a held converter", 3 / 3.7,
      [&] {
        for (int i = 0; i < kCalls; ++i) bench::keep(ours.Convert(i));
      },
      [&] {
        for (int i = 0; i < kCalls; ++i) bench::keep(cv_convert_double(theirs, i));
      });
}
