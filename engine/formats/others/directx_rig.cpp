#include "engine/formats/others/directx_rig.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "engine/animation/posed_vertices.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_takes.h"

namespace {

constexpr int rotationKeys = 0, scaleKeys = 1, placeKeys = 2;
constexpr std::array<size_t, 5> valuesOfKind = {4, 3, 3, 16, 16}; // the last two are matrices
constexpr size_t keyHeader = 2;                                   // before the values

// A skeleton needs room for a root.
constexpr size_t mostBones = maximumBones - 1;

Mat4 MatrixOfNumbers(std::span<const double> numbers) {
    Mat4 matrix;
    for (int i = 0; i < 16; i++) {
        matrix[i] = static_cast<float>(numbers[i]);
    }
    return matrix;
}

// -1: none.
int FindFrame(const XFrameNumbers& numbers, std::string_view name) {
    const auto found = numbers.find(name);
    return found == numbers.end() ? -1 : found->second;
}

// ---- Animations

size_t SizeOfKey(const XCurve& curve) {
    return keyHeader + valuesOfKind[curve.kind];
}
int KeyCount(const XCurve& curve) {
    return static_cast<int>(curve.keys.size() / SizeOfKey(curve));
}
double TimeOf(const XCurve& curve, int key) {
    return curve.keys[key * SizeOfKey(curve)];
}
std::span<const double> ValuesOf(const XCurve& curve, int key) {
    return curve.keys.subspan(key * SizeOfKey(curve) + keyHeader, valuesOfKind[curve.kind]);
}

// No value: it is damaged.
std::optional<XCurve> ReadCurve(const XBlock& block, int frame) {
    XNumbers numbers = {block.numbers};
    XCurve curve = {frame, numbers.Int()};
    if (curve.kind < 0 || curve.kind >= std::ssize(valuesOfKind)) {
        return std::nullopt;
    }
    const int count = numbers.Count(SizeOfKey(curve));
    curve.keys = numbers.Take(count * SizeOfKey(curve));
    for (int key = 0; key < count; key++) {
        if (curve.keys[key * SizeOfKey(curve) + 1] !=
                static_cast<double>(valuesOfKind[curve.kind]) ||
            !std::isfinite(TimeOf(curve, key))) {
            return std::nullopt;
        }
    }
    return count > 0 ? std::optional(curve) : std::nullopt;
}

MatrixParts PartsOfKey(const XCurve& curve, int key) {
    const std::span<const double> values = ValuesOf(curve, key);
    const auto number = [&](int i) { return static_cast<float>(values[i]); };
    MatrixParts parts;
    if (curve.kind == rotationKeys) { // which turn the other way in these files
        parts.rotation = {number(0), -number(1), -number(2), -number(3)};
        QuatNormalize(parts.rotation);
    } else if (curve.kind == scaleKeys) {
        parts.scale = {number(0), number(1), number(2)};
    } else if (curve.kind == placeKeys) {
        parts.translation = {number(0), number(1), number(2)};
    } else {
        parts = DecomposeMatrix(MatrixOfNumbers(values));
    }
    return parts;
}

// Sets what the curve tells of the pose.
void Pose(const XCurve& curve, double time, MatrixParts& pose) {
    int key = 0; // the last that is not after the time
    for (int end = KeyCount(curve); end - key > 1;) {
        const int middle = key + (end - key) / 2;
        (TimeOf(curve, middle) <= time ? key : end) = middle;
    }
    MatrixParts parts = PartsOfKey(curve, key);
    if (const double start = TimeOf(curve, key); key + 1 < KeyCount(curve) && time > start) {
        const MatrixParts next = PartsOfKey(curve, key + 1);
        const auto share = static_cast<float>((time - start) / (TimeOf(curve, key + 1) - start));
        parts.translation += (next.translation - parts.translation) * share;
        parts.scale += (next.scale - parts.scale) * share;
        const Quat from = parts.rotation;
        QuatSlerp(parts.rotation, from, next.rotation, share);
    }
    const bool isMatrix = curve.kind > placeKeys;
    pose.rotation = isMatrix || curve.kind == rotationKeys ? parts.rotation : pose.rotation;
    pose.scale = isMatrix || curve.kind == scaleKeys ? parts.scale : pose.scale;
    pose.translation = isMatrix || curve.kind == placeKeys ? parts.translation : pose.translation;
}

std::vector<Mat4> PosedWorlds(std::span<const XFrame> frames, const XAnimation& animation,
                              double time) {
    std::vector<std::optional<MatrixParts>> poses(frames.size());
    for (const XCurve& curve : animation.curves) {
        std::optional<MatrixParts>& pose = poses[curve.frame];
        pose = pose ? pose : DecomposeMatrix(frames[curve.frame].local);
        Pose(curve, time, *pose);
    }
    std::vector<Mat4> worlds = {frames[0].world};
    for (size_t i = 1; i < frames.size(); i++) {
        const Mat4 local =
            poses[i] ? ComposeMatrix(poses[i]->translation, poses[i]->rotation, poses[i]->scale)
                     : frames[i].local;
        worlds.push_back(local * worlds[frames[i].parent]);
    }
    return worlds;
}

// Many files have curves for frames that stand still.
std::vector<char> FindMovedFrames(size_t count, const XAnimations& animations) {
    std::vector<char> moved(count);
    std::map<std::pair<int, int>, std::span<const double>> firstValues;
    for (const XAnimation& animation : animations.list) {
        for (const XCurve& curve : animation.curves) {
            const std::span<const double> first =
                firstValues.try_emplace({curve.frame, curve.kind}, ValuesOf(curve, 0))
                    .first->second;
            for (int key = 0; key < KeyCount(curve) && !moved[curve.frame]; key++) {
                moved[curve.frame] = !std::ranges::equal(first, ValuesOf(curve, key));
            }
        }
    }
    return moved;
}

// All animations fit into a skeleton, with fewer keys if they must.
std::vector<ModelTake> TakesOf(const XAnimations& animations, size_t frameCount) {
    std::vector<ModelTake> takes;
    int64_t keyCount = 0;
    for (int i = 0; i < std::ssize(animations.list); i++) {
        const XAnimation& animation = animations.list[i];
        double start = INFINITY, end = -INFINITY;
        ModelTake take = {std::string(animation.name), i};
        for (const XCurve& curve : animation.curves) {
            start = std::min(start, TimeOf(curve, 0));
            end = std::max(end, TimeOf(curve, KeyCount(curve) - 1));
            take.longestCurve = std::max(take.longestCurve, KeyCount(curve));
        }
        take.start = static_cast<float>(start / animations.ticksPerSecond);
        take.span = static_cast<float>(std::max(end - start, 0.0) / animations.ticksPerSecond);
        take.poseEffort = static_cast<int64_t>(frameCount + animation.curves.size());
        keyCount += take.longestCurve;
        takes.push_back(take);
    }
    for (ModelTake& take : takes) {
        const int64_t share =
            take.longestCurve * int64_t{boneKeyCount} / std::max(keyCount, int64_t{boneKeyCount});
        take.keyCount = std::max(static_cast<int>(share), 1);
    }
    return takes;
}

// ---- Rests

// Only from the shape in which the skins were bound do all poses come out as in the file. Meshes
// that share frames are brought together by these.
void RestAsBound(std::span<const XFrame> frames, std::span<const XPlacedMesh> meshes,
                 std::vector<Mat4>& rests) {
    std::vector<char> isBound(frames.size());
    for (const XPlacedMesh& mesh : meshes) {
        if (mesh.skin.empty()) {
            continue;
        }
        const auto first = std::ranges::min_element(mesh.skin, {}, [&](const XSkinWeights& skin) {
            return std::pair(!isBound[skin.frame], skin.frame);
        });
        const Mat4 place = first->fromMesh * rests[first->frame];
        for (const XSkinWeights& skin : mesh.skin) {
            if (!isBound[skin.frame]) {
                rests[skin.frame] = InverseOrIdentity(skin.fromMesh) * place;
                isBound[skin.frame] = true;
            }
        }
    }
    for (size_t i = 1; i < frames.size(); i++) {
        if (!isBound[i] && isBound[frames[i].parent]) {
            rests[i] = frames[i].local * rests[frames[i].parent];
            isBound[i] = true;
        }
    }
}

void BindSkin(const XRig& rig, const XPlacedMesh& mesh, PolygonObject& built) {
    Object3D& object = built.object;
    std::vector<std::vector<BoneWeight>> weights(object.vertices.size()); // of each position
    std::vector<Mat4> matrices(rig.frameOfBone.size());                   // of each bone
    for (const XSkinWeights& skin : mesh.skin) {
        const int bone = rig.boneOfFrame[skin.frame];
        matrices[bone] = skin.fromMesh * rig.rests[skin.frame];
        for (size_t i = 0; i < skin.vertices.size(); i++) {
            const double vertex = skin.vertices[i];
            if (vertex >= 0 && vertex < static_cast<double>(weights.size())) {
                weights[static_cast<size_t>(vertex)].push_back(
                    {bone, static_cast<float>(skin.weights[i])});
            }
        }
    }
    const int firstBone = rig.boneOfFrame[mesh.skin[0].frame];
    const std::vector<ObjectVertex> vertices = object.vertices;
    TransformModelObject(object, matrices[firstBone]);
    for (size_t i = 0; i < vertices.size(); i++) {
        ObjectVertex& vertex = object.vertices[i];
        std::vector<BoneWeight>& own = weights[built.sources[i]];
        BindVertex(vertex, own, firstBone);
        // The heaviest stand in front, and are all that the position's other vertices need.
        own.resize(std::min(own.size(), vertex.bones.size()));
        const Mat4 matrix = BlendedBoneMatrix(vertex, matrices);
        SetPosition(vertex, Transformed(Position(vertices[i]), matrix));
        vertex.normal = TransformedNormal(vertices[i].normal, matrix);
    }
}

} // namespace

