#pragma once

// Forms: flat outlines that scripts draw, edit, combine and turn into objects. They lie in groups,
// which are numbered, as are the forms of each group.

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

constexpr int mostFormPoints = 4096;
constexpr int openForm = 1; // a tag; with any other the last point is joined to the first

struct Form2D {
    // Scripts may set points before they raise the count, so there can be more than `count`.
    std::vector<Vec2> points;
    std::vector<float> len; // for each point: of the normal drawn there, and the scale of a sweep
    int count = 0;
    int tag = 0;
    Vec2 position;
    float reserved = 0; // only kept
};

// Numbers from 0 to mostFormPoints - 1; others read as 0 and aren't written.
Vec2 FormPoint(const Form2D& form, int point);
void SetFormPoint(Form2D& form, int point, Vec2 place);
float FormLen(const Form2D& form, int point);
void SetFormLen(Form2D& form, int point, float len);

void SetFormCount(Form2D& form, int count);
void AddFormPoint(Form2D& form, Vec2 place); // a full form stays as it is
// The last point stays, and the lengths do.
void RemoveFormPoint(Form2D& form, int point);
// All lengths become 1.
void FinishForm(Form2D& form, int tag);
std::span<const Vec2> PointsOf(const Form2D& form);

struct FormGroup {
    std::vector<std::unique_ptr<Form2D>> forms;
};

struct FormEditorState {
    std::vector<std::unique_ptr<FormGroup>> formGroups;
    Form2D* selectedForm = nullptr; // of a group, or null
    Form2D* previousForm = nullptr; // that was selected before
    int selectedGroupNumber = -1;   // of the form that was picked last
    int vertex = 0;                 // the point that was picked last
    int pickedPoint = -1;           // whose length is edited
    bool editing = false;           // a new form is drawn point by point
    bool dragging = false;
    bool editNormals = false; // lengths are edited in the place of points

    float viewX = 0, viewY = 0, zoom = 12; // the eye stands so far before the forms

    int segments = 16; // points of new circles and spirals
    int turns = 4;     // of new spirals
    float radius = 4;  // of new shapes

    bool drawPoints = true, drawNormals = true, drawCrosses = true;
    std::string imageFile; // for scripts, up to 1,023 bytes

    Vec2 mouseFormPoint; // where the mouse was at the last pick
    Vec2 grabbedPoint;   // the point that it found, without the form's position
};

// Numbers beyond the ends give the first or the last. Null: there is none.
FormGroup* FindFormGroup(const FormEditorState& forms, int group);
Form2D* FindGroupForm(const FormGroup* group, int form);
Form2D* FindForm(const FormEditorState& forms, int group, int form);

void SelectForm(FormEditorState& forms, Form2D* form); // null: none
FormGroup& AppendEmptyGroup(FormEditorState& forms);
Form2D& AppendEmptyForm(FormGroup& group);
// As the only form of a new group.
Form2D& PublishNewForm(FormEditorState& forms, Form2D form);
// Below 0 it is the first group; beyond the last nothing happens.
void DeleteFormGroup(FormEditorState& forms, int group);
// Deletes all forms. The switches of the drawing, the image file and `editing` stay.
void ResetForms(FormEditorState& forms);

// ---- The file: 1,024 bytes image file | i32 groups | for each: i32 forms | for each:
//
//   i32 tag | i32 count | f32 reserved | 2 f32 position | f32 reserved | 2 f32 each point | f32
//   each len

std::vector<uint8_t> WriteForms(const FormEditorState& forms);
// Adds the groups of the file to the others. False: it is damaged, and nothing has changed.
[[nodiscard]] bool ReadForms(FormEditorState& forms, std::span<const uint8_t> file);
