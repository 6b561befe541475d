// Runs every row that changes a plain object on the same object with vertex keys, in a pose, asleep
// and so on. Each must come out in the same shape, and have what it had. For one file or one row
// see command_table_test.cpp.

#include <cmath>
#include <map>
#include <set>

#include "editor/commands/tests/command_fixture.h"
#include "editor/state/chosen_texture.h"
#include "engine/animation/posed_vertices.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/basics/hash.h"

namespace {

// What is still to be mended; a row that no longer differs has to leave the list. "intended" says
// that the row is there to change just that.
struct KnownDifference {
    int command;
    std::string_view kind, difference;
    bool isIntended = false;
};
constexpr bool intended = true;
constexpr KnownDifference knownDifferences[] = {
#include "editor/commands/tests/known_differences.inc"
};

constexpr int deleteCommand = 40110;
constexpr ObjectRef worldTarget = Sample::ball, addedTarget = Sample::instance;

void GiveKeys(Object3D& mesh) {
    mesh.keys = {{.name = "rest"}, {.name = "tall"}};
    for (const ObjectVertex& vertex : mesh.vertices) {
        mesh.keys[0].vertices.push_back({Position(vertex), vertex.normal});
        mesh.keys[1].vertices.push_back({{vertex.x, 2 * vertex.y, vertex.z}, vertex.normal});
    }
}

void BindByHeight(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.bones = {static_cast<uint16_t>(vertex.y < 0 ? 1 : 0), 0, 0, 0};
        vertex.weights = {1, 0, 0, 0};
    }
}

constexpr int reflection = 120;

// They are bent in the middle.
void GiveBones(SceneRecord& scene) {
    constexpr float bend = 30;
    std::unique_ptr<Skeleton> skeleton = MakeUprightBones();
    skeleton->bones[1].euler = EditKeyPose(*skeleton, 0, 1).euler = {0, 0, bend};
    BindByHeight(ObjectOf(scene, worldTarget));
    scene.worldSkeletons[worldTarget.index] = std::move(skeleton);
    scene.worldStates[worldTarget.index].envMappingFactor = reflection;
}

struct ObjectKind {
    std::string_view name;
    ObjectRef target;
    void (*dress)(SceneRecord& scene);
};
constexpr std::string_view instanceKind = "instance";
constexpr ObjectKind plainWorldObject = {"plain", worldTarget, [](SceneRecord&) {}};
constexpr ObjectKind plainAddedObject = {"plain added", addedTarget, [](SceneRecord&) {}};
constexpr ObjectKind objectKinds[] = {
    {"keys", worldTarget, [](SceneRecord& scene) { GiveKeys(ObjectOf(scene, worldTarget)); }},
    {"figure", worldTarget, GiveBones},
    {"textures", worldTarget,
     [](SceneRecord& scene) {
         Object3D& mesh = ObjectOf(scene, worldTarget);
         for (int i = 0; i < FaceCount(mesh) / 2; i++) {
             mesh.faces[i].nt = 0;
         }
     }},
    {"asleep", worldTarget, [](SceneRecord&) {}},
    {"added keys", addedTarget, [](SceneRecord& scene) { GiveKeys(ObjectOf(scene, addedTarget)); }},
    {instanceKind, addedTarget, [](SceneRecord&) {}},
};

enum class PartMode { Objects, Vertices, Faces };

// What a row left of the object.
struct Look {
    bool exists = false;
    std::vector<Vec3> shape;
    std::vector<VertexKey> keys;
    std::set<int> textures;
    bool isInstance = false;
    bool hasBones = false;
    bool hasDullFigure = false; // also a part that was taken off
    // How far the pose moves any vertex, as a part of the object's size, and how far it would if
    // the vertices were bound anew.
    float bend = 0, boundAnew = 0;
    std::multiset<uint64_t> others; // the rest of the scene
};

bool IsNear(const Vec3& a, const Vec3& b) {
    constexpr float tolerance = 0.001f;
    return Vec3Length(a - b) <= tolerance;
}

// By where it stands and what is seen of it.
uint64_t HashOfObject(SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = ObjectOf(scene, object);
    const Object3D& shown = MeshOf(scene, object);
    const auto rounded = [](float value) { return std::lround(value * 1000); };
    uint64_t hash = HashNumbers(shown.vertices.size(), shown.faces.size(), rounded(mesh.x),
                                rounded(mesh.y), rounded(mesh.z), rounded(mesh.ry));
    for (const ObjectVertex& vertex : shown.vertices) {
        hash = HashNumbers(hash, rounded(vertex.x), rounded(vertex.y), rounded(vertex.z));
    }
    return hash;
}

