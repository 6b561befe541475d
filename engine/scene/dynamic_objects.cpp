#include "engine/scene/dynamic_objects.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/edge_lists.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float pinnedDepth = 0.1f; // of the object's radius

float RadiusAroundCentroid(const Object3D& object) {
    Vec3 centre;
    ObjectVertexCentroid(object, centre);
    float radiusSquared = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        radiusSquared = std::max(radiusSquared, Vec3LengthSquared(Position(vertex) - centre));
    }
    return std::sqrt(radiusSquared);
}

std::vector<Spring> SpringsOfEdges(const Object3D& object) {
    EdgeTable edges;
    EdgeToggleListInit(edges, 3 * FaceCount(object));
    for (const ObjectFace& face : object.faces) {
        EdgeTableAddUnique(edges, face.n0, face.n1);
        EdgeTableAddUnique(edges, face.n1, face.n2);
        EdgeTableAddUnique(edges, face.n2, face.n0);
    }
    std::vector<Spring> springs;
    for (const MeshEdge& edge : edges.entries) {
        const Vec3 way = Position(object.vertices[edge.a]) - Position(object.vertices[edge.b]);
        springs.push_back({edge.a, edge.b, Vec3Length(way)});
    }
    return springs;
}

} // namespace

void PrepareDynamicWorldObject(SceneRecord& scene, int object) {
    if (!IsWorldObject(scene, object) || scene.worldObjects[object]->vertices.empty()) {
        return;
    }
    Object3D& mesh = *scene.worldObjects[object];
    mesh.status = dynamicStatus;
    TransformObjectVertices(mesh);
    const auto height = [](const ObjectVertex& vertex) { return vertex.calcPosition.y; };
    const float top = height(*std::ranges::min_element(mesh.vertices, {}, height));
    const float radius = ObjectRadius(mesh);

    auto body = std::make_shared<SpringBody>();
    body->baseRadius = RadiusAroundCentroid(mesh);
    for (const ObjectVertex& vertex : mesh.vertices) {
        const float depth = height(vertex) - top;
        body->vertices.push_back({.isPinned = depth < pinnedDepth * radius,
                                  .previousPosition = Position(vertex),
                                  .depth = depth});
    }
    BakeObjectTransform(mesh);
    PutObject(mesh, {});
    body->springs = SpringsOfEdges(mesh);
    scene.worldStates[object].springs = std::move(body);
}
