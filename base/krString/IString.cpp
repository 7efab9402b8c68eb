#include "krString/IString.h"

#include <sys/single_threaded.h>

#include <algorithm>
#include <atomic>
#include <new>

namespace krString {

// The text in both encodings. They only differ when there are surrogates without a partner.
struct IString::Narrow {
  Narrow* former;           // what may still be in use by callers, though the text has changed
  std::atomic<bool> stale;  // the text may have changed through a reference to a code unit
  bool ok[2];
  unsigned start[2];
  unsigned size;  // of all bytes
  char bytes[1];  // and more

  static Narrow* make(const char16_t* text, std::size_t n) {
    const std::size_t most = 3 * n - 2 * asciiPrefix(text, n) + 1;
    Narrow* narrow = allocate(nullptr, most);
    narrow->former = nullptr;
    std::construct_at(&narrow->stale, false);
    bool ok = true;
    std::size_t size = encode(text, n, narrow->bytes, kUTF8, ok);
    narrow->bytes[size++] = 0;
    narrow->ok[kMultibyte] = narrow->ok[kUTF8] = ok;
    narrow->start[kMultibyte] = narrow->start[kUTF8] = 0;
    if (!ok) {
      narrow = allocate(narrow, size + most);
      narrow->start[kMultibyte] = size;
      narrow->ok[kMultibyte] = true;
      size += encode(text, n, narrow->bytes + size, kMultibyte, narrow->ok[kMultibyte]);
      narrow->bytes[size++] = 0;
    }
    narrow->size = size;
    return size < most ? allocate(narrow, size) : narrow;
  }
  static Narrow* allocate(Narrow* old, std::size_t bytes) {
    return static_cast<Narrow*>(kr::reallocate(old, sizeof(Narrow) + bytes));
  }
};

const IString::Narrow& IString::narrow() const {
  std::atomic_ref<Narrow*> cache(m_narrow);
  Narrow* kept = cache.load(std::memory_order_acquire);
  if (kept && !kept->stale.load(std::memory_order_relaxed)) return *kept;
  Narrow* made = Narrow::make(data(), m_length);
  if (kept && kept->size == made->size && !std::memcmp(kept->bytes, made->bytes, made->size)) {
    kept->stale.store(false, std::memory_order_relaxed);
    std::free(made);
    return *kept;
  }
  made->former = kept;
  if (__libc_single_threaded) return *(m_narrow = made);
  if (cache.compare_exchange_strong(kept, made, std::memory_order_acq_rel)) return *made;
  std::free(made);  // another thread was faster
  return *kept;
}

const char* IString::asMultibyte(Encoding encoding, bool* ok) const {
  const Narrow& text = narrow();
  if (ok) *ok = text.ok[encoding == kUTF8];
  return text.bytes + text.start[encoding == kUTF8];
}

int IString::asUTF8StoreSize() const {
  const Narrow& text = narrow();
  return text.start[kMultibyte] ? text.start[kMultibyte] : text.size;
}

void IString::forgetNarrow() {
  while (m_narrow) std::free(std::exchange(m_narrow, m_narrow->former));
}

void IString::doubtNarrow() { m_narrow->stale.store(true, std::memory_order_relaxed); }

IString& IString::decodeFrom(View<char> text, Encoding encoding, bool* ok) {
  bool good = true;
  if (text.size() <= m_capacity) {
    setLength(decode(text.data(), text.size(), data(), encoding, good));
    changed();  // not before: the bytes may be this text's own
  } else {
    IString decoded;
    decoded.reserveNew(text.size());
    decoded.decodeFrom(text, encoding, &good);
    swap(decoded);
  }
  if (ok) *ok = good;
  return *this;
}

char16_t* IStringToTCHARCopy(const IString& text) {
  const std::size_t bytes = (text.length() + std::size_t{1}) * sizeof(char16_t);
  return static_cast<char16_t*>(std::memcpy(kr::reallocate(nullptr, bytes), text.asWChar(), bytes));
}

}  // namespace krString
