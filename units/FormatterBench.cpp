#include <udunits2.h>
#include <unicode/measunit.h>
#include <unicode/numberformatter.h>

#include "tools/Compare.h"
#include "units/Formatter.h"

// A hundred thousand calls each, so that a millisecond is ten nanoseconds for one.
constexpr int kCalls = 100'000;

int main() {
  const Mensura::Formatter formatter;
  const auto icu = icu::number::NumberFormatter::withLocale(icu::Locale::getEnglish())
                       .unit(icu::MeasureUnit::getMeter())
                       .precision(icu::number::Precision::fixedFraction(2));
  bench::compare(
      "write \"1,234.57 m\"", 150 / 400.,
      [&] {
        for (int i = 0; i < kCalls; ++i) {
          char16_t text[40];
          formatter.Format(1234.567 + i, 0x2001, text, 40, 0x202001);
          bench::keep(text);
        }
      },
      [&] {
        for (int i = 0; i < kCalls; ++i) {
          UErrorCode error = U_ZERO_ERROR;
          bench::keep(icu.formatDouble(1234.567 + i, error).toString(error));
        }
      });

  ut_set_error_message_handler(ut_ignore);
  ut_system* system = ut_read_xml(nullptr);
  const auto read = [&](const char16_t* text, int unit) {
    return [&formatter, text, unit] {
      for (int i = 0; i < kCalls; ++i) {
        double result = 0;
        formatter.Parse(text, result, unit);
        bench::keep(result);
      }
    };
  };
  const auto peerReadsUnit = [&](const char* text) {  // it reads no numbers
    return [system, text] {
      for (int i = 0; i < kCalls; ++i) ut_free(ut_parse(system, text, UT_UTF8));
    };
  };
  bench::compare("read \"5 ft\"", 200 / 900., read(u"5 ft", 0x2001), peerReadsUnit("ft"));
  bench::compare("read \"5 kg/(m·s)\"", 500 / 900., read(u"5 kg/(m·s)", 0x2e003),
                 peerReadsUnit("kg/(m·s)"));
}
