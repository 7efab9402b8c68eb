/*
 * Formats text in the manner of printf from a list of typed arguments, and reads numbers back from
 * text. A Formatter copies the plain parts of the format, has parse read each conversion and
 * prints the next argument into an Output, which goes to the target at the very end.
 * CString::vformat first walks the format with the same parse to turn C varargs into such a list,
 * so both passes agree on what each conversion takes. The real numbers go through to_chars and
 * from_chars, which don't depend on the locale.
 */
#include "krString/format.h"

#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <string>

#include "kr/vector.h"
#include "krString/CString.h"
#include "krString/IString.h"

namespace krString {
namespace {

// Nobody prints wider fields; a format from a file could ask for gigabytes.
constexpr int kWidest = 1 << 20;

// What stands between "%" and the type. With a star the number comes from the arguments later, and
// a width may then be negative until convert turns it into `left`.
struct Conversion {
  bool left = false, plus = false, blank = false, alternate = false, zero = false;
  int width = 0;
  int precision = -1;  // none given
  bool starWidth = false, starPrecision = false;
  char size = 0;  // 'h', 'l', or 'q' for 64 bits
  char type = 0;  // 0 for none that is known
};

// Without digits the result is 0, so "%.f" means precision 0.
template <class C>
int parseNumber(const C*& p) {
  int number = 0;
  // The cap applies at each digit, so number * 10 can't overflow however many digits follow. All
  // of them are consumed.
  for (; *p >= '0' && *p <= '9'; ++p) number = std::min(number * 10 + (*p - '0'), kWidest);
  return number;
}

// Reads what follows a "%" and returns the place after it.
template <class C>
const C* parse(const C* p, Conversion& c) {
  // Flags come in any order and may repeat. A leading 0 is taken here, so "%08x" gives the flag
  // `zero` and the width 8.
  for (;; ++p) {
    if (*p == '-')
      c.left = true;
    else if (*p == '+')
      c.plus = true;
    else if (*p == ' ')
      c.blank = true;
    else if (*p == '#')
      c.alternate = true;
    else if (*p == '0')
      c.zero = true;
    else
      break;
  }
  if (*p == '*')
    c.starWidth = true, ++p;
  else
    c.width = parseNumber(p);
  if (*p == '.') {
    if (*++p == '*')
      c.starPrecision = true, ++p;
    else
      c.precision = parseNumber(p);
  }
  // "I64", "z" and "ll" all mean 64 bits. In the loop a second 'l' turns 'l' into 'q', while "hh"
  // stays 'h'.
  if (*p == 'I' && p[1] == '6' && p[2] == '4')
    c.size = 'q', p += 3;
  else if (*p == 'z')
    c.size = 'q', ++p;
  else
    for (; *p == 'h' || *p == 'l'; ++p) c.size = c.size == 'l' && *p == 'l' ? 'q' : *p;
  // The format ended within the conversion. Staying on the terminator lets the callers' loops stop
  // there.
  if (!*p) return p;
  // The test against 0x80 comes before the cast, or U+0164 would be cut to 0x64 and pass for 'd'.
  if (*p < 0x80 && std::string_view("diuxXocfFeEgGaAspSCn%").find(static_cast<char>(*p)) !=
                       std::string_view::npos)
    c.type = static_cast<char>(*p);
  return p + 1;
}

// Collects the output, on the stack as long as it is short.
template <class C>
class Output {
 public:
  Output() = default;
  // A copy would have pointers into the local buffer of the other object.
  Output(const Output&) = delete;
  ~Output() {
    if (m_start != m_local) std::free(m_start);
  }

  C* start() { return m_start; }
  std::size_t length() const { return m_end - m_start; }
  // Doesn't count the units as written; that is up to advance. The place is good until the next
  // call that has to grow.
  C* reserve(std::size_t n) {  // place for n more units
    if (static_cast<std::size_t>(m_limit - m_end) < n) grow(n);
    return m_end;
  }
  void advance(std::size_t n) { m_end += n; }

