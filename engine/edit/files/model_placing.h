#pragma once

// Puts the objects of a model into a scene, with their textures, bones and frames.

#include "engine/edit/core/edit.h"
#include "engine/edit/files/model_reading.h"

struct Workbench;

// Who asks for the import, which decides where the objects stand and what is selected afterwards.
enum class ImportStyle {
    Chosen,  // around the current world object; they are selected
    Dropped, // where the file has them, each with its origin in its centroid
    Fetched, // by a line: around the current world object, centred; added ones are "WOA n"
};

struct ModelImportOptions {
    ImportStyle style = ImportStyle::Chosen;
    bool importTextures = true;
    bool importPreserveIndices = false; // without textures, materials keep their numbers
    bool importMergeAll = false;        // into one object, without bones
    bool importToAdded = false;
    // The added object "chair_2" replaces all that are named "chair". OBJ files are then read
    // without the position in their comment.
    bool nameMatching = false;
    bool shareOldSlots = false;     // pictures that the scene has aren't added again
    std::optional<Vec3> place = {}; // of the model's origin; none: the current world object's
};

// How the file has to be read for an import with these options.
ImportOptions ReadingOptions(Workbench& bench, const ModelImportOptions& options);

// Imports the selected names of a model that was read from this path. Loading its pictures is long
// work, during which nobody else may use the model.
Outcome Import3DWithTextures(Edit& edit, const std::string& path,
                             std::shared_ptr<ModelImport> model, const ModelImportOptions& options);

// Reads these files as long work, and imports all that they hold. Files that are refused are
// reported, and the others imported all the same.
Outcome ImportWholeModels(Edit& edit, const std::vector<std::string>& paths,
                          const ModelImportOptions& options);

// The same for files that were dropped on the window. MD2 and MD3 files become added objects.
Outcome ImportObjectFiles(Edit& edit, const std::vector<std::string>& paths);

// The selected nodes as they stand in the model, with the model's numbers of materials.
std::unique_ptr<Object3D> MergeSelectedNodes(const ModelImport& model);

// The lines "KEYWORD GET (name)" of the selected names. Where several names are equal, all but the
// first have their place in the list behind them.
void JournalSelectedNames(Edit& edit, std::string_view keyword, const ModelImport& model);
