// The scene's voxel object: a surface of heights, which scripts reshape while the game runs.

#include "engine/game/draw_sequence.h"
#include "engine/game/scene_switches.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/collisions/probes.h"
#include "engine/scriptapi/voxels/height_water.h"

namespace {

constexpr int maximumHeights = 4'000'000;

// A thread share.
struct HeightFieldOptions {
    bool keepVoxelObject = true; // those that become ground are also the scene's voxel object
    bool updatesPartly = false;  // only within these limits, which belong to it
    float x1 = 0, z1 = 0, x2 = 0, z2 = 0;
};

// ---- Heights, from a text's bytes or from a function. The arguments are its name, the size, and
// the corners of the box.

struct HeightField {
    int columns = 0, rows = 0; // vertices along x and z
    Vec3 min, max;
    std::span<const uint8_t> heights;         // of each column in turn
    const ScriptFunction* function = nullptr; // y of x and z

    Vec3 Place(int column, int row) const {
        const auto share = [](int index, int count) {
            return static_cast<float>(index) / static_cast<float>(std::max(count - 1, 1));
        };
        return {min.x + (max.x - min.x) * share(column, columns), min.y,
                min.z + (max.z - min.z) * share(row, rows)};
    }
};

std::optional<HeightField> ReadHeights(const ScriptCall& call) {
    HeightField field = {call.Int(1), call.Int(2), call.Vector(3), call.Vector(4),
                         NamedBytes(call, 0)};
    const size_t count = ByteCount(field.columns, field.rows);
    const bool isSound = count > 0 && count <= maximumHeights && field.heights.size() >= count;
    return isSound ? std::optional(field) : std::nullopt;
}

// The size counts the cells between the vertices.
std::optional<HeightField> ReadFunction(const ScriptCall& call) {
    const int64_t columns = int64_t{1} + call.Int(1), rows = int64_t{1} + call.Int(2);
    const size_t count = ByteCount(columns, rows);
    const ScriptFunction* function = NamedFunction(call, 0);
    if (function == nullptr || columns < 2 || rows < 2 || count > maximumHeights) {
        return std::nullopt;
    }
    return HeightField{static_cast<int>(columns),
                       static_cast<int>(rows),
                       call.Vector(3),
                       call.Vector(4),
                       {},
                       function};
}

using FieldReader = std::optional<HeightField> (*)(const ScriptCall&);

float HeightAt(const ScriptCall& call, const HeightField& field, int column, int row) {
    const Vec3 place = field.Place(column, row);
    if (field.function != nullptr) {
        const ScriptArgument arguments[] = {place.x, place.z};
        return RunScriptFunctionFloat(call.context, *field.function, arguments);
    }
    const uint8_t height = field.heights[static_cast<size_t>(column) * field.rows + row];
    return field.min.y + static_cast<float>(height) * (field.max.y - field.min.y) / 255;
}

// ---- The mesh

// Collisions see the new heights, too. False: the script was stopped in between.
bool FinishHeights(ScriptContext& context, Object3D& object) {
    ComputeVertexNormals(object);
    for (void (*step)(Object3D&) :
         {TransformObjectVertices, ComputeFaceCentres, ComputeFaceCalcNormals}) {
        if (!ScriptGoesOn(context)) {
            return false;
        }
        step(object);
    }
    for (ObjectFace& face : object.faces) {
        face.faceRadius = 0;
        for (const Vec3& corner : FaceCalcCorners(object, face)) {
            face.faceRadius = std::max(face.faceRadius, Vec3Length(corner - face.centre));
        }
    }
    object.changed = true;
    return ScriptGoesOn(context);
}

// Null: the script was stopped, or its function has failed.
std::unique_ptr<Object3D> BuildMesh(const ScriptCall& call, const HeightField& field) {
    auto object = std::make_unique<Object3D>();
    const int columns = field.columns, rows = field.rows;
    AllocateVerticesAndFaces(*object, columns * rows, 2 * (columns - 1) * (rows - 1));
    for (int i = 0; i < columns; i++) {
        for (int j = 0; j < rows; j++) {
            Vec3 place = field.Place(i, j);
            place.y = HeightAt(call, field, i, j);
            if (!ScriptGoesOn(call.context)) {
                return nullptr;
            }
            SetPosition(object->vertices[i * rows + j], place);
        }
    }
    ObjectFace* face = object->faces.data();
    for (int i = 0; i + 1 < columns; i++) {
        for (int j = 0; j + 1 < rows; j++) {
            const int corner = i * rows + j;
            SetFaceIndices(*face++, corner, corner + 1, corner + rows + 1);
            SetFaceIndices(*face++, corner, corner + rows + 1, corner + rows);
        }
    }
    return FinishHeights(call.context, *object) ? std::move(object) : nullptr;
}

void KeepMesh(SceneRecord& scene, std::unique_ptr<Object3D> object) {
    scene.voxelObject = std::move(object);
    scene.voxelBuffer.reset();
}

template <FieldReader Read>
int32_t AddGround(ScriptCall& call) {
    const std::optional<HeightField> field = Read(call);
    if (!field) {
        return -1;
    }
    std::unique_ptr<Object3D> object = BuildMesh(call, *field);
    if (object == nullptr) {
        return -1;
    }
    MeshMergerAddObjectWorld(RunShare<FixedObjects>(call).fixedObjects, *object);
    if (ThreadShare<HeightFieldOptions>(call).keepVoxelObject) {
        KeepMesh(CurrentScene(call), std::move(object));
    }
    return 0;
}

template <FieldReader Read>
int32_t SetVoxelObject(ScriptCall& call) {
    const std::optional<HeightField> field = Read(call);
    if (!field) {
        return -1;
    }
    std::unique_ptr<Object3D> object = BuildMesh(call, *field);
    if (object == nullptr) {
        return -1;
    }
    KeepMesh(CurrentScene(call), std::move(object));
    return 0;
}

template <FieldReader Read>
int32_t UpdateVoxelObject(ScriptCall& call) {
    const std::optional<HeightField> field = Read(call);
    const auto hasMesh = [&](const SceneRecord& scene) {
        return scene.voxelObject != nullptr &&
               VertexCount(*scene.voxelObject) == field->columns * field->rows;
    };
    if (!field || !hasMesh(CurrentScene(call))) {
        return -1;
    }
    const HeightFieldOptions options = ThreadShare<HeightFieldOptions>(call);
    for (int i = 0; i < field->columns; i++) {
        for (int j = 0; j < field->rows; j++) {
            const Vec3 place = field->Place(i, j);
            if (options.updatesPartly && !(place.x >= options.x1 && place.x <= options.x2 &&
                                           place.z >= options.z1 && place.z <= options.z2)) {
                continue;
            }
            const float height = HeightAt(call, *field, i, j);
            // The function may have changed it.
            if (!ScriptGoesOn(call.context) || !hasMesh(CurrentScene(call))) {
                return -1;
            }
            CurrentScene(call).voxelObject->vertices[i * field->rows + j].y = height;
        }
    }
    if (!FinishHeights(call.context, *CurrentScene(call).voxelObject)) {
        return -1;
    }
    if (SceneRunShare<HeightWater>(CurrentScene(call)).followsVoxelObject) {
        UpdateHeightWater(call);
    }
    return 0;
}

int32_t SetLimits(ScriptCall& call) {
    HeightFieldOptions& options = ThreadShare<HeightFieldOptions>(call);
    options.updatesPartly = call.Int(0) == 1;
    if (options.updatesPartly) {
        options.x1 = call.Float(1);
        options.z1 = call.Float(2);
        options.x2 = call.Float(3);
        options.z2 = call.Float(4);
    }
    return 0;
}

int32_t SetKeeps(ScriptCall& call) {
    ThreadShare<HeightFieldOptions>(call).keepVoxelObject = call.Int(0) != 0;
    return 0;
}

int32_t AddVoxelObjectToGround(ScriptCall& call) {
    if (const auto& object = CurrentScene(call).voxelObject) {
        MeshMergerAddObjectWorld(RunShare<FixedObjects>(call).fixedObjects, *object);
    }
    return 0;
}

// ---- Collisions and drawing

// The last face in their order counts.
int32_t Collide(ScriptCall& call) {
    constexpr int voxelObjectNumber = -666; // in the place of an added object's
    const auto& object = CurrentScene(call).voxelObject;
    if (object == nullptr) {
        return 0;
    }
    const Probe probe = ProbeOf(call, 0, 1);
    const float margin = SessionShare<FaceMargin>(call).faceMargin;
    std::optional<RayHit> last;
    for (int i = 0; i < FaceCount(*object); i++) {
        const ObjectFace& face = object->faces[i];
        const Vec3 away = face.centre - probe.point;
        const float farthest = std::max({std::abs(away.x), std::abs(away.y), std::abs(away.z)});
        if (Vec3Dot(probe.direction, face.calcNormal) < 0 && farthest <= face.faceRadius + margin) {
            if (std::optional<RayHit> hit = RayHitsFace(*object, probe.from, probe.to, face)) {
                hit->face = i;
                last = hit;
            }
        }
    }
    if (!last) {
        return 0;
    }
    ReportHit(call, *last, {-1, voxelObjectNumber});
    return 1;
}

template <bool ofMainScene>
int32_t SelectForDrawing(ScriptCall& call) {
    constexpr int mainScene = -666, currentScene = -1; // of drawSceneSelector
    const SceneRecord& scene = ofMainScene ? *call.session->scenes->mainScene : CurrentScene(call);
    if (scene.voxelObject == nullptr) {
        return call.Fail("No voxel calculated");
    }
    SelectDrawObject(ThreadShare<DrawSequence>(call), DrawObjectMode::Added, drawnVoxelObject,
                     ofMainScene ? mainScene : currentScene);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"addVoxelObjectFromCharPtr", AddGround<ReadHeights>, Gate::Device},
    {"addVoxelObjectFromFunction", AddGround<ReadFunction>, Gate::Device},
    {"setupVoxelObjectFromCharPtr", SetVoxelObject<ReadHeights>, Gate::Device},
    {"setupVoxelObjectFromFunction", SetVoxelObject<ReadFunction>, Gate::Device},
    {"updateVoxelObjectFromCharPtr", UpdateVoxelObject<ReadHeights>},
    {"updateVoxelObjectFromFunction", UpdateVoxelObject<ReadFunction>},
    {"updateVoxelObjectPartial", SetLimits},
    {"keepVoxelObject", SetKeeps},
    {"addVoxel", AddVoxelObjectToGround},
    {"collideVoxel", Collide},
    {"drawAddedSetVoxel", SelectForDrawing<false>},
    {"drawMainSceneAddedSetVoxel", SelectForDrawing<true>},
};

} // namespace

void BindVoxelsHeightFieldFunctions(Session& session) {
    BindHandlers(session, handlers);
}
