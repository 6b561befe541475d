#include "engine/formats/rigs/binary_skeleton.h"

#include <algorithm>
#include <cmath>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/rigs/mesh_chunks.h"

namespace {

enum ChunkId : uint16_t {
    boneChunk = 0x2000,
    parentChunk = 0x3000,
    animationChunk = 0x4000,
    trackChunk = 0x4100,
    keyChunk = 0x4110,
    animationLinkChunk = 0x5000,
};

// Its parts act on top of the bone's own.
struct TrackKey {
    float time = 0;
    MatrixParts change;
};
using Track = std::vector<TrackKey>;
using Animation = std::map<int, Track>; // by bone

struct SkeletonFile {
    std::vector<ModelJoint> joints = {ModelJoint()};
    std::vector<MatrixParts> places = {MatrixParts()}; // of each joint, on its parent
    std::map<int, int> boneOfHandle;
    std::vector<Animation> animations;
    std::vector<std::string> animationNames;
};

Quat ReadRotation(ByteReader& file) {
    const Vec3 axis = file.ReadVec3();
    Quat rotation = {file.Read<float>(), axis.x, axis.y, axis.z};
    if (!(QuatLength(rotation) > 0)) {
        return {};
    }
    QuatNormalize(rotation);
    return rotation;
}

bool StartsChunk(ByteReader file) {
    const uint16_t id = file.Read<uint16_t>();
    return file.failed || id == boneChunk || id == parentChunk || id == animationChunk ||
           id == animationLinkChunk;
}

// name | u16 handle | position | orientation | scale, each of the last three if there is room. Some
// writers count the name into the length and some don't.
void ReadBone(ByteReader& file, int64_t length, SkeletonFile& read) {
    constexpr int handleEnd = 2, positionEnd = 14, orientationEnd = 30, scaleEnd = 42;
    const std::string_view name = ReadChunkText(file);
    const int64_t room = length >= orientationEnd ? length : length - std::ssize(name) - 1;
    read.boneOfHandle[file.Read<uint16_t>()] = static_cast<int>(read.joints.size());
    read.joints.push_back({std::string(name), 0, {}});
    MatrixParts& place = read.places.emplace_back();
    place.translation = room > handleEnd ? file.ReadVec3() : Vec3();
    place.rotation = room > positionEnd ? ReadRotation(file) : Quat();
    if (room >= scaleEnd && !StartsChunk(file)) {
        place.scale = file.ReadVec3();
    }
}

// time | rotation | translation | scale, each of the last three if there is room
TrackKey ReadKey(ByteReader& file, int64_t length) {
    constexpr int timeEnd = 4, rotationEnd = 20, translationEnd = 32;
    TrackKey key;
    key.time = file.Read<float>();
    key.change.rotation = length > timeEnd ? ReadRotation(file) : Quat();
    key.change.translation = length > rotationEnd ? file.ReadVec3() : Vec3();
    key.change.scale = length > translationEnd ? file.ReadVec3() : Vec3{1, 1, 1};
    return key;
}

bool ReadChunks(ByteReader& file, SkeletonFile& read) {
    const auto readBone = [&] {
        const auto found = read.boneOfHandle.find(file.Read<uint16_t>());
        return found == read.boneOfHandle.end() ? 0 : found->second;
    };
    int trackBone = 0; // 0: none
    while (file.Left() > 0) {
        const MeshChunk chunk = ReadMeshChunk(file);
        if (chunk.id == boneChunk) {
            ReadBone(file, chunk.length, read);
        } else if (chunk.id == parentChunk) {
            const int child = readBone(), parent = readBone();
            if (read.joints[child].parent == 0) {
                read.joints[child].parent = parent;
            }
        } else if (chunk.id == animationChunk || chunk.id == animationLinkChunk) {
            read.animationNames.push_back(ModelName(ReadChunkText(file)));
            file.Read<float>();
            read.animations.emplace_back();
        } else if (chunk.id == trackChunk) {
            trackBone = readBone();
        } else if (chunk.id == keyChunk && trackBone > 0 && !read.animations.empty()) {
            read.animations.back()[trackBone].push_back(ReadKey(file, chunk.length));
        } else {
            SkipMeshChunk(file, chunk);
        }
    }
    return !file.failed && read.joints.size() > 1 && read.joints.size() < maximumBones;
}

MatrixParts ChangeAt(const Track& track, float time) {
    const auto next = std::ranges::find_if(track, [&](const TrackKey& k) { return k.time > time; });
    if (next == track.begin() || next == track.end() || next[-1].time == time) {
        return next == track.begin() ? next->change : next[-1].change;
    }
    const MatrixParts &a = next[-1].change, &b = next->change;
    const float t = (time - next[-1].time) / (next->time - next[-1].time);
    MatrixParts between = {
        a.translation + (b.translation - a.translation) * t, {}, a.scale + (b.scale - a.scale) * t};
    QuatSlerp(between.rotation, a.rotation, b.rotation, t);
    return between;
}

// Of each bone, from its own space to the system's.
std::vector<Mat4> PropagateBinaryBindPose(const SkeletonFile& read, const Animation& animation,
                                          float time) {
    std::vector<int> parents;
    for (const ModelJoint& joint : read.joints) {
        parents.push_back(joint.parent);
    }
    std::vector<Mat4> matrices(parents.size());
    for (const int id : OrderParentsFirst(parents)) {
        const MatrixParts& own = read.places[id];
        const MatrixParts change =
            animation.contains(id) ? ChangeAt(animation.at(id), time) : MatrixParts();
        Mat4& matrix = matrices[id];
        Mat4ScaleVec(matrix, own.scale);
        matrix = matrix * ComposeMatrix({}, change.rotation, change.scale) *
                 ComposeMatrix(own.translation + change.translation, own.rotation) *
                 (parents[id] < 0 ? FileToSystem(FileAxes::YUp) : matrices[parents[id]]);
    }
    return matrices;
}

// False: there are more keys than a skeleton has.
bool StoreAnimations(const SkeletonFile& read, std::vector<Mat4> rest, Skeleton& skeleton) {
    std::ranges::transform(rest, rest.begin(), InverseOrIdentity);
    int key = 0;
    for (size_t i = 0; i < read.animations.size(); i++) {
        const Animation& animation = read.animations[i];
        const auto longest = std::ranges::max_element(
            animation, {}, [](const auto& entry) { return entry.second.size(); });
        if (longest == animation.end()) {
            continue;
        }
        const Track& moments = longest->second;
        const int fitting = std::min(static_cast<int>(moments.size()), boneKeyCount - key);
        if (fitting > 0) {
            skeleton.takes.push_back({read.animationNames[i], key, fitting,
                                      moments[fitting - 1].time - moments.front().time});
        }
        for (const TrackKey& moment : moments) {
            if (key == boneKeyCount) {
                return false;
            }
            std::vector<Mat4> matrices = PropagateBinaryBindPose(read, animation, moment.time);
            for (size_t bone = 0; bone < matrices.size(); bone++) {
                matrices[bone] = rest[bone] * matrices[bone];
            }
            StoreSkinMatrices(skeleton, key++, matrices);
        }
    }
    return true;
}

} // namespace

std::optional<BinarySkeleton> ReadBinarySkeleton(std::span<const uint8_t> bytes) {
    std::optional<ByteReader> file = OpenMeshChunks(bytes);
    SkeletonFile read;
    if (!file || !ReadChunks(*file, read)) {
        return std::nullopt;
    }
    const std::vector<Mat4> rest = PropagateBinaryBindPose(read, {}, 0);
    for (size_t bone = 0; bone < rest.size(); bone++) {
        read.joints[bone].pivot = TranslationOf(rest[bone]);
        if (!std::isfinite(Vec3LengthSquared(read.joints[bone].pivot))) {
            return std::nullopt;
        }
    }
    BinarySkeleton result = {BuildModelSkeleton(read.joints), read.boneOfHandle};
    result.isCut = !StoreAnimations(read, rest, result.skeleton);
    return result;
}
