#pragma once

#include <unordered_set>

#include "image/Irradiance.h"
#include "io/ReadContext.h"
#include "io/WriteContext.h"

// Images in packet files: a packet with type and size, then the pixels in parcels.
namespace krImage::packetFile {

// Reads the image packets of one context. It keeps the images alive that it has read; whoever
// resolves a reference to one takes it into a Reference of its own.
class ReadInterface : public ioClientReadContext {
 public:
  explicit ReadInterface(ioReadContext& context);
  ~ReadInterface() override;

  void readImage();
  void readImageParcel();
  void readBitmap();  // written by older releases
  void readBitmapParcel();

  // The image that a reference read from this context points to; null for objects of other kinds.
  static Image* imageAt(ioReadContext& context, void* object);

 private:
  void add(PixelTypeId type, int xSize, int ySize, bool wrapX, bool wrapY);
  Image* find(void* object) const;
  Image* readParcel(std::int64_t& offset, int& count);

  ioReadContext& m_context;
  kr::vector<kr::Reference<Image>> m_images;
  std::unordered_set<void*> m_known;
};

// Adds the image packet types to a registry. The reader is null for writing, else it must live as
// long as the registry reads.
void registerTypes(ioPacketRegistry* registry, ReadInterface* reader);

// Writes an image with its pixels. Null writes nothing, and so do more than 2^31 - 1 channels.
void writeImage(ioWriteContext& context, const Image* image);

// A sub-packet of the packet at hand.
void writeIrradiance(ioWriteContext& context, const Irradiance& irradiance);
void readIrradiance(ioReadContext& context, Irradiance& irradiance);

}  // namespace krImage::packetFile
