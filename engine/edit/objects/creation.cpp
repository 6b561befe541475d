#include "engine/edit/objects/creation.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/new_faces.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/bevel.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"
#include "engine/shapes/architecture.h"
#include "engine/shapes/clouds.h"
#include "engine/shapes/mesh_building.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"
#include "platform/basics/joined_text.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

struct PrimitiveRow {
    std::string_view word;    // of its line; empty: it has none
    std::string_view numbers; // s: a size above 0, f: any float, n: a whole number
    std::string_view tip;
    int status;
    bool hasBevel = true;
    int facesOfSquare = 0; // for each 1 of the whole number's square; 0: it has few
};

// In the order of Primitive.
constexpr PrimitiveRow primitiveRows[] = {
    {"CUBE", "sss", "CREATE CUBE", roomStatus},
    {"CYLINDER", "ssn", "CREATE CYLINDER", roomStatus},
    {"TUNNEL", "sssnn", "CREATE TUNNEL", roomStatus, false},
    {"STAIRS1", "sssfnff", "CREATE STAIRS", roomStatus},
    {"STAIRS2", "sssfnff", "CREATE TURNING STAIRS", roomStatus},
    {"SPHERE", "sn", "CREATE SPHERE", solidStatus, true, 2},
    {"GRID", "ssn", "CREATE GRID", exteriorStatus, true, 2},
    {"PRISM", "ss", "CREATE PRISM", roomStatus},
    {"ARC", "ssn", "CREATE ARC", solidStatus},
    {"SPHERETRI", "sn", "CREATE SPHERE TRIANGLE", solidStatus, true, 2},
    {"ENVIRO", "sn", "CREATE ENVIRO", solidStatus, false},
    {"HALFPIPE", "sn", "CREATE HALF PIPE", solidStatus},
    {"CONE", "ssn", "CREATE CONE", solidStatus},
    {"TORUS", "ssn", "CREATE TORE", solidStatus, true, 3},
    {"OBJ1", "", "CREATE FROM BANK 1", exteriorStatus},
    {"OBJ2", "", "CREATE FROM BANK 2", exteriorStatus},
    {"OBJ3", "", "CREATE FROM BANK 3", exteriorStatus},
    {"OBJ4", "", "CREATE FROM BANK 4", exteriorStatus},
    {"", "", "CREATE FROM REPLICATE", roomStatus},
    {"", "", "METABALL ADD", positiveBallStatus, false},
    {"", "", "METABALL SUB", negativeBallStatus, false},
};

const PrimitiveRow& RowOf(Primitive kind) {
    return primitiveRows[static_cast<int>(kind)];
}

bool IsBank(Primitive kind) {
    return kind >= Primitive::Bank1 && kind <= Primitive::Bank4;
}

int CountOf(float number) {
    return static_cast<int>(std::clamp(number, 0.0f, static_cast<float>(maximumSegments)));
}

bool HasSoundSizes(const PrimitiveOptions& options) {
    constexpr float largestNumber = 1e9f;
    const std::string_view kinds = RowOf(options.kind).numbers;
    for (size_t i = 0; i < kinds.size(); i++) {
        const float number = options.numbers[i];
        if (!(std::abs(number) <= largestNumber) || (kinds[i] == 's' && number <= 0)) {
            return false;
        }
    }
    return true;
}

// Of shapes that could have very many; else 0.
int64_t EstimatedFaces(const PrimitiveOptions& options) {
    const PrimitiveRow& row = RowOf(options.kind);
    if (row.facesOfSquare == 0) {
        return 0;
    }
    const float number = options.numbers[row.numbers.find('n')];
    const auto segments = static_cast<int64_t>(std::max(number, 0.0f));
    return row.facesOfSquare * segments * segments;
}

Mesh Turned(Mesh mesh) {
    InvertFaceOrientationAndNormals(*mesh);
    return mesh;
}

Mesh BuildHalfPipe(float radius, int segments) {
    Object3D pipe;
    CreateHalfPipeMesh(pipe, 0.8f * radius, radius, 2 * radius, segments);
    Mat4 mirror;
    Mat4Scale(mirror, 1, -1, 1);
    BakeMatricesIntoObject(pipe, mirror, mirror);
    Vec3 centre;
    CenterObjectOnCentroid(pipe, centre);
    return Turned(WeldAndCleanFaces(*DuplicateObjectFlipped(pipe)));
}

