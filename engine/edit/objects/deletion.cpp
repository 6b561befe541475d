#include "engine/edit/objects/deletion.h"

#include <algorithm>
#include <optional>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/stored_objects.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/coplanar_faces.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/pivots.h"
#include "engine/edit/objects/scene_searches.h"
#include "engine/math/joined_items.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_belongings.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/script_textures.h"
#include "engine/scene/texture_use.h"
#include "engine/scene/vegetation_object.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr float coplanarPush = 0.088f;
constexpr int fixedStatus = 2; // of an added object

int TableSize(const SceneRecord& scene, bool added) {
    return added ? AddedObjectCount(scene) : WorldObjectCount(scene);
}

const VegetationObject* CurrentPlant(const SceneRecord& scene) {
    const int index = scene.selectedObjectIndex[0];
    const bool exists = scene.vegetalEditMode && index >= 0 && index < std::ssize(scene.vegetals);
    return exists ? scene.vegetals[index].displayed.get() : nullptr;
}

void DeleteSelectedVegetal(SceneRecord& scene, bool selectsNearest) {
    const Vec3 position = CurrentPlant(scene)->position;
    std::swap(scene.vegetals[scene.selectedObjectIndex[0]], scene.vegetals.back());
    scene.vegetals.pop_back();
    scene.vegetalEditMode = !scene.vegetals.empty();
    scene.selectedObjectIndex = {selectsNearest ? FindNearestVegetal(scene, position) : 0, -1};
}

// Those that neither other objects show nor new ones will. While scripts choose textures by
// variables, nobody knows.
void FreeTexturesOfDeletedObjects(Edit& edit, const TextureFlags& shownByDeleted) {
    SceneRecord& scene = edit.scene;
    const ScriptTextures scripts = FindScriptTextures(scene);
    TextureFlags shown = FindShownTextures(scene);
    shown[textureOfNewObjects] = true;
    MarkStoredTextures(*edit.bench.banks, shown);
    for (int i = 0; i < textureSlotCount && scripts.isComplete; i++) {
        if (shownByDeleted[i] && !shown[i] && !scripts.named[i]) {
            FreeSceneTextureAndBump(scene, i);
        }
    }
}

void DeleteTargets(SceneRecord& scene, const std::vector<ObjectRef>& targets, bool fromMenu) {
    const bool added = targets.front().added;
    if (fromMenu && !scene.multiSelectMode) {
        (added ? DeleteCurrentAddedObject : DeleteCurrentWorldObject)(scene);
    } else {
        const std::array<int, 2> selected = scene.selectedObjectIndex;
        DeleteObjects(scene, targets);
        const bool leavesTable = !fromMenu && !scene.multiSelectMode && added;
        scene.editTargetAdded = added && !(leavesTable && TableSize(scene, true) == 0);
        const int last = TableSize(scene, scene.editTargetAdded) - 1;
        scene.selectedObjectIndex = {std::min(selected[0], last), std::min(selected[1], last)};
    }
    if (fromMenu) {
        scene.multiSelectMode = false;
        if (TableSize(scene, added) == 0) {
            scene.editTargetAdded = AddedObjectCount(scene) > 0;
            scene.selectedObjectIndex = {TableSize(scene, !added) > 0 ? 0 : -1, -1};
        }
    }
    if (added) {
        ParseAllNameTags(scene);
    }
}

// Tags a mesh's faces with the numbers of their parts, from 1, and returns the next free one.
using PartNumbering = int (*)(Object3D& mesh);

// `newNumbers` has room for each vertex of the whole.
Mesh MakePart(const Object3D& whole, std::span<const int> faces, std::vector<int>& newNumbers) {
    std::vector<int> vertices;
    for (const int face : faces) {
        for (int corner = 0; corner < 3; corner++) {
            vertices.push_back(Corner(whole.faces[face], corner));
        }
    }
    std::ranges::sort(vertices);
    const auto doubles = std::ranges::unique(vertices);
    vertices.erase(doubles.begin(), doubles.end());
    for (size_t i = 0; i < vertices.size(); i++) {
        newNumbers[vertices[i]] = static_cast<int>(i);
    }
    auto part = std::make_unique<Object3D>();
    CopyVertices(*part, whole, vertices);
    for (ObjectVertex& vertex : part->vertices) {
        vertex.tag = 0;
    }
    for (const int number : faces) {
        ObjectFace& face = part->faces.emplace_back(whole.faces[number]);
        SetFaceIndices(face, newNumbers[face.n0], newNumbers[face.n1], newNumbers[face.n2]);
        face.neighbour = {-1, -1, -1};
    }
    return part;
}

