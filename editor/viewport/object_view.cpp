#include "editor/viewport/object_view.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/render/drawing.h"
#include "engine/render/object_buffers.h"
#include "engine/render/shadow_volumes.h"
#include "engine/shapes/primitives.h"

namespace {

// Beside those of projects.
enum ViewTexture : int16_t { objectTexture = 1110, groundTexture };

constexpr int viewLight = 0;
constexpr float groundSize = 3; // half of it, in radii of the object
constexpr float farthest = 12;  // what is seen and shadowed, in the same

constexpr int litFlags = bufferPosition | bufferMap | bufferNormal | bufferVertexMaps |
                         bufferSharedVertices | bufferStatic;

// A square tile with a bright edge.
ImageBuffer MakeGroundTexture() {
    constexpr int size = 64;
    ImageBuffer picture = {.width = size, .height = size};
    for (int y = 0; y < size; y++) {
        for (int x = 0; x < size; x++) {
            const uint8_t shade = x < 2 || y < 2 ? 170 : 130;
            picture.pixels.insert(picture.pixels.end(), {shade, shade, shade, 255});
        }
    }
    return picture;
}

Object3D MakeGround(const PositionBox& box, const ObjectDrawing& drawing) {
    Object3D ground;
    CreateTiledPlaneMesh(ground, groundSize * drawing.radius);
    for (ObjectVertex& vertex : ground.vertices) {
        SetPosition(vertex, Position(vertex) + Vec3{drawing.centre.x, box.max.y, drawing.centre.z});
    }
    for (ObjectFace& face : ground.faces) {
        face.nt = groundTexture;
    }
    return ground;
}

void SetCamera(RenderDevice& device, const ObjectDrawing& drawing, const ObjectView& view) {
    const float yaw = view.yawDegrees * degreesToRadians;
    const float pitch = view.pitchDegrees * degreesToRadians;
    const Vec3 away = {std::sin(yaw) * std::cos(pitch), -std::sin(pitch),
                       -std::cos(yaw) * std::cos(pitch)};
    const float distance = view.distance * drawing.radius;
    const float near = std::exchange(device.nearPlane, 0.05f * drawing.radius);
    const float far = std::exchange(device.farPlane, distance + farthest * drawing.radius);
    SetPerspectiveFov(device, 45, device.viewport.width / device.viewport.height);
    device.nearPlane = near; // projects are shown with these, also those of other tabs
    device.farPlane = far;
    Mat4 matrix;
    Mat4LookAlong(matrix, drawing.centre + away * distance, -away, 0);
    SetViewMatrix(device, matrix);
    ResetWorldMatrix(device);
}

void DrawBuffer(RenderDevice& device, const std::shared_ptr<VertexBuffer>& buffer) {
    SetCurrentVertexBuffer(device, buffer.get());
    DrawVertexBuffer(device);
}

void DrawSurfaces(RenderDevice& device, const ObjectDrawing& drawing, FillValue objectFill) {
    DrawBuffer(device, drawing.ground);
    SetRenderState(device, renderSpecular, 1);
    SetRenderState(device, renderFill, objectFill);
    DrawBuffer(device, drawing.object);
    SetRenderState(device, renderFill, fillSolid);
    SetRenderState(device, renderSpecular, 0);
}

// First all as if it lay in the shadow, then again in the light what doesn't.
void DrawWithShadow(RenderDevice& device, const ObjectDrawing& drawing) {
    DisableLight(device, viewLight);
    DrawSurfaces(device, drawing, fillSolid);
    SetRenderState(device, renderShadowVolumes, shadowVolumesDepthFail);
    DrawBuffer(device, drawing.shadow);
    SetRenderState(device, renderShadowVolumes, shadowVolumesCapped); // as projects expect it
    SetRenderState(device, renderStencil, stencilEqualZero);
    EnableLight(device, viewLight);
    DrawSurfaces(device, drawing, fillSolid);
    SetRenderState(device, renderStencil, stencilOff);
}

} // namespace

void DragObjectView(ObjectView& view, float dx, float dy, int viewportHeight) {
    const float degreesPerPixel = 180.0f / static_cast<float>(std::max(1, viewportHeight));
    view.turning = false;
    view.yawDegrees = std::remainder(view.yawDegrees + dx * degreesPerPixel, 360.0f);
    view.pitchDegrees = std::clamp(view.pitchDegrees + dy * degreesPerPixel, -89.0f, 89.0f);
}

