#include "engine/scene/projects/texture_blocks.h"

bool ReadTextures(ProjectReader& reader) {
    return reader.project.header.texturesVersion == 0 ||
           RefuseProject(reader, "This version can't read textures yet.");
}

bool WriteTextures(ProjectWriter& writer) {
    return writer.header.texturesVersion == 0 ||
           FailSaving(writer, "This version can't store textures yet.");
}

bool ReadBumpMaps(ProjectReader& reader) {
    return reader.project.header.bumpMapsVersion == 0 ||
           RefuseProject(reader, "This version can't read bump maps yet.");
}

bool WriteBumpMaps(ProjectWriter& writer) {
    return writer.header.bumpMapsVersion == 0 ||
           FailSaving(writer, "This version can't store bump maps yet.");
}

void PlaceTextures(SceneRecord&, Project&, const ProjectPlacement&) {}

bool PrepareTexturesForSaving(SceneRecord&, const ProjectSaveOptions&, std::string&) {
    return true;
}

void ApplyTextureStorageTags(SceneRecord&, const Object3D&) {}
