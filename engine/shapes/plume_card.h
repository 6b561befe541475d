#pragma once

#include <memory>

struct Object3D;

// A strand of fur or a feather: a strip that rises over its first third and goes on level, towards
// z. It can be seen from both sides.
std::unique_ptr<Object3D> BuildPlumeCard(float width, float height);
