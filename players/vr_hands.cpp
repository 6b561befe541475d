#include "players/vr_hands.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "engine/mesh/normals.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"
#include "engine/shapes/mesh_building.h"

namespace {

// Shaded by how much a face looks sideways.
constexpr std::string_view effectText = R"([VERTEXFORMAT]
    MORPH
[DEFINES]
    TEXTURE Tex;
    MATRIX WORLD;
    MATRIX VIEWPROJ;
    VECTOR Interpolant;
    VECTOR AL;
[TECHNIQUE] Model3
[PASS0]
    [POSITION]
        pos = interpolate(iPos,iPos2,Interpolant,WORLD);
        N=normal_interpolate(iNorm,iNorm2,Interpolant,WORLD);
        oPos = pos *4 VIEWPROJ;
    [DIFFUSE]
        s.x = N.x*N.x + N.z*N.z;
        s.x = clamp(s.x,0.5,1.0);
        s.y = s.x * 0.5;
        oDiffuse.rgb = vec3(s.y,s.x,s.x);
        oDiffuse.a = AL.x;
    [SHADER]
        Out = Diffuse;
    [RENDER_STATE]
        ShadeMode Smooth
        Blend True
        SrcBlend SrcAlpha
        DstBlend InvSrcAlpha
        ZBuffer True
        ZBufferWrite True
        Texture[0] Tex
        TextureCoordinate[0] TexCoo0
        Mip[0] Linear
        Mag[0] Linear
        Min[0] Linear
[END]
)";

constexpr int ringVertices = 10;
constexpr float pi = std::numbers::pi_v<float>;

// A row of rings, closed at both ends.
struct Ring {
    Vec3 centre;
    Vec3 across, up; // half axes
};

struct Finger {
    Vec3 root;
    float heading; // away from straight ahead, in radians
    float length;
    float thickness;
    std::array<float, 3> bend; // at each joint, by HandShape
};

constexpr float open = 0.08f, closed = 1.35f;
constexpr Finger fingers[] = {
    {{0.21f, 0, -0.50f}, 0.10f, 0.42f, 0.045f, {open, open, closed}},   // forefinger
    {{0.07f, 0, -0.53f}, 0.03f, 0.47f, 0.047f, {open, closed, closed}}, // middle finger
    {{-0.07f, 0, -0.51f}, -0.04f, 0.43f, 0.044f, {open, closed, closed}},
    {{-0.20f, 0, -0.46f}, -0.14f, 0.34f, 0.038f, {open, closed, closed}},
    {{0.22f, 0.03f, -0.18f}, 0.85f, 0.36f, 0.055f, {0.12f, 0.5f, 0.75f}}, // thumb
};
constexpr int thumb = 4;

std::vector<Ring> PalmRings() {
    struct Slice {
        float z, width, height;
    };
    constexpr Slice slices[] = {{0.06f, 0.02f, 0.01f},  {0.04f, 0.13f, 0.08f},
                                {-0.10f, 0.17f, 0.09f}, {-0.25f, 0.25f, 0.095f},
                                {-0.42f, 0.27f, 0.08f}, {-0.52f, 0.25f, 0.06f},
                                {-0.55f, 0.05f, 0.015f}};
    std::vector<Ring> rings;
    for (const Slice& slice : slices) {
        rings.push_back({{0, 0, slice.z}, {slice.width, 0, 0}, {0, slice.height, 0}});
    }
    return rings;
}

// It bends towards the palm, which is down.
std::vector<Ring> FingerRings(const Finger& finger, HandShape shape, bool isThumb) {
    constexpr float parts[] = {0.45f, 0.30f, 0.25f}; // of its length
    std::vector<Ring> rings;
    Vec3 place = finger.root;
    float bent = 0;
    const Vec3 side = {std::cos(finger.heading), 0, std::sin(finger.heading)};
    const auto add = [&](const Vec3& ahead, float thickness) {
        Vec3 up;
        Vec3Cross(up, ahead, side);
        rings.push_back({place, side * thickness, up * thickness});
    };
    for (int part = 0; part < 3; part++) {
        bent += finger.bend[shape] * (isThumb ? 0.6f : 1);
        const Vec3 ahead = {std::sin(finger.heading) * std::cos(bent), -std::sin(bent),
                            -std::cos(finger.heading) * std::cos(bent)};
        const float thickness = finger.thickness * (1 - 0.1f * static_cast<float>(part));
        add(ahead, thickness);
        place = place + ahead * (finger.length * parts[part]);
        if (part == 2) {
            add(ahead, thickness * 0.85f);
            place = place + ahead * (thickness * 0.6f);
            add(ahead, thickness * 0.2f);
        }
    }
    return rings;
}

std::vector<std::vector<Ring>> HandRings(HandShape shape) {
    std::vector<std::vector<Ring>> parts = {PalmRings()};
    for (int i = 0; i < static_cast<int>(std::size(fingers)); i++) {
        parts.push_back(FingerRings(fingers[i], shape, i == thumb));
    }
    return parts;
}

// The side of the thumb is x > 0 for a left hand seen from above.
std::vector<Vec3> PlaceVertices(HandShape shape, float side) {
    std::vector<Vec3> places;
    for (const std::vector<Ring>& rings : HandRings(shape)) {
        for (const Ring& ring : rings) {
            for (int i = 0; i < ringVertices; i++) {
                const float angle = 2 * pi * static_cast<float>(i) / ringVertices;
                const Vec3 place =
                    ring.centre + ring.across * std::cos(angle) + ring.up * std::sin(angle);
                places.push_back({place.x * side, place.y, place.z});
            }
        }
    }
    return places;
}

} // namespace

