// Reads FBX files, binary and text, and writes what it got.

#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/fbx/fbx_import.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ExportFbx(ImportFbx({{data, size}, "model.fbx", {}}).scene, {"model.fbx", true, 2});
    return 0;
}
