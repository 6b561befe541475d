#include "engine/edit/shaping/ribbons.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/edit/core/posed_copies.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/selecting/face_strips.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// Moves a sample towards the middle of two others, unless its surface looks elsewhere.
void SmoothSample(StripSample& sample, const StripSample& a, const StripSample& b) {
    constexpr float kept = 0.7f;
    const Vec3 normal = (a.normal + b.normal) * 0.5f;
    if (Vec3Dot(normal, sample.normal) > 0) {
        sample.position = sample.position * kept + (a.position + b.position) * ((1 - kept) / 2);
        sample.normal = sample.normal * kept + normal * (1 - kept);
        Vec3Normalize(sample.normal);
    }
}

// Every other sample between its neighbours, then the rest. Open ends stay.
void SmoothStripSamples(std::vector<StripSample>& samples, bool isClosed) {
    constexpr int rounds = 4;
    const int count = static_cast<int>(samples.size());
    for (int pass = 1; pass <= 2 * rounds; pass++) {
        for (int i = pass % 2; i < count; i += 2) {
            const bool isEnd = i == 0 || i == count - 1;
            if (!isEnd || (isClosed && count > 2)) {
                SmoothSample(samples[i], samples[(i + count - 1) % count],
                             samples[(i + 1) % count]);
            }
        }
    }
}

int OpenSides(const ObjectFace& face) {
    return static_cast<int>(std::ranges::count(face.neighbour, -1));
}

// The smoothed middle line, from one end of the strip to the other.
FaceStrip FindMiddleLine(const Object3D& object) {
    const Mesh mesh = DuplicateObject3D(object);
    if (mesh->faces.empty()) {
        return {};
    }
    BuildFaceNeighboursWelded(*mesh);
    // A closed strip has no end: it starts anywhere.
    const auto end = std::ranges::find_if(
        mesh->faces, [](const ObjectFace& face) { return OpenSides(face) == 2; });
    const int start = end == mesh->faces.end() ? 0 : static_cast<int>(end - mesh->faces.begin());
    std::vector<bool> visited(mesh->faces.size());
    FaceStrip strip = WalkFaceStrip(*mesh, start, visited);
    strip.isClosed = strip.isClosed && end == mesh->faces.end();
    SmoothStripSamples(strip.stripSamples, strip.isClosed);

    // Each second one is enough; the last of an open line stays.
    std::vector<StripSample> line;
    for (size_t i = 0; i < strip.stripSamples.size(); i += 2) {
        line.push_back(strip.stripSamples[i]);
    }
    if (!strip.isClosed && strip.stripSamples.size() % 2 == 0 && !strip.stripSamples.empty()) {
        line.push_back(strip.stripSamples.back());
    }
    strip.stripSamples = std::move(line);
    return strip;
}

Vec3 UnitVector(Vec3 v) {
    Vec3Normalize(v);
    return v;
}

// The way through point i, between its neighbours.
template <class PointAt>
Vec3 DirectionAt(int i, int count, bool isClosed, PointAt pointAt) {
    const int before = isClosed ? (i + count - 1) % count : std::max(i - 1, 0);
    const int after = isClosed ? (i + 1) % count : std::min(i + 1, count - 1);
    const Vec3 in = UnitVector(pointAt(i) - pointAt(before));
    const Vec3 out = UnitVector(pointAt(after) - pointAt(i));
    const Vec3 sum = in + out;
    return UnitVector(Vec3LengthSquared(sum) > TINY_EPSILON ? sum : out);
}

void AddFace(Object3D& mesh, std::array<int, 3> corners, std::array<Vec2, 3> map) {
    ObjectFace& face = mesh.faces.emplace_back();
    SetFaceIndices(face, corners[0], corners[1], corners[2]);
    face.map = map;
}

// The directions x and y of the section at each point. They turn no more than the path does.
struct PathFrame {
    Vec3 x, y;
};
std::vector<PathFrame> FramesAlong(std::span<const Vec3> path, bool isClosed) {
    const int count = static_cast<int>(path.size());
    const auto pointAt = [&](int i) { return path[i]; };
    std::vector<PathFrame> frames;
    std::vector<Vec3> directions;
    const auto carry = [](const Vec3& x, const Vec3& direction) {
        return UnitVector(x - direction * Vec3Dot(x, direction));
    };
    for (int i = 0; i < count; i++) {
        const Vec3 direction = DirectionAt(i, count, isClosed, pointAt);
        Vec3 x = i == 0 ? Vec3() : carry(frames.back().x, direction);
        if (Vec3LengthSquared(x) < 0.5f) {
            Mat4 frame;
            Mat4OrientZAlong(frame, {}, direction);
            x = carry({frame[0], frame[1], frame[2]}, direction);
        }
        frames.push_back({x, Cross(direction, x)});
        directions.push_back(direction);
    }
    if (isClosed) {
        // Where the path meets itself the frames have to meet, too.
        const Vec3 arriving = carry(frames.back().x, directions[0]);
        const float twist =
            std::atan2(Vec3Dot(arriving, frames[0].y), Vec3Dot(arriving, frames[0].x));
        for (int i = 0; i < count; i++) {
            const float angle = -twist * static_cast<float>(i) / static_cast<float>(count);
            const PathFrame old = frames[i];
            frames[i].x = old.x * std::cos(angle) + old.y * std::sin(angle);
            frames[i].y = old.y * std::cos(angle) - old.x * std::sin(angle);
        }
    }
    return frames;
}

