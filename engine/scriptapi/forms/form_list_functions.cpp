// Groups and forms by their numbers, and the file that keeps them.

#include "engine/scriptapi/forms/form_arguments.h"
#include "platform/files/files.h"

namespace {

// ---- Points

void DeletePoint(const ScriptCall& call, Form2D& form) {
    RemoveFormPoint(form, call.Int(2));
}

void GetPoint(const ScriptCall& call, Form2D& form) {
    call.SetVector(3, FlatVector(FormPoint(form, call.Int(2))));
}

void SetPoint(const ScriptCall& call, Form2D& form) {
    const Vec3 place = call.Vector(3);
    SetFormPoint(form, call.Int(2), {place.x, place.y});
}

void SetCount(const ScriptCall& call, Form2D& form) {
    SetFormCount(form, call.Int(2));
}

void SetTag(const ScriptCall& call, Form2D& form) {
    form.tag = call.Int(2);
}

// ---- Groups and forms

int32_t Select(ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    if (const FormGroup* group = FindFormGroup(forms, call.Int(0))) {
        SelectForm(forms, FindGroupForm(group, call.Int(1)));
    }
    return 0;
}

int32_t NewForm(ScriptCall& call) {
    FormGroup* group = FindFormGroup(FormsOf(call), call.Int(0));
    if (group == nullptr) {
        return 0;
    }
    AppendEmptyForm(*group);
    return static_cast<int32_t>(group->forms.size()) - 1;
}

int32_t NewGroup(ScriptCall& call) {
    AppendEmptyGroup(FormsOf(call));
    return static_cast<int32_t>(FormsOf(call).formGroups.size()) - 1;
}

int32_t CountGroups(ScriptCall& call) {
    return static_cast<int32_t>(FormsOf(call).formGroups.size());
}

int32_t CountForms(ScriptCall& call) {
    const FormGroup* group = FindFormGroup(FormsOf(call), call.Int(0));
    return group != nullptr ? static_cast<int32_t>(group->forms.size()) : 0;
}

int32_t DeleteGroup(ScriptCall& call) {
    DeleteFormGroup(FormsOf(call), call.Int(0));
    return 0;
}

int32_t Reset(ScriptCall& call) {
    ResetForms(FormsOf(call));
    return 0;
}

// ---- The file

std::string FormsFile(const ScriptCall& call) {
    return JoinPath(call.session->folders.data, "forms.dat");
}

int32_t Save(ScriptCall& call) {
    return SaveWholeFile(FormsFile(call), WriteForms(FormsOf(call))) ? 0 : -1;
}

int32_t Load(ScriptCall& call) {
    const auto file = ReadWholeFile(FormsFile(call));
    return !file || ReadForms(FormsOf(call), *file) ? 0 : -1;
}

int32_t SetImageFile(ScriptCall& call) {
    constexpr size_t longestName = 1023;
    FormsOf(call).imageFile = call.Text(0).substr(0, longestName);
    return 0;
}

int32_t GetImageFile(ScriptCall& call) {
    call.SetText(0, FormsOf(call).imageFile);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"formDelPointFromIndex", WithNamedForm<DeletePoint>},
    {"formGetPointFromIndex", WithNamedForm<GetPoint>},
    {"formSetPointFromIndex", WithNamedForm<SetPoint>},
    {"formSetNumberOfPointsFromIndex", WithNamedForm<SetCount>},
    {"formSetTagFormFromIndex", WithNamedForm<SetTag>},
    {"formSelect", Select},
    {"formNewFormFromIndex", NewForm},
    {"formNewForms", NewGroup},
    {"formGetNBForms", CountGroups},
    {"formGetFormNumber", CountForms},
    {"formDelete", DeleteGroup},
    {"formsReset", Reset},
    {"formsBackup", Save},
    {"formsRestore", Load},
    {"setFormImageFile", SetImageFile},
    {"getFormImageFile", GetImageFile},
};

} // namespace

void BindFormsFormListFunctions(Session& session) {
    BindHandlers(session, handlers);
}
