#include "engine/scene/projects/opening_blocks.h"

bool ReadDescription(ProjectReader& reader) {
    return reader.project.header.descriptionPresent == 0 ||
           RefuseProject(reader, "This version can't read descriptions yet.");
}

bool WriteDescription(ProjectWriter& writer) {
    return writer.header.descriptionPresent == 0 ||
           FailSaving(writer, "This version can't store descriptions yet.");
}

bool ReadThumbnail(ProjectReader& reader) {
    return reader.project.header.thumbnailPresent == 0 ||
           RefuseProject(reader, "This version can't read thumbnails yet.");
}

bool WriteThumbnail(ProjectWriter& writer) {
    return writer.header.thumbnailPresent == 0 ||
           FailSaving(writer, "This version can't store thumbnails yet.");
}

bool ReadScripts(ProjectReader& reader) {
    return reader.project.header.scriptsVersion == 0 ||
           RefuseProject(reader, "This version can't read scripts yet.");
}

bool WriteScripts(ProjectWriter& writer) {
    return writer.header.scriptsVersion == 0 ||
           FailSaving(writer, "This version can't store scripts yet.");
}

bool ReadSmoothing(ProjectReader& reader) {
    return reader.project.header.smoothingVersion == 0 ||
           RefuseProject(reader, "This version can't read smoothing tables yet.");
}

bool WriteSmoothing(ProjectWriter& writer) {
    return writer.header.smoothingVersion == 0 ||
           FailSaving(writer, "This version can't store smoothing tables yet.");
}

bool ReadLinks(ProjectReader& reader) {
    return reader.project.header.linksVersion == 0 ||
           RefuseProject(reader, "This version can't read links yet.");
}

bool WriteLinks(ProjectWriter& writer) {
    return writer.header.linksVersion == 0 ||
           FailSaving(writer, "This version can't store links yet.");
}

void PlaceTexts(SceneRecord&, Project&, const ProjectPlacement&) {}

void PlaceLinks(SceneRecord&, Project&, const ProjectPlacement&) {}
