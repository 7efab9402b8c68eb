/*
 * Declares matching writers and readers for colours; the context classes are only named, which
 * suffices for references.
 */
#pragma once

#include "krUtil/values.h"

class ioReadContext;
class ioWriteContext;

namespace krUtil {

void writeColor(ioWriteContext& context, const Color& color);
void readColor(ioReadContext& context, Color& color);
void writeColor8(ioWriteContext& context, const Color8& color);
void readColor8(ioReadContext& context, Color8& color);

}  // namespace krUtil
