#pragma once

// After one bone, here a node, was posed by hand: carries the change into its stored poses, from
// the key `first` to the last one. Nothing happens for a node that doesn't exist.

#include <vector>

#include "engine/animation/key_edits.h"

struct Object3D;

// Calls change(pose) for the node's poses in these keys.
template <typename Change>
void ChangeNodeKeys(Skeleton& tree, int node, KeySpan range, Change change) {
    range = ExistingKeys(range);
    for (int key = range.start; key < range.end && FindBoneById(tree, node) != nullptr; key++) {
        change(EditKeyPose(tree, key, node));
    }
}

// ---- The pose as it is

struct FixedParts {
    bool turns = true;
    bool x = true, y = true, z = true; // of the translation
};
void FixNode(Skeleton& tree, int node, int first, const FixedParts& parts = {});

// ---- What differs between the pose and a key

// The key `first` comes to turn as the pose does, and the later ones change alike. The pose is that
// of this key then.
void AdaptNodeTurns(Skeleton& tree, int node, int first);
// The same by the difference to any key, in any keys. The pose stays.
void ApplyPoseDifference(Skeleton& tree, int node, int referenceKey, KeySpan range,
                         bool withTranslation);

// ---- Translations

// The keys lose the translation of the pose, which ends at rest.
void TakeTranslationFromKeys(Skeleton& tree, int node, int first);
void AddTranslationToKeys(Skeleton& tree, int node, int first);
// The keys lose the translation of the pose, which becomes that of the first one. intoOneAxis: they
// also lose the larger one of their ways along x and z.
void AdaptGround(Skeleton& tree, int node, int first, bool intoOneAxis);
// Moves the node in each key so that the lowest joint is as low as at rest.
void ApplyGround(Skeleton& tree, int node, int first);
// Moves the mesh and all pivots: the node's comes to the origin.
void RecentreOnNode(Object3D& object, Skeleton& tree, int node);

// ---- Turns of a chain: the node, its first child, and so on to the end

struct BoneTurn {
    Vec3 euler;
    Quat orientation;
};
std::vector<int> FirstChildChain(const Skeleton& tree, int node);
std::vector<BoneTurn> CopyChainTurns(const Skeleton& tree, int node);
void PasteChainTurns(Skeleton& tree, int node, const std::vector<BoneTurn>& turns);
void PasteChainTurnsIntoKeys(Skeleton& tree, int node, int first,
                             const std::vector<BoneTurn>& turns);
