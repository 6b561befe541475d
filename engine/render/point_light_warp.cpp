#include "engine/render/point_light_warp.h"

#include <algorithm>
#include <numbers>

#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"

namespace {

constexpr int partCount = 4;
constexpr int downwardFace = 3;
constexpr int patchFlags = bufferPosition | bufferColor | bufferMap | bufferVertexMaps;

constexpr std::string_view effectSource =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 "
    "[DEFINES] TEXTURE Tex; MATRIX PROJ; VECTOR SCALE; VECTOR MAP; VECTOR MAPBASE; VECTOR DECAL; "
    "[TECHNIQUE] Model3 [PASS0] "
    "[POSITION] place = iPos * SCALE; place = place + DECAL; place.w = 1.0; "
    "oPos = place *4 PROJ; "
    "[MAPPING0] map.xy = iTexture0.xy * MAP.xy; oTexture0.xy = MAPBASE.xy + map.xy; "
    "[SHADER] map = coord(Tex0); map.xy = frc(map.xy); Out = sample(0,map.xy); "
    "[RENDER_STATE] Blend False Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";

// ---- The sphere, of four parts whose maps are those of the views

void AddFace(Object3D& object, int part, const std::array<Vec3, 3>& places,
             const std::array<Vec2, 3>& maps) {
    const int first = VertexCount(object);
    for (int i = 0; i < 3; i++) {
        ObjectVertex vertex;
        SetPosition(vertex, places[i]);
        vertex.u = maps[i].x;
        vertex.v = maps[i].y;
        SetVertexColour(vertex, {1, 1, 1, 1});
        object.vertices.push_back(vertex);
    }
    ObjectFace face;
    SetFaceIndices(face, first, first + 1, first + 2);
    face.nt = static_cast<int16_t>(part);
    face.tag = part;
    object.faces.push_back(face);
}

std::unique_ptr<Object3D> MakeSphere() {
    constexpr float side = 0.8660254f;
    constexpr Vec3 top = {0, -1, 0}, left = {-1, 0.5f, 0}, back = {0.5f, 0.5f, side},
                   front = {0.5f, 0.5f, -side};
    constexpr std::array<Vec2, 3> upright = {{{0.5f, 1}, {1, 0}, {0, 0}}};
    auto sphere = std::make_unique<Object3D>();
    AddFace(*sphere, 0, {top, left, back}, upright);
    AddFace(*sphere, 1, {top, back, front}, upright);
    AddFace(*sphere, 2, {top, front, left}, upright);
    AddFace(*sphere, downwardFace, {left, front, back}, {{{0, 0.5f}, {1, 1}, {1, 0}}});
    Vec3 centre;
    CenterObjectOnCentroid(*sphere, centre);
    for (int i = 0; i < 4; i++) {
        sphere = Tesselate(*sphere);
    }
    for (ObjectVertex& vertex : sphere->vertices) {
        Vec3 place = Position(vertex);
        Vec3Normalize(place);
        SetPosition(vertex, place);
    }
    return sphere;
}

// ---- The picture

// Longitude and latitude of a direction of unit length, from 0 to 1.
Vec2 DirectionToSphereUv(const Vec3& direction, float turn) {
    constexpr float pi = std::numbers::pi_v<float>;
    constexpr float tiny = 1e-6f;
    const float latitude = std::abs(direction.y) > 0.999999f ? std::copysign(pi / 2, direction.y)
                                                             : std::asin(direction.y);
    float longitude = std::atan2(direction.z, direction.x);
    if (std::abs(direction.z) < tiny) {
        longitude = direction.x > 0 ? 0 : pi;
    }
    longitude += turn;
    if (longitude < 0) {
        longitude += 2 * pi;
    }
    return {longitude / (2 * pi), latitude / pi + 0.5f};
}

// A face that crosses the picture's side edges lies at both of them.
void AddPictureFaces(Object3D& picture, int part, std::array<Vec2, 3> places,
                     const std::array<Vec2, 3>& maps) {
    const auto add = [&] {
        const auto at = [&places](int i) { return Vec3{places[i].x, places[i].y, 0.5f}; };
        AddFace(picture, part, {at(0), at(1), at(2)}, maps);
    };
    const auto [least, most] = std::minmax({places[0].x, places[1].x, places[2].x});
    if (most - least <= 0.49f || least >= 0.5f || most <= 0.5f) {
        add();
        return;
    }
    for (Vec2& place : places) {
        place.x += place.x < 0.5f ? 1 : 0;
    }
    add();
    for (Vec2& place : places) {
        place.x -= 1;
    }
    add();
}

std::unique_ptr<Object3D> MakePicture() {
    const std::unique_ptr<Object3D> sphere = MakeSphere();
    auto picture = std::make_unique<Object3D>();
    for (const ObjectFace& face : sphere->faces) {
        // This part's map is that of the next corner.
        const float turn = face.nt == downwardFace ? -2.0943952f : 0;
        std::array<Vec2, 3> places, maps;
        for (int i = 0; i < 3; i++) {
            const ObjectVertex& vertex = sphere->vertices[Corner(face, i)];
            places[i] = DirectionToSphereUv(Position(vertex), turn);
            maps[i] = {vertex.u, 1 - vertex.v};
        }
        AddPictureFaces(*picture, face.nt, places, maps);
    }
    return picture;
}

} // namespace

std::shared_ptr<PointLightWarp> CreatePointLightWarp(RenderDevice& device) {
    const auto makeBuffer = [&device] {
        auto buffer = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*buffer, device);
        return buffer;
    };
    auto warp = std::make_shared<PointLightWarp>();
    const std::unique_ptr<Object3D> picture = MakePicture();
    for (int part = 0; part < partCount; part++) {
        warp->patches[part] = makeBuffer();
        if (!FillVertexBufferFaceGroup(*warp->patches[part], *picture, part, patchFlags)) {
            return nullptr;
        }
    }
    warp->effect = makeBuffer();
    warp->effect->name = "point light warp";
    SetProgramEffect(*warp->effect, effectSource);
    return warp;
}
