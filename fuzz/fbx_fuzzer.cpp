// Reads FBX files, binary and text, and writes what it got.

#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/fbx/fbx_import.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ModelScene scene = ImportFbx({{data, size}, "model.fbx", {}}).scene;
    ExportFbx(scene, {"model.fbx", true, ClipsOfKeys(scene, {fbxTakeName, secondsOfFbxKey})});
    return 0;
}
