#include "engine/edit/textures/impostor_stamp.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "engine/edit/textures/painting_preparation.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/edit/textures/texture_projection.h"
#include "engine/image/texture_slots.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/modelling/raised_vertices.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int clearAlpha = 0x10;
constexpr float leastCosine = 0.05f; // of the normals: a face seen from its edge takes nothing

// Where a point lies before the stamp, from 0 to 1 both ways.
Vec2 PlaceOnStamp(const ImpostorStamp& stamp, const Vec3& point) {
    return {point.x / stamp.sizeX + 0.5f, point.z / stamp.sizeZ + 0.5f};
}

void RaiseVertices(Object3D& mesh, const ImpostorStamp& stamp, const Mat4& placement,
                   const Vec3& outward, float side) {
    const SoftwareRaster& raster = stamp.raster;
    Mat4 toStamp;
    Mat4Inverse(toStamp, placement);
    const float scale = Vec3Length(Vec3{placement[4], placement[5], placement[6]});
    std::vector<std::optional<float>> heights(mesh.vertices.size());
    for (size_t i = 0; i < heights.size(); i++) {
        const ObjectVertex& vertex = mesh.vertices[i];
        const Vec2 place = PlaceOnStamp(stamp, Transformed(vertex.calcPosition, toStamp));
        const bool isBefore = place.x >= 0 && place.x < 1 && place.y >= 0 && place.y < 1;
        if (!isBefore || !(Vec3Dot(vertex.calcNormal, outward) * side > leastCosine)) {
            continue;
        }
        const int column = static_cast<int>(place.x * static_cast<float>(raster.width));
        const int row = static_cast<int>(place.y * static_cast<float>(raster.height));
        const auto colour = static_cast<uint32_t>(RasterCellId(raster, column, row));
        if (colour >> 24 > clearAlpha) {
            const float height = (2 - RasterCellDepth(raster, column, row)) * stamp.impostorHeight;
            heights[i] = side * scale * height;
        }
    }
    MoveAlongNormals(mesh, heights);
    ComputeVertexNormals(mesh);
    mesh.changed = true;
}

} // namespace

void CreateImpostorQuad(Object3D& object, float sizeX, float sizeZ) {
    constexpr std::array<Vec2, 4> map = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
    AllocateVerticesAndFaces(object, 4, 2);
    for (int i = 0; i < 4; i++) {
        ObjectVertex& vertex = object.vertices[i];
        SetPosition(vertex, {(map[i].x - 0.5f) * sizeX, 0, (map[i].y - 0.5f) * sizeZ});
        vertex.u = map[i].x;
        vertex.v = map[i].y;
    }
    SetFaceIndices(object.faces[0], 0, 3, 2);
    SetFaceIndices(object.faces[1], 2, 1, 0);
    CopyVertexMapsToFaces(object);
    ComputeVertexNormals(object);
}

ImpostorStamp RenderImpostorImage(const SceneRecord& scene, const Object3D& object, int width,
                                  int height) {
    constexpr float margin = 0.001f; // below and above
    ImpostorStamp stamp = {.madeFrom = object.changed.Stamp(), .raster = MakeRaster(width, height)};
    if (object.vertices.empty()) {
        return stamp;
    }
    const auto [low, high] = VertexBounds(object);
    stamp.sizeX = high.x - low.x;
    stamp.sizeZ = high.z - low.z;
    stamp.impostorHeight = high.y - low.y + 2 * margin;
    if (!(stamp.sizeX > 0 && stamp.sizeZ > 0)) {
        return stamp;
    }
    std::map<int, ImageBuffer> pictures;
    for (const ObjectFace& face : object.faces) {
        if (!IsTextureSlot(face.nt)) {
            continue;
        }
        auto picture = pictures.find(face.nt);
        if (picture == pictures.end()) {
            picture = pictures.emplace(face.nt, PictureOf(scene, {face.nt})).first;
        }
        if (picture->second.pixels.empty()) {
            continue;
        }
        stamp.raster.texture = &picture->second;
        RasterTriangle triangle;
        // Faces that look up run the other way round when seen from there.
        for (int i = 0; const int corner : {0, 2, 1}) {
            const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
            triangle.corners[i] = {(vertex.x - low.x) * static_cast<float>(width) / stamp.sizeX,
                                   (vertex.z - low.z) * static_cast<float>(height) / stamp.sizeZ,
                                   (vertex.y - low.y + margin) / stamp.impostorHeight + 1};
            triangle.map[i++] = {vertex.u, vertex.v};
        }
        RasterizeTriangle(stamp.raster, triangle, RasterPaint::CutOut);
    }
    stamp.raster.texture = nullptr;
    return stamp;
}

Outcome ApplyImpostorStamp(Edit& edit, const ImpostorStamp& stamp, const StampOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> target = CurrentObject(scene);
    if (!target || !(stamp.sizeX > 0 && stamp.sizeZ > 0)) {
        return NothingToDo();
    }
    if (Outcome prepared = options.colours ? GiveOwnPicture(edit) : Done(); !IsDone(prepared)) {
        return prepared;
    }
    Object3D& mesh = ObjectOf(scene, *target);
    const Mat4 drawn = StandingPlacement(mesh);
    TransformObjectByMatrices(mesh, drawn, drawn);
    // Which way the normals of what is seen point.
    const float side = IsStoredInsideOut(scene, *target) ? -1.0f : 1.0f;
    Vec3 outward = -Vec3{options.placement[4], options.placement[5], options.placement[6]};
    Vec3Normalize(outward);

    if (options.colours) {
        constexpr int16_t stampTexture = 0, takesNothing = -1;
        Object3D quad;
        CreateImpostorQuad(quad, stamp.sizeX, stamp.sizeZ);
        TransformObjectByMatrices(quad, options.placement, options.placement);
        for (ObjectFace& face : quad.faces) {
            face.nt = stampTexture;
        }
        Object3D painted;
        painted.vertices = mesh.vertices;
        painted.faces = mesh.faces;
        for (ObjectFace& face : painted.faces) {
            const bool isTurnedToIt = Vec3Dot(face.calcNormal, outward) * side > leastCosine;
            face.nt = isTurnedToIt ? face.nt : takesNothing;
        }
        ProjectPictures(scene, painted, quad, {{stampTexture, RasterPicture(stamp.raster)}},
                        clearAlpha);
    }
    if (options.relief) {
        RaiseVertices(mesh, stamp, options.placement, outward, side);
    }
    return Done("TEXTURE PROJECTION");
}
