#include "engine/edit/rigging/morph_edits.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "engine/edit/core/workbench.h"
#include "engine/edit/rigging/bone_trees.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/modeller/rigging/morph_bones.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/random_table.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// ---- The poses

Mat4 RandomSwing(RandomCursor& random, int alteration) {
    const int range = std::max(alteration, 2);
    const auto angle = [&] {
        return static_cast<float>(NextTableRandom(random) % (range + 1) - range / 2);
    };
    const float x = angle(), y = angle(), z = angle();
    Mat4 matrix;
    Mat4RotateEulerDegrees(matrix, x, y, z);
    return matrix;
}

Mat4 RandomShift(RandomCursor& random, int alteration) {
    const float reach = static_cast<float>(alteration) * 0.01f;
    const auto angle = [&] {
        return static_cast<float>(NextTableRandom(random) % 1000) * 2 * pi / 1000;
    };
    const float x = std::sin(angle()) * reach;
    const float z = std::sin(angle()) * reach;
    Mat4 matrix;
    Mat4Translate(matrix, x, 0, z * std::cos(angle()));
    return matrix;
}

std::vector<Mat4> RandomPoses(const SwayOptions& options) {
    RandomCursor random;
    std::vector<Mat4> poses(1);
    for (int i = 0; i < options.poseCount; i++) {
        poses.push_back(options.kind == SwayKind::Hazard ? RandomShift(random, options.alteration)
                                                         : RandomSwing(random, options.alteration));
    }
    return poses;
}

// ---- What moves

struct SwayingVertex {
    Vec3 pivot;
    float share = 0; // of the motion
};

struct Heights {
    float smallest = std::numeric_limits<float>::max();
    float largest = std::numeric_limits<float>::lowest();

    void Add(float y) {
        smallest = std::min(smallest, y);
        largest = std::max(largest, y);
    }
    // 1 at the smallest y, 0 at the largest.
    float ShareAt(float y) const {
        return largest > smallest ? 1 - (y - smallest) / (largest - smallest) : 0;
    }
};

std::vector<SwayingVertex> BendWhole(const Object3D& mesh, bool onlySelected, bool unphased) {
    const auto takesPart = [&](const ObjectVertex& vertex) {
        return !onlySelected || vertex.keyFlag != 0;
    };
    Heights heights;
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (takesPart(vertex)) {
            heights.Add(vertex.y);
        }
    }
    std::vector<SwayingVertex> swaying;
    for (const ObjectVertex& vertex : mesh.vertices) {
        float share = takesPart(vertex) ? heights.ShareAt(vertex.y) : 0;
        share *= unphased ? 0.5f + 0.5f * std::sin(pi * vertex.z) * std::sin(vertex.x) : 1;
        share = std::clamp(share, 0.0f, 1.0f);
        swaying.push_back({{}, share * share});
    }
    return swaying;
}

// Connected faces whose normals are less than a right angle from that of the first one.
std::vector<int> TakeLeaf(const Object3D& mesh, const std::vector<FaceNeighbours>& neighbours,
                          int first, std::vector<char>& isTaken) {
    std::vector<int> leaf = {first};
    isTaken[first] = 1;
    for (size_t i = 0; i < leaf.size(); i++) {
        for (const int next : neighbours[leaf[i]]) {
            if (next >= 0 && isTaken[next] == 0 &&
                Vec3Dot(mesh.faces[next].normal, mesh.faces[first].normal) > 0) {
                isTaken[next] = 1;
                leaf.push_back(next);
            }
        }
    }
    return leaf;
}

std::vector<SwayingVertex> SwingLeaves(Object3D& mesh) {
    ComputeNormalsKeepingSeams(mesh);
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(mesh);
    std::vector<SwayingVertex> swaying(mesh.vertices.size());
    std::vector<char> isTaken(mesh.faces.size()), isDone(mesh.vertices.size());
    for (int first = 0; first < FaceCount(mesh); first++) {
        if (isTaken[first] != 0) {
            continue;
        }
        Heights heights;
        Vec3 sum;
        std::vector<int> corners;
        for (const int face : TakeLeaf(mesh, neighbours, first, isTaken)) {
            for (int corner = 0; corner < 3; corner++) {
                corners.push_back(Corner(mesh.faces[face], corner));
                heights.Add(mesh.vertices[corners.back()].y);
                sum += Position(mesh.vertices[corners.back()]);
            }
        }
        sum *= 1 / static_cast<float>(corners.size());
        for (const int vertex : corners) {
            if (isDone[vertex] == 0) {
                const float share = heights.ShareAt(mesh.vertices[vertex].y);
                swaying[vertex] = {{sum.x, heights.largest, sum.z}, share * share * share};
                isDone[vertex] = 1;
            }
        }
    }
    return swaying;
}

