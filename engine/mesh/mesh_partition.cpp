#include "engine/mesh/mesh_partition.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>
#include <utility>

#include "engine/mesh/edge_lists.h"
#include "engine/mesh/face_tags.h"
#include "platform/basics/free_memory.h"

namespace {

// ---- The tree, over faces or clusters alike

// What the cuts look at of a face or cluster.
struct Extent {
    std::array<float, 3> min, max;
    std::array<double, 3> sum = {}; // of the corners
    int corners = 0;

    Extent() {
        min.fill(std::numeric_limits<float>::max());
        max.fill(std::numeric_limits<float>::lowest());
    }
    void Add(const Object3D& object, int face) {
        for (const Vec3& corner : FaceCorners(object, object.faces[face])) {
            const std::array<float, 3> at = {corner.x, corner.y, corner.z};
            for (int axis = 0; axis < 3; axis++) {
                min[axis] = std::min(min[axis], at[axis]);
                max[axis] = std::max(max[axis], at[axis]);
                sum[axis] += at[axis];
            }
            corners++;
        }
    }
};

struct TreeBuild {
    const std::vector<Extent>& extents; // of the items
    const PartitionRules& rules;
    size_t leafSize; // a set of no more items isn't cut
    MeshPartition& partition;
};

// The axes in the order of the cuts: 0 for x to 2 for z. With two axes the last is only a start.
int CutAxis(const PartitionRules& rules, int step) {
    constexpr std::array<int, 3> withTwo = {0, 2, 1};
    return rules.twoAxes ? withTwo[step] : step;
}

int NextStep(const PartitionRules& rules, int step) {
    return (step + 1) % (rules.twoAxes ? 2 : 3);
}

std::unique_ptr<MeshPartitionNode> MakeLeaf(const TreeBuild& build, std::vector<int> items) {
    auto leaf = std::make_unique<MeshPartitionNode>();
    if (build.partition.clusters.empty()) {
        leaf->faces = std::move(items);
        return leaf;
    }
    leaf->clusters = std::move(items);
    for (const int cluster : leaf->clusters) {
        const std::vector<int>& faces = build.partition.clusters[cluster].faces;
        leaf->faces.insert(leaf->faces.end(), faces.begin(), faces.end());
    }
    return leaf;
}

std::unique_ptr<MeshPartitionNode> BuildNode(const TreeBuild& build, std::vector<int> items,
                                             int depth, int step) {
    // The mean corner, and how far the items reach from it.
    std::array<double, 3> sum = {};
    double corners = 0;
    for (const int item : items) {
        for (int axis = 0; axis < 3; axis++) {
            sum[axis] += build.extents[item].sum[axis];
        }
        corners += build.extents[item].corners;
    }
    std::array<float, 3> middle, reach = {};
    for (int axis = 0; axis < 3; axis++) {
        middle[axis] = static_cast<float>(sum[axis] / corners);
        for (const int item : items) {
            const Extent& extent = build.extents[item];
            reach[axis] = std::max(
                {reach[axis], extent.max[axis] - middle[axis], middle[axis] - extent.min[axis]});
        }
    }

    // Take the first axis on which a cut parts the items. Each one that doesn't uses up a level.
    constexpr int axisCount = 3;
    for (int tries = 0; tries < axisCount && depth > 0 && items.size() > build.leafSize; tries++) {
        const int axis = CutAxis(build.rules, step);
        const bool cutsAlways = build.rules.twoAxes && step == 2;
        step = NextStep(build.rules, step);
        depth--;
        if (!cutsAlways && !(reach[axis] >= build.rules.limit)) {
            continue;
        }
        std::vector<int> front, back;
        for (const int item : items) {
            if (build.extents[item].max[axis] > middle[axis]) {
                front.push_back(item);
            }
            if (build.extents[item].min[axis] <= middle[axis]) {
                back.push_back(item);
            }
        }
        if (front.size() == items.size() && back.size() == items.size()) {
            continue;
        }
        FreeMemory(items);
        auto node = std::make_unique<MeshPartitionNode>();
        node->plane = {axis == 0 ? 1.0f : 0.0f, axis == 1 ? 1.0f : 0.0f, axis == 2 ? 1.0f : 0.0f,
                       -middle[axis]};
        node->front = BuildNode(build, std::move(front), depth, step);
        node->back = BuildNode(build, std::move(back), depth, step);
        return node;
    }
    return MakeLeaf(build, std::move(items));
}

void BuildTree(MeshPartition& partition, const std::vector<Extent>& extents, size_t leafSize,
               int depth, const PartitionRules& rules, int firstStep) {
    constexpr int deepest = 16; // large faces cross every cut, so each level may double the work
    if (extents.empty()) {
        return;
    }
    std::vector<int> items(extents.size());
    std::iota(items.begin(), items.end(), 0);
    partition.root = BuildNode({extents, rules, leafSize, partition}, std::move(items),
                               std::min(depth, deepest), firstStep);
}

// ---- Clusters

// The number of each face's cluster, from 0 in the order of their first faces.
std::vector<int> FindClusters(const Object3D& source) {
    // The flood tags faces with the tag 0 and keeps to the same closing.
    const FoundNeighbours neighbours = FindNeighbourFaces(source);
    Object3D object;
    object.faces = source.faces;
    for (ObjectFace& face : object.faces) {
        face.closing = static_cast<int16_t>(face.tag);
        face.tag = 0;
    }
    int clusterCount = 0;
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].tag == 0) {
            clusterCount++;
            FloodTagCoplanarSameMaterial(object, i, i, clusterCount, &neighbours);
            object.faces[i].tag = clusterCount; // also of a face without a normal
        }
    }

    std::vector<int> clusterOfFace(object.faces.size());
    for (size_t i = 0; i < object.faces.size(); i++) {
        clusterOfFace[i] = object.faces[i].tag - 1;
    }
    return clusterOfFace;
}

