#include "engine/edit/rigging/prop_trees.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/edit/objects/merging.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/near_points.h"
#include "engine/modeller/rigging/node_patterns.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/scene/scene_record.h"

namespace {

struct PropNode {
    ObjectRef object;
    Vec3 place; // that its node gets
    std::vector<int> children = {};
};

// ---- A line

int LongestSide(SceneRecord& scene, const std::vector<PropNode>& props) {
    ObjectBounds all = ComputeObjectWorldBounds(ObjectOf(scene, props.front().object));
    for (const PropNode& prop : props) {
        const ObjectBounds bounds = ComputeObjectWorldBounds(ObjectOf(scene, prop.object));
        for (int axis = 0; axis < 3; axis++) {
            AxisValue(all.min, axis) =
                std::min(AxisValue(all.min, axis), AxisValue(bounds.min, axis));
            AxisValue(all.max, axis) =
                std::max(AxisValue(all.max, axis), AxisValue(bounds.max, axis));
        }
    }
    const Vec3 size = all.max - all.min;
    return size.y > size.x && size.y > size.z ? 1 : size.z > size.x && size.z > size.y ? 2 : 0;
}

void LinkInLine(SceneRecord& scene, std::vector<PropNode>& props) {
    const int axis = LongestSide(scene, props);
    std::ranges::stable_sort(props, {},
                             [axis](const PropNode& prop) { return AxisValue(prop.place, axis); });
    std::vector<Vec3> places;
    for (size_t i = 0; i < props.size(); i++) {
        places.push_back(i > 0 ? (props[i - 1].place + props[i].place) * 0.5f : props[i].place);
    }
    for (size_t i = 0; i < props.size(); i++) {
        props[i].place = places[i];
        if (i + 1 < props.size()) {
            props[i].children = {static_cast<int>(i) + 1};
        }
    }
}

// ---- Contacts

class PropContacts {
public:
    PropContacts(SceneRecord& scene, std::vector<PropNode>& all)
        : props(all), isVisited(all.size()) {
        for (const PropNode& prop : props) {
            Object3D& mesh = ObjectOf(scene, prop.object);
            TransformObjectVertices(mesh);
            std::vector<Vec3> places;
            for (const ObjectVertex& vertex : mesh.vertices) {
                places.push_back(vertex.calcPosition);
            }
            points.emplace_back(places);
            counts.push_back(VertexCount(mesh));
            radii.push_back(ObjectRadius(mesh));
        }
    }

    void LinkFrom(int root) {
        LinkAll(root, &PropContacts::SharedPlace);
        if (props[root].children.empty()) {
            LinkAll(root, &PropContacts::NearPlace);
            return;
        }
        // From the ends on, to those that only come close.
        for (bool isLinked = true; isLinked;) {
            isLinked = false;
            ExtendEnds(root, isLinked);
        }
    }

private:
    using FindPlace = std::optional<Vec3> (PropContacts::*)(int, int) const;

    // The mean of a's vertices that b has, too.
    std::optional<Vec3> SharedPlace(int a, int b) const {
        return MeanWithin(b, a, std::sqrt(0.001f));
    }

    // By the vertices of b around the narrowest gap, which is less than the smaller radius.
    std::optional<Vec3> NearPlace(int a, int b) const {
        float gap = std::min(radii[a], radii[b]);
        bool isNear = false;
        for (int i = 0; i < counts[a]; i++) {
            const int nearest = points[b].FindNearest(points[a][i]);
            const float distance =
                nearest >= 0 ? Vec3Length(points[b][nearest] - points[a][i]) : gap;
            isNear |= distance < gap;
            gap = std::min(gap, distance);
        }
        constexpr float touching = 1e-4f;
        return isNear ? MeanWithin(a, b, std::max(2 * gap, touching)) : std::nullopt;
    }

    // Of the vertices of b that lie so near to vertices of a, one for each pair.
    std::optional<Vec3> MeanWithin(int a, int b, float reach) const {
        Vec3 sum;
        float pairs = 0;
        for (int i = 0; i < counts[a]; i++) {
            points[b].ForEachWithin(points[a][i], reach, [&](int other) {
                sum += points[b][other];
                pairs++;
            });
        }
        return pairs > 0 ? std::optional(sum * (1 / pairs)) : std::nullopt;
    }