std::vector<Mesh> PartsOf(const Mesh& copy, PartNumbering number) {
    ResetFaceMarks(*copy);
    const int end = number(*copy);
    std::vector<int> partOf, newNumbers(copy->vertices.size());
    for (const ObjectFace& face : copy->faces) {
        partOf.push_back(face.tag);
    }
    const GroupedNumbers facesOf = GroupNumbers(partOf, end);
    std::vector<Mesh> parts;
    // One more than a table holds is enough to refuse.
    for (int tag = 1; tag < end && tag <= maximumSceneObjects + 1; tag++) {
        if (!facesOf[tag].empty()) {
            parts.push_back(MakePart(*copy, facesOf[tag], newNumbers));
            ResetFaceMarks(*parts.back());
        }
    }
    return parts;
}

// Faces are neighbours when they have an edge in common, up to this distance.
int NumberCloseParts(Object3D& mesh) {
    WeldRules rules;
    rules.distanceSquared = SMALL_EPSILON * SMALL_EPSILON;
    const std::vector<int> places = FindWeldTargets(mesh, rules);
    std::vector<std::array<int, 3>> edges; // two places and a face; short edges have one place
    for (int i = 0; i < FaceCount(mesh); i++) {
        for (int edge = 0; edge < 3; edge++) {
            const auto [low, high] = std::minmax({places[Corner(mesh.faces[i], edge)],
                                                  places[Corner(mesh.faces[i], (edge + 1) % 3)]});
            edges.push_back({low, high, i});
        }
    }
    std::ranges::sort(edges);

    JoinedItems parts(mesh.faces.size());
    for (size_t i = 1; i < edges.size(); i++) {
        if (edges[i][0] == edges[i - 1][0] && edges[i][1] == edges[i - 1][1]) {
            parts.Join(edges[i - 1][2], edges[i][2]);
        }
    }
    int next = 1;
    for (int i = 0; i < FaceCount(mesh); i++) {
        const int first = parts.FirstOf(i);
        mesh.faces[i].tag = first == i ? next++ : mesh.faces[first].tag;
    }
    return next;
}

// Along the world's axes, about the middle of the box. A flat region that crosses the middle stays
// whole: the first quarter that reaches it has it all.
int NumberQuarters(Object3D& mesh) {
    constexpr int quarters = 4;
    BuildFaceNeighbours(mesh);
    const Mat4 placement = StandingPlacement(mesh);
    const Mat4 turn = Chained(placement, ShiftMatrix(-TranslationOf(placement)));
    TransformObjectByMatrices(mesh, turn, turn);
    const ObjectBounds box = ComputeFaceCornerCalcBounds(mesh);
    std::vector<int> quarterOf;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCalcCorners(mesh, face);
        const Vec3 sum = a + b + c - (box.min + box.max) * 1.5f;
        quarterOf.push_back(1 + (sum.x > 0 ? 1 : 0) + (sum.z > 0 ? 2 : 0));
    }
    for (int quarter = 1; quarter <= quarters; quarter++) {
        for (int i = 0; i < FaceCount(mesh); i++) {
            if (quarterOf[i] == quarter && mesh.faces[i].tag == 0) {
                TagCoplanarFaces(mesh, i, i, quarter);
                mesh.faces[i].tag = quarter; // also when its normal is out of date
            }
        }
    }
    return quarters + 1;
}

struct PartOptions {
    PartNumbering number;
    const char* name = nullptr;          // null: that of the whole
    std::optional<int> addedStatus = {}; // of parts of added objects; nothing: the same
    std::string_view tip = {};
    std::string_view refusal = "Each selected object is in one piece already.";
    bool centresPivots = false; // of the parts, in the middle of the whole's box
};

