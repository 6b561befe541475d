#include "engine/edit/banks/replicate_patches.h"

#include <algorithm>
#include <cmath>

#include "engine/animation/posed_vertices.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/edit/objects/bank_objects.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/naming.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/cutting/object_cutters.h"
#include "engine/modeller/deforming/edge_weights.h"
#include "engine/modeller/dressing/face_pyramid.h"
#include "engine/modeller/modelling/border_flattening.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

struct Region {
    Vec3 normal, centre;
    std::vector<Vec3> points; // of the patches
};

// In the world, as it is seen.
Mesh SurfaceOf(Edit& edit, ObjectRef object) {
    const ObjectRef shown = ShownObject(edit.scene, object);
    const Object3D& mesh = ObjectOf(edit.scene, shown);
    Mesh surface =
        IsTurnedInward(edit.scene, shown) ? DuplicateObjectFlipped(mesh) : DuplicateObject3D(mesh);
    PutObject(*surface, PlaceOf(ObjectOf(edit.scene, object)));
    if (Skeleton* skeleton = BendingSkeleton(edit.scene, object)) {
        MoveIntoPose(*surface, *skeleton);
    }
    BakeObjectTransform(*surface);
    ComputeVertexNormals(*surface);
    for (ObjectFace& face : surface->faces) {
        face.tag = 0;
    }
    return surface;
}

// Tags the regions from 1, and returns the number after the last.
int TagRegions(Object3D& surface, int onlyFace) {
    if (onlyFace >= 0) {
        BuildFaceNeighboursWelded(surface);
        TagCoplanarFaces(surface, onlyFace, onlyFace, 1);
        surface.faces[onlyFace].tag = 1;
        return 2;
    }
    constexpr int leftOut = -666;
    BuildFaceNeighbours(surface);
    if (HasSelectedFaces(surface)) {
        for (ObjectFace& face : surface.faces) {
            face.tag = face.mark == 0 ? leftOut : 0;
        }
    }
    return TagGroups(surface,
                     [&](int face, int tag) { TagCoplanarFaces(surface, face, face, tag); });
}

// Patches overlap by half their size, and reach a little beyond the region.
Region MakeRegion(const Object3D& surface, int group, const Vec3& size) {
    constexpr float reach = 1.2f;
    Region region;
    std::vector<Vec3> corners;
    for (const ObjectFace& face : surface.faces) {
        if (face.tag == group) {
            const auto [a, b, c] = FaceCorners(surface, face);
            region.normal += face.normal;
            corners.insert(corners.end(), {a, b, c});
        }
    }
    for (const Vec3& corner : corners) {
        region.centre += corner * (1 / static_cast<float>(corners.size()));
    }
    if (Vec3Normalize(region.normal) == 0) {
        return region;
    }
    Mat4 turn;
    Mat4OrientYAlong(turn, {}, -region.normal);
    const Vec3 across = {turn[0], turn[1], turn[2]}, along = {turn[8], turn[9], turn[10]};
    const auto extent = [&](const Vec3& axis) {
        const auto project = [&axis](const Vec3& corner) { return Vec3Dot(corner, axis); };
        const auto [low, high] = std::ranges::minmax(corners, {}, project);
        return reach * (project(high) - project(low));
    };
    const float x = extent(across), z = extent(along);
    const bool isSmall = x < size.x && z < size.z;
    const int countX = isSmall ? 0 : static_cast<int>(std::min(x / size.x, 1000.0f));
    const int countZ = isSmall ? 0 : static_cast<int>(std::min(z / size.z, 1000.0f));
    for (int i = -countX; i <= countX; i++) {
        for (int k = -countZ; k <= countZ; k++) {
            region.points.push_back(region.centre + across * (static_cast<float>(i) * size.x / 2) +
                                    along * (static_cast<float>(k) * size.z / 2));
        }
    }
    return region;
}

Mesh MirroredCopy(const Object3D& shape, int kind) {
    Mesh copy = DuplicateObject3D(shape);
    const float x = kind == 1 || kind == 3 ? -1.0f : 1.0f, z = kind >= 2 ? -1.0f : 1.0f;
    for (ObjectVertex& vertex : copy->vertices) {
        vertex.x *= x;
        vertex.z *= z;
    }
    if (x * z < 0) {
        InvertFaceOrientationAndNormals(*copy);
    }
    copy->keys.clear();
    return copy;
}

void Fold(Object3D& patch, const std::vector<Mat4>& bones) {
    for (ObjectVertex& vertex : patch.vertices) {
        Vec3 place;
        for (size_t i = 0; i < vertex.weights.size(); i++) {
            if (vertex.weights[i] > 0) {
                place += Transformed(Position(vertex), bones[vertex.bones[i]]) * vertex.weights[i];
            }
        }
        SetPosition(vertex, place);
    }
}

void FlattenFoot(Object3D& patch, int cutMode) {
    constexpr int flatten = 2, shortFlatten = 3;
    if (cutMode == flatten) {
        FlattenEdges(patch, {.onlyCut = true});
    } else if (cutMode == shortFlatten) {
        FlattenEdges(patch, {.zone = shortFlattenZone, .onlyCut = true});
    }
}

