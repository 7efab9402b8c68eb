#include "krAbsent/Imports.h"

krDataTranslation::ModelImportManager& krDataTranslation::ModelImportManager::instance() {
  static ModelImportManager sManager;
  return sManager;
}

namespace RPC {

RPCClient* CreateRPCClient() { return nullptr; }

ARPCNode* CreateRPCNode(const char16_t*, RPCClient*, QVR::Devices::AVirtualDevice*) {
  return nullptr;
}

}  // namespace RPC
