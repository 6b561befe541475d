// Shows the look of the windows: with a folder as argument it writes their pictures there, without
// one it opens them.

#include "platform/ui/application.h"
#include "platform/ui/dialog.h"
#include "platform/ui/main_window.h"
#include "platform/ui/messages.h"

#include <cstdio>

namespace {

constexpr MenuItem menu[] = {
    {0, 0, "Files"},
    {1, 0, "__Project__________"},
    {1, 40084, "New...", "Ctrl+N"},
    {1, 40003, "Load", "Ctrl+O"},
    {1, 40004, "Save", "Ctrl+S"},
    {1, 0, "__Exporter________"},
    {1, 0, "Export"},
    {2, 50, ".3D Export"},
    {2, 51, ".OBJ Export"},
    {1, 0, "__Importer________"},
    {1, 40121, "Import"},
    {1, 40122, "Import Multiple", "", false},
    {1, 0, ""},
    {1, 57, "Exit"},
    {0, 0, "Edition"},
    {1, 60, "Undo", "Ctrl+Z"},
    {0, 0, "Viewing"},
    {1, 61, "Show grid", "", true, true},
    {0, 0, "Bank & Replicates"},
    {1, 62, "Set Bank"},
    {0, 0, "Help"},
    {1, 63, "Version"},
};

constexpr DialogControl attributes[] = {
    {1004, ControlKind::Edit, "Name"},
    {1010, ControlKind::TextBox, "Informations", {}, 0, 0, "", true},
    {.kind = ControlKind::Row},
    {0, ControlKind::Group, "Type"},
    {1006, ControlKind::Radio, "Dynamic"},
    {1008, ControlKind::Radio, "Dynamic/unbreakable"},
    {1007, ControlKind::Radio, "Fixed"},
    {1040, ControlKind::Radio, "Glass"},
    {.kind = ControlKind::End},
    {0, ControlKind::Group, "Props"},
    {1067, ControlKind::Radio, "Box"},
    {1071, ControlKind::Radio, "Sphere"},
    {1072, ControlKind::Radio, "Mesh"},
    {.kind = ControlKind::End},
    {.kind = ControlKind::End},
    {1061, ControlKind::Check, "Env mapping"},
    {46022, ControlKind::Check, "Do not cast shadows"},
    {.kind = ControlKind::Row, .text = "Dynamic lights"},
    {710, ControlKind::Button, "1"},
    {711, ControlKind::Button, "2"},
    {712, ControlKind::Button, "New..."},
    {.kind = ControlKind::End},
    {.kind = ControlKind::ButtonRow},
    {1, ControlKind::DefaultButton, "Ok"},
};

constexpr DialogControl textures[] = {
    {.kind = ControlKind::Row},
    {.kind = ControlKind::Column},
    {1027, ControlKind::Picture},
    {1057, ControlKind::Slider, "OverGlow", {}, 0, 3},
    {1025, ControlKind::Slider, "R", {}, 0, 15},
    {1024, ControlKind::Slider, "G", {}, 0, 15},
    {1028, ControlKind::Slider, "B", {}, 0, 15},
    {1064, ControlKind::Slider, "Opacity"},
    {1030, ControlKind::NumberEdit, "Number", {}, 0, 447},
    {1031, ControlKind::Combo, "Kind"},
    {.kind = ControlKind::End},
    {.kind = ControlKind::Column},
    {1026, ControlKind::List, "Files", {}, 0, 0, "Name\tSize"},
    {1029, ControlKind::Tree, "Bones", {}, 0, 0, "", false, false, 6},
    {.kind = ControlKind::End},
    {.kind = ControlKind::End},
    {1032, ControlKind::Progress},
    {1033, ControlKind::Link, "How textures are stored"},
    {.kind = ControlKind::ButtonRow},
    {1087, ControlKind::Button, "Erase"},
    {1, ControlKind::DefaultButton, "Ok"},
    {2, ControlKind::Button, "Forget"},
};

constexpr DialogControl placed[] = {
    {0, ControlKind::Group, "Color", {6, 4, 188, 60}},
    {0, ControlKind::Label, "R", {14, 18, 10, 10}},
    {1024, ControlKind::Slider, "", {26, 16, 160, 12}, 0, 255},
    {0, ControlKind::Label, "G", {14, 32, 10, 10}},
    {1025, ControlKind::Slider, "", {26, 30, 160, 12}, 0, 255},
    {0, ControlKind::Label, "B", {14, 46, 10, 10}},
    {1026, ControlKind::Slider, "", {26, 44, 160, 12}, 0, 255},
    {1040, ControlKind::Radio, "Top", {10, 72, 50, 12}},
    {1007, ControlKind::Radio, "Center", {64, 72, 50, 12}},
    {1006, ControlKind::Radio, "Bottom", {118, 72, 50, 12}},
    {1, ControlKind::DefaultButton, "Ok", {86, 92, 50, 15}},
    {2, ControlKind::Button, "Forget", {142, 92, 50, 15}},
};

RgbaPicture Gradient(int width, int height) {
    RgbaPicture picture{width, height, {}};
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            picture.pixels.insert(picture.pixels.end(),
                                  {static_cast<uint8_t>(60 + 180 * x / width),
                                   static_cast<uint8_t>(90 + 120 * y / height), 140, 255});
        }
    }
    return picture;
}

