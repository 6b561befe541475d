#include "engine/animation/bones_from_mesh.h"

#include <algorithm>
#include <cassert>

#include "engine/animation/animation_claims.h"
#include "engine/animation/bone_attribution.h"
#include "engine/animation/skeleton_templates.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/animation/sphere_probe.h"
#include "engine/math/directions.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"

namespace {

constexpr int wholeBodyMode = 16; // and above

Vec3 LongestAxisOfBox(const Object3D& object) {
    const std::unique_ptr<BoundingTreeNode> box = BuildBoundingTree(object, 0, 0);
    return box->axes[LongestAxis(*box)];
}

struct SelectedFaces {
    Vec3 centre;
    float radius = 0; // of their corners around the centre
    int count = 0;
};

SelectedFaces MeasureSelection(const Object3D& object) {
    SelectedFaces selected;
    for (const ObjectFace& face : object.faces) {
        if (face.mark != 0) {
            for (const Vec3& corner : FaceCorners(object, face)) {
                selected.centre += corner;
            }
            selected.count++;
        }
    }
    if (selected.count > 0) {
        selected.centre *= 1 / (3 * static_cast<float>(selected.count));
    }
    for (const ObjectFace& face : object.faces) {
        if (face.mark != 0) {
            for (const Vec3& corner : FaceCorners(object, face)) {
                selected.radius = std::max(selected.radius, Vec3Length(corner - selected.centre));
            }
        }
    }
    return selected;
}

// A tree of bones while it grows. The object gets its bones when it is finished.
class GrowingTree {
public:
    // The object's faces have neighbours.
    GrowingTree(Object3D& object, const SelectedFaces& selected, int probeSegments,
                JobControl* control)
        : object(object),
          control(control),
          places(FindVertexPlaces(object)),
          corners(PackFaceVertices(object)),
          boneOf(object.vertices.size(), unattributedBone),
          probe(MakeSphereProbe(probeSegments)) {
        for (FaceVertices& face : corners) {
            face = {places[face[0]], places[face[1]], places[face[2]]};
        }
        for (ObjectFace& face : object.faces) {
            face.tag = face.mark != 0 ? 1 : 0;
        }
        PropagateTagRings(object);
        mesh = MakeProbedMesh(object);
        for (int face = 0; face < FaceCount(object); face++) {
            if (mesh.rings[face] != 0) {
                SetBone(corners[face], 0);
            }
        }
        InitBone(tree, -1, 0).pivot = selected.centre;
        tree.root = 0;
    }

    const Vec3& Pivot(int bone) const { return tree.bones[bone].pivot; }

    // What leads away from the centre; nothing when the tree can't grow any more.
    std::vector<ProbePatch> Probe(const Vec3& centre, float radius) {
        if (IsCancelled() || limitReached) {
            return {};
        }
        RecentreSphereProbe(centre, radius, probe, mesh);
        return FindSphereProbePatches(probe, mesh);
    }

    // -1: the tree is full.
    int AddBone(int parent, const Vec3& pivot) {
        const int bone = CountBones(tree);
        if (bone == maximumGrownBones || !AddChildBone(tree.bones[parent], bone)) {
            limitReached = true;
            return -1;
        }
        InitBone(tree, parent, bone).pivot = pivot;
        Report(0.2f + 0.6f * static_cast<float>(bone) / static_cast<float>(maximumGrownBones));
        return bone;
    }

    // Gives the bone the surface behind the patch.
    void TakeSpike(int bone, const ProbePatch& patch, const Vec3& direction, float radius) {
        const Vec4 plane = {direction.x, direction.y, direction.z,
                            -Vec3Dot(direction, patch.centre)};
        TakeFaces(bone, FloodSpikeFaces(mesh, patch.faces, plane, radius));
    }
    void TakeOutward(int bone, const ProbePatch& patch) {
        TakeFaces(bone, FloodOutwardFaces(mesh, patch.faces));
    }
    // Makes a bone that takes over what its parent has of that surface. -1: that is nothing, as
    // where a ring closes, or the tree is full.
    int AddBranch(int parent, const ProbePatch& patch) {
        const std::vector<int> faces = FloodOutwardFaces(mesh, patch.faces);
        const bool any = std::ranges::any_of(faces, [&](int face) {
            return std::ranges::count(corners[face], parent, [&](int p) { return boneOf[p]; }) > 0;
        });
        const int bone = any ? AddBone(parent, patch.centre) : -1;
        if (bone != -1) {
            TakeFacesFrom(parent, bone, faces);
        }
        return bone;
    }
    void TakeFacesFrom(int other, int bone, const std::vector<int>& faces) {
        for (const int face : faces) {
            for (const int place : corners[face]) {
                if (boneOf[place] == other) {
                    boneOf[place] = static_cast<uint16_t>(bone);
                }
            }
        }
    }

