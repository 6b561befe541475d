// Writes what the current scene shows as one FBX file.

#include "engine/edit/files/model_textures.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/formats/all/model_disk.h"
#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/model/model_axes.h"
#include "engine/game/game_playing.h"
#include "engine/game/geometry_generation.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "platform/files/files.h"

namespace {

GeometryGeneration& Generation(const ScriptCall& call) {
    return SessionShare<GeometryGeneration>(call);
}

bool IsInRegion(const ScriptCall& call, const Vec3& position) {
    const GeometryGeneration& generation = Generation(call);
    return !(generation.fbxRadius > 0) ||
           Vec3Length(position - generation.fbxCentre) <= generation.fbxRadius;
}

void AppendMesh(ModelScene& model, std::unique_ptr<Object3D> mesh) {
    if (mesh != nullptr) {
        mesh->keys.clear();
        ModelNode& node = ModelNodeAppend(model, static_cast<int>(model.nodes.size()));
        node.name = mesh->name;
        node.object = std::move(mesh);
    }
}

void AppendObjects(const ScriptCall& call, ModelScene& model, bool added) {
    SceneRecord& scene = CurrentScene(call);
    for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
        const Object3D& mesh = ObjectOf(std::as_const(scene), object);
        const SceneObjectState& state = StateOf(scene, object);
        if (state.visible && IsInRegion(call, PlaceOf(mesh).position) &&
            !mesh.name.starts_with("NAV")) {
            std::unique_ptr<Object3D> copy = CopyOuterMesh(scene, object);
            ShowVertexKey(*copy, added ? state.morphKey1 : -1);
            AppendMesh(model, std::move(copy));
        }
    }
}

// The faces with a corner that the script's filter keeps; null: there are none.
std::unique_ptr<Object3D> FilterVertices(const ScriptCall& call, Object3D& mesh) {
    const ScriptCallback filter = Generation(call).vertexFilterFunction;
    TransformObjectVertices(mesh);
    for (int i = 0; i < VertexCount(mesh); i++) {
        ObjectVertex& vertex = mesh.vertices[i];
        Vec3 position = Position(vertex);
        vertex.tag = RunCallback(*call.session, filter,
                                 {i, {&position.x, 3}, {&vertex.calcPosition.x, 3}}) != 0;
        SetPosition(vertex, position);
    }
    for (ObjectFace& face : mesh.faces) {
        face.tag =
            mesh.vertices[face.n0].tag | mesh.vertices[face.n1].tag | mesh.vertices[face.n2].tag;
    }
    return ExtractTaggedFaces(mesh, 1);
}

// Null: it is left out. The script's functions may change the scene, so the clone is looked up
// anew.
std::unique_ptr<Object3D> MeshOfClone(const ScriptCall& call, int number) {
    const Clone& asked = CurrentScene(call).clones[number];
    if (asked.source < 0 || !IsInRegion(call, PlaceOf(asked).position)) {
        return nullptr;
    }
    const bool isGenerated =
        asked.kind == CloneKind::AddedObject && asked.generateFunction != nullptr;
    if (isGenerated && RunCallback(*call.session, asked.generateFunction, {number}) == 0) {
        return nullptr;
    }
    SceneRecord& scene = CurrentScene(call);
    if (number >= std::ssize(scene.clones)) {
        return nullptr;
    }
    const Clone& clone = scene.clones[number];
    const ObjectRef source = {ShowsAddedObject(clone.kind), clone.source};
    if (!ObjectExists(scene, source)) {
        return nullptr;
    }
    std::unique_ptr<Object3D> mesh = CopyOuterMesh(scene, source);
    if (clone.kind == CloneKind::KeyedWorldObject || clone.kind == CloneKind::KeyedAddedObject) {
        ShowVertexKey(*mesh, clone.keyA);
    }
    TransformModelObject(*mesh, ComposeMatrix({}, {}, clone.scale));
    PutObject(*mesh, PlaceOf(clone));
    return isGenerated && Generation(call).vertexFilterFunction ? FilterVertices(call, *mesh)
                                                                : std::move(mesh);
}

int32_t GenerateFbx(ScriptCall& call) {
    const std::string name = JoinPath(call.Text(0), call.Text(1));
    const std::string path = ResolvePathInside(WorkFolder(call.session->project), name + ".fbx");
    const bool withTextures = call.Int(2) != 0;
    if (path.empty() || Generation(call).fbxGenerating) {
        return -1;
    }
    const ScopedValue generating(Generation(call).fbxGenerating, true);
    ModelScene model;
    AppendObjects(call, model, false);
    AppendObjects(call, model, true);
    for (int i = 0; i < std::ssize(CurrentScene(call).clones); i++) {
        AppendMesh(model, MeshOfClone(call, i));
    }
    if (HasScriptFailed(*call.session)) {
        return -1;
    }
    AddSlotPictures(model, CurrentScene(call));
    const auto files = ExportFbx(model, {FileNameOfPath(path), withTextures});
    const bool saved = files && !SaveModelFiles(FolderOfPath(path), *files);
    RestartFrameTimer(*call.session);
    return saved ? 0 : -1;
}

int32_t IsGenerating(ScriptCall& call) {
    return Generation(call).fbxGenerating ? 1 : 0;
}

int32_t SetCentre(ScriptCall& call) {
    Generation(call).fbxCentre = VectorFrom(call, 0);
    return 0;
}

int32_t SetRadius(ScriptCall& call) {
    Generation(call).fbxCentre = call.session->scenes->mainScene->camera;
    Generation(call).fbxRadius = call.Float(0);
    return 0;
}

const ScriptFunction* FunctionOrNone(const ScriptCall& call, int argument) {
    return call.Text(argument) == "NULL" ? nullptr : NamedFunction(call, argument);
}

int32_t SetCloneGenerate(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    if (const ScriptFunction* function = NamedFunction(call, 1)) {
        clone->generateFunction = function;
    }
    return 0;
}

int32_t SetVertexFilter(ScriptCall& call) {
    Generation(call).vertexFilterFunction = FunctionOrNone(call, 0);
    return 0;
}

int32_t SetGenerateByPreShader(ScriptCall& call) {
    const ScriptFunction* preShader = FunctionOrNone(call, 0);
    const ScriptFunction* generate = FunctionOrNone(call, 1);
    for (Clone& clone : CurrentScene(call).clones) {
        if (preShader != nullptr && clone.kind == CloneKind::AddedObject &&
            clone.preShader == preShader) {
            clone.generateFunction = generate;
        }
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"generateFBX", GenerateFbx},
    {"generatingFBX", IsGenerating},
    {"positionFBX", SetCentre},
    {"radiusFBX", SetRadius},
    {"setCloneGenerate", SetCloneGenerate},
    {"setCloneGenerateFBX", SetCloneGenerate},
    {"setVerticesFunctionGenerate", SetVertexFilter},
    {"setVerticesFunctionGenerateFBX", SetVertexFilter},
    {"functionCloneFBX", SetVertexFilter},
    {"functionClonePreGenerateFBX", SetGenerateByPreShader},
};

} // namespace

void BindFbxFbxFunctions(Session& session) {
    BindHandlers(session, handlers);
}
