/*
 * Hash sets and maps that chain their elements in singly linked buckets. An insertion looks the
 * key up, enlarges the bucket array when there are as many elements as buckets, takes a node from
 * the pool and links it in; an erasure unlinks the node and gives it back. The pool's count of
 * nodes is the size, so no node may stay allocated without being linked. Growing relinks the nodes
 * without moving them, and m_first spares iteration the empty buckets in front.
 */
#pragma once

#include <initializer_list>
#include <iterator>

#include "kr/BlockAllocator.h"
#include "kr/Entry.h"
#include "kr/functional.h"
#include "kr/pair.h"

namespace kr {

// A number of buckets, always a prime, and the bucket of a hash without a division.
class BucketCount {
 public:
  explicit BucketCount(int atLeast = 0);  // 0 for none

  int get() const { return m_count; }
  int bucketOf(unsigned hash) const {  // hash % count: the fraction of hash / count, times count
    // The product wraps at 64 bits, which drops the whole part of the quotient. With 7 buckets,
    // hash 10 leaves about 3/7 of 2^64, and 7 times that has 3 in its upper 64 bits.
    const std::uint64_t fraction = m_reciprocal * hash;
    return static_cast<int>(static_cast<unsigned __int128>(fraction) * m_count >> 64);
  }

 private:
  unsigned m_count;
  std::uint64_t m_reciprocal;  // 2^64 / count, rounded up
};

// What hash sets and maps share; V is void for sets.
template <class K, class V, class Hash, class Equal>
class HashedEntries {
 protected:
  struct Node {
    template <class... Values>
    Node(unsigned hash, const K& key, Values&&... value)
        : hash(hash), entry(key, std::forward<Values>(value)...) {}
    static constexpr bool isElement() { return true; }

    Node* next = nullptr;
    // Kept so that relinking, copying and unlinking need no call of Hash, and a lookup compares
    // keys only where the hashes agree.
    unsigned hash;
    Entry<K, V> entry;
  };
  static_assert(alignof(Node) <= 16);
  static constexpr int kFirstNodes = 10;  // for how many elements the first memory is taken

 public:
  template <bool isConst>
  class Iterator : public EntryIterator<Node, K, V, isConst> {
   public:
    using iterator_category = std::forward_iterator_tag;

    Iterator() = default;
    operator Iterator<true>() const { return Iterator<true>(m_table, this->m_node); }

    Iterator& operator++() {
      this->m_node = m_table->nextOf(this->m_node);
      return *this;
    }
    Iterator operator++(int) {
      const Iterator old = *this;
      ++*this;
      return old;
    }
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.m_node == b.m_node; }

   private:
    friend HashedEntries;
    template <bool>
    friend class Iterator;
    Iterator(const HashedEntries* table, Node* node)
        : Iterator::EntryIterator(node), m_table(table) {}

    // Leads from the last node of a bucket to the next bucket. It stays the address of this table
    // when a swap hands the nodes to another one, so don't advance an older iterator after that.
    const HashedEntries* m_table = nullptr;
  };
  using iterator = Iterator<false>;
  using const_iterator = Iterator<true>;
  using value_type = typename iterator::value_type;

  HashedEntries() = default;
  // The delegated constructor completes the object first, so the destructor cleans up if a copy in
  // append throws.
  HashedEntries(const HashedEntries& other) : HashedEntries() { append(other); }
  HashedEntries(HashedEntries&& other) noexcept : HashedEntries() { swap(other); }
  ~HashedEntries() {
    destroyAll();
    std::free(m_buckets);
  }
  HashedEntries& operator=(const HashedEntries& other) {
    copy(other);
    return *this;
  }
  HashedEntries& operator=(HashedEntries&& other) noexcept {
    // The temporary takes the other's elements and leaves with the old ones of this table. Moving
    // a table to itself keeps its elements.
    HashedEntries(std::move(other)).swap(*this);
    return *this;
  }
  void copy(const HashedEntries& other) {
    // The copy is complete before the swap, so one that throws leaves this table as it was.
    if (this != &other) HashedEntries(other).swap(*this);
  }
  void swap(HashedEntries& other) noexcept {
    std::swap(m_buckets, other.m_buckets);
    std::swap(m_count, other.m_count);
    std::swap(m_first, other.m_first);
    m_nodes.swap(other.m_nodes);
  }
  void clear() {
    destroyAll();
    // destroyAll doesn't touch the pool, so size() still gives the old number here. A table that
    // was empty before has nothing but null buckets already.
    if (!isEmpty()) {
      if (size() < m_count.get() / 16) {  // don't go through all of them again for a few elements
        std::free(std::exchange(m_buckets, nullptr));
        m_count = BucketCount();
      }
      // Writes nothing if the array was just given up, as the count is then zero.
      std::fill_n(m_buckets, m_count.get(), nullptr);
    }
    // A new pool drops the storage of all nodes at once and makes the size zero, so it comes after
    // the last use of the old size.
    m_nodes = BlockAllocator(sizeof(Node), kFirstNodes);
    m_first = m_count.get();
  }