float BendOf(const Object3D& mesh, const Skeleton& skeleton) {
    const std::unique_ptr<Object3D> posed = DuplicateObject3D(mesh);
    Skeleton bones = skeleton;
    MoveIntoPose(*posed, bones);
    const ObjectBounds bounds = VertexBounds(mesh);
    float farthest = 0;
    for (int i = 0; i < VertexCount(mesh); i++) {
        farthest = std::max(farthest,
                            Vec3Length(Position(posed->vertices[i]) - Position(mesh.vertices[i])));
    }
    return farthest / Vec3Length(bounds.max - bounds.min);
}

Look LookAt(SceneRecord& scene, ObjectId id) {
    Look look;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        look.hasDullFigure |= scene.worldSkeletons[i] != nullptr &&
                              scene.worldStates[i].envMappingFactor != reflection;
    }
    const std::optional<ObjectRef> target = FindObjectById(scene, id);
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            if (StateOf(scene, object).id != id) {
                look.others.insert(HashOfObject(scene, object));
            }
        }
    }
    if (!target) {
        return look;
    }
    const Object3D& mesh = ObjectOf(scene, *target);
    look.exists = true;
    look.keys = mesh.keys;
    look.isInstance = mesh.impostorIndex >= 0;
    for (const ObjectVertex& vertex : mesh.vertices) {
        look.shape.push_back(Position(vertex));
    }
    for (const ObjectFace& face : mesh.faces) {
        look.textures.insert(face.nt);
    }
    const Skeleton* skeleton = SkeletonOf(scene, *target);
    look.hasBones = skeleton != nullptr && skeleton->root >= 0;
    if (look.hasBones && !mesh.vertices.empty()) {
        const std::unique_ptr<Object3D> bound = DuplicateObject3D(mesh);
        BindByHeight(*bound);
        look.bend = BendOf(mesh, *skeleton);
        look.boundAnew = BendOf(*bound, *skeleton);
    }
    return look;
}

bool HaveOneShape(const Look& a, const Look& b) {
    return std::ranges::equal(a.shape, b.shape, IsNear);
}

std::string FaultOfKeys(const Look& before, const Look& after) {
    const auto isInPlace = [](const Vec3& place, const KeyVertex& vertex) {
        return IsNear(place, vertex.position);
    };
    if (after.keys.size() < before.keys.size()) {
        return "keys are gone";
    }
    if (!std::ranges::equal(after.shape, after.keys[0].vertices, isInPlace)) {
        return "vertices leave the first key";
    }
    return std::ranges::equal(after.shape, after.keys[1].vertices, isInPlace) ? "keys are equal"
                                                                              : "";
}

// The first thing that the object lost; empty: none. `plain` is what the row makes of a plain one.
std::string FindDifference(const Look& before, const Look& after, const Look& plainBefore,
                           const Look& plain) {
    constexpr float mostBent = 1.35f;
    if (after.exists != plain.exists) {
        return after.exists ? "it stays" : "it is gone";
    }
    if (after.hasDullFigure && !before.hasDullFigure) {
        return "a figure no longer reflects";
    }
    if (after.others != plain.others && after.others != before.others) {
        return "other objects differ";
    }
    if (!after.exists) {
        return {};
    }
    if (!before.keys.empty()) {
        const std::string fault = FaultOfKeys(before, after);
        if (!fault.empty()) {
            return fault;
        }
    }
    if (before.isInstance) {
        return !after.isInstance              ? "no instance any more"
               : !HaveOneShape(after, before) ? "its unseen mesh has changed"
                                              : "";
    }
    if (before.hasBones && !after.hasBones) {
        return "bones are gone";
    }
    // A part of the object, or another shape, may bend as far as its vertices lie from the joint.
    const auto bendsAs = [&](float bend) {
        return after.bend <= bend * mostBent && after.bend >= bend / mostBent;
    };
    if (before.hasBones && !bendsAs(before.bend) && !bendsAs(after.boundAnew)) {
        return "it bends otherwise";
    }
    if (before.textures != plainBefore.textures) { // which may decide where faces are divided
        return plain.textures == plainBefore.textures && after.textures != before.textures
                   ? "other textures"
                   : "";
    }
    // It may be refused.
    return HaveOneShape(after, plain) || HaveOneShape(after, before) ? "" : "another shape";
}

