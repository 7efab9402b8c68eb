/*
 * Opens pictures as textures and looks colours up in them by one number, two coordinates or a
 * direction. Opening shares a live texture or its picture where the settings allow; otherwise it
 * loads the file, converts float colours once, and unrolls a panorama that isn't yet by latitude
 * and longitude. Construction fills a table for byte colours and, for a panorama, a chain of
 * halved textures. Coordinates become pairs of texels that one function blends, unless a wide
 * enough blur on this thread sends the lookup to the halved chain.
 */
#include "zbq/texture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <map>
#include <span>

#include "krPicture/Panorama.h"
#include "krPicture/displayCurve.h"
#include "zbq/parallel.h"
#include "zbq/softlight.h"

namespace zbq {

float displayToLight(float value) { return krPicture::displayToLight(value); }

namespace {

using krPicture::Picture;

// Inverting comes first, so it acts on the values as stored and not on the light that the curve
// makes of them.
float convert(float value, const TextureSettings& settings, bool isLinear) {
  if (settings.invert) value = 1 - value;
  return settings.linearize && !isLinear ? displayToLight(value) : value;
}

// Where a coordinate falls between two texels; -1 stands for the border colour.
struct Place {
  int first, second;
  float fraction;
};

// Repeating moves by one size only, so `i` may be at most that far outside: with 4 texels, -1
// becomes 3 and 4 becomes 0. Otherwise any index ends at the nearer edge.
int wrapped(int i, int size, int wrap) {
  if (i >= 0 && i < size) return i;
  if (wrap == kRepeat) return i < 0 ? i + size : i - size;
  return i < 0 ? 0 : size - 1;
}

// Up to its edges a picture shows its own colours alone. Rounding may lead coordinates at an edge
// just beyond it.
bool isBeyondBorder(float u, int wrap) {
  constexpr float kRounding = 1e-5f;
  return wrap == kBorder && (u < -kRounding || u > 1 + kRounding);
}

// Texel centres lie half a step in. With 4 texels u = 0.5 gives x = 1.5, half each of texels 1 and
// 2; u = 0.1 gives -0.1, which is 0.9 of texel 0 and, when repeating, 0.1 of texel 3.
Place place(float u, int size, int wrap) {
  if (isBeyondBorder(u, wrap)) return {-1, -1, 0};
  if (wrap == kRepeat) u -= std::floor(u);
  // The limits also keep the cast to int below defined for huge coordinates.
  const float x = clamp(u * size - 0.5f, -1, size);
  const float below = std::floor(x);
  const int i = static_cast<int>(below);
  return {wrapped(i, size, wrap), wrapped(i + 1, size, wrap), x - below};
}

// Time and size make a changed file a new key. Members compare in this order, so the keys of one
// state of a file are neighbours in a map; Texture::open relies on that.
struct Key {
  std::u16string file;
  std::filesystem::file_time_type time;
  std::uintmax_t size;
  TextureSettings settings;
  auto operator<=>(const Key&) const = default;
  bool hasSameFile(const Key& other) const {
    return file == other.file && time == other.time && size == other.size;
  }
  // Whether a texture with this key can lend the picture that it keeps to another. Bytes are
  // converted when they are looked up, floats before; a panorama may have been unrolled.
  bool suits(const Key& other, const Picture& picture) const {
    // `a` belongs to the lender, `b` to the borrower. A float picture kept for no panorama may
    // serve one, as it can still be unrolled, but not the other way round.
    const TextureSettings &a = settings, &b = other.settings;
    return !picture.isFloat || (a.invert == b.invert && a.panorama <= b.panorama &&
                                (picture.isLinear || a.linearize == b.linearize));
  }
};

void convertFloats(Picture& picture, const TextureSettings& settings) {
  // Blending reads floats as they are, so any conversion has to be done here, once, before the
  // picture is shared. Each fourth value is alpha and stays.
  if (!settings.invert && (!settings.linearize || picture.isLinear)) return;
  for (std::size_t i = 0; i < picture.floats.size(); ++i)
    if (i % 4 != 3) picture.floats[i] = convert(picture.floats[i], settings, picture.isLinear);
}

// A ball or cross by latitude and longitude.
std::shared_ptr<const Picture> unrolled(std::shared_ptr<const Picture> picture,
                                        const TextureSettings& settings) {
  constexpr int kMostRows = 4096;
  const bool isLinear = picture->isLinear;
  const bool isCross = krPicture::isCross(picture->width, picture->height);
  // Half the longer side of a cross: 1024 by 768 becomes 512 rows of 1024 texels.
  const int faces = isCross ? std::max(picture->width, picture->height) / 2 : picture->height;
  const int height = std::clamp(faces, 1, kMostRows), width = 2 * height;
  // Reading through a texture converts bytes on the way, so the new floats are final. `picture` is
  // gone after this, which is why its properties were taken before.
  const Texture ball(std::move(picture), settings);
  std::vector<float> floats(std::size_t(4) * width * height);
  inParallel(height, [&](int row) {
    for (int x = 0; x < width; ++x) {
      const Vec3f d = latLongToDirection({(x + 0.5f) / width, 1 - (row + 0.5f) / height});
      Vec4f light;
      // The lookup turns (x, y, z) into (x, -z, y); this order undoes that, so that it ends up
      // with `d`.
      ball.lookup(light, Vec3f(d.x, d.z, -d.y));
      std::memcpy(&floats[4 * (std::size_t(row) * width + x)], &light, sizeof light);
    }
  });
  return std::make_shared<const Picture>(
      Picture{width, height, true, isLinear, {}, std::move(floats)});
}

// Towards the poles of a panorama texels are narrow. There each gets the mean of so many that they
// are as wide as one at the horizon: else a lookup would see too small a part of the sphere.
void widen(std::span<Vec4f> row, float latitudeCosine) {
  const std::size_t width = row.size();
  // At a cosine of 0.1 this is 5, so 11 texels are averaged. Above 0.5 it is 0 and the row stays
  // as it is.
  const std::size_t half = static_cast<std::size_t>(0.5f / latitudeCosine);
  if (half == 0) return;
  const std::size_t count = std::min(2 * half + 1, width);
  // The row twice in a sequence lets the window run past its end without wrapping: the highest
  // index read is 2 * width - 1.
  std::vector<Vec4f> before(row.begin(), row.end());
  before.insert(before.end(), row.begin(), row.end());
  double sum[3] = {};  // exact enough for a sun that comes and goes
  const auto add = [&](const Vec4f& light, double sign) {
    sum[0] += sign * light.x;
    sum[1] += sign * light.y;
    sum[2] += sign * light.z;
  };
  // The sum slides along: it holds `count` texels from i on, and their mean goes to the middle
  // one. A value that isn't finite would spoil the sum for the rest of the row, so callers have to
  // remove those first.
  for (std::size_t i = 0; i < count; ++i) add(before[i], 1);
  for (std::size_t i = 0; i < width; ++i) {
    Vec4f& texel = row[(i + count / 2) % width];
    texel = {float(sum[0] / count), float(sum[1] / count), float(sum[2] / count), texel.w};
    add(before[i + count], 1);
    add(before[i], -1);
  }
}

// Each texel has the light of the four that it covers, or none where one of them isn't finite.
// Where a side is odd, each covers a little more: lookups that are spread evenly then weigh all
// texels about alike, and leave none out.
std::shared_ptr<const Picture> halved(const Texture& panorama, int width, int height) {
  Picture half{std::max(width / 2, 1), height / 2, true, true, {}, {}};
  half.floats.resize(std::size_t(4) * half.width * half.height);
  inParallel(half.height, [&](int row) {
    std::vector<Vec4f> texels(half.width);
    const float upper = (row + 0.25f) / half.height, lower = (row + 0.75f) / half.height;
    // Rows nearer a pole cover less of the sphere, so each weighs by its sine. For the top one of
    // 4 rows the sines are 0.195 and 0.556, and the upper gets 0.26.
    const float share = 1 / (1 + std::sin(lower * 3.1415927f) / std::sin(upper * 3.1415927f));
    const auto lightAt = [&](float x) {
      Vec4f above, below;
      panorama.lookup(above, Vec2f(x / half.width, 1 - upper));
      panorama.lookup(below, Vec2f(x / half.width, 1 - lower));
      return lerp(below, above, share);
    };
    // With an even width, x + 0.5 falls just between two texels, so one bilinear lookup gives
    // their mean. An odd width takes two lookups, a quarter in from either side.
    for (int x = 0; x < half.width; ++x) {
      const Vec4f light =
          width % 2 ? lerp(lightAt(x + 0.25f), lightAt(x + 0.75f), 0.5f) : lightAt(x + 0.5f);
      if (std::isfinite(light.x + light.y + light.z)) texels[x] = light;
    }
    widen(texels, std::sin((row + 0.5f) / half.height * 3.1415927f));
    std::memcpy(&half.floats[std::size_t(4) * row * half.width], texels.data(),
                sizeof(Vec4f) * half.width);
  });
  return std::make_shared<const Picture>(std::move(half));
}

// What is left of a panorama in the light on matt surfaces.
class SoftPicture final : public HostTexture {
 public:
  // Small pictures are read between their texels, which are too few to stand for a sum.
  SoftPicture(const Texture& panorama, int width, int height) {
    constexpr float kPi = 3.1415927f;
    width = std::max(width, 256);
    height = std::max(height, 128);
    std::vector<Vec3f> horizon(width);
    // Directions on the horizon serve all rows: a row shrinks them by its `side` and adds its
    // height.
    for (int x = 0; x < width; ++x) horizon[x] = latLongToDirection({(x + 0.5f) / width, 0.5f});
    // Each row sums on its own, so threads share no sum, and adding the rows up in order keeps the
    // rounding the same on each run.
    std::vector<SoftLight> rows(height);
    inParallel(height, [&](int row) {
      const float v = (row + 0.5f) / height, side = std::sin(v * kPi), up = -std::cos(v * kPi);
      // The part of the sphere that one sample stands for: 2 pi / width by pi / height, narrowed
      // towards the poles. Together they make up about 4 pi.
      const float area = side * (2 * kPi * kPi / width / height);
      for (int x = 0; x < width; ++x) {
        Vec4f light;
        panorama.lookup(light, Vec2f((x + 0.5f) / width, v));
        if (std::isfinite(light.x + light.y + light.z))
          rows[row].add({horizon[x].x * side, horizon[x].y * side, up}, light.rgb() * area);
      }
    });
    for (const SoftLight& row : rows) m_light += row;
  }

