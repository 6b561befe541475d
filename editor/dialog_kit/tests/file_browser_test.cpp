#include "editor/dialog_kit/file_browser.h"

#include <thread>

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/file_list.h"
#include "engine/image/png.h"
#include "platform/files/program_folders.h"
#include "platform/ui/tests/window_test.h"

using testing::ElementsAre;

namespace {

enum { ok = 1, forget = 2, nameEdit = 1004, tiles = 1025, list = 1026, pathEdit = 1049 };

class FileBrowserTest : public WindowTest {
protected:
    FileBrowserTest() {
        EXPECT_TRUE(MakeFolder(folder + "/my.png"));
        for (const char* name :
             {"b.ovq", "A.OVQ", "a.bank", "c.ovqvr", "my.png/deep.ovq", "notes"}) {
            EXPECT_TRUE(
                SaveTextFile(folder + "/" + name, std::string(1536, 'x'), Durability::Scratch));
        }
    }

    std::shared_ptr<Dialog> Open(FileChoice choice) {
        answer = {.button = -2};
        OpenFileBrowser({.choice = choice,
                         .title = "Projects",
                         .folder = folder + "/gone/too",
                         .patterns = "*.ovq *.bank"},
                        [this](FileAnswer given) { answer = given; });
        return TopDialog();
    }

