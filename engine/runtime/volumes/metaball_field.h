#pragma once

// Balls and tubes that melt into one smooth surface. Each source adds its strength, divided by the
// square of its distance, to a field; the surface lies where the field equals the potential. So a
// ball alone has the radius sqrt(strength / potential).
//
//     MetaballField field = {.potential = 1, .cellSize = 0.5f};
//     MetaballAdd(field, {0, 0, 0}, 9);
//     CalculateMetaballs(field); // field.object has the mesh

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "engine/mesh/object3d.h"

struct RenderDevice;
struct VertexBuffer;

constexpr int maximumMetaballSources = 4096; // of each kind

// Sources that subtract have negative strengths.
struct Metaball {
    Vec3 centre;
    float strength = 0;
};
struct MetaballTube {
    Vec3 a, b;
    float strengthA = 0, strengthB = 0;
};

struct MetaballField {
    float potential = 0;
    float cellSize = 0;             // of the grid that the field is sampled on
    int refineSteps = 4;            // that bring a vertex nearer to the potential; 1 with a device
    bool centreOnMean = true;       // the object stands at the mean of its vertices, else at zero
    bool envmap = true;             // its map is that of a picture of the surroundings
    RenderDevice* device = nullptr; // that gets a buffer of the surface; null: none is made

    std::vector<Metaball> balls = {};
    std::vector<MetaballTube> tubes = {};

    // The last result.
    Object3D object = {};
    std::shared_ptr<VertexBuffer> buffer = {}; // null: there is no device, or no surface
};

// False: the field has as many as it can hold.
bool MetaballAdd(MetaballField& field, const Vec3& centre, float strength);
bool MetaballSub(MetaballField& field, const Vec3& centre, float strength);
bool MetaballAddTube(MetaballField& field, const Vec3& a, const Vec3& b, float strengthA,
                     float strengthB);
bool MetaballSubTube(MetaballField& field, const Vec3& a, const Vec3& b, float strengthA,
                     float strengthB);

float EvaluateMetaballField(const MetaballField& field, const Vec3& point);
// Of unit length, towards lower values.
Vec3 MetaballSurfaceNormal(const MetaballField& field, const Vec3& point);

// What the sources may reach. Without a positive potential min lies above max.
struct MetaballBounds {
    Vec3 min, max;
    std::array<int, 3> minCell = {}, maxCell = {};
};
MetaballBounds ComputeMetaballBounds(const MetaballField& field);

// Makes the object, named "Metaballs", anew, on all processors. It is closed; a surface of millions
// of cells is cut short. Returns the number of cells around the bounds, or -1 without any source.
// `goesOn` is asked again and again, on the caller's thread; false: there will be no object.
int CalculateMetaballs(
    MetaballField& field, const std::function<bool()>& goesOn = [] { return true; });
// The sources stay.
void FreeMetaballObject(MetaballField& field);
