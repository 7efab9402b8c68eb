#pragma once

#include "krLinear/Point.h"
#include "krLinear/tolerances.h"
#include "modelbase/tpf/tpf_interface.h"

// Points and vectors in packets, as bare arrays of three doubles.
namespace krModelDefn {

template <class Triple>
void writeTriple(tpf_write_interface& out, const Triple& triple) {
  const double values[] = {triple.x, triple.y, triple.z};
  out.context().writeDoubles(values, 3);
}

template <class Triple>
Triple readTriple(tpf_read_interface& in) {
  double values[3] = {};
  in.context().readDoubles(values, 3);
  return Triple(values);
}

// Normalizing may move the last bit, so what is a unit vector already is taken as it stands.
template <>
inline krLinear::Normal readTriple(tpf_read_interface& in) {
  const auto stored = readTriple<krLinear::Vector>(in);
  krLinear::Normal normal(stored);
  if (normal.isValid() && (normal - stored).length() < krLinear::epsilonTol)
    static_cast<krLinear::Vector&>(normal) = stored;
  return normal;
}

}  // namespace krModelDefn
