#include "engine/text/text_editing.h"

#include <gtest/gtest.h>

#include "platform/basics/random.h"

namespace {

struct TextEditingTest : testing::Test {
    TextEditor editor;
    std::string clipboardText;
    TextClipboard clipboard = {[this] { return clipboardText; },
                               [this](std::string_view text) { clipboardText = text; }};

    void Press(TextKey key, bool shift = false, bool ctrl = false) {
        PressTextKey(editor, {key, 0, shift, ctrl}, clipboard);
    }
    void PressCtrl(char letter) {
        PressTextKey(editor, {TextKey::Character, letter, false, true}, clipboard);
    }
    void Type(std::string_view text) {
        for (const char c : text) {
            if (c == '\n') {
                Press(TextKey::Return);
            } else {
                PressTextKey(editor, {TextKey::Character, c}, clipboard);
            }
        }
    }
    const std::string& Text() const { return editor.document.text; }
};

TEST_F(TextEditingTest, UndoGoesBackByWordsToTheLoadedText) {
    SetEditorText(editor, "");
    Type("ab cd");
    PressCtrl('z');
    EXPECT_EQ(Text(), "ab");
    EXPECT_EQ(editor.cursor, 2);
    PressCtrl('z');
    PressCtrl('z');
    EXPECT_EQ(Text(), "");
}

TEST_F(TextEditingTest, UndoTakesWordsOfTwoPlacesApart) {
    SetEditorText(editor, "1\n2");
    Type("ab");
    Press(TextKey::End, false, true);
    Type("cd");
    PressCtrl('z');
    EXPECT_EQ(Text(), "ab1\n2");
    EXPECT_EQ(editor.cursor, 5);
    PressCtrl('z');
    EXPECT_EQ(Text(), "1\n2");
}

TEST_F(TextEditingTest, UndoKeepsWhatWasDoneBefore) {
    SetEditorText(editor, "abcd");
    clipboardText = "1\n2";
    PressCtrl('v');
    Press(TextKey::Left);
    Type("x");
    PressCtrl('z');
    EXPECT_EQ(Text(), "1\n2abcd");
    Press(TextKey::End);
    for (int i = 0; i < 3; i++) {
        Press(TextKey::Backspace);
    }
    Type("y");
    EXPECT_EQ(Text(), "1\n2ay");
    for (const char* before : {"1\n2a", "1\n2abcd", "abcd"}) {
        PressCtrl('z');
        EXPECT_EQ(Text(), before);
    }
}

TEST_F(TextEditingTest, TypingTakesThePlaceOfTheSelection) {
    for (const char typed : {'2', ' ', 'X', '\n'}) {
        for (const bool insertMode : {true, false}) {
            SetEditorText(editor, "a = 1.7;");
            editor.insertMode = insertMode;
            SelectText(editor, 7, 4);
            Type(std::string(1, typed) + "5");
            EXPECT_EQ(Text(), std::string("a = ") + typed + (insertMode ? "5;" : "5"));
        }
    }
    PressCtrl('z');
    PressCtrl('z');
    EXPECT_EQ(Text(), "a = 1.7;");
    SelectText(editor, 0, 1);
    Press(TextKey::End, false, true); // what is typed there replaces nothing here
    Type("x");
    EXPECT_EQ(Text(), "a = 1.7;x");
}

TEST_F(TextEditingTest, TypingSparesWhatWasMarkedBefore) {
    SetEditorText(editor, "get\nb");
    SelectWordAt(editor, 0);
    CompleteWord(editor, "getX");
    Type("(");
    EXPECT_EQ(Text(), "getX(\nb");
    SelectWordAt(editor, 0);
    MoveCursorTo(editor, 1, 0);
    Type("a");
    EXPECT_EQ(Text(), "getX(\nab");
}

TEST_F(TextEditingTest, MarksWordsAndNamesOfEffects) {
    SetEditorText(editor, "f(\"my-one.shd\", \"a b\");");
    const std::pair<int, const char*> marks[] = {{0, "f"},           {1, ""},   {4, "my-one.shd"},
                                                 {11, "my-one.shd"}, {17, "a"}, {19, "b"}};
    for (const auto& [position, marked] : marks) {
        ClearSelection(editor);
        SelectWordAt(editor, position);
        EXPECT_EQ(SelectedText(editor), marked);
    }
}

TEST_F(TextEditingTest, LastLineCanBeBegun) {
    SetEditorText(editor, "");
    Type("a\nb");
    for (const TextKey key : {TextKey::Return, TextKey::Backspace, TextKey::Delete}) {
        Press(key, false, true); // nothing with Ctrl
    }
    EXPECT_EQ(Text(), "a\nb");
    PressCtrl('a');
    PressCtrl('x');
    EXPECT_EQ(clipboardText, "a\nb");
    clipboardText = "~\r\n\xFC\x01";
    PressCtrl('v');
    EXPECT_EQ(Text(), "~\n\xFC");
}

TEST_F(TextEditingTest, ShiftSelectsAndCursorKeysForget) {
    SetEditorText(editor, "abcdef");
    for (int i = 0; i < 3; i++) {
        Press(TextKey::Right, true);
    }
    EXPECT_EQ(SelectedText(editor), "abc");
    Press(TextKey::Right);
    EXPECT_EQ(SelectedText(editor), "");
    EXPECT_EQ(editor.cursor, 4);
    Press(TextKey::Home, true);
    EXPECT_EQ(SelectedText(editor), "abcd");
    Press(TextKey::Delete);
    EXPECT_EQ(Text(), "ef");
}

TEST_F(TextEditingTest, TabMovesSelectedLines) {
    SetEditorText(editor, "a\nb\nc\nd");
    SelectText(editor, 0, 6); // up to the start of the fourth line
    Press(TextKey::Tab);
    EXPECT_EQ(Text(), "\ta\n\tb\n\tc\nd");
    EXPECT_EQ(SelectedText(editor), "\ta\n\tb\n\tc\n");
    Press(TextKey::Tab, true);
    EXPECT_EQ(Text(), "a\nb\nc\nd");
    PressCtrl('z');
    PressCtrl('z');
    EXPECT_EQ(Text(), "a\nb\nc\nd");
}

TEST_F(TextEditingTest, SearchWrapsAndFindsTheLastWord) {
    SetEditorText(editor, "xAbyab");
    PressCtrl('f');
    editor.findText.clear();
    editor.findCursor = 0;
    Type("ab");
    EXPECT_EQ(editor.findMatchCount, 2);
    for (const int start : {1, 4, 1}) {
        EXPECT_EQ(GetSelectionRange(editor)->start, start);
        Press(TextKey::Return);
    }
    PressCtrl('x');
    EXPECT_EQ(Text(), "xAby");
    EXPECT_EQ(GetSelectionRange(editor)->start, 1);
    EXPECT_EQ(editor.findMatchCount, 1);
    PressCtrl('z');
    EXPECT_EQ(editor.findMatchCount, 2);
    editor.rules.searchMindsCase = true;
    ShowMatch(editor);
    EXPECT_EQ(editor.findMatchCount, 1);
}

TEST_F(TextEditingTest, SearchTakesTheWordAtTheCursor) {
    struct Case {
        int cursor, shortestWord;
        const char* found;
    };
    for (const auto& [cursor, shortestWord, found] :
         {Case{0, 1, "ab"}, Case{3, 1, "c"}, Case{3, 2, "old"}, Case{2, 1, "old"},
          Case{2, 0, ""}}) {
        SCOPED_TRACE(std::to_string(cursor) + " " + std::to_string(shortestWord));
        SetEditorText(editor, "ab c");
        editor.rules.shortestFoundWord = shortestWord;
        editor.findActive = false;
        editor.findText = "old";
        MoveCursor(editor, cursor);
        PressCtrl('f');
        EXPECT_EQ(editor.findText, found);
        Type("b");
        const bool isOld = editor.findText == "b"; // it was marked
        EXPECT_EQ(isOld, found == std::string("old") || found == std::string());
        PressCtrl('a');
        Type("c");
        EXPECT_EQ(editor.findText, "c") << "all of it was marked";
    }
}

TEST_F(TextEditingTest, TheNextSearchTakesThePlaceOfTheLast) {
    SetEditorText(editor, "getX setY");
    MoveCursor(editor, 4);
    PressCtrl('f');
    for (const char* word : {"GE", "set"}) {
        editor.isFindTextMarked = true;
        Type(word);
        PressCtrl('f');
        PressCtrl('f');
        EXPECT_EQ(editor.findText, word);
        EXPECT_TRUE(editor.isFindTextMarked);
    }
}

TEST_F(TextEditingTest, KeysThatMoveWhileSearching) {
    SetEditorText(editor, "ab\nab\nab\nab");
    PressCtrl('f');
    Press(TextKey::PageDown);
    Press(TextKey::Down);
    EXPECT_EQ(CursorLine(editor), 0);
    Press(TextKey::Down, false, true);
    EXPECT_EQ(CursorLine(editor), 1);
    EXPECT_EQ(SelectedText(editor), "ab");
    editor.rules.ctrlNavigates = false;
    Press(TextKey::Down, false, true);
    EXPECT_EQ(CursorLine(editor), 1);
}

TEST_F(TextEditingTest, OverwritingEndsWithTheLine) {
    SetEditorText(editor, "ab\nc");
    Press(TextKey::Insert);
    Press(TextKey::End);
    Type("x");
    EXPECT_EQ(Text(), "abx\nc");
    Press(TextKey::Home);
    Type("yz");
    EXPECT_EQ(Text(), "yzx\nc");
}

TEST_F(TextEditingTest, PositionsLeadBackAndForth) {
    SetEditorText(editor, "void a()\n{\n}\nvoid LOOP()\n{\n  a();\n}\n");
    editor.visibleLines = 3;
    MoveCursorTo(editor, 5, 2);
    GoToDefinition(editor, "a");
    EXPECT_EQ(CursorLine(editor), 0);
    Press(TextKey::PageUp, false, true);
    EXPECT_EQ(CursorLine(editor), 5);
    Press(TextKey::PageDown, false, true);
    EXPECT_EQ(CursorLine(editor), 0);
}

// The line table follows every edit, and undo leads back through all of them.
TEST(TextDocument, RandomEdits) {
    RandomGenerator random;
    TextDocument document;
    SetDocumentText(document, "one\r\ntwo\n");
    std::vector<std::string> texts;
    const auto number = [&](int below) { return NextRandom(random) % below; };
    for (int i = 0; i < 500; i++) {
        if (number(4) == 0 || i == 0) {
            MarkUndo(document, i);
            texts.push_back(document.text);
        }
        const std::string pieces[] = {"", "a", "\n", "b\nc\n\n"};
        ReplaceText(document, number(40) - 2, number(5), pieces[number(4)]);
        TextDocument fresh;
        SetDocumentText(fresh, document.text);
        ASSERT_EQ(document.lineStarts, fresh.lineStarts);
    }
    for (; !texts.empty(); texts.pop_back()) {
        UndoToMark(document);
        ASSERT_EQ(document.text, texts.back());
    }
}

} // namespace
