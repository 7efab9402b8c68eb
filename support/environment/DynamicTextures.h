#pragma once

#include "kr/map.h"
#include "krString/IString.h"
#include "support/objects/Singleton.h"
#include "support/objects/VoidPointer.h"

// Textures whose pixels the application makes while it runs. All of this is for the main thread.
namespace krSupport {

// What the renderer does for such textures. Formats and the handles of pixels are its own.
class DynTextureManagerHandler {
 public:
  using IString = krString::IString;

  virtual ~DynTextureManagerHandler() = default;

  virtual bool create(const IString& name, int width, int height) = 0;
  virtual bool createWithFormat(const IString& name, int width, int height, int format) = 0;
  virtual bool set(const IString& name, const VoidPointer& pixels) = 0;
  virtual bool modified(const IString& name) = 0;
  virtual VoidPointer get(const IString& name) = 0;
  virtual bool isBound(const IString& name) const = 0;
  virtual bool areAnyBound() const = 0;
  virtual bool isModified(const IString& name) const = 0;
  virtual bool areAnyModified() const = 0;
};

// The application's way to the one manager of the process. Without one it answers false or null.
class DynamicTextures {
 public:
  using IString = krString::IString;

  virtual ~DynamicTextures() = default;

  // The manager stays its owner's, who takes it out again before it ends.
  static void setManager(DynTextureManagerHandler* manager);
  static DynTextureManagerHandler* getManager();

  virtual bool create(const IString& name, int width, int height);
  virtual bool createWithFormat(const IString& name, int width, int height, int format);
  virtual bool set(const IString& name, const VoidPointer& pixels);
  virtual bool modified(const IString& name);
  virtual VoidPointer get(const IString& name);
  virtual bool isBound(const IString& name) const;
  virtual bool areAnyBound() const;
  virtual bool isModified(const IString& name) const;
  virtual bool areAnyModified() const;
};

// A producer of pictures, such as a movie player.
class DynamicTextureCreator {
 public:
  virtual ~DynamicTextureCreator() = default;

  virtual bool load() = 0;
  virtual bool start() = 0;
  virtual bool show(bool on) = 0;
  virtual VoidPointer texture() = 0;
  virtual int width() = 0;
  virtual int height() = 0;
};

// The producers by name. It deletes one only when told to.
class DynamicTextureCreators : public Singleton<DynamicTextureCreators> {
 public:
  using IString = krString::IString;

  bool addCreator(const IString& name, DynamicTextureCreator* creator);  // false if it is taken
  bool removeCreator(const IString& name, bool deleteCreator);
  DynamicTextureCreator* getCreator(const IString& name) const;  // or null

  // Without such a creator: false, null and -1.
  bool load(const IString& name);
  bool start(const IString& name);
  bool show(const IString& name, bool on);
  VoidPointer texture(const IString& name);
  int width(const IString& name);
  int height(const IString& name);

 private:
  friend Singleton;

  DynamicTextureCreators() = default;
  ~DynamicTextureCreators() = default;

  kr::map<IString, DynamicTextureCreator*> m_creators;
};

}  // namespace krSupport
