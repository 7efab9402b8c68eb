#pragma once

#include "tremvale/assets/IAssetLibrary.h"
#include "tremvale/core/streams.h"

namespace tremvale::platform::assets {

struct SerializerOptions {
  // Pictures that are named by an absolute path travel with the assets. Relative paths belong to a
  // library's texture folder and stay as they are.
  bool embedPictures = true;
  // Only what differs from the definition is written, so the reader needs the library too.
  bool linkToLibraries = false;
};

// Collects assets and writes them. The same assets give the same bytes.
class ISerializer : public Counted {
 public:
  explicit ISerializer(SerializerOptions options) : m_options(options) {}

  // Takes a copy. False if its maps are nested too deeply to be read again.
  bool registerAsset(const IAssetInstance& asset, WideString& id);
  bool write(core::io::IDataStream& stream) const;  // which is open

 private:
  void embedPictures(IAssetInstance& asset);
  void embedPicture(IUriValue& addresses, int i);
  std::shared_ptr<const Picture> keep(std::shared_ptr<const Picture> picture);

  const SerializerOptions m_options;
  AssetFile m_file;
  std::map<WideString, std::shared_ptr<const Picture>> m_pictureOfPath;  // null: it is none
};

class IDeserializer : public Counted {
 public:
  // From the stream's first byte. False, with no assets left, if the data is damaged.
  bool read(core::io::IDataReadStream& stream, ILibraryRequest& request);
  IAssetInstance* extractAsset(const WideString& id) const;  // a new copy, or null

 private:
  AssetFile m_file;
};

}  // namespace tremvale::platform::assets
