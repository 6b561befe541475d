#include "engine/edit/remodelling/remodelizing.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/edit/remodelling/textured_remeshing.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/shared_places.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/mapping/map_transfer.h"
#include "engine/modeller/modelling/reducing.h"
#include "engine/modeller/remeshing/texture_transfer.h"
#include "engine/modeller/remeshing/voxel_surface.h"
#include "engine/modeller/surfacing/remeshed_surfaces.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr const char* noCharts = "Object is obsolete with this triangulation";

// A new map parts the surface at many seams. They show only where the surface has an edge.
void ComputeNormalsAcrossSeams(Object3D& mesh) {
    constexpr float leastCosine = 0.6f;
    constexpr float sliver = 0.1f; // of the area at a place: too narrow to know its normal
    struct Sums {
        Vec3 normal, byArea; // the latter is twice the area long
    };
    ComputeVertexNormals(mesh);
    std::vector<Vec3> positions;
    for (const ObjectVertex& vertex : mesh.vertices) {
        positions.push_back(Position(vertex));
    }
    std::vector<Sums> sums(mesh.vertices.size());
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        for (const int corner : {face.n0, face.n1, face.n2}) {
            sums[corner].normal += face.normal;
            sums[corner].byArea += Cross(c - a, b - a);
        }
    }

    const SharedPlaces places =
        FindSharedPlaces(positions, std::vector<int>(mesh.vertices.size(), 0));
    std::vector<int> last(mesh.vertices.size(), -1), before(mesh.vertices.size(), -1);
    for (int i = 0; i < VertexCount(mesh); i++) {
        before[i] = std::exchange(last[places.placeOf[i]], i);
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        const auto& [own, ownByArea] = sums[i];
        Sums shared;
        for (int other = last[places.placeOf[i]]; other >= 0; other = before[other]) {
            const auto& [normal, byArea] = sums[other];
            const float cosine = Vec3Dot(own, normal) / (Vec3Length(own) * Vec3Length(normal));
            shared.normal += cosine > leastCosine ? normal : Vec3();
            shared.byArea += byArea;
        }
        const bool isSliver = Vec3Length(ownByArea) < sliver * Vec3Length(shared.byArea);
        Vec3 normal = isSliver ? shared.byArea : shared.normal;
        if (Vec3Normalize(normal) > 0) {
            mesh.vertices[i].normal = normal;
        }
    }
}

// The mesh with a new texture. Without one it keeps its shape, and the user is told.
Remeshed WithTexture(std::unique_ptr<Object3D> mesh, TextureTransfer transfer, RemeshWork& work) {
    if (mesh == nullptr || IsCancelled(&work.control)) {
        return {};
    }
    transfer.pictureOf = work.pictureOf;
    transfer.control = &work.control;
    const std::unique_ptr<Object3D> plain = DuplicateObject3D(*mesh);
    BakedSurface baked = TransferTexturesAfterRemesh(*mesh, transfer, work.texture);
    if (IsCancelled(&work.control)) {
        return {};
    }
    if (baked.picture.pixels.empty()) {
        return {DuplicateObject3D(*plain), {}, noCharts};
    }
    ComputeNormalsAcrossSeams(*mesh);
    return {std::move(mesh), std::move(baked), {}};
}

std::vector<const Object3D*> Pointers(const std::vector<std::unique_ptr<Object3D>>& objects) {
    std::vector<const Object3D*> pointers;
    for (const auto& object : objects) {
        pointers.push_back(object.get());
    }
    return pointers;
}

// Vertices at one place are one, whatever the old map was.
std::unique_ptr<Object3D> Welded(const Object3D& mesh) {
    return MergeCloseVertices(mesh, WeldDistance(mesh), -1, true);
}

float DistanceOfBoxes(const Object3D& a, const Object3D& b) {
    const ObjectBounds boxOfA = VertexBounds(a), boxOfB = VertexBounds(b);
    return Vec3Length(boxOfA.min - boxOfB.min) + Vec3Length(boxOfA.max - boxOfB.max);
}

