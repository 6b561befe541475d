#include "engine/formats/rigs/xml3d_skeletons.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/rigs/xml3d_text.h"

namespace {

constexpr const char* noSkeletonReason = "The file is no XML3D skeleton, or it is cut short.";

// ---- Reading

std::string NameIn(pugi::xml_node element, const char* attribute) {
    return ModelName(element.attribute(attribute).value());
}

// Of the element's child, which has an angle in radians and an axis.
Quat ReadRotation(pugi::xml_node element) {
    const pugi::xml_node node = element.child("rotation");
    const Vec3 axis = XmlVector(node.child("axis"));
    Quat rotation;
    if (Vec3Length(axis) > 0) {
        QuatFromAxisAngle(rotation, axis, XmlFloat(node, "angle"));
    }
    return rotation;
}

// A bone's position is turned by the rotations of all bones from the root's child down to itself,
// and at last the whole tree by the root's.
void PropagateXml3dBindPose(std::vector<ModelJoint>& joints, const std::vector<Quat>& rotations) {
    std::vector<int> parents;
    for (const ModelJoint& joint : joints) {
        parents.push_back(joint.parent);
    }
    std::vector<Mat4> accumulated(joints.size()), ofRoot(joints.size());
    for (const int id : OrderParentsFirst(parents)) {
        const int parent = parents[id];
        const Mat4 own = ComposeMatrix({}, rotations[id]);
        ofRoot[id] = parent < 0 ? own : ofRoot[parent];
        accumulated[id] = parent < 0 ? Mat4() : accumulated[parent] * own;
        joints[id].pivot = Transformed(joints[id].pivot, accumulated[id] * ofRoot[id]) +
                           (parent < 0 ? Vec3() : joints[parent].pivot);
    }
}

std::vector<ModelJoint> ReadJoints(const pugi::xml_document& document) {
    std::vector<ModelJoint> joints;
    std::vector<Quat> rotations;
    std::map<std::string, int> ids;
    for (const pugi::xml_node bone : FindXmlElements(document, "bone")) {
        ids.emplace(NameIn(bone, "name"), static_cast<int>(joints.size()));
        joints.push_back({NameIn(bone, "name"), -1, XmlVector(bone.child("position"))});
        rotations.push_back(ReadRotation(bone));
    }
    for (const pugi::xml_node link : FindXmlElements(document, "boneparent")) {
        const auto bone = ids.find(NameIn(link, "bone")), parent = ids.find(NameIn(link, "parent"));
        if (bone != ids.end() && parent != ids.end()) {
            joints[bone->second].parent = parent->second;
        }
    }
    PropagateXml3dBindPose(joints, rotations);
    return joints;
}

BoneKey ReadKey(pugi::xml_node key, float scale) {
    const pugi::xml_node given = key.child("quaternion");
    const Vec3 axis = XmlVector(given);
    return {XmlVector(key.child("translate")) * scale,
            given ? Quat{XmlFloat(given, "w"), axis.x, axis.y, axis.z} : ReadRotation(key)};
}

// Of bones that the tree has. The tracks of several animations follow each other.
std::vector<BoneTrack> ReadTracks(const pugi::xml_document& document, const Skeleton& tree,
                                  float scale) {
    std::map<int, std::vector<BoneKey>> keysOfBone;
    size_t start = 0;
    for (const pugi::xml_node animation : FindXmlElements(document, "tracks")) {
        if (start >
            boneKeyCount) { // no skeleton takes them, and the tracks would be filled up to here
            break;
        }
        size_t end = start;
        for (const pugi::xml_node track : animation.children("track")) {
            const int bone = FindBoneOfName(tree, NameIn(track, "bone"));
            if (bone < 0) {
                continue;
            }
            std::vector<BoneKey>& keys = keysOfBone[bone];
            keys.resize(start);
            for (const pugi::xml_node key : FindXmlElements(track, "keyframe")) {
                keys.push_back(ReadKey(key, scale));
            }
            end = std::max(end, keys.size());
        }
        start = end;
    }
    std::vector<BoneTrack> tracks;
    for (auto& [bone, keys] : keysOfBone) {
        tracks.push_back({bone, std::move(keys)});
    }
    return tracks;
}

// Of the bones where they stand: their positions are written relative to their parents.
float FileHeight(const pugi::xml_document& document) {
    const std::vector<ModelJoint> joints = ReadJoints(document);
    const auto height = [](const ModelJoint& joint) { return joint.pivot.y; };
    const auto [lowest, highest] = std::ranges::minmax_element(joints, {}, height);
    return joints.empty() ? 0 : height(*highest) - height(*lowest);
}

// ---- Writing

struct NamedBones {
    std::vector<ListedBone> list;
    std::vector<std::string> names; // ready for an attribute
};

void WriteBones(TextWriter& text, const NamedBones& bones) {
    text << "\t<bones>\n";
    for (size_t i = 0; i < bones.list.size(); i++) {
        text << "\t\t<bone id=\"" << i << "\" name=\"" << bones.names[i] << "\">\n\t\t\t<position ";
        WriteXmlVector(text, bones.list[i].offset);
        text << " />\n\t\t\t<rotation angle=\"0\">\n\t\t\t\t<axis x=\"1\" y=\"0\" z=\"0\" />\n"
             << "\t\t\t</rotate>\n\t\t</bone>\n";
    }
    text << "\t</bones>\n\t<bonehierarchy>\n";
    for (size_t i = 0; i < bones.list.size(); i++) {
        if (const int parent = bones.list[i].parent; parent >= 0) {
            text << "\t\t<boneparent bone=\"" << bones.names[i] << "\" parent=\""
                 << bones.names[parent] << "\" />\n";
        }
    }
    text << "\t</bonehierarchy>\n";
}

void WriteKey(TextWriter& text, int number, const BonePose& pose) {
    constexpr std::string_view indent = "                            ";
    const Quat rotation = RotationOfPose(pose);
    text << "\t\t\t\t\t\t<keyframe key=\"" << number << "\">\n" << indent << "<translate ";
    WriteXmlVector(text, pose.translation);
    text << " />\n" << indent << "<quaternion ";
    WriteXmlVector(text, {rotation.x, rotation.y, rotation.z});
    text << " w=\"" << rotation.w << "\" />\n\t\t\t\t\t\t</keyframe>\n";
}

std::vector<uint8_t> WriteSkeleton(const Skeleton& tree, const NamedBones& bones,
                                   AnimationRange range) {
    TextWriter text;
    text << "<XML3D>\n<skeleton>\n";
    WriteBones(text, bones);
    text << "\t<animations>\n\t\t<animation name=\"ANIM\" length=\"" << range.end - range.start
         << "\" >\n\t\t\t<tracks>\n";
    for (size_t i = 0; i < bones.list.size(); i++) {
        text << "\t\t\t\t<track bone=\"" << bones.names[i] << "\" >\n\t\t\t\t\t<keyframes>\n";
        for (int key = range.start; key < range.end; key++) {
            WriteKey(text, key - range.start, KeyPose(tree, key, bones.list[i].id));
        }
        text << "\t\t\t\t\t</keyframes>\n\t\t\t\t</track>\n";
    }
    text << "\t\t\t</tracks>\n\t\t</animation>\n\t</animations>\n</skeleton>\n</XML3D>\n";
    return std::move(text.bytes);
}

} // namespace

