#include "engine/modeller/rigging/limb_bones.h"

#include <algorithm>
#include <array>
#include <cassert>

#include "engine/animation/animation_claims.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/modeller/rigging/bone_set.h"
#include "engine/modeller/rigging/temporary_nodes.h"

namespace {

// The joints of a chain, from its beginning. From `successors` on, a bone's vertices lie beyond the
// plane across the way from the bone before it; until then across the way to the next.
struct Joints {
    std::vector<Vec3> places;
    size_t successors = 0;
};

// The part's faces have the tag 1.
Object3D CopyWithTags(const Object3D& object, const LimbPart& part) {
    Object3D copy;
    copy.vertices = object.vertices;
    copy.faces = object.faces;
    for (size_t i = 0; i < copy.faces.size(); i++) {
        copy.faces[i].tag = part.isInside[i] ? 1 : 0;
    }
    return copy;
}

void CollectLeafCentres(const BoundingTreeNode* node, std::vector<Vec3>& centres) {
    if (node == nullptr) {
        return;
    }
    if (node->isLeaf) {
        centres.push_back(node->centre);
    }
    CollectLeafCentres(node->front.get(), centres);
    CollectLeafCentres(node->back.get(), centres);
}

// The middles of four slices across the longest axis, from the lower end on. Empty: the part has no
// length.
std::vector<Vec3> SliceInFour(const Object3D& tagged) {
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(tagged, 1);
    const int longest = LongestAxis(*box);
    const Vec3& axis = box->axes[longest];
    const float start = box->minExtent[longest], length = box->maxExtent[longest] - start;
    std::vector<Vec3> sums(4);
    std::array<int, 4> counts = {};
    for (const ObjectFace& face : tagged.faces) {
        for (int corner = 0; corner < 3 && face.tag != 0 && length > 0; corner++) {
            const Vec3 point = Position(tagged.vertices[Corner(face, corner)]);
            const float place = (Vec3Dot(point - box->centre, axis) - start) / length;
            const int slice = std::clamp(static_cast<int>(place * 4), 0, 3);
            sums[slice] += point;
            counts[slice]++;
        }
    }
    for (int slice = 0; slice < 4; slice++) {
        const float place = start + length * (static_cast<float>(slice) + 0.5f) / 4;
        sums[slice] = counts[slice] > 0 ? sums[slice] * (1 / static_cast<float>(counts[slice]))
                                        : box->centre + axis * place;
    }
    if (sums.front().y > sums.back().y) {
        std::ranges::reverse(sums);
    }
    return length > 0 ? sums : std::vector<Vec3>();
}

std::vector<Vec3> FindQuarters(const Object3D& tagged) {
    std::vector<Vec3> centres;
    CollectLeafCentres(BuildBoundingTree(tagged, 1, 2).get(), centres);
    if (centres.size() != 4) { // boxes of few faces stay whole
        return SliceInFour(tagged);
    }
    std::ranges::stable_sort(centres, {}, &Vec3::y);
    return centres;
}

void SortByDistance(std::vector<Vec3>& places, const Vec3& from) {
    std::ranges::stable_sort(places, {},
                             [&](const Vec3& place) { return Vec3LengthSquared(place - from); });
}

// ---- Arms and legs

struct Limb {
    Vec3 start, end;
    std::vector<Vec3> points; // its vertices
};

// How far a joint lies along the limb, and how many vertices are near each place of it.
struct JointSearch {
    float from, to;    // where it can be
    int averageOf;     // counters that the mean is taken of
    float thick, thin; // how much the place before and that behind the joint count for
    float otherwise;   // where it is when the counters don't show it
};

float FindJoint(std::span<const float> places, const JointSearch& search) {
    constexpr int counterCount = 32;
    std::array<int, counterCount> counters = {};
    int sum = 0;
    for (const float place : places) {
        if (place > search.from && place < search.to) {
            counters[static_cast<int>(place * counterCount)]++;
            sum++;
        }
    }
    const int average = sum / search.averageOf;
    const auto dense = std::ranges::find_if(counters, [=](int count) { return count > average; });
    const auto sparse =
        std::find_if(dense, counters.end(), [=](int count) { return count < average; });
    if (sparse == counters.end()) {
        return search.otherwise;
    }
    return (search.thick * static_cast<float>(dense - counters.begin()) +
            search.thin * static_cast<float>(sparse - counters.begin())) /
           counterCount;
}

Vec3 FindJointPlace(const Limb& limb, const Vec3& start, const JointSearch& search) {
    constexpr float halfSlice = 0.05f;
    const Vec3 way = limb.end - start;
    std::vector<float> places;
    for (const Vec3& point : limb.points) {
        places.push_back(Vec3Dot(point - start, way) / Vec3LengthSquared(way));
    }
    const float joint = FindJoint(places, search);
    Vec3 sum;
    int count = 0;
    for (size_t i = 0; i < places.size(); i++) {
        if (std::abs(places[i] - joint) < halfSlice) {
            sum += limb.points[i];
            count++;
        }
    }
    return count > 0 ? sum * (1 / static_cast<float>(count)) : start + way * joint;
}

std::vector<Vec3> FindLimbJoints(const Object3D& tagged, const Vec3* root) {
    constexpr float level = 0.5f; // of an axis that tells nothing about up and down
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(tagged, 1);
    const int longest = LongestAxis(*box);
    Vec3 axis = box->axes[longest];
    const float reach = (box->maxExtent[longest] - box->minExtent[longest]) / 2;
    if (!(reach > 0)) {
        return {};
    }
    const Vec3 middle =
        box->centre + axis * ((box->maxExtent[longest] + box->minExtent[longest]) / 2);
    if (root != nullptr && std::abs(axis.y) < level ? Vec3Dot(axis, middle - *root) < 0
                                                    : axis.y < 0) {
        axis = -axis;
    }
    Limb limb = {middle - axis * reach, middle + axis * reach, {}};
    std::vector<char> isInside(tagged.vertices.size());
    for (const ObjectFace& face : tagged.faces) {
        for (int corner = 0; corner < 3 && face.tag != 0; corner++) {
            isInside[Corner(face, corner)] = true;
        }
    }
    for (size_t i = 0; i < isInside.size(); i++) {
        if (isInside[i]) {
            limb.points.push_back(Position(tagged.vertices[i]));
        }
    }
    const Vec3 first = FindJointPlace(limb, limb.start, {0.3f, 0.7f, 13, 0.5f, 0.5f, 0.5f});
    const Vec3 second = FindJointPlace(limb, first, {0.4f, 0.95f, 15, 0.8f, 0.2f, 0.8f});
    return {limb.start, first, second};
}

Joints FindJoints(const Object3D& tagged, LimbShape shape, const Vec3* root) {
    if (shape == LimbShape::ArmOrLeg) {
        return {FindLimbJoints(tagged, root), 2};
    }
    std::vector<Vec3> quarters = FindQuarters(tagged);
    if (quarters.empty()) {
        return {};
    }
    const Vec3 middle = (quarters[1] + quarters[2]) * 0.5f;
    const Vec3 base = root != nullptr ? *root : Vec3();
    if (shape == LimbShape::HipShoulder) {
        constexpr float beyond = 0.13f;
        return {{quarters[0] - (middle - quarters[0]) * beyond, middle, quarters[3]}, 1};
    }
    Joints joints = {quarters, 3};
    if (shape == LimbShape::TwoJoints) {
        joints = {{middle, quarters[3]}, 1};
    }
    SortByDistance(joints.places, base);
    return joints;
}

void BindBeyond(Object3D& object, const LimbPart& part, const Vec3& place, const Vec3& direction,
                int bone) {
    for (size_t i = 0; i < object.faces.size(); i++) {
        for (int corner = 0; corner < 3 && part.isInside[i]; corner++) {
            ObjectVertex& vertex = object.vertices[Corner(object.faces[i], corner)];
            if (Vec3Dot(Position(vertex) - place, direction) > 0) {
                BindVertexToBone(vertex, bone);
            }
        }
    }
}

} // namespace

