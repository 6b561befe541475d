#include "engine/edit/objects/merging.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "engine/animation/posed_vertices.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/geometry/filled_holes.h"
#include "engine/geometry/followed_surface.h"
#include "engine/geometry/point_tree.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/scene/derived_data.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_belongings.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// What the object shows, where it stands as seen from the point, with its faces on their true side.
Mesh ShapeAbout(SceneRecord& scene, ObjectRef object, const Vec3& point) {
    Mesh shape = CopyOfShown(scene, object);
    TakePoseOf(scene, object, *shape);
    StandAbout(*shape, point);
    BakeObjectTransform(*shape);
    if (IsStoredInsideOut(scene, object)) {
        InvertFaceOrientationAndNormals(*shape);
    }
    return shape;
}

// Neighbours in the list are joined first, so that few vertices are copied often.
Mesh Joined(std::vector<Mesh> shapes) {
    for (size_t step = 1; step < shapes.size(); step *= 2) {
        for (size_t i = 0; i + step < shapes.size(); i += 2 * step) {
            MergeObjectInto(*shapes[i], shapes[i + step].get());
            shapes[i + step] = nullptr;
        }
    }
    return std::move(shapes.front());
}

std::vector<Vec3> PlacesOfOpenEdges(const Object3D& mesh) {
    std::vector<Vec3> places;
    for (const NodeEdge& edge : FindOpenEdges(mesh)) {
        places.push_back(Position(mesh.vertices[edge.from]));
    }
    return places;
}

// What was cut out of an object begins at the rim of its hole, and takes part in all of its shapes.
void GiveWallsTheirKeys(const std::vector<Mesh>& shapes) {
    if (std::ranges::all_of(shapes, [](const Mesh& mesh) { return mesh->keys.empty(); })) {
        return;
    }
    std::vector<std::vector<Vec3>> borders;
    for (const Mesh& mesh : shapes) {
        borders.push_back(PlacesOfOpenEdges(*mesh));
    }
    for (size_t i = 0; i < shapes.size(); i++) {
        const Object3D& mesh = *shapes[i];
        const std::vector<Vec3>& rim = borders[i];
        if (mesh.keys.empty()) {
            continue;
        }
        const NearestPointTree tree(rim);
        const float tolerance = LooseWeldDistance(mesh);
        for (size_t k = 0; k < shapes.size(); k++) {
            if (shapes[k]->keys.size() >= mesh.keys.size()) {
                continue;
            }
            const auto atRim = std::ranges::count_if(borders[k], [&](const Vec3& place) {
                const int nearest = tree.Nearest(place);
                return nearest >= 0 && Vec3Length(rim[nearest] - place) < tolerance;
            });
            if (2 * atRim > std::ssize(borders[k])) {
                FollowKeys(*shapes[k], mesh);
            }
        }
    }
}

// A room among them makes all of it a room, and else anything outside all of it exterior.
int CommonStatus(const SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    int status = solidStatus;
    for (const ObjectRef object : objects) {
        const int own = ObjectOf(scene, object).status;
        if (own == roomStatus) {
            return roomStatus;
        }
        status = own == exteriorStatus ? exteriorStatus : status;
    }
    return status;
}

// What all of them have in common stays: panes of glass become one pane.
struct CommonLook {
    int status2 = Object3D().status2;
    bool envMapped = false, shadowed = true, isGlass = false;
    ObjectBelongings belongings;
};

