#include "engine/animation/skeleton_storage.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <iterator>
#include <utility>

#include "engine/animation/animation_claims.h"
#include "engine/io/finite_numbers.h"
#include "platform/basics/utf8.h"

namespace {

constexpr int ownKeyCount = -1; // an int behind the header

struct Layout {
    int version;
    int keyCount;
    bool withScales; // and translations
    size_t namesSize;
    int mostBones = 192;
    int childSlots = 16; // of each bone
};
constexpr Layout layouts[] = {
    {0, 256, true, 0},
    {1001, 128, false, 0},
    {1002, 128, true, 0},
    {1003, 256, true, 0},
    {1004, 256, true, 4096},
    {1005, 1024, true, 4096},
    {skeletonVersion, 1024, true, 6144},
    {largeSkeletonVersion, ownKeyCount, true, (storedBoneNameLength + 1) * maximumBones,
     maximumBones, maximumBoneChildren},
};

constexpr size_t headerSize = 32;

const Layout* FindLayout(int version) {
    const auto* layout = std::ranges::find(layouts, version, &Layout::version);
    return layout != std::end(layouts) ? layout : nullptr;
}

// Of all that follows the header.
size_t ContentSize(const Layout& layout, int boneCount, int keyCount) {
    const size_t pivotSize = 12, poseSize = layout.withScales ? 52 : 28;
    const size_t linksSize = 4 * (2 + layout.childSlots), matrixSize = 64;
    return boneCount * (pivotSize + poseSize * (1 + keyCount) + linksSize + matrixSize) +
           layout.namesSize;
}

bool HasRoom(const Layout& layout, const Skeleton& skeleton) {
    return CountBones(skeleton) <= layout.mostBones &&
           std::ranges::all_of(skeleton.bones, [&](const Bone& bone) {
               return std::ssize(bone.children) <= layout.childSlots;
           });
}

// ---- Writing

void WriteQuat(MemoryWriteStream& stream, const Quat& q) {
    for (const float value : {q.w, q.x, q.y, q.z}) {
        WriteFloat(stream, value);
    }
}

// Field by field; getPose(bone, key) gives the poses.
template <typename GetPose>
void WritePoses(MemoryWriteStream& stream, int boneCount, int keyCount, GetPose getPose) {
    const auto writeField = [&](auto field, auto write) {
        for (int bone = 0; bone < boneCount; bone++) {
            for (int key = 0; key < keyCount; key++) {
                write(stream, getPose(bone, key).*field);
            }
        }
    };
    writeField(&BonePose::euler, WriteVec3);
    writeField(&BonePose::translation, WriteVec3);
    writeField(&BonePose::scale, WriteVec3);
    writeField(&BonePose::orientation, WriteQuat);
}

void WriteLinks(MemoryWriteStream& stream, const Skeleton& skeleton, int id, size_t childSlots) {
    const Bone& bone = skeleton.bones[id];
    WriteInt32(stream, static_cast<int>(bone.children.size()));
    // Older readers take the last bone without parent for the root.
    const int parent = bone.parent == -1 ? skeleton.root : bone.parent;
    WriteInt32(stream, id == skeleton.root ? -1 : parent);
    for (size_t i = 0; i < childSlots; i++) {
        WriteInt32(stream, i < bone.children.size() ? bone.children[i] : -1);
    }
}

void WriteNames(MemoryWriteStream& stream, const Skeleton& skeleton, size_t size) {
    const size_t end = stream.bytes.size() + size;
    for (const Bone& bone : skeleton.bones) {
        WriteString(stream, CutUtf8(bone.name, storedBoneNameLength));
    }
    stream.bytes.resize(end);
}

// ---- Reading

// A damaged one doesn't flatten the limb.
Vec3 ReadScale(MemoryReadStream& stream) {
    const Vec3 scale = ReadVec3(stream);
    return std::isfinite(scale.x + scale.y + scale.z) ? scale : BonePose().scale;
}

// getPose(bone, key) gives the pose to write to. It is only asked for those that are not at rest.
template <typename GetPose>
void ReadPoses(MemoryReadStream& stream, int boneCount, int keyCount, bool withScales,
               GetPose getPose) {
    const auto readField = [&](auto field, auto read) {
        const BonePose atRest;
        for (int bone = 0; bone < boneCount; bone++) {
            for (int key = 0; key < keyCount; key++) {
                const auto value = read(stream);
                if (value != atRest.*field) {
                    getPose(bone, key).*field = value;
                }
            }
        }
    };
    readField(&BonePose::euler, ReadFiniteVec3);
    if (withScales) {
        readField(&BonePose::translation, ReadFiniteVec3);
        readField(&BonePose::scale, ReadScale);
    }
    readField(&BonePose::orientation, ReadFiniteQuatFromW);
}

// Places that hold no bone have a negative number of children: they are not the root, although they
// have no parent.
void ReadLinks(MemoryReadStream& stream, Skeleton& skeleton, int childSlots) {
    std::vector<bool> listed(skeleton.bones.size());
    std::vector<int> roots;
    for (int id = 0; id < CountBones(skeleton); id++) {
        Bone& bone = skeleton.bones[id];
        const int childCount = ReadInt32(stream);
        const int parent = ReadInt32(stream);
        for (int i = 0; i < childSlots; i++) {
            const int child = ReadInt32(stream);
            if (i < childCount && FindBoneById(skeleton, child) != nullptr) {
                AddChildBone(bone, child);
                listed[child] = true;
            }
        }
        bone.parent = FindBoneById(skeleton, parent) != nullptr ? parent : -1;
        if (parent == -1 && childCount >= 0) {
            roots.push_back(id);
        }
    }
    // Of several the last, but rather one that is nobody's child.
    skeleton.root = roots.empty() ? std::min(CountBones(skeleton), 1) - 1 : roots.back();
    for (const int id : roots) {
        if (!listed[id]) {
            skeleton.root = id;
        }
    }
}

void ReadNames(MemoryReadStream& stream, Skeleton& skeleton, size_t size) {
    const std::vector<uint8_t> block = ReadBytesAlloc(stream, size);
    auto name = block.begin();
    for (Bone& bone : skeleton.bones) {
        if (name == block.end()) {
            return; // the others keep their first names
        }
        const auto end = std::find(name, block.end(), 0);
        bone.name.assign(name, end);
        bone.name.resize(std::min(bone.name.size(), storedBoneNameLength));
        name = end == block.end() ? end : end + 1;
    }
}

} // namespace