void AddCap(Object3D& mesh, std::span<const Vec2> section, int firstVertex, bool isLast) {
    Vec2 min = section[0], max = section[0];
    for (const Vec2 p : section) {
        min = {std::min(min.x, p.x), std::min(min.y, p.y)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y)};
    }
    const auto mapOf = [&](int i) {
        return Vec2{max.x > min.x ? (section[i].x - min.x) / (max.x - min.x) : 0,
                    max.y > min.y ? (section[i].y - min.y) / (max.y - min.y) : 0};
    };
    for (int k = 1; k + 1 < static_cast<int>(section.size()); k++) {
        const int second = isLast ? k + 1 : k, third = isLast ? k : k + 1;
        AddFace(mesh, {firstVertex, firstVertex + second, firstVertex + third},
                {mapOf(0), mapOf(second), mapOf(third)});
    }
}

float MeanSegment(std::span<const Vec3> path) {
    float length = 0;
    for (size_t i = 1; i < path.size(); i++) {
        length += Vec3Length(path[i] - path[i - 1]);
    }
    return path.size() > 1 ? length / static_cast<float>(path.size() - 1) : 0;
}

std::vector<Vec2> SectionPoints(SweepSection section, float s) {
    switch (section) {
        case SweepSection::Line:
            return {{0, -s}, {0, s}};
        case SweepSection::Triangle:
            return {{0, -2 * s}, {2 * s, s}, {-2 * s, s}};
        case SweepSection::Quad:
            return {{-s, -s}, {s, -s}, {s, s}, {-s, s}};
        default:
            break;
    }
    const int count = section == SweepSection::Circle8 ? 8 : 16;
    std::vector<Vec2> points;
    for (int k = 0; k < count; k++) {
        const float angle =
            2 * std::numbers::pi_v<float> * static_cast<float>(k) / static_cast<float>(count);
        points.push_back({s * std::cos(angle), s * std::sin(angle)});
    }
    return points;
}

Outcome AddResult(Edit& edit, Mesh mesh) {
    ResetFaceMarks(*mesh);
    mesh->status = exteriorStatus;
    mesh->sceneId = edit.scene.currentGroup;
    mesh->changed = true;
    return AddAddedObject(edit.scene, std::move(mesh)) >= 0 ? Done() : TooManyObjects(true);
}

// Outward, in the pose of a figure.
Mesh SeenStrip(Edit& edit, ObjectRef object) {
    Mesh strip = CopyOuterMesh(edit.scene, object);
    TakePoseOf(edit.scene, object, *strip);
    return strip;
}

} // namespace

std::vector<Vec3> ExtractStripPath(const Object3D& object) {
    const FaceStrip line = FindMiddleLine(object);
    std::vector<Vec3> path;
    for (const StripSample& sample : line.stripSamples) {
        path.push_back(sample.position);
    }
    if (line.isClosed && !path.empty()) {
        path.push_back(path.front());
    }
    return path;
}

std::unique_ptr<Object3D> BuildRibbon(const Object3D& object, float factor) {
    const FaceStrip line = FindMiddleLine(object);
    const int count = static_cast<int>(line.stripSamples.size());
    if (count < 2) {
        return nullptr;
    }
    const float halfWidth = factor * MeanEdgeLength(object);
    Object3D ribbon;
    for (int i = 0; i < count; i++) {
        const StripSample& sample = line.stripSamples[i];
        const Vec3 direction = DirectionAt(i, count, line.isClosed,
                                           [&](int k) { return line.stripSamples[k].position; });
        const Vec3 side = UnitVector(Cross(direction, sample.normal)) * halfWidth;
        for (const float u : {0.f, 1.f}) {
            ObjectVertex& vertex = ribbon.vertices.emplace_back();
            SetPosition(vertex, sample.position + side * (u == 0 ? 1.f : -1.f));
            vertex.u = u;
            vertex.v = static_cast<float>(i) / static_cast<float>(count);
        }
    }
    for (int i = 0; i < (line.isClosed ? count : count - 1); i++) {
        const int here = 2 * i, next = 2 * ((i + 1) % count);
        SetFaceIndices(ribbon.faces.emplace_back(), here, here + 1, next + 1);
        SetFaceIndices(ribbon.faces.emplace_back(), here, next + 1, next);
    }
    ComputeVertexNormals(ribbon);
    // The ribbon looks where the strip does.
    if (Vec3Dot(ribbon.faces[0].normal, line.stripSamples[0].normal) < 0) {
        InvertFaceOrientation(ribbon, true);
    }
    constexpr float weldDistance = 1e-5f, weldMapDistance = 0.001f;
    Mesh welded = MergeCloseVertices(ribbon, weldDistance, weldMapDistance, true);
    if (welded != nullptr) {
        PutObject(*welded, PlaceOf(object));
    }
    return welded;
}