struct PatchPlace {
    Vec3 point;
    bool onPoint = false;
    int cutMode = 0;
    SurfacePlacing tool;
};

// In the world. Null: nothing of it lies on the region.
Mesh MakePatch(Mesh patch, const Object3D& surface, int group, const Region& region,
               const PatchPlace& options) {
    constexpr float foldStanding = 0.7f, foldOnPoint = 0.3f, deepest = 0.6f, mainlyFlat = 0.9f;
    const SurfacePlacing& tool = options.tool;
    const float foot = MaxVertexY(*patch) * tool.toolScale;
    Mat4 turn, place;
    Mat4Scale(turn, tool.toolScale, tool.toolScale, tool.toolScale);
    Mat4Translate(turn, tool.toolOffsetX, 0, tool.toolOffsetZ);
    Mat4RotateEulerDegrees(turn, tool.toolAngleX, tool.toolAngleY, 0);
    Mat4OrientYAlong(place, {}, -region.normal);
    Mat4PostMultiply(turn, place);
    Mat4TranslateVec(turn, options.onPoint ? options.point : options.point + region.normal * foot);
    BakeMatricesIntoObject(*patch, turn, turn);
    PutObject(*patch, {});
    const float depth =
        std::max(foot * (options.onPoint ? foldOnPoint : foldStanding), SMALL_EPSILON);
    Fold(*patch, WeightOnEdgesOf(*patch, surface, group, depth));

    for (ObjectFace& face : patch->faces) {
        const auto isFlat = [&](int vertex) {
            return patch->vertices[vertex].weights[0] > mainlyFlat;
        };
        face.tag = isFlat(face.n0) || isFlat(face.n1) || isFlat(face.n2) ? 1 : 0;
    }
    Mesh flat = ExtractTaggedFaces(*patch, 1);
    const Mesh bent = ExtractTaggedFaces(*patch, 0);
    if (flat == nullptr) {
        return nullptr;
    }
    FlattenFoot(*flat, options.cutMode);
    if (bent != nullptr) {
        const float lowest = Vec3Dot(region.normal, region.centre) - deepest * std::max(foot, 0.0f);
        const Mesh kept = ClipObjectByPlane(*bent, -region.normal, lowest);
        MergeObjectInto(*flat, kept.get());
    }
    for (ObjectVertex& vertex : flat->vertices) {
        DropBones(vertex, {});
        vertex.tag = vertex.keyFlag = 0;
    }
    ResetFaceMarks(*flat);
    return flat;
}

// With its origin in the middle of its box. Null: no face is left.
Mesh FinishPatch(const Object3D& patch) {
    Mesh welded = MergeCloseVerticesWith(patch, TINY_EPSILON, SMALL_EPSILON);
    if (welded == nullptr) {
        return nullptr;
    }
    Vec3 centre;
    CenterObjectOnBounds(*welded, centre);
    PutObject(*welded, {centre, {}});
    welded->name = "SINGLE";
    welded->impostorIndex = -1;
    ComputeVertexNormals(*welded);
    return welded;
}

// False: there is no room.
bool AddPatch(Edit& edit, const Object3D& patch) {
    Mesh finished = FinishPatch(patch);
    if (finished == nullptr) {
        return true;
    }
    const std::optional<ObjectRef> added = AddNewObject(edit.scene, true, std::move(finished));
    if (added) {
        edit.bench.shares.Get<PlacingSettings>().singleGroup = StateOf(edit.scene, *added).id;
    }
    return added.has_value();
}

} // namespace

