#pragma once

// The faces of one mesh that a probe or a ball meets, wherever the mesh stands: the ground of all
// collision functions of scripts. They choose among the hits, which come in the order of the faces.

#include <bitset>
#include <optional>
#include <vector>

#include "engine/mesh/ray_tests.h"

// A mesh as a test finds it. One that keeps its shape has a tree over its faces, which lasts while
// it moves: the probe is taken into its space.
struct ProbedMesh {
    const Object3D* mesh = nullptr;
    std::optional<Mat4> placement; // none: the calculated positions hold
    std::vector<Vec3> positions; // in the world, of a mesh bent for this test: one for each vertex
    std::optional<Mat4> turn;    // of its normals; none: that of the placement
};

using IgnoredTextures = std::bitset<8192>;

// Which faces take part.
struct FaceRules {
    const IgnoredTextures* ignoredTextures = nullptr;
    Vec3 direction;                // that the next rule looks along
    int facing = 0;                // 1: faces that turn to where it comes from, -1: away, 0: any
    bool steepOnly = false;        // walls: nearly upright faces
    bool normalsOfCorners = false; // those stored with the faces don't count
    // Its axes may be farther from the middle of a face than the face's radius by the margin.
    std::optional<Vec3> nearPoint;
    float margin = 0;
    bool heightCounts = true; // else only x and z
};

std::vector<RayHit> FindProbeHits(const ProbedMesh& probed, const Vec3& from, const Vec3& to,
                                  const FaceRules& rules = {});

// Faces on which the centre's foot lies, nearer than the radius. The centre may be so far in front
// of the face, or behind it.
struct BallReach {
    float front = 1, behind = 100;
};
std::vector<RayHit> FindBallHits(const ProbedMesh& probed, const Vec3& centre, float radius,
                                 const BallReach& reach,
                                 const IgnoredTextures* ignoredTextures = nullptr);

// Whether the segment comes into the box or crosses it. Only the first side that parts its ends is
// looked at, so it can miss a box whose corner it cuts off.
bool SegmentHitsBox(const Vec3& min, const Vec3& max, const Vec3& from, const Vec3& to);
