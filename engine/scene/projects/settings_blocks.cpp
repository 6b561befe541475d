#include "engine/scene/projects/settings_blocks.h"

bool ReadSettings(ProjectReader& reader) {
    return reader.project.header.settingsVersion == 0 ||
           RefuseProject(reader, "This version can't read settings yet.");
}

bool WriteSettings(ProjectWriter& writer) {
    return writer.header.settingsVersion == 0 ||
           FailSaving(writer, "This version can't store settings yet.");
}

bool ReadView(ProjectReader& reader) {
    return reader.project.header.viewVersion == 0 ||
           RefuseProject(reader, "This version can't read views yet.");
}

bool WriteView(ProjectWriter& writer) {
    return writer.header.viewVersion == 0 ||
           FailSaving(writer, "This version can't store views yet.");
}

bool ReadVegetals(ProjectReader& reader) {
    return reader.project.header.vegetalsVersion == 0 ||
           RefuseProject(reader, "This version can't read plants yet.");
}

bool WriteVegetals(ProjectWriter& writer) {
    return writer.header.vegetalsVersion == 0 ||
           FailSaving(writer, "This version can't store plants yet.");
}

void PlaceSettings(SceneRecord&, Project&, const ProjectPlacement&) {}

void PlaceView(SceneRecord&, Project&, const ProjectPlacement&) {}

void PlaceVegetals(SceneRecord&, Project&, const ProjectPlacement&) {}
