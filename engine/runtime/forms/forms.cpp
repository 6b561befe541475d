#include "engine/runtime/forms/forms.h"

#include <algorithm>

#include "engine/io/finite_numbers.h"
#include "engine/io/memory_stream.h"

namespace {

constexpr size_t imageFileSize = 1024;

bool IsPointNumber(int point) {
    return point >= 0 && point < mostFormPoints;
}

void MakeRoom(Form2D& form, int count) {
    const auto size = static_cast<size_t>(count);
    form.points.resize(std::max(form.points.size(), size));
    form.len.resize(std::max(form.len.size(), size), 1.0f);
}

// Null unless the list has any.
template <typename T>
T* NearestItem(const std::vector<std::unique_ptr<T>>& list, int index) {
    return list.empty() ? nullptr : list[std::clamp<int64_t>(index, 0, std::ssize(list) - 1)].get();
}

} // namespace

// ---- One form

Vec2 FormPoint(const Form2D& form, int point) {
    return point >= 0 && point < std::ssize(form.points) ? form.points[point] : Vec2{};
}

void SetFormPoint(Form2D& form, int point, Vec2 place) {
    if (IsPointNumber(point)) {
        MakeRoom(form, point + 1);
        form.points[point] = place;
    }
}

float FormLen(const Form2D& form, int point) {
    return point >= 0 && point < std::ssize(form.len) ? form.len[point] : 0;
}

void SetFormLen(Form2D& form, int point, float len) {
    if (IsPointNumber(point)) {
        MakeRoom(form, point + 1);
        form.len[point] = len;
    }
}

void SetFormCount(Form2D& form, int count) {
    form.count = std::clamp(count, 0, mostFormPoints);
    MakeRoom(form, form.count);
}

void AddFormPoint(Form2D& form, Vec2 place) {
    if (form.count < mostFormPoints) {
        SetFormPoint(form, form.count, place);
        form.count++;
    }
}

void RemoveFormPoint(Form2D& form, int point) {
    if (form.count >= 2 && point >= 0 && point < form.count) {
        std::copy(form.points.begin() + point + 1, form.points.begin() + form.count,
                  form.points.begin() + point);
        form.count--;
    }
}

void FinishForm(Form2D& form, int tag) {
    form.tag = tag;
    std::ranges::fill(form.len, 1.0f);
}

std::span<const Vec2> PointsOf(const Form2D& form) {
    return std::span(form.points).first(static_cast<size_t>(form.count));
}

// ---- Groups

FormGroup* FindFormGroup(const FormEditorState& forms, int group) {
    return NearestItem(forms.formGroups, group);
}

Form2D* FindGroupForm(const FormGroup* group, int form) {
    return group != nullptr ? NearestItem(group->forms, form) : nullptr;
}

Form2D* FindForm(const FormEditorState& forms, int group, int form) {
    return FindGroupForm(FindFormGroup(forms, group), form);
}

void SelectForm(FormEditorState& forms, Form2D* form) {
    forms.previousForm = forms.selectedForm;
    forms.selectedForm = form;
}

FormGroup& AppendEmptyGroup(FormEditorState& forms) {
    return *forms.formGroups.emplace_back(std::make_unique<FormGroup>());
}

Form2D& AppendEmptyForm(FormGroup& group) {
    return *group.forms.emplace_back(std::make_unique<Form2D>());
}

Form2D& PublishNewForm(FormEditorState& forms, Form2D form) {
    return AppendEmptyForm(AppendEmptyGroup(forms)) = std::move(form);
}

void DeleteFormGroup(FormEditorState& forms, int group) {
    group = std::max(group, 0);
    if (group >= std::ssize(forms.formGroups)) {
        return;
    }
    for (const auto& form : forms.formGroups[group]->forms) {
        for (Form2D** reference : {&forms.selectedForm, &forms.previousForm}) {
            *reference = *reference == form.get() ? nullptr : *reference;
        }
    }
    forms.formGroups.erase(forms.formGroups.begin() + group);
}

void ResetForms(FormEditorState& forms) {
    FormEditorState fresh;
    fresh.editing = forms.editing;
    fresh.drawPoints = forms.drawPoints;
    fresh.drawNormals = forms.drawNormals;
    fresh.drawCrosses = forms.drawCrosses;
    fresh.imageFile = std::move(forms.imageFile);
    forms = std::move(fresh);
}

// ---- The file

std::vector<uint8_t> WriteForms(const FormEditorState& forms) {
    MemoryWriteStream stream;
    std::vector<uint8_t> imageFile(forms.imageFile.begin(), forms.imageFile.end());
    imageFile.resize(imageFileSize);
    imageFile.back() = 0;
    WriteBytes(stream, imageFile);
    WriteInt32(stream, static_cast<int32_t>(forms.formGroups.size()));
    for (const auto& group : forms.formGroups) {
        WriteInt32(stream, static_cast<int32_t>(group->forms.size()));
        for (const auto& form : group->forms) {
            WriteInt32(stream, form->tag);
            WriteInt32(stream, form->count);
            WriteFloat(stream, form->reserved);
            WriteVec2(stream, form->position);
            WriteFloat(stream, form->reserved);
            for (const Vec2& point : PointsOf(*form)) {
                WriteVec2(stream, point);
            }
            for (int i = 0; i < form->count; i++) {
                WriteFloat(stream, form->len[i]);
            }
        }
    }
    return std::move(stream.bytes);
}

bool ReadForms(FormEditorState& forms, std::span<const uint8_t> file) {
    MemoryReadStream stream = {.data = std::vector(file.begin(), file.end())};
    const std::vector<uint8_t> imageFile = ReadBytesAlloc(stream, imageFileSize);
    FormEditorState read;
    const int groups = ReadInt32(stream);
    for (int i = 0; i < groups && !stream.failed; i++) {
        FormGroup& group = AppendEmptyGroup(read);
        const int count = ReadInt32(stream);
        for (int j = 0; j < count && !stream.failed; j++) {
            Form2D& form = AppendEmptyForm(group);
            form.tag = ReadInt32(stream);
            const int points = ReadInt32(stream);
            if (points < 0 || points > mostFormPoints) {
                return false;
            }
            ReadFinite(stream);
            form.position = ReadFiniteVec2(stream);
            form.reserved = ReadFinite(stream);
            SetFormCount(form, points);
            for (Vec2& point : form.points) {
                point = ReadFiniteVec2(stream);
            }
            for (float& len : form.len) {
                len = ReadFinite(stream);
            }
        }
    }
    if (stream.failed || groups < 0) {
        return false;
    }
    forms.imageFile = {imageFile.begin(), std::ranges::find(imageFile, 0)};
    std::ranges::move(read.formGroups, std::back_inserter(forms.formGroups));
    return true;
}
