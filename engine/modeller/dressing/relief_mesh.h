#pragma once

// Carves the relief of one object into the surface of another.

#include <memory>
#include <variant>

struct Object3D;

struct ReliefOptions {
    bool keepsMapping = false; // else each flat region takes the whole map
    int scale = 550;           // 0 to 1,000; up to 500 the relief goes inwards
    int grid = 250;            // the larger, the fewer new vertices
    int decal = 0;             // lifts the whole surface
    bool isInward = false;     // the target's faces look into it
};

enum class ReliefProblem { TooManyFaces, TooFineGrid, NoSurface };

// The target's map is cut by a square grid. Each crossing becomes a vertex, as high as the relief
// is at this place of its tile, seen from above. Open borders and the target's own vertices stay.
std::variant<std::unique_ptr<Object3D>, ReliefProblem> AddBankDetails(const Object3D& target,
                                                                      const Object3D& relief,
                                                                      const ReliefOptions& options);
