#include "editor/viewport/object_view.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "engine/mesh/normals.h"
#include "engine/mesh/primitives.h"
#include "platform/shaders/hlsl.h"

namespace {

struct DrawnVertex {
    Vec3 position, normal;
    Vec2 map;
};

struct ObjectConstants {
    Mat4 viewProjection;
    Vec4 eye;
    Vec4 lightDirection; // towards the light
};

constexpr std::string_view shaderText = R"(
cbuffer constants : register(b0) {
    float4x4 viewProjection;
    float4 eye;
    float4 lightDirection;
};
Texture2D picture : register(t0);
SamplerState pictureSampler : register(s0);

struct Corner {
    float4 place : SV_POSITION;
    float3 position : TEXCOORD0;
    float3 normal : TEXCOORD1;
    float2 map : TEXCOORD2;
};

Corner RenderPassVS0(float3 position : POSITION, float3 normal : NORMAL, float2 map : TEXCOORD0) {
    Corner corner;
    corner.place = mul(float4(position, 1), viewProjection);
    corner.position = position;
    corner.normal = normal;
    corner.map = map;
    return corner;
}

float4 RenderPassPS0(Corner corner) : SV_Target {
    float3 normal = normalize(corner.normal);
    float3 toEye = normalize(eye.xyz - corner.position);
    float3 between = normalize(toEye + lightDirection.xyz);
    float light = 0.25 + 0.75 * saturate(dot(normal, lightDirection.xyz));
    float shine = 0.35 * pow(saturate(dot(normal, between)), 40);
    float3 colour = picture.Sample(pictureSampler, corner.map).rgb;
    return float4(colour * light + shine, 1);
}
)";

std::unique_ptr<GpuShader> MakeShader(GpuDevice& gpu, ShaderStage stage, const char* entryPoint,
                                      const std::string& cacheFolder, std::string& error) {
    const CompiledHlsl compiled = CompileHlsl({stage, shaderText, entryPoint}, cacheFolder);
    error = compiled.messages;
    return compiled.spirv.empty() ? nullptr : gpu.CreateShader(compiled.spirv);
}

Mat4 ViewProjection(const GpuTarget& target, const Vec3& eye, const Vec3& direction, float nearest,
                    float farthest) {
    Mat4 view;
    Mat4LookAlong(view, eye, direction, 0);
    // A view of 45 degrees from top to bottom. The world's up is -y, the screen's +y.
    const float scale = 1 / std::tan(22.5f * degreesToRadians);
    const float depth = farthest / (farthest - nearest);
    Mat4 projection;
    projection[0] = scale * static_cast<float>(target.color->height) /
                    static_cast<float>(std::max(1, target.color->width));
    projection[5] = -scale;
    projection[10] = depth;
    projection[11] = 1;
    projection[14] = -nearest * depth;
    projection[15] = 0;
    Mat4 product;
    return Mat4Multiply(product, view, projection);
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

std::unique_ptr<ObjectDrawing> PrepareObjectDrawing(GpuDevice& gpu, const Object3D& object,
                                                    const ImageBuffer& texture,
                                                    const std::string& cacheFolder,
                                                    std::string& error) {
    auto drawing = std::make_unique<ObjectDrawing>();
    drawing->vertexShader =
        MakeShader(gpu, ShaderStage::Vertex, "RenderPassVS0", cacheFolder, error);
    if (!drawing->vertexShader) {
        return nullptr;
    }
    drawing->pixelShader = MakeShader(gpu, ShaderStage::Pixel, "RenderPassPS0", cacheFolder, error);
    if (!drawing->pixelShader) {
        return nullptr;
    }

    // Corners with their own map coordinates.
    std::vector<DrawnVertex> vertices;
    std::vector<uint32_t> indices;
    Vec3 low = {1e30f, 1e30f, 1e30f};
    Vec3 high = -low;
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
            indices.push_back(static_cast<uint32_t>(vertices.size()));
            vertices.push_back({Position(vertex), vertex.normal, face.map[corner]});
            low = {std::min(low.x, vertex.x), std::min(low.y, vertex.y), std::min(low.z, vertex.z)};
            high = {std::max(high.x, vertex.x), std::max(high.y, vertex.y),
                    std::max(high.z, vertex.z)};
        }
    }
    drawing->centre = (low + high) * 0.5f;
    drawing->radius = std::max(1e-6f, Vec3Length(high - low) * 0.5f);
    drawing->indexCount = static_cast<uint32_t>(indices.size());
    drawing->vertices = gpu.CreateBuffer(std::as_bytes(std::span(vertices)));
    drawing->indices = gpu.CreateBuffer(std::as_bytes(std::span(indices)));
    drawing->texture = gpu.CreateTexture(texture.width, texture.height);
    if (!drawing->vertices || !drawing->indices || !drawing->texture ||
        !gpu.UpdateTexture(*drawing->texture, 0, {0, 0, texture.width, texture.height},
                           texture.pixels)) {
        error = "There is not enough graphics memory for the object.";
        return nullptr;
    }
    return drawing;
}

void DrawObjectView(GpuDevice& gpu, GpuTarget& target, const ObjectDrawing& drawing,
                    const ObjectView& view) {
    gpu.Clear(target, {.color = {{0.13f, 0.14f, 0.17f, 1}}, .depth = 1, .stencil = 0});

    const float yaw = view.yawDegrees * degreesToRadians;
    const float pitch = view.pitchDegrees * degreesToRadians;
    const Vec3 away = {std::sin(yaw) * std::cos(pitch), -std::sin(pitch),
                       -std::cos(yaw) * std::cos(pitch)};
    const float distance = view.distance * drawing.radius;
    const Vec3 eye = drawing.centre + away * distance;

    ObjectConstants constants;
    constants.viewProjection =
        ViewProjection(target, eye, -away, std::max(0.05f, view.distance - 1.1f) * drawing.radius,
                       (view.distance + 1.1f) * drawing.radius);
    constants.eye = {eye.x, eye.y, eye.z, 1};
    Vec3 light = {-0.4f, -0.8f, -0.5f};
    Vec3Normalize(light);
    constants.lightDirection = {light.x, light.y, light.z, 0};

    GpuPipelineState state;
    state.vertexShader = drawing.vertexShader.get();
    state.pixelShader = drawing.pixelShader.get();
    state.vertexElements = {
        {VertexSemanticLocation("POSITION"), GpuVertexFormat::Float3, 0,
         offsetof(DrawnVertex, position)},
        {VertexSemanticLocation("NORMAL"), GpuVertexFormat::Float3, 0,
         offsetof(DrawnVertex, normal)},
        {VertexSemanticLocation("TEXCOORD0"), GpuVertexFormat::Float2, 0,
         offsetof(DrawnVertex, map)},
    };
    state.vertexStrides = {sizeof(DrawnVertex), 0};
    state.depthTest = true;
    state.depthWrite = true;
    state.cull = GpuCull::Back;
    state.wireframe = view.wireframe;

    GpuDraw draw;
    draw.target = &target;
    draw.pipeline = gpu.FindPipeline(state);
    draw.vertex.constants = gpu.PushData(std::as_bytes(std::span(&constants, 1)));
    draw.pixel.constants = draw.vertex.constants;
    draw.pixel.textures[0] = drawing.texture.get();
    draw.vertices[0] = {drawing.vertices.get()};
    draw.indices = {drawing.indices.get()};
    draw.count = drawing.indexCount;
    if (draw.pipeline) {
        gpu.Draw(draw);
    }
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
