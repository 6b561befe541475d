#pragma once

// What the 3D view draws objects with while it doesn't show their baked light: textures, shaded by
// the direction of the daylight. Each is made when it is first drawn, and again when its object has
// changed; turning or marking an object only gives its vertices new colours.

#include <memory>

#include "editor/viewport/smooth_lines.h"
#include "engine/scene/object_ref.h"

struct EditorProgram;
struct Object3D;
struct SceneRecord;
struct RenderDevice;
struct VertexBuffer;

// Once in each frame, before the view is drawn: what is calculated of the scene follows the edits,
// and the buffers of objects that are gone are let go.
void SyncSceneObjectsAfterEdit(EditorProgram& program);

// Null: the object has no faces. Also brings ShownShape up to date.
VertexBuffer* ViewBufferOf(EditorProgram& program, ObjectRef object);
// What all instances of an added object are drawn with: it has normals in the place of colours,
// because each of them may be turned in another way.
VertexBuffer* InstanceBufferOf(EditorProgram& program, int source);
// Another one, whose positions and colours the caller writes before each draw.
VertexBuffer* DeformableViewBufferOf(EditorProgram& program, ObjectRef object);
// It is drawn translucent.
bool IsNavigationMesh(const Object3D& mesh);
// In the object's own space, whose size doesn't matter.
Vec3 TowardsLight(const SceneRecord& scene, const Object3D& mesh);
// The brightness of a surface, 0 to 1, that is brightest where its normal points towards the light.
float ShadeOfNormal(const Vec3& normal, const Vec3& towards);
// The object's vertices and faces as they are seen, in its own space: posed, if it has a skeleton.
const Object3D& ShownShape(EditorProgram& program, ObjectRef object);
// Another one whenever that has changed.
uint64_t StampOfShownShape(EditorProgram& program, ObjectRef object);

// For a mesh that is in no table. A ghost is tinted and translucent, and lit as the scene is.
std::shared_ptr<VertexBuffer> MakePreviewBuffer(EditorProgram& program, const Object3D& mesh,
                                                bool isGhost);
// Its light stays where it is when the mesh is drawn turned by so much more about the vertical.
void LightPreview(VertexBuffer& buffer, const Object3D& mesh, float turnDegrees);

// Of objects that are drawn as nothing but their edges.
constexpr LineStyle wireStyle = {.colour = {0.92f, 0.94f, 0.98f}, .alpha = 0.8f};

// For DrawLineBuffer: each edge once, in white. Null: there are none.
std::shared_ptr<VertexBuffer> MakeEdgeLines(RenderDevice& device, const Object3D& shape);
// All edges of its faces, under the device's world matrix.
void DrawObjectWireframe(EditorProgram& program, ObjectRef object,
                         const LineStyle& style = {.colour = {}});
// The same in the colours of the bones that their vertices follow.
void DrawBoneColouredEdges(EditorProgram& program, int worldObject);
// Those of the smoothed version that a world object shows around itself.
void DrawPreviewWireframe(EditorProgram& program, int worldObject);