    bool Link(int parent, int child, FindPlace find) {
        if (isVisited[child] != 0) {
            return false;
        }
        const std::optional<Vec3> place = (this->*find)(parent, child);
        if (place) {
            props[child].place = *place;
            props[parent].children.push_back(child);
        }
        return place.has_value();
    }

    void LinkAll(int prop, FindPlace find) {
        isVisited[prop] = 1;
        for (int other = 0; other < std::ssize(props); other++) {
            if (Link(prop, other, find)) {
                LinkAll(other, find);
            }
        }
    }

    void ExtendEnds(int prop, bool& isLinked) {
        const std::vector<int> children = props[prop].children;
        for (const int child : children) {
            ExtendEnds(child, isLinked);
        }
        for (int other = 0; other < std::ssize(props) && children.empty(); other++) {
            if (Link(prop, other, &PropContacts::NearPlace)) {
                isLinked = true;
                LinkAll(other, &PropContacts::SharedPlace);
            }
        }
    }

    std::vector<PropNode>& props;
    std::vector<char> isVisited;
    std::vector<NearPoints> points;
    std::vector<int> counts;
    std::vector<float> radii;
};

void LinkByContacts(SceneRecord& scene, std::vector<PropNode>& props, PropLinks links) {
    auto root = props.begin();
    if (links == PropLinks::FromTheLowest) {
        root =
            std::ranges::max_element(props, {}, [](const PropNode& prop) { return prop.place.y; });
    } else if (const auto current = CurrentObject(scene)) {
        const auto found = std::ranges::find(props, *current, &PropNode::object);
        root = found != props.end() ? found : root;
    }
    // It becomes node 0, which is the root of the tree.
    std::rotate(props.begin(), root, root + 1);
    PropContacts(scene, props).LinkFrom(0);
}

} // namespace

Outcome MakeTreeOfProps(Edit& edit, PropLinks links) {
    SceneRecord& scene = edit.scene;
    if (!scene.multiSelectMode || scene.editTargetAdded || MarkedObjects(scene).empty()) {
        return Refused(links == PropLinks::Line
                           ? "This applies to a group of to be linked props as a tree."
                           : "This applies to a group of to be linked props as a recursive nodal "
                             "or vertical.");
    }
    std::vector<PropNode> props;
    for (const ObjectRef object : MarkedObjects(scene)) {
        if (HasOnlyPoints(ObjectOf(scene, object))) {
            return NoBonesForClouds();
        }
        props.push_back({object, PlaceOf(ObjectOf(scene, object)).position});
    }
    if (props.size() > maximumNodes) {
        return Refused("There is no room for so many bones.");
    }
    if (links == PropLinks::Line) {
        LinkInLine(scene, props);
    } else {
        LinkByContacts(scene, props, links);
    }

    std::unique_ptr<Skeleton> nodes;
    for (int i = 0; i < std::ssize(props); i++) {
        AddNode(nodes, props[i].place);
        for (ObjectVertex& vertex : ObjectOf(scene, props[i].object).vertices) {
            BindVertexToBone(vertex, i);
        }
        // Merged figures lose the bones of their vertices.
        scene.worldSkeletons[props[i].object.index] = nullptr;
    }
    for (int i = 0; i < std::ssize(props); i++) {
        nodes->bones[i].children = props[i].children;
    }

    Edit unwritten = {scene, edit.bench};
    Outcome merged = MergeObjects(unwritten, false);
    if (!IsDone(merged)) {
        return merged;
    }
    const ObjectRef object = *CurrentObject(scene);
    Object3D& mesh = ObjectOf(scene, object);
    if (mesh.status == roomStatus) {
        InvertFaceOrientationAndNormals(mesh);
    }
    mesh.status = exteriorStatus;
    mesh.name = links == PropLinks::Line ? "MERGED" : "NODALTREE";
    for (Bone& bone : nodes->bones) {
        bone.pivot -= PlaceOf(mesh).position;
    }
    scene.worldStates[object.index].boneList = std::move(nodes);
    MovePivot(edit, object, {});
    return Done();
}
