#include "engine/scene/projects/baked_light_blocks.h"

bool ReadWorldPrecalc(ProjectReader& reader) {
    return reader.project.header.worldPrecalcVersion == 0 ||
           RefuseProject(reader, "This version can't read baked light yet.");
}

bool WriteWorldPrecalc(ProjectWriter& writer) {
    return writer.header.worldPrecalcVersion == 0 ||
           FailSaving(writer, "This version can't store baked light yet.");
}

bool ReadLightmaps(ProjectReader& reader) {
    return reader.project.header.lightmapsVersion == 0 ||
           RefuseProject(reader, "This version can't read lightmaps yet.");
}

bool WriteLightmaps(ProjectWriter& writer) {
    return writer.header.lightmapsVersion == 0 ||
           FailSaving(writer, "This version can't store lightmaps yet.");
}

void PlaceLightmaps(SceneRecord&, Project&, const ProjectPlacement&) {}
