#include "engine/edit/objects/click_placing.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/pivots.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_probe.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/plants/vegetation_generator.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/shapes/primitives.h"

namespace {

struct Extent {
    float low = 100000, high = -100000;
};

struct Footprint {
    Extent x, z;
};

Footprint FootprintOf(const Object3D& shape, int yawDegrees) {
    Mat4 turn;
    Mat4RotateEulerDegrees(turn, 0, static_cast<float>(yawDegrees), 0);
    Footprint print;
    for (const ObjectVertex& vertex : shape.vertices) {
        const Vec3 point = Transformed(Position(vertex), turn);
        print.x = {std::min(print.x.low, point.x), std::max(print.x.high, point.x)};
        print.z = {std::min(print.z.low, point.z), std::max(print.z.high, point.z)};
    }
    return print;
}

// Beside the neighbour it touches it; over it, it is pulled inside.
float Snapped(float place, Extent own, Extent neighbour) {
    if (place < neighbour.low) {
        return neighbour.low - own.high;
    }
    if (place > neighbour.high) {
        return neighbour.high - own.low;
    }
    return std::min(std::max(place, neighbour.low - own.low), neighbour.high - own.high);
}

// The least y at which the way down from `top` meets the shape; its end if it doesn't.
float FirstLevelBelow(const Object3D& shape, const Mat4& placement, const Vec3& top, float way) {
    Mat4 toObject;
    Mat4Inverse(toObject, placement);
    const Vec3 from = Transformed(top, toObject), to = Transformed(top + Vec3{0, way, 0}, toObject);
    for (const FaceMeeting& meeting : FindFacesOnSegment(shape, from, to)) {
        way = std::min(way, meeting.distance);
    }
    return top.y + way;
}

void MindNeighbours(SceneRecord& scene, const Object3D& shape, int yawDegrees,
                    const PlacingOptions& options, Vec3& place) {
    constexpr float probeRadii = 4;
    const float reach = probeRadii * ObjectRadius(shape);
    const Vec3 top = place - Vec3{0, reach, 0};
    const Footprint print = FootprintOf(shape, yawDegrees);
    for (const ObjectRef object : AllObjects(scene, true)) {
        const Object3D& other = ObjectOf(scene, object);
        const Object3D& shown = MeshOf(scene, object);
        const Vec3 way = StandingPosition(other) - place;
        const bool isNavigationMesh = other.name.starts_with("NAV"); // nothing stands on it
        if (isNavigationMesh || !(std::hypot(way.x, way.z) < 2 * shown.radius)) {
            continue;
        }
        place.y =
            std::min(place.y, FirstLevelBelow(shown, StandingPlacement(other), top, 2 * reach));
        if (options.snapsX || options.snapsZ) {
            const auto [min, max] = BoundsInWorld(scene, object);
            place.x = options.snapsX ? Snapped(place.x, print.x, {min.x, max.x}) : place.x;
            place.z = options.snapsZ ? Snapped(place.z, print.z, {min.z, max.z}) : place.z;
        }
    }
}

std::unique_ptr<Object3D> InstanceOf(const SceneRecord& scene, int source) {
    constexpr float size = 0.5f;
    auto box = std::make_unique<Object3D>();
    CreateBoxMeshShared(*box, size, size, size);
    SetAllFaceTextures(*box, whiteTexture);
    box->objectText = SourceLine(scene, source);
    return box;
}

// The added object that the replicate is an instance of.
std::optional<ObjectRef> SourceOfReplicate(const Edit& edit) {
    const ObjectBanks& banks = *edit.bench.banks;
    const ObjectId id = banks.replicateSources.front();
    if (banks.replicateObject == nullptr || id == 0) {
        return std::nullopt;
    }
    const std::optional<ObjectRef> source = FindObjectById(edit.scene, id);
    return source && source->added ? std::optional(ShownObject(edit.scene, *source)) : std::nullopt;
}

std::unique_ptr<Object3D> SingleCopyOf(const Object3D& replicate) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(replicate);
    TakeBooleanSource(*copy, replicate);
    copy->name = "SINGLE";
    copy->keys.clear();
    copy->impostorIndex = -1;
    return copy;
}

void JoinGroup(Object3D& group, Object3D& copy) {
    const Mat4 toGroup = PlacementIn(group, copy);
    BakeMatricesIntoObject(copy, toGroup, toGroup);
    MergeObjectInto(group, &copy);
    group.changed = true;
}