// What has a single part stays as it is, with all that belongs to it; links and keyframes of others
// go. The parts and what stays are marked.
Outcome ReplaceByParts(Edit& edit, const std::vector<ObjectRef>& objects,
                       const PartOptions& options) {
    struct Part {
        Mesh mesh;
        ObjectRef whole;
        ObjectBelongings belongings = {};
        std::optional<Vec3> pivot = {};
    };
    SceneRecord& scene = edit.scene;
    const bool added = scene.editTargetAdded;
    std::vector<ObjectRef> replaced;
    std::vector<ObjectId> staying;
    std::vector<Part> parts;
    for (const ObjectRef object : objects) {
        std::vector<Mesh> meshes = PartsOf(CopyOfShown(scene, object), options.number);
        if (meshes.size() == 1) {
            staying.push_back(StateOf(scene, object).id);
        } else if (!meshes.empty()) {
            replaced.push_back(object);
            for (Mesh& mesh : meshes) {
                parts.push_back({std::move(mesh), object});
            }
        }
    }
    if (parts.empty()) {
        return staying.empty() ? NothingToDo() : Refused(options.refusal);
    }
    if (TableSize(scene, added) - std::ssize(replaced) + std::ssize(parts) > maximumSceneObjects) {
        return TooManyObjects(added);
    }

    for (const ObjectRef object : replaced) {
        KeepShownShape(scene, object); // others find a source by its name, which no part must have
    }
    for (Part& part : parts) {
        CopyObjectHeader(*part.mesh, ObjectOf(scene, part.whole));
        CheckPlanesRole(*part.mesh);
        LeaveMetaballs(*part.mesh);
        part.belongings = CopyBelongings(scene, part.whole);
        if (options.centresPivots) {
            part.pivot = CommonCentre(scene, {part.whole}, Centre::Box);
        }
    }
    const Belongings before = CountBelongings(scene);
    DeleteObjects(scene, replaced);
    ClearObjectMarks(scene);
    for (const ObjectId id : staying) {
        StateOf(scene, *FindObjectById(scene, id)).selected = true;
    }
    for (Part& part : parts) {
        if (options.name != nullptr) {
            part.mesh->name = options.name;
        }
        if (added && options.addedStatus && !IsGlass(*part.mesh)) {
            part.mesh->status = *options.addedStatus;
        }
        const ObjectRef object = *AddNewObject(scene, added, std::move(part.mesh));
        StateOf(scene, object).selected = true;
        GiveBelongings(scene, object, std::move(part.belongings));
        if (part.pivot) {
            MovePivot(edit, object, {*part.pivot, {}});
        }
    }
    return TellLosses(scene, before, Done(options.tip));
}

struct PushedObject {
    ObjectRef object;
    Mesh mesh;
    std::optional<CoplanarFaces> faces = {}; // nothing: it has moved
    bool isMoved = false;
};

// The normal of the first face of a that has one of b in its plane.
std::optional<Vec3> FindSharedPlane(const PushedObject& a, PushedObject& b) {
    const Vec3 way = PlaceOf(*a.mesh).position - PlaceOf(*b.mesh).position;
    if (Vec3Length(way) >= a.mesh->radius + b.mesh->radius) {
        return std::nullopt;
    }
    if (!b.faces) {
        b.faces.emplace(*b.mesh);
    }
    for (const ObjectFace& face : a.mesh->faces) {
        if (b.faces->HasAny(a.mesh->vertices[face.n0].calcPosition, face.calcNormal,
                            coplanarPush / 3)) {
            return face.calcNormal;
        }
    }
    return std::nullopt;
}

// Each object away from those before it.
void PushApart(std::vector<PushedObject>& objects, JobControl& control) {
    constexpr int passes = 5;
    for (const PushedObject& one : objects) {
        TransformObjectVertices(*one.mesh);
        one.mesh->radius = ObjectRadius(*one.mesh);
    }
    bool moved = true;
    for (int pass = 0; pass < passes && moved; pass++) {
        moved = false;
        for (size_t i = 0; i < objects.size() && !control.cancelled; i++) {
            for (size_t j = i + 1; j < objects.size(); j++) {
                PushedObject& other = objects[j];
                if (const auto normal = FindSharedPlane(objects[i], other)) {
                    ObjectPlace place = PlaceOf(*other.mesh);
                    place.position -= *normal * coplanarPush;
                    PutObject(*other.mesh, place);
                    TransformObjectVertices(*other.mesh);
                    other.faces.reset();
                    other.isMoved = moved = true;
                }
            }
            const auto share = static_cast<float>(i + 1) / static_cast<float>(objects.size());
            control.progress = (static_cast<float>(pass) + share) / passes;
        }
    }
}

} // namespace

