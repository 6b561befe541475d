#include "engine/runtime/physics/object_links.h"

#include <optional>

#include "engine/mesh/object3d.h"
#include "engine/physics/links.h"
#include "engine/physics/world_props.h"
#include "engine/scene/link_tags.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

// ---- Places

// Where the object stood when the scene was made. Games make others, which stand where they are.
ObjectPlace StartOf(const SceneRecord& scene, int object) {
    const auto& tracks = scene.keyframeTrack.addedObjects;
    const bool isKnown = object < std::ssize(tracks) && !scene.addedStates[object].createdInRun;
    return isKnown ? tracks[object].start : PlaceOf(*scene.addedObjects[object]);
}

Mat4 RotationOf(const ObjectPlace& place) {
    Mat4 rotation;
    Mat4RotateEulerDegreesVec(rotation, place.rotation);
    return rotation;
}

Vec3 AnchorAt(const Vec3& point, const ObjectPlace& place) {
    Mat4 back;
    Mat4Inverse(back, RotationOf(place));
    return Transformed(point - place.position, back);
}

Vec3 InSpaceOf(const Vec3& point, const Mat4& place) {
    Mat4 back;
    Mat4Inverse(back, place);
    return Transformed(point, back);
}

// The mean of the listed vertices, where the object stands. Numbers of no vertex don't count, and
// without any left it is the object's own place.
Vec3 MeanVertex(Object3D& object, const ObjectPlace& place, std::string_view list) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
    }
    Vec3 sum;
    int listed = 0;
    while (const std::optional<int> number = TakeInt(list)) {
        if (*number >= 0 && *number < VertexCount(object)) {
            ObjectVertex& vertex = object.vertices[*number];
            sum += vertex.tag == 0 ? Position(vertex) : Vec3();
            vertex.tag = 1;
            listed++;
        }
    }
    if (listed == 0) {
        return place.position;
    }
    return Transformed(sum * (1.0f / listed), RotationOf(place)) + place.position;
}

// ---- One link

struct LinkAnchors {
    Vec3 point; // in the world
    Vec3 ofOwner, ofOther;
    Vec3 axisOfOwner = {1, 0, 0}, axisOfOther = {1, 0, 0};
    float stiffness = 1;
};

// A link like the one that was made first in a new chain, but in the given one.
class LinkMaker {
public:
    LinkMaker(PhysicsWorld& world, LinkChain* chain) : world(world), chain(chain) {}

    PhysicsLink& ToWorld(LinkWord kind, const LinkAnchors& at, Prop& body) const {
        switch (kind) {
            case LinkWord::Pivot:
                return chain ? AppendFixedHingeLink(*chain, at.point, body, at.ofOwner,
                                                    at.axisOfOwner)
                             : NewFixedHingeLink(world, at.point, body, at.ofOwner, at.axisOfOwner);
            case LinkWord::Spring:
                return chain
                           ? AppendFixedSpringLink(*chain, at.point, body, at.ofOwner, at.stiffness)
                           : NewFixedSpringLink(world, at.point, body, at.ofOwner, at.stiffness);
            default:
                return chain ? AppendFixedLink(*chain, at.point, body, at.ofOwner)
                             : NewFixedLink(world, at.point, body, at.ofOwner);
        }
    }

    PhysicsLink& ToObject(LinkWord kind, const LinkAnchors& at, Prop& body, Prop& other) const {
        switch (kind) {
            case LinkWord::Pivot:
                return chain ? AppendHingeLink(*chain, body, other, at.ofOwner, at.ofOther,
                                               at.axisOfOwner, at.axisOfOther)
                             : NewHingeLink(world, body, other, at.ofOwner, at.ofOther,
                                            at.axisOfOwner, at.axisOfOther);
            case LinkWord::Spring:
                return chain ? AppendSpringLink(*chain, body, other, at.ofOwner, at.ofOther,
                                                at.stiffness)
                             : NewSpringLink(world, body, other, at.ofOwner, at.ofOther,
                                             at.stiffness);
            case LinkWord::Ball:
                return chain ? AppendPointLink(*chain, body, other, at.ofOwner, at.ofOther)
                             : NewPointLink(world, body, other, at.ofOwner, at.ofOther);
            default:
                return chain ? AppendJointLink(*chain, body, other, at.ofOwner, at.ofOther)
                             : NewJointLink(world, body, other, at.ofOwner, at.ofOther);
        }
    }

private:
    PhysicsWorld& world;
    LinkChain* chain; // null: a new one
};

// The chain of the handle, if it still is one of this environment.
LinkChain* ChainIn(const std::shared_ptr<PhysicsEnvironment>& environment,
                   const ChainHandle& handle) {
    return handle.environment.lock() == environment ? FindChain(handle) : nullptr;
}

struct LinksText {
    SceneRecord& scene;
    ScenePhysics& physics;
    std::shared_ptr<PhysicsEnvironment> environment;
    int owner;
    LinksMerge& merge;
    const LinksTextOptions& options;

    LinksTextResult MakeLink(const LinkTag& tag) const;
};

