#pragma once

#include "QVR/Scene.h"
#include "krString/IString.h"

// Content that other libraries would bring into a scene. This platform has neither of them.
namespace krDataTranslation {

// The import of one file.
class ModelImport {
 public:
  static constexpr int kLoading = 2;  // its nodes must be left alone

  virtual ~ModelImport() = default;
  virtual int getState() const = 0;
};

// No import is ever under way.
class ModelImportManager {
 public:
  static ModelImportManager& instance();

  ModelImport* getModelImport(const krString::IString& /*nodeId*/) const { return nullptr; }
  bool isResetted() const { return false; }
};

}  // namespace krDataTranslation

// People, plants and the like, drawn from photographs.
namespace RPC {

class ARPCNode : public QVR::Graphics::ARenderNode {};

class RPCClient {
 public:
  virtual ~RPCClient() = default;
  virtual void Configure(int mode) = 0;
};

// Both give null, and the address is never opened.
RPCClient* CreateRPCClient();
ARPCNode* CreateRPCNode(const char16_t* url, RPCClient* client,
                        QVR::Devices::AVirtualDevice* device);

}  // namespace RPC