void ZoomObjectView(ObjectView& view, float notches) {
    view.distance = std::clamp(view.distance * std::pow(0.9f, notches), 1.2f, 20.0f);
}

void AdvanceObjectView(ObjectView& view, double seconds) {
    if (view.turning) {
        view.yawDegrees =
            std::remainder(view.yawDegrees + 20 * static_cast<float>(seconds), 360.0f);
    }
}

std::unique_ptr<ObjectDrawing> PrepareObjectDrawing(RenderDevice& device, const Object3D& object,
                                                    const ImageBuffer& texture,
                                                    std::string& error) {
    if (EnsureBuiltinEffect(device, DeviceEffect::LitSpecular).effect == nullptr) {
        error = "The effects that come with the program are missing or can't be used here.";
        return nullptr;
    }
    auto drawing = std::make_unique<ObjectDrawing>();
    const PositionBox box = FindPositionBox(PackPositions(object));
    drawing->centre = (box.min + box.max) * 0.5f;
    drawing->radius = std::max(1e-6f, Vec3Length(box.max - box.min) * 0.5f);

    const std::unique_ptr<Object3D> textured = DuplicateObject3D(object);
    for (ObjectFace& face : textured->faces) {
        face.nt = objectTexture;
    }
    drawing->object = CreateVertexBufferFromObject(device, *textured, litFlags);
    drawing->ground = CreateVertexBufferFromObject(device, MakeGround(box, *drawing), litFlags);
    drawing->shadow = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*drawing->shadow, device);
    if (!drawing->object || !drawing->ground ||
        !FillShadowVolumeBuffer(*drawing->shadow, *DuplicateObjectFlipped(object),
                                shadowVolumeFlags | bufferStatic)) {
        error = "There is not enough memory for the object.";
        return nullptr;
    }
    drawing->shadow->lightIndex = viewLight;
    drawing->shadow->extrusion = farthest / 2 * drawing->radius;

    const ImageBuffer ground = MakeGroundTexture();
    CreateTexture(device, objectTexture, texture.width, texture.height, texture.pixels,
                  texture.width, texture.height, textureMipmaps);
    CreateTexture(device, groundTexture, ground.width, ground.height, ground.pixels, ground.width,
                  ground.height, textureMipmaps);
    return drawing;
}

void DrawObjectView(RenderDevice& device, const ObjectDrawing& drawing, const ObjectView& view) {
    ClearTarget(device, 0.13f, 0.14f, 0.17f, 1);
    SetCamera(device, drawing, view);
    SetLight(device, viewLight, drawing.centre + Vec3{-8, -16, -10} * drawing.radius, 1, 1, 1, 1,
             farthest * drawing.radius);
    SetAmbientColor(device, 0.4f, 0.4f, 0.4f);
    SetRenderState(device, renderLighting, 1);
    SetRenderState(device, renderSpecular, 0);
    if (view.wireframe) {
        EnableLight(device, viewLight);
        DrawSurfaces(device, drawing, fillWireframe);
    } else {
        DrawWithShadow(device, drawing);
    }
    SetRenderState(device, renderLighting, 0);
}

Object3D MakeSampleObject() {
    Object3D object;
    CreateTorusMesh(object, 1, 0.45f, 64);
    InvertFaceOrientationAndNormals(object);
    // The ring closes without a seam, so its last faces run from the map's end back to its start.
    for (ObjectFace& face : object.faces) {
        const ObjectVertex& first = object.vertices[face.n0];
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
            const float u = vertex.u - std::round(vertex.u - first.u);
            const float v = vertex.v - std::round(vertex.v - first.v);
            face.map[corner] = {u * 12, v * 4};
        }
    }
    SplitVerticesByFaceMaps(object);
    return object;
}

ImageBuffer MakeSampleTexture() {
    constexpr int size = 128;
    constexpr uint8_t colours[2][4] = {{236, 232, 222, 255}, {72, 132, 190, 255}};
    ImageBuffer picture = {.width = size, .height = size};
    for (int y = 0; y < size; y++) {
        for (int x = 0; x < size; x++) {
            const auto& colour = colours[(x < size / 2) == (y < size / 2)];
            picture.pixels.insert(picture.pixels.end(), colour, colour + 4);
        }
    }
    return picture;
}