// Leaves show the corners of their pictures, without the seam of the next tile.
void SnapMaps(Object3D& mesh) {
    const auto snap = [](float& value) {
        value = value < 0.5f ? 0.01f : value > 0.5f ? 0.99f : value;
    };
    for (ObjectVertex& vertex : mesh.vertices) {
        snap(vertex.u);
        snap(vertex.v);
    }
}

void GiveKeys(Object3D& mesh, const std::vector<Mat4>& poses,
              const std::vector<SwayingVertex>& swaying) {
    for (const Mat4& pose : poses) {
        VertexKey& key = mesh.keys.emplace_back();
        for (int i = 0; i < VertexCount(mesh); i++) {
            const Vec3 place = Position(mesh.vertices[i]);
            const Vec3& pivot = swaying[i].pivot;
            const Vec3 moved = Transformed(place - pivot, pose) + pivot;
            key.vertices.push_back({place + (moved - place) * swaying[i].share, {}});
        }
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
}

} // namespace

Outcome TakeVertexKey(Edit& edit, int key) {
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    if (!object || key < 0 || key >= KeyCount(ObjectOf(edit.scene, *object))) {
        return NothingToDo();
    }
    ApplyAnimationKey(ObjectOf(edit.scene, *object), key);
    SceneObjectState& state = StateOf(edit.scene, *object);
    state.morphKey1 = state.morphKey2 = key;
    state.morphBlend = 0;
    return Done();
}

Outcome StepVertexKey(Edit& edit, int step) {
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    if (!object || ObjectOf(edit.scene, *object).keys.empty()) {
        return Cancelled();
    }
    const int last = KeyCount(ObjectOf(edit.scene, *object)) - 1;
    const int shown = StateOf(edit.scene, *object).morphKey1;
    return TakeVertexKey(edit, std::clamp(shown + step, 0, last));
}

Outcome MakeBonesOfMorph(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    if (!object || object->added || ObjectOf(edit.scene, *object).keys.empty()) {
        return NothingToDo();
    }
    struct Conversion {
        ObjectRef object;
        std::unique_ptr<Object3D> mesh;
        std::unique_ptr<Skeleton> skeleton = nullptr;
    };
    return Later(
        "Convert to bones", Conversion{*object, CopyWholeObject(ObjectOf(edit.scene, *object))},
        [](Conversion& work, JobControl& control) {
            work.skeleton = ConvertMorphToBones(*work.mesh, &control);
        },
        [](Edit& step, Conversion& work) {
            if (work.skeleton == nullptr) {
                return Cancelled();
            }
            Object3D& mesh = ObjectOf(step.scene, work.object);
            for (int i = 0; i < VertexCount(mesh); i++) {
                mesh.vertices[i].bones = work.mesh->vertices[i].bones;
                mesh.vertices[i].weights = work.mesh->vertices[i].weights;
            }
            std::unique_ptr<Skeleton>& tree = step.scene.worldSkeletons[work.object.index];
            (tree == nullptr ? ShowNewTree : ShowTree)(mesh, *work.skeleton);
            tree = std::move(work.skeleton);
            return Done();
        });
}

Outcome MakeSwayKeys(Edit& edit, const SwayOptions& options) {
    const std::vector<Mat4> poses = RandomPoses(options);
    bool isAny = false;
    for (const ObjectRef object : Targets(edit.scene)) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        if (!mesh.keys.empty() || mesh.impostorIndex >= 0 || mesh.vertices.empty()) {
            continue;
        }
        isAny = true;
        SceneObjectState& state = StateOf(edit.scene, object);
        state.morphKey1 = state.morphKey2 = 0;
        state.morphBlend = 0;
        if (options.kind == SwayKind::Hazard) {
            const std::vector<SwayingVertex> swaying = SwingLeaves(mesh);
            SnapMaps(mesh);
            GiveKeys(mesh, poses, swaying);
        } else {
            GiveKeys(mesh, poses,
                     BendWhole(mesh, edit.scene.vertexSelectMode,
                               options.kind == SwayKind::UnphasedWind));
        }
    }
    return isAny ? Done() : NothingToDo();
}