std::vector<XSkinWeights> ReadXSkin(const XBlock& mesh, const XFrameNumbers& frames,
                                    ModelResult& result) {
    std::vector<XSkinWeights> skin;
    for (const XBlock& block : mesh.blocks) {
        if (block.kind != "SKINWEIGHTS") {
            continue;
        }
        XNumbers numbers = {block.numbers};
        const int count = numbers.Count(2);
        const XSkinWeights weights = {FindFrame(frames, block.text), numbers.Take(count),
                                      numbers.Take(count)};
        const std::span<const double> matrix = numbers.Take(16);
        if (numbers.failed || weights.frame < 0) {
            AddRemark(result, "Weights of bones that the file doesn't have are left out.");
        } else {
            skin.push_back(weights);
            skin.back().fromMesh = MatrixOfNumbers(matrix);
        }
    }
    return skin;
}

XAnimations ReadXAnimations(const XBlock& file, const XFrameNumbers& frames, ModelResult& result) {
    XAnimations animations;
    if (const XBlock* ticks = FindBlock(file, "ANIMTICKSPERSECOND")) {
        const double number = XNumbers{ticks->numbers}.Next();
        animations.ticksPerSecond = number > 0 ? number : animations.ticksPerSecond;
    }
    for (const XBlock& set : file.blocks) {
        if (set.kind != "ANIMATIONSET") {
            continue;
        }
        XAnimation animation = {set.name};
        for (const XBlock& moved : set.blocks) {
            const XBlock* reference = FindBlock(moved, "");
            const int frame = reference == nullptr ? -1 : FindFrame(frames, reference->name);
            for (const XBlock& block : moved.blocks) {
                if (block.kind != "ANIMATIONKEY") {
                    continue;
                }
                const auto curve = frame < 0 ? std::nullopt : ReadCurve(block, frame);
                if (curve) {
                    animation.curves.push_back(*curve);
                } else {
                    AddRemark(result, "Animations that are damaged or move nothing are left out.");
                }
            }
        }
        if (!animation.curves.empty()) {
            animations.list.push_back(std::move(animation));
        }
    }
    return animations;
}