class KeptParts : public CommandTest, public testing::WithParamInterface<CommandFile> {
protected:
    void Start(const ObjectKind& kind, PartMode mode) {
        StartWithSample();
        SceneRecord& scene = Scene();
        if (kind.name != instanceKind) { // the others are what the instance shows
            GiveOwnShape(scene, addedTarget);
        }
        for (const ObjectRef target : {worldTarget, addedTarget}) {
            ObjectOf(scene, target).rx = 10;
            ObjectOf(scene, target).ry = 20;
        }
        kind.dress(scene);
        if (kind.target.added) {
            MakeCurrent(scene, Sample::crate);
            MakeCurrent(scene, addedTarget);
        }
        scene.vertexSelectMode = mode == PartMode::Vertices;
        scene.faceSelectMode = mode == PartMode::Faces;
        UpdateScene(scene);
        ResetUndoHistory(program);
        if (kind.name == "asleep") {
            EXPECT_GT(SwapObjectOut(*scene.worldObjects[kind.target.index]), size_t{0});
        }
        ChosenTexture(program) = 0;
        id = StateOf(scene, kind.target).id;
    }

    // Nothing: it leaves the project as it is.
    std::optional<Look> RunOnPlain(const Command& command, const ObjectKind& plain, PartMode mode) {
        Start(plain, mode);
        const SceneSnapshot before = TakeSnapshot(Scene(), {});
        RunToItsEnd(command, LeaveBy::Ok);
        return ChangesProject(CompareSnapshots(before, TakeSnapshot(Scene(), before)))
                   ? std::optional(LookAt(Scene(), id))
                   : std::nullopt;
    }

    std::string RunOn(const Command& command, const ObjectKind& kind, PartMode mode,
                      const Look& plainBefore, const Look& plain) {
        Start(kind, mode);
        const Look before = LookAt(Scene(), id);
        if (kind.name == "asleep") { // looking has woken it
            SwapObjectOut(*Scene().worldObjects[kind.target.index]);
        }
        const Belongings had = CountBelongings(Scene());
        program.statusTip = {};
        RunToItsEnd(command, LeaveBy::Ok);
        // Vertex keys are compared below, and welding leaves fewer vertices.
        const std::string losses =
            TellLosses(Scene(), had, Done(), {.vertexKeys = had.vertexKeys}).tip;
        if (command.id != deleteCommand &&
            program.statusTip.statusTipText.find(losses) == std::string::npos) {
            return "it doesn't say: " + losses;
        }
        const std::string difference =
            FindDifference(before, LookAt(Scene(), id), plainBefore, plain);
        if (!difference.empty()) {
            return difference;
        }
        const OperationJournal lines = Journal();
        const std::vector<uint8_t> saved = SavedBytes();
        if (!UndoStepIds(program).empty()) {
            while (UndoLastStep(program)) {
            }
            const Look undone = LookAt(Scene(), id);
            if (!HaveOneShape(undone, before) || undone.others != before.others) {
                return "undo leaves a change";
            }
        }
        if (!lines.empty()) {
            Start(kind, mode);
            RunEdit(program, CommandId::TypedLineStep, [&](Edit& edit) {
                RunOperationLines(edit, lines);
                return Done();
            });
            if (FirstDifference(SavedBytes(), saved) != -1) {
                return "a replay differs";
            }
        }
        return {};
    }

    void Check(const Command& command, const ObjectKind& plain) {
        const PartMode first = (command.needs & Needs::Vertices) != 0 ? PartMode::Vertices
                               : (command.needs & Needs::Faces) != 0  ? PartMode::Faces
                                                                      : PartMode::Objects;
        PartMode mode = first;
        std::optional<Look> after = RunOnPlain(command, plain, mode);
        for (const PartMode other : {PartMode::Vertices, PartMode::Faces}) {
            if (!after && other != first) {
                mode = other;
                after = RunOnPlain(command, plain, mode);
            }
        }
        if (!after) {
            return;
        }
        Start(plain, mode);
        const Look before = LookAt(Scene(), id);
        for (const ObjectKind& kind : objectKinds) {
            if (kind.target == plain.target) {
                Compare(command, kind, RunOn(command, kind, mode, before, *after));
            }
        }
    }

    static void Compare(const Command& command, const ObjectKind& kind, std::string_view found) {
        const auto known = std::ranges::find_if(knownDifferences, [&](const KnownDifference& row) {
            return row.command == command.id && row.kind == kind.name;
        });
        const std::string_view wanted =
            known != std::end(knownDifferences) ? known->difference : std::string_view();
        EXPECT_EQ(found, wanted) << "DIFFERS {" << command.id << ", \"" << kind.name << "\", \""
                                 << found << "\"}, // " << command.text;
    }

    ObjectId id = 0;
};

} // namespace

TEST_P(KeptParts, StayWithTheObject) {
    for (const Command& command : GetParam().rows) {
        if (IsChosen(command)) {
            Check(command, plainWorldObject);
            Check(command, plainAddedObject);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Rows, KeptParts, testing::ValuesIn(CommandFiles()),
                         [](const auto& file) { return std::string(file.param.name); });
