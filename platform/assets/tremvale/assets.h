#pragma once

// Material assets: tables of typed properties, made from the definitions of a library, connected to
// maps, and stored together with their pictures.
#include "tremvale/assets/IAssetInstance.h"
#include "tremvale/assets/IAssetLibrary.h"
#include "tremvale/assets/IAssetLibraryManager.h"
#include "tremvale/assets/serializers.h"
#include "tremvale/core/errors.h"
