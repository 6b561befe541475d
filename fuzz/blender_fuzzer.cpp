// Reads Blender files. Start it with ones that are not compressed.

#include "engine/formats/blender/blend_import.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ImportBlendScene({{data, size}, "model.blend", {}});
    return 0;
}
