#pragma once

// Selects vertices and faces of the current object one by one, as clicks and regions of the view
// do. Vertices are meant while vertices are edited, and faces while faces are.

#include <span>
#include <string>

#include "engine/edit/core/edit.h"

struct Object3D;

// Those that exist; the others keep their marks. Only faces can be taken away.
Outcome TagParts(Edit& edit, std::span<const int> parts);
Outcome UntagParts(Edit& edit, std::span<const int> parts);
Outcome TagAllParts(Edit& edit);
// Adds all faces that are connected with this one. `welded`: seams between equal vertices don't
// part them.
Outcome TagConnectedPart(Edit& edit, int face, bool welded);

enum class TaggedParts { Vertices, Faces };

// Switches between selecting these parts and whole objects. Coming from the other kind of parts,
// they take its selection over, unless they keep their own.
Outcome TogglePartSelection(Edit& edit, TaggedParts parts, bool keepsMarks);
// Extruded faces are moved by their vertices. A share of the workbench: whoever ends his work on
// the faces means these vertices, until parts are chosen anew.
struct ExtrudedFaces {
    bool areMoved = false;
};
void SelectVerticesOfFaces(Object3D& mesh);
void SelectFacesOfVertices(Object3D& mesh);

// Writes the selection of the current object into the journal, with this word in front of each
// line.
void JournalSelection(Edit& edit, TaggedParts parts, std::string_view word);

// ---- Selection commands

// Runs an operation that does nothing but select parts of the current object. Unless it writes a
// line of its own, what is selected afterwards goes into the journal, as further edits go by it.
Outcome SelectParts(Edit& edit, const Operation& select);

// From now on these parts are selected, and only the parts in the list are. Each word is a number,
// or the first and the last of several with a dash between them. `adds`: the line goes on with the
// list of the one before.
Outcome SetPartSelection(Edit& edit, TaggedParts parts, std::span<const std::string> list,
                         bool adds);
// From now on whole objects are selected; faces and vertices keep their marks.
Outcome SelectWholeObjects(Edit& edit);
