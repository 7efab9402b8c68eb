#pragma once

#include <memory>
#include <unordered_map>

#include "image/Irradiance.h"
#include "io/ReadContext.h"
#include "io/WriteContext.h"

// Images in packet files: a packet with type and size, then the pixels in parcels.
namespace krImage::packetFile {

// Reads the image packets of one context. It keeps the images alive that it has read; whoever
// resolves a reference to one takes it into a Reference of its own.
//
// Missing parcels leave black pixels. But an image gets its memory only when a sixteenth of it has
// arrived, so that a false size costs nothing; a reference to one with less makes the file corrupt.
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
  class Incoming;

  void add(PixelTypeId type, int xSize, int ySize, bool wrapX, bool wrapY);
  Incoming* find(void* object) const;

  ioReadContext& m_context;
  std::unordered_map<void*, std::unique_ptr<Incoming>> m_images;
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