std::optional<ObjectRef> CurrentMesh(const SceneRecord& scene) {
    const std::vector<ObjectRef> target = SingleTarget(scene);
    return target.empty() || ObjectOf(scene, target[0]).faces.empty() ? std::nullopt
                                                                      : std::optional(target[0]);
}

Remeshed BuildFromVoxels(RemeshWork& work, const VoxelRemeshOptions& options) {
    constexpr std::array<int, 4> resolutions = {50, 100, 150, 200};
    const int level = std::clamp(options.level, 0, 3);
    const bool hangs = options.look != VoxelLook::Colours;
    VoxelLook look = options.look;
    RemoveInvalidGeometry(work.copy);
    if (IsSheet(work.copy)) {
        work.copy = std::move(*BodyOfSheet(work.copy, resolutions[level]));
        ClearMeshSelection(work.copy);
        // The colours are those around the origin, which sees land from the side, if at all.
        look = hangs ? look : VoxelLook::Map;
    }
    std::unique_ptr<Object3D> surface = BuildVoxelSurface(
        work.copy, {resolutions[level], hangs ? VoxelVote::TwoAxesOrHanging : VoxelVote::TwoAxes},
        &work.control);
    if (surface == nullptr) {
        return {};
    }
    if (look != VoxelLook::Map) { // which brings the looks, too
        TransferLooks(work.copy, *surface, &work.control);
    }
    switch (look) {
        case VoxelLook::Texture:
            return WithTexture(std::move(surface),
                               {.source = &work.copy, .withHeights = options.withHeights}, work);
        case VoxelLook::Map:
            for (ObjectFace& face : surface->faces) {
                face.nt = work.copy.faces[0].nt;
            }
            return {TransferMaps(work.copy, *surface, &work.control), {}, {}};
        case VoxelLook::Colours:
            break;
    }
    constexpr int sizeOfLowest = 64;
    MapSpherical(*surface);
    for (ObjectFace& face : surface->faces) {
        face.nt = static_cast<int16_t>(work.texture);
    }
    ImageBuffer colours =
        PaintSphericalColours(work.copy, sizeOfLowest * (level + 1), work.pictureOf);
    return {std::move(surface), {std::move(colours), {}}, {}};
}

} // namespace

Outcome RemodelizeVoxels(Edit& edit, const VoxelRemeshOptions& options) {
    const std::optional<ObjectRef> object = CurrentMesh(edit.scene);
    if (!object) {
        return NothingToDo();
    }
    return RemeshTexturedLater(
        edit, *object, [options](RemeshWork& work) { return BuildFromVoxels(work, options); },
        {.tip = options.look == VoxelLook::Colours ? "RE-MODELIZE" : "RE-MODELIZE TEXTURE",
         .needsTexture = options.look != VoxelLook::Map,
         .keepsNormals = true});
}

Outcome RemodelizeReduce(Edit& edit, const TexturedReduction& options) {
    const std::optional<ObjectRef> object = CurrentMesh(edit.scene);
    if (!object) {
        return NothingToDo();
    }
    const auto reduce = [options](RemeshWork& work) -> Remeshed {
        ClearMeshSelection(work.copy);
        const std::unique_ptr<Object3D> reduced =
            ReduceFaces(work.copy, options.percent,
                        options.withEdges ? ReduceProfile::WithBorders : ReduceProfile::KeepShape);
        if (reduced == nullptr || IsCancelled(&work.control)) {
            return {};
        }
        constexpr int usualDifference = 1;
        const auto left =
            static_cast<int>(int64_t{100} * FaceCount(*reduced) / FaceCount(work.copy));
        std::string howFar;
        if (!options.withEdges && left > options.percent + usualDifference) {
            howFar = std::to_string(left) +
                     " % of the faces are left. With fewer, parts of the object would lose their "
                     "shape. \"Remodelize Reduce Edges\" takes more nevertheless.";
        }
        if (!howFar.empty() && FaceCount(*reduced) == FaceCount(work.copy)) {
            return {nullptr, {}, howFar};
        }
        Remeshed remeshed = WithTexture(
            Welded(*reduced), {.source = &work.copy, .withHeights = options.withHeights}, work);
        if (remeshed.message.empty()) {
            remeshed.message = howFar;
        }
        return remeshed;
    };
    return RemeshTexturedLater(edit, *object, reduce, {.tip = "RE-MODELIZE REDUCE"});
}

