#pragma once
// New objects: primitives, copies of the banks and of the replicate, and markers.

#include <array>

#include "engine/edit/core/edit.h"

struct CloudOptions; // engine/shapes
struct GenerateParameters;
struct Object3D;
struct SceneRecord;

constexpr int positiveBallStatus = 666, negativeBallStatus = 667; // of the balls of metaballs
constexpr float newObjectOrbitDistance = 10;

enum class Primitive {
    Cube,
    Cylinder,
    Tunnel,
    Stairs,
    TurningStairs,
    Sphere,
    Grid,
    Prism,
    Arc,
    SphereTriangle,
    Enviro,
    HalfPipe,
    Cone,
    Torus,
    Bank1,
    Bank2,
    Bank3,
    Bank4,
    Replicate,
    PositiveBall,
    NegativeBall
};

struct PrimitiveOptions {
    Primitive kind = Primitive::Cube;
    std::array<float, 7> numbers = {}; // those of its line, in their order
    bool bevelled = false;
    // Some shapes of the menu are mapped or turned otherwise than those of lines, and the camera
    // comes near.
    bool fromMenu = false;
    std::optional<Vec3> position = {}; // nothing: the OperationPlacementPoint
    std::string name = "OBJ";
};

// Beside the current object, as the generate parameters say; the origin without one.
Vec3 OperationPlacementPoint(Edit& edit);
// The same, moved to where the camera looks.
Vec3 GetPrimitivePlacementPoint(Edit& edit);

// What the menu makes of the generate parameters.
PrimitiveOptions PrimitiveOfMenu(Edit& edit, Primitive kind);

// A new world object, which becomes the current one.
Outcome CreatePrimitive(Edit& edit, const PrimitiveOptions& options);

// The same from a random height field. Without a position it stands as for PrimitiveOptions.
Outcome CreateClouds(Edit& edit, const CloudOptions& clouds, std::optional<Vec3> position);

// Faces whose textures name empty slots get texture 0.
void ResetUnloadedTextureNumbers(const SceneRecord& scene, Object3D& mesh);

// The small box of added objects that only mark a place.
std::unique_ptr<Object3D> MarkerMesh();

// Added objects that only mark a place. Without a position the tag stands at the current object.
// The menu chooses it, keywords don't.
Outcome CreateTagObject(Edit& edit, std::optional<Vec3> position, bool fromMenu);
Outcome CreateImpostor(Edit& edit); // an instance of the current added object

// The mesh with its edges cut off and its faces turned as they were. A cloud of points stays.
std::unique_ptr<Object3D> BevelledShape(std::unique_ptr<Object3D> mesh);
