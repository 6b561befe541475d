#pragma once

// What stands on the island.

#include <memory>
#include <vector>

#include "engine/animation/skeleton.h"
#include "engine/mesh/object3d.h"

// Around the origin, with the ground at y = 0. The faces look outward.
std::unique_ptr<Object3D> MakeFir(float size);
std::unique_ptr<Object3D> MakeTree(float size);
std::unique_ptr<Object3D> MakeBoulder(float size);
std::unique_ptr<Object3D> MakeTuft(bool hasFlower); // of grass
std::unique_ptr<Object3D> MakeLighthouse();
std::unique_ptr<Object3D> MakeCottage();
std::unique_ptr<Object3D> MakeJetty();
std::unique_ptr<Object3D> MakeFence(int posts);
std::unique_ptr<Object3D> MakePost();    // with a lantern
std::unique_ptr<Object3D> MakeLantern(); // to be carried
std::unique_ptr<Object3D> MakeCrate();
std::unique_ptr<Object3D> MakeBarrel();
std::unique_ptr<Object3D> MakeFlame();

// Who the player is: looks along z. The keys of the skeleton are 0 at rest, then a walk.
constexpr int walkPoses = 8;
struct Figure {
    std::unique_ptr<Object3D> mesh;
    std::unique_ptr<Skeleton> skeleton;
};
Figure MakeKeeper();
