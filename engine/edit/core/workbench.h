#pragma once

// What operations keep beside the scene from one to the next: stored objects, the shape path, the
// values of generators. Each session has one. Only the path is saved, and comes back by undo.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/scene/object_ref.h"
#include "platform/basics/random.h"
#include "platform/basics/share.h"

// Objects that new ones are copied from; null: the place is empty.
struct ObjectBanks {
    std::array<std::unique_ptr<Object3D>, 4> bankObjects;
    int bankChoice = 0; // that generators copy; negative: they take the current object
    std::unique_ptr<Object3D> replicateObject;
    std::array<std::unique_ptr<Object3D>, 3> replicateHistory; // newest first
    // The added objects that the replicate and those before it are instances of; 0: none.
    std::array<ObjectId, 4> replicateSources = {};
};

// Where a new object stands, seen from the current one.
enum class Placement { Center, Ground, Up };

// What shapes the primitives.
struct GenerateParameters {
    int number = 8;
    int dimX = 4, dimY = 4, dimZ = 4;
    int parameter = 8;
    int style = 0; // 1: bevelled
    Placement placement = Placement::Center;
    bool askEachTime = false;
    int demiQuarts = 2;
};

struct Workbench {
    std::shared_ptr<ObjectBanks> banks = std::make_shared<ObjectBanks>(); // tabs share them
    std::string projectFolder; // that the names of files in lines start from

    std::vector<Vec3> shapePath, shapeBackup;
    std::vector<uint8_t> shapePathSelection; // for each point

    GenerateParameters generateParameters;
    int primitiveStyle = 0; // of the keyword ADD; 1: bevelled. Lines begin with 0.
    std::string objectBaseName = "OBJ";
    Vec3 snappedPlacementOffset; // of new objects from the current one

    bool ghostOption = true, fullBooleanOption = false; // of the boolean operations
    bool metaballsDirty = false;                        // their surface is to be built again

    // For what may differ each time. What has to replay takes OperationRandomTable, or a seed.
    RandomGenerator random;

    // What one subject remembers: it defines a record in its own header, and takes shares.Get<T>().
    ShareSet shares;
};
