// Forms with every kind of field, to copy from.

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/form.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/tests/window_test.h"

namespace {

enum class Detail { High, Medium, Low };

struct Lamp {
    std::string name = "lamp";
    Vec3 position = {1.5f, -2, 0.123456f};
    Vec3 colour = {1, 0.5f, 0.25f};
    float range = 12.5f;
    int flicker = 300;
    bool castsShadows = true;
    int shadowSize = 16;
    uint32_t flags = 5;
    Detail detail = Detail::Medium;
    int rays = 8;
};

Form LampForm(Lamp& lamp) {
    return {
        .title = "Lamp",
        .rows = {TextField("Name:", lamp.name).Focused(), VectorField("Position:", lamp.position),
                 SliderField("Range", lamp.range, 0, 50).Step(0.05),
                 SliderField("Flicker", lamp.flicker, 0, 1000).Shown([&lamp] {
                     return FormatFixed(lamp.flicker * 0.001, 3);
                 }),
                 ColourField("Color", lamp.colour),
                 CheckField("Do not cast shadows", Inverted(lamp.castsShadows)),
                 FieldGroup("Shadows",
                            {ChoiceField("Details", lamp.detail, {"High", "Medium", "Low"}),
                             DropDownField("Size of the map", lamp.shadowSize, {"8", "16", "32"})
                                 .Values({8, 16, 32}),
                             WholeField("Rays", lamp.rays).Range(1, 64),
                             CheckField("Soft", BitsOf(lamp.flags, 2))})
                     .When(lamp.castsShadows),
                 FieldRow({ButtonField("x2", [&lamp] { lamp.range *= 2; }),
                           ButtonField("/2", [&lamp] { lamp.range /= 2; })})}};
}

// Dialogs that follow each other.
DialogFlow AddLamp(std::vector<Lamp>& lamps) {
    Lamp lamp;
    Form form = LampForm(lamp);
    if (!co_await Ask(form)) {
        co_return;
    }
    if (co_await AskQuestion("Lamp", "Add a second one like it?", "Sure")) {
        lamps.push_back(lamp);
    }
    lamps.push_back(lamp);
}

// A list that chooses what the other fields show, a picture, and two ways to accept.
DialogFlow ChooseTexture(int& result) {
    int chosen = 1;
    int opacity = 100;
    const RgbaPicture preview = {2, 1, {255, 128, 0, 255, 0, 128, 255, 128}};
    const auto items = [] { return std::vector<ListItem>{{"Texture n°0"}, {"Texture n°1"}}; };
    const auto information = [&] { return "Texture n°" + std::to_string(chosen) + "\nW: 2 H: 1"; };
    Form form = {.title = "Textures", .buttons = {"Set", "Set Env"}};
    form.rows = {FieldRow(
        {ListField("", chosen, items).OnActivate([&] { CloseForm(form); }),
         FieldColumn({PictureField(preview), InfoBoxField("Informations:", information).Lines(3),
                      SliderField("Opacity", opacity, 0, 100)})})};
    const FormAnswer answer = co_await Ask(form);
    result = answer ? 10 * answer.button + chosen : -1;
}

using FormTest = WindowTest;

TEST_F(FormTest, ExamplesJoinTheTestOfAllDialogs) {
    std::vector<Lamp> lamps;
    EXPECT_EQ(CheckDialog([&] { AddLamp(lamps); }), "");
    EXPECT_EQ(lamps.size(), 2U) << "none by Forget, two by Ok and Sure";
    int result = 0;
    EXPECT_EQ(CheckDialog([&] { ChooseTexture(result); }), "");

    ChooseTexture(result);
    TopDialog()->Press(TopDialog()->IdOf("Set Env"));
    EXPECT_EQ(result, 11);
    AddLamp(lamps); // still open at the end: the flow goes with its dialog
}

TEST_F(FormTest, TheCheckFindsADialogThatIsTooLarge) {
    Form form = {.title = "Long", .rows = std::vector<Field>(50, LabelField("A line"))};
    EXPECT_THAT(CheckDialog([&] { OpenForm(form); }), testing::HasSubstr("too large"));
}

TEST_F(FormTest, FieldsWriteTheRecordAtOnceAndForgetPutsItBack) {
    for (const bool forgets : {false, true}) {
        SCOPED_TRACE(forgets ? "Forget" : "Ok");
        Lamp lamp;
        float previewedRange = 0;
        Form form = LampForm(lamp);
        form.changed = [&] { previewedRange = lamp.range; };
        const std::shared_ptr<Dialog> dialog = OpenForm(form);
        EXPECT_EQ(dialog->Text(dialog->IdOf("Z")), "0.123456");
        dialog->Enter(dialog->IdOf("Name:"), "sun");
        dialog->Enter(dialog->IdOf("Y"), "7.25");
        dialog->Drag(dialog->IdOf("Range"), 100);
        dialog->Press(dialog->IdOf("x2"));
        EXPECT_EQ(dialog->Value(dialog->IdOf("Range")), 200) << "the slider follows the record";
        EXPECT_EQ(previewedRange, 10);
        dialog->Drag(dialog->IdOf("G"), 255);
        dialog->Press(dialog->IdOf("Low"));
        dialog->Choose(dialog->IdOf("Size of the map"), 2);
        dialog->Enter(dialog->IdOf("Rays"), "1000");
        dialog->Press(dialog->IdOf("Soft"));
        dialog->Press(dialog->IdOf("Do not cast shadows"));
        EXPECT_FALSE(dialog->Enabled(dialog->IdOf("Rays")));
        dialog->Press(forgets ? 2 : 1);

        const Lamp expected = forgets ? Lamp() : Lamp{"sun",
                                                      {1.5f, 7.25f, 0.123456f},
                                                      {1, 1, 0.25f},
                                                      10,
                                                      300,
                                                      false,
                                                      32,
                                                      7,
                                                      Detail::Low,
                                                      64};
        const auto values = [](const Lamp& l) {
            return std::tuple(l.name, l.position.y, l.position.z, l.colour.y, l.colour.z, l.range,
                              l.castsShadows, l.shadowSize, l.flags, l.detail, l.rays);
        };
        EXPECT_EQ(values(lamp), values(expected));
        EXPECT_EQ(previewedRange, expected.range);
    }
}

TEST_F(FormTest, ARefusedOkKeepsTheDialog) {
    std::string name;
    Form form = {.rows = {TextField("Name", name)}, .accepts = [&](int) { return !name.empty(); }};
    const std::shared_ptr<Dialog> dialog = OpenForm(form);
    dialog->Press(1);
    EXPECT_TRUE(dialog->Open());
    dialog->Enter(dialog->IdOf("Name"), "a");
    dialog->Press(1);
    EXPECT_FALSE(dialog->Open());
}

TEST_F(FormTest, AFieldThatReplacesAnotherTakesItsRoom) {
    bool asTiles = true;
    int chosen = -1;
    const auto list = [&](bool tiles) {
        return ListField("", chosen, [] { return std::vector<ListItem>{{"a.png"}}; })
            .Letters(40)
            .ShownWhen([&asTiles, tiles] { return asTiles == tiles; });
    };
    Form form = {.rows = {CheckField("Tiles", asTiles), FieldRow({list(false), list(true)})}};
    const std::shared_ptr<Dialog> dialog = OpenForm(form);
    HandleWaitingEvents();
    const int width = dialog->Photograph().width;
    dialog->Press(dialog->IdOf("Tiles"));
    HandleWaitingEvents();
    EXPECT_EQ(dialog->Photograph().width, width);
}

} // namespace