// Null: the bank or the replicate is empty.
Mesh CopyStoredObject(const ObjectBanks& banks, const PrimitiveOptions& options) {
    const bool isReplicate = options.kind == Primitive::Replicate;
    const Mesh& stored =
        isReplicate
            ? banks.replicateObject
            : banks
                  .bankObjects[static_cast<int>(options.kind) - static_cast<int>(Primitive::Bank1)];
    if (stored == nullptr) {
        return nullptr;
    }
    const bool isTurned = !isReplicate && options.fromMenu;
    Mesh copy = isTurned ? DuplicateObjectFlipped(*stored) : DuplicateObject3D(*stored);
    TakeBooleanSource(*copy, *stored);
    if (!isReplicate && !isTurned) {
        ClearObjectTags(*copy);
    }
    return copy;
}

Mesh BuildShape(const PrimitiveOptions& options) {
    constexpr int enviroSegments = 32, ballSegments = 6;
    const std::array<float, 7>& n = options.numbers;
    auto mesh = std::make_unique<Object3D>();
    switch (options.kind) {
        case Primitive::Cube:
            CreateCubeMesh(*mesh, n[0], n[1], n[2]);
            return mesh;
        case Primitive::Cylinder:
            CreateCylinderMesh(*mesh, n[0], n[1], CountOf(n[2]));
            return mesh;
        case Primitive::Tunnel:
            (n[4] != 0 ? CreateTunnelMesh : CreateTunnelMeshStrip)(*mesh, n[0], n[1], n[2],
                                                                   CountOf(n[3]));
            return mesh;
        case Primitive::Stairs:
        case Primitive::TurningStairs:
            CreateStairsMesh(*mesh, n[0], n[1], n[2], n[3], CountOf(n[4]), n[5], n[6]);
            return mesh;
        case Primitive::Sphere:
            CreateSphereMesh(*mesh, n[0], CountOf(n[1]));
            return mesh;
        case Primitive::Grid:
            CreateGridMesh(*mesh, n[0], n[1], CountOf(n[2]));
            return mesh;
        case Primitive::Prism:
            CreatePrismMesh(*mesh, n[0], n[1]);
            SplitVerticesAtMapEnd(*mesh);
            return options.fromMenu ? WeldAndCleanFaces(*mesh) : std::move(mesh);
        case Primitive::Arc:
            CreateArcMesh(*mesh, n[0], n[1], CountOf(n[2]));
            return options.fromMenu ? Turned(WeldAndCleanFaces(*mesh))
                                    : WeldAndCleanFaces(*DuplicateObjectFlipped(*mesh));
        case Primitive::SphereTriangle:
            CreateSphereTriangleMesh(*mesh, n[0], CountOf(n[1]));
            return mesh;
        case Primitive::Enviro:
            (options.fromMenu ? CreateEnviroMesh : CreateSphereMeshDefault)(*mesh, n[0],
                                                                            enviroSegments);
            return Turned(std::move(mesh));
        case Primitive::HalfPipe:
            return BuildHalfPipe(n[0], CountOf(n[1]));
        case Primitive::Cone:
            CreateConeMesh(*mesh, n[0], n[1], 2 * CountOf(n[2]));
            return Turned(std::move(mesh));
        case Primitive::Torus:
            CreateTorusMesh(*mesh, n[0], n[1], CountOf(n[2]));
            SplitVerticesAtMapEnd(*mesh);
            return mesh;
        default:
            CreateSphereTriangleMesh(*mesh, 1, ballSegments);
            return mesh;
    }
}

int StatusOf(const PrimitiveOptions& options, bool isBevelled) {
    const Primitive kind = options.kind;
    if (IsBank(kind)) {
        return options.fromMenu ? exteriorStatus : roomStatus;
    }
    const bool becomesRoom =
        options.fromMenu ? kind != Primitive::Torus : kind >= Primitive::HalfPipe;
    return isBevelled && becomesRoom ? roomStatus : RowOf(kind).status;
}

void ResetNewObjectMarks(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    for (ObjectFace& face : mesh.faces) {
        face.tag = face.mark = face.ref = 0;
    }
}

void JournalPrimitive(Edit& edit, const PrimitiveOptions& options) {
    const PrimitiveRow& row = RowOf(options.kind);
    if (row.word.empty()) {
        return;
    }
    std::string line = "ADD " + std::string(row.word);
    for (size_t i = 0; i < row.numbers.size(); i++) {
        const float number = options.numbers[i];
        line +=
            " " + (row.numbers[i] == 'n' ? std::to_string(CountOf(number)) : JournalNumber(number));
    }
    line += WordIf(options.fromMenu, menuWord) + WordIf(options.bevelled, "BEVEL");
    if (const std::optional<Vec3>& at = options.position) {
        line +=
            " AT " + JournalNumber(at->x) + " " + JournalNumber(at->y) + " " + JournalNumber(at->z);
    }
    JournalLine(edit, line + WordIf(options.name != "OBJ", "NAMED " + AsOneWord(options.name)));
}

