#pragma once

namespace krRTB {

class SignalBase;
class SignalClient;

// A slot: what a signal calls. Once connected it belongs to the signal and is its own place in the
// lists of signal and client, so that a connection takes one allocation.
class FunctionBase {
 public:
  FunctionBase() = default;
  FunctionBase(const FunctionBase&) = delete;
  FunctionBase& operator=(const FunctionBase&) = delete;
  virtual ~FunctionBase() = default;
  virtual bool isGlobalFunction(void* /*function*/) { return false; }
  virtual bool isInstance(void* /*object*/) { return false; }  // compares plain addresses

  void block(bool blocked) { m_blocked = blocked; }

 private:
  friend SignalBase;
  friend SignalClient;

  // A list whose items know the pointer that leads to them, so that they can leave it alone.
  struct Link {
    FunctionBase* next = nullptr;
    FunctionBase** toThis = nullptr;
  };

  class Pin {  // keeps a slot alive while it runs
   public:
    explicit Pin(FunctionBase& slot) : m_slot(slot) { ++slot.m_pins; }
    ~Pin() {
      if (--m_slot.m_pins == 0 && m_slot.m_ended) m_slot.destroy();
    }

   private:
    FunctionBase& m_slot;
  };

  template <Link FunctionBase::*link>
  void enter(FunctionBase*& first);
  template <Link FunctionBase::*link>
  void leave();
  void end();
  void destroy();

  Link m_ofSignal;
  Link m_ofClient;
  int m_pins = 0;
  bool m_blocked = false;
  bool m_ended = false;  // to be deleted when the last pin goes
};

using Connection = FunctionBase;  // a slot that is connected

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