  void put(char c) { *reserve(1) = c, ++m_end; }
  template <class Char>
  void put(const Char* text, std::size_t n) {
    std::copy_n(text, n, reserve(n));
    m_end += n;
  }
  // Zero or less does nothing, so callers can pass the difference of width and length as it comes.
  void fill(char c, std::ptrdiff_t n) {
    if (n <= 0) return;
    std::fill_n(reserve(n), n, c);
    m_end += n;
  }

 private:
  void grow(std::size_t n) {
    // With 250 units in use and 10 more needed, the new size is 510.
    const std::size_t length = this->length(), size = 2 * length + n;
    C* old = m_start == m_local ? nullptr : m_start;
    C* moved = static_cast<C*>(kr::reallocate(old, size * sizeof(C)));
    // Only the first growth copies by hand; later ones leave that to reallocate, which gets the
    // old block.
    if (!old) std::copy_n(m_local, length, moved);
    m_start = moved;
    m_end = moved + length;
    m_limit = moved + size;
  }

  C m_local[256];
  C* m_start = m_local;
  C* m_end = m_local;
  C* m_limit = m_local + 256;
};

template <class C>
class Formatter {
 public:
  Formatter(const Argument* arguments, int count) : m_next(arguments), m_last(arguments + count) {}

  // A conversion that can't be done is printed as it stands in the format, but arguments it has
  // already taken stay used up.
  template <class String>
  int run(String& out, const C* format) {
    while (*format) {
      const C* percent = format;
      while (*percent && *percent != '%') ++percent;
      m_out.put(format, percent - format);
      if (!*percent) break;
      Conversion conversion;
      format = parse(percent + 1, conversion);
      if (!convert(conversion)) m_out.put(percent, format - percent);
    }
    // The target is written only now, so the format and the arguments may point into it.
    out.assign(View<C>(m_out.start(), m_out.length()));
    return static_cast<int>(m_out.length());
  }

 private:
  const Argument* next() { return m_next == m_last ? nullptr : m_next++; }

  bool readStar(int& value) {
    const Argument* argument = next();
    if (!argument || argument->kind != Argument::kInteger) return false;
    // Equal limits on both sides let convert negate the width without overflow.
    value = static_cast<int>(std::clamp<std::int64_t>(argument->integer, -kWidest, kWidest));
    return true;
  }

  // False when it can't be done with the argument; then nothing has been printed.
  bool convert(Conversion& c) {
    // Width, precision, value: collect reads the varargs in the same order.
    if (c.starWidth && !readStar(c.width)) return false;
    // A width of -8 from a star means 8, flush left.
    if (c.width < 0) c.left = true, c.width = -c.width;
    if (c.starPrecision && !readStar(c.precision)) return false;
    if (c.type == '%') return m_out.put('%'), true;
    const Argument* argument = c.type ? next() : nullptr;
    if (!argument) return false;

    // A position rather than a pointer, since printing may move the buffer.
    const std::size_t start = m_out.length();
    if (!print(c, *argument)) return false;
    const std::size_t length = m_out.length() - start;
    // The padding is written behind the field and then rotated to the front if the field is flush
    // right: "42" with width 5 becomes "42   ", then "   42". The width counts output units, not
    // characters.
    if (length < static_cast<std::size_t>(c.width)) {
      m_out.fill(' ', c.width - length);
      // Looked up after the fill, which may have moved the buffer.
      C* field = m_out.start() + start;
      if (!c.left) std::rotate(field, field + length, field + c.width);
    }
    return true;
  }