    // Gives every face one bone, and writes all results. firstDecides: where faces of several bones
    // meet the first one decides, but faces within a bone keep it; else the last.
    BoneGrowth Finish(Skeleton& bones, bool firstDecides) {
        for (size_t i = 0; i < boneOf.size(); i++) {
            boneOf[i] = boneOf[places[i]];
        }
        PropagateBoneAttribution(object, boneOf);
        if (IsCancelled()) {
            return BoneGrowth::Cancelled;
        }
        UniteFaces(firstDecides);
        for (int i = 0; i < VertexCount(object); i++) {
            const uint16_t bone = boneOf[places[i]];
            object.vertices[i].bones = {bone == unattributedBone ? uint16_t{0} : bone};
            object.vertices[i].weights = {1};
        }
        for (ObjectFace& face : object.faces) {
            face.mark = 0;
        }
        object.changed = true;
        bones = std::move(tree);
        assert(IsSoundSkeleton(bones) && HasOnlyBonesOf(object, bones));
        Report(1);
        return limitReached ? BoneGrowth::LimitReached : BoneGrowth::Complete;
    }

private:
    void SetBone(const FaceVertices& face, int bone) {
        for (const int place : face) {
            boneOf[place] = static_cast<uint16_t>(bone);
        }
    }
    void TakeFaces(int bone, const std::vector<int>& faces) {
        for (const int face : faces) {
            SetBone(corners[face], bone);
        }
    }

    void UniteFaces(bool firstDecides) {
        std::vector<char> decided(boneOf.size());
        const auto decide = [&](const FaceVertices& face) {
            decided[face[0]] = decided[face[1]] = decided[face[2]] = 1;
        };
        const auto isUnited = [&](const FaceVertices& face) {
            return boneOf[face[0]] == boneOf[face[1]] && boneOf[face[1]] == boneOf[face[2]];
        };
        if (firstDecides) {
            for (const FaceVertices& face : corners) {
                if (isUnited(face)) {
                    decide(face);
                }
            }
        }
        for (const FaceVertices& face : corners) {
            if (isUnited(face)) {
                continue;
            }
            // The bone of two corners; else that of the first.
            const uint16_t bone =
                boneOf[face[1]] == boneOf[face[2]] ? boneOf[face[1]] : boneOf[face[0]];
            for (const int place : face) {
                boneOf[place] = decided[place] != 0 ? boneOf[place] : bone;
            }
            if (firstDecides) {
                decide(face);
            }
        }
    }

    bool IsCancelled() const { return control != nullptr && control->cancelled; }
    void Report(float progress) {
        if (control != nullptr) {
            control->progress = progress;
        }
    }

