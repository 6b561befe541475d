#pragma once

// The forms of a session, which outlast its games, and how functions get at them.

#include "engine/runtime/forms/forms.h"
#include "engine/scriptapi/arguments/handlers.h"

inline FormEditorState& FormsOf(const ScriptCall& call) {
    return SessionShare<FormEditorState>(call);
}

// A function that only does something with the selected form.
template <void (*work)(const ScriptCall&, Form2D&)>
int32_t WithSelectedForm(ScriptCall& call) {
    if (Form2D* form = FormsOf(call).selectedForm) {
        work(call, *form);
    }
    return 0;
}

// The same with the form that the first two arguments name.
template <void (*work)(const ScriptCall&, Form2D&)>
int32_t WithNamedForm(ScriptCall& call) {
    if (Form2D* form = FindForm(FormsOf(call), call.Int(0), call.Int(1))) {
        work(call, *form);
    }
    return 0;
}

inline Vec3 FlatVector(Vec2 point) {
    return {point.x, point.y, 0};
}