CommonLook FindCommonLook(const SceneRecord& scene, const std::vector<ObjectRef>& objects) {
    const Object3D& first = MeshOf(scene, objects.front());
    const auto isCommon = [&](const auto& has) {
        return std::ranges::all_of(objects, [&](ObjectRef object) { return has(object); });
    };
    const auto haveSame = [&](auto field) {
        return isCommon(
            [&](ObjectRef object) { return MeshOf(scene, object).*field == first.*field; });
    };
    CommonLook look;
    look.status2 = haveSame(&Object3D::status2) ? first.status2 : look.status2;
    look.envMapped = haveSame(&Object3D::envMapped) && first.envMapped;
    look.shadowed = !haveSame(&Object3D::shadowed) || first.shadowed;
    look.isGlass = objects.front().added &&
                   isCommon([&](ObjectRef object) { return IsGlass(MeshOf(scene, object)); });
    const auto takeCommon = [&](auto& kept, const auto& states) {
        const std::remove_reference_t<decltype(kept)>& state = states[objects.front().index];
        if (isCommon([&](ObjectRef object) { return state.operator==(states[object.index]); })) {
            kept = state;
        }
    };
    if (objects.front().added) {
        takeCommon(look.belongings.added, scene.addedStates);
    } else {
        takeCommon(look.belongings.world, scene.worldStates);
    }
    return look;
}

// Water and mirrors go on mirroring. What only stands in water is cut along its plane.
void TakePlanes(const SceneRecord& scene, const std::vector<ObjectRef>& objects, Object3D& merged) {
    std::vector<ObjectRef> mirrors;
    std::ranges::copy_if(objects, std::back_inserter(mirrors), [&](ObjectRef object) {
        const Object3D& mesh = MeshOf(scene, object);
        return IsMirror(mesh, mesh.status == exteriorStatus);
    });
    for (const ObjectRef object : mirrors.empty() ? objects : mirrors) {
        const Object3D& mesh = MeshOf(scene, object);
        for (const Vec4& plane : std::span(mesh.planes).first(mesh.planeCount)) {
            const auto end = merged.planes.begin() + merged.planeCount;
            if (end != merged.planes.end() && std::find(merged.planes.begin(), end, plane) == end) {
                merged.planes[merged.planeCount++] = plane;
            }
        }
    }
    if (merged.planeCount > 0) {
        const bool isWater = std::ranges::any_of(mirrors, [&](ObjectRef object) {
            return MeshOf(scene, object).planesRole != planesOfMirror;
        });
        merged.planesRole = isWater           ? planesOfWater
                            : mirrors.empty() ? planesBesideWater
                                              : planesOfMirror;
    }
}

void ReplaceByJoined(Edit& edit, const std::vector<ObjectRef>& objects, int status,
                     std::string_view name, decltype(CenterObjectOnBounds)& center) {
    SceneRecord& scene = edit.scene;
    const bool added = objects.front().added;
    const Vec3 point = PointNear(ObjectOf(scene, objects.front()));
    std::vector<Mesh> shapes;
    for (const ObjectRef object : objects) {
        shapes.push_back(ShapeAbout(scene, object, point));
    }
    GiveWallsTheirKeys(shapes);
    const Mesh joined = Joined(std::move(shapes));
    if (!added && status != roomStatus) {
        InvertFaceOrientationAndNormals(*joined);
    }

    // Nothing else of the first object comes along, such as its script.
    auto merged = std::make_unique<Object3D>();
    merged->vertices = std::move(joined->vertices);
    merged->faces = std::move(joined->faces);
    merged->keys = std::move(joined->keys);
    merged->name = name;
    CommonLook look = FindCommonLook(scene, objects);
    merged->status = look.isGlass ? MeshOf(scene, objects.front()).status : status;
    merged->status2 = look.status2;
    merged->envMapped = look.envMapped;
    merged->shadowed = look.shadowed;
    if (!added) {
        TakePlanes(scene, objects, *merged);
    }
    ResetFaceMarks(*merged);
    PutBack(*merged, point, center);

    DeleteObjects(scene, objects); // as long as instances know their sources
    ResetLightmapsAndBsp(scene);
    ParseAllNameTags(scene); // instances have just forgotten their sources
    ClearObjectMarks(scene);
    scene.multiSelectMode = false;
    // Others have just left their places.
    GiveBelongings(scene, *AddNewObject(scene, added, std::move(merged)),
                   std::move(look.belongings));
    KeepSourcesOfInstances(scene); // the new one may have the name of a source
}