Outcome DeleteSelection(Edit& edit, const DeleteOptions& options) {
    SceneRecord& scene = edit.scene;
    if (scene.lightEditMode || CurrentPlant(scene) == nullptr) { // no line makes plants
        JournalLine(edit, "DELETE" + WordIf(options.fromMenu, menuWord) +
                              WordIf(options.withTextures, "TEXTURES"));
    }
    if (scene.lightEditMode) {
        if (!IsSceneLight(scene, scene.selectedLightIndex)) {
            return NothingToDo();
        }
        DeleteSceneLight(scene, scene.selectedLightIndex);
        scene.selectedLightIndex = std::min(scene.selectedLightIndex, scene.lightCount - 1);
        return Done("DELETE");
    }
    if (CurrentPlant(scene) != nullptr) {
        DeleteSelectedVegetal(scene, options.fromMenu);
        return Done("DELETE");
    }

    const std::vector<ObjectRef> targets = Targets(scene);
    if (targets.empty()) {
        return NothingToDo();
    }
    TextureFlags shownByDeleted = {};
    for (const ObjectRef object : targets) {
        MarkTexturesOfMesh(MeshOf(scene, object), shownByDeleted);
    }
    edit.bench.metaballsDirty |= !scene.editTargetAdded;
    DeleteTargets(scene, targets, options.fromMenu);
    if (options.withTextures) {
        FreeTexturesOfDeletedObjects(edit, shownByDeleted);
    }
    return options.withTextures
               ? DoneWithMessage("The selected object(s) and texture(s) have been deleted.")
               : Done("DELETE");
}

Outcome DetachLeaves(Edit& edit) {
    SceneRecord& scene = edit.scene;
    if (CurrentPlant(scene) == nullptr) {
        return NothingToDo();
    }
    if (WorldObjectCount(scene) + maximumVegetationLevels > maximumSceneObjects) {
        return TooManyObjects(false);
    }
    const KeptVegetation plant = *CurrentPlant(scene);
    DeleteSelectedVegetal(scene, true);
    for (int level = 0; level < maximumVegetationLevels; level++) {
        if (plant.levelMeshes[level] == nullptr || plant.levelMeshes[level]->faces.empty()) {
            continue;
        }
        Mesh mesh = DuplicateObjectFlipped(*plant.levelMeshes[level]);
        PutObject(*mesh, {plant.position, {}});
        ClearObjectTags(*mesh);
        SetAllFaceTextures(*mesh, static_cast<int16_t>(plant.levelTextures[level]));
        mesh->status = exteriorStatus;
        mesh->sceneId = scene.currentGroup;
        AddWorldObject(scene, std::move(mesh));
    }
    return Done();
}

Outcome DetachAllClose(Edit& edit) {
    return ReplaceByParts(edit, SingleTarget(edit.scene), {NumberCloseParts, "DETACH"});
}

Outcome SplitIntoQuarters(Edit& edit) {
    Outcome outcome =
        ReplaceByParts(edit, Targets(edit.scene),
                       {.number = NumberQuarters,
                        .refusal = "Flat sides stay whole: there is nothing to split.",
                        .centresPivots = true});
    edit.scene.multiSelectMode |= IsDone(outcome);
    return outcome;
}

Outcome DissociateObjectToElements(Edit& edit) {
    Outcome outcome =
        ReplaceByParts(edit, Targets(edit.scene),
                       {TagConnectedPartsWelded, "ELEMENTS", fixedStatus, "DISSOCIATE ELEMENTS"});
    edit.scene.multiSelectMode |= IsDone(outcome);
    return outcome;
}

Outcome DissociateCoplanars(Edit& edit) {
    if (!edit.scene.multiSelectMode) {
        return NothingToDo();
    }
    std::vector<PushedObject> pushed;
    for (const ObjectRef object : MarkedObjects(edit.scene)) {
        pushed.push_back({object, CopyOfShown(edit.scene, object)});
    }
    return Later("Dissociating...", std::move(pushed), PushApart,
                 [](Edit& later, const std::vector<PushedObject>& apart) {
                     for (const PushedObject& one : apart) {
                         if (one.isMoved) {
                             PutObjectWithMirrors(later.scene, one.object, PlaceOf(*one.mesh));
                         }
                     }
                     return Done("DISSOCIATE COPLANARS");
                 });
}