LinksTextResult LinksText::MakeLink(const LinkTag& tag) const {
    const int other = tag.toObject ? tag.object : owner;
    if (tag.toObject && !IsAddedObject(scene, other)) {
        return LinksTextResult::NoSuchObject;
    }
    Prop* body = BodyToLink(scene, *environment, owner);
    Prop* otherBody = BodyToLink(scene, *environment, other);
    if (body == nullptr || otherBody == nullptr || (tag.toObject && other == owner)) {
        return LinksTextResult::NoBody;
    }

    // Where it acts.
    const ObjectPlace place = StartOf(scene, owner), otherPlace = StartOf(scene, other);
    LinkAnchors at = {.point = place.position, .stiffness = tag.stiffness};
    if (tag.point == LinkPoint::Coordinates) {
        at.point = *tag.coordinates;
    } else if (tag.point == LinkPoint::Middle) {
        at.point = (place.position + otherPlace.position) * 0.5f;
    } else if (tag.point == LinkPoint::Vertices) {
        at.point = MeanVertex(MeshOf(scene, {true, owner}), place, tag.points);
    }
    at.ofOwner = AnchorAt(at.point, place);
    at.ofOther = AnchorAt(at.point, otherPlace);

    // What it is.
    at.axisOfOwner = at.axisOfOther = tag.axis.value_or(Vec3{1, 0, 0});
    if (tag.word == LinkWord::Pivot && !tag.turnsAxis) { // it stands in the world
        at.axisOfOwner = AnchorAt(place.position + at.axisOfOwner, place);
        at.axisOfOther = AnchorAt(otherPlace.position + at.axisOfOther, otherPlace);
    }
    LinkWord kind = tag.word;
    if (kind == LinkWord::Link && options.mode == LinksTextMode::Spring &&
        (tag.toObject || !merge.linksMergeOpen)) {
        constexpr float ofWorldSprings = 2.5f;
        kind = LinkWord::Spring;
        at.stiffness = tag.toObject ? options.stiffness : ofWorldSprings;
    } else if (kind == LinkWord::Link && options.mode == LinksTextMode::Ball && tag.toObject) {
        kind = LinkWord::Pivot;
        at.axisOfOwner = at.axisOfOther = {1, 0, 0};
    }

    ChainHandle& handle = merge.linksMergeOpen ? merge.linksMergeChain
                                               : physics.objectLinks[scene.addedStates[other].id];
    const LinkMaker maker(environment->world, ChainIn(environment, handle));
    const PhysicsLink& link =
        tag.toObject ? maker.ToObject(kind, at, *body, *otherBody) : maker.ToWorld(kind, at, *body);
    handle = HandleOf(environment, *link.chain);
    for (const auto& [linked, number] : {std::pair{body, owner}, std::pair{otherBody, other}}) {
        linked->angularDamping = options.friction;
        linked->linkGroup = number;
    }
    return LinksTextResult::Done;
}

} // namespace

Prop* BodyToLink(const SceneRecord& scene, PhysicsEnvironment& environment, int object) {
    if (!IsAddedObject(scene, object)) {
        return nullptr;
    }
    const std::shared_ptr<Prop>& body = scene.addedStates[object].impostor;
    if (body == nullptr || IsPropInWorld(environment.world, *body)) {
        return body.get();
    }
    if (IsInAnyWorld(*body)) {
        return nullptr;
    }
    AddHolder(environment, body);
    return body.get();
}

LinksTextResult ProcessLinksInScript(SceneRecord& scene, ScenePhysics& physics, int environment,
                                     int owner, std::string_view text, LinksMerge& merge,
                                     const LinksTextOptions& options) {
    const LinksText links = {scene, physics, FindEnvironment(physics, environment),
                             owner, merge,   options};
    size_t position = 0;
    while (const std::optional<std::string_view> line = NextTextLine(text, position)) {
        for (const LinkTag& tag : ReadLinkTags(*line)) {
            if (links.environment == nullptr) {
                return LinksTextResult::NoBody;
            }
            const LinksTextResult result = links.MakeLink(tag);
            if (result != LinksTextResult::Done) {
                return result;
            }
        }
    }
    return LinksTextResult::Done;
}

PhysicsLink& LinkObjects(ScenePhysics& physics,
                         const std::shared_ptr<PhysicsEnvironment>& environment, ObjectId owner,
                         Prop& a, Prop& b, const Vec3& point, const Mat4& placeOfA,
                         const Mat4& placeOfB) {
    ChainHandle& handle = physics.objectLinks[owner];
    const LinkAnchors at = {point, InSpaceOf(point, placeOfA), InSpaceOf(point, placeOfB)};
    PhysicsLink& link = LinkMaker(environment->world, ChainIn(environment, handle))
                            .ToObject(LinkWord::Link, at, a, b);
    handle = HandleOf(environment, *link.chain);
    return link;
}

PhysicsLink& FixObject(ScenePhysics& physics,
                       const std::shared_ptr<PhysicsEnvironment>& environment, ObjectId owner,
                       Prop& body, const Vec3& point, const Mat4& place) {
    ChainHandle& handle = physics.objectLinks[owner];
    const LinkAnchors at = {point, InSpaceOf(point, place)};
    PhysicsLink& link = LinkMaker(environment->world, ChainIn(environment, handle))
                            .ToWorld(LinkWord::Link, at, body);
    handle = HandleOf(environment, *link.chain);
    return link;
}
