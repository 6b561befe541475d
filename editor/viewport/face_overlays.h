#pragma once

// What shows the faces and vertices that are being worked on, over the surface of their object.

#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct BoundingTreeNode;
struct EditorProgram;

void DrawSelectedFacesOverlay(EditorProgram& program, ObjectRef object);
// Those with a corner that follows the view's currentBoneId first.
void DrawBoneInfluenceFaces(EditorProgram& program, int worldObject);
// For the faces that a tool has in mind.
void DrawMarkedFacesOverlay(EditorProgram& program, ObjectRef object, std::span<const int> faces);
// For the mapper: the selected faces of the current object that the pointer is on, and that are
// turned to the eye.
std::vector<int> SelectedFacesUnderCursor(EditorProgram& program);
// A tab's share: those of the last DrawFacesUnderCursor, for what is drawn without the view.
struct MetFaces {
    std::vector<int> faces;
};
void DrawFacesUnderCursor(EditorProgram& program);

// A box in the object's space, translucent.
void DrawBoxOverlay(EditorProgram& program, ObjectRef object, const BoundingTreeNode& box,
                    const Vec4& colour);

void DrawVertices(EditorProgram& program, ObjectRef object, std::span<const int> vertices,
                  const Vec3& colour);
void DrawSelectedVertices(EditorProgram& program, ObjectRef object, const Vec3& colour);
// Those that were picked for a new face, and the one under the pointer.
void DrawFaceCreationMarkers(EditorProgram& program);