  // Texts go only with the text conversions, numbers go with integer and real ones alike: 2.9
  // prints as 2 with "%d", and 3 as 3.000000 with "%f". Each refusal comes before any output, as
  // convert requires.
  bool print(const Conversion& c, const Argument& argument) {
    const bool text = argument.kind == Argument::kText || argument.kind == Argument::kWideText;
    switch (c.type) {
      case 'n':
        return false;
      case 's':
      case 'S':
        if (text) return printText(c, argument);
        // A null pointer without a text type still prints as "(null)"; other arguments that aren't
        // text are refused.
        if (argument.kind != Argument::kPointer || argument.pointer) return false;
        return m_out.put("(null)", 6), true;
      case 'p':
        return printPointer(argument);
    }
    if (text) return false;
    if (c.type == 'c' || c.type == 'C') return printCharacter(c, argument);
    if (std::string_view("diuxXo").find(c.type) != std::string_view::npos)
      printInteger(c, argument);
    else
      printReal(c, argument);
    return true;
  }

  bool printText(const Conversion& c, const Argument& argument) {
    if (!argument.pointer) return m_out.put("(null)", 6), true;
    // The argument decides how it is read, not the letter, so "%s" and "%S" can both take either
    // kind.
    const bool wide = argument.kind == Argument::kWideText;
    // Concerns text of unknown length only: without a size in the format it must be wide for "%S"
    // and narrow for "%s".
    KR_CHECK(argument.length != Argument::kTerminated || c.size || wide == (c.type == 'S'));
    const std::size_t most = c.precision < 0 ? Argument::kTerminated : c.precision;
    if (wide)
      putText(static_cast<const char16_t*>(argument.pointer), argument.length, most);
    else
      putText(static_cast<const char*>(argument.pointer), argument.length, most);
    return true;
  }
  // `most` is the precision, or kTerminated for no limit. With a limit the search for the
  // terminator stops there, so a text of unknown length needs none within its first `most` units.
  template <class Char>
  void putText(const Char* text, std::size_t length, std::size_t most) {
    if (length != Argument::kTerminated)
      length = std::min(length, most);
    else if (most == Argument::kTerminated)
      length = std::char_traits<Char>::length(text);
    else
      length = std::find(text, text + most, Char(0)) - text;
    putConverted(text, length);
  }
  // Chosen when the text has the same unit as the output, which is copied unchanged; the template
  // below converts between the two widths.
  void putConverted(const C* text, std::size_t n) { m_out.put(text, n); }
  template <class Char>
  void putConverted(const Char* text, std::size_t n) {
    bool ok = true;
    // One UTF-16 unit takes at most three bytes, and a pair takes four for two units. In the other
    // direction a byte yields at most one unit, so n is enough.
    if constexpr (sizeof(C) == 1)
      m_out.advance(encode(text, n, m_out.reserve(3 * n), kMultibyte, ok));
    else
      m_out.advance(decode(text, n, m_out.reserve(n), kMultibyte, ok));
  }

  bool printCharacter(const Conversion& c, const Argument& argument) {
    if (argument.kind == Argument::kReal || argument.kind == Argument::kPointer) return false;
    // A plain integer doesn't say which kind of character it is, so the letter decides; character
    // arguments know it themselves.
    const bool wide =
        argument.kind == Argument::kInteger ? c.type == 'C' : argument.kind == Argument::kWideChar;
    const char narrowUnit = static_cast<char>(argument.integer);
    const char16_t wideUnit = static_cast<char16_t>(argument.integer);
    if (wide)
      putConverted(&wideUnit, 1);
    else
      putConverted(&narrowUnit, 1);
    return true;
  }

  // Prints sixteen digits with leading zeros, filled in from the last one, and ignores precision
  // and flags. 0x2A gives 000000000000002A.
  bool printPointer(const Argument& argument) {
    if (argument.kind == Argument::kReal) return false;
    char digits[16];
    auto value = static_cast<std::uint64_t>(argument.integer);
    for (int i = 16; i--; value >>= 4) digits[i] = "0123456789ABCDEF"[value & 15];
    m_out.put(digits, 16);
    return true;
  }

  // Out of range the cast would be undefined, so such values stop at the ends and NaN becomes 0.
  // The limit is 2^63, since the largest int64 has no exact double.
  static std::int64_t integerOf(const Argument& argument) {
    if (argument.kind != Argument::kReal) return argument.integer;
    constexpr double kLimit = 9223372036854775808.0;  // 2^63
    if (std::isnan(argument.real)) return 0;
    if (argument.real >= kLimit) return std::numeric_limits<std::int64_t>::max();
    if (argument.real <= -kLimit) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(argument.real);
  }

