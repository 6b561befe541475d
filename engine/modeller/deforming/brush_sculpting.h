#pragma once

// Sculpts a mesh with a brush that is dragged over it. What a step costs follows the faces under
// the brush, not those of the mesh.
//
//     SculptSurface surface = MakeSculptSurface(mesh, brush, selection); // until the mesh changes
//     const SculptFootprint footprint = FindFootprint(surface, mesh, brush, touch);
//     std::unique_ptr<Object3D> divided = SculptNodes(surface, mesh, footprint, ...);

#include <span>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/vertex_grid.h"

struct Object3D;

// What the user sets.
struct SculptBrushState {
    float force = 0.02f; // -0.2 to 0.2: how far the middle moves in a sixtieth of a second
    float size = 0.4f;   // 0.05 to 1, of the object's radius
    float slide = 0.05f; // 0 to 0.2: the same along the surface
    float angle = 0;     // degrees: where to
    int symmetry = 0;    // 1 to 3: across x, y or z of the object; 0: off

    int fadeMode = 0;      // of the size during a stroke; 1: linear, 2: square, 3: square root
    int slideFadeMode = 0; // 1: linear, 2: square, 3: inverse, so that it grows
    int fadeFrames = 100, slideFadeFrames = 100;
    int twistScale = 100; // 500ths of a degree in a sixtieth of a second

    bool noNewFaces = false;
    bool joinedFaces = true;   // vertices at the same place stay together, so that seams don't open
    bool withoutEdges = false; // open edges stay
    bool collapse = false;
    bool averageNormal = false; // all vertices move the same way
    bool careBounds = false;    // the force grows with the object
    bool forms = false;         // only the part that the pointer is on, not others beside it
    bool slideMode = false, twist = false, thickness = false; // at most one

    bool useReplicate = false;      // presses the surface against a stamp, instead of all these
    Vec3 stampRotation, stampScale; // Euler degrees; without a scale it does nothing
};

// A picture, of which black moves the surface most and white not at all.
struct BrushShape {
    std::span<const uint8_t> grey;
    int width = 0, height = 0;
};
float SampleBrushShape(const BrushShape& shape, float u, float v); // 0 to 1

enum class SculptSelection { Faces, Vertices, Any }; // Any: only if some faces are selected

// What is looked up in a mesh. A node is a vertex, or with joined faces all vertices at one place.
struct SculptSurface {
    uint64_t stamp = 0; // of the mesh; 0: of none
    bool isJoined = false;
    SculptSelection selection = SculptSelection::Any;
    std::vector<int> nodeOf;
    GroupedNumbers verticesOf, facesOf; // by node
    std::vector<bool> isLocked;         // by node
    PointGrid grid;                     // of the vertices, as they were when it was made
    float drift = 0;                    // the farthest that one may have moved since
    float meanPerimeter = 0, objectRadius = 0;
};
SculptSurface MakeSculptSurface(const Object3D& mesh, const SculptBrushState& brush,
                                SculptSelection selection);
// Whether it still holds for them.
bool IsSurfaceOf(const SculptSurface& surface, const Object3D& mesh, const SculptBrushState& brush,
                 SculptSelection selection);

// Where the brush is, in the object's space.
struct BrushTouch {
    int face = 0;
    Vec3 point, normal;
    float side = 1;             // -1: the object is seen from the back of its faces
    float strokeFrames = 0;     // since the stroke began, in sixtieths of a second
    float frames = 1;           // that this step stands for
    int onlyAxis = -1;          // 0 to 2: vertices move along x, y or z
    bool byFaceNormals = false; // with averageNormal: not away from the object's place
    BrushShape shape;
    const Object3D* stamp = nullptr; // for useReplicate; null: there is none
    Mat4 stampPlacement;             // into the object's space
};

struct SculptedNode {
    int node = 0;
    Vec2 place; // on the brush, from -1 to 1
    // Under the brush itself, under its mirror image, or both.
    bool isTouched = true, isMirrored = false;
};
struct SculptFootprint {
    float radius = 0;
    Vec3 up, side; // of the brush
    std::vector<SculptedNode> nodes;
};
SculptFootprint FindFootprint(const SculptSurface& surface, const Object3D& mesh,
                              const SculptBrushState& brush, const BrushTouch& touch);

// Moves them. Faces that have grown too large for a mesh of this mean perimeter are divided: the
// result then takes the object's place. Null: the mesh itself was changed.
std::unique_ptr<Object3D> SculptNodes(SculptSurface& surface, Object3D& mesh,
                                      const SculptFootprint& footprint,
                                      const SculptBrushState& brush, const BrushTouch& touch,
                                      float meanPerimeter);
