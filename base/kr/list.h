/*
 * Keeps copies of values in nodes that form a ring, closed by a head without a value inside the
 * list object. The head serves as end(), and in an empty list it points to itself, so linking and
 * unlinking need no special case at either side. Since the outer nodes point into the list object,
 * whatever hands nodes to another list has to set these links anew and correct both sizes. Copies
 * are built in a list of their own and then swapped or spliced in, so a failing copy changes
 * nothing here.
 */
#pragma once

#include <algorithm>
#include <iterator>
#include <utility>

#include "kr/functional.h"
#include "kr/vector.h"

namespace kr {

// A doubly linked list. Positions stay valid until their own element is erased.
template <class T>
class list {
  struct Link {
    Link* next;
    Link* previous;
  };
  struct Node : Link {
    explicit Node(const T& value) : value(value) {}
    T value;
  };

  template <class Value>
  class Iterator {
   public:
    using iterator_category = std::bidirectional_iterator_tag;
    using value_type = T;
    using difference_type = std::ptrdiff_t;
    using pointer = Value*;
    using reference = Value&;

    Iterator() = default;
    operator Iterator<const T>() const { return Iterator<const T>(m_link); }
    Value& operator*() const { return static_cast<Node*>(m_link)->value; }
    Value* operator->() const { return &**this; }
    Iterator& operator++() { return m_link = m_link->next, *this; }
    Iterator& operator--() { return m_link = m_link->previous, *this; }
    Iterator operator++(int) { return std::exchange(*this, Iterator(m_link->next)); }
    Iterator operator--(int) { return std::exchange(*this, Iterator(m_link->previous)); }
    bool operator==(const Iterator&) const = default;

   private:
    friend list;
    template <class>
    friend class Iterator;
    explicit Iterator(Link* link) : m_link(link) {}

    Link* m_link = nullptr;
  };

 public:
  using value_type = T;
  using iterator = Iterator<T>;
  using const_iterator = Iterator<const T>;

  list() = default;
  list(std::initializer_list<T> values) : list() { insert(end(), values.begin(), values.end()); }
  list(const list& other) : list() { append(other); }
  list(list&& other) noexcept { swap(other); }
  ~list() { clear(); }
  list& operator=(const list& other) {
    copy(other);
    return *this;
  }
  list& operator=(list&& other) noexcept {
    // The temporary takes the old elements with it, and the other list is left empty. Assigned to
    // itself, the list gets its elements back by the swap.
    list(std::move(other)).swap(*this);
    return *this;
  }
  void copy(const list& other) {
    if (this != &other) list(other).swap(*this);
  }
  void swap(list& other) noexcept {
    list* const both[] = {this, &other};
    std::swap(m_head, other.m_head);
    std::swap(m_size, other.m_size);
    for (list* l : both) {
      // An empty list has just received links to the other one's head. They must be reset first,
      // or the next line would write into the other list.
      if (!l->m_size) l->m_head = {&l->m_head, &l->m_head};
      l->m_head.next->previous = l->m_head.previous->next = &l->m_head;
    }
  }

  int size() const { return m_size; }
  bool isEmpty() const { return m_size == 0; }
  void clear() { erase(begin(), end()); }

  iterator begin() { return iterator(m_head.next); }
  iterator end() { return iterator(&m_head); }
  const_iterator begin() const { return const_iterator(m_head.next); }
  const_iterator end() const { return const_iterator(const_cast<Link*>(&m_head)); }

  T& front() { return KR_CHECK(m_size), *begin(); }
  const T& front() const { return KR_CHECK(m_size), *begin(); }
  T& back() { return KR_CHECK(m_size), *--end(); }
  const T& back() const { return KR_CHECK(m_size), *--end(); }

  void append(const T& value) { insert(end(), value); }
  void prepend(const T& value) { insert(begin(), value); }
  void append(const list& other) { insert(end(), other.begin(), other.end()); }