void BuildHandMesh(HandMesh& hand, bool isLeft) {
    const float side = isLeft ? 1.0f : -1.0f;
    const std::vector<std::vector<Ring>> parts = HandRings(openHand);
    int vertexCount = 0, faceCount = 0;
    for (const std::vector<Ring>& rings : parts) {
        const auto count = static_cast<int>(rings.size());
        vertexCount += count * ringVertices;
        faceCount += (count - 1) * ringVertices * 2 + 2 * (ringVertices - 2);
    }
    Object3D& mesh = hand.mesh;
    BeginMesh(mesh, vertexCount, faceCount);
    const std::vector<Vec3> places = PlaceVertices(openHand, side);
    for (int i = 0; i < vertexCount; i++) {
        SetMappedVertex(mesh.vertices[i], places[i], {0, 0});
    }

    int first = 0, face = 0;
    const auto setFace = [&](int a, int b, int c) {
        ObjectFace& corners = mesh.faces[face++];
        corners.n0 = a;
        corners.n1 = isLeft ? b : c;
        corners.n2 = isLeft ? c : b;
    };
    std::array<int, 6> tips = {};
    for (size_t part = 0; part < parts.size(); part++) {
        const auto count = static_cast<int>(parts[part].size());
        for (int ring = 0; ring + 1 < count; ring++) {
            for (int i = 0; i < ringVertices; i++) {
                const int a = first + ring * ringVertices + i;
                const int b = first + ring * ringVertices + (i + 1) % ringVertices;
                setFace(a, b, b + ringVertices);
                setFace(a, b + ringVertices, a + ringVertices);
            }
        }
        const int last = first + (count - 1) * ringVertices;
        for (int i = 1; i + 1 < ringVertices; i++) {
            setFace(first, first + i + 1, first + i);
            setFace(last, last + i, last + i + 1);
        }
        tips[part] = last;
        first += count * ringVertices;
    }
    FinishMesh(mesh);
    hand.joints = {tips[1], tips[2], tips[1 + thumb], ringVertices};

    for (const HandShape shape : {openHand, pointingHand, closedHand}) {
        Object3D posed;
        posed.vertices = mesh.vertices;
        posed.faces = mesh.faces;
        const std::vector<Vec3> moved = PlaceVertices(shape, side);
        for (int i = 0; i < vertexCount; i++) {
            SetPosition(posed.vertices[i], moved[i]);
        }
        ComputeVertexNormals(posed);
        VertexKey key;
        for (const ObjectVertex& vertex : posed.vertices) {
            key.vertices.push_back({{vertex.x, vertex.y, vertex.z}, vertex.normal});
        }
        mesh.keys.push_back(std::move(key));
    }
}

void BuildVrHands(VrHands& hands, RenderDevice& device, float size) {
    constexpr int flags = bufferPosition | bufferColor | bufferMap | bufferNormal |
                          bufferVertexMaps | bufferMorph | bufferStatic | bufferSharedVertices |
                          bufferObjectKeys;
    hands.effect = std::make_shared<VertexBuffer>();
    hands.effect->name = "hands";
    VertexBufferSetDevice(*hands.effect, device);
    SetProgramEffect(*hands.effect, effectText);
    for (int i = 0; i < 2; i++) {
        BuildHandMesh(hands.meshes[i], i == 0);
        Object3D& mesh = hands.meshes[i].mesh;
        for (ObjectVertex& vertex : mesh.vertices) {
            SetPosition(vertex, Vec3{vertex.x, vertex.y, vertex.z} * size);
        }
        for (VertexKey& key : mesh.keys) {
            for (KeyVertex& vertex : key.vertices) {
                vertex.position = vertex.position * size;
            }
        }
        hands.buffers[i] = CreateVertexBufferFromObject(device, mesh, flags);
    }
    hands.areBuilt = true;
}

void DrawVrHands(VrHands& hands, RenderDevice& device, const Mat4& view,
                 const std::array<ShownHand, 2>& shown) {
    Flush2DBatch(device);
    SetViewMatrix(device, view);
    SetCurrentEffectBuffer(device, hands.effect.get());
    SetRenderState(device, renderDepth, depthOn);
    // First only their depth, then the hands where they are nearest: so nothing shows through.
    for (const float alpha : {0.0f, 0.6f}) {
        constexpr int towardsViewer = 4;
        SetRenderState(device, renderDepthBias, alpha > 0 ? towardsViewer : 0);
        for (int i = 0; i < 2; i++) {
            VertexBuffer* buffer = hands.buffers[i].get();
            if (buffer == nullptr) {
                continue;
            }
            buffer->firstMorphKey = shown[i].shape;
            buffer->secondMorphKey = openHand;
            buffer->interpolant = 0;
            SetWorldMatrix(device, shown[i].place);
            SetEffectWorld(hands.effect.get(), "WORLD");
            SetEffectViewProj(hands.effect.get(), "VIEWPROJ");
            SetEffectFloat(hands.effect.get(), "Interpolant", 0);
            SetEffectFloat(hands.effect.get(), "AL", alpha);
            SetCurrentVertexBuffer(device, buffer);
            DrawVertexBuffer(device);
        }
    }
    SetRenderState(device, renderDepthBias, 0);
    SetCurrentEffectBuffer(device, nullptr);
    SetCurrentVertexBuffer(device, nullptr);
    ResetWorldMatrix(device);
}