LimbPart WholeMesh(const Object3D& object) {
    return {std::vector<char>(object.faces.size(), true)};
}

LimbPart SelectedPart(const Object3D& object, PartKind kind) {
    LimbPart part;
    for (const ObjectFace& face : object.faces) {
        const auto isSelected = [&](int vertex) { return object.vertices[vertex].keyFlag != 0; };
        part.isInside.push_back(kind == PartKind::Faces
                                    ? face.mark != 0
                                    : isSelected(face.n0) || isSelected(face.n1) ||
                                          isSelected(face.n2));
    }
    return part;
}

bool AddLimbBones(Object3D& object, Skeleton& bones, const LimbPart& part, LimbShape shape) {
    assert(part.isInside.size() == object.faces.size() && IsSoundSkeleton(bones));
    constexpr float planeShare = 0.95f; // how near to its joint a bone begins
    if (std::ranges::count(part.isInside, true) == 0) {
        return false;
    }
    Bone* parent = FindBoneById(bones, part.parent);
    const Joints joints =
        FindJoints(CopyWithTags(object, part), shape, parent != nullptr ? &parent->pivot : nullptr);
    const int count = static_cast<int>(joints.places.size()), first = CountBones(bones);
    if (count == 0 || first + count > maximumNodes ||
        (parent != nullptr && !AddChildBone(*parent, first))) {
        return false;
    }
    for (int i = 0; i < count; i++) {
        const Vec3& place = joints.places[i];
        const bool looksAhead = static_cast<size_t>(i) < joints.successors;
        const Vec3 start =
            looksAhead ? place * planeShare + joints.places[i + 1] * (1 - planeShare) : place;
        const Vec3 direction =
            looksAhead ? joints.places[i + 1] - place : place - joints.places[i - 1];
        BindBeyond(object, part, start, direction, first + i);
        Bone& bone = InitBone(bones, -1, first + i);
        bone.pivot = place;
        if (i + 1 < count) {
            bone.children = {first + i + 1};
        }
    }
    RebuildBoneParents(bones);
    object.changed = true;
    return true;
}
