// Solid texts, to be drawn by a script or as objects of the scene.

#include "engine/game/draw_sequence.h"
#include "engine/game/script_fonts.h"
#include "engine/game/secondary_scenes.h"
#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/shapes/text_mesh.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/fonts/installed_fonts.h"

namespace {

constexpr std::string_view noFont = "Wrong value.";

// A thread share.
struct SolidTextFont {
    std::string name;
    std::shared_ptr<TextMeshFont> font; // null: none was loaded
};

// Installed, or the nearest of those that are.
int32_t SetFont(ScriptCall& call) {
    SolidTextFont& current = ThreadShare<SolidTextFont>(call);
    const std::string name = ToUtf8(call.Text(0));
    if (name == current.name) {
        return 0;
    }
    std::string path = FindInstalledFont(name);
    if (path.empty()) {
        path = FindSubstituteFont(name);
    }
    std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(path);
    current = {name, nullptr};
    if (!bytes) {
        return call.Fail("Error file " + name + " not found.");
    }
    current.font = LoadTextMeshFont(std::move(*bytes));
    return current.font != nullptr;
}

// Null: there is no font. The arguments: text, texture, environment map, border, its width, depth,
// strength, details, scale.
std::unique_ptr<Object3D> BuildMesh(const ScriptCall& call) {
    const auto thousandths = [&call](int i) { return static_cast<float>(call.Int(i)) / 1000; };
    const std::shared_ptr<TextMeshFont> font = ThreadShare<SolidTextFont>(call).font;
    if (font == nullptr) {
        call.Fail(noFont);
        return nullptr;
    }
    std::unique_ptr<Object3D> mesh = Build3DTextMesh(*font, ToFontText(call.Text(0)),
                                                     {.depth = thousandths(5),
                                                      .border = call.Int(3) == 1,
                                                      .bevelWidth = thousandths(4),
                                                      .strength = thousandths(6),
                                                      .details = call.Int(7)});
    for (ObjectVertex& vertex : mesh->vertices) {
        SetPosition(vertex, Position(vertex) * call.Float(8));
    }
    for (ObjectFace& face : mesh->faces) {
        face.nt = static_cast<int16_t>(call.Int(1));
        face.nt2 = static_cast<int16_t>(call.Int(2));
    }
    return mesh;
}

int32_t MakeDrawnText(ScriptCall& call) {
    constexpr int flags = 8454285;
    std::shared_ptr<VertexBuffer>& buffer = RunShare<DrawnMeshes>(call).meshes[drawnText];
    buffer = nullptr;
    const std::unique_ptr<Object3D> mesh = BuildMesh(call);
    if (mesh == nullptr) {
        return -1;
    }
    buffer = CreateVertexBufferFromObject(DeviceOf(call), *mesh, flags);
    return 0;
}

int32_t AddTextObject(ScriptCall& call) {
    constexpr int litWithoutShadow = 10;
    SceneRecord& scene = CurrentScene(call);
    if (AddedObjectCount(scene) >= maximumSceneObjects) {
        return call.Fail(noSuchAddedObject);
    }
    std::unique_ptr<Object3D> mesh = BuildMesh(call);
    if (mesh == nullptr) {
        return -1;
    }
    mesh->status2 = litWithoutShadow;
    const int object = AddAddedObject(scene, std::move(mesh));
    scene.addedAnimated[object] = 0;
    scene.addedStates[object].scriptTag = static_cast<uint8_t>(call.Int(1));
    scene.addedStates[object].createdInRun = true;
    const SceneLightsScope lights(*call.session, scene);
    CreateAddedVertexBufferDefault(scene, object);
    UpdateAddedObjectsFrom(scene, object);
    return object;
}

constexpr ScriptHandler handlers[] = {
    {"setFont3DText", SetFont},
    {"gen3DText", MakeDrawnText},
    {"gen3DTextToAdded", AddTextObject},
};

} // namespace

void BindDrawingTextMeshFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
