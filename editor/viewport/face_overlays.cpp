#include "editor/viewport/face_overlays.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/physics/box_corners.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

// Over the surfaces, under the device's world matrix.
void DrawTinted(EditorProgram& program, VertexBuffer& buffer, int culling) {
    constexpr int bias = 7;
    RenderDevice& device = program.device;
    SetRenderState(device, renderCull, culling);
    SetRenderState(device, renderBlend, blendAlpha);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderDepthBias, bias);
    SetCurrentVertexBuffer(device, &buffer);
    DrawVertexBuffer(device);
    ResetViewStates(device);
}

// `cornersOf` gives the corners of each.
template <typename CornersOf>
void DrawTriangles(EditorProgram& program, int count, const Vec4& colour, int culling,
                   CornersOf cornersOf) {
    const std::shared_ptr<VertexBuffer> buffer =
        count > 0 ? MakeEditorBuffer(program.device, bufferPosition | bufferColor, 3 * count, count)
                  : nullptr;
    if (buffer == nullptr) {
        return;
    }
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    for (int i = 0; i < count; i++) {
        for (int vertex = 3 * i; const Vec3& corner : cornersOf(i)) {
            VertexBufferSetPosition(*buffer, vertex, corner);
            VertexBufferSetColor(*buffer, vertex++, colour.x, colour.y, colour.z, colour.w);
        }
        VertexBufferSetTriangle(*buffer, i, 3 * i, 3 * i + 1, 3 * i + 2);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferUnlockIndices(*buffer);
    DrawTinted(program, *buffer, culling);
}

void DrawFaces(EditorProgram& program, ObjectRef object, std::span<const int> faces,
               const Vec4& colour) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& shape = ShownShape(program, object);
    SetWorldMatrix(program.device, StandingPlacement(ObjectOf(scene, object)));
    DrawTriangles(program, static_cast<int>(faces.size()), colour, CullingOf(scene, object),
                  [&](int i) { return FaceCorners(shape, shape.faces[faces[i]]); });
}

// A tab's share: what shows the selected faces, which seldom change from frame to frame.
struct SelectedSurface {
    uint64_t stamp = 0; // of the shape
    std::vector<int> faces;
    std::shared_ptr<VertexBuffer> buffer; // all vertices of the shape, and these faces
};

std::shared_ptr<VertexBuffer> MakeSurfaceBuffer(RenderDevice& device, const Object3D& shape,
                                                const Vec4& colour) {
    std::shared_ptr<VertexBuffer> buffer = MakeEditorBuffer(device, bufferPosition | bufferColor,
                                                            VertexCount(shape), FaceCount(shape));
    if (buffer != nullptr) {
        VertexBufferLock(*buffer);
        ParallelFor(VertexCount(shape), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                VertexBufferSetPosition(*buffer, i, Position(shape.vertices[i]));
                VertexBufferSetColor(*buffer, i, colour.x, colour.y, colour.z, colour.w);
            }
        });
        VertexBufferUnlock(*buffer);
    }
    return buffer;
}

void SetFaces(VertexBuffer& buffer, const Object3D& shape, const std::vector<int>& faces) {
    const int count = static_cast<int>(faces.size());
    VertexBufferCreateIndexResource(buffer);
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = shape.faces[faces[i]];
            VertexBufferSetTriangle(buffer, i, face.n0, face.n1, face.n2);
        }
    });
    VertexBufferUnlockIndices(buffer);
    buffer.drawIndexCount = 3 * count;
}

void DrawVertexSquares(EditorProgram& program, ObjectRef object, std::span<const int> vertices,
                       ViewIcon square) {
    constexpr float squaresInHeight = 180, smallestPoints = 6;
    const float towardsEye = 0.1f * CloseUpScale(CurrentScene(program));
    const Object3D& shape = ShownShape(program, object);
    const Projector project(program.device,
                            StandingPlacement(ObjectOf(CurrentScene(program), object)));
    PackedArray<ScreenPoint> places(vertices.size());
    ParallelFor(static_cast<int>(vertices.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            places[i] = vertices[i] < VertexCount(shape)
                            ? project(Position(shape.vertices[vertices[i]]), towardsEye)
                            : ScreenPoint();
        }
    });
    square.texture = whiteTexture;
    square.side =
        std::max(std::round(static_cast<float>(program.device.screenHeight) / squaresInHeight),
                 smallestPoints * program.layout.pixelsPerPoint); // the corners of boxes cover less
    for (const int i : PointsToMark(places, square.side)) {
        DrawViewIcon(program.device, places[i], square);
    }
    ResetViewStates(program.device);
}

} // namespace

void DrawSelectedFacesOverlay(EditorProgram& program, ObjectRef object) {
    const Object3D& mesh = ObjectOf(CurrentScene(program), object);
    SelectedSurface& shown = CurrentEditor(program).shares.Get<SelectedSurface>();
    std::vector<int> faces =
        SelectNumbers(FaceCount(mesh), [&mesh](int face) { return mesh.faces[face].mark != 0; });
    if (faces.empty()) {
        shown = {};
        return;
    }
    const Object3D& shape = ShownShape(program, object);
    const uint64_t stamp = StampOfShownShape(program, object);
    if (shown.stamp != stamp) {
        shown = {stamp, {}, MakeSurfaceBuffer(program.device, shape, {1, 1, 0, 0.6f})};
    }
    if (shown.buffer == nullptr) {
        return;
    }
    if (shown.faces != faces) {
        SetFaces(*shown.buffer, shape, faces);
        shown.faces = std::move(faces);
    }
    SetWorldMatrix(program.device, StandingPlacement(mesh));
    DrawTinted(program, *shown.buffer, CullingOf(CurrentScene(program), object));
}