Outcome CalculateTextureFromTopology(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentMesh(edit.scene);
    if (!object) {
        return NothingToDo();
    }
    const auto build = [](RemeshWork& work) {
        ClearMeshSelection(work.copy);
        return WithTexture(DuplicateObject3D(work.copy), {.source = &work.copy, .isLarge = true},
                           work);
    };
    return RemeshTexturedLater(edit, *object, build, {.tip = "RE-MODELIZE"});
}

Outcome TextureFromSecondObject(Edit& edit, bool withHeights) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> object = CurrentMesh(scene), second = SecondObject(scene);
    if (!object || !second || *object == *second) {
        return NothingToDo();
    }
    // Both look outward. They are compared in their own spaces, as a copy may stand beside what it
    // was made from, or as they stand in the world, where their boxes fit better so.
    std::shared_ptr<Object3D> source = CopyOuterMesh(scene, *second);
    if (source->vertices.empty()) {
        return NothingToDo();
    }
    const float apart = DistanceOfBoxes(*source, ObjectOf(scene, *object));
    const std::shared_ptr<Object3D> inOwnSpace = DuplicateObject3D(*source);
    const Mat4 intoObject = PlacementIn(ObjectOf(scene, *object), ObjectOf(scene, *second));
    for (ObjectVertex& vertex : source->vertices) {
        SetPosition(vertex, Transformed(Position(vertex), intoObject));
    }
    if (!(DistanceOfBoxes(*source, ObjectOf(scene, *object)) < apart)) {
        source = inOwnSpace;
    }
    source->changed = true;
    const auto build = [source, withHeights](RemeshWork& work) {
        ClearMeshSelection(work.copy);
        return WithTexture(Welded(work.copy),
                           {.source = source.get(),
                            .fromPoints = source->faces.empty(),
                            .withHeights = withHeights},
                           work);
    };
    return RemeshTexturedLater(edit, *object, build, {.tip = "RE-MODELIZE"});
}

Outcome TextureFromAddedObjects(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentMesh(edit.scene);
    if (!object || object->added || AllObjects(edit.scene, true).empty()) {
        return NothingToDo();
    }
    const auto build = [](RemeshWork& work) {
        return WithTexture(DuplicateObject3D(work.copy), {.takenPictures = Pointers(work.quads)},
                           work);
    };
    return RemeshTexturedLater(edit, *object, build, {.tip = "RE-MODELIZE", .withQuads = true});
}

Outcome RemeshCloudByVolume(Edit& edit, const CloudRemeshOptions& options) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || target[0].added || ObjectOf(edit.scene, target[0]).vertices.empty()) {
        return NothingToDo();
    }
    const auto build = [options](RemeshWork& work) {
        TextureTransfer transfer = {.source = &work.copy, .fromPoints = work.copy.faces.empty()};
        transfer.takenPictures = Pointers(work.quads);
        return WithTexture(RemeshSurfaceByVolume(work.copy, options.quality, &work.control),
                           transfer, work);
    };
    return RemeshTexturedLater(edit, target[0], build,
                               {.tip = "MODELIZE POINT CLOUD",
                                .withQuads = options.fromAddedObjects,
                                .keepsNormals = true});
}
