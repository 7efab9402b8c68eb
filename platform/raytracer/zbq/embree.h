// Embree, release 3 or 4. Both are called as release 4 is: without a context. Searches with a
// filter look into scenes that have the flag kFilteredScene, and hand it their context.
#pragma once

#if __has_include(<embree4/rtcore.h>)
#include <embree4/rtcore.h>

constexpr RTCSceneFlags kFilteredScene = RTC_SCENE_FLAG_FILTER_FUNCTION_IN_ARGUMENTS;

struct FilterContext : RTCRayQueryContext {
  FilterContext() { rtcInitRayQueryContext(this); }
};
inline void rtcIntersect1(RTCScene scene, RTCRayHit* hit, RTCFilterFunctionN filter,
                          FilterContext* context) {
  RTCIntersectArguments arguments;
  rtcInitIntersectArguments(&arguments);
  arguments.flags = RTC_RAY_QUERY_FLAG_INVOKE_ARGUMENT_FILTER;
  arguments.filter = filter;
  arguments.context = context;
  rtcIntersect1(scene, hit, &arguments);
}
#else
#include <embree3/rtcore.h>

constexpr RTCSceneFlags kFilteredScene = RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION;

struct FilterContext : RTCIntersectContext {
  FilterContext() { rtcInitIntersectContext(this); }
};
inline void rtcIntersect1(RTCScene scene, RTCRayHit* hit, RTCFilterFunctionN filter,
                          FilterContext* context) {
  context->filter = filter;
  rtcIntersect1(scene, context, hit);
}

struct EmptyContext : RTCIntersectContext {
  EmptyContext() { rtcInitIntersectContext(this); }
  RTCIntersectContext* get() { return this; }
};
inline void rtcIntersect1(RTCScene scene, RTCRayHit* hit) {
  rtcIntersect1(scene, EmptyContext().get(), hit);
}
inline void rtcOccluded1(RTCScene scene, RTCRay* ray) {
  rtcOccluded1(scene, EmptyContext().get(), ray);
}
inline void rtcOccluded4(const int* valid, RTCScene scene, RTCRay4* rays) {
  rtcOccluded4(valid, scene, EmptyContext().get(), rays);
}
#endif
