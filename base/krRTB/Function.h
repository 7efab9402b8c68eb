#pragma once

namespace krRTB {

// A slot: what a signal calls.
class FunctionBase {
 public:
  virtual ~FunctionBase() = default;
  virtual bool isGlobalFunction(void* /*function*/) { return false; }
  virtual bool isInstance(void* /*object*/) { return false; }  // compares plain addresses
};

template <class... Arguments>
class Function : public FunctionBase {
 public:
  virtual void call(Arguments... arguments) = 0;
};

template <class C, class... Arguments>
class MemberFunction : public Function<Arguments...> {
 public:
  MemberFunction(C* object, void (C::*function)(Arguments...))
      : m_object(object), m_function(function) {}

  bool isInstance(void* object) override { return m_object == object; }
  void call(Arguments... arguments) override {
    (m_object->*m_function)(static_cast<Arguments&&>(arguments)...);
  }

 private:
  C* m_object;
  void (C::*m_function)(Arguments...);
};

template <class... Arguments>
class GlobalFunction : public Function<Arguments...> {
 public:
  explicit GlobalFunction(void (*function)(Arguments...)) : m_function(function) {}

  bool isGlobalFunction(void* function) override {
    return reinterpret_cast<void*>(m_function) == function;
  }
  void call(Arguments... arguments) override { m_function(static_cast<Arguments&&>(arguments)...); }

 private:
  void (*m_function)(Arguments...);
};

template <class C>
using FunctionVoidMember = MemberFunction<C>;
template <class T, class C>
using FunctionArgMember = MemberFunction<C, T>;
template <class A, class B, class C>
using Function2ArgsMember = MemberFunction<C, A, B>;
template <class A, class B, class D, class C>
using Function3ArgsMember = MemberFunction<C, A, B, D>;

using FunctionVoidGlobal = GlobalFunction<>;
template <class T>
using FunctionArgGlobal = GlobalFunction<T>;
template <class A, class B>
using Function2ArgsGlobal = GlobalFunction<A, B>;
template <class A, class B, class D>
using Function3ArgsGlobal = GlobalFunction<A, B, D>;

}  // namespace krRTB
