#include <gtest/gtest.h>

#include "engine/script/api.h"
#include "engine/text/completion_list.h"
#include "engine/text/script_colouring.h"
#include "engine/text/shader_colouring.h"

namespace {

struct ColourCase {
    std::string_view line, colours; // a hexadecimal digit for each character
};

template <class Colour>
std::string Digits(const std::vector<Colour>& colours) {
    std::string digits;
    for (const Colour colour : colours) {
        digits += "0123456789ABCDE"[static_cast<int>(colour)];
    }
    return digits;
}

TEST(ScriptColouring, Lines) {
    const ScriptApi api = MakeGameScriptApi();
    const ScriptWords words = MakeScriptWords(api);
    TextDocument document;
    SetDocumentText(document, "#define SPAN 3\nvoid swim(int x)\n{\n}\n");
    ScriptStructure structure;
    UpdateStructure(structure, document);
    for (const ColourCase& c : {ColourCase{"x = 3.5;", "00504343"},
                                {"float2", "111110"},
                                {"swim(PI);", "BBBB3AA33"},
                                {"SPAN.x", "CCCC30"},
                                {"a // b", "006666"},
                                {"\"\\n#\"", "9DD99"},
                                {"case 1:", "2222040"}}) {
        SCOPED_TRACE(c.line);
        std::vector<ScriptColour> colours;
        ColourScriptLine(words, structure, c.line, false, colours);
        EXPECT_EQ(Digits(colours), c.colours);
    }
    std::vector<ScriptColour> colours;
    ColourScriptLine(words, structure, "b */ if", true, colours);
    EXPECT_EQ(Digits(colours), "6666022");

    // Looking for the ends of such a word at each character would take hours.
    std::string data;
    for (int i = 0; i < 1'000'000; i++) {
        data += "a1";
    }
    ColourScriptLine(words, structure, data, false, colours);
    EXPECT_EQ(colours.size(), data.size());
}

TEST(ShaderColouring, Lines) {
    for (const ColourCase& c : {ColourCase{"float4 c = t.xyz * 2;", "666666000500544405015"},
                                {"tex2 tex_2", "0000000001"},
                                {"\"//\" # a", "22220999"}}) {
        SCOPED_TRACE(c.line);
        std::vector<ShaderColour> colours;
        ColourShaderLine(c.line, colours);
        EXPECT_EQ(Digits(colours), c.colours);
    }
    EXPECT_EQ(ShaderWordCompletion("sam"), "sample");
    EXPECT_EQ(ShaderWordCompletion("Bou"), "BoundsViewIntegrate");
    EXPECT_EQ(ShaderWordCompletion("Bou", ShaderWordOrder::Debuggers), "BoundsView");
    EXPECT_EQ(ShaderWordCompletion("BoundsViewI", ShaderWordOrder::Debuggers),
              "BoundsViewIntegrate");
}

TEST(CompletionList, ProposesInOrder) {
    const ScriptApi api = MakeGameScriptApi();
    CompletionList list = BuildCompletionList(api);
    EXPECT_TRUE(IdentifierLess("Zero", "abs"));
    AddDescriptions(list,
                    "| function | what it does |\n"
                    "| `int getX(int|float n)`, `int setZoom(float zoom)` | Sets `zoom`. |\n");
    EXPECT_EQ(FindCompletions(list, "setZoom")[0]->description, "Sets zoom.");
    AddUserCompletion(list, "void moveTheBoat(int x)", CompletionKind::MainScript);
    AddUserCompletion(list, "void moveTheBoat(int x)", CompletionKind::MainScript);
    const auto found = FindCompletions(list, "moveTheShip");
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found[0]->name, "moveTheBoat");
    EXPECT_TRUE(IsUserFunctionWord(list, "f( moveTheBoat(1)", "moveTheBoat"));
    EXPECT_FALSE(IsUserFunctionWord(list, " strlen(1)", "strlen"));
}

} // namespace
