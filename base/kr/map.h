/*
 * Keeps keys in order in a red-black tree whose balancing code knows only links, while the
 * templates add entries and comparisons. An insertion finds a Place by descending or from a hint,
 * builds the node in the pool and then hands it to TreeHeader::link; removal unlinks first, then
 * destroys and frees. The header closes the order into a ring. Header and pool belong together, as
 * nodes linked below the one are stored in the other, so they are swapped as a pair.
 */
#pragma once

#include <initializer_list>
#include <iterator>

#include "kr/BlockAllocator.h"
#include "kr/Entry.h"
#include "kr/functional.h"
#include "kr/pair.h"

namespace kr {

// The links of a red-black tree. Side 0 is left, with the smaller keys, side 1 right.
class TreeLink {
 public:
  TreeLink* child[2] = {};

  // Loads both children while the comparison that chooses one is still under way.
  TreeLink* childAt(bool side) const {
    TreeLink *left = child[0], *right = child[1];
    return side ? right : left;
  }

  TreeLink* parent() const { return reinterpret_cast<TreeLink*>(m_parentAndColor & ~kRed); }
  bool isElement() const { return parent(); }  // not the end
  bool isRed() const { return m_parentAndColor & kRed; }
  void setParent(TreeLink* parent) {
    m_parentAndColor = reinterpret_cast<std::uintptr_t>(parent) | (m_parentAndColor & kRed);
  }
  void setRed(bool red) { m_parentAndColor = (m_parentAndColor & ~kRed) | (red ? kRed : 0); }

 private:
  // TreeLink holds pointers, so its address is even and the lowest bit is free for the colour.
  static constexpr std::uintptr_t kRed = 1;

  // Zero means black and without a parent, which marks the header; a node gets its parent in
  // link().
  std::uintptr_t m_parentAndColor = 0;
};

// The end position: parent of the root, which is its left child, and neighbour of the first
// (ends[0]) and last (ends[1]) element. It alone has no parent.
class TreeHeader : public TreeLink {
 public:
  TreeHeader() = default;
  // A memberwise copy would have ends that point into the other tree, and the root would still
  // name the old header as its parent.
  TreeHeader(const TreeHeader&) = delete;
  // The root's parent, or both ends of an empty tree, must name the header they now belong to;
  // adopt() sets them on both sides.
  void swap(TreeHeader& other) noexcept;

  // The node must have null children and the parent none on that side; for an empty tree that is
  // the header with side 0. The node comes in red, and recolouring and rotations then make sure
  // that no red node has a red parent.
  void link(TreeLink* node, TreeLink* parent, int side);
  // Relinks the next node into the place of one with two children instead of moving its entry, so
  // iterators to other elements stay good. The node's own links are left stale.
  void unlink(TreeLink* node);

  // Goes to the nearest link in the subtree on that side, or else climbs until it comes up from
  // the other side. From the header, side 1 leads to the first element and side 0 to the last.
  static TreeLink* step(TreeLink* link, int side);  // to the next one on that side

  TreeLink* ends[2] = {this, this};

 private:
  void adopt();
  void rotate(TreeLink* link, int side);
  void replace(TreeLink* old, TreeLink* link);
};

// What sets and maps share; V is void for sets.
template <class K, class V, class Less, bool isUnique>
class Tree {
 protected:
  struct Node : TreeLink {
    template <class... Values>
    explicit Node(const K& key, Values&&... value) : entry(key, std::forward<Values>(value)...) {}
    Entry<K, V> entry;
  };
  // The pool is told a node's size but not its alignment.
  static_assert(alignof(Node) <= 16);

 public:
  template <bool isConst>
  class Iterator : public EntryIterator<Node, K, V, isConst> {
   public:
    using iterator_category = std::bidirectional_iterator_tag;

    Iterator() = default;
    // The end is the header, which has no entry, so an iterator there may be moved and compared
    // but not dereferenced.
    explicit Iterator(TreeLink* link) : Iterator::EntryIterator(static_cast<Node*>(link)) {}
    operator Iterator<true>() const { return Iterator<true>(this->m_node); }

    Iterator& operator++() { return *this = Iterator(TreeHeader::step(this->m_node, 1)); }
    Iterator& operator--() { return *this = Iterator(TreeHeader::step(this->m_node, 0)); }
    Iterator operator++(int) {
      const Iterator old = *this;
      ++*this;
      return old;
    }
    Iterator operator--(int) {
      const Iterator old = *this;
      --*this;
      return old;
    }
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.m_node == b.m_node; }

   private:
    friend Tree;
  };
  using iterator = Iterator<false>;
  using const_iterator = Iterator<true>;
  using value_type = typename iterator::value_type;