ContourList TraceContours(const Object3D& object, const std::vector<int>& faces) {
    EdgeToggleList edges;
    EdgeToggleListInit(edges, 3 * static_cast<int>(faces.size()));
    for (const int number : faces) {
        const ObjectFace& face = object.faces[number];
        EdgeToggle(edges, face.n0, face.n1);
        EdgeToggle(edges, face.n1, face.n2);
        EdgeToggle(edges, face.n2, face.n0);
    }
    ContourList contours;
    for (int first = 0; first < static_cast<int>(edges.entries.size()); first++) {
        if (edges.entries[first].removed || edges.entries[first].flag != 0) {
            continue;
        }
        // The first edge stays open until its loop comes back to it.
        Contour& contour = contours.emplace_back();
        int edge = first;
        do {
            contour.push_back(edges.entries[edge].a);
            edge = EdgeToggleListFindOpen(edges, edges.entries[edge].b);
            if (edge >= 0) {
                edges.entries[edge].flag = 1;
            }
        } while (edge >= 0 && edge != first);
        edges.entries[first].flag = 1;
        SimplifyContour(contour, object.vertices);
    }
    return contours;
}

// ---- Asking

struct Reach {
    bool front, back;
    bool frontFirst = true;
};

// findReach(plane) tells which sides of a cut to enter.
template <typename FindReach, typename Visit>
void VisitLeaves(const MeshPartitionNode& node, const FindReach& findReach, const Visit& visit) {
    if (!node.front) {
        visit(node);
        return;
    }
    const Reach reach = findReach(node.plane);
    if (reach.front && reach.frontFirst) {
        VisitLeaves(*node.front, findReach, visit);
    }
    if (reach.back) {
        VisitLeaves(*node.back, findReach, visit);
    }
    if (reach.front && !reach.frontFirst) {
        VisitLeaves(*node.front, findReach, visit);
    }
}

} // namespace

void BuildMeshFacePartition(MeshPartition& partition, int depth, const Object3D& object,
                            const PartitionRules& rules) {
    partition = MeshPartition();
    std::vector<Extent> extents(object.faces.size());
    for (int i = 0; i < FaceCount(object); i++) {
        extents[i].Add(object, i);
    }
    BuildTree(partition, extents, 1, depth, rules, 0);
}

void BuildMeshClusterPartition(MeshPartition& partition, int depth, const Object3D& object,
                               const PartitionRules& rules) {
    partition = MeshPartition();
    const std::vector<int> clusterOfFace = FindClusters(object);
    std::vector<Extent> extents;
    for (int i = 0; i < FaceCount(object); i++) {
        const size_t cluster = clusterOfFace[i];
        if (cluster >= partition.clusters.size()) {
            partition.clusters.resize(cluster + 1);
            extents.resize(cluster + 1);
        }
        partition.clusters[cluster].faces.push_back(i);
        extents[cluster].Add(object, i);
    }
    for (FaceCluster& cluster : partition.clusters) {
        cluster.contours = TraceContours(object, cluster.faces);
    }
    BuildTree(partition, extents, 2, depth, rules, rules.twoAxes ? 2 : 0);
}

void CollectFacesNearPoint(const MeshPartition& partition, const Vec3& centre, float radius,
                           const Mat4& matrix, NearFaces& result) {
    result.faces.clear();
    if (!partition.root) {
        return;
    }
    Mat4 toObject;
    Mat4Inverse(toObject, matrix);
    const Vec3 point = Transformed(centre, toObject);
    const auto findReach = [&](const Vec4& plane) {
        const float distance = PlaneDistance(plane, point);
        return Reach{!(distance < -radius), !(distance > radius)};
    };
    VisitLeaves(*partition.root, findReach, [&](const MeshPartitionNode& leaf) {
        for (const int face : leaf.faces) {
            if (face >= static_cast<int>(result.isFound.size())) {
                result.isFound.resize(face + 1);
            }
            if (!result.isFound[face]) {
                result.isFound[face] = 1;
                result.faces.push_back(face);
            }
        }
    });
    for (const int face : result.faces) {
        result.isFound[face] = 0;
    }
}

std::vector<int> CollectClustersInPyramid(const MeshPartition& partition,
                                          const std::array<Vec3, 5>& points, const Mat4& matrix) {
    std::vector<int> clusters;
    if (!partition.root) {
        return clusters;
    }
    Mat4 toObject;
    Mat4Inverse(toObject, matrix);
    std::array<Vec3, 5> inObject;
    std::transform(points.begin(), points.end(), inObject.begin(),
                   [&](const Vec3& point) { return Transformed(point, toObject); });
    const auto findReach = [&](const Vec4& plane) {
        const auto isInFront = [&](const Vec3& point) { return PlaneDistance(plane, point) > 0; };
        return Reach{std::any_of(inObject.begin(), inObject.end(), isInFront),
                     !std::all_of(inObject.begin(), inObject.end(), isInFront),
                     isInFront(inObject[0])};
    };
    std::vector<char> isFound(partition.clusters.size());
    VisitLeaves(*partition.root, findReach, [&](const MeshPartitionNode& leaf) {
        for (const int cluster : leaf.clusters) {
            if (!isFound[cluster]) {
                isFound[cluster] = 1;
                clusters.push_back(cluster);
            }
        }
    });
    return clusters;
}
