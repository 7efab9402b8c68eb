/*
 * Chooses the prime number of buckets for a request and the factor with which bucketOf replaces a
 * division.
 */
#include "kr/unordered_map.h"

#include <algorithm>
#include <iterator>
#include <new>

namespace kr {

BucketCount::BucketCount(int atLeast) : m_count(0), m_reciprocal(0) {
  static constexpr int kPrimes[] = {7,         13,        29,        53,        97,        193,
                                    389,       769,       1543,      3079,      6151,      12289,
                                    24593,     49157,     98317,     196613,    393241,    786433,
                                    1572869,   3145739,   6291469,   12582917,  25165843,  50331653,
                                    100663319, 201326611, 402653189, 805306457, 1610612741};
  // Both members stay zero, which is a table without buckets.
  if (atLeast <= 0) return;
  // The smallest prime that isn't below the request: 97 gives 97, and 98 gives 193.
  const int* prime = std::lower_bound(std::begin(kPrimes), std::end(kPrimes), atLeast);
  if (prime == std::end(kPrimes)) throw std::bad_alloc();
  m_count = *prime;
  // None of the primes divides 2^64, so this quotient plus one is 2^64 / count rounded up.
  m_reciprocal = ~std::uint64_t{0} / m_count + 1;
}

}  // namespace kr