XRig BuildXRig(std::span<const XFrame> frames, std::span<const XPlacedMesh> meshes,
               const XAnimations& animations) {
    std::vector<char> isBone(frames.size()), carries(frames.size());
    for (const XPlacedMesh& mesh : meshes) {
        carries[mesh.frame] = carries[mesh.frame] || mesh.skin.empty();
        for (const XSkinWeights& skin : mesh.skin) {
            isBone[skin.frame] = carries[skin.frame] = true;
        }
    }
    for (size_t i = frames.size() - 1; i > 0; i--) {
        carries[frames[i].parent] = carries[frames[i].parent] || carries[i];
    }
    const std::vector<char> moved = FindMovedFrames(frames.size(), animations);
    XRig rig = {{}, {-1}};
    for (size_t i = 1; i < frames.size(); i++) {
        const int above = rig.boneOfFrame[frames[i].parent];
        isBone[i] = isBone[i] || (moved[i] && carries[i]) || above >= 0;
        rig.boneOfFrame.push_back(above);
        if (isBone[i] && rig.frameOfBone.size() < mostBones) {
            rig.boneOfFrame[i] = static_cast<int>(rig.frameOfBone.size());
            rig.frameOfBone.push_back(static_cast<int>(i));
        } else if (isBone[i]) {
            rig.boneOfFrame[i] = std::max(above, 0);
        }
    }
    for (const XFrame& frame : frames) {
        rig.rests.push_back(frame.world);
    }
    if (!animations.list.empty()) {
        RestAsBound(frames, meshes, rig.rests);
    }
    return rig;
}