  Tree() = default;
  explicit Tree(const Less& isLess) : m_less(isLess) {}
  // Delegating makes the object complete before append() runs, so the destructor cleans up the
  // elements linked so far if copying one throws.
  Tree(const Tree& other) : Tree() { append(other); }
  Tree(Tree&& other) noexcept : Tree() { swap(other); }
  ~Tree() { destroyAll(m_header.child[0]); }
  Tree& operator=(const Tree& other) {
    copy(other);
    return *this;
  }
  Tree& operator=(Tree&& other) noexcept {
    Tree(std::move(other)).swap(*this);
    return *this;
  }
  void copy(const Tree& other) {
    // The copy is finished before the swap, so an exception while copying leaves this tree as it
    // was.
    if (this != &other) Tree(other).swap(*this);
  }
  void swap(Tree& other) noexcept {
    m_nodes.swap(other.m_nodes);
    m_header.swap(other.m_header);
    std::swap(m_less, other.m_less);
  }
  void clear() { Tree(m_less).swap(*this); }

  // The pool holds nothing but this tree's nodes, so its count is the size.
  int size() const { return m_nodes.numAllocated(); }
  bool isEmpty() const { return size() == 0; }

  iterator begin() { return iterator(m_header.ends[0]); }
  iterator end() { return iterator(&m_header); }
  const_iterator begin() const { return const_iterator(m_header.ends[0]); }
  const_iterator end() const { return const_iterator(const_cast<TreeHeader*>(&m_header)); }

  iterator find(const K& key) { return iterator(findLink(key)); }
  const_iterator find(const K& key) const { return const_iterator(findLink(key)); }
  bool contains(const K& key) const { return find(key) != end(); }
  iterator lowerBound(const K& key) { return iterator(lower(key)); }
  const_iterator lowerBound(const K& key) const { return const_iterator(lower(key)); }
  iterator upperBound(const K& key) { return iterator(upper(key)); }
  const_iterator upperBound(const K& key) const { return const_iterator(upper(key)); }
  pair<iterator, iterator> equalRange(const K& key) { return {lowerBound(key), upperBound(key)}; }
  pair<const_iterator, const_iterator> equalRange(const K& key) const {
    return {lowerBound(key), upperBound(key)};
  }
  int count(const K& key) const {
    return static_cast<int>(std::distance(lowerBound(key), upperBound(key)));
  }

  iterator erase(const_iterator position) {
    KR_CHECK(position != end());
    // The step needs the node's links, so it comes before the removal.
    const iterator next(TreeHeader::step(position.m_node, 1));
    remove(position.m_node);
    return next;
  }
  int eraseMatching(const K& key) {
    if constexpr (isUnique) {
      const iterator found = find(key);
      if (found == end()) return 0;
      remove(found.m_node);
      return 1;
    }
    // The key is not read after this, so it may refer to an element that is about to go.
    const auto range = equalRange(key);
    int count = 0;
    for (iterator i = range.first; i != range.second; ++count) i = erase(i);
    return count;
  }

