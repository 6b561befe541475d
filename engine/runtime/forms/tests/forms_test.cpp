#include "engine/runtime/forms/forms.h"

#include <gmock/gmock.h>

#include <cmath>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/runtime/forms/form_meshes.h"
#include "engine/runtime/forms/form_outlines.h"
#include "engine/runtime/forms/form_shapes.h"

namespace {

Form2D FormOf(std::vector<Vec2> points, Vec2 position = {}) {
    Form2D form;
    for (const Vec2& point : points) {
        AddFormPoint(form, point);
    }
    form.position = position;
    return form;
}

Form2D Box(float x, float y, float width, float height) {
    return FormOf({{x, y}, {x + width, y}, {x + width, y + height}, {x, y + height}});
}

// Positive: counter-clockwise.
double AreaOf(const Form2D& form) {
    double area = 0;
    const auto points = PointsOf(form);
    for (size_t i = 0; i < points.size(); i++) {
        const Vec2 &a = points[i], &b = points[(i + 1) % points.size()];
        area += (double{a.x} * b.y - double{a.y} * b.x) / 2;
    }
    return area;
}

} // namespace

TEST(FormOutlines, MergeAndSubtract) {
    const Form2D square = Box(0, 0, 2, 2);
    Form2D backwards = square;
    InvertForm(backwards);
    const Form2D u = FormOf({{0, 0}, {9, 0}, {9, 9}, {6, 9}, {6, 3}, {3, 3}, {3, 9}, {0, 9}});
    struct Case {
        const char* name;
        Form2D a, b;
        int mergedPoints;
        double mergedArea;
        int restPoints;
        double restArea;
    };
    const std::vector<Case> cases = {
        {"overlapping", square, Box(1, 1, 2, 2), 8, 7, 6, 3},
        {"at its position", square, FormOf({{0, 0}, {2, 0}, {2, 2}, {0, 2}}, {1, 1}), 8, 7, 6, 3},
        {"clockwise", backwards, Box(1, 1, 2, 2), 8, -7, 6, -3},
        {"sharing an edge", square, Box(2, 0, 2, 2), 4, 8, 4, 4},
        {"sharing part of an edge", square, Box(2, 1, 2, 2), 8, 8, 4, 4},
        {"sharing an edge inside", square, Box(0, 0, 1, 2), 4, 4, 4, 2},
        {"the same", square, square, 4, 4, 0, 0},
        {"apart", square, Box(5, 5, 9, 9), 4, 4, 4, 4},
        {"touching at a corner", square, Box(2, 2, 9, 9), 4, 4, 4, 4},
        {"within the other", square, Box(-1, -1, 9, 9), 4, 81, 0, 0},
        {"around the other", Box(-1, -1, 9, 9), square, 4, 81, 4, 81},
        {"cut in two", square, Box(-1, 0.5f, 4, 0.5f), 12, 5, 4, 2},
        {"a ring's outer edge", u, Box(-1, 6, 11, 2), 16, 82, 8, 45},
        {"an empty one", square, Form2D(), 4, 4, 4, 4},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const Form2D merged = CombineForms(c.a, c.b, FormsOperation::Merge);
        EXPECT_EQ(merged.count, c.mergedPoints);
        EXPECT_NEAR(AreaOf(merged), c.mergedArea, 1e-3);
        const Form2D rest = CombineForms(c.a, c.b, FormsOperation::Subtract);
        EXPECT_EQ(rest.count, c.restPoints);
        EXPECT_NEAR(AreaOf(rest), c.restArea, 1e-3);
    }
}

TEST(FormOutlines, CleaningEnds) {
    Form2D form = FormOf({{0, 0}, {1, 0}, {2, 0}, {2, 2}, {2.001f, 2}, {0, 2}});
    CleanFormOutline(form);
    EXPECT_EQ(form.count, 4);
    for (Form2D few : {FormOf({}), FormOf({{1, 1}}), FormOf({{1, 1}, {1, 1}, {1, 1}})}) {
        CleanFormOutline(few);
        EXPECT_LE(few.count, 1);
    }
}

TEST(FormShapes, HaveTheirPoints) {
    const Form2D spiral = SpiralForm(16, 4, 4);
    EXPECT_EQ(spiral.tag, openForm);
    EXPECT_NEAR(Vec2Length(spiral.points[0]), 0.25, 1e-6);
    EXPECT_NEAR(Vec2Length(spiral.points[15]), 4, 1e-5);
    EXPECT_NEAR(TriangleForm(2).points[1].y, 0.7320508, 1e-6);
    EXPECT_EQ(CircleForm(-3, 1).count, 0);
    EXPECT_EQ(CircleForm(100000, 1).count, mostFormPoints);
    EXPECT_EQ(SubdividedForm(SquareForm(1)).count, 8);
    Form2D open = FormOf({{0, 0}, {3, 0}, {3, 3}});
    open.tag = openForm;
    EXPECT_EQ(SubdividedForm(open).count, 4);
    EXPECT_EQ(SubdividedForm(Form2D{.tag = openForm}).count, 0);
    Form2D point = FormOf({{1, 0}});
    RotateForm(point, 90);
    EXPECT_NEAR(point.points[0].y, -1, 1e-6);
}

