/*
 * Stores a colour as a subpacket of four channels: red, green, blue, alpha. Each reader mirrors
 * its writer in the start, the element type, the count and the end, so a change to one side needs
 * the same change to the other.
 */
#include "krUtil/packets.h"

#include "io/ReadContext.h"
#include "io/WriteContext.h"

namespace krUtil {

void writeColor(ioWriteContext& context, const Color& color) {
  const float channels[] = {color.red, color.green, color.blue, color.alpha};
  context.startSubPacket();
  context.writeFloats(channels, 4);
  context.endSubPacket();
}

void readColor(ioReadContext& context, Color& color) {
  float channels[4];
  context.startSubPacket();
  context.readFloats(channels, 4);
  context.endSubPacket();
  // Filled by position, so this relies on the order in which Color declares its fields.
  color = {channels[0], channels[1], channels[2], channels[3]};
}

void writeColor8(ioWriteContext& context, const Color8& color) {
  const unsigned char channels[] = {color.red, color.green, color.blue, color.alpha};
  context.startSubPacket();
  context.writeUChars(channels, 4);
  context.endSubPacket();
}

void readColor8(ioReadContext& context, Color8& color) {
  unsigned char channels[4];
  context.startSubPacket();
  context.readUChars(channels, 4);
  context.endSubPacket();
  color = {channels[0], channels[1], channels[2], channels[3]};
}

}  // namespace krUtil
