/*
 * Gathers asset instances into one AssetFile and writes it, or reads such a file and hands its
 * assets out. Registering puts a copy into m_file and, if the options say so, embeds pictures in
 * that copy; write then just streams what was gathered. Reading replaces m_file as a whole and
 * resolves the assets before the caller can extract one.
 */
#include "tremvale/assets/serializers.h"

namespace tremvale::platform::assets {
namespace {

// Goes down one level per connected map: at 0 an asset may still have properties, but a map below
// it is asked with -1 and fails. This has to pass before embedPictures, which follows the maps
// without a limit.
bool fitsInto(int levels, const IAssetInstance& asset) {
  return levels >= 0 && std::ranges::all_of(asset.properties(), [&](const auto& property) {
           const auto map = adopt(property->connectedInstance());
           return !map || fitsInto(levels - 1, *map);
         });
}

}  // namespace

bool ISerializer::registerAsset(const IAssetInstance& asset, WideString& id) {
  if (!fitsInto(AssetFile::kDeepestMap, asset)) return false;
  const auto copy = adopt(asset.copy());
  if (m_options.embedPictures) embedPictures(*copy);
  // With two assets held, the next id is "3". Nothing is erased from the map, so ids don't repeat.
  id = core::string::toWide(std::to_string(m_file.assets.size() + 1));
  m_file.assets[id] = copy;
  return true;
}

void ISerializer::embedPictures(IAssetInstance& asset) {
  for (const auto& property : asset.properties()) {
    if (auto* addresses = property->valueAs<IUriValue>())
      for (int i = 0; i < addresses->count(); ++i) embedPicture(*addresses, i);
    if (const auto map = adopt(property->connectedInstance())) embedPictures(*map);
  }
}

// A file counts before the picture from which it was unpacked, as it may have been edited.
void ISerializer::embedPicture(IUriValue& addresses, int i) {
  const auto [known, isNew] = m_pictureOfPath.try_emplace(addresses.entries()[i]);
  if (isNew) known->second = keep(Picture::load(known->first));
  std::shared_ptr<const Picture> picture = known->second;
  if (!picture) picture = keep(addresses.embedded(i));
  if (picture) addresses.setEmbedded(picture, i);
}

// Equal pictures of one name are kept once. Different ones may have the same checksum by chance.
std::shared_ptr<const Picture> ISerializer::keep(std::shared_ptr<const Picture> picture) {
  while (picture) {
    const auto& kept = m_file.pictures.try_emplace(picture->address, picture).first->second;
    if (kept == picture || kept->bytes == picture->bytes) return kept;
    auto renamed = std::make_shared<Picture>(*picture);
    // Turns "vqc:?asset=/12/a.png" into "vqc:?asset=/12/_/a.png" and tries again, so the name at
    // the end is kept.
    renamed->address.insert(renamed->address.rfind(u'/') + 1, u"_/");
    picture = renamed;
  }
  return nullptr;
}

bool ISerializer::write(core::io::IDataStream& stream) const {
  const auto sink = [&](std::string_view bytes) {
    return stream.write(bytes.data(), bytes.size()) == bytes.size();
  };
  return m_file.write(sink, m_options.linkToLibraries);
}

bool IDeserializer::read(core::io::IDataReadStream& stream, ILibraryRequest& request) {
  m_file = {};
  stream.rseek(0, core::io::fromStart);
  auto file =
      AssetFile::read([&](void* buffer, std::size_t size) { return stream.read(buffer, size); });
  if (!file) return false;
  m_file = std::move(*file);
  for (const auto& [id, asset] : m_file.assets) asset->resolve(request);
  return true;
}

IAssetInstance* IDeserializer::extractAsset(const WideString& id) const {
  const auto found = m_file.assets.find(id);
  return found == m_file.assets.end() ? nullptr : found->second->copy();
}

}  // namespace tremvale::platform::assets