    Object3D& object;
    JobControl* control;
    std::vector<int> places;           // of each vertex, the first one there
    PackedArray<FaceVertices> corners; // places of the faces' corners
    std::vector<uint16_t> boneOf;      // by place
    Skeleton tree;
    SphereProbe probe;
    ProbedMesh mesh;
    bool limitReached = false;
};

// ---- Spike balls

// At most one more bone behind a spike.
void ExtendSpikeBone(GrowingTree& tree, int bone, const Vec3& centre, float radius,
                     const Vec3& direction) {
    for (const ProbePatch& patch : tree.Probe(centre, radius)) {
        if (Vec3Dot(DirectionBetween(tree.Pivot(bone), patch.centre), direction) > 0.75f) {
            if (const int next = tree.AddBone(bone, patch.centre); next != -1) {
                tree.TakeOutward(next, patch);
            }
            return;
        }
    }
}

void GrowSpikeBones(GrowingTree& tree, int mode, const Vec3& centre, float radius) {
    struct Spike {
        int bone;
        Vec3 direction;
    };
    const std::vector<ProbePatch> patches = tree.Probe(centre, radius);
    std::vector<Spike> spikes;
    for (const ProbePatch& patch : patches) {
        const Vec3 direction = DirectionBetween(centre, patch.centre);
        const int bone = tree.AddBone(0, patch.centre);
        if (bone == -1) {
            return;
        }
        tree.TakeSpike(bone, patch, direction, radius);
        spikes.push_back({bone, direction});
    }
    if (mode >= 2) {
        for (size_t i = 0; i < spikes.size(); i++) {
            ExtendSpikeBone(tree, spikes[i].bone, patches[i].centre, radius * patches[i].size * 3,
                            spikes[i].direction);
        }
    }
}

// ---- Trunks

// Where the tree grows on.
struct Shoot {
    int bone;
    Vec3 centre;
    float radius;
    Vec3 direction;
    int depth = 0; // 0: a trunk, which is followed to its end before it branches
};

// Appends the shoots that come out of this one.
void GrowTrunkBones(GrowingTree& tree, int mode, Shoot shoot, std::vector<Shoot>& shoots) {
    const float least = mode > wholeBodyMode ? 0.2f : -0.1f;
    // At the end of a limb the probe finds the patch again in which the bone stands.
    const auto isForward = [&](const ProbePatch& patch) {
        Vec3 way = patch.centre - tree.Pivot(shoot.bone);
        return Vec3NormalizeReturnLength(way) > 0.1f * shoot.radius &&
               Vec3Dot(way, shoot.direction) > least;
    };

    std::vector<ProbePatch> patches = tree.Probe(shoot.centre, shoot.radius);
    while (shoot.depth == 0 && patches.size() == 2) {
        const auto patch = std::ranges::find_if(patches, isForward);
        const int bone = patch == patches.end() ? -1 : tree.AddBranch(shoot.bone, *patch);
        if (bone == -1) {
            break;
        }
        shoot.direction = DirectionBetween(tree.Pivot(shoot.bone), patch->centre);
        shoot.bone = bone;
        patches = tree.Probe(patch->centre, shoot.radius);
    }

    for (const ProbePatch& patch : patches) {
        const int bone = isForward(patch) ? tree.AddBranch(shoot.bone, patch) : -1;
        if (bone == -1) {
            continue;
        }
        const float length = Vec3Length(patch.centre - tree.Pivot(shoot.bone));
        if (mode < wholeBodyMode ||
            (length > 0.5f * shoot.radius && length < 1.65f * shoot.radius)) {
            shoots.push_back({bone, patch.centre, shoot.radius * patch.size * 0.6f,
                              DirectionBetween(tree.Pivot(shoot.bone), patch.centre),
                              shoot.depth + 1});
        }
    }
}

// The bones at both ends of the middle take what lies beyond them.
std::vector<Shoot> DivideBody(GrowingTree& tree, const Object3D& object, const Vec3& centre,
                              const Vec3& axis, float radius) {
    std::vector<Shoot> ends;
    for (const float side : {0.75f, -0.75f}) {
        const Vec3 end = centre + axis * (side * radius);
        const Vec3 direction = DirectionBetween(centre, end);
        const int bone = tree.AddBone(0, end);
        std::vector<int> beyond;
        for (int i = 0; i < FaceCount(object); i++) {
            const std::array<Vec3, 3> corners = FaceCorners(object, object.faces[i]);
            const Vec3 middle = (corners[0] + corners[1] + corners[2]) * (1.0f / 3);
            if (Vec3Dot(direction, middle - end) > 0) {
                beyond.push_back(i);
            }
        }
        tree.TakeFacesFrom(0, bone, beyond);
        ends.push_back({bone, end, radius, direction});
    }
    return ends;
}

// Measures the selection and links the faces; nothing without a selection.
SelectedFaces Prepare(Object3D& object, JobControl* control) {
    EnsureObjectLoaded(object);
    const SelectedFaces selected = MeasureSelection(object);
    if (selected.count > 0) {
        BuildFaceNeighboursWelded(object);
        if (control != nullptr) {
            control->progress = 0.2f;
        }
    }
    return selected;
}

// The middle of the body between shoulders and hips, across the way that it looks.
Vec3 TrunkCentre(const Object3D& object, const ObjectBounds& bounds) {
    const Vec3 centre = (bounds.min + bounds.max) * 0.5f;
    const float height = bounds.max.y - bounds.min.y, reach = height / 8;
    Vec3 sum;
    int count = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        const float fromTop = vertex.y - bounds.min.y;
        if (fromTop > 0.2f * height && fromTop < 0.5f * height &&
            std::abs(vertex.x - centre.x) < reach && std::abs(vertex.z - centre.z) < reach) {
            sum += Position(vertex);
            count++;
        }
    }
    return count > 0 ? sum * (1 / static_cast<float>(count)) : centre;
}

// Puts a straight arm of its own length out to this reach, so that it lies in the mesh whether that
// holds its arms level or lets them hang.
void ReachOut(Skeleton& biped, const std::string& side, float reach) {
    const auto bone = [&](const char* name) -> Vec3& {
        return biped.bones[FindBoneByName(biped, biped.root, side + name)].pivot;
    };
    Vec3 &elbow = bone("_elbow"), &hand = bone("_hand");
    const Vec3 shoulder = bone("_shoulder");
    const float upper = Vec3Length(elbow - shoulder), length = upper + Vec3Length(hand - elbow);
    const float across = std::clamp(reach - std::abs(shoulder.x), 0.0f, length);
    const float down = std::sqrt(length * length - across * across);
    const Vec3 way = {shoulder.x < 0 ? -across : across, down, 0};
    elbow = shoulder + way * (upper / length);
    hand = shoulder + way;
}

} // namespace