std::array<float, 7> NumbersOfMenu(Primitive kind, const GenerateParameters& given) {
    const int number = std::clamp(given.number, 1, maximumSegments);
    const auto n = static_cast<float>(number);
    const auto x = static_cast<float>(given.dimX), y = static_cast<float>(given.dimY);
    const auto z = static_cast<float>(given.dimZ), parameter = static_cast<float>(given.parameter);
    switch (kind) {
        case Primitive::Cube:
            return {x, y, z};
        case Primitive::Cylinder:
            return {y, x, 2 * n};
        case Primitive::Tunnel:
            return {x / 2, y, z, given.style == 1 ? n : std::floor(n / 2),
                    given.style == 1 ? 1.f : 0};
        case Primitive::Stairs:
            return {2 * x, y, z, parameter / 2, n, -1, 0};
        case Primitive::TurningStairs:
            return {2 * x,
                    y,
                    z,
                    parameter / 2,
                    n,
                    0.75f * z,
                    static_cast<float>(given.demiQuarts) * 45 / n};
        case Primitive::Grid:
            return {x * n, z * n, n};
        case Primitive::Prism:
            return {x, y};
        case Primitive::Arc:
            return {x, x / parameter, n};
        case Primitive::Cone:
            return {y, x, n};
        case Primitive::Torus:
            return {x, z / 2, std::floor(3 * n / 2)};
        default:
            return {x, n};
    }
}

Vec3 PositionOfCurrent(SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current ? PlaceOf(ObjectOf(scene, *current)).position : Vec3();
}

// It becomes the current object, and the eye comes near.
Outcome AddMarker(Edit& edit, std::string name, std::string text, const Vec3& position,
                  std::string_view tip) {
    constexpr float markerOrbitDistance = 8;
    Mesh mesh = MarkerMesh();
    mesh->name = std::move(name);
    mesh->objectText = std::move(text);
    PutObject(*mesh, {position, {}});
    const std::optional<ObjectRef> marker = AddNewObject(edit.scene, true, std::move(mesh));
    if (!marker) {
        return TooManyObjects(true);
    }
    ParseObjectNameTags(edit.scene, marker->index);
    edit.scene.orbitAngles.distance = markerOrbitDistance;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(edit.scene, added)) {
            StateOf(edit.scene, object).visible = true;
        }
    }
    return Done(tip);
}

} // namespace

Vec3 OperationPlacementPoint(Edit& edit) {
    const GenerateParameters& parameters = edit.bench.generateParameters;
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    Vec3 point = PositionOfCurrent(edit.scene);
    if (!current || parameters.placement == Placement::Center) {
        return point;
    }
    if (MeshOf(edit.scene, *current).vertices.empty()) {
        return point;
    }
    const ObjectBounds bounds = BoundsInWorld(edit.scene, *current);
    const float halfHeight = std::trunc(static_cast<float>(parameters.dimY) / 2);
    point.y = parameters.placement == Placement::Ground ? bounds.max.y - halfHeight
                                                        : bounds.min.y + halfHeight;
    return point;
}

Vec3 GetPrimitivePlacementPoint(Edit& edit) {
    return OperationPlacementPoint(edit) + edit.bench.snappedPlacementOffset;
}

PrimitiveOptions PrimitiveOfMenu(Edit& edit, Primitive kind) {
    const GenerateParameters& parameters = edit.bench.generateParameters;
    PrimitiveOptions options = {.kind = kind,
                                .numbers = NumbersOfMenu(kind, parameters),
                                .bevelled = parameters.style == 1,
                                .fromMenu = true,
                                .position = GetPrimitivePlacementPoint(edit),
                                .name = edit.bench.objectBaseName};
    if (kind == Primitive::PositiveBall) {
        options.name = "BALL +";
    } else if (kind == Primitive::NegativeBall) {
        options.name = "BALL -";
        options.position = PositionOfCurrent(edit.scene);
    }
    return options;
}

std::unique_ptr<Object3D> BevelledShape(std::unique_ptr<Object3D> mesh) {
    constexpr float bevelSize = 0.4f;
    const Mesh welded = MergeCloseVerticesDefault(*Bevel(*mesh, bevelSize));
    if (welded == nullptr || welded->faces.empty()) {
        return mesh;
    }
    return Turned(WeldAndCleanFaces(*welded));
}

