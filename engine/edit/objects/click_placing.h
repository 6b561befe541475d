#pragma once

// Puts copies of the replicate, plants and lamps at points that the user clicks.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneRecord;

// A share of the workbench.
struct PlacingSettings {
    int placingYaw = 0;         // degrees
    bool groupToSingle = false; // copies join the one that was placed last
    ObjectId singleGroup = 0;   // that one; 0: none
};

struct PlacingOptions {
    bool minds = true;                   // other added objects: it goes on top of them
    bool snapsX = false, snapsZ = false; // and touches their sides
    bool stands = false;                 // on the point, instead of having its origin there
};

// The y of its lowest point, since y grows downwards; at least -10,000.
float HighestVertexY(const Object3D& object);

// The replicate, or the added object that it is an instance of. Null: there is none.
const Object3D* ShapeOfReplicate(const Edit& edit);
bool IsReplicateInstance(const Edit& edit); // not in another tab
// An instance, if it is one; else a mesh named "SINGLE". Null: there is no replicate.
std::unique_ptr<Object3D> CopyOfReplicate(const Edit& edit);
// The added object that the next copy joins, if the settings say that copies do.
std::optional<ObjectRef> PlacedGroup(Edit& edit);
// Meshes join that one.
Outcome AddPlacedCopy(Edit& edit, std::unique_ptr<Object3D> copy);
// Where a copy would go after a click on this point. There must be a replicate.
Vec3 ReplicatePlace(Edit& edit, const Vec3& point, const PlacingOptions& options);

// None of them changes what is selected.
Outcome PlaceReplicate(Edit& edit, const Vec3& point, const PlacingOptions& options);
// The group that copies have joined gets the current object's origin, or else its own middle.
Outcome FinishPlacedGroup(Edit& edit);
struct PatchPlacing {
    int face = 0; // of the current object, where the patch lies
    // The tags of its vertices name those of the object that they lie over.
    bool isPieceOfSurface = false;
    bool joinsGroup = false;
};
// A mesh that stands in the world, with its faces turned to who looks at the current object. It
// joins that object and follows its bones, or with joinsGroup and groupToSingle joins the group.
Outcome PlaceTexturePatch(Edit& edit, const Object3D& patch, const PatchPlacing& placing);
Outcome PlaceVegetal(Edit& edit, int source, const Vec3& point);
// A little in front of the face.
Outcome AddLightOnFace(Edit& edit, const Vec3& point, const Vec3& normal);

// The colour of new lights. Projects keep it.
Vec3 CurrentLightColour(const SceneRecord& scene);
void SetCurrentLightColour(SceneRecord& scene, const Vec3& colour);
