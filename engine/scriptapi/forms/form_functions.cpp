// The selected form and the one before it, new shapes, and both combined.

#include "engine/runtime/forms/form_outlines.h"
#include "engine/runtime/forms/form_shapes.h"
#include "engine/scriptapi/forms/form_arguments.h"
#include "platform/basics/convert.h"

namespace {

// ---- Their points. The number is the first argument.

template <Form2D* FormEditorState::*which>
int32_t CountPoints(ScriptCall& call) {
    const Form2D* form = FormsOf(call).*which;
    return form != nullptr ? form->count : 0;
}

template <Form2D* FormEditorState::*which>
int32_t GetPoint(ScriptCall& call) {
    if (const Form2D* form = FormsOf(call).*which) {
        call.SetVector(1, FlatVector(FormPoint(*form, call.Int(0))));
    }
    return 0;
}

template <Form2D* FormEditorState::*which>
float GetLen(ScriptCall& call) {
    const Form2D* form = FormsOf(call).*which;
    return form != nullptr ? FormLen(*form, call.Int(0)) : 0;
}

void SetPoint(const ScriptCall& call, Form2D& form) {
    SetFormPoint(form, call.Int(0), {call.Float(1), call.Float(2)});
}

void SetLen(const ScriptCall& call, Form2D& form) {
    SetFormLen(form, call.Int(0), call.Float(1));
}

void MovePoint(const ScriptCall& call, Form2D& form) {
    const int point = call.Int(0);
    SetFormPoint(form, point, FormPoint(form, point) + Vec2{call.Float(1), call.Float(2)});
}

void AddPoint(const ScriptCall& call, Form2D& form) {
    AddFormPoint(form, {call.Float(0), call.Float(1)});
}

// ---- The whole selected form

void GetPosition(const ScriptCall& call, Form2D& form) {
    call.SetVector(0, FlatVector(form.position));
}

void Clear(const ScriptCall&, Form2D& form) {
    form.count = 0;
    form.tag = openForm;
    form.position = {};
}

void SwitchTag(const ScriptCall&, Form2D& form) {
    form.tag = 1 - (form.tag & 1);
}

void Rotate(const ScriptCall& call, Form2D& form) {
    RotateForm(form, call.Float(0));
}

void Scale(const ScriptCall& call, Form2D& form) {
    ScaleForm(form, {call.Float(0), call.Float(1)});
}

void Invert(const ScriptCall&, Form2D& form) {
    InvertForm(form);
}

// ---- Drawing a new one point by point

int32_t StartEdit(ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    SelectForm(forms, &PublishNewForm(forms, {.tag = openForm}));
    forms.editing = true;
    return 0;
}

template <int tag>
int32_t EndEdit(ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    if (std::exchange(forms.editing, false) && forms.selectedForm != nullptr) {
        FinishForm(*forms.selectedForm, tag);
    }
    return 0;
}

// ---- New forms, each in a group of its own

int32_t CreateCircle(ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    PublishNewForm(forms, CircleForm(forms.segments, forms.radius));
    return 0;
}

int32_t CreateQuad(ScriptCall& call) {
    PublishNewForm(FormsOf(call), SquareForm(FormsOf(call).radius));
    return 0;
}

int32_t CreateSpiral(ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    PublishNewForm(forms, SpiralForm(forms.segments, forms.turns, forms.radius));
    return 0;
}

int32_t CreateTriangle(ScriptCall& call) {
    PublishNewForm(FormsOf(call), TriangleForm(FormsOf(call).radius));
    return 0;
}

void CreateCopy(const ScriptCall& call, Form2D& form) {
    PublishNewForm(FormsOf(call), CopyOfPoints(form));
}

void Subdivide(const ScriptCall& call, Form2D& form) {
    PublishNewForm(FormsOf(call), SubdividedForm(form));
}

// ---- The selected form with the previous one

template <typename Combine>
int32_t WithBoth(const ScriptCall& call, Combine combine) {
    FormEditorState& forms = FormsOf(call);
    const Form2D *selected = forms.selectedForm, *previous = forms.previousForm;
    if (selected != nullptr && previous != nullptr && selected != previous) {
        PublishNewForm(forms, combine(*selected, *previous));
    }
    return 0;
}

int32_t Add(ScriptCall& call) {
    return WithBoth(call, JoinedForms);
}

template <FormsOperation operation>
int32_t Combine(ScriptCall& call) {
    return WithBoth(call, [](const Form2D& selected, const Form2D& previous) {
        return CombineForms(selected, previous, operation);
    });
}

// ---- Settings

template <auto field>
int32_t GetSetting(ScriptCall& call) {
    return static_cast<int32_t>(FormsOf(call).*field);
}

int32_t GetRadius(ScriptCall& call) {
    return TruncateToRange(FormsOf(call).radius, INT32_MIN, INT32_MAX);
}

template <auto field>
int32_t SetSetting(ScriptCall& call) {
    auto& setting = FormsOf(call).*field;
    setting = static_cast<std::remove_reference_t<decltype(setting)>>(call.Int(0));
    return 0;
}

constexpr Form2D* FormEditorState::*selected = &FormEditorState::selectedForm;
constexpr Form2D* FormEditorState::*previous = &FormEditorState::previousForm;

// Another thread may have deleted what this one has selected.
template <Form2D* FormEditorState::*selected>
void ForgetDeletedForm(Session& session) {
    FormEditorState& forms = SessionShare<FormEditorState>(session);
    Form2D*& form = forms.*selected;
    if (form != nullptr && std::ranges::none_of(forms.formGroups, [&](const auto& group) {
            return std::ranges::find(group->forms, form, &std::unique_ptr<Form2D>::get) !=
                   group->forms.end();
        })) {
        form = nullptr;
    }
}

constexpr ScriptHandler handlers[] = {
    {"formSelectedNB", CountPoints<selected>},
    {"formSelectedGetPoint", GetPoint<selected>},
    {"formSelectedGetLen", GetLen<selected>},
    {"formOldNB", CountPoints<previous>},
    {"formOldGetPoint", GetPoint<previous>},
    {"formOldGetLen", GetLen<previous>},
    {"formSelectedSetPoint", WithSelectedForm<SetPoint>},
    {"formSelectedSetLen", WithSelectedForm<SetLen>},
    {"formTranslateVertex", WithSelectedForm<MovePoint>},
    {"formsEditAdd", WithSelectedForm<AddPoint>},
    {"formGetCoo", WithSelectedForm<GetPosition>},
    {"formClear", WithSelectedForm<Clear>},
    {"formTag", WithSelectedForm<SwitchTag>},
    {"formRotate", WithSelectedForm<Rotate>},
    {"formScale", WithSelectedForm<Scale>},
    {"formInvert", WithSelectedForm<Invert>},
    {"formStartEdit", StartEdit},
    {"formEndEdit", EndEdit<openForm>},
    {"formEndEditClose", EndEdit<0>},
    {"formCreateCircle", CreateCircle},
    {"formCreateQuad", CreateQuad},
    {"formCreateSpiral", CreateSpiral},
    {"formCreateTri", CreateTriangle},
    {"formCreateCopy", WithSelectedForm<CreateCopy>},
    {"formSubdivise", WithSelectedForm<Subdivide>},
    {"formsAdd", Add},
    {"formsMerge", Combine<FormsOperation::Merge>},
    {"formsSubtract", Combine<FormsOperation::Subtract>},
    {"formsGetDEF", GetSetting<&FormEditorState::segments>},
    {"formsSetDEF", SetSetting<&FormEditorState::segments>},
    {"formsGetMISC", GetSetting<&FormEditorState::turns>},
    {"formsSetMISC", SetSetting<&FormEditorState::turns>},
    {"formsGetRAYON", GetRadius},
    {"formsSetRAYON", SetSetting<&FormEditorState::radius>},
    {"formsDrawNormals", SetSetting<&FormEditorState::drawNormals>},
    {"formsDrawPoints", SetSetting<&FormEditorState::drawPoints>},
    {"formsDrawCrosses", SetSetting<&FormEditorState::drawCrosses>},
    {"formToggleEditNormals", SetSetting<&FormEditorState::editNormals>},
    {"formGetVertex", GetSetting<&FormEditorState::vertex>},
    {"formSelectedNum", GetSetting<&FormEditorState::selectedGroupNumber>},
};

} // namespace

void BindFormsFormFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return SessionShare<FormEditorState>(its).selectedForm; },
        ForgetDeletedForm<&FormEditorState::selectedForm>);
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return SessionShare<FormEditorState>(its).previousForm; },
        ForgetDeletedForm<&FormEditorState::previousForm>);
}