    TemporaryFolder temporary{testing::TempDir()};
    const std::string folder = temporary.Path();
    FileAnswer answer;
};

TEST(FileList, SizesAndNames) {
    for (const auto& [bytes, text] : {std::pair<int64_t, const char*>{5, "5.00o"},
                                      {999, "999o"},
                                      {1023, "1023o"},
                                      {1536, "1.50Ko"},
                                      {int64_t{5} << 30, "5.00Go"}}) {
        EXPECT_EQ(FormatFileSize(bytes), text);
    }
    for (const auto& [name, shown] : {std::pair{"level.3d", "level"},
                                      {"walk.dataanim", "walk"},
                                      {"hero.obj", "hero.obj"},
                                      {"road", "road"}}) {
        EXPECT_EQ(ShownFileName(name), shown);
    }
    EXPECT_EQ(FileTypeLabel({"my.png", true}), "file-folder");
    EXPECT_NE(ListFolderEntries("/", "")->front().name, parentEntry);
}

TEST_F(FileBrowserTest, WalksFoldersAndTakesFiles) {
    auto dialog = Open(FileChoice::Open);
    std::vector<std::string> items;
    for (int i = 0; i < dialog->ItemCount(list); i++) {
        items.push_back(dialog->ItemText(list, i));
    }
    EXPECT_THAT(
        items, ElementsAre("..\t", "my.png\t", "A.OVQ\t1.50Ko", "b.ovq\t1.50Ko", "a.bank\t1.50Ko"));
    dialog->Press(ok);
    dialog->Choose(list, 1);
    dialog->Press(ok);
    EXPECT_EQ(dialog->Text(pathEdit), folder + "/my.png") << "a folder is entered, not taken";
    dialog->Choose(list, 0, true);
    dialog->Choose(list, 3, true);
    EXPECT_THAT(answer.paths, ElementsAre(folder + "/b.ovq"));

    dialog = Open(FileChoice::Open);
    dialog->Enter(pathEdit, folder + "/missing.ovq", true);
    dialog->Press(ok);
    EXPECT_TRUE(dialog->Open());
    dialog->Enter(pathEdit, "MY.PNG\\deep.ovq", true);
    EXPECT_THAT(answer.paths, ElementsAre(folder + "/my.png/deep.ovq"));

    dialog = Open(FileChoice::Folder);
    dialog->Choose(list, 1, true);
    dialog->Press(forget);
    EXPECT_FALSE(answer);
    EXPECT_EQ(answer.folder, folder + "/my.png");
}

// Return shows what the typed file holds, and the next one takes it.
TEST_F(FileBrowserTest, ATypedFileStaysChosen) {
    std::string shown;
    OpenFileBrowser({.choice = FileChoice::Open,
                     .title = "Models",
                     .folder = folder,
                     .patterns = "*.ovq",
                     .activated = [&](const std::string& path) { shown = path; }},
                    [this](FileAnswer given) { answer = given; });
    const auto dialog = TopDialog();
    dialog->Enter(pathEdit, folder + "/b.ovq", true);
    EXPECT_EQ(shown, folder + "/b.ovq");
    EXPECT_TRUE(dialog->Open());
    dialog->Enter(pathEdit, dialog->Text(pathEdit), true);
    EXPECT_THAT(answer.paths, ElementsAre(folder + "/b.ovq"));
}

TEST_F(FileBrowserTest, SavingAddsTheExtensionAndAsksBeforeItOverwrites) {
    auto dialog = Open(FileChoice::Save);
    dialog->Enter(nameEdit, "my.png/new");
    dialog->Press(ok);
    EXPECT_THAT(answer.paths, ElementsAre(folder + "/my.png/new.ovq"));

    dialog = Open(FileChoice::Save);
    dialog->Enter(nameEdit, "b");
    dialog->Press(ok);
    EXPECT_EQ(TopDialog()->Title(), "Overwrite ?");
    TopDialog()->Press(forget);
    EXPECT_EQ(TopDialog(), dialog);
    dialog->Press(ok);
    TopDialog()->Press(ok);
    EXPECT_THAT(answer.paths, ElementsAre(folder + "/b.ovq"));
    EXPECT_EQ(CheckDialog([&] { Open(FileChoice::Save); }), "");
}

TEST_F(FileBrowserTest, ExtensionsOfTypedNames) {
    ASSERT_TRUE(MakeFolder(folder + "/v2.0") &&
                MakeFolder(folder + "/level")); // of an exported model
    struct Case {
        const char* typed;
        const char* patterns;
        const char* saved;
    };
    constexpr const char* projects = "*.ovq *.ovqvr *.bank";
    for (const Case& c : {Case{"view.PNG", "*.png", "view.PNG"},
                          {"view", "*.png", "view.png"},
                          {"level", "*.png", "level.png"},
                          {"House 1.2", projects, "House 1.2.ovq"},
                          {"v1.0.ovq", projects, "v1.0.ovq"},
                          {"new.BANK", projects, "new.BANK"},
                          {"v2.0/house", projects, "v2.0/house.ovq"},
                          {"any.1", "", "any.1"}}) {
        OpenFileBrowser({.choice = FileChoice::Save, .folder = folder, .patterns = c.patterns},
                        [this](FileAnswer given) { answer = given; });
        TopDialog()->Enter(nameEdit, c.typed);
        TopDialog()->Press(ok);
        EXPECT_THAT(answer.paths, ElementsAre(folder + "/" + c.saved));
    }
}

TEST_F(FileBrowserTest, PicturesGetAPreviewAndThumbnails) {
    ASSERT_TRUE(SavePngRgb(folder + "/wide.png", {{255, 0, 254, 255, 255, 0, 254, 255}, 2, 1}, 0));
    ASSERT_TRUE(SaveTextFile(folder + "/damaged.png", "no picture"));
    int number = 0;
    OpenFileBrowser({.title = "Texture load",
                     .folder = folder,
                     .patterns = "*.png",
                     .options = {WholeField("Texture number:", number)},
                     .preview = PreviewPictureFile,
                     .showsThumbnails = true},
                    [](FileAnswer) {});
    const std::shared_ptr<Dialog> dialog = TopDialog();
    const auto waitForPink = [&](int pixels) {
        for (int tries = 0; tries < 500; tries++) {
            HandleWaitingEvents();
            if (std::ranges::count(dialog->Photograph().pixels, 254) >= pixels) {
                return true;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    };
    EXPECT_TRUE(waitForPink(tilePoints * tilePoints / 2));
    dialog->Choose(tiles, 3);
    EXPECT_TRUE(waitForPink(4 * tilePoints * tilePoints));
    EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
}

} // namespace
