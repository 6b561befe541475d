#include "engine/scriptapi/forms/form_arguments.h"
#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

// A game whose LOOP is one step of the shaper. The middle of the view is the point (0, 0).
struct ShaperGame : TestGame {
    ShaperGame() {
        Compile("void LOOP() { formShaperEdit(); }");
        Start();
    }

    void Step(int mouseX, int mouseY, bool isDown) {
        host.input.mouseX = mouseX;
        host.input.mouseY = mouseY;
        host.input.mouseButtons[0] = isDown;
        Frames();
    }

    FormEditorState& forms = SessionShare<FormEditorState>(session);
};

} // namespace

TEST(FormShaper, DrawsAFormAndClosesIt) {
    ShaperGame game;
    SelectForm(game.forms, &PublishNewForm(game.forms, {.tag = openForm}));
    game.forms.editing = true;
    const Form2D& form = *game.forms.selectedForm;
    for (const auto& [x, y] : {std::pair{32, 32}, {60, 32}, {60, 60}}) {
        game.Step(x, y, true);
        EXPECT_EQ(game.host.input.mouseButtons[0], 0);
    }
    EXPECT_EQ(form.count, 3);
    EXPECT_NEAR(form.points[0].x, 0, 1e-3);
    EXPECT_GT(form.points[1].x, 1);
    EXPECT_EQ(form.tag, openForm);
    game.Step(32, 32, true);
    EXPECT_EQ(form.count, 3);
    EXPECT_EQ(form.tag, 0);
    EXPECT_FALSE(game.forms.editing);
}

TEST(FormShaper, DragsTheNearestPoint) {
    ShaperGame game;
    Form2D triangle;
    for (const Vec2 point : {Vec2{0.1f, 0}, {5, 0}, {5, 5}}) {
        AddFormPoint(triangle, point);
    }
    PublishNewForm(game.forms, Form2D(triangle)).position = {50, 50};
    const Form2D& near = PublishNewForm(game.forms, triangle);
    game.Step(32, 32, true);
    EXPECT_EQ(game.forms.selectedForm, &near);
    EXPECT_EQ(game.forms.selectedGroupNumber, 1);
    EXPECT_NEAR(near.position.x, -0.1f, 1e-3);
    game.Step(50, 32, true);
    EXPECT_GT(near.position.x, 1);
    EXPECT_EQ(game.forms.vertex, 0);
    game.Step(50, 32, false);
    EXPECT_FALSE(game.forms.dragging);
}

TEST(FormShaper, ChangesLengthsWithTheArrows) {
    ShaperGame game;
    Form2D form;
    AddFormPoint(form, {});
    SelectForm(game.forms, &PublishNewForm(game.forms, form));
    game.forms.editNormals = true;
    game.Step(32, 32, true);
    for (int i = 0; i < 60; i++) {
        game.keys.keyStates[Key::Up] = 1;
        game.Step(0, 0, false);
    }
    EXPECT_EQ(game.forms.selectedForm->len[0], 5);
    game.keys.keyStates[Key::Down] = 1;
    game.Step(0, 0, false);
    EXPECT_NEAR(game.forms.selectedForm->len[0], 4.9, 1e-5);
    EXPECT_EQ(game.keys.keyStates[Key::Down], 0);
}