void FillTextures(Dialog& dialog) {
    dialog.SetIcons(1026, {Gradient(32, 32)});
    std::vector<ListItem> files;
    for (int i = 0; i < 30; i++) {
        files.push_back(
            {"scene" + std::to_string(i) + ".ovq\t" + std::to_string(i * 37) + " Ko", 0});
    }
    dialog.SetItems(1026, files);
    dialog.Select(1026, 2);
    dialog.SetItems(1029, {{"torso"}, {"left arm", -1, 0}, {"left hand", -1, 1}, {"head", -1, 0}});
    dialog.Select(1029, 2);
    dialog.SetItems(1031, {{"Picture"}, {"Bump map"}});
    dialog.SetPicture(1027, Gradient(200, 120));
    dialog.SetValue(1064, 70);
    dialog.SetValue(1025, 9);
    dialog.SetValue(1032, 40);
    dialog.SetValue(1030, 12);
}

void FillAttributes(Dialog& dialog) {
    dialog.SetText(1004, "hero_left_hand");
    dialog.SetText(1010, "Vertices: 12,480\nFaces: 24,956\nTextures: 3, 7, 12");
    dialog.SetChecked(1008, true);
    dialog.SetChecked(1067, true);
    dialog.SetChecked(46022, true);
}

void WritePicture(const std::string& path, const RgbaPicture& picture) {
    std::FILE* file = std::fopen(path.c_str(), "wb");
    if (file == nullptr) {
        std::fprintf(stderr, "Can't write %s\n", path.c_str());
        return;
    }
    std::fprintf(file, "P7\nWIDTH %d\nHEIGHT %d\nDEPTH 4\nMAXVAL 255\nTUPLTYPE RGB_ALPHA\nENDHDR\n",
                 picture.width, picture.height);
    std::fwrite(picture.pixels.data(), 1, picture.pixels.size(), file);
    std::fclose(file);
}

void FillWindow(MainWindow& window) {
    window.SetTitle("Gallery");
    window.SetSize(1200, 760);
    window.SetMenu(menu);
    std::vector<ToolItem> tools;
    for (int i = 0; i < 18; i++) {
        if (i % 6 == 0 && i > 0) {
            tools.push_back({ToolKind::Gap});
        }
        tools.push_back({i < 12 ? ToolKind::Button : ToolKind::Toggle, 40045 + i, i, "A tool",
                         i % 7 != 3, i == 13});
    }
    tools.push_back({ToolKind::Gap});
    tools.push_back({ToolKind::Choice, 16172, -1, "Modules"});
    window.SetToolBar(tools, {Gradient(18 * 24, 24), 24});
    window.SetToolChoices(16172, {"Bump Mapping", "Leaves"});
}

void Answer(MainWindow& window, int command) {
    switch (command) {
        case 40084:
            OpenDialog({.title = "Attributes", .controls = attributes}, {.opened = FillAttributes});
            break;
        case 40003:
            AskForFile({.title = "Load", .filters = {{"Projects", "*.ovq *.ovqvr"}}},
                       [&window](const std::vector<std::string>& paths) {
                           window.ShowTip(paths.empty() ? "Nothing chosen" : paths[0]);
                       });
            break;
        case 57:
            window.Close();
            break;
        default:
            const std::string text = "Command " + std::to_string(command);
            ShowMessage({.text = text});
    }
}

} // namespace

int main(int argumentCount, char** arguments) {
    Application application("gallery");
    MainWindow* shown = nullptr;
    MainWindow window({.command = [&](int command) { Answer(*shown, command); },
                       .mouse =
                           [&](const MouseEvent& event) {
                               if (event.action == MouseAction::Release &&
                                   event.button == MouseButton::Right) {
                                   shown->ShowContextMenu(menu);
                               }
                           }});
    shown = &window;
    FillWindow(window);
    window.Show();
    if (argumentCount < 2) {
        return application.Run();
    }

    const std::string folder = arguments[1];
    const auto photograph = [&](const std::string& name) {
        for (int i = 0; i < 5; i++) {
            HandleWaitingEvents();
        }
        if (const auto dialog = TopDialog()) {
            WritePicture(folder + "/" + name + ".pam", dialog->Photograph());
            dialog->Close();
        }
    };
    OpenDialog({.title = "Attributes", .controls = attributes}, {.opened = FillAttributes});
    photograph("attributes");
    OpenDialog({.title = "Textures", .controls = textures}, {.opened = FillTextures});
    photograph("textures");
    OpenDialog({.title = "Light", .controls = placed, .width = 200, .height = 114}, {});
    photograph("placed");
    ShowMessage({.text = "There is nothing to do with your selection."});
    photograph("message");
    ShowMessage({.text = "You can not apply this without overpassing face and vertex limitation of "
                         "64K saves.",
                 .buttons = {"Save", "Discard", "Forget"}});
    photograph("question");
    WritePicture(folder + "/window.pam", window.Photograph());
    return 0;
}
