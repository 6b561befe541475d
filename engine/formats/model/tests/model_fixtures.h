#pragma once

// What the tests of all formats share: files in memory, and what is compared of a model.

#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_files.h"
#include "engine/formats/model/polygon_mesh.h"

// Borrows the bytes.
inline ModelSource SourceOf(std::span<const uint8_t> bytes, std::string fileName = "model",
                            std::vector<ModelFile> sideFiles = {}) {
    return {bytes, fileName, [sideFiles](std::string_view name) {
                std::optional<std::vector<uint8_t>> found;
                for (const ModelFile& file : sideFiles) {
                    found = file.name == name ? file.bytes : found;
                }
                return found;
            }};
}

inline ModelFile TextFile(std::string name, std::string_view text) {
    return {name, {text.begin(), text.end()}};
}

// In the system's axes.
struct ModelMeasures {
    int faces = 0;
    double area = 0;
    double volume = 0; // of closed meshes; negative when they are inside out
    Vec3 low = {1e30f, 1e30f, 1e30f}, high = {-1e30f, -1e30f, -1e30f};
    Vec3 mapMoment; // changes when the map lies otherwise on the surface
};

// Where the node's vertices stand in the model; with a key, in this pose of its skeleton.
inline std::vector<Vec3> PlacedVertices(const ModelNode& node, int key = -1) {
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

inline ModelMeasures MeasureModel(const ModelScene& scene, int key = -1) {
    ModelMeasures m;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        Object3D object = TransformedModelObject(*node->object, ModelNodePlacement(*node));
        const std::vector<Vec3> posed = key < 0 ? std::vector<Vec3>() : PlacedVertices(*node, key);
        for (size_t i = 0; i < posed.size(); i++) {
            SetPosition(object.vertices[i], posed[i]);
        }
        for (const ObjectFace& face : object.faces) {
            const auto [a, b, c] = FaceCorners(object, face);
            const Vec3 normal = Cross(c - a, b - a);
            m.faces++;
            m.area += Vec3Length(normal) / 2;
            m.volume += Vec3Dot(normal, a) / 6;
            for (const int corner : FileCorners(face)) {
                const ObjectVertex& v = object.vertices[corner];
                m.low = {std::min(m.low.x, v.x), std::min(m.low.y, v.y), std::min(m.low.z, v.z)};
                m.high = {std::max(m.high.x, v.x), std::max(m.high.y, v.y),
                          std::max(m.high.z, v.z)};
                m.mapMoment += Position(v) * ((v.u + 3 * v.v) * Vec3Length(normal));
            }
        }
    }
    return m;
}

inline void ExpectNear(const Vec3& a, const Vec3& b, float tolerance = 1e-4f) {
    EXPECT_LE(Vec3Length(a - b), tolerance)
        << FormatVec3Plain(a) << " is not " << FormatVec3Plain(b);
}

// Areas and bounds agree but for this share of the expected ones' size.
inline void ExpectSameShape(const ModelMeasures& actual, const ModelMeasures& expected,
                            float tolerance = 1e-4f) {
    const float size = Vec3Length(expected.high - expected.low);
    EXPECT_NEAR(actual.area, expected.area, expected.area * tolerance);
    ExpectNear(actual.low, expected.low, size * tolerance);
    ExpectNear(actual.high, expected.high, size * tolerance);
}

inline void ExpectSameModel(const ModelScene& read, const ModelScene& written,
                            bool withMaps = true) {
    const ModelMeasures a = MeasureModel(read), b = MeasureModel(written);
    EXPECT_EQ(a.faces, b.faces);
    EXPECT_NEAR(a.area, b.area, 1e-3);
    EXPECT_NEAR(a.volume, b.volume, 1e-3);
    ExpectNear(a.low, b.low);
    ExpectNear(a.high, b.high);
    if (withMaps) {
        ExpectNear(a.mapMoment, b.mapMoment, 1e-4f * Vec3Length(b.mapMoment));
    }
}

// No two of its sides are alike, so that every mirroring and turn shows. Its faces have the
// textures 3 and 7.
inline Object3D UnevenTetrahedron() {
    PolygonMesh mesh = {.positions = {{0, 0, 0}, {1, 0, 0}, {0, 2, 0}, {0, 0, 3}},
                        .maps = {{0.1f, 0.2f}, {0.9f, 0.3f}, {0.4f, 0.7f}, {0.25f, 1}},
                        .polygons = {{3, 3}, {3, 3}, {3, 7}, {3, 7}}};
    for (const int corner : {0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3}) {
        mesh.corners.push_back({corner, corner});
    }
    return std::move(BuildPolygonObject(mesh)->object);
}

// Every shortened copy must be refused or read without a crash.
template <typename Read>
void ReadEveryShortenedCopy(std::span<const uint8_t> bytes, Read read) {
    for (size_t size = 0; size < bytes.size(); size++) {
        const std::vector<uint8_t> copy(bytes.begin(), bytes.begin() + size);
        const ModelResult result = read(SourceOf(copy));
        EXPECT_TRUE(!result.Refused() || result.scene.nodes.empty());
    }
}
