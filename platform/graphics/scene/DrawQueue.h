#pragma once

#include "QVR/Scene.h"

namespace QVR::Graphics {

// Sets the context up for one item and draws it.
void drawItem(ADrawContext& context, IRenderItem& item, SharedMatrix* matrix,
              GraphicScheme* scheme);

// Items of a pass. Where their order doesn't show, the near ones go first and equal effects
// together.
class DrawQueue : public ValueObserver {
 public:
  ~DrawQueue() override { Clear(); }
  void Begin(ADrawContext& context);
  void Add(IRenderItem* item, SharedMatrix* matrix, GraphicScheme* scheme, const SBox3& box);
  void Draw();  // and empties it
  void Clear();
  void ValuesAboutToChange() override { Draw(); }

 private:
  struct Entry {
    AutoPtr<IRenderItem> item;
    AutoPtr<EffectInstance> effect;
    AutoPtr<SharedMatrix> matrix;
    AutoPtr<GraphicScheme> scheme;
    float depth;
  };
  void Sort();
  const Entry& At(std::size_t i) const { return mEntries[mSorts ? mOrder[i].second : i]; }
  void FetchAhead(std::size_t next) const;

  ADrawContext* mContext = nullptr;
  bool mSorts = false;
  vec4<float> mDepthPlane;  // depth of a point along the view
  std::vector<Entry> mEntries;
  std::vector<std::pair<std::uint64_t, int>> mOrder;
};

}  // namespace QVR::Graphics
