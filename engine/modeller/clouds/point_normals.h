#pragma once

// Normals of clouds, which have no faces to take them from.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

// Of each point the unit normal of the plane through its nearest points, itself among them. Their
// signs are any. Empty: cancelled.
std::vector<Vec3> EstimateNormals(std::span<const Vec3> points, int neighbours,
                                  JobControl* control = nullptr);

// Turns normals round so that those of neighbours agree, along a minimum spanning tree, and that
// they point out of closed and bulging surfaces, and up from land. False: cancelled half-way.
[[nodiscard]] bool TurnNormalsOutward(std::span<const Vec3> points, std::span<Vec3> normals,
                                      JobControl* control = nullptr);

// Both: the normals that a scan without any gets. Empty: cancelled.
std::vector<Vec3> EstimateOutwardNormals(std::span<const Vec3> points,
                                         JobControl* control = nullptr);

// For each point, whether its normal points the other way than most on its surface do, if one goes
// from neighbour to neighbour. Empty: cancelled.
std::vector<uint8_t> FindOpposedNormals(std::span<const Vec3> points, std::span<const Vec3> normals,
                                        JobControl* control = nullptr);