// Each vertex of the patch follows the bones of one below it.
void BindPatch(const SceneRecord& scene, ObjectRef figure, const PatchPlacing& placing,
               Object3D& patch) {
    const Object3D& mesh = ObjectOf(scene, figure);
    const std::vector<Mat4> pose = PoseInWorld(scene, figure);
    const int corner = mesh.faces[placing.face].n0;
    for (ObjectVertex& vertex : patch.vertices) {
        const ObjectVertex& below = mesh.vertices[placing.isPieceOfSurface ? vertex.tag : corner];
        const Mat4 unposed = WithoutPose(mesh, below, pose);
        SetPosition(vertex, Transformed(Position(vertex), unposed));
        vertex.normal = Transformed(vertex.normal, unposed) - TranslationOf(unposed);
        vertex.bones = below.bones;
        vertex.weights = below.weights;
    }
}

std::string JournalNumbers(std::initializer_list<float> numbers) {
    std::string text;
    for (const float number : numbers) {
        text += " " + JournalNumber(number);
    }
    return text;
}

} // namespace

std::optional<ObjectRef> PlacedGroup(Edit& edit) {
    const PlacingSettings& settings = edit.bench.shares.Get<PlacingSettings>();
    for (int i = 0; i < AddedObjectCount(edit.scene) && settings.groupToSingle; i++) {
        if (settings.singleGroup != 0 && edit.scene.addedStates[i].id == settings.singleGroup) {
            return ObjectRef{true, i};
        }
    }
    return std::nullopt;
}

float HighestVertexY(const Object3D& object) {
    float highest = -10000;
    for (const ObjectVertex& vertex : object.vertices) {
        highest = std::max(highest, vertex.y);
    }
    return highest;
}

const Object3D* ShapeOfReplicate(const Edit& edit) {
    const std::optional<ObjectRef> source = SourceOfReplicate(edit);
    return source ? &ObjectOf(edit.scene, *source) : edit.bench.banks->replicateObject.get();
}

bool IsReplicateInstance(const Edit& edit) {
    return SourceOfReplicate(edit).has_value();
}

Vec3 ReplicatePlace(Edit& edit, const Vec3& point, const PlacingOptions& options) {
    const Object3D& shape = *ShapeOfReplicate(edit);
    Vec3 place = {std::trunc(point.x * 10) / 10, point.y, std::trunc(point.z * 10) / 10};
    if (options.minds) {
        MindNeighbours(edit.scene, shape, edit.bench.shares.Get<PlacingSettings>().placingYaw,
                       options, place);
    }
    if (options.stands && !shape.vertices.empty()) {
        place.y -= HighestVertexY(shape);
    }
    return place;
}

std::unique_ptr<Object3D> CopyOfReplicate(const Edit& edit) {
    const Object3D* shape = ShapeOfReplicate(edit);
    if (shape == nullptr) {
        return nullptr;
    }
    const std::optional<ObjectRef> source = SourceOfReplicate(edit);
    return source ? InstanceOf(edit.scene, source->index) : SingleCopyOf(*shape);
}

Outcome AddPlacedCopy(Edit& edit, std::unique_ptr<Object3D> copy) {
    SceneRecord& scene = edit.scene;
    PlacingSettings& settings = edit.bench.shares.Get<PlacingSettings>();
    const bool isInstance = copy->objectText.starts_with("IMPOSTOR");
    if (const std::optional<ObjectRef> group = PlacedGroup(edit); group && !isInstance) {
        JoinGroup(ObjectOf(scene, *group), *copy);
        return Done("POSE ADDED");
    }
    const SceneSelection selection = scene;
    const std::optional<ObjectRef> placed = AddNewObject(scene, true, std::move(copy));
    static_cast<SceneSelection&>(scene) = selection;
    if (!placed) {
        return TooManyObjects(true);
    }
    if (!isInstance) {
        settings.singleGroup = StateOf(scene, *placed).id;
        KeepSourcesOfInstances(scene); // an earlier group of this name may have instances
    }
    return Done("POSE ADDED");
}

Outcome PlaceReplicate(Edit& edit, const Vec3& point, const PlacingOptions& options) {
    std::unique_ptr<Object3D> copy = CopyOfReplicate(edit);
    if (copy == nullptr) {
        return NothingToDo();
    }
    const auto yaw = static_cast<float>(edit.bench.shares.Get<PlacingSettings>().placingYaw);
    PutObject(*copy, {ReplicatePlace(edit, point, options), {0, yaw, 0}});
    return AddPlacedCopy(edit, std::move(copy));
}

Outcome FinishPlacedGroup(Edit& edit) {
    SceneRecord& scene = edit.scene;
    if (const std::optional<ObjectRef> group = PlacedGroup(edit)) {
        const std::optional<ObjectRef> current = CurrentObject(scene);
        const Vec3 origin = current ? PlaceOf(ObjectOf(scene, *current)).position
                                    : CommonCentre(scene, {*group}, Centre::Box).value_or(Vec3());
        MovePivot(edit, *group, {origin, {}});
    }
    return Done();
}

