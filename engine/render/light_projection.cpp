#include "engine/render/light_projection.h"

#include <algorithm>
#include <limits>
#include <map>

#include "engine/mesh/object3d.h"
#include "engine/render/drawing.h"
#include "engine/render/light_volume.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"

namespace {

constexpr int defaultBufferSize = 20000; // vertices, and indices
constexpr int finestGrid = 128;
constexpr float emitterFacing = -0.1f;
constexpr float steepest = 0.9f; // fall of the light, for billboards that stand
constexpr int biasSteps = 4;     // towards the eye, from the faces underneath

// A surface that light falls through, as the light sees it.
struct Caster {
    std::vector<CasterVertex> vertices;
    std::vector<FaceVertices> triangles;
    Vec3 direction; // to its middle
    Vec3 centre;    // of a ball around it
    float radius = 0;
    float facing = 0; // only faces turned more than this against the direction receive it
    float reach = std::numeric_limits<float>::infinity(); // how far before it they may lie
    bool isBillboard = false; // throws nothing onto faces that part of it lies behind
};

struct ProjectedVertex {
    Vec3 position;
    Vec2 map;
    Vec2 faceMap;
};

struct Projection {
    std::vector<ProjectedVertex> vertices;
    std::vector<FaceVertices> triangles;
    std::vector<DrawRange> ranges;
    // Lent to the work on each face.
    std::vector<CasterVertex> polygon, scratch;
    std::vector<int> written; // where the caster's vertices stand among ours; -1: nowhere
};

void FindBall(Caster& caster) {
    Vec3 low = caster.vertices[0].position, high = low;
    for (const CasterVertex& vertex : caster.vertices) {
        const Vec3& p = vertex.position;
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    caster.centre = (low + high) * 0.5f;
    caster.radius = Vec3Length(high - low) * 0.5f;
}

// ---- Projecting onto one face

struct ReceivingFace {
    std::array<Vec3, 3> corners; // as the light sees them
    std::array<Vec2, 3> maps;
    Vec3 normal;
};

Vec2 MapAt(const ReceivingFace& face, const Vec3& place) {
    const Vec3 ab = face.corners[1] - face.corners[0];
    const Vec3 ac = face.corners[2] - face.corners[0];
    const Vec3 ap = place - face.corners[0];
    const Vec3 area = Cross(ab, ac);
    const float whole = Vec3LengthSquared(area);
    const float b = Vec3Dot(Cross(ap, ac), area) / whole;
    const float c = Vec3Dot(Cross(ab, ap), area) / whole;
    return face.maps[0] * (1 - b - c) + face.maps[1] * b + face.maps[2] * c;
}

void ProjectCasterOntoFace(Projection& projection, const Caster& caster,
                           const ReceivingFace& face) {
    const std::optional<LightVolume> volume = MakeLightVolume(face.corners, face.normal);
    if (!volume || !MayReachBall(*volume, caster.centre, caster.radius)) {
        return;
    }
    if (caster.isBillboard &&
        !std::ranges::all_of(caster.vertices, [&](const CasterVertex& vertex) {
            return IsBeforeFace(*volume, vertex.position);
        })) {
        return;
    }

    // Vertices that no cut made are shared.
    projection.written.assign(caster.vertices.size(), -1);
    const auto write = [&](const CasterVertex& vertex) {
        const int next = static_cast<int>(projection.vertices.size());
        if (vertex.number >= 0) {
            int& written = projection.written[vertex.number];
            if (written >= 0) {
                return written;
            }
            written = next;
        }
        const Vec3 place = ProjectOntoFace(*volume, vertex.position);
        projection.vertices.push_back({place, vertex.map, MapAt(face, place)});
        return next;
    };
    const auto isInReach = [&](const CasterVertex* vertex) {
        return Vec3Length(vertex->position) -
                   Vec3Length(ProjectOntoFace(*volume, vertex->position)) <
               caster.reach;
    };
    std::vector<CasterVertex>& polygon = projection.polygon;
    for (const auto& [a, b, c] : caster.triangles) {
        polygon.assign({caster.vertices[a], caster.vertices[b], caster.vertices[c]});
        CutToVolume(polygon, *volume, projection.scratch);
        for (size_t i = 2; i < polygon.size(); i++) {
            const std::array piece = {&polygon[0], &polygon[i - 1], &polygon[i]};
            if (std::ranges::all_of(piece, isInReach)) {
                FaceVertices corners = {write(*piece[0]), write(*piece[1]), write(*piece[2])};
                // Seen from where the face is seen, whichever way the caster is turned.
                const auto place = [&](int i) { return projection.vertices[corners[i]].position; };
                if (Vec3Dot(Cross(place(2) - place(0), place(1) - place(0)), face.normal) < 0) {
                    std::swap(corners[1], corners[2]);
                }
                projection.triangles.push_back(corners);
            }
        }
    }
}

// ---- Projecting onto an object

// Faces by texture, in the order in which textures first come.
std::vector<std::vector<int>> GroupReceivingFaces(const Object3D& receiver, const Caster& caster) {
    std::vector<std::vector<int>> groups;
    std::map<int, size_t> groupOf;
    for (int i = 0; i < FaceCount(receiver); i++) {
        const ObjectFace& face = receiver.faces[i];
        if (Vec3Dot(face.calcNormal, caster.direction) < caster.facing) {
            const size_t group = groupOf.try_emplace(face.nt, groups.size()).first->second;
            groups.resize(std::max(groups.size(), group + 1));
            groups[group].push_back(i);
        }
    }
    return groups;
}

// The ranges count from the projection's own first triangle and vertex.
void ProjectCaster(Projection& projection, const Caster& caster, const Vec3& light,
                   const Object3D& receiver) {
    if (receiver.vertices.empty()) {
        return;
    }
    const PackedArray<FaceVertices> corners = DrawnCorners(receiver);
    for (const std::vector<int>& group : GroupReceivingFaces(receiver, caster)) {
        DrawRange range;
        range.indexStart = 3 * static_cast<int>(projection.triangles.size());
        range.vertexStart = static_cast<int>(projection.vertices.size());
        range.texture = receiver.faces[group[0]].nt;
        for (const int number : group) {
            ReceivingFace face;
            face.normal = receiver.faces[number].calcNormal;
            for (int corner = 0; corner < 3; corner++) {
                const ObjectVertex& vertex = receiver.vertices[corners[number][corner]];
                face.corners[corner] = vertex.calcPosition - light;
                face.maps[corner] = {vertex.u, vertex.v};
            }
            ProjectCasterOntoFace(projection, caster, face);
        }
        range.indexEnd = 3 * static_cast<int>(projection.triangles.size());
        range.vertexEnd = static_cast<int>(projection.vertices.size());
        if (range.indexEnd > range.indexStart) {
            projection.ranges.push_back(range);
        }
    }
}

// ---- The projection buffer

void AppendProjection(VertexBuffer& buffer, const Projection& projection, const Vec3& light,
                      bool withFaceMap) {
    const int firstVertex = buffer.drawVertexCount;
    const int firstTriangle = buffer.drawIndexCount / 3;
    const int vertexCount = firstVertex + static_cast<int>(projection.vertices.size());
    const int triangleCount = firstTriangle + static_cast<int>(projection.triangles.size());
    if (!VertexBufferGrow(buffer, vertexCount, 3 * triangleCount)) {
        return;
    }
    VertexBufferLock(buffer);
    VertexBufferCreateIndexResource(buffer);
    for (int i = firstVertex; i < vertexCount; i++) {
        const ProjectedVertex& vertex = projection.vertices[i - firstVertex];
        const Vec2 map = withFaceMap ? vertex.faceMap : vertex.map;
        VertexBufferSetPosition(buffer, i, vertex.position + light);
        VertexBufferSetColorRGB(buffer, i, 1, 1, 1);
        VertexBufferSetUV(buffer, i, map.x, map.y);
        if (withFaceMap) {
            VertexBufferSetUV2(buffer, i, vertex.map.x, vertex.map.y);
        }
    }
    for (int i = firstTriangle; i < triangleCount; i++) {
        const auto [a, b, c] = projection.triangles[i - firstTriangle];
        VertexBufferSetTriangle(buffer, i, firstVertex + a, firstVertex + b, firstVertex + c);
    }
    VertexBufferUnlock(buffer);
    VertexBufferUnlockIndices(buffer);
    for (DrawRange range : projection.ranges) {
        range.indexStart += 3 * firstTriangle;
        range.indexEnd += 3 * firstTriangle;
        range.vertexStart += firstVertex;
        range.vertexEnd += firstVertex;
        buffer.drawRanges.push_back(range);
    }
    buffer.drawVertexCount = vertexCount;
    buffer.drawIndexCount = 3 * triangleCount;
}

void ThrowOntoReceiver(RenderDevice& device, const Caster& caster, const Vec3& light,
                       const Object3D& receiver, int flags) {
    VertexBuffer& buffer = *device.lightProjection.projectionBuffer;
    if (flags & projectAfresh) {
        buffer.drawRanges.clear();
        buffer.drawVertexCount = buffer.drawIndexCount = 0;
    }
    Projection projection;
    ProjectCaster(projection, caster, light, receiver);
    SetWorldMatrix(device, Mat4());
    if (projection.triangles.empty()) {
        return;
    }

    const bool withFaceMap = flags & projectWithFaceMap;
    const bool isDrawn = GetRenderState(device, cachedProjections) != 0;
    const int casterTexture = device.selection.textureStages[0];
    for (DrawRange& range : projection.ranges) {
        range.texture = withFaceMap ? range.texture : casterTexture;
        range.texture2 = casterTexture;
        range.lightmap = -1;
    }
    if (caster.isBillboard && !withFaceMap) {
        // Shadows with the plant's own picture are kept as one, which is blended.
        DrawRange all = projection.ranges[0];
        all.indexEnd = projection.ranges.back().indexEnd;
        all.vertexEnd = projection.ranges.back().vertexEnd;
        all.texture2 = 0;
        all.blendGroup = 1;
        projection.ranges.assign(isDrawn ? 0 : 1, all);
    }
    AppendProjection(buffer, projection, light, withFaceMap);
    if (isDrawn) {
        SetCurrentVertexBuffer(device, &buffer);
        SetRenderState(device, renderDepthBias, biasSteps);
        DrawVertexBuffer(device);
        SetRenderState(device, renderDepthBias, 0);
    }
}

bool CanProject(const RenderDevice& device, int light) {
    return device.batch2D.output2DEnabled && device.lightProjection.projectionBuffer != nullptr &&
           light >= 0 && light < deviceLightCount;
}

} // namespace

void CreateLightProjection(RenderDevice& device) {
    const auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = bufferPosition | bufferColor | bufferMap | bufferVertexMaps;
    if (VertexBufferAllocate(*buffer, defaultBufferSize, defaultBufferSize)) {
        buffer->drawVertexCount = buffer->drawIndexCount = 0;
        device.lightProjection = {buffer};
    }
}

void ProjectEmitterOntoReceiver(RenderDevice& device, int light, const Object3D& emitter,
                                const Object3D& receiver, int flags) {
    if (!CanProject(device, light) || emitter.vertices.empty()) {
        return;
    }
    const Vec3 place = device.lights[light].position;
    Caster caster;
    caster.facing = emitterFacing;
    caster.direction = Vec3{emitter.x, emitter.y, emitter.z} - place;
    Vec3Normalize(caster.direction);
    for (int i = 0; i < VertexCount(emitter); i++) {
        const ObjectVertex& vertex = emitter.vertices[i];
        caster.vertices.push_back({vertex.calcPosition - place, {vertex.u, vertex.v}, i});
    }
    const PackedArray<FaceVertices> corners = DrawnCorners(emitter);
    caster.triangles.assign(corners.begin(), corners.end());
    FindBall(caster);
    ThrowOntoReceiver(device, caster, place, receiver, flags);
}

void ProjectBillboardOntoReceiver(RenderDevice& device, int light, const Vec3& centre,
                                  float halfHeight, float halfWidth, const Object3D& receiver,
                                  int steps, int flags) {
    if (!CanProject(device, light)) {
        return;
    }
    const Vec3 place = device.lights[light].position;
    Caster caster;
    caster.isBillboard = true;
    caster.reach = std::hypot(halfHeight, halfWidth);
    const Vec3 middle = centre - place;
    caster.direction = middle;
    Vec3Normalize(caster.direction);

    // A corner, and what leads from it to its neighbours.
    Vec3 up, side;
    Vec3PerpendicularBasis(up, caster.direction, 0);
    Vec3PerpendicularBasis(side, caster.direction, 1);
    up *= 2 * halfHeight;
    side *= 2 * halfWidth;
    Vec3 corner = middle - side * 0.5f;
    if (!(flags & projectStanding) || std::fabs(caster.direction.y) > steepest) {
        corner -= up * 0.5f;
    }
    steps = std::clamp(steps, 1, finestGrid);
    for (int j = 0; j <= steps; j++) {
        for (int i = 0; i <= steps; i++) {
            const Vec2 map = {static_cast<float>(i) / static_cast<float>(steps),
                              static_cast<float>(j) / static_cast<float>(steps)};
            const int number = static_cast<int>(caster.vertices.size());
            caster.vertices.push_back({corner + up * map.x + side * map.y, map, number});
            if (i > 0 && j > 0) {
                const int below = number - steps - 1;
                caster.triangles.push_back({below - 1, below, number});
                caster.triangles.push_back({below - 1, number, number - 1});
            }
        }
    }
    FindBall(caster);
    ThrowOntoReceiver(device, caster, place, receiver, flags);
}