std::unique_ptr<Object3D> SweepShapeAlongPath(std::span<const Vec2> section,
                                              std::span<const Vec3> path) {
    // Points that stand still have no direction.
    std::vector<Vec3> points;
    for (const Vec3& point : path) {
        if (points.empty() || Vec3Length(point - points.back()) > SMALL_EPSILON) {
            points.push_back(point);
        }
    }
    const bool isClosed =
        points.size() > 3 && Vec3Length(points.back() - points.front()) < SMALL_EPSILON;
    if (isClosed) {
        points.pop_back();
    }
    const int rings = static_cast<int>(points.size()), sides = static_cast<int>(section.size());
    if (rings < 2 || sides < 2) {
        return nullptr;
    }

    auto mesh = std::make_unique<Object3D>();
    const std::vector<PathFrame> frames = FramesAlong(points, isClosed);
    for (int i = 0; i < rings; i++) {
        for (const Vec2 p : section) {
            SetPosition(mesh->vertices.emplace_back(),
                        points[i] + frames[i].x * p.x + frames[i].y * p.y);
        }
    }
    const int bands = isClosed ? rings : rings - 1;
    for (int j = 0; j < bands; j++) {
        const int here = j * sides, next = (j + 1) % rings * sides;
        const float u0 = static_cast<float>(j) / static_cast<float>(bands);
        const float u1 = static_cast<float>(j + 1) / static_cast<float>(bands);
        for (int k = 0; k < sides; k++) {
            const int k1 = (k + 1) % sides;
            const float v0 = static_cast<float>(k) / static_cast<float>(sides);
            const float v1 = static_cast<float>(k + 1) / static_cast<float>(sides);
            AddFace(*mesh, {here + k, next + k, next + k1}, {{{u0, v0}, {u1, v0}, {u1, v1}}});
            AddFace(*mesh, {here + k, next + k1, here + k1}, {{{u0, v0}, {u1, v1}, {u0, v1}}});
        }
    }
    if (!isClosed && sides > 2) {
        AddCap(*mesh, section, 0, false);
        AddCap(*mesh, section, (rings - 1) * sides, true);
    }
    ComputeVertexNormals(*mesh);
    ShareVerticesByFaceMaps(*mesh);
    mesh->name = "SHAPEDFIG";
    return mesh;
}

Outcome CreateRibbon(Edit& edit, float factor) {
    const std::vector<ObjectRef> objects = SingleTarget(edit.scene);
    if (objects.empty()) {
        return NothingToDo();
    }
    Mesh ribbon = BuildRibbon(*SeenStrip(edit, objects[0]), factor);
    if (ribbon == nullptr) {
        return Refused("The object is no strip of faces.");
    }
    ribbon->name = "RIBBON";
    return AddResult(edit, std::move(ribbon));
}

Outcome CreateShapeFromStrip(Edit& edit) {
    const std::vector<ObjectRef> objects = SingleTarget(edit.scene);
    if (objects.empty()) {
        return NothingToDo();
    }
    std::vector<Vec3> path = ExtractStripPath(*SeenStrip(edit, objects[0]));
    if (path.empty()) {
        return Refused("The object is no strip of faces.");
    }
    edit.bench.shapePathSelection.assign(path.size(), 0);
    edit.bench.shapePath = std::move(path);
    return Done();
}

Outcome CreateSweptShape(Edit& edit, const SweepOptions& options) {
    const std::vector<Vec3>& path = edit.bench.shapePath;
    const std::vector<Vec2> section =
        SectionPoints(options.section, MeanSegment(path) / 2 * options.scale);
    Mesh shape = SweepShapeAlongPath(section, path);
    if (shape == nullptr) {
        return Refused("The shape path needs two points or more.");
    }
    Outcome outcome = AddResult(edit, std::move(shape));
    if (IsDone(outcome)) {
        edit.scene.addedStates[AddedObjectCount(edit.scene) - 1].selected = true;
    }
    return outcome;
}