// The figure takes the others into its mesh, and keeps its place and its bones.
Outcome MergeIntoFigure(Edit& edit, ObjectRef figure, std::vector<ObjectRef> others) {
    if (others.empty()) {
        return NothingToDo();
    }
    SceneRecord& scene = edit.scene;
    const Object3D& body = ObjectOf(scene, figure);
    Mesh merged = CopyWholeObject(body);
    const Vec3 point = PointNear(body);
    std::vector<Mesh> shapes;
    for (const ObjectRef other : others) {
        shapes.push_back(ShapeAbout(scene, other, point));
    }
    const Mesh part = Joined(std::move(shapes));
    PutObject(*part, {});
    const Mat4 intoBody = Inverted(Chained(StandingPlacement(body), ShiftMatrix(-point)));
    BakeMatricesIntoObject(*part, intoBody, intoBody);
    InvertFaceOrientationAndNormals(*part); // figures are stored inside out
    FollowFigure(scene, figure, *part);
    MergeObjectInto(*merged, part.get());
    merged->name = "MERGED";
    merged->sceneId = scene.currentGroup;
    ResetFaceMarks(*merged);
    merged->changed = true;

    others.insert(others.begin(), figure);
    const std::optional<ObjectRef> result =
        ReplaceObjectsByMerged(scene, others, std::move(merged));
    ClearObjectMarks(scene);
    scene.multiSelectMode = false;
    MakeCurrent(scene, *result);
    ParseAllNameTags(scene);
    JournalLine(edit, "MERGE");
    return Done("MERGE");
}

} // namespace

Outcome MergeObjects(Edit& edit, bool added) {
    SceneRecord& scene = edit.scene;
    std::vector<ObjectRef> objects = MarkedObjects(scene);
    if (!scene.multiSelectMode) {
        const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
        if (!current || !second || current == second) {
            return NothingToDo();
        }
        objects = {*current, *second};
        std::ranges::sort(objects, {}, &ObjectRef::index);
    }
    if (objects.empty() || scene.editTargetAdded != added) {
        return NothingToDo();
    }
    const Belongings before = CountBelongings(scene);
    const auto reflecting = std::ranges::count_if(
        objects, [&](ObjectRef object) { return HasReflection(scene, object); });
    // Panes of glass become one.
    const auto tell = [&](Outcome outcome) {
        const bool reflects = IsDone(outcome) && HasReflection(scene, *CurrentObject(scene));
        return TellLosses(scene, before, std::move(outcome),
                          {.reflections = reflects ? static_cast<int>(reflecting) - 1 : 0});
    };
    const auto isFigure = [&](ObjectRef object) { return SkeletonOf(scene, object) != nullptr; };
    if (std::ranges::count_if(objects, isFigure) == 1) {
        const auto found = std::ranges::find_if(objects, isFigure);
        const ObjectRef figure = *found;
        objects.erase(found);
        return tell(MergeIntoFigure(edit, figure, std::move(objects)));
    }
    ReplaceByJoined(edit, objects, added ? exteriorStatus : CommonStatus(scene, objects), "MERGED",
                    CenterObjectOnCentroid);
    JournalLine(edit, added ? "MERGEADDED" : "MERGE");
    return tell(Done("MERGE"));
}

void FollowFigure(SceneRecord& scene, ObjectRef figure, Object3D& part) {
    const Object3D& body = ObjectOf(scene, figure);
    const Mesh seen = DuplicateObject3D(body);
    EnterPoseOf(scene, figure, *seen);
    FollowBones(part, *seen);
    if (Skeleton* skeleton = BendingSkeleton(scene, figure)) {
        MoveOutOfPose(part, *skeleton);
        ComputeNormalsKeepingSeams(part);
    }
    FollowKeys(part, body);
}

Outcome MergeWorldObjects(Edit& edit) {
    return MergeObjects(edit, false);
}

Outcome MergeAddedObjects(Edit& edit) {
    return MergeObjects(edit, true);
}

Outcome JoinToRoom(Edit& edit) {
    const std::vector<ObjectRef> objects = MarkedObjects(edit.scene);
    if (edit.scene.editTargetAdded || objects.empty()) {
        return NothingToDo();
    }
    const Belongings before = CountBelongings(edit.scene);
    ReplaceByJoined(edit, objects, roomStatus, "OBJ", CenterObjectOnBounds);
    return TellLosses(edit.scene, before, Done());
}

