// The matrices and boxes of QVR/Math.h.
#include "QVR/Math.h"

namespace QVR {

// The inverse, by the 2 x 2 minors of the upper and the lower half.
template <class T>
mat4<T> inverse(const mat4<T>& a) {
  const T* m = a.m;
  const T s0 = m[0] * m[5] - m[4] * m[1], s1 = m[0] * m[6] - m[4] * m[2];
  const T s2 = m[0] * m[7] - m[4] * m[3], s3 = m[1] * m[6] - m[5] * m[2];
  const T s4 = m[1] * m[7] - m[5] * m[3], s5 = m[2] * m[7] - m[6] * m[3];
  const T c0 = m[8] * m[13] - m[12] * m[9], c1 = m[8] * m[14] - m[12] * m[10];
  const T c2 = m[8] * m[15] - m[12] * m[11], c3 = m[9] * m[14] - m[13] * m[10];
  const T c4 = m[9] * m[15] - m[13] * m[11], c5 = m[10] * m[15] - m[14] * m[11];
  const T det = s0 * c5 - s1 * c4 + s2 * c3 + s3 * c2 - s4 * c1 + s5 * c0;
  const T d = det != 0 ? 1 / det : 0;
  return {{(m[5] * c5 - m[6] * c4 + m[7] * c3) * d, (-m[1] * c5 + m[2] * c4 - m[3] * c3) * d,
           (m[13] * s5 - m[14] * s4 + m[15] * s3) * d, (-m[9] * s5 + m[10] * s4 - m[11] * s3) * d,
           (-m[4] * c5 + m[6] * c2 - m[7] * c1) * d, (m[0] * c5 - m[2] * c2 + m[3] * c1) * d,
           (-m[12] * s5 + m[14] * s2 - m[15] * s1) * d, (m[8] * s5 - m[10] * s2 + m[11] * s1) * d,
           (m[4] * c4 - m[5] * c2 + m[7] * c0) * d, (-m[0] * c4 + m[1] * c2 - m[3] * c0) * d,
           (m[12] * s4 - m[13] * s2 + m[15] * s0) * d, (-m[8] * s4 + m[9] * s2 - m[11] * s0) * d,
           (-m[4] * c3 + m[5] * c1 - m[6] * c0) * d, (m[0] * c3 - m[1] * c1 + m[2] * c0) * d,
           (-m[12] * s3 + m[13] * s1 - m[14] * s0) * d, (m[8] * s3 - m[9] * s1 + m[10] * s0) * d}};
}

template <class T>
T determinant(const mat4<T>& a) {
  const T* m = a.m;
  return (m[0] * m[5] - m[4] * m[1]) * (m[10] * m[15] - m[14] * m[11]) -
         (m[0] * m[6] - m[4] * m[2]) * (m[9] * m[15] - m[13] * m[11]) +
         (m[0] * m[7] - m[4] * m[3]) * (m[9] * m[14] - m[13] * m[10]) +
         (m[1] * m[6] - m[5] * m[2]) * (m[8] * m[15] - m[12] * m[11]) -
         (m[1] * m[7] - m[5] * m[3]) * (m[8] * m[14] - m[12] * m[10]) +
         (m[2] * m[7] - m[6] * m[3]) * (m[8] * m[13] - m[12] * m[9]);
}

template mat4<float> inverse(const mat4<float>&);
template mat4<double> inverse(const mat4<double>&);
template float determinant(const mat4<float>&);
template double determinant(const mat4<double>&);

namespace Objects {

ADevMatrix ADevMatrix::Translation(float x, float y, float z) {
  return mat4<float>{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1}};
}

ADevMatrix ADevMatrix::ComputeFOVProjection(float fov, float aspect, float near, float far, bool) {
  const float scale = 1 / std::tan(fov / 2), depth = far / (far - near);
  return mat4<float>{
      {scale / aspect, 0, 0, 0, 0, scale, 0, 0, 0, 0, depth, 1, 0, 0, -near * depth, 0}};
}

ADevMatrix ADevMatrix::ComputeOrthoProjection(float width, float height, float near, float far,
                                              bool) {
  const float depth = 1 / (far - near);
  return mat4<float>{
      {2 / width, 0, 0, 0, 0, 2 / height, 0, 0, 0, 0, depth, 0, 0, 0, -near * depth, 1}};
}

ADevMatrix ADevMatrix::ComputeViewMatrix(const vec3<float>& eye, const vec3<float>& direction,
                                         const vec3<float>& up) {
  const vec3<float> z = normalize(direction), x = normalize(cross(up, z)), y = cross(z, x);
  return mat4<float>{{x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, -dot(x, eye),
                      -dot(y, eye), -dot(z, eye), 1}};
}

void SBox3::IncludeBox(const SBox3& other) {
  for (int i = 0; i < 3; ++i) {
    mMin[i] = std::min(mMin[i], other.mMin[i]);
    mMax[i] = std::max(mMax[i], other.mMax[i]);
  }
  mRadius = -1;
}

void SBox3::ValidateSphere() {
  if (mRadius >= 0 || IsEmpty()) return;
  mRadius = std::hypot(mMax[0] - mMin[0], mMax[1] - mMin[1], mMax[2] - mMin[2]) / 2;
}

void SBox3::TransformAndRebox(const SharedMatrix& matrix) {
  TransformAndRebox(matrix.mMatrix.mMatrix);
}

// Each side of the new box takes, from every axis of the old one, the end that reaches farther.
void SBox3::TransformAndRebox(const mat4<float>& matrix) {
  if (IsEmpty()) return;
  SBox3 box;
  for (int j = 0; j < 3; ++j) {
    box.mMin[j] = box.mMax[j] = matrix.m[12 + j];
    for (int i = 0; i < 3; ++i) {
      const double a = mMin[i] * matrix.m[4 * i + j], b = mMax[i] * matrix.m[4 * i + j];
      box.mMin[j] += std::min(a, b);
      box.mMax[j] += std::max(a, b);
    }
  }
  *this = box;
}

template <class T>
Circle<T>::Circle(const vec3<T>& p1, const vec3<T>& p2, const vec3<T>& p3) {
  const vec3<T> a = p2 - p1, b = p3 - p1, n = cross(a, b);
  const T size = dot(n, n);
  this->mCenter = p1;
  if (!(size > 0)) return;
  const vec3<T> toCenter = (cross(n, a) * dot(b, b) + cross(b, n) * dot(a, a)) * (1 / (2 * size));
  this->mCenter = p1 + toCenter;
  this->mRadius = length(toCenter);
  this->mNormal = normalize(n);
}
template struct Circle<float>;
template struct Circle<double>;

}  // namespace Objects
}  // namespace QVR
