#include "krRTB/Signal.h"

#include <utility>

namespace krRTB {

template <Connection::Link Connection::*link>
void Connection::enter(Connection*& first) {
  Link& own = this->*link;
  own.next = first;
  own.toThis = &first;
  if (first) (first->*link).toThis = &own.next;
  first = this;
}

template <Connection::Link Connection::*link>
void Connection::leave() {
  Link& own = this->*link;
  if (!own.toThis) return;
  *own.toThis = own.next;
  if (own.next) (own.next->*link).toThis = own.toThis;
  own = {};
}

// A pinned connection stays in the signal's list, since the emission goes on from there.
void Connection::end() {
  leave<&Connection::m_ofClient>();
  m_ended = true;
  if (m_pins == 0) destroy();
}

void Connection::destroy() {
  leave<&Connection::m_ofSignal>();
  delete this;
}

SignalClient::~SignalClient() {
  while (m_first) m_first->end();
}

Connection* SignalBase::addCallback(FunctionBase* function) {
  function->enter<&Connection::m_ofSignal>(m_first);
  return function;
}

Connection* SignalBase::addCallback(FunctionBase* function, SignalClient& client) {
  function->enter<&Connection::m_ofClient>(client.m_first);
  return addCallback(function);
}

void SignalBase::disconnect(Connection* connection) {
  if (connection && !connection->m_ended) connection->end();
}

void SignalBase::disconnectInstance(const void* object) {
  for (Connection* connection = m_first; connection;) {
    Connection* next = connection->m_ofSignal.next;
    if (connection->isInstance(const_cast<void*>(object))) disconnect(connection);
    connection = next;
  }
}

void SignalBase::disconnectAll() {
  while (Connection* connection = m_first) {
    connection->leave<&Connection::m_ofSignal>();
    disconnect(connection);
  }
}

int SignalBase::numConnections() const {
  int count = 0;
  for (const Connection* c = m_first; c; c = c->m_ofSignal.next) count += !c->m_ended;
  return count;
}

}  // namespace krRTB