Outcome InterpolateObjects(Edit& edit) {
    SceneRecord& scene = edit.scene;
    if (scene.multiSelectMode) {
        return NothingToDo();
    }
    const std::optional<ObjectRef> first = CurrentObject(scene), second = SecondObject(scene);
    if (!first || !second || first == second) {
        return Refused("You must select two different objects.");
    }
    const Object3D& a = MeshOf(scene, *first);
    const Object3D& b = MeshOf(scene, *second);
    if (VertexCount(a) != VertexCount(b) || FaceCount(a) != FaceCount(b)) {
        return Refused("The interpolation can not be applied to such different meshes.");
    }
    Mesh between = CopyOfShown(scene, *first);
    const Mesh otherShape = CopyOfShown(scene, *second);
    TakePoseOf(scene, *first, *between);
    TakePoseOf(scene, *second, *otherShape);
    between->keys.clear();
    for (int i = 0; i < VertexCount(a); i++) {
        SetPosition(between->vertices[i],
                    (Position(between->vertices[i]) + Position(otherShape->vertices[i])) * 0.5f);
    }
    if (!first->added &&
        IsStoredInsideOut(scene, *first) != IsStoredInsideOut(between->status, false)) {
        TurnFacesRound(*between);
    }
    ComputeVertexNormals(*between);
    ResetFaceMarks(*between);
    const ObjectPlace place = PlaceOf(*between), other = PlaceOf(ObjectOf(scene, *second));
    PutObject(*between, {(place.position + other.position) * 0.5f, place.rotation});
    if (!AddNewObject(scene, first->added, std::move(between))) {
        return TooManyObjects(first->added);
    }
    KeepSourcesOfInstances(scene); // the new one has the first one's name
    return Done("INTERPOLATE");
}

Outcome MakeDirtyWithTexture(Edit& edit, int texture) {
    constexpr float thickness = 0.01f, anyMapDistance = 1000;
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> source = SingleTarget(scene);
    if (source.empty()) {
        return NothingToDo();
    }
    if (texture < 0) {
        return Refused("You must Select a Texture.");
    }
    Object3D& mesh = ObjectOf(scene, source.front());
    const Mesh copy = DuplicateObject3D(mesh);
    TakePoseOf(scene, source.front(), *copy);
    if (CopyFaceMarksToTags(*copy) == 0) {
        return Refused("You must select Faces to Dirt.");
    }
    for (ObjectFace& face : copy->faces) {
        face.tag = face.tag != 0 ? 1 : 0;
    }
    const Mesh selected = ExtractTaggedFaces(*copy, 1);
    // World objects that are no rooms are stored inside out.
    const bool isTurned = IsStoredInsideOut(scene, source.front());
    for (ObjectVertex& vertex : selected->vertices) {
        SetPosition(vertex, Position(vertex) + vertex.normal * (isTurned ? -thickness : thickness));
    }
    selected->keys.clear();
    ResetFaceMarks(*selected);
    SetAllFaceTextures(*selected, static_cast<int16_t>(texture));
    Mesh dirt = MergeCloseVerticesWith(*selected, TINY_EPSILON, anyMapDistance);
    if (dirt == nullptr) {
        return NothingToDo();
    }
    if (isTurned) {
        InvertFaceOrientationAndNormals(*dirt);
    }
    MapPlanarBounds(*dirt);
    for (ObjectFace& face : dirt->faces) {
        face.ref = 1;
    }
    dirt->name = "DIRT";
    dirt->objectText = "DRAW AFTER";
    dirt->status = 0;
    dirt->sceneId = scene.currentGroup;
    dirt->changed = true;
    if (AddAddedObject(scene, std::move(dirt)) < 0) {
        return TooManyObjects(true);
    }
    for (ObjectFace& face : mesh.faces) {
        face.mark = 0;
    }
    mesh.changed = true;
    return Done("DIRTY");
}