BoneGrowth BuildSpikeBallBones(Object3D& object, Skeleton& bones, int mode, JobControl* control) {
    const SelectedFaces selected = Prepare(object, control);
    if (selected.count == 0) {
        return BoneGrowth::NoFaceSelected;
    }
    GrowingTree tree(object, selected, 24, control);
    GrowSpikeBones(tree, mode, selected.centre, 0.55f * selected.radius);
    return tree.Finish(bones, false);
}

BoneGrowth BuildTrunkBones(Object3D& object, Skeleton& bones, int mode, JobControl* control) {
    const SelectedFaces selected = Prepare(object, control);
    if (selected.count == 0) {
        return BoneGrowth::NoFaceSelected;
    }
    const bool wholeBody = mode >= wholeBodyMode;
    const Vec3 axis = wholeBody ? LongestAxisOfBox(object) : Vec3();
    GrowingTree tree(object, selected, wholeBody ? 10 : 16, control);
    const float radius = (wholeBody ? 2.24f : 1.4f) * selected.radius;
    std::vector<Shoot> shoots;
    if (wholeBody) {
        shoots = DivideBody(tree, object, selected.centre, axis, radius);
    } else {
        Vec3 middle;
        ObjectVertexCentroid(object, middle);
        shoots = {{0, selected.centre, radius, DirectionBetween(selected.centre, middle)}};
    }
    // Branches of the same depth grow together, so that all limbs get some when the tree is full.
    for (size_t i = 0; i < shoots.size(); i++) {
        if (shoots[i].depth < mode) {
            GrowTrunkBones(tree, mode, shoots[i], shoots);
        }
    }
    return tree.Finish(bones, true);
}

bool FitBipedSkeleton(Object3D& object, std::unique_ptr<Skeleton>& skeleton) {
    // What stands around the template, whose feet are at y = 30.
    constexpr float bodyTop = -10, bodyHeight = 41, bodyDepth = 25;
    constexpr float handsInWidth = 0.95f;
    if (skeleton != nullptr || !EnsureObjectLoaded(object) || object.vertices.empty()) {
        return false;
    }
    skeleton = std::make_unique<Skeleton>();
    BuildBipedTemplate(*skeleton);
    skeleton->origin = StandingPosition(object);

    const ObjectBounds bounds = VertexBounds(object);
    const Vec3 size = bounds.max - bounds.min;
    const bool isWideAlongX = size.x > size.z;
    const float scale = size.y / bodyHeight;
    ScaleSkeleton(*skeleton, scale, scale, std::min(size.x, size.z) / bodyDepth / 2);
    for (const char* side : {"L", "R"}) {
        ReachOut(*skeleton, side, handsInWidth / 2 * std::max(size.x, size.z));
    }
    for (Bone& bone : skeleton->bones) {
        if (!isWideAlongX) {
            std::swap(bone.pivot.x, bone.pivot.z);
        }
    }
    const Vec3 trunk = TrunkCentre(object, bounds);
    TranslateSkeleton(*skeleton, trunk.x, bounds.min.y - bodyTop * scale, trunk.z);
    return true;
}

bool FitQuadrupedSkeleton(Object3D& object, std::unique_ptr<Skeleton>& skeleton) {
    if (skeleton != nullptr || !EnsureObjectLoaded(object) || object.vertices.empty()) {
        return false;
    }
    skeleton = std::make_unique<Skeleton>();
    BuildQuadrupedTemplate(*skeleton);
    skeleton->origin = StandingPosition(object);

    const ObjectBounds bounds = VertexBounds(object);
    const Vec3 size = bounds.max - bounds.min, centre = (bounds.min + bounds.max) * 0.5f;
    if (size.x > size.z) { // the template's body lies along z
        for (Bone& bone : skeleton->bones) {
            bone.pivot = {bone.pivot.z, bone.pivot.y, -bone.pivot.x};
        }
    }
    const PivotExtents pivots = ComputePivotExtents(*skeleton, skeleton->root);
    const Vec3 pivotSize = pivots.largest - pivots.smallest;
    ScaleSkeleton(*skeleton, 0.95f * size.x / pivotSize.x, 0.95f * size.y / pivotSize.y,
                  0.95f * size.z / pivotSize.z);
    TranslateSkeleton(*skeleton, centre.x, centre.y - 2 * size.y / 3, centre.z);
    return true;
}
