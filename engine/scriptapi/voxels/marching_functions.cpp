// Meshes that follow the outline of a picture in a text's bytes.

#include "engine/geometry/marching_squares.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/weld.h"
#include "engine/runtime/sculpting/border_push.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/meshes/added_meshes.h"
#include "engine/scriptapi/voxels/placed_surfaces.h"

namespace {

// A thread share.
struct MarchingSettings {
    float borderPush = 0; // how far open borders are pushed back
    int option = 0;       // MarchingOption
};

// The arguments: the text's name, width and height, the pixels between the points of the grid, the
// texture, and the profile. Null: the text is too short, or nothing is filled.
std::unique_ptr<Object3D> BuildMesh(const ScriptCall& call) {
    constexpr float leastPush = 0.00001f;
    constexpr float sameVertex = 0.00001f, sameMap = 0.001f;
    const std::span<char> text = NamedText(call, 0);
    const MarchingPicture picture = {
        .pixels = {reinterpret_cast<const uint8_t*>(text.data()), text.size()},
        .width = call.Int(1),
        .height = call.Int(2)};
    const size_t bytes = ByteCount(picture.width, picture.height, 4);
    if (bytes == 0 || text.size() < bytes || call.Int(3) <= 0) {
        return nullptr;
    }
    std::unique_ptr<Object3D> mesh =
        BuildMarchingMesh(picture, call.Int(3), call.Int(4), call.Int(5));
    if (mesh == nullptr) {
        return nullptr;
    }
    const MarchingSettings& settings = ThreadShare<MarchingSettings>(call);
    if (settings.borderPush >= leastPush) {
        PushBorderVertices(*mesh, settings.borderPush);
    }
    mesh = MergeCloseVerticesWith(*mesh, sameVertex, sameMap);
    if (mesh != nullptr && settings.option > 0) {
        ApplyMarchingOption(*mesh, picture, settings.option, call.session->random);
    }
    return mesh;
}

int32_t NewMarching(ScriptCall& call) {
    std::unique_ptr<Object3D> mesh = BuildMesh(call);
    return mesh != nullptr ? AppendShown(call, std::move(mesh)) : -1;
}

int32_t UpdateMarching(ScriptCall& call) {
    constexpr int noneSelected = -666;
    const std::optional<PlacedObject> selected = FindCurrentObject(call);
    if (!selected || !selected->object.added) {
        return noneSelected;
    }
    std::unique_ptr<Object3D> mesh = BuildMesh(call);
    if (mesh == nullptr) {
        return -1;
    }
    const ScopedValue scene(call.session->scenes->currentScene, &selected->scene);
    RebuildAdded(call, selected->object.index, std::move(mesh));
    return selected->object.index;
}

int32_t SetBorderPush(ScriptCall& call) {
    ThreadShare<MarchingSettings>(call).borderPush = call.Float(0);
    return 0;
}

int32_t SetOption(ScriptCall& call) {
    ThreadShare<MarchingSettings>(call).option = call.Int(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"newMarching", NewMarching, Gate::Device},
    {"updateMarching", UpdateMarching, Gate::Device},
    {"setMarchingFX", SetBorderPush},
    {"setMarchingOption", SetOption},
};

} // namespace

void BindVoxelsMarchingFunctions(Session& session) {
    BindHandlers(session, handlers);
}
