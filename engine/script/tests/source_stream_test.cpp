#include "engine/script/source_stream.h"

#include "engine/io/packing.h"
#include "engine/script/script_file.h"
#include "engine/script/tests/script_fixture.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

class ScriptSourceTest : public ScriptFixture {
protected:
    std::string Tokens(std::string_view text) {
        ScriptSourceStream stream;
        ScriptTextToStream(compiler, stream, text);
        return TextOfTokens(*stream.source, 0, stream.source->tokens.size());
    }
};

TEST_F(ScriptSourceTest, PutsDefinitionsInTheirPlaces) {
    struct Case {
        const char* text;
        const char* tokens;
    };
    for (const Case& c : {
             Case{"{\nN #define N 5\nN MAXN NX \"N\" 'N'\n}", "{N 5 MAXN NX\"N\"78}"},
             Case{"{\n#define A B + 1\n#define B 2 // two\nA\n}", "{2+1}"},
             Case{"{\n#define A A\nA\n#define A 3\nA\n}", "{A 3}"},
             Case{"{\n#define URL \"http://a\" // b\nURL\r'\\n' // c\r'\\t'\n}",
                  "{\"http://a\"10 9}"},
             Case{"{\n#define K() 5\n#define A-B K()\nK() A-B K( ) A - B K\n}", "{5 5 K()A-B K}"},
             Case{"{\n\xEF\xBB\xBFint a\n}", "{int a}"},
             // Calls into the script of another scene
             Case{"{\n#class ship 3\nship.fire(1,2) shipf.speed() ship.x\n}",
                  "{secondarySceneExecuteMethod(3,\"fire\",1,2)secondarySceneExecuteMethodFloat(3,"
                  "\"speed\")3.x}"},
             Case{"{\n#define m other\nm.Rotation(0,1,0) m.fire(2)\n}",
                  "{other.Rotation(0,1,0)secondarySceneExecuteMethod(other,\"fire\",2)}"},
             // Comments
             Case{"{a//b\nc/*d\ne*/f#g\n{#define h 1\nh}", "{a c f{h}"},
             Case{"$a b$ \"c // d\"", "$a b$\"c // d\""},
         }) {
        EXPECT_EQ(Tokens(c.text), c.tokens);
    }
    EXPECT_THAT(compiler.scriptCompileErrors, testing::IsEmpty());
}

TEST_F(ScriptSourceTest, IncludesFiles) {
    compiler.readInclude = [](std::string_view name) -> std::optional<std::string> {
        return name == "one"    ? std::optional<std::string>("b\n#define N 1\n")
               : name == "self" ? std::optional<std::string>("c\n#include \"self\"\n")
                                : std::nullopt;
    };
    EXPECT_EQ(Tokens("{\na\n#include \"one\"\nN\n}"), "{a b 1}");
    EXPECT_THAT(compiler.scriptCompileErrors, testing::IsEmpty());
    Tokens("{\n#include \"none\"\n#include \"self\"\n#define\n#defineX 1\n}");
    EXPECT_THAT(
        compiler.scriptCompileErrors,
        testing::ElementsAre("In line 1, \"none\" -> [Error include file]",
                             "In line 2, In file \"self\" line 2, \"self\" -> [Error include file]",
                             "In line 3, \"\" -> [error in define]",
                             "In line 4, \"\" -> [error in define]"));
}

TEST_F(ScriptSourceTest, ReadsPackedFiles) {
    const TemporaryFolder folder(FindProgramFolders().cache);
    const std::string path = folder.Path() + "/script";
    const std::string text = "void OPEN() {}\nvoid OPEN() {}\nvoid OPEN() {}\n";
    const CompressedBlock block =
        CompressBlock({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    std::string file("zzz\0", 4);
    for (const size_t size : {block.size, block.data.size()}) {
        for (int shift = 0; shift < 32; shift += 8) {
            file += static_cast<char>(size >> shift & 255);
        }
    }
    file.append(block.data.begin(), block.data.end());
    ASSERT_TRUE(SaveTextFile(path, file, Durability::Scratch));
    EXPECT_EQ(ReadScriptFile(path), text);
    for (size_t size = 4; size < file.size(); size++) {
        ASSERT_TRUE(SaveTextFile(path, file.substr(0, size), Durability::Scratch));
        EXPECT_EQ(ReadScriptFile(path), std::nullopt) << size;
    }
    ASSERT_TRUE(SaveTextFile(path, "zzzz", Durability::Scratch));
    EXPECT_EQ(ReadScriptFile(path), "zzzz");
    ASSERT_TRUE(SaveTextFile(path, "\u00e9t\u00e9", Durability::Scratch));
    EXPECT_EQ(ReadScriptFile(path), "\xE9t\xE9");
    ASSERT_TRUE(SaveTextFile(path, "\uFEFF\u00e9", Durability::Scratch));
    EXPECT_EQ(ReadScriptFile(path), "\xE9");
    EXPECT_EQ(ReadScriptFile(path + "none"), std::nullopt);
}
