#pragma once

// What readers take and give, and what writers give. None of them touches the disk or tells the
// user anything: engine/formats/all does.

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

// A result with an empty scene.
ModelResult RefuseModel(std::string reason);
// Each remark is kept once; beyond a screenful, one last remark says that there were more.
void AddRemark(ModelResult& result, std::string remark);

// One of the files that a writer makes. The name may hold folders, below that of the export.
struct ModelFile {
    std::string name;
    std::vector<uint8_t> bytes;
};
