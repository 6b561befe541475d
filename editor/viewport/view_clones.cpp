#include "editor/viewport/view_clones.h"

#include <algorithm>

#include "editor/viewport/object_passes.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/posed_vertices.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/scene/drawing/clone_draws.h"

namespace {

struct ShadedPoint {
    Vec3 position;
    float light = 0;
};

// As the object itself. The normal and the matrix may be of any length.
float ShadeOf(const SceneRecord& scene, ObjectRef source, const Vec3& normal, const Mat4& matrix) {
    Mat4 turn;
    Vec3 inWorld = Transformed(normal, Mat4RotationPart(matrix, turn));
    Vec3Normalize(inWorld);
    return ShadeOfNormal(inWorld,
                         scene.lightDirection * (IsStoredInsideOut(scene, source) ? 1.0f : -1.0f));
}

// The object stays as it is: only a buffer gets the points.
template <typename PointOfVertex>
void DrawDeformed(EditorProgram& program, ObjectRef source, PointOfVertex pointOf) {
    VertexBuffer* buffer = DeformableViewBufferOf(program, source);
    if (buffer == nullptr) {
        return;
    }
    VertexBufferLock(*buffer);
    ParallelFor(buffer->vertexCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const auto [position, light] = pointOf(i);
            VertexBufferSetPosition(*buffer, i, position);
            VertexBufferSetColorRGB(*buffer, i, light, light, light);
        }
    });
    VertexBufferUnlock(*buffer);
    DrawViewBuffer(program, buffer);
}

void DrawKeyedClone(EditorProgram& program, const Clone& clone, ObjectRef source,
                    const Mat4& world) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = ObjectOf(scene, source);
    if (mesh.keys.empty()) {
        return;
    }
    const auto& a = mesh.keys[std::clamp(clone.keyA, 0, KeyCount(mesh) - 1)].vertices;
    const auto& b = mesh.keys[std::clamp(clone.keyB, 0, KeyCount(mesh) - 1)].vertices;
    DrawDeformed(program, source, [&](int i) {
        return ShadedPoint{
            MixKeys(a[i].position, b[i].position, clone.t),
            ShadeOf(scene, source, MixKeys(a[i].normal, b[i].normal, clone.t), world)};
    });
}

// From the object's space into the world.
std::vector<Mat4> PaletteOfClone(SceneRecord& scene, const Clone& clone, const Mat4& world) {
    std::vector<Mat4> palette = clone.palette;
    if (clone.paletteMode == ClonePose::Keys) {
        Skeleton& skeleton = *scene.worldSkeletons[clone.source];
        PoseCloneSkeleton(scene, clone, clone.source);
        ComputeRestPose(skeleton);
        palette = skeleton.boneMatrices;
    }
    if (clone.paletteMode != ClonePose::Palette) {
        for (Mat4& matrix : palette) {
            Mat4PostMultiply(matrix, world);
        }
    }
    return palette;
}

void DrawSkinnedClone(EditorProgram& program, const Clone& clone, const Mat4& world) {
    SceneRecord& scene = CurrentScene(program);
    if (scene.worldSkeletons[clone.source] == nullptr) {
        return;
    }
    const Object3D& mesh = ObjectOf(scene, {false, clone.source});
    const std::vector<Mat4> palette = PaletteOfClone(scene, clone, world);
    ResetWorldMatrix(program.device);
    DrawDeformed(program, {false, clone.source}, [&](int i) {
        const ObjectVertex& vertex = mesh.vertices[i];
        const Mat4 matrix = palette.empty() ? world : BlendedBoneMatrix(vertex, palette);
        return ShadedPoint{Transformed(Position(vertex), matrix),
                           ShadeOf(scene, {false, clone.source}, vertex.normal, matrix)};
    });
}

} // namespace

void DrawViewClones(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    for (Clone& clone : scene.clones) {
        const ObjectRef source = {ShowsAddedObject(clone.kind), clone.source};
        if (!ObjectExists(scene, source) || IsCloneHidden(clone)) {
            continue;
        }
        const Mat4& world = clone.matrix = CloneMatrix(scene, clone); // scripts ask for it
        SetWorldMatrix(program.device, world);
        SetRenderState(program.device, renderCull, CullingOf(scene, source));
        if (clone.kind == CloneKind::SkinnedWorldObject) {
            DrawSkinnedClone(program, clone, world);
        } else if (clone.kind != CloneKind::AddedObject) {
            DrawKeyedClone(program, clone, source, world);
        } else if (CurrentEditor(program).viewOptions.wireframeMode) {
            DrawObjectWireframe(program, source, wireStyle);
        } else {
            DrawAddedSurface(program, source.index);
        }
    }
    ResetViewStates(program.device);
}