  int size() const { return m_nodes.numAllocated(); }
  bool isEmpty() const { return size() == 0; }

  iterator begin() { return {this, firstFrom(m_first)}; }
  iterator end() { return {this, nullptr}; }
  const_iterator begin() const { return {this, firstFrom(m_first)}; }
  const_iterator end() const { return {this, nullptr}; }

  iterator find(const K& key) { return {this, findNode(key, Hash()(key))}; }
  const_iterator find(const K& key) const { return {this, findNode(key, Hash()(key))}; }
  bool contains(const K& key) const { return findNode(key, Hash()(key)); }

  iterator erase(const_iterator position) {
    KR_CHECK(position != end());
    Node* const node = position.m_node;
    // Found before the removal, which destroys the node and its link.
    Node* const next = nextOf(node);
    const int bucket = m_count.bucketOf(node->hash);
    remove(node);
    // True only if remove() emptied the first bucket and went one further. The next element is
    // then the first of all: if bucket 2 is emptied and the next element is in 9, m_first goes
    // from 3 to 9.
    if (m_first > bucket && next) m_first = m_count.bucketOf(next->hash);
    return {this, next};
  }
  // Gives the number of elements erased, 0 or 1. The key may be the element's own, as it isn't
  // read after the removal.
  int eraseMatching(const K& key) {
    Node* const node = findNode(key, Hash()(key));
    if (node) remove(node);
    return node != nullptr;
  }

  void rehash(int n) {  // room for n elements without growing
    if (n > m_count.get()) setBuckets(n);
  }

 protected:
  template <class... Values>
  pair<iterator, bool> insertNew(const K& key, Values&&... value) {
    const unsigned hash = Hash()(key);
    // An element that is there keeps its value, and the new one isn't used.
    if (Node* node = findNode(key, hash)) return {{this, node}, false};
    // Keeps at most one element per bucket on average: the first insertion makes 7 buckets and the
    // eighth 13. It comes before the allocation, so that a failure to grow leaves no unlinked
    // node.
    if (size() >= m_count.get()) setBuckets(size() + 1);
    void* storage = m_nodes.alloc();
    Node* node;
    try {
      node =
          std::construct_at(static_cast<Node*>(storage), hash, key, std::forward<Values>(value)...);
    } catch (...) {
      // Otherwise size() would count a node that is in no bucket.
      m_nodes.free(storage);
      throw;
    }
    enter(node);
    return {{this, node}, true};
  }

 private:
  Node* findNode(const K& key, unsigned hash) const {
    // Without buckets bucketOf gives 0, which is no valid index either.
    if (!m_buckets) return nullptr;
    Node* node = m_buckets[m_count.bucketOf(hash)];
    while (node && !(node->hash == hash && Equal()(node->entry.first, key))) node = node->next;
    return node;
  }
  Node* firstFrom(int bucket) const {
    for (; bucket < m_count.get(); ++bucket)
      if (m_buckets[bucket]) return m_buckets[bucket];
    return nullptr;
  }
  Node* nextOf(Node* node) const {
    return node->next ? node->next : firstFrom(m_count.bucketOf(node->hash) + 1);
  }
  void enter(Node* node) {
    const int bucket = m_count.bucketOf(node->hash);
    // The newest node goes to the front of its chain, so linking takes the same time however long
    // the chain is.
    node->next = std::exchange(m_buckets[bucket], node);
    m_first = std::min(m_first, bucket);
  }

