#include "engine/scene/projects/closing_blocks.h"

bool ReadLegacyBuffer(ProjectReader& reader) {
    return reader.project.header.legacyBufferPresent == 0 ||
           RefuseProject(reader, "This version can't read journals yet.");
}

bool ReadPackedFiles(ProjectReader& reader) {
    return reader.project.header.packedFilesVersion == 0 ||
           RefuseProject(reader, "This version can't read packed files yet.");
}

bool WritePackedFiles(ProjectWriter& writer) {
    return writer.header.packedFilesVersion == 0 ||
           FailSaving(writer, "This version can't store packed files yet.");
}

void PlacePackedFiles(SceneRecord&, Project&, const ProjectPlacement&) {}

bool ReadColourTail(ProjectReader&) {
    return true;
}

bool WriteColourTail(ProjectWriter&) {
    return true;
}