  friend bool operator==(const Tree& a, const Tree& b) {
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin());
  }

 protected:
  // Where a new key goes, or the element that is in its way.
  struct Place {
    TreeLink* parent;
    int side;
    TreeLink* equal = nullptr;
  };

  static const K& keyOf(const TreeLink* link) {
    return static_cast<const Node*>(link)->entry.first;
  }

  template <class... Values>
  pair<iterator, bool> insertAt(const Place& place, const K& key, Values&&... value) {
    if (place.equal) return {iterator(place.equal), false};
    void* storage = m_nodes.alloc();
    Node* node;
    try {
      node = std::construct_at(static_cast<Node*>(storage), key, std::forward<Values>(value)...);
    } catch (...) {
      // Nothing is linked yet, so giving back the slot leaves the tree and its size unchanged.
      m_nodes.free(storage);
      throw;
    }
    m_header.link(node, place.parent, place.side);
    return {iterator(node), true};
  }

  Place placeFor(const K& key) {
    // Going right past equal keys puts a new one after them.
    const Place place = descend([&](const K& other) { return !m_less(key, other); });
    if (!isUnique || place.parent == &m_header) return place;
    // Only the element just before the place can be equal. With 2 at the root above 1 and 3, the
    // key 2 goes right, then left of 3; the step back from 3 finds 2.
    TreeLink* before = place.side ? place.parent : TreeHeader::step(place.parent, 0);
    if (before == &m_header || m_less(keyOf(before), key)) return place;
    return {place.parent, place.side, before};
  }

  // The same when the key belongs right before the hint; elsewhere the tree is searched.
  Place placeFor(const_iterator hint, const K& key) {
    TreeLink* next = hint.m_node;
    TreeLink* before = TreeHeader::step(next, 0);
    const bool fitsNext = next == &m_header || m_less(key, keyOf(next));
    const bool fitsBefore = before == &m_header ||
                            (isUnique ? m_less(keyOf(before), key) : !m_less(key, keyOf(before)));
    if (!fitsNext || !fitsBefore) return placeFor(key);
    // Of two neighbours, either the later has no left child or the earlier has no right one, so
    // one of these places is free. In an empty tree both are the header, and side 0 results.
    if (next != &m_header && !next->child[0]) return {next, 0};
    return {before, before != &m_header};
  }

 private:
  void remove(Node* node) {
    m_header.unlink(node);
    std::destroy_at(node);
    m_nodes.free(node);
  }

  // Where a leaf would go that comes right after all keys for which isBefore holds.
  template <class IsBefore>
  Place descend(IsBefore isBefore) const {
    TreeLink* parent = const_cast<TreeHeader*>(&m_header);
    bool side = false;
    for (TreeLink* link = parent->child[0]; link; link = link->childAt(side)) {
      parent = link;
      side = isBefore(keyOf(link));
    }
    return {parent, side};
  }
  static TreeLink* nextTo(const Place& place) {
    return place.side ? TreeHeader::step(place.parent, 1) : place.parent;
  }
  TreeLink* lower(const K& key) const {
    return nextTo(descend([&](const K& other) { return m_less(other, key); }));
  }
  TreeLink* upper(const K& key) const {
    return nextTo(descend([&](const K& other) { return !m_less(key, other); }));
  }
  TreeLink* findLink(const K& key) const {
    TreeLink* link = lower(key);
    return link == &m_header || m_less(key, keyOf(link)) ? const_cast<TreeHeader*>(&m_header)
                                                         : link;
  }

  void append(const Tree& other) {
    m_less = other.m_less;
    for (TreeLink* link = other.m_header.ends[0]; link != &other.m_header;
         link = TreeHeader::step(link, 1)) {
      Node* node =
          std::construct_at(static_cast<Node*>(m_nodes.alloc()), *static_cast<Node*>(link));
      // The copied links still point into the other tree, and link() expects null children.
      static_cast<TreeLink&>(*node) = {};
      // Elements arrive in order, so each goes right of the last without a comparison.
      m_header.link(node, m_header.ends[1], m_header.ends[1] != &m_header);
    }
  }

  // The storage goes with the pool. The depth of the recursion is that of the tree.
  void destroyAll(TreeLink* link) {
    if constexpr (!std::is_trivially_destructible_v<Entry<K, V>>) {
      // Recurses to the right and loops to the left; the left child is read before its parent is
      // destroyed.
      while (link) {
        destroyAll(link->child[1]);
        std::destroy_at(static_cast<Node*>(std::exchange(link, link->child[0])));
      }
    }
  }

  TreeHeader m_header;
  BlockAllocator m_nodes{sizeof(Node), 10};
  [[no_unique_address]] Less m_less;
};

// Keys in ascending order; in multi containers equal ones in the order in which they came.
// Inserting gives the element with the key and whether it is new. A hint makes that fast when
// the key belongs right before it.
template <class K, class Less, bool isUnique>
class BasicSet : public Tree<K, void, Less, isUnique> {
 public:
  using typename BasicSet::Tree::const_iterator;
  using typename BasicSet::Tree::iterator;

  using BasicSet::Tree::Tree;
  // Declaring a constructor suppresses the implicit default one, and the using-declaration does
  // not inherit it.
  BasicSet() = default;
  BasicSet(std::initializer_list<K> keys) {
    for (const K& key : keys) insert(key);
  }
  pair<iterator, bool> insert(const K& key) { return this->insertAt(this->placeFor(key), key); }
  iterator insert(const_iterator hint, const K& key) {
    return this->insertAt(this->placeFor(hint, key), key).first;
  }
};

template <class K, class V, class Less, bool isUnique>
class BasicMap : public Tree<K, V, Less, isUnique> {
 public:
  using typename BasicMap::Tree::const_iterator;
  using typename BasicMap::Tree::iterator;

  using BasicMap::Tree::Tree;
  pair<iterator, bool> insert(const K& key) { return this->insertAt(this->placeFor(key), key); }
  // In a map an insertion does not overwrite: after (3, a), inserting (3, b) returns the element
  // with a, and false. A multimap takes both.
  pair<iterator, bool> insert(const K& key, V value) {
    return this->insertAt(this->placeFor(key), key, std::move(value));
  }
  iterator insert(const_iterator hint, const K& key, V value) {
    return this->insertAt(this->placeFor(hint, key), key, std::move(value)).first;
  }

  // The value of the key, which is inserted with a value-initialised one when it is absent.
  V* getValuePtr(const K& key) requires isUnique { return &insert(key).first.value(); }
  V& operator[](const K& key) requires isUnique { return *getValuePtr(key); }
};

template <class K, class Less = less<K>>
using set = BasicSet<K, Less, true>;
template <class K, class Less = less<K>>
using multiset = BasicSet<K, Less, false>;
template <class K, class V, class Less = less<K>>
using map = BasicMap<K, V, Less, true>;
template <class K, class V, class Less = less<K>>
using multimap = BasicMap<K, V, Less, false>;

}  // namespace kr
