#pragma once

// What the functions on the physics of a plane work on. Worlds and selection stay from one game to
// the next.

#include "engine/physics/physics_2d.h"
#include "engine/scriptapi/arguments/handlers.h"

struct Selection2D {
    int current2DWorld = 0;
    Body2D* current2DBody = nullptr; // of any world; null: none is selected

    // The default placement: positions that scripts give are turned by the angle and moved.
    Vec2 offset;
    float angle = 0;
};

inline Selection2D& SelectionOf(const ScriptCall& call) {
    return SessionShare<Selection2D>(call);
}
inline Physics2DWorld& World2DOf(const ScriptCall& call) {
    return (*call.session->physics2D)[SelectionOf(call).current2DWorld];
}

// "Parameters not initialized."
inline Body2D* FindBody2D(const ScriptCall& call) {
    Body2D* body = SelectionOf(call).current2DBody;
    if (body == nullptr) {
        call.Fail(notInitialized);
    }
    return body;
}

inline Vec2 Placed2D(const Selection2D& placement, float x, float y) {
    const float c = std::cos(placement.angle), s = std::sin(placement.angle);
    return placement.offset + Vec2{x * c + y * s, y * c - x * s};
}
