// The keyword that adds a face.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/meshes/face_creation.h"

namespace {

Outcome Create(Edit& edit, const KeywordCall& call) {
    if (call.words.size() < 3) {
        return NothingToDo();
    }
    return CreateFace(edit, {.vertices = {call.Int(0), call.Int(1), call.Int(2)},
                             .texture = call.Has("TEXTURE") ? call.Int(4, -1) : -1,
                             .isAdded = call.Has("ADDED")});
}

constexpr Keyword rows[] = {
    {"CREATEFACE", Create},
};

} // namespace

std::span<const Keyword> FaceCreationKeywords() {
    return rows;
}