Mat4 PlaceOfXMesh(const XRig& rig, const XPlacedMesh& mesh) {
    return mesh.skin.empty() ? rig.rests[mesh.frame]
                             : mesh.skin[0].fromMesh * rig.rests[mesh.skin[0].frame];
}

bool IsMovedBy(const XRig& rig, const XPlacedMesh& mesh) {
    return !mesh.skin.empty() || rig.boneOfFrame[mesh.frame] >= 0;
}

void BindXMesh(const XRig& rig, const XPlacedMesh& mesh, PolygonObject& built) {
    if (!mesh.skin.empty()) {
        BindSkin(rig, mesh, built);
        return;
    }
    TransformModelObject(built.object, PlaceOfXMesh(rig, mesh));
    for (ObjectVertex& vertex : built.object.vertices) {
        BindVertex(vertex, {}, rig.boneOfFrame[mesh.frame]);
    }
}

std::optional<Skeleton> BuildXSkeleton(const XRig& rig, std::span<const XFrame> frames,
                                       const XAnimations& animations, ModelBudget& budget,
                                       ModelResult& result) {
    std::vector<ModelJoint> joints;
    std::vector<Mat4> fromRest;
    for (const int frame : rig.frameOfBone) {
        joints.push_back({std::string(frames[frame].name), rig.boneOfFrame[frames[frame].parent],
                          TranslationOf(rig.rests[frame])});
        fromRest.push_back(InverseOrIdentity(rig.rests[frame]));
    }
    Skeleton skeleton = BuildModelSkeleton(joints);
    const auto pose = [&](const ModelTake& take, float time, std::vector<Mat4>& matrices) {
        const std::vector<Mat4> worlds =
            PosedWorlds(frames, animations.list[take.animation], time * animations.ticksPerSecond);
        matrices.clear();
        for (size_t bone = 0; bone < fromRest.size(); bone++) {
            matrices.push_back(fromRest[bone] * worlds[rig.frameOfBone[bone]]);
        }
    };
    if (!StoreTakes(skeleton, TakesOf(animations, frames.size()), pose, budget, result)) {
        return std::nullopt;
    }
    return skeleton;
}