  void printInteger(const Conversion& c, const Argument& argument) {
    std::int64_t value = integerOf(argument);
    std::uint64_t magnitude = static_cast<std::uint64_t>(value);
    std::string_view sign;
    int base = 10;
    if (c.type == 'd' || c.type == 'i') {
      // An unsigned argument of four bytes must wrap as in C: 4294967295 prints as -1 with "%d".
      if (argument.bytes == 4 && argument.kind != Argument::kReal)
        value = static_cast<std::int32_t>(value);
      // Negated as unsigned, because the smallest int64 has no positive counterpart.
      magnitude = value < 0 ? -static_cast<std::uint64_t>(value) : value;
      sign = signOf(c, value < 0);
    } else {
      // Drops the copies of the sign bit: -1 in four bytes prints as ffffffff, not as sixteen
      // digits. For eight bytes the shift would be by 64, which is undefined.
      if (argument.bytes < 8) magnitude &= (std::uint64_t{1} << 8 * argument.bytes) - 1;
      if (c.type == 'o') base = 8;
      if (c.type == 'x' || c.type == 'X') base = 16;
      if (c.alternate && magnitude && base == 16) sign = c.type == 'x' ? "0x" : "0X";
    }

    // The longest case is octal, with 22 digits.
    char digits[24];
    const char* end = std::to_chars(digits, digits + 24, magnitude, base).ptr;
    // As in C, zero with precision 0 has no digits at all.
    if (!magnitude && !c.precision) end = digits;
    if (c.type == 'X') raise(digits, end);
    std::ptrdiff_t least = c.precision;
    // "#" asks for a leading zero in octal: 8 prints as 010, and zero with precision 0 as a single
    // 0.
    if (c.alternate && base == 8 && (digits == end || *digits != '0'))
      least = std::max(least, end - digits + 1);
    // Zero padding is treated as a minimum number of digits, so the zeros land after the sign.
    // "%08x" of 0xBEEF gives 0000beef. A precision or "-" switches it off.
    if (c.zero && !c.left && c.precision < 0)
      least = std::max<std::ptrdiff_t>(least, c.width - sign.size());
    m_out.put(sign.data(), sign.size());
    m_out.fill('0', least - (end - digits));
    m_out.put(digits, end - digits);
  }

  static std::string_view signOf(const Conversion& c, bool negative) {
    return negative ? "-" : c.plus ? "+" : c.blank ? " " : "";
  }
  static void raise(char* text, const char* end) {
    for (; text != end; ++text)
      if (*text >= 'a') *text -= 'a' - 'A';
  }

