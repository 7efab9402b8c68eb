/*
 * Times the text classes against other libraries on the same input: IString against ICU for UTF-8
 * conversion both ways, and CString::format against snprintf. Each helper hands two loops with
 * equal numbers of rounds to bench::compare, and main chooses the texts and formats.
 */
#include <unicode/unistr.h>

#include <cstdio>
#include <string>

#include "krString/IString.h"
#include "tools/Compare.h"

namespace {

void compareConversion(const char* name, const std::string& text) {
  // Fewer rounds for longer texts, so that the cases take similar time: 4 bytes give 370370
  // rounds, 11000 bytes give 1809. The 50 stands for the work that doesn't depend on the length.
  const int rounds = static_cast<int>(20000000 / (text.size() + 50));
  bench::compare(
      name, 1.0,
      [&] {
        for (int i = 0; i < rounds; ++i) {
          // Built anew in each round, as a kept object could hand out its earlier narrow text
          // without converting.
          const krString::IString wide(text.c_str(), krString::kUTF8);
          bench::keep(*wide.asUTF8());
        }
      },
      [&] {
        for (int i = 0; i < rounds; ++i) {
          const icu::UnicodeString wide = icu::UnicodeString::fromUTF8(text.c_str());
          std::string narrow;
          bench::keep(wide.toUTF8String(narrow));
        }
      },
      15);
}

// The arguments also go through the C varargs of snprintf, so they must have exactly the types
// that the format names.
template <class... Arguments>
void compareFormat(const char* name, const char* format, const Arguments&... arguments) {
  constexpr int kRounds = 200000;
  // Lives across the rounds, so once it has grown large enough its storage is reused, much like
  // the fixed buffer on the other side.
  krString::CString text;
  char buffer[500];
  bench::compare(
      name, 1.0,
      [&] {
        for (int i = 0; i < kRounds; ++i) {
          text.format(format, arguments...);
          bench::keep(text);
        }
      },
      [&] {
        for (int i = 0; i < kRounds; ++i) {
          std::snprintf(buffer, sizeof(buffer), format, arguments...);
          bench::keep(buffer);
        }
      },
      15);
}

// `n` must not be negative, as the loop stops only at 0.
std::string repeated(const char* text, int n) {
  std::string result;
  while (n--) result += text;
  return result;
}

}  // namespace

int main() {
  // Four units fit within the object; the path in the next case needs the heap.
  compareConversion("IString to and from UTF-8, a short name", "Body");
  compareConversion("IString to and from UTF-8, a path", "models/vehicles/front bumper.mesh");
  compareConversion("IString to and from UTF-8, 10 kB ASCII", repeated("plain text ", 1000));
  compareConversion("IString to and from UTF-8, German",
                    repeated("Gr\u00F6\u00DFe der Fl\u00E4che pr\u00FCfen ", 300));
  compareConversion("IString to and from UTF-8, Japanese",
                    repeated("\u8A2D\u8A08\u3092\u78BA\u8A8D\u3059\u308B", 500));
  // Four bytes each in UTF-8 and a surrogate pair in UTF-16.
  compareConversion("IString to and from UTF-8, emoji", repeated("\U0001F600\U0001F680", 500));

  compareFormat("format integers", "%d of %d: 0x%08x", 17, 1000000, 0xBEEFu);
  compareFormat("format texts", "cannot open %s: %s (%d)", "scene.wire", "no such file", 2);
  compareFormat("format reals", "%f %.3f %g", 3.14159, 1234567.891, 1e-7);
  compareFormat("format one number", "%d", 42);
}
