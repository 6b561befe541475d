#include "engine/edit/rigging/figure_copies.h"

#include "engine/animation/bone_pose.h"
#include "engine/animation/posed_vertices.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/modeller/rigging/near_points.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

std::optional<ObjectRef> CurrentWorldObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return scene.multiSelectMode || !current || current->added ? std::nullopt : current;
}

// Figures are stored inside out, and the copy isn't one.
std::unique_ptr<Object3D> CopyInPose(const Object3D& mesh, Skeleton& tree, int key) {
    ReadBonesKey(tree, key);
    std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    copy->keys.clear();
    MoveIntoPose(*copy, tree);
    for (ObjectVertex& vertex : copy->vertices) {
        DropBones(vertex, {1, 1, 1, 1});
    }
    ComputeVertexNormals(*copy);
    InvertFaceOrientationAndNormals(*copy);
    copy->status = roomStatus;
    copy->name = "Morph" + std::to_string(key);
    return copy;
}

void PutOnGround(Object3D& mesh) {
    const float lowest = mesh.vertices.empty() ? 0 : MaxVertexY(mesh);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.y -= lowest;
    }
}

// ---- Puppets

struct StickLink {
    Vec3 from, to;
};

std::vector<StickLink> LinksOf(const Skeleton& nodes) {
    std::vector<StickLink> links;
    for (const Bone& bone : nodes.bones) {
        for (const int child : bone.children) {
            const StickLink link = {bone.pivot, nodes.bones[child].pivot};
            if (link.from != link.to) {
                links.push_back(link);
            }
        }
    }
    return links;
}

// The shape is centred, and its z goes along the link.
std::unique_ptr<Object3D> MakeStick(const Object3D* shape, const StickLink& link, float longest) {
    constexpr float boxWidth = 0.075f, copyWidth = 0.1f; // of the longest link
    Vec3 along = link.to - link.from;
    const float length = Vec3NormalizeReturnLength(along);
    std::unique_ptr<Object3D> stick;
    Vec3 scale = {1, 1, 1};
    if (shape == nullptr) {
        stick = std::make_unique<Object3D>();
        CreateBoxMeshShared(*stick, boxWidth * longest, boxWidth * longest, length);
    } else {
        stick = DuplicateObjectFlipped(*shape); // banks hold their objects as rooms are
        const ObjectBounds bounds = VertexBounds(*stick);
        const Vec3 size = bounds.max - bounds.min;
        const auto fit = [](float wanted, float is) { return is > 0 ? wanted / is : 1; };
        scale = {fit(copyWidth * longest, size.x), fit(copyWidth * longest, size.y),
                 fit(length, size.z)};
        stick->name = "PUPPET";
    }
    stick->status = shape == nullptr ? roomStatus : exteriorStatus;
    Mat4 turn, matrix;
    Mat4OrientZAlong(turn, {}, along);
    Mat4OrientZAlong(matrix, (link.from + link.to) * 0.5f, along);
    BakeMatricesIntoObject(*stick, Chained(ScaleMatrix(scale), matrix), turn);
    if (shape != nullptr) {
        ComputeVertexNormals(*stick);
    }
    return stick;
}

} // namespace

Outcome StorePoseIntoBank(Edit& edit, int bank, int key) {
    const std::optional<ObjectRef> object = CurrentWorldObject(edit.scene);
    Skeleton* tree = object ? SkeletonOf(edit.scene, *object) : nullptr;
    if (tree == nullptr) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> copy = CopyInPose(ObjectOf(edit.scene, *object), *tree, key);
    PutOnGround(*copy);
    PutObject(*copy, {});
    edit.bench.banks->bankChoice = bank;
    edit.bench.banks->bankObjects[bank] = std::move(copy);
    return Done("GET FOR BANK " + std::to_string(bank + 1));
}

Outcome CompileMorphing(Edit& edit, int lastKey, bool onGround) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> object = CurrentWorldObject(scene);
    if (!object || SkeletonOf(scene, *object) == nullptr) {
        return NothingToDo();
    }
    if (WorldObjectCount(scene) > 1) {
        return Refused("Generating poses must be single.");
    }
    const Object3D& mesh = ObjectOf(scene, *object);
    const float step = ObjectRadius(mesh);
    for (int key = 0; key <= lastKey; key++) {
        std::unique_ptr<Object3D> copy = CopyInPose(mesh, *SkeletonOf(scene, *object), key);
        if (onGround) {
            PutOnGround(*copy);
        }
        copy->x += step * static_cast<float>(key);
        copy->sceneId = scene.currentGroup;
        if (AddWorldObject(scene, std::move(copy)) < 0) {
            return TooManyObjects(false);
        }
    }
    DeleteObjects(scene, {&*object, 1});
    // The last copy has taken its place.
    MoveObjectInTable(scene, *object, WorldObjectCount(scene) - 1);
    return Done();
}

Outcome ReplaceByStickPuppet(Edit& edit, int bank) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> object = CurrentWorldObject(scene);
    const Skeleton* nodes = object ? BoneListOf(scene, *object) : nullptr;
    const Object3D* shape = bank == boxSticks ? nullptr : edit.bench.banks->bankObjects[bank].get();
    const std::vector<StickLink> links =
        nodes != nullptr ? LinksOf(*nodes) : std::vector<StickLink>();
    if (links.empty() || (bank != boxSticks && (shape == nullptr || shape->vertices.empty()))) {
        return NothingToDo();
    }
    if (WorldObjectCount(scene) + std::ssize(links) > maximumSceneObjects) {
        return TooManyObjects(false);
    }
    float longest = 0;
    for (const StickLink& link : links) {
        longest = std::max(longest, Vec3Length(link.to - link.from));
    }
    const Mat4 placement = StandingPlacement(ObjectOf(scene, *object));
    for (const StickLink& link : links) {
        std::unique_ptr<Object3D> stick = MakeStick(shape, link, longest);
        BakeMatricesIntoObject(*stick, placement, placement);
        Vec3 centre;
        CenterObjectOnCentroid(*stick, centre);
        PutObject(*stick, {centre, {}});
        ResetFaceMarks(*stick);
        static_cast<void>(AddNewObject(scene, false, std::move(stick)));
    }
    DeleteObjects(scene, {&*object, 1});
    return Done();
}

Outcome ReplaceSkinByBank(Edit& edit, int bank) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> object = CurrentWorldObject(scene);
    const Object3D* source = edit.bench.banks->bankObjects[bank].get();
    if (!object || BoneListOf(scene, *object) == nullptr || source == nullptr) {
        return NothingToDo();
    }
    const Object3D& skin = ObjectOf(scene, *object);
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : skin.vertices) {
        places.push_back(Position(vertex));
    }
    // Stored as in the bank, since it is a room until it has a tree.
    std::unique_ptr<Object3D> puppet = DuplicateObject3D(*source);
    const NearPoints points(places);
    for (ObjectVertex& vertex : puppet->vertices) {
        const int nearest = points.FindNearest(Position(vertex));
        vertex.bones = {};
        vertex.weights = {1};
        if (nearest >= 0) {
            vertex.bones = skin.vertices[nearest].bones;
            vertex.weights = skin.vertices[nearest].weights;
        }
    }
    ReplaceMesh(scene, *object, std::move(puppet), ShapeIs::Other);
    Object3D& placed = ObjectOf(scene, *object);
    placed.name = "PUPPET";
    placed.status = roomStatus;
    placed.changed = true;
    return Done();
}