  void printReal(const Conversion& c, const Argument& argument) {
    const double value = argument.kind == Argument::kReal ? argument.real : argument.integer;
    // signbit also finds the sign of -0.0, which a comparison with 0 would miss.
    const bool negative = std::signbit(value), finite = std::isfinite(value);
    const char type = c.type | 0x20;  // in lower case
    std::string prefix(signOf(c, negative));
    // to_chars writes hexadecimal numbers without a prefix, so it is added here along with the
    // sign.
    if (type == 'a' && finite) prefix += c.type == 'a' ? "0x" : "0X";

    constexpr int kDigits = 1100;  // a double has no more; zeros follow
    // The largest double has 309 digits before the point, so with the point and kDigits behind it
    // 1410 places are used. One place is held back for the terminator that write sets.
    char text[kDigits + 320];
    const int precision = c.precision < 0 ? 6 : std::min(c.precision, kDigits);
    char* end = write(text, std::end(text) - 1, std::abs(value), type, precision, c);
    if (c.type != type) raise(text, end);

    // Zeros beyond kDigits and the point that "#" asks for go before the exponent.
    const char* exponent = end;
    // Searched for only if something has to go in front of it; otherwise `exponent` stays at the
    // end and all the text is written in one piece. Hexadecimal numbers mark it with 'p', because
    // 'e' is a digit there.
    if (finite && (type != 'g' || c.alternate) && (c.alternate || c.precision > kDigits))
      exponent =
          std::find_if(text, end, [&](char x) { return (x | 0x20) == (type == 'a' ? 'p' : 'e'); });
    const bool point = c.alternate && finite && std::find(text, end, '.') == end;
    // With a precision of 1200, to_chars writes 1100 places and 100 zeros follow.
    const std::ptrdiff_t more = type != 'g' && finite ? std::max(0, c.precision - kDigits) : 0;
    const std::ptrdiff_t length = prefix.size() + (end - text) + point + more;
    m_out.put(prefix.data(), prefix.size());
    // Infinity and NaN get no zeros; convert pads them with blanks.
    if (c.zero && !c.left && finite) m_out.fill('0', c.width - length);
    // For "%#.0e" the value 3 is "3e+00" here, and the point goes between the two pieces:
    // "3.e+00".
    m_out.put(text, exponent - text);
    if (point) m_out.put('.');
    m_out.fill('0', more);
    m_out.put(exponent, end - exponent);
  }

  static char* write(char* text, char* last, double value, char type, int precision,
                     const Conversion& c) {
    using std::chars_format;
    // Without a precision, hexadecimal form uses as many digits as the exact value needs, not six.
    if (type == 'a')
      return c.precision < 0 ? std::to_chars(text, last, value, chars_format::hex).ptr
                             : std::to_chars(text, last, value, chars_format::hex, precision).ptr;
    if (type == 'f') return std::to_chars(text, last, value, chars_format::fixed, precision).ptr;
    if (type == 'e')
      return std::to_chars(text, last, value, chars_format::scientific, precision).ptr;
    if (!c.alternate || !std::isfinite(value))
      return std::to_chars(text, last, value, chars_format::general, precision).ptr;
    // "%#g" keeps trailing zeros: the same choice of form, with the digits counted out.
    precision = std::max(precision, 1) - 1;
    // The exponent has to be taken after rounding. 9.9996 with "%#.4g" becomes 1.000e+01, so the
    // exponent is 1 and the fixed form gets 3 - 1 = 2 places: 10.00.
    char* end = std::to_chars(text, last, value, chars_format::scientific, precision).ptr;
    *end = 0;
    const int exponent = std::atoi(std::find(text, end, 'e') + 1);
    if (exponent < -4 || exponent > precision) return end;
    return std::to_chars(text, last, value, chars_format::fixed, precision - exponent).ptr;
  }

