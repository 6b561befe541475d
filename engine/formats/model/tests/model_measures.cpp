#include "engine/formats/model/tests/model_measures.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/animation/bone_pose.h"

std::vector<Vec3> PlacedVertices(const ModelNode& node, int key) {
    Skeleton skeleton;
    if (key >= 0 && node.skeleton != nullptr) {
        skeleton = *node.skeleton;
        ReadBonesKey(skeleton, key);
        ComputeRestPose(skeleton);
    }
    const Mat4 placement = ModelNodePlacement(node);
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : node.object->vertices) {
        Vec3 place = skeleton.bones.empty() ? Position(vertex) : Vec3();
        for (size_t i = 0; i < vertex.bones.size() && !skeleton.bones.empty(); i++) {
            place += Transformed(Position(vertex), skeleton.boneMatrices.at(vertex.bones[i])) *
                     vertex.weights[i];
        }
        places.push_back(Transformed(place, placement));
    }
    return places;
}

ModelMeasures MeasureModel(const ModelScene& scene, int key) {
    ModelMeasures measures;
    for (const ModelNode& node : scene.nodes) {
        if (node.object == nullptr || node.isAlternative) {
            continue;
        }
        const std::vector<Vec3> places = PlacedVertices(node, key);
        for (const ObjectFace& face : node.object->faces) {
            const Vec3 a = places.at(face.n0), b = places.at(face.n1), c = places.at(face.n2);
            const Vec3 normal = Cross(c - a, b - a);
            measures.faces++;
            measures.area += Vec3Length(normal) / 2;
            measures.volume += Vec3Dot(a, normal) / 6;
            for (const auto axis : {&Vec3::x, &Vec3::y, &Vec3::z}) {
                measures.min.*axis = std::min({measures.min.*axis, a.*axis, b.*axis, c.*axis});
                measures.max.*axis = std::max({measures.max.*axis, a.*axis, b.*axis, c.*axis});
            }
        }
    }
    return measures;
}

void ExpectSameShape(const ModelMeasures& actual, const ModelMeasures& expected, double tolerance) {
    const double size = Vec3Length(expected.max - expected.min);
    EXPECT_NEAR(actual.area, expected.area, expected.area * tolerance);
    ExpectSamePoint(actual.min, expected.min, size * tolerance);
    ExpectSamePoint(actual.max, expected.max, size * tolerance);
}

void ExpectSamePoint(const Vec3& actual, const Vec3& expected, double distance) {
    EXPECT_LE(Vec3Length(actual - expected), distance)
        << actual.x << ' ' << actual.y << ' ' << actual.z << " is not " << expected.x << ' '
        << expected.y << ' ' << expected.z;
}