// All are closed. Which way the outline runs decides on which side their faces are seen.
TEST(FormMeshes, AreSolid) {
    const Form2D section = SquareForm(0.5f);
    Form2D clockwise = SquareForm(4), openPath = FormOf({{0, 0}, {4, 0}, {8, 0}});
    InvertForm(clockwise);
    openPath.tag = openForm;
    Form2D widened = openPath;
    widened.len[2] = 2;
    struct Case {
        const char* name;
        std::unique_ptr<Object3D> mesh;
        int vertices, faces;
        double volume;
    };
    Case cases[] = {
        {"slab", ExtrudeForm(SquareForm(4)), 16, 12, -128},
        {"clockwise", ExtrudeForm(clockwise), 16, 12, 128},
        {"tube", SweepForm(section, openPath), 20, 20, -8},
        {"widening tube", SweepForm(section, widened), 20, 20, -4 - 4 * 7 / 3.0},
        {"ring", SweepForm(section, CircleForm(16, 4)), 64, 128, -24.5},
        {"lying ring", SweepForm(CircleForm(8, 1), clockwise), 32, 64, 0},
    };
    for (Case& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(VertexCount(*c.mesh), c.vertices);
        EXPECT_EQ(FaceCount(*c.mesh), c.faces);
        if (c.volume != 0) {
            EXPECT_NEAR(EnclosedVolume(*c.mesh), c.volume, 0.3);
        }
        EXPECT_TRUE(IsClosed(*c.mesh));
    }
    EXPECT_TRUE(SweepForm(Form2D(), Form2D())->faces.empty());
}

// Scripts reach for vertices by their numbers.
TEST(FormMeshes, SlabsKeepTheOrderOfTheirVertices) {
    FormEditorState forms;
    const Form2D& square = PublishNewForm(forms, SquareForm(4));
    const auto heights = [](const Object3D& mesh) {
        return std::vector{mesh.vertices[0].y, mesh.vertices[4].y, mesh.vertices[8].y,
                           mesh.vertices[12].y};
    };
    const auto single = ExtrudeForm(square), all = ExtrudeAllForms(forms);
    EXPECT_THAT(heights(*single), testing::ElementsAre(1, -1, -1, 1));
    EXPECT_THAT(heights(*all), testing::ElementsAre(-1, -1, 1, 1));
    EXPECT_NEAR(EnclosedVolume(*all), -128, 0.3);
    EXPECT_TRUE(IsClosed(*all));
}

// They cross each other in a million places.
TEST(FormOutlines, ScribblesStayAsTheyAre) {
    Form2D a, b;
    uint32_t seed = 1;
    const auto random = [&] {
        return float((seed = seed * 1664525 + 1013904223) >> 8) / (1 << 24);
    };
    for (int i = 0; i < 2048; i++) {
        AddFormPoint(a, {random(), random()});
        AddFormPoint(b, {random(), random()});
    }
    const Form2D merged = CombineForms(a, b, FormsOperation::Merge);
    EXPECT_NEAR(std::abs(AreaOf(merged)), std::abs(AreaOf(a)), 1);
    EXPECT_GT(merged.count, 1000);
}

TEST(Forms, FileRoundTripAndCutCopies) {
    FormEditorState forms;
    forms.imageFile = "plan.png";
    PublishNewForm(forms, TriangleForm(1)).position = {3, 4};
    PublishNewForm(forms, CircleForm(5, 1)).tag = openForm;
    const std::vector<uint8_t> file = WriteForms(forms);
    EXPECT_EQ(file.size(), 1180);
    FormEditorState read;
    for (size_t size = 0; size < file.size(); size++) {
        ASSERT_FALSE(ReadForms(read, std::span(file).first(size)));
    }
    ASSERT_TRUE(ReadForms(read, file));
    ASSERT_TRUE(ReadForms(read, file));
    EXPECT_EQ(read.formGroups.size(), 4);
    EXPECT_EQ(FindForm(read, 0, 0)->position.y, 4);
    read.formGroups.resize(2);
    EXPECT_EQ(WriteForms(read), file);
}

TEST(Forms, ReferencesEndWithTheirGroup) {
    FormEditorState forms;
    SelectForm(forms, &PublishNewForm(forms, {}));
    SelectForm(forms, &PublishNewForm(forms, {}));
    DeleteFormGroup(forms, 2);
    EXPECT_EQ(forms.formGroups.size(), 2);
    DeleteFormGroup(forms, -5);
    EXPECT_EQ(forms.previousForm, nullptr);
    EXPECT_EQ(forms.selectedForm, FindForm(forms, 99, 99));
    DeleteFormGroup(forms, 0);
    EXPECT_EQ(forms.selectedForm, nullptr);
}