  Output<C> m_out;
  const Argument* m_next;
  const Argument* m_last;
};

// Reads one C vararg for each value that the conversion takes.
void collect(const Conversion& c, std::va_list& list, kr::vector<Argument>& arguments) {
  if (c.starWidth) arguments.append(va_arg(list, int));
  if (c.starPrecision) arguments.append(va_arg(list, int));
  switch (c.type) {
    case 0:
    case '%':
      return;
    case 'c':
    case 'C':
      return arguments.append(va_arg(list, int));
    case 's':
    case 'S':
      // A size outweighs the letter: "%ls" reads wide text and "%hS" narrow text.
      if (c.size ? c.size == 'l' : c.type == 'S')
        arguments.append(va_arg(list, const char16_t*));
      else
        arguments.append(va_arg(list, const char*));
      return;
    case 'p':
    // Printing refuses 'n', but its pointer is still taken, or the later arguments would be out of
    // step.
    case 'n':
      return arguments.append(va_arg(list, const void*));
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o':
      if (c.size == 'q' || c.size == 'l')
        arguments.append(va_arg(list, long long));
      else if (c.size == 'h')
        arguments.append(static_cast<short>(va_arg(list, int)));
      else
        arguments.append(va_arg(list, int));
      return;
    // What remains of the types that parse knows are the real ones. A float has become a double on
    // its way.
    default:
      arguments.append(va_arg(list, double));
  }
}

bool isNumeral(char c) {  // may stand within a number of any form, such as 0x1p-5 or nan(x_1)
  return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') ||
         (c && std::strchr(".+-_()", c));
}

// As strtod, for text without white space in front.
double parseReal(const char* first, const char* last, const char*& end) {
  const char* p = first;
  const bool negative = p != last && *p == '-';
  if (p != last && (*p == '-' || *p == '+')) ++p;
  end = first;
  // from_chars takes a minus itself, so "+-5" would pass as a number without this test. `end` at
  // `first` tells the caller that there is none.
  if (p == last || *p == '-') return 0;
  double value = 0;
  std::from_chars_result result{first, std::errc::invalid_argument};
  // from_chars doesn't know the prefix "0x", so it is skipped here, provided that a digit or point
  // follows. Otherwise the decimal attempt below reads just the 0.
  if (last - p > 2 && *p == '0' && (p[1] | 0x20) == 'x' &&
      std::strchr("0123456789abcdef.", p[2] | 0x20))
    result = std::from_chars(p + 2, last, value, std::chars_format::hex);
  if (result.ec == std::errc::invalid_argument) result = std::from_chars(p, last, value);
  if (result.ec == std::errc::invalid_argument) return 0;
  end = result.ptr;
  // from_chars leaves `value` alone in this case, while strtod gives infinity or the tiny value.
  // It needs a terminated copy, and the "C" locale so that the decimal mark is a point.
  if (result.ec == std::errc::result_out_of_range) {  // infinite, or so small that bits get lost
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    value = strtod_l(std::string(p, result.ptr).c_str(), nullptr, locale);
  }
  return negative ? -value : value;
}

// For "  12.5kg" the range to examine is "12.5kg", as letters may belong to a number; the parser
// stops after 12.5 and `end` points to "kg". If there is no number, `end` is the start of the
// text, before any blanks.
template <class C>
double toDoubleOf(const C* text, const C** end) {
  if (end) *end = text;
  if (!text) return 0;
  const C* first = text;
  while (*first == ' ' || (*first >= '\t' && *first <= '\r')) ++first;
  const C* last = first;
  while (*last < 0x80 && isNumeral(static_cast<char>(*last))) ++last;

  const char* numberEnd;
  double value;
  std::ptrdiff_t length;
  if constexpr (sizeof(C) == 1) {
    value = parseReal(first, last, numberEnd);
    length = numberEnd - first;
  } else {
    // Each unit in the range is below 0x80 and becomes one char, so a length in the copy holds for
    // the original too.
    const std::string narrow(first, last);
    value = parseReal(narrow.data(), narrow.data() + narrow.size(), numberEnd);
    length = numberEnd - narrow.data();
  }
  if (end && length) *end = first + length;
  return value;
}

}  // namespace

int formatTo(CString& out, const char* format, const Argument* arguments, int count) {
  return Formatter<char>(arguments, count).run(out, format ? format : "");
}
int formatTo(IString& out, const char16_t* format, const Argument* arguments, int count) {
  return Formatter<char16_t>(arguments, count).run(out, format ? format : u"");
}

int CString::vformat(const char* format, std::va_list list) {
  std::va_list copy;  // a parameter of this type can't be passed on by reference
  va_copy(copy, list);
  kr::vector<Argument> arguments;
  // A null format ends the loop at once. parse stops at the terminator at the latest, where strchr
  // finds no further "%".
  for (const char* p = format; p && (p = std::strchr(p, '%'));) {
    Conversion conversion;
    p = parse(p + 1, conversion);
    collect(conversion, copy, arguments);
  }
  va_end(copy);
  return formatTo(*this, format, arguments.data(), arguments.size());
}

double toDouble(const char* text, const char** end) { return toDoubleOf(text, end); }
double toDouble(const char16_t* text, const char16_t** end) { return toDoubleOf(text, end); }

}  // namespace krString
