#pragma once

#include "kr/list.h"
#include "krUtil/BitField.h"
#include "support/paging/GeometryData.h"
#include "support/paging/SurfaceData.h"

namespace krSupport {

// Says how geometry is to be turned into draw buffers. Bit i of `deleted` leaves mesh i out, that
// of `reversed` turns it over.
class ConversionData : public kr::Thing {
 public:
  ConversionData(bool flipNormals, krUtil::BitFieldAuto deleted, krUtil::BitFieldAuto reversed);

  bool shouldFlipNormals() const { return m_flipNormals; }
  const krUtil::BitFieldAuto& getDeleted() const { return m_deleted; }
  const krUtil::BitFieldAuto& getReversed() const { return m_reversed; }

  // The text under which the result is cached, such as "U|0101|". True if it will mean the same in
  // later sessions; a key that holds an address or a serial number won't.
  virtual bool getCacheKey(krString::IString& key) const;
  static constexpr char getSeparator() { return '|'; }

 protected:
  ~ConversionData() override = default;

 private:
  bool m_flipNormals;
  krUtil::BitFieldAuto m_deleted, m_reversed;
};

// Of the meshes of several GeometryData, which are counted through in the order of adding.
class GeometryConversionData : public ConversionData {
 public:
  using List = kr::list<kr::Reference<GeometryData>>;

  GeometryConversionData(bool merge, bool flipNormals, krUtil::BitFieldAuto deleted,
                         krUtil::BitFieldAuto reversed);

  bool shouldMerge() const { return m_merge; }
  void addGeometryData(GeometryData& data) { m_geometry.append(&data); }
  int getGeometryDataCount() const { return m_geometry.size(); }
  List::iterator begin() { return m_geometry.begin(); }
  List::iterator end() { return m_geometry.end(); }
  List::const_iterator begin() const { return m_geometry.begin(); }
  List::const_iterator end() const { return m_geometry.end(); }

  bool getCacheKey(krString::IString& key) const override;

 protected:
  ~GeometryConversionData() override = default;

 private:
  List m_geometry;
  bool m_merge;
};

class SurfaceConversionData : public ConversionData {
 public:
  SurfaceConversionData(SurfaceData& data, bool flipNormals, krUtil::BitFieldAuto deleted,
                        krUtil::BitFieldAuto reversed);

  kr::Reference<SurfaceData> getSurfaceData() const { return m_surfaceData; }

  bool getCacheKey(krString::IString& key) const override;

 protected:
  ~SurfaceConversionData() override = default;

 private:
  kr::Reference<SurfaceData> m_surfaceData;
};

}  // namespace krSupport