Outcome PlaceTexturePatch(Edit& edit, const Object3D& patch, const PatchPlacing& placing) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> target = CurrentObject(scene);
    if (!target || placing.face >= FaceCount(ObjectOf(scene, *target))) {
        return NothingToDo();
    }
    PlacingSettings& settings = edit.bench.shares.Get<PlacingSettings>();
    const bool startsGroup = placing.joinsGroup && settings.groupToSingle && !PlacedGroup(edit);
    if (startsGroup && AddedObjectCount(scene) >= maximumSceneObjects) {
        return TooManyObjects(true);
    }
    std::unique_ptr<Object3D> copy = DuplicateObject3D(patch);
    for (ObjectFace& face : ObjectOf(scene, *target).faces) {
        face.mark = 0;
    }
    if (!placing.joinsGroup || !settings.groupToSingle) {
        Object3D& mesh = ObjectOf(scene, *target);
        if (IsFigure(scene, *target)) {
            BindPatch(scene, *target, placing, *copy);
        }
        if (IsStoredInsideOut(scene, *target)) {
            InvertFaceOrientationAndNormals(*copy);
            CopyVertexMapsToFaces(*copy);
        }
        JoinGroup(mesh, *copy);
        return Done("POSE TEXTURE");
    }
    if (const std::optional<ObjectRef> group = PlacedGroup(edit)) {
        JoinGroup(ObjectOf(scene, *group), *copy);
        return Done("POSE TEXTURE");
    }
    // It stands where the current object does.
    const Object3D& mesh = ObjectOf(std::as_const(scene), *target);
    auto group = std::make_unique<Object3D>();
    group->name = "SINGLE";
    PutObject(*group, PlaceOf(mesh));
    JoinGroup(*group, *copy);
    const SceneSelection selection = scene;
    const ObjectRef placed = *AddNewObject(scene, true, std::move(group));
    static_cast<SceneSelection&>(scene) = selection;
    settings.singleGroup = StateOf(scene, placed).id;
    return Done("POSE TEXTURE");
}

Outcome PlaceVegetal(Edit& edit, int source, const Vec3& point) {
    std::vector<Vegetal>& plants = edit.scene.vegetals;
    const int count = static_cast<int>(plants.size());
    if (source < 0 || source >= count) {
        return NothingToDo();
    }
    if (count >= maximumVegetals) {
        return Refused("A scene holds at most " + std::to_string(maximumVegetals) + " plants.");
    }
    VegetationObject plant = *plants[source].displayed;
    plant.position = point;
    plant.worldBoxValid = false;
    plants.push_back(NewVegetal(plant));
    GrowVegetals(edit.scene, count);
    return Done("POSE VEGETAL");
}

Outcome AddLightOnFace(Edit& edit, const Vec3& point, const Vec3& normal) {
    constexpr float beforeFace = 0.25f, attenuation = 0.4f, range = 12;
    SceneRecord& scene = edit.scene;
    if (scene.lightCount >= maximumSceneLights) {
        return Refused("A scene holds at most " + std::to_string(maximumSceneLights) + " lights.");
    }
    const Vec3 place = point + normal * beforeFace;
    const Vec3 colour = CurrentLightColour(scene);
    SceneLight& light = scene.lights[scene.lightCount] = {};
    light.fixed = {.position = place,
                   .color = colour,
                   .attenuation = attenuation,
                   .range = range,
                   .active = true};
    JournalLine(edit, "ADDLIGHT " + std::to_string(scene.lightCount++) + " POSITION" +
                          JournalNumbers({place.x, place.y, place.z}) + " COLOR" +
                          JournalNumbers({colour.x, colour.y, colour.z}) + " AR" +
                          JournalNumbers({attenuation, range}) + " FO" +
                          JournalNumbers({light.interiorPenumbra}));
    return Done(scene.editTargetAdded ? "POSE LIGHT ADDED" : "POSE LIGHT");
}

// The view values are the four numbers of a colour. Those of a project that has none are 0.
Vec3 CurrentLightColour(const SceneRecord& scene) {
    constexpr Vec3 usual = {1, 0.85f, 0.3f};
    const auto [red, green, blue, alpha] = std::bit_cast<std::array<float, 4>>(scene.viewValues);
    const bool isColour = std::min({red, green, blue}) >= 0 && std::max({red, green, blue}) < 1000;
    return isColour && red + green + blue + alpha > 0 ? Vec3{red, green, blue} : usual;
}

void SetCurrentLightColour(SceneRecord& scene, const Vec3& colour) {
    const std::array<float, 4> values = {colour.x, colour.y, colour.z, 1};
    scene.viewValues = std::bit_cast<std::array<uint32_t, 4>>(values);
}
