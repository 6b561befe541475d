#include "engine/formats/rigs/binary_animation.h"

#include <algorithm>
#include <cmath>

#include "engine/animation/bone_pose.h"
#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_text.h"
#include "engine/io/memory_stream.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t nameSize = 32, longestName = nameSize - 1;
constexpr size_t storedBoneSize = nameSize + 12, storedKeySize = 28;

struct FileBone {
    int bone = -1; // of the tree; -1: it has none of this name
    Vec3 offset;
};

// Long names are cut in the file and may be equal there: then each takes a bone of its own.
int FindBoneOfFileName(const Skeleton& tree, std::string_view name, std::vector<bool>& isTaken) {
    int found = FindBoneOfName(tree, name);
    for (int id = 0; id < CountBones(tree) && found < 0; id++) {
        if (!isTaken[id] && CutUtf8(tree.bones[id].name, longestName) == name) {
            found = id;
        }
    }
    if (found >= 0) {
        isTaken[found] = true;
    }
    return found;
}

// The larger of their extents along x and z, and that along y.
struct Extents {
    float width = 0, height = 0;
};

Extents ExtentsOf(const std::vector<Vec3>& points) {
    const auto along = [&](float Vec3::*axis) {
        const auto [least, most] = std::ranges::minmax(points, {}, axis);
        return most.*axis - least.*axis;
    };
    return points.empty() ? Extents()
                          : Extents{std::max(along(&Vec3::x), along(&Vec3::z)), along(&Vec3::y)};
}

// For the file's translations. The file's sizes are those of single limbs, hence the thirds. What
// can't be measured isn't scaled.
Extents TranslationScales(const Skeleton& tree, const std::vector<FileBone>& fileBones) {
    constexpr float limbsOfHeight = 3, narrowStance = 0.25f;
    std::vector<Vec3> feet, ends, offsets;
    for (const Bone& bone : tree.bones) {
        if (bone.name == "L_foot" || bone.name == "R_foot") {
            feet.push_back(bone.pivot);
        }
        if (bone.name == "L_foot" || bone.name == "R_foot" || bone.name == "head") {
            ends.push_back(bone.pivot);
        }
    }
    if (feet.empty() || feet.size() == ends.size()) {
        return {1, 1};
    }
    for (const FileBone& bone : fileBones) {
        offsets.push_back(bone.offset);
    }
    const float stance = ExtentsOf(feet).width, height = ExtentsOf(ends).height;
    const Extents file = ExtentsOf(offsets);
    const auto ratio = [](float a, float b) { return a > 0 && b > 0 ? a / b : 1; };
    return {ratio(stance >= height * narrowStance ? stance : limbsOfHeight * stance, file.width),
            ratio(height / limbsOfHeight, file.height)};
}

// The turn that lays the bone's first child where the file has it; a factor of -1 turns away.
Quat AlignBoneToFileDirection(const Skeleton& tree, int bone, float factor,
                              const std::vector<FileBone>& fileBones) {
    constexpr float least = 0.001f;
    const std::vector<int>& children = tree.bones[bone].children;
    const auto child = children.empty()
                           ? fileBones.end()
                           : std::ranges::find(fileBones, children[0], &FileBone::bone);
    if (child == fileBones.end()) {
        return {};
    }
    Vec3 own = tree.bones[child->bone].pivot - tree.bones[bone].pivot, inFile = child->offset;
    if (!(Vec3NormalizeReturnLength(own) > least && Vec3NormalizeReturnLength(inFile) > least)) {
        return {};
    }
    const Vec3 axis = Cross(own, inFile);
    const float angle = std::acos(std::clamp(Vec3Dot(own, inFile), -1.0f, 1.0f));
    Quat turn;
    if (angle > least && Vec3Length(axis) > 0) {
        QuatFromAxisAngle(turn, axis, angle * factor);
    }
    return turn;
}

// 0: the bone is not aligned.
float AlignmentFactor(const Bone& bone) {
    if (bone.name == "L_shoulder" || bone.name == "R_shoulder") {
        return 1;
    }
    return bone.name == "L_hip" || bone.name == "R_hip" ? -1 : 0;
}

} // namespace

std::vector<uint8_t> ExportBinaryAnimation(const Skeleton& tree, AnimationRange range) {
    range = WrittenRange(range);
    const std::vector<ListedBone> bones = ListBones(tree);
    MemoryWriteStream file;
    WriteInt32(file, std::ssize(bones));
    WriteInt32(file, range.end - range.start);
    for (const ListedBone& bone : bones) {
        std::array<uint8_t, nameSize> name = {};
        std::ranges::copy(CutUtf8(tree.bones[bone.id].name, longestName), name.begin());
        WriteBytes(file, name);
        WriteVec3(file, bone.offset);
    }
    for (const ListedBone& bone : bones) {
        for (int key = range.start; key < range.end; key++) {
            const BonePose& pose = KeyPose(tree, key, bone.id);
            const Quat rotation = RotationOfPose(pose);
            WriteVec3(file, pose.translation);
            WriteVec3(file, {rotation.x, rotation.y, rotation.z});
            WriteFloat(file, rotation.w);
        }
    }
    return std::move(file.bytes);
}

std::string ImportBinaryAnimation(std::span<const uint8_t> bytes, Skeleton& tree, int firstKey,
                                  bool alignLimbs, AnimationRange& range) {
    ByteReader file = {bytes};
    const int boneCount = file.Read<int32_t>(), keyCount = file.Read<int32_t>();
    if (file.failed || keyCount < 0 || boneCount > maximumBones ||
        !file.Holds(boneCount, storedBoneSize + keyCount * storedKeySize)) {
        return "The file is no animation file, or it is cut short.";
    }
    std::vector<FileBone> fileBones(boneCount);
    std::vector<bool> isTaken(tree.bones.size());
    for (FileBone& bone : fileBones) {
        bone.bone = FindBoneOfFileName(tree, ModelName(file.ReadText(nameSize)), isTaken);
        bone.offset = file.ReadVec3();
    }

    const Extents scales = TranslationScales(tree, fileBones);
    std::vector<BoneTrack> tracks;
    for (const FileBone& bone : fileBones) {
        if (bone.bone < 0) {
            file.Take(keyCount * storedKeySize);
            continue;
        }
        const float factor = alignLimbs ? AlignmentFactor(tree.bones[bone.bone]) : 0;
        const Quat alignment = AlignBoneToFileDirection(tree, bone.bone, factor, fileBones);
        tracks.push_back({bone.bone, std::vector<BoneKey>(keyCount)});
        for (BoneKey& key : tracks.back().keys) {
            const Vec3 way = file.ReadVec3(), axis = file.ReadVec3();
            key.translation = {way.x * scales.width, way.y * scales.height, way.z * scales.width};
            QuatMultiply({file.Read<float>(), axis.x, axis.y, axis.z}, key.rotation, alignment);
        }
    }
    if (tracks.empty()) {
        return noSharedBonesReason;
    }
    const std::string reason = StoreBoneTracks(tree, tracks, firstKey, range.start);
    if (reason.empty()) {
        range.start = 0;
        ReadBonesKey(tree, firstKey);
    }
    return reason;
}
