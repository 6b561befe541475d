#pragma once

// What collision tests take and give.
//
// Tests of one sub-step run on many threads at once. They read the world, and write only into the
// prop that they are about and the CollisionWorker that they are handed.

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/math/vectors.h"

// Both give the same answer; Contacts also appends contact points.
enum class CollisionMode { Test, Contacts };

enum class ContactKind { Plane = 1, Prop = 2, StaticMesh = 3 };

struct ContactPoint {
    float depth = 0; // how far the body and its margin reach behind the surface; 0: not known
    Vec3 normal;     // of length 1, from the obstacle towards the tested body
    Vec3 point;      // in the world
    ContactKind kind = ContactKind::Prop;
    int other = 0; // number of the prop, plane or static mesh
    // Between the two at this very point, without margins; negative: they overlap. None: not known.
    std::optional<float> gap;
    // The end of the tested body's edge that is behind the surface: all edges from there may have
    // contacts, which say the same. -1: not known.
    int corner = -1;
};

// Whether two contacts of a body with the same obstacle say the same.
inline bool Coincide(const ContactPoint& a, const ContactPoint& b, float near) {
    return Vec3LengthSquared(a.point - b.point) < near * near &&
           Vec3Dot(a.normal, b.normal) > 0.99f;
}

// A contact that a step has answered, for scripts.
struct PhysicsContact {
    enum class Kind : uint8_t { Prop = 1, Plane = 2, StaticMesh = 3 };
    enum Flags : uint8_t { Always = 1, Soft = 4 }; // soft: slower than 0.1, or with a moving prop
    Kind kind = Kind::Prop;
    uint8_t flags = Always;
    Vec3 point;
    int prop = 0;
    int other = 0;         // number of the prop, plane or static mesh
    float normalSpeed = 0; // negative: they approached
};

// A contact of a prop, until the sub-step answers it.
struct FoundContact {
    ContactPoint point;
    int prop = 0;
    bool mutual = false; // the other prop answers it too
};

// The lists of one job after the other, or of a caller outside a step.
struct CollisionWorker {
    float envelope = 0; // a margin around bodies
    std::vector<ContactPoint> contactPoints;
    std::vector<FoundContact> foundContacts;
    std::vector<int> touchedProps; // sleeping props that a job found touched
    std::vector<int> nearFaces;    // scratch of the tests
    std::vector<float> distances;  // likewise
};
