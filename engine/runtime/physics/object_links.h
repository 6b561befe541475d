#pragma once

// Links between the bodies of added objects, one by one and from the lines of a text, which
// engine/scene/link_tags.h describes.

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

// One that was taken out of its environment becomes a holder of this one. Null: the object has no
// body, or another environment has it.
Prop* BodyToLink(const SceneRecord& scene, PhysicsEnvironment& environment, int object);
