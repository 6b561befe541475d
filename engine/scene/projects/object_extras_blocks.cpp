#include "engine/scene/projects/object_extras_blocks.h"

bool ReadTagTable(ProjectReader& reader) {
    return reader.project.header.miscVersion == 0 ||
           RefuseProject(reader, "This version can't read tag tables yet.");
}

bool WriteTagTable(ProjectWriter& writer) {
    return writer.header.miscVersion == 0 ||
           FailSaving(writer, "This version can't store tag tables yet.");
}

bool ReadLights(ProjectReader& reader) {
    return reader.project.header.lightsVersion == 0 ||
           RefuseProject(reader, "This version can't read lights yet.");
}

bool WriteLights(ProjectWriter& writer) {
    return writer.header.lightsVersion == 0 ||
           FailSaving(writer, "This version can't store lights yet.");
}

bool ReadSkeletons(ProjectReader& reader) {
    return reader.project.header.skeletonsVersion == 0 ||
           RefuseProject(reader, "This version can't read skeletons yet.");
}

bool WriteSkeletons(ProjectWriter& writer) {
    return writer.header.skeletonsVersion == 0 ||
           FailSaving(writer, "This version can't store skeletons yet.");
}

bool ReadBoneLists(ProjectReader& reader) {
    return reader.project.header.boneLinksVersion == 0 ||
           RefuseProject(reader, "This version can't read bones yet.");
}

bool WriteBoneLists(ProjectWriter& writer) {
    return writer.header.boneLinksVersion == 0 ||
           FailSaving(writer, "This version can't store bones yet.");
}

bool ReadVertexKeys(ProjectReader& reader) {
    return reader.project.header.vertexKeysPresent == 0 ||
           RefuseProject(reader, "This version can't read vertex keys yet.");
}

bool WriteVertexKeys(ProjectWriter& writer) {
    return writer.header.vertexKeysPresent == 0 ||
           FailSaving(writer, "This version can't store vertex keys yet.");
}

bool ReadLodObjects(ProjectReader& reader) {
    return reader.project.header.lodObjectsPresent == 0 ||
           RefuseProject(reader, "This version can't read levels of detail yet.");
}

bool WriteLodObjects(ProjectWriter& writer) {
    return writer.header.lodObjectsPresent == 0 ||
           FailSaving(writer, "This version can't store levels of detail yet.");
}

bool ReadBoneWeights(ProjectReader& reader) {
    return reader.project.header.extrasVersion == 0 ||
           RefuseProject(reader, "This version can't read vertex bones yet.");
}

bool WriteBoneWeights(ProjectWriter& writer) {
    return writer.header.extrasVersion == 0 ||
           FailSaving(writer, "This version can't store vertex bones yet.");
}

void PlaceLights(SceneRecord&, Project&, const ProjectPlacement&) {}
