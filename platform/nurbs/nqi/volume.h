#pragma once

#include "nq/nq_records.h"

namespace nqi {

// What a shell encloses, by the divergence theorem: positive when its faces' normals point
// outwards. Meaningless for an open shell.
double volume(const nq_shell* shell);

// The part of that which belongs to one face: a third of the integral of (S - O).N over it. With
// `area` its surface area instead.
double faceIntegral(const nq_face* face, const double* O, bool area = false);

}  // namespace nqi