Outcome CreatePrimitive(Edit& edit, const PrimitiveOptions& options) {
    const PrimitiveRow& row = RowOf(options.kind);
    const bool isCopy = IsBank(options.kind) || options.kind == Primitive::Replicate;
    if (!HasSoundSizes(options)) {
        return Refused(badParametersMessage);
    }
    if (const int64_t faces = EstimatedFaces(options); faces > mostNewFaces) {
        return Refused(
            Joined("This makes ", faces, " faces. A new object can have ", mostNewFaces, "."));
    }
    Mesh mesh = isCopy ? CopyStoredObject(*edit.bench.banks, options) : BuildShape(options);
    if (mesh == nullptr) {
        return NothingToDo();
    }

    const bool keepsName = options.kind == Primitive::Replicate || (isCopy && !options.fromMenu);
    const std::string name = keepsName ? mesh->name : options.name;
    if (isCopy) {
        ResetUnloadedTextureNumbers(edit.scene, *mesh);
    } else {
        ClearObjectTags(*mesh);
    }
    const bool isBevelled = options.bevelled && row.hasBevel && (options.fromMenu || !isCopy);
    const int status = StatusOf(options, isBevelled);
    if (isBevelled) {
        mesh = BevelledShape(std::move(mesh));
        // Bevelled primitives are seen from outside, also those with the status of a room.
        if (status == roomStatus && !isCopy) {
            InvertFaceOrientationAndNormals(*mesh);
        }
    }
    mesh->name = name;
    mesh->status = status;
    PutCopy(*mesh, {options.position ? *options.position : OperationPlacementPoint(edit), {}});
    ResetNewObjectMarks(*mesh);

    if (!AddNewObject(edit.scene, false, std::move(mesh))) {
        return TooManyObjects(false);
    }
    if (options.fromMenu) {
        edit.scene.orbitAngles.distance = newObjectOrbitDistance;
    }
    edit.bench.metaballsDirty |= row.status >= positiveBallStatus;
    JournalPrimitive(edit, options);
    return Done(row.tip);
}

void ResetUnloadedTextureNumbers(const SceneRecord& scene, Object3D& mesh) {
    for (ObjectFace& face : mesh.faces) {
        for (int16_t* texture : {&face.nt, &face.nt2}) {
            if (*texture >= 0 && *texture < textureSlotCount &&
                !scene.textureSlots[*texture].used) {
                *texture = 0;
            }
        }
    }
}

Outcome CreateClouds(Edit& edit, const CloudOptions& clouds, std::optional<Vec3> position) {
    auto mesh = std::make_unique<Object3D>();
    CreateCloudMesh(*mesh, clouds);
    if (mesh->faces.empty()) {
        return Refused(badParametersMessage);
    }
    PutObject(*mesh, {position ? *position : OperationPlacementPoint(edit), {}});
    std::string line = "CLOUDS DIM";
    for (const int number : {clouds.width, clouds.height, clouds.low, clouds.high}) {
        line += " " + std::to_string(number);
    }
    line += " PARAMS " + std::to_string(clouds.seed) + (clouds.isRepeatable ? " 1" : " 0") +
            (clouds.isFramed ? " 1" : " 0");
    if (position) {
        JournalCommandVec3(edit, line + " AT", *position);
    } else {
        JournalLine(edit, line);
    }
    edit.scene.orbitAngles.distance =
        position ? newObjectOrbitDistance : edit.scene.orbitAngles.distance;
    return AddNewObject(edit.scene, false, std::move(mesh)) ? Done("CREATE CLOUDS")
                                                            : TooManyObjects(false);
}

std::unique_ptr<Object3D> MarkerMesh() {
    constexpr float markerSize = 0.5f;
    auto mesh = std::make_unique<Object3D>();
    CreateBoxMeshShared(*mesh, markerSize, markerSize, markerSize);
    SetAllFaceTextures(*mesh, noTexture);
    return mesh;
}

Outcome CreateTagObject(Edit& edit, std::optional<Vec3> position, bool fromMenu) {
    const Vec3 place = position ? *position : PositionOfCurrent(edit.scene);
    JournalLine(edit, "CREATETAG " + JournalNumber(place.x) + " " + JournalNumber(place.y) + " " +
                          JournalNumber(place.z) + WordIf(fromMenu, menuWord));
    const SceneSelection selection = edit.scene;
    const float distance = edit.scene.orbitAngles.distance;
    Outcome outcome = AddMarker(edit, "TAG", "", place, "CREATE TAG OBJECT");
    if (!fromMenu) {
        static_cast<SceneSelection&>(edit.scene) = selection;
        edit.scene.orbitAngles.distance = distance;
    }
    return outcome;
}

Outcome CreateImpostor(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || !current->added) {
        return NothingToDo();
    }
    const int ofInstance = SourceOfInstance(edit.scene, current->index);
    return AddMarker(edit, "IMP" + std::to_string(current->index),
                     SourceLine(edit.scene, ofInstance >= 0 ? ofInstance : current->index),
                     PositionOfCurrent(edit.scene), "CREATE IMPOSTOR");
}