  // Doesn't look for the next element: in a table that was larger once it can be far away.
  void remove(Node* node) {
    const int bucket = m_count.bucketOf(node->hash);
    // Points to the link that leads to the node, be it the bucket or another node's, so the first
    // one of a chain is no special case. The node must be in this table, or the walk runs past the
    // end.
    Node** link = &m_buckets[bucket];
    while (*link != node) link = &(*link)->next;
    *link = node->next;
    std::destroy_at(node);
    m_nodes.free(node);
    // With m_first at the end, begin() of an empty table looks at no bucket at all.
    if (isEmpty())
      m_first = m_count.get();
    else if (bucket == m_first && !m_buckets[bucket])
      ++m_first;
  }

  void setBuckets(int atLeast) {
    const BucketCount count(atLeast);
    auto** buckets = static_cast<Node**>(reallocate(nullptr, count.get() * sizeof(Node*)));
    std::fill_n(buckets, count.get(), nullptr);
    // From here `buckets` is the old array. The new array, its count and m_first must be in place
    // before enter() uses them.
    std::swap(buckets, m_buckets);
    const int old = std::exchange(m_count, count).get();
    m_first = count.get();
    // The inner loop steps to the next node before enter() overwrites the link.
    for (int i = 0; i < old; ++i)
      for (Node* node = buckets[i]; node;) enter(std::exchange(node, node->next));
    std::free(buckets);
  }

  // Only for a table that is still empty: the buckets are counted for the other's elements alone.
  void append(const HashedEntries& other) {
    if (other.isEmpty()) return;
    setBuckets(other.size());
    // The copied node brings the other table's link along, which enter() replaces.
    for (Node* from = other.firstFrom(0); from; from = other.nextOf(from))
      enter(std::construct_at(static_cast<Node*>(m_nodes.alloc()), *from));
  }
  // Leaves the buckets pointing at destroyed nodes, so the caller has to reset or free them.
  // Elements with trivial destructors need no walk.
  void destroyAll() {  // the storage goes with the pool
    if constexpr (!std::is_trivially_destructible_v<Entry<K, V>>) {
      for (int i = m_first; i < m_count.get(); ++i)
        for (Node* node = m_buckets[i]; node;) std::destroy_at(std::exchange(node, node->next));
    }
  }

  // Null exactly when the count is zero.
  Node** m_buckets = nullptr;
  BucketCount m_count;
  int m_first = 0;  // no bucket before this one has elements
  BlockAllocator m_nodes{sizeof(Node), kFirstNodes};
};

// Elements come in any order, but in the same one after the same insertions. Inserting gives the
// element with the key and whether it is new.
template <class K, class Hash = hash<K>, class Equal = equal_to<K>>
class unordered_set : public HashedEntries<K, void, Hash, Equal> {
 public:
  using typename unordered_set::HashedEntries::iterator;

  unordered_set() = default;
  unordered_set(std::initializer_list<K> keys) {
    // Of equal keys the first one stays.
    for (const K& key : keys) insert(key);
  }
  pair<iterator, bool> insert(const K& key) { return this->insertNew(key); }
};

template <class K, class V, class Hash = hash<K>, class Equal = equal_to<K>>
class unordered_map : public HashedEntries<K, V, Hash, Equal> {
 public:
  using typename unordered_map::HashedEntries::iterator;

  pair<iterator, bool> insert(const K& key) { return this->insertNew(key); }
  pair<iterator, bool> insert(const K& key, V value) {
    return this->insertNew(key, std::move(value));
  }

  // The value of the key, which is inserted with a value-initialised one when it is absent.
  V* getValuePtr(const K& key) { return &insert(key).first.value(); }
  // The reference outlasts later insertions, since growing doesn't move nodes; erasing the element
  // ends it.
  V& operator[](const K& key) { return *getValuePtr(key); }
};

template <class K, class V, class Hash = hash<K>, class Equal = equal_to<K>>
using HashTable = unordered_map<K, V, Hash, Equal>;

}  // namespace kr