  void lookup(Vec4f& out, float u) const override { lookup(out, Vec2f(u, 0.5f)); }
  void lookup(Vec4f& out, const Vec2f& uv) const override {
    out = {m_light.from(latLongToDirection(uv)), 1};
  }
  // Turns the axes just as Texture does for directions, so either can stand in for the other.
  void lookup(Vec4f& out, const Vec3f& d) const override {
    out = {m_light.from({d.x, -d.z, d.y}), 1};
  }

 private:
  SoftLight m_light;
};

std::int32_t nextId() {
  static std::int32_t last = -1;
  return ++last;
}

}  // namespace

std::shared_ptr<const Texture> Texture::open(const TextureSettings& settings) {
  // Weak pointers let a texture go once its last user does; the map alone keeps none alive.
  static std::map<Key, std::weak_ptr<const Texture>> textures;
  std::error_code missing;
  const std::filesystem::path path(krPicture::systemPath(settings.file.c_str()));
  const Key key{settings.file, std::filesystem::last_write_time(path, missing),
                std::filesystem::file_size(path, missing), settings};
  if (missing) return nullptr;
  if (const auto found = textures.find(key); found != textures.end())
    if (auto texture = found->second.lock()) return texture;
  std::erase_if(textures, [](const auto& entry) { return entry.second.expired(); });

  std::shared_ptr<const Picture> picture;
  // Default settings sort ahead of the file's entries, so the scan starts at the first of these
  // and ends where the file, its time or its size differs.
  for (auto i = textures.lower_bound({key.file, key.time, key.size, {}});
       i != textures.end() && i->first.hasSameFile(key) && !picture; ++i)
    if (const auto texture = i->second.lock(); texture && i->first.suits(key, *texture->m_picture))
      picture = texture->m_picture;
  if (!picture) {
    auto loaded = std::make_shared<Picture>();
    if (!krPicture::load(settings.file.c_str(), *loaded)) return nullptr;
    // Has to come before unrolling, which reads floats as final values.
    convertFloats(*loaded, settings);
    picture = std::move(loaded);
  }
  if (settings.panorama && !krPicture::isLatLong(picture->width, picture->height))
    picture = unrolled(std::move(picture), settings);
  const auto texture = std::make_shared<const Texture>(std::move(picture), settings);
  textures[key] = texture;
  return texture;
}

Texture::Texture(std::shared_ptr<const Picture> picture, const TextureSettings& settings)
    : m_picture(std::move(picture)),
      m_cube(settings.cube),
      m_panorama(settings.panorama),
      m_wrap{settings.wrapU, settings.panorama ? kEdge : settings.wrapV},
      m_border(settings.border[0], settings.border[1], settings.border[2], settings.border[3]),
      m_id(nextId()) {
  for (int i = 0; i < 256; ++i) m_values[i] = convert(i / 255.f, settings, m_picture->isLinear);
  // Comes last, since the levels are read through this texture's own lookups, which need the
  // members above.
  if (settings.panorama) addLevels();
}

// At 0 no lookup is blurred, as that is below any m_leastBlur. A Blur on one thread doesn't touch
// the others.
thread_local float Texture::sBlur = 0;

// A blur that is finer than the first of them has no effect.
void Texture::addLevels() {
  constexpr int kMostRows = 1024, kFewestRows = 4;
  TextureSettings settings;
  settings.wrapV = kEdge;
  std::shared_ptr<const Texture> last;
  // Halving goes on down to 4 to 7 rows. Levels above 1024 rows are only steps on the way: 4096
  // rows give 2048, which is dropped, then keep 1024, 512 and so on to 4.
  for (const Picture* picture = m_picture.get(); picture->height >= 2 * kFewestRows;
       picture = last->m_picture.get()) {
    // These settings aren't a panorama's, so a level builds no levels of its own and never blurs.
    last = std::make_shared<const Texture>(
        halved(last ? *last : *this, picture->width, picture->height), settings);
    if (last->m_picture->height <= kMostRows) m_levels.push_back(last);
  }
  if (m_levels.empty()) return;
  // The angle that a texel of the first level spans from top to bottom. With 512 rows it is
  // 0.0061, and blurs start above 0.000075 steradians. Without levels the limit stays infinite.
  const float texel = 3.1415927f / m_levels[0]->m_picture->height;
  m_leastBlur = 2 * texel * texel;
}

// Blends the two levels whose texels are a little smaller and larger than the part of the sphere.
void Texture::lookupBlurred(Vec4f& out, const Vec2f& uv) const {
  // A texel covers four times as much from one level to the next, hence half the logarithm: a blur
  // 16 times the least gives level 2, one 8 times as large gives 1.5, an even mix of levels 1 and
  // 2.
  const float at = clamp(std::log2(sBlur / m_leastBlur) / 2, 0, m_levels.size() - 1);
  const std::size_t i = static_cast<std::size_t>(at);
  Vec4f fine, coarse;
  m_levels[i]->lookup(fine, uv);
  m_levels[std::min(i + 1, m_levels.size() - 1)]->lookup(coarse, uv);
  out = lerp(fine, coarse, at - i);
}

Vec4f Texture::texel(int x, int row) const { return blend(x, x, row, row, 0, 0); }

// Shading spends much of its time here: all four channels go through one register.
Vec4f Texture::blend(int x0, int x1, int row0, int row1, float fx, float fy) const {
  using Quad [[gnu::vector_size(16)]] = float;
  const Picture& p = *m_picture;
  const auto at = [&](int x, int row) {
    Quad texel;
    // Rows are stored from the top but counted from the bottom. For a border texel this index is
    // meaningless, and isn't used.
    const std::size_t i = 4 * (std::size_t(p.height - 1 - row) * p.width + x);
    if (x < 0 || row < 0)
      std::memcpy(&texel, &m_border, sizeof texel);
    else if (p.isFloat)
      std::memcpy(&texel, &p.floats[i], sizeof texel);
    else
      texel = Quad{m_values[p.bytes[i]], m_values[p.bytes[i + 1]], m_values[p.bytes[i + 2]],
                   p.bytes[i + 3] * (1 / 255.f)};
    return texel;
  };
  const Quad lower = at(x0, row0) * (1 - fx) + at(x1, row0) * fx;
  const Quad upper = at(x0, row1) * (1 - fx) + at(x1, row1) * fx;
  return std::bit_cast<Vec4f>(lower * (1 - fy) + upper * fy);
}

void Texture::lookup(Vec4f& out, float u) const {
  if (!std::isfinite(u)) u = 0;
  const int size = m_picture->width;
  if (m_wrap[0] == kRepeat) u -= std::floor(u);
  const int x = static_cast<int>(clamp(std::floor(u * size), -1, size));
  // A tiny negative u can round to exactly 1 when it is wrapped. That is the right end of the
  // picture, so it takes the last texel, where wrapping would give the first.
  const int inside = x == size && m_wrap[0] == kRepeat ? size - 1 : wrapped(x, size, m_wrap[0]);
  out = isBeyondBorder(u, m_wrap[0]) ? m_border : texel(inside, 0);
}

void Texture::lookup(Vec4f& out, const Vec2f& uv) const {
  if (!std::isfinite(uv.x) || !std::isfinite(uv.y)) {
    out = texel(0, 0);
    return;
  }
  if (!m_levels.empty() && sBlur > m_leastBlur) return lookupBlurred(out, uv);
  const Place x = place(uv.x, m_picture->width, m_wrap[0]);
  const Place y = place(uv.y, m_picture->height, m_wrap[1]);
  out = blend(x.first, x.second, y.first, y.second, x.fraction, y.fraction);
}

void Texture::lookup(Vec4f& out, const Vec3f& direction) const {
  const Vec3f d = normalize({direction.x, -direction.z, direction.y});
  // One test for all three components: any that isn't finite makes the sum so too.
  if (!std::isfinite(dot(d, d))) {
    out = texel(0, 0);
  } else if (!krPicture::isLatLong(m_picture->width, m_picture->height)) {
    out = lookupPart(d);
  } else {
    const Vec2f uv = directionToLatLong(d);
    // Directions go round whatever the settings say: longitude blends across the seam, and
    // latitude stops at the poles.
    const Place x = place(uv.x, m_picture->width, kRepeat);
    const Place y = place(uv.y, m_picture->height, kEdge);
    out = blend(x.first, x.second, y.first, y.second, x.fraction, y.fraction);
  }
}

// Of a ball or cross.
Vec4f Texture::lookupPart(const Vec3f& d) const {
  const krPicture::PanoramaPlace part =
      krPicture::placeOfDirection(m_picture->width, m_picture->height, d.x, d.y, d.z);
  const int width = part.right - part.left, height = part.bottom - part.top;
  // The part's rows count from the top, those of blend from the bottom: in 768 rows, a part from
  // 256 to 512 starts at row 256 from below, one from 0 to 256 at 512.
  const int left = part.left, bottom = m_picture->height - part.bottom;
  // Stopping at the edges of the part keeps texels beside it, which belong to other directions or
  // none, out of the blend.
  const Place x = place((part.x - left) / width, width, kEdge);
  const Place y = place((part.bottom - part.y) / height, height, kEdge);
  return blend(left + x.first, left + x.second, bottom + y.first, bottom + y.second, x.fraction,
               y.fraction);
}

const HostTexture& Texture::soft() const {
  if (!m_soft) {
    // The first level has at most 1024 rows and already lacks light that isn't finite, so summing
    // it is cheaper than summing a large picture.
    const Texture& from = m_levels.empty() ? *this : *m_levels.front();
    m_soft =
        std::make_shared<const SoftPicture>(from, from.m_picture->width, from.m_picture->height);
  }
  return *m_soft;
}

}  // namespace zbq
