// Reads model files. The variable MODEL_ENDING chooses the reader: "obj", "gltf" and so on. Side
// files, such as an OBJ file's materials, hold the same bytes as the model.

#include <cstdlib>

#include "engine/formats/all/model_import.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const char* const ending = std::getenv("MODEL_ENDING");
    const auto readSideFile = [&](std::string_view) { return std::vector(data, data + size); };
    ModelImport model = ImportModelSource(
        {{data, size}, std::string("model.") + (ending ? ending : "obj"), readSideFile});
    ModelSceneAddGroup(model.scene); // follows every face to its vertices
    return 0;
}
