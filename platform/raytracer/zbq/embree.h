// Embree, release 3 or 4. Both are called as release 4 is: without a context.
#pragma once

#if __has_include(<embree4/rtcore.h>)
#include <embree4/rtcore.h>
#else
#include <embree3/rtcore.h>

struct EmptyContext : RTCIntersectContext {
  EmptyContext() { rtcInitIntersectContext(this); }
  RTCIntersectContext* get() { return this; }
};
inline void rtcIntersect1(RTCScene scene, RTCRayHit* hit) {
  rtcIntersect1(scene, EmptyContext().get(), hit);
}
inline void rtcOccluded1(RTCScene scene, RTCRay* ray) { rtcOccluded1(scene, EmptyContext().get(), ray); }
inline void rtcOccluded4(const int* valid, RTCScene scene, RTCRay4* rays) {
  rtcOccluded4(valid, scene, EmptyContext().get(), rays);
}
#endif