bool CanStoreSkeleton(const Skeleton& skeleton) {
    return HasRoom(*FindLayout(skeletonVersion), skeleton);
}

bool WriteSkeleton(const Skeleton& skeleton, MemoryWriteStream& stream, int version) {
    assert(IsSoundSkeleton(skeleton)); // or the file couldn't be read again
    const Layout& layout = *FindLayout(version);
    if (!HasRoom(layout, skeleton)) {
        return false;
    }
    const int count = CountBones(skeleton);
    const bool hasOwnKeyCount = layout.keyCount == ownKeyCount;
    const int keyCount = hasOwnKeyCount ? static_cast<int>(skeleton.keys.size()) : layout.keyCount;
    ReserveBytes(stream, headerSize + ContentSize(layout, count, keyCount));

    WriteInt32(stream, count);
    WriteInt32(stream, skeleton.skinned);
    WriteVec3(stream, skeleton.origin);
    WriteVec3(stream, skeleton.originExtra);
    if (hasOwnKeyCount) {
        WriteInt32(stream, keyCount);
    }
    for (const Bone& bone : skeleton.bones) {
        WriteVec3(stream, bone.pivot);
    }
    WritePoses(stream, count, 1,
               [&](int bone, int) -> const BonePose& { return skeleton.bones[bone]; });
    for (int id = 0; id < count; id++) {
        WriteLinks(stream, skeleton, id, layout.childSlots);
    }
    WritePoses(stream, count, keyCount,
               [&](int bone, int key) -> const BonePose& { return KeyPose(skeleton, key, bone); });
    WriteNames(stream, skeleton, layout.namesSize);
    for (const Mat4& matrix : skeleton.presetMatrices) {
        for (const float value : matrix.m) {
            WriteFloat(stream, value);
        }
    }
    return true;
}

bool ReadSkeleton(Skeleton& skeleton, ByteSource& source, int version) {
    const Layout* layout = FindLayout(version);
    MemoryReadStream stream;
    if (layout == nullptr || !MemoryReadStreamLoadFile(stream, source, headerSize)) {
        return false;
    }
    Skeleton read;
    const int count = ReadInt32(stream);
    read.skinned = ReadInt32(stream);
    read.origin = ReadFiniteVec3(stream);
    read.originExtra = ReadFiniteVec3(stream);
    int keyCount = layout->keyCount;
    if (keyCount == ownKeyCount && MemoryReadStreamLoadFile(stream, source, sizeof(int32_t))) {
        keyCount = ReadInt32(stream);
    }
    if (keyCount < 0 || keyCount > boneKeyCount || count < 0 || count > layout->mostBones ||
        !MemoryReadStreamLoadFile(stream, source, ContentSize(*layout, count, keyCount))) {
        return false;
    }

    for (int id = 0; id < count; id++) {
        InitBone(read, -1, id).pivot = ReadFiniteVec3(stream);
    }
    ReadPoses(stream, count, 1, layout->withScales,
              [&](int bone, int) -> BonePose& { return read.bones[bone]; });
    ReadLinks(stream, read, layout->childSlots);
    LinkMissingParents(read);
    ReadPoses(stream, count, keyCount, layout->withScales,
              [&](int bone, int key) -> BonePose& { return EditKeyPose(read, key, bone); });
    ReadNames(stream, read, layout->namesSize);
    for (Mat4& matrix : read.presetMatrices) {
        for (float& value : matrix.m) {
            value = ReadFinite(stream);
        }
    }
    skeleton = std::move(read);
    assert(IsSoundSkeleton(skeleton));
    return true;
}

void WriteTakes(const std::vector<AnimationTake>& takes, MemoryWriteStream& stream) {
    WriteInt32(stream, std::ssize(takes));
    for (const AnimationTake& take : takes) {
        WriteString(stream, take.name);
        WriteInt32(stream, take.firstKey);
        WriteInt32(stream, take.keyCount);
        WriteFloat(stream, take.seconds);
    }
}

std::vector<AnimationTake> ReadTakes(MemoryReadStream& stream) {
    std::vector<AnimationTake> takes;
    int end = 0; // of the last one
    for (int left = ReadInt32(stream); left > 0 && !stream.failed; left--) {
        AnimationTake take;
        take.name = ReadString(stream);
        take.firstKey = ReadInt32(stream);
        take.keyCount = ReadInt32(stream);
        take.seconds = ReadFloat(stream);
        if (take.firstKey >= end && take.firstKey < boneKeyCount && take.keyCount > 0 &&
            take.keyCount <= boneKeyCount - take.firstKey && take.seconds >= 0 &&
            std::isfinite(take.seconds)) {
            end = take.firstKey + take.keyCount;
            takes.push_back(std::move(take));
        }
    }
    return takes;
}
