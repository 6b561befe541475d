#include "engine/physics/ground_rims.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/vertex_places.h"
#include "engine/physics/box_corners.h"

namespace {

// ---- Lines through bodies

constexpr WayPart ahead = {0, std::numeric_limits<float>::infinity()};

WayPart PartInBox(const WorldBox& box, const Vec3& from, const Vec3& way, WayPart part) {
    for (int i = 0; i < 3; i++) {
        const float start = Vec3Dot(from - box.centre, box.axes[i]);
        const float length = Vec3Dot(way, box.axes[i]);
        if (length == 0) {
            if (std::abs(start) > box.halfSize[i]) {
                return {1, 0};
            }
            continue;
        }
        const float a = (-box.halfSize[i] - start) / length, b = (box.halfSize[i] - start) / length;
        part.from = std::max(part.from, std::min(a, b));
        part.to = std::min(part.to, std::max(a, b));
    }
    return part;
}

// From where the way is first in the mesh to where it is last. Between are holes: rings fall over
// posts.
WayPart PartInMesh(const WorldMesh& mesh, const Vec3& from, const Vec3& way, WayPart part) {
    WayPart inside = {ahead.to, -ahead.to};
    float next = ahead.to, last = -ahead.to; // faces after the part's beginning, before its end
    float first = 0, atNext = 0, atLast = 0; // slopes; all faces may show their backs
    for (const WorldFace& face : mesh.faces) {
        const float slope = Vec3Dot(face.normal, way);
        const float share = slope != 0 ? -FaceDistance(face, from) / slope : 0;
        if (slope == 0 || !FaceHolds(face, from + way * share, 0)) {
            continue;
        }
        first = share < inside.from ? slope : first;
        inside = {std::min(inside.from, share), std::max(inside.to, share)};
        if (share >= part.from && share < next) {
            next = share;
            atNext = slope;
        }
        if (share <= part.to && share > last) {
            last = share;
            atLast = slope;
        }
    }
    const bool beginsInside = atNext * first < 0;
    const bool endsInside = atLast * first > 0;
    return {std::max(beginsInside ? part.from : next, inside.from),
            std::min(endsInside ? part.to : last, inside.to)};
}

// ---- Bodies on a rim

struct Rim {
    Vec3 from, way;
    Vec3 inward; // over the face
};

Rim RimOf(const WorldFace& face, int edge) {
    const Vec3& from = face.corners[edge];
    Rim rim = {from, face.corners[(edge + 1) % 3] - from, {}};
    rim.inward = Cross(face.normal, rim.way);
    if (Vec3Dot(rim.inward, face.corners[(edge + 2) % 3] - from) < 0) {
        rim.inward = -rim.inward;
    }
    Vec3Normalize(rim.inward);
    return rim;
}

// Of a body, as it reaches over the rims of the tiles that it slides along.
float LittleOf(const Prop& prop) {
    return 0.03f * prop.radius;
}

bool IsBeyond(const Rim& rim, const Vec3& point) {
    return Vec3Dot(point - rim.from, rim.inward) < 0;
}

WayPart PartInProp(const Prop& prop, const WorldBox& box, const WorldFace& face, const Rim& rim,
                   float margin) {
    const WayPart part = PartInBox(box, rim.from, rim.way, {});
    // Where the corners of tiles meet, the edges between their sides end just below the body.
    const float length = Vec3Length(rim.way);
    const float centre = Vec3Dot(box.centre - rim.from, rim.way) / (length * length);
    const bool isEnd = (part.to < 1 && centre < 0) || (part.from > 0 && centre > 1);
    if (part.IsEmpty() || (isEnd && (part.to - part.from) * length < LittleOf(prop))) {
        return {1, 0};
    }
    // What only grazes the side below the rim has a shorter way out than over the face.
    const Vec3 middle = rim.from + rim.way * ((part.from + part.to) / 2);
    const float over = PartInBox(box, middle, rim.inward, ahead).to;
    if (!(PartInBox(box, middle, -face.normal, ahead).to < over) ||
        (over < LittleOf(prop) && IsBeyond(rim, box.centre))) {
        return {1, 0};
    }
    return prop.shapeKind == PropShape::Mesh
               ? PartInMesh(prop.worldMesh, rim.from + face.normal * margin, rim.way, part)
               : part;
}

// How far a body reaches behind the face at both ends of what it holds of a rim, and between them:
// round ones are deepest there.
std::array<float, 3> DepthsAlong(const Prop& prop, const WorldBox& box, const WorldFace& face,
                                 const Rim& rim, const WayPart& part, float margin) {
    // The ends themselves lie on the body's sides.
    const float within = 0.01f * (part.to - part.from);
    const auto depthAt = [&](float share) {
        const Vec3 place = rim.from + rim.way * share;
        float depth = PartInBox(box, place, -face.normal, ahead).to;
        if (prop.shapeKind == PropShape::Mesh) { // round ones reach less deep than their box
            const Vec3 above = place + face.normal * margin;
            depth = std::min(depth, PartInMesh(prop.worldMesh, above, -face.normal, ahead).to);
        }
        return std::max(0.0f, depth);
    };
    return {depthAt(part.from + within), depthAt((part.from + part.to) / 2),
            depthAt(part.to - within)};
}

// From the rim to the middle of a sphere that no face beside the rim holds.
Vec3 WayToSphere(const Prop& prop, const WorldFace& face, const Rim& rim) {
    // Just beside it, tiles of other meshes may go on: the sphere would stumble from one to the
    // next.
    constexpr float nearlyAbove = 0.98f;
    const float share = Vec3Dot(prop.position - rim.from, rim.way) / Vec3LengthSquared(rim.way);
    const Vec3 way = prop.position - (rim.from + rim.way * std::clamp(share, 0.0f, 1.0f));
    const float length = Vec3Length(way), height = Vec3Dot(way, face.normal);
    const bool isHeld = length < prop.radius && height >= 0 && height < nearlyAbove * length &&
                        Vec3Dot(way, rim.inward) <= 0;
    return isHeld ? way : Vec3{};
}

} // namespace