Outcome PatchFaceRegions(Edit& edit, const PatchOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> target = CurrentObject(scene);
    const Mesh shape = CopyOfStock(edit, Stock::Replicate, false);
    if (!target || shape == nullptr) {
        return NothingToDo();
    }
    const ObjectBounds bounds = VertexBounds(*shape);
    const Vec3 size = bounds.max - bounds.min;
    if (!(size.x > 0 && size.z > 0)) {
        return Refused("The replicate has no width or no depth.");
    }
    const Mesh surface = SurfaceOf(edit, *target);
    if (options.face >= FaceCount(*surface)) {
        return NothingToDo();
    }
    const int end = TagRegions(*surface, options.face);
    std::vector<Region> regions;
    size_t count = 0;
    constexpr size_t mostWithoutQuestion = 500;
    for (int group = 1; group < end; group++) {
        regions.push_back(MakeRegion(*surface, group, size));
        count += regions.back().points.size();
        if (count > maximumSceneObjects) {
            return Refused("The replicate is too small for this object.");
        }
    }
    if (count > mostWithoutQuestion) {
        const std::optional<int> answer = TakeAnswer(edit);
        if (!answer) {
            return Question("This takes " + std::to_string(count) + " patches.",
                            {"Go on", "Forget"});
        }
        if (*answer != 0) {
            return Cancelled();
        }
    }

    constexpr int copies = 4;
    SurfacePlacing tool = edit.bench.shares.Get<SurfacePlacing>();
    tool.toolOffsetX = tool.toolOffsetZ = 0;
    const bool joins = edit.bench.shares.Get<PlacingSettings>().groupToSingle;
    const SceneSelection selection = scene;
    for (int i = 0; i < std::ssize(regions); i++) {
        Mesh joined;
        for (const Vec3& point : regions[i].points) {
            const int kind = options.mirrors ? NextRandom(edit.bench.random) % copies : 0;
            const int spread = options.spreadDegrees;
            const int turn = spread > 0 ? NextRandom(edit.bench.random) % spread - spread / 2 : 0;
            Mesh source = MirroredCopy(*shape, kind);
            Mat4 turned;
            Mat4RotateEulerDegrees(turned, 0, static_cast<float>(turn), 0);
            BakeMatricesIntoObject(*source, turned, turned);
            Mesh patch = MakePatch(std::move(source), *surface, i + 1, regions[i],
                                   {point, options.onPoint, options.cutMode, tool});
            if (patch == nullptr) {
                continue;
            }
            if (joins && joined != nullptr) {
                MergeObjectInto(*joined, patch.get());
            } else if (joins) {
                joined = std::move(patch);
            } else if (!AddPatch(edit, *patch)) {
                return TooManyObjects(true);
            }
        }
        if (joined != nullptr && !AddPatch(edit, *joined)) {
            return TooManyObjects(true);
        }
    }
    static_cast<SceneSelection&>(scene) = selection;
    KeepSourcesOfInstances(scene); // earlier patches of this name may have instances
    return Done();
}

Outcome FoldOntoSurface(Edit& edit, const SurfaceSpot& spot, const FoldOptions& options) {
    const std::optional<ObjectRef> target = CurrentObject(edit.scene);
    const Mesh shape = CopyOfStock(edit, Stock::Replicate, false);
    if (!target || shape == nullptr) {
        return NothingToDo();
    }
    const Mesh surface = SurfaceOf(edit, *target);
    if (spot.face < 0 || spot.face >= FaceCount(*surface)) {
        return NothingToDo();
    }
    if (options.wholePart) {
        BuildFaceNeighbours(*surface);
        TagFacesRecursive(*surface, spot.face, spot.face, 1);
    } else {
        TagRegions(*surface, spot.face);
    }
    const Mesh patch = MakePatch(
        MirroredCopy(*shape, 0), *surface, 1, {.normal = spot.normal, .centre = spot.point},
        {spot.point, options.onPoint, options.cutMode, edit.bench.shares.Get<SurfacePlacing>()});
    Mesh finished = patch != nullptr ? FinishPatch(*patch) : nullptr;
    return finished != nullptr ? AddPlacedCopy(edit, std::move(finished))
                               : Refused("Nothing of the replicate lies over this part.");
}

Mat4 SegmentPlace(const Object3D& shape, const SegmentPose& options) {
    const float height = MaxVertexY(shape) - MinVertexY(shape), foot = MaxVertexY(shape);
    Vec3 way = options.from - options.to; // up is -y
    const float length = Vec3NormalizeReturnLength(way);
    Mat4 place, turn;
    Mat4Translate(place, 0, -foot, 0);
    if (options.stretches && height > 0 && length > 0) {
        Mat4Scale(place, 1, length / height, 1);
    }
    if (length > 0) {
        Mat4OrientYAlong(turn, {}, way);
        Mat4PostMultiply(place, turn);
    }
    Mat4TranslateVec(place, options.from);
    return place;
}

Outcome PlaceOnSegment(Edit& edit, const SegmentPose& options) {
    const Mesh copy = CopyOfStock(edit, Stock::Replicate, false);
    if (copy == nullptr || copy->vertices.empty()) {
        return NothingToDo();
    }
    copy->keys.clear();
    const Mat4 place = SegmentPlace(*copy, options);
    BakeMatricesIntoObject(*copy, place, place);
    PutObject(*copy, {});
    ResetFaceMarks(*copy);
    Mesh finished = FinishPatch(*copy);
    return finished != nullptr ? AddPlacedCopy(edit, std::move(finished)) : NothingToDo();
}

Outcome PullThorn(Edit& edit, const ThornOptions& options) {
    constexpr float heightOfRadius = 0.3f * 0.125f;
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || ShownObject(edit.scene, *current) != *current || options.face < 0 ||
        options.face >= FaceCount(ObjectOf(edit.scene, *current))) {
        return NothingToDo(); // the shape of an instance is another object's
    }
    const bool goesBack = IsTurnedInward(edit.scene, *current) != options.isDent;
    return ChangeMeshes(edit, {*current}, [&](Object3D& mesh) {
        Mat4 toObject;
        Mat4Inverse(toObject, StandingPlacement(mesh));
        const float height = heightOfRadius * ObjectRadius(mesh);
        SplitFaceIntoPyramid(mesh, {.face = options.face,
                                    .point = Transformed(options.point, toObject),
                                    .height = goesBack ? -height : height,
                                    .random = &edit.bench.random});
    });
}
