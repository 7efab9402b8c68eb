#pragma once

#include "krPicture/Picture.h"
#include "platform/graphics/test/Pictures.h"
#include "qvr/Parameters.h"

// What the adapter's tests share.
namespace krQVR::Test {

using namespace QVR::Test;
using krSupport::Parameter;

struct Value {
  const char16_t* name;
  Parameter::Type type;
  IString text;
};

inline GroupRef group(std::initializer_list<Value> values) {
  const GroupRef made(new krSupport::ValueParameterGroup(u"test", u"", u""));
  for (const Value& value : values) made->createParameter(value.name, value.type, value.text);
  return made;
}

// Writes a picture of light values, all the same, and returns its path.
inline IString writePicture(const IString& file, int width, int height, float light) {
  krPicture::Picture picture;
  picture.width = width;
  picture.height = height;
  picture.isFloat = picture.isLinear = true;
  picture.floats.assign(std::size_t(width) * height * 4, light);
  krPicture::save(file.asWChar(), picture);
  return file;
}

}  // namespace krQVR::Test