std::string ReadXml3dMeshSkeleton(std::span<const uint8_t> bytes, Skeleton& skeleton) {
    pugi::xml_document document;
    if (!ParseXml3d(bytes, document)) {
        return noSkeletonReason;
    }
    const std::vector<ModelJoint> joints = ReadJoints(document);
    if (joints.empty() || joints.size() >= maximumBones) {
        return "The file has " + std::to_string(joints.size()) + " bones; a skeleton has 1 to " +
               std::to_string(maximumBones - 1) + ".";
    }
    Skeleton read = BuildModelSkeleton(joints);
    const std::string reason = StoreBoneTracks(read, ReadTracks(document, read, 1), 0, 0);
    if (reason.empty()) {
        skeleton = std::move(read);
    }
    return reason;
}

std::string ImportXml3dSkeleton(std::span<const uint8_t> bytes, Skeleton& skeleton) {
    Skeleton read;
    if (std::string reason = ReadXml3dMeshSkeleton(bytes, read); !reason.empty()) {
        return reason;
    }
    if (CountBones(read) == 1) {
        return "The file's only bone is no tree.";
    }
    skeleton = std::move(read);
    return {};
}

std::string ImportXml3dAnimation(std::span<const uint8_t> bytes, Skeleton& tree, int firstKey,
                                 const AnimationRange& range) {
    pugi::xml_document document;
    if (!ParseXml3d(bytes, document)) {
        return noSkeletonReason;
    }
    const PivotExtents extents = ComputePivotExtents(tree, tree.root);
    const float height = extents.largest.y - extents.smallest.y, fileHeight = FileHeight(document);
    const std::vector<BoneTrack> tracks =
        ReadTracks(document, tree, height > 0 && fileHeight > 0 ? height / fileHeight : 1);
    return tracks.empty() ? noSharedBonesReason
                          : StoreBoneTracks(tree, tracks, firstKey, range.start);
}

std::vector<uint8_t> ExportXml3dBonesTree(const Skeleton& tree, AnimationRange range) {
    // The hierarchy and the tracks name their bones, so no name may come twice.
    NamedBones bones = {ListBones(tree), {}};
    std::set<std::string> taken;
    for (const ListedBone& bone : bones.list) {
        std::string name = tree.bones[bone.id].name;
        while (!taken.insert(name).second) {
            name += std::to_string(bone.id);
        }
        bones.names.push_back(EscapedForXml(name));
    }
    return WriteSkeleton(tree, bones, WrittenRange(range));
}

std::vector<uint8_t> ExportXml3dMeshSkeleton(const Skeleton& tree) {
    NamedBones bones = {ListBones(tree), {}};
    for (size_t i = 0; i < bones.list.size(); i++) {
        bones.names.push_back("node" + std::to_string(i));
    }
    return WriteSkeleton(tree, bones, {0, boneKeyCount});
}
