#pragma once

// What readers take and give, and what writers give. None of them touches the disk or tells the
// user anything: engine/formats/all does.

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/formats/model/model_scene.h"

struct ModelSource {
    std::span<const uint8_t> bytes;
    std::string fileName; // without its folder; some formats name their pictures after it
    // Reads a file that the model names, such as its materials; ask through ReadSideFile.
    std::function<std::optional<std::vector<uint8_t>>(std::string_view name)> readSideFile;
};

// No value: there is no such file.
std::optional<std::vector<uint8_t>> ReadSideFile(const ModelSource& source, std::string_view name);

inline std::string_view TextOfBytes(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
inline std::span<const uint8_t> BytesOfText(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The reason and the remarks are whole sentences for the user.
struct ModelResult {
    ModelScene scene;
    std::string reason;               // why the file was refused; empty: it was read
    std::vector<std::string> remarks; // what the file holds and the scene doesn't

    bool Refused() const { return !reason.empty(); }
};

// Reasons and remarks that many formats share.
constexpr char fileCutShort[] =
    "The file is cut short or damaged: it holds less than it announces.";
constexpr char faceWithoutVertex[] = "A face names a vertex that the file doesn't have.";
constexpr char modelTooLarge[] = "The model has more than 50 million vertices or faces.";
constexpr char tooManyMaterials[] = "Materials beyond the first 32,767 are not read.";
constexpr char linesLeftOut[] = "Lines and single points are not read.";
constexpr char animationLeftOut[] = "The animation is not read.";
constexpr char keysThinned[] = "Long animations were reduced to fewer keys.";
constexpr char vertexColoursLeftOut[] =
    "The colours of vertices are not read. A PLY file without its faces comes in as a coloured "
    "cloud.";
constexpr char pictureMovesLeftOut[] =
    "Materials scale, turn or move their pictures, which is not read.";

// Counts what a reader has made, where a file can ask for the same mesh again and again.
struct ModelBudget {
    int64_t left = maximumModelElements;

    // False: it was too much.
    [[nodiscard]] bool Spend(int64_t elements) { return (left -= elements) >= 0; }
    [[nodiscard]] bool Spend(const Object3D& object) {
        constexpr int64_t ofTheRecord = sizeof(Object3D) / sizeof(ObjectVertex);
        return Spend(ofTheRecord + std::max(VertexCount(object), FaceCount(object)));
    }
};

// A result with an empty scene.
ModelResult RefuseModel(std::string reason);
// Each remark is kept once; beyond a screenful, one last remark says that there were more.
void AddRemark(ModelResult& result, std::string remark);

// One of the files that a writer makes, the first of which is the model itself. The name may hold
// folders, below that of the export.
struct ModelFile {
    std::string name;
    std::vector<uint8_t> bytes;
};
