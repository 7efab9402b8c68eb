#pragma once

#include "image/Image.h"

// Conversions, arithmetic, copies and flips. What they write is first sized like the (first) input.
// A pixel type or a combination that an operation doesn't know ends it without effect.
namespace krImage {

// Floats from 0 to 1 become bytes from 0 to 255 and the reverse; floats outside are cut.
void imageConvert(const TypedImage<float>& from, TypedImage<unsigned char>& to);
void imageConvert(const TypedImage<Byte4>& from, TypedImage<FloatPixel3<float>>& to);
void imageConvert(const TypedImage<Byte4>& from, TypedImage<FloatPixel4<float>>& to);
void imageConvert(const TypedImage<FloatPixel3<float>>& from, TypedImage<FloatPixel4<float>>& to);
void imageConvert(const TypedImage<FloatPixel3<float>>& from, TypedImage<Byte4>& to);

// Replaces the image by one of another type. Knows Byte4 to colours of three floats and back, but
// not of four, and float to 8 bits; false, and the image as it was, for everything else and for an
// empty image.
bool convertToType(kr::Reference<Image>& image, PixelTypeId type);

// Pixel by pixel; `out` may be one of the inputs. All three are of one type: half or float colours,
// for `imageDiv` also 8 bits, where equal values give 255 and a zero divisor the dividend.
void imageAdd(const Image& a, const Image& b, Image& out);
void imageSub(const Image& a, const Image& b, Image& out);
void imageMult(const Image& a, const Image& b, Image& out);
void imageDiv(const Image& a, const Image& b, Image& out);
void imageMin(const TypedImage<unsigned char>& a, const TypedImage<unsigned char>& b,
              TypedImage<unsigned char>& out);
void imageMax(const TypedImage<unsigned char>& a, const TypedImage<unsigned char>& b,
              TypedImage<unsigned char>& out);

// The mean of each channel, 0 for channels that the type lacks. Bytes keep their scale; infinite
// and undefined halves count as 1.
FloatPixel4<float> imageAverage(const Image& image);

// Puts all of src at (x, y) of dst; fills dst with the part of src at (x, y). Nothing happens when
// the one doesn't lie inside the other.
void imageCopyIn(const Image& src, Image& dst, int x, int y);
void imageCopyOut(const Image& src, Image& dst, int x, int y);

void imageFlipVertical(Image& image);
void imageFlipHorizontal(Image& image);

void imageSwapRedBlue(char* data, int count);  // `count` pixels of four bytes
void imageSwapRedBlue(Image& image);

// Multiply the colours by alpha and divide them by it; only with four channels.
void convert2PreMultipliedAlpha(unsigned char* data, int width, int height, int channels);
void convert2NonPreMultipliedAlpha(unsigned char* data, int width, int height, int channels);

}  // namespace krImage