  iterator insert(const_iterator position, const T& value) {
    Link* node = new Node(value);
    Link* next = position.m_link;
    *node = {next, next->previous};
    // Works from the right: the node before gets its new link while next->previous still leads to
    // it.
    next->previous = next->previous->next = node;
    ++m_size;
    return iterator(node);
  }
  template <std::input_iterator Input>
  iterator insert(const_iterator position, Input first, Input last) {
    // Without it, inserting a list into itself at the end would go on for ever, as each copy would
    // push the end further away.
    list copies;  // which may be of this list
    for (; first != last; ++first) copies.append(*first);
    // Taken before splice empties the copies. It names the node, which moves without changing its
    // address; an empty range gives back the position.
    const iterator result = copies.isEmpty() ? iterator(position.m_link) : copies.begin();
    splice(position, copies);
    return result;
  }

  iterator erase(const_iterator position) {
    KR_CHECK(position != end());
    Link* node = position.m_link;
    // Read before the node is deleted. After the last element this is the head, so the result is
    // end().
    Link* next = node->next;
    next->previous = node->previous;
    node->previous->next = next;
    --m_size;
    delete static_cast<Node*>(node);
    return iterator(next);
  }
  iterator erase(const_iterator first, const_iterator last) {
    while (first != last) first = erase(first);
    return iterator(last.m_link);
  }
  int eraseMatching(const T& value) {
    list matching;  // erased at the end, since the value may be one of them
    for (iterator i = begin(); i != end();) {
      // Steps on before the node moves, since its links then lead through the other list.
      const iterator found = i++;
      if (*found == value) matching.take(found, *this);
    }
    return matching.size();
  }
  void eraseFront() { erase(begin()); }
  void eraseBack() { erase(--end()); }

  iterator find(const T& value) { return std::find(begin(), end(), value); }
  const_iterator find(const T& value) const { return std::find(begin(), end(), value); }

  // Moves all elements of the other list here, before the position.
  void splice(const_iterator position, list& other) {
    if (&other == this || other.isEmpty()) return;
    Link* next = position.m_link;
    Link* first = other.m_head.next;
    Link* last = other.m_head.previous;
    // For X Y put before B in A B: X gets A as previous, A gets X as next, Y gets B as next. B's
    // own link changes last, because until then it is the way to A.
    first->previous = next->previous;
    first->previous->next = first;
    last->next = next;
    next->previous = last;
    m_size += std::exchange(other.m_size, 0);
    // Otherwise the other list would still reach the nodes and delete them in its destructor.
    other.m_head = {&other.m_head, &other.m_head};
  }

  void reverse() {
    Link* link = &m_head;
    do {
      std::swap(link->next, link->previous);
      // After the exchange, previous holds the former next, so this goes forward in the old order.
      // The head is turned too, which swaps first and last.
      link = link->previous;
    } while (link != &m_head);
  }

  template <class Less>
  void sort(Less isLess) {  // equal elements keep their order
    // Only pointers are sorted: values stay where they are, and iterators keep their elements. The
    // links change after the last comparison, so one that throws leaves the list as it was.
    vector<Node*> nodes;
    nodes.reserve(m_size);
    for (Link* link = m_head.next; link != &m_head; link = link->next)
      nodes.append(static_cast<Node*>(link));
    std::stable_sort(nodes.begin(), nodes.end(),
                     [&](const Node* a, const Node* b) { return isLess(a->value, b->value); });
    Link* last = &m_head;
    for (Node* node : nodes) {
      last->next = node;
      node->previous = last;
      last = node;
    }
    last->next = &m_head;
    m_head.previous = last;
  }
  void sort() { sort(less<T>()); }

  friend bool operator==(const list& a, const list& b) {
    // Equal sizes come first, as std::equal is not told where b ends.
    return a.m_size == b.m_size && std::equal(a.begin(), a.end(), b.begin());
  }

 private:
  // The position must belong to the other list, whose size goes down. The node is appended here
  // without copying its value.
  void take(iterator position, list& other) {  // one node of the other list
    Link* node = position.m_link;
    node->next->previous = node->previous;
    node->previous->next = node->next;
    --other.m_size;
    *node = {&m_head, m_head.previous};
    m_head.previous = m_head.previous->next = node;
    ++m_size;
  }

  Link m_head{&m_head, &m_head};
  int m_size = 0;
};

}  // namespace kr
