// The importers and exporters of the menu "Files", and the importers of the banks.

#include "editor/commands/command.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/scene/scene_record.h"

namespace {

// Tells the user why not.
bool MayImport(EditorProgram& program) {
    if (CurrentScene(program).superRender) {
        ShowMessageText(program, importRenderModeMessage);
    }
    return !CurrentScene(program).superRender;
}

void Import(EditorProgram& program, const CommandCall& call) {
    if (MayImport(program)) {
        MeshImporterDialog(program, call.id);
    }
}

void ImportMultiple(EditorProgram& program, const CommandCall& call) {
    if (MayImport(program)) {
        ImportMultipleObjDialog(program, call.id);
    }
}

void ImportToBank(EditorProgram& program, const CommandCall& call) {
    MeshImporterBankDialog(program, call.id, call.level);
}

template <ExportType type>
void Export(EditorProgram& program, const CommandCall& call) {
    ExportDialog(program, call.id, type);
}

constexpr Command rows[] = {
    {importCommandId, "Import", Needs::NoModule, Import},
    {650, "Importer", Needs::NoModule, Import},
    {663, "Importer", Needs::NoModule, Import},
    {16325, "Import Multiple", Needs::Nothing, ImportMultiple},
    {40172, "Mesh Importer Bank", Needs::NoModule, ImportToBank, 0},
    {40173, "Mesh Importer Bank", Needs::NoModule, ImportToBank, 1},
    {40174, "Mesh Importer Bank", Needs::NoModule, ImportToBank, 2},
    {40175, "Mesh Importer Bank", Needs::NoModule, ImportToBank, 3},

    {40161, ".3D Export", Needs::NoModule, Export<ExportType::OwnMesh>},
    {238, ".3DS Export", Needs::NoModule, Export<ExportType::Studio>},
    {236, ".ASC Export", Needs::NoModule, Export<ExportType::Asc>},
    {494, ".PCB Export", Needs::NoModule, Export<ExportType::Pcb>},
    {588, ".X Export", Needs::NoModule, Export<ExportType::DirectX>},
    {649, ".XML Export", Needs::NoModule, Export<ExportType::Xml3d>},
    {673, ".MESH Export", Needs::NoModule, Export<ExportType::BinaryMesh>},
    {689, ".SCN Export", Needs::NoModule, Export<ExportType::CHeader>},
    {57008, ".STL Export", Needs::NoModule, Export<ExportType::Stl>},
    {15770, ".GLTF Export", Needs::Textures, Export<ExportType::Gltf>},
    {15858, ".FBX Export", Needs::Textures, Export<ExportType::Fbx>},
    {16408, ".PLY Export", Needs::Nothing, Export<ExportType::Ply>},
    {524, ".OBJ Export", Needs::Nothing, Export<ExportType::Obj>},
    {16498, ".OBJ Textures", Needs::Textures, Export<ExportType::ObjWithTextures>},
    {502, ".ERL Export", Needs::Textures | Needs::NoModule, Export<ExportType::Erl>},
    {508, ".TRI Export", Needs::Textures | Needs::NoModule, Export<ExportType::Tri>},
    {510, ".SWF Export", Needs::Textures | Needs::NoModule, Export<ExportType::Swf>},
    {532, ".MAP Export", Needs::NoModule, Export<ExportType::FaceMeasures>},
    {15565, ".AGAM Export", Needs::Nothing, Export<ExportType::SceneText>},
    {16409, ".PLY Point Cloud", Needs::Nothing, Export<ExportType::PlyPointCloud>},
};

} // namespace

std::span<const Command> ModelCommands() {
    return rows;
}