void DrawBoneInfluenceFaces(EditorProgram& program, int worldObject) {
    const Object3D& mesh = ObjectOf(CurrentScene(program), {false, worldObject});
    const auto follows = [&mesh, bone = ViewOf(program).currentBoneId](int number) {
        const ObjectFace& face = mesh.faces[number];
        return mesh.vertices[face.n0].bones[0] == bone || mesh.vertices[face.n1].bones[0] == bone ||
               mesh.vertices[face.n2].bones[0] == bone;
    };
    DrawFaces(program, {false, worldObject}, SelectNumbers(FaceCount(mesh), follows),
              {0, 0.4f, 1, 0.3f});
}

void DrawMarkedFacesOverlay(EditorProgram& program, ObjectRef object, std::span<const int> faces) {
    DrawFaces(program, object, faces, {1, 1, 0, 0.3f});
}

std::vector<int> SelectedFacesUnderCursor(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || program.input.panelMouseCapture ||
        program.input.cursorRegion != CursorRegion::Viewport) {
        return {};
    }
    const Object3D& mesh = ObjectOf(scene, *object);
    const Object3D& shape = ShownShape(program, *object);
    Mat4 toObject;
    Mat4Inverse(toObject, StandingPlacement(mesh));
    const PickRay ray = CursorRay(program);
    const Vec3 from = Transformed(ray.eye, toObject), to = Transformed(ray.end, toObject);
    const float side = CullingOf(scene, *object) == cullBack ? 1 : -1;
    std::vector<int> faces;
    for (const FaceMeeting& meeting : FindFacesOnSegment(shape, from, to)) {
        if (mesh.faces[meeting.face].mark != 0 &&
            Vec3Dot(shape.faces[meeting.face].normal, to - from) * side < 0) {
            faces.push_back(meeting.face);
        }
    }
    return faces;
}

void DrawFacesUnderCursor(EditorProgram& program) {
    std::vector<int>& faces = CurrentEditor(program).shares.Get<MetFaces>().faces;
    faces = SelectedFacesUnderCursor(program);
    if (faces.empty()) {
        return;
    }
    const ObjectRef object = *CurrentObject(CurrentScene(program));
    const Object3D& shape = ShownShape(program, object);
    const Mat4 world = StandingPlacement(ObjectOf(CurrentScene(program), object));
    Lines edges;
    for (const int face : faces) {
        const std::array<Vec3, 3> corners = FaceCorners(shape, shape.faces[face]);
        for (int i = 0; i < 3; i++) {
            edges.push_back({Transformed(corners[i], world),
                             Transformed(corners[(i + 1) % 3], world),
                             {.colour = {1, 0, 0}, .width = 1.5f}});
        }
    }
    DrawMarkedFacesOverlay(program, object, faces);
    DrawSceneLines(program, edges, LineDepth::Ignored);
}

void DrawBoxOverlay(EditorProgram& program, ObjectRef object, const BoundingTreeNode& box,
                    const Vec4& colour) {
    constexpr std::array<std::array<int, 4>, 6> sides = {
        {{0, 1, 2, 3}, {4, 5, 6, 7}, {0, 1, 5, 4}, {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}}};
    Mat4 whole;
    const std::array<Vec3, 8> corners = BoxCorners(box, 0, whole);
    SetWorldMatrix(program.device, StandingPlacement(ObjectOf(CurrentScene(program), object)));
    DrawTriangles(program, 2 * static_cast<int>(sides.size()), colour, cullNone, [&](int i) {
        const std::array<int, 4>& side = sides[i / 2];
        return std::array{corners[side[0]], corners[side[1 + i % 2]], corners[side[2 + i % 2]]};
    });
}

void DrawVertices(EditorProgram& program, ObjectRef object, std::span<const int> vertices,
                  const Vec3& colour) {
    DrawVertexSquares(program, object, vertices, {.colour = colour});
}

void DrawSelectedVertices(EditorProgram& program, ObjectRef object, const Vec3& colour) {
    const Object3D& mesh = ObjectOf(CurrentScene(program), object);
    const auto isSelected = [&mesh](int vertex) { return mesh.vertices[vertex].keyFlag != 0; };
    DrawVertexSquares(program, object, SelectNumbers(VertexCount(mesh), isSelected),
                      {.colour = colour});
}

void DrawFaceCreationMarkers(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const ViewportState& view = ViewOf(program);
    std::vector<int> picks = view.facePickList;
    if (view.faceHoverVertex) {
        picks.push_back(*view.faceHoverVertex);
    }
    for (const int pick : picks) {
        if (const auto object = pick >= 0 ? CurrentObject(scene) : SecondObject(scene)) {
            DrawVertexSquares(program, *object, std::array{pick >= 0 ? pick : ~pick},
                              {.colour = {0, 0, 1}, .isAlwaysSeen = true});
        }
    }
}
