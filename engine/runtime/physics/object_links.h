#pragma once

// Links between the bodies of added objects, one by one and from the lines of a text.
//
//     [4] DLINK (MIDDLE)            joins the object to added object 4, halfway between them
//     SPIVOTY ( 3 7)                lets it turn about y, at the mean of its vertices 3 and 7
//     SSPRING (3.5) XYZ (0 10 0)    hangs it on a spring of this stiffness from a point
//
// S words tie it to the world, D words to another object: LINK, PIVOT with an axis, SPRING, and
// DBALL. Points are a list of vertices, MIDDLE, THIS or, with XYZ, three numbers. REL turns the
// axis of a pivot with the objects. Other lines mean nothing here.

#include <string_view>

#include "engine/runtime/physics/environments.h"

struct SceneRecord;

enum class LinksTextMode { Plain, Ball, Spring }; // what DLINK and SLINK make

struct LinksTextOptions {
    float friction = 0.1f; // share of its turning that a body loses
    LinksTextMode mode = LinksTextMode::Plain;
    float stiffness = 1; // of DLINK in spring mode
};

// While it is open, all links join one chain.
struct LinksMerge {
    bool linksMergeOpen = false;
    ChainHandle linksMergeChain;
};

enum class LinksTextResult { Done, NoSuchObject, NoBody };

// The links of the lines before an error stay.
LinksTextResult ProcessLinksInScript(SceneRecord& scene, ScenePhysics& physics, int environment,
                                     int owner, std::string_view text, LinksMerge& merge,
                                     const LinksTextOptions& options = {});

// Two points of two bodies stay together. The matrices take the bodies to the world. Links of one
// object join the chain that its first one has begun.
PhysicsLink& LinkObjects(ScenePhysics& physics,
                         const std::shared_ptr<PhysicsEnvironment>& environment, ObjectId owner,
                         Prop& a, Prop& b, const Vec3& point, const Mat4& placeOfA,
                         const Mat4& placeOfB);
PhysicsLink& FixObject(ScenePhysics& physics,
                       const std::shared_ptr<PhysicsEnvironment>& environment, ObjectId owner,
                       Prop& body, const Vec3& point, const Mat4& place);

// Null: the object has no body in this environment.
Prop* BodyInEnvironment(const SceneRecord& scene, const PhysicsEnvironment& environment,
                        int object);
