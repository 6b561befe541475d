#include "engine/edit/shaping/bone_impostors.h"

#include <set>

#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/mapping/texture_packing.h"
#include "engine/edit/shaping/part_boxes.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// In the space of the first one, whose bones it follows.
Mesh JoinFigures(SceneRecord& scene, ObjectRef figure, const std::vector<ObjectRef>& objects) {
    Mesh first = CopyOuterMesh(scene, figure);
    const ObjectPlace place = PlaceOf(*first);
    MeshMerger merger;
    MeshMergerAddObject(merger, *first);
    for (const ObjectRef object : objects) {
        if (object != figure) {
            const Mesh copy = CopyOuterMesh(scene, object);
            MeshMergerAddObjectTransformed(merger, *copy, PlacementIn(*first, *copy));
        }
    }
    Mesh joined = MeshMergerToObject(merger);
    PutObject(*joined, place);
    return joined;
}

// A face between bones is covered by the cards of each. Vertices whose bone is missing hang on the
// first one, as they are drawn.
Mesh BuildCards(Object3D& source, int boneCount) {
    const auto boneOf = [&](int vertex) {
        const int bone = source.vertices[vertex].bones[0];
        return bone < boneCount ? bone : 0;
    };
    std::set<int> bones;
    for (int i = 0; i < VertexCount(source); i++) {
        bones.insert(boneOf(i));
    }
    MeshMerger merger;
    for (const int bone : bones) {
        const auto isDriven = [&](int vertex) { return boneOf(vertex) == bone; };
        for (ObjectFace& face : source.faces) {
            face.tag = isDriven(face.n0) || isDriven(face.n1) || isDriven(face.n2) ? 1 : 0;
        }
        const Mesh cards = CreateStarImpostorCards(bone == 0, source);
        if (cards == nullptr) {
            continue;
        }
        for (ObjectVertex& vertex : cards->vertices) {
            vertex.bones = {static_cast<uint16_t>(bone), 0, 0, 0};
            vertex.weights = {1, 0, 0, 0};
        }
        PutObject(*cards, {});
        MeshMergerAddObject(merger, *cards);
    }
    return MeshMergerToObject(merger);
}

} // namespace

Outcome CreateBonesStarImpostor(Edit& edit, const BoneImpostorOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> figure = CurrentObject(scene);
    if (!figure || figure->added) {
        return NothingToDo();
    }
    const Skeleton* skeleton = scene.worldSkeletons[figure->index].get();
    if (skeleton == nullptr || skeleton->root < 0) {
        return Refused("This processing can be done only on Bones Tree Meshes.");
    }
    const std::string name = ObjectOf(scene, *figure).name;
    Mesh source = JoinFigures(scene, *figure, Targets(scene));
    Mesh cards = BuildCards(*source, CountBones(*skeleton));
    if (cards->faces.empty()) {
        return NothingToDo();
    }
    PutObject(*cards, PlaceOf(*source));
    ComputeVertexNormals(*cards);
    ResetFaceMarks(*cards);
    // World objects are stored with their faces turned inward.
    InvertFaceOrientationAndNormals(*cards);
    cards->name = "IMP" + name;
    cards->status = exteriorStatus;
    cards->status2 = 10; // lit, and throws no shadow
    cards->sceneId = scene.currentGroup;
    const int index =
        AddWorldObject(scene, std::move(cards), std::make_unique<Skeleton>(*skeleton));
    if (index < 0) {
        return TooManyObjects(false);
    }
    const ObjectRef impostor = {false, index};
    MakeCurrent(scene, impostor);
    return ProjectTextureOnto(edit, impostor, *source,
                              {.size = options.size, .withBones = options.takesBonesSeen});
}