std::vector<uint8_t> FindRims(const Object3D& object, const WorldMesh& mesh) {
    constexpr float sharpBend = 0.7f; // cosine between the faces
    assert(mesh.faces.size() == object.faces.size());
    const std::vector<int> places = FindVertexPlaces(object);
    std::vector<FaceVertices> corners;
    corners.reserve(object.faces.size());
    for (const ObjectFace& face : object.faces) {
        corners.push_back({places[face.n0], places[face.n1], places[face.n2]});
    }
    std::vector<uint8_t> rims(corners.size());
    for (const SharedEdge& edge : FindSharedEdges(corners, VertexCount(object))) {
        const WorldFace& face = mesh.faces[edge.face];
        const bool ends = edge.otherFace < 0;
        if (!ends && (Vec3Dot(face.normal, mesh.faces[edge.otherFace].normal) > sharpBend ||
                      FaceDistance(face, mesh.faces[edge.otherFace].centre) > 0)) {
            continue;
        }
        rims[edge.face] |= 1 << edge.edge;
        if (!ends) { // which runs back
            const FaceVertices& other = corners[edge.otherFace];
            const int start = corners[edge.face][(edge.edge + 1) % 3];
            rims[edge.otherFace] |= 1 << (std::ranges::find(other, start) - other.begin());
        }
    }
    return rims;
}

bool RimsTouchProp(const StaticMeshCollider& collider, int face, const Prop& prop,
                   CollisionMode mode, CollisionWorker& worker) {
    const WorldFace& ground = collider.worldMesh.faces[face];
    const auto append = [&](const Vec3& normal, const Vec3& point, float depth) {
        const ContactPoint contact = {depth, normal, point, ContactKind::StaticMesh,
                                      collider.index};
        const float near = 0.05f * prop.radius;
        if (mode == CollisionMode::Contacts &&
            std::ranges::none_of(worker.contactPoints, [&](const ContactPoint& other) {
                return Coincide(contact, other, near);
            })) {
            worker.contactPoints.push_back(contact);
        }
    };
    const bool isSphere = prop.shapeKind == PropShape::Sphere;
    if (!isSphere && !prop.boundingTree) {
        return false;
    }
    const WorldBox box =
        isSphere ? WorldBox() : PlaceBox(prop, *prop.boundingTree, worker.envelope);
    bool touches = false;
    for (int edge = 0; edge < 3; edge++) {
        if ((collider.rims[face] >> edge & 1) == 0) {
            continue;
        }
        const Rim rim = RimOf(ground, edge);
        if (isSphere) {
            Vec3 normal = WayToSphere(prop, ground, rim);
            const Vec3 point = prop.position - normal;
            const float distance = Vec3Length(normal);
            if (Vec3Normalize(normal) > 0) {
                append(normal, point, prop.radius + worker.envelope - distance);
                touches = true;
            }
        } else {
            const WayPart part = PartInProp(prop, box, ground, rim, worker.envelope);
            if (part.IsEmpty()) {
                continue;
            }
            if (mode == CollisionMode::Test) {
                return true;
            }
            touches = true;
            // Where a tilted body begins to reach in, it may still fall flat.
            constexpr float leastShare = 0.3f;
            const std::array shares = {part.from, (part.from + part.to) / 2, part.to};
            const std::array<float, 3> depths =
                DepthsAlong(prop, box, ground, rim, part, worker.envelope);
            const float deeperEnd = std::max(depths[0], depths[2]);
            const float deepest = std::max(deeperEnd, depths[1]);
            for (int i = 0; i < 3; i++) {
                const bool isNeeded = i != 1 || depths[1] > 1.1f * deeperEnd;
                if (isNeeded && depths[i] >= leastShare * deepest) {
                    append(ground.normal, rim.from + rim.way * shares[i], depths[i]);
                }
            }
        }
    }
    return touches;
}

bool GrazesRim(const StaticMeshCollider& collider, int face, const Prop& prop, const Vec3& middle,
               const Vec3& point) {
    for (int edge = 0; edge < 3; edge++) {
        if (!collider.rims.empty() && (collider.rims[face] >> edge & 1) != 0) {
            const Rim rim = RimOf(collider.worldMesh.faces[face], edge);
            if (Vec3Dot(point - rim.from, rim.inward) < LittleOf(prop) && IsBeyond(rim, middle)) {
                return true;
            }
        }
    }
    return false;
}
