#include "engine/scene/baking/receivers.h"

#include <cmath>
#include <utility>

#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"

namespace {

std::unique_ptr<Object3D> WeldCloseVertices(const Object3D& object, float distance,
                                            float mapDistanceSquared) {
    return WeldVerticesWithTolerances(object, distance, std::sqrt(mapDistanceSquared));
}

} // namespace

std::unique_ptr<Object3D> SimplifyMergedMesh(const Object3D& object) {
    std::unique_ptr<Object3D> result;
    for (int round = 0; round < 2; round++) {
        const std::unique_ptr<Object3D> welded =
            WeldCloseVertices(result != nullptr ? *result : object, TINY_EPSILON, 0.001f);
        for (ObjectFace& face : welded->faces) {
            face.tag = 0;
        }
        result = MergeCoplanarFaces(*welded);
    }
    return result;
}

std::unique_ptr<Object3D> MakeReceivingMesh(Object3D& copy) {
    BakeObjectTransform(copy);
    PutObject(copy, {});
    std::unique_ptr<Object3D> mesh = SimplifyMergedMesh(copy);
    ComputeVertexNormals(*mesh);
    TransformObjectVertices(*mesh);
    return mesh;
}

std::vector<std::shared_ptr<VertexBuffer>> ProjectOntoReceivers(
    SceneRecord& scene, std::span<const Receiver> receivers, int bufferFlags,
    const std::function<void(const Object3D&)>& throwOnto) {
    RenderDevice& device = *scene.device;
    SetAmbientColor(device, scene.ambient.x, scene.ambient.y, scene.ambient.z);
    const bool wereDrawn = GetRenderState(device, cachedProjections) != 0;
    SetRenderState(device, renderProjections, projectionsKept);
    const DeviceLight lightBehindLast = device.lights[device.lightCount];
    const std::shared_ptr<VertexBuffer> ownBuffer = device.lightProjection.projectionBuffer;

    std::vector<std::shared_ptr<VertexBuffer>> buffers(receivers.size());
    for (size_t i = 0; i < receivers.size(); i++) {
        if (receivers[i].mesh == nullptr) {
            continue;
        }
        const auto buffer = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*buffer, device);
        buffer->flags = bufferFlags;
        if (!VertexBufferAllocate(*buffer, 0, 0)) {
            continue;
        }
        device.lightProjection.projectionBuffer = buffer;
        throwOnto(*receivers[i].mesh);
        if (buffer->drawIndexCount > 0) {
            buffer->drawFilterOn = true; // each range has its own textures
            buffers[i] = buffer;
        }
    }
    device.lightProjection.projectionBuffer = ownBuffer;
    SetRenderState(device, renderProjections, wereDrawn ? projectionsDrawn : projectionsKept);
    device.lights[device.lightCount] = lightBehindLast;
    return buffers;
}
