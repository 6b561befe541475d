#include "editor/viewport/face_overlays.h"

#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/ray_tests.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/scene/scene_record.h"

namespace {

void DrawFaces(EditorProgram& program, ObjectRef object, std::span<const int> faces,
               const Vec4& colour) {
    constexpr int bias = 7;
    RenderDevice& device = program.device;
    const int count = static_cast<int>(faces.size());
    const std::shared_ptr<VertexBuffer> buffer =
        count > 0 ? MakeEditorBuffer(device, bufferPosition | bufferColor, 3 * count, count)
                  : nullptr;
    if (buffer == nullptr) {
        return;
    }
    const Object3D& shape = ShownShape(program, object);
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    for (int i = 0; i < count; i++) {
        for (int vertex = 3 * i; const Vec3& corner : FaceCorners(shape, shape.faces[faces[i]])) {
            VertexBufferSetPosition(*buffer, vertex, corner);
            VertexBufferSetColor(*buffer, vertex++, colour.x, colour.y, colour.z, colour.w);
        }
        VertexBufferSetTriangle(*buffer, i, 3 * i, 3 * i + 1, 3 * i + 2);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferUnlockIndices(*buffer);

    const SceneRecord& scene = CurrentScene(program);
    SetWorldMatrix(device, DrawnPlacement(MeshOf(scene, object)));
    SetRenderState(device, renderCull, CullingOf(scene, object));
    SetRenderState(device, renderBlend, blendAlpha);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderDepthBias, bias);
    SetCurrentVertexBuffer(device, buffer.get());
    DrawVertexBuffer(device);
    ResetViewStates(device);
}

void DrawVertexSquares(EditorProgram& program, ObjectRef object, std::span<const int> vertices,
                       ViewIcon square) {
    constexpr float squaresInHeight = 180, towardsEye = 0.1f;
    const Object3D& shape = ShownShape(program, object);
    const Projector project(program.device, DrawnPlacement(MeshOf(CurrentScene(program), object)));
    square.texture = whiteTexture;
    square.side = std::max(
        std::round(static_cast<float>(program.device.screenHeight) / squaresInHeight), 4.0f);
    for (const int vertex : vertices) {
        if (vertex < VertexCount(shape)) {
            DrawViewIcon(program.device, project(Position(shape.vertices[vertex]), towardsEye),
                         square);
        }
    }
    ResetViewStates(program.device);
}

} // namespace

void DrawSelectedFacesOverlay(EditorProgram& program, ObjectRef object) {
    const Object3D& mesh = MeshOf(CurrentScene(program), object);
    const auto isSelected = [&mesh](int face) { return mesh.faces[face].mark != 0; };
    DrawFaces(program, object, SelectNumbers(FaceCount(mesh), isSelected), {1, 1, 0, 0.6f});
}

void DrawBoneInfluenceFaces(EditorProgram& program, int worldObject) {
    const Object3D& mesh = MeshOf(CurrentScene(program), {false, worldObject});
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
    const Object3D& mesh = MeshOf(scene, *object);
    const Object3D& shape = ShownShape(program, *object);
    Mat4 toObject;
    Mat4Inverse(toObject, DrawnPlacement(mesh));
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
    const Mat4 world = DrawnPlacement(MeshOf(CurrentScene(program), object));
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

void DrawVertices(EditorProgram& program, ObjectRef object, std::span<const int> vertices,
                  const Vec3& colour) {
    DrawVertexSquares(program, object, vertices, {.colour = colour});
}

void DrawSelectedVertices(EditorProgram& program, ObjectRef object, const Vec3& colour) {
    const Object3D& mesh = MeshOf(CurrentScene(program), object);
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
