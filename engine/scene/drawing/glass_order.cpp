#include "engine/scene/drawing/glass_order.h"

#include <limits>

#include "engine/render/device_matrices.h"
#include "engine/render/drawing.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/picture_layers.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scene/scene_bounds.h"

namespace {

// What lies farther shares a layer. Shadow maps are kept from layer to layer, marks in the stencil
// are made anew.
constexpr int mostLayers = 32, mostLayersWithStencil = 8;

// ---- What there is

// What stands around the eye or reaches far, such as a room or the sea, counts as far away.
float DistanceToWorld(const Object3D& mesh, const Mat4& matrix, const Vec3& eye) {
    const bool isAround = mesh.radius > largeRadius || IsInsideBox(eye, mesh.calcBox);
    return DistanceToMiddle(mesh, matrix, eye) + (isAround ? mesh.radius : 0);
}

bool HasGlass(const SceneObjectState& state) {
    return state.inView && state.buffer != nullptr && HasTransparentFaces(*state.buffer);
}

std::vector<GlassPiece> FindPieces(const ScenePass& pass) {
    const SceneRecord& scene = pass.scene;
    const Vec3 eye = scene.camera;
    std::vector<GlassPiece> pieces;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const WorldObjectState& state = scene.worldStates[i];
        if (HasGlass(state)) {
            pieces.push_back(
                {.table = SceneTable::World,
                 .number = i,
                 .distance = DistanceToWorld(*scene.worldObjects[i], state.matrix, eye)});
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const AddedObjectState& state = scene.addedStates[i];
        if (HasGlass(state)) {
            pieces.push_back(
                {.table = SceneTable::Added,
                 .number = i,
                 .drawOrder = state.drawOrder,
                 .distance = state.drawOrder == 0
                                 ? DistanceToMiddle(*scene.addedObjects[i], state.matrix, eye)
                                 : 0});
        }
    }
    for (int i = 0; i < static_cast<int>(scene.clones.size()); i++) {
        const Clone& clone = scene.clones[i];
        if (clone.visible && BufferOfCloneGlass(scene, i) != nullptr) {
            pieces.push_back(
                {.table = SceneTable::Clones,
                 .number = i,
                 .distance = DistanceToMiddle(*SourceOfClone(scene, clone), clone.matrix, eye)});
        }
    }
    std::ranges::stable_sort(pieces, [](const GlassPiece& a, const GlassPiece& b) {
        return a.drawOrder != b.drawOrder ? a.drawOrder < b.drawOrder : a.distance > b.distance;
    });
    return pieces;
}

// ---- What covers what

constexpr float endless = std::numeric_limits<float>::max();

// Of a box.
PicturePart PartOf(const Vec3& boxMin, const Vec3& boxMax, const Mat4& toPicture) {
    constexpr float nearest = 0.01f;
    PicturePart part = {.lower = {endless, endless}, .upper = {-endless, -endless}};
    for (int corner = 0; corner < 8; corner++) {
        const Vec3 p = {corner & 1 ? boxMax.x : boxMin.x, corner & 2 ? boxMax.y : boxMin.y,
                        corner & 4 ? boxMax.z : boxMin.z};
        const Mat4& m = toPicture;
        const float w = p.x * m[3] + p.y * m[7] + p.z * m[11] + m[15];
        if (!(w > nearest)) { // it reaches behind the eye
            return {.lower = {-1, -1}, .upper = {1, 1}};
        }
        const Vec3 place = Transformed(p, m) * (1 / w);
        part.lower = {std::min(part.lower.x, place.x), std::min(part.lower.y, place.y)};
        part.upper = {std::max(part.upper.x, place.x), std::max(part.upper.y, place.y)};
    }
    return part;
}

PicturePart PartOf(ScenePass& pass, const GlassPiece& piece) {
    const SceneRecord& scene = pass.scene;
    const auto partOf = [&pass](const Object3D& mesh, const Mat4& matrix,
                                const VertexBuffer& buffer) {
        PicturePart part = PartOf(mesh.boxMin, mesh.boxMax, PlaceInPicture(pass.device, matrix));
        part.dims = IsSeenThrough(pass.device, buffer) ||
                    (buffer.alternateBuffer != nullptr &&
                     IsSeenThrough(pass.device, *buffer.alternateBuffer));
        return part;
    };
    switch (piece.table) {
        case SceneTable::World: {
            const WorldObjectState& state = scene.worldStates[piece.number];
            return partOf(*scene.worldObjects[piece.number], state.matrix, *state.buffer);
        }
        case SceneTable::Added: {
            const AddedObjectState& state = scene.addedStates[piece.number];
            return partOf(*scene.addedObjects[piece.number], state.matrix, *state.buffer);
        }
        case SceneTable::Clones:
            break;
    }
    const Clone& clone = scene.clones[piece.number];
    return partOf(*SourceOfClone(scene, clone), clone.matrix,
                  *BufferOfCloneGlass(scene, piece.number));
}

int ChooseLayers(ScenePass& pass, std::vector<GlassPiece>& pieces) {
    const bool hasMaps = ShadingMethodOf(pass).shadowTest == ShadowTest::Maps;
    std::vector<PicturePart> parts; // from the nearest one on
    for (size_t i = pieces.size(); i-- > 0;) {
        parts.push_back(PartOf(pass, pieces[i]));
    }
    const std::vector<int> layers =
        FindPictureLayers(parts, (hasMaps ? mostLayers : mostLayersWithStencil) - 1);
    for (size_t i = 0; i < pieces.size(); i++) {
        pieces[i].layer = layers[pieces.size() - 1 - i];
    }
    return std::ranges::max(layers) + 1;
}

} // namespace

float DistanceToMiddle(const Object3D& mesh, const Mat4& matrix, const Vec3& eye) {
    return Vec3Length(Transformed(mesh.boxCentre, matrix) - eye);
}

GlassOrder FindGlass(ScenePass& pass) {
    GlassOrder order = {.pieces = FindPieces(pass)};
    if (order.pieces.size() > 1 && !pass.isMirrored) {
        order.layerCount = ChooseLayers(pass, order.pieces);
    }
    return order;
}
