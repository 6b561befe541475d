#pragma once

// What users and scripts write into the text of an added object, line by line:
//
//     DRAWLAST
//     LOD: 2
//     IMPOSTORNAME "tree"
//     INIT: SPOTLIGHT 1 0.9 0.8 TOP RANGE 30 PENUMBRA2
//
// Words can stand anywhere in a line, in capitals; only "IMPOSTOR 5" has to begin its line.

#include <functional>
#include <string>
#include <string_view>

#include "engine/scene/scene_objects.h"

struct Object3D;
struct SceneRecord;

// Sets what the tags say about the object: the fields of AddedObjectState that come from them, and
// its impostorIndex. Instances get the buffers of their source with the next refresh.
void ParseObjectNameTags(SceneRecord& scene, int object);
// After loading, and when several objects changed: old instances don't stand in the way of new
// ones.
void ParseAllNameTags(SceneRecord& scene);

// When added objects get other numbers: "IMPOSTOR 5" and "[5] DLINK" go on naming the same one. If
// that is gone, the first names -1, and the second goes, too.
void RenumberSourceTags(std::string& text, const std::function<void(int&)>& renumber);
// The links alone, as copies of an instance go on showing its source.
void RenumberLinkedObjects(std::string& text, const std::function<void(int&)>& renumber);

// When textures get other numbers: lamps go on throwing the same picture, as in "INIT : SPOTMAP 1 1
// 1 NT 5".
void RenumberLampTextures(std::string& text, const std::function<void(int&)>& renumber);

// The name of the source that an instance's text gives; empty: none, or it gives a number.
std::string SourceNameInText(std::string_view text);

// Whether a line of the object's text contains this one.
bool AddedTextHasLine(const SceneObjects& scene, int object, std::string_view text);

// How many lines are about what. Those that name the source of an instance don't count.
struct TextSubjects {
    int lamps = 0, links = 0, others = 0;
};
TextSubjects SubjectsOfText(std::string_view text);

// ---- Writing lines of the text. All others stay.

// The lights that it describes, where the mesh has them. Only the first two shine.
std::vector<AttachedLight> ReadLightTags(const Object3D& mesh, std::string_view text);
// Describes the light in the line of the light with this number; beyond the last one, in a new
// line.
void WriteLightTag(std::string& text, int number, const AttachedLight& light);
// Names the object's source in the place of the line that did so until now.
void WriteSourceTag(std::string& text, std::string_view tag);
// For a copy that shows a shape of its own.
std::string TextWithoutSource(const std::string& text);
// For one that is kept beside the scene, whose numbers change: it isn't linked to others either.
std::string TextWithoutOthers(const std::string& text);
