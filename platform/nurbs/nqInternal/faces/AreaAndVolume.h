#pragma once

#include "nq/nq_records.h"

namespace nqi {

// What a shell encloses, by the divergence theorem: positive when its faces' normals point
// outwards. Meaningless for an open shell.
double volume(const nq_shell* shell);
// 1 or -1, the sign of that, as quickly as it can be told; 0 for no volume.
int volumeSign(const nq_shell* shell);

// A third of the integral of (S - O).N over a face, its part of the volume.
double faceFlux(const nq_face* face, const double* O);
double faceArea(const nq_face* face);

}  // namespace nqi
