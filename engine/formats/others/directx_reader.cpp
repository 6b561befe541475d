#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/directx_files.h"
#include "platform/basics/convert.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr size_t headerSize = 16;
constexpr int deepestBlock = 256;

// "Kind name { numbers, a text and blocks }". One without a kind refers to the block of its name.
struct XBlock {
    std::string kind;         // in upper case
    std::string_view written; // the kind as it stands there; empty: it touches the brace
    std::string_view name;
    std::vector<double> numbers;
    std::string_view text;
    std::vector<XBlock> blocks;
};

// ---- Blocks

bool IsSeparator(char c) {
    return static_cast<uint8_t>(c) <= ' ' || c == ',' || c == ';';
}

// A brace, a quotation with its first quote, or a word; empty at the end.
std::string_view TakeToken(std::string_view& text) {
    for (;;) {
        text.remove_prefix(std::find_if_not(text.begin(), text.end(), IsSeparator) - text.begin());
        if (!text.starts_with('#') && !text.starts_with("//")) {
            break;
        }
        TakeLine(text);
    }
    const bool quoted = text.starts_with('"');
    const auto endsWord = [](char c) { return IsSeparator(c) || c == '{' || c == '}'; };
    const size_t length =
        quoted
            ? text.find('"', 1)
            : std::max<size_t>(std::find_if(text.begin(), text.end(), endsWord) - text.begin(), 1);
    const std::string_view token = text.substr(0, length);
    text.remove_prefix(std::min(token.size() + (quoted ? 1 : 0), text.size()));
    return token;
}

// Reads up to the block's closing brace; the outermost ends with the text.
[[nodiscard]] bool ReadBlock(std::string_view& text, XBlock& block, int depth) {
    std::string_view kind, name; // of the block that the next brace opens
    for (std::string_view token; !(token = TakeToken(text)).empty();) {
        std::string_view digits = token;
        if (token == "}") {
            block.name = block.kind.empty() ? kind : block.name;
            if (depth > 0) {
                return true;
            }
        } else if (token == "{") {
            const bool touches = kind.data() + kind.size() == token.data();
            block.blocks.push_back({UpperCaseText(kind), touches ? "" : kind, name});
            if (depth == deepestBlock || !ReadBlock(text, block.blocks.back(), depth + 1)) {
                return false;
            }
            kind = name = {};
        } else if (token[0] == '"') {
            block.text = token.substr(1);
        } else if (token[0] == '<') {
            continue; // an identifier for other programs
        } else if (!kind.empty()) {
            name = token;
        } else if (const auto number = block.kind.empty() ? std::nullopt : TakeDouble(digits)) {
            block.numbers.push_back(*number);
        } else {
            kind = token;
        }
    }
    return depth == 0;
}

// The numbers of a block, one after the other; zeros behind the last.
struct XNumbers {
    std::span<const double> rest;
    bool failed = false;

    double Next() {
        failed = failed || rest.empty();
        const double value = rest.empty() ? 0 : rest[0];
        rest = rest.subspan(rest.empty() ? 0 : 1);
        return value;
    }
    float Float() { return static_cast<float>(Next()); }
    int Int() { return TruncateToInt(Next()); }
    // Of things that need so many numbers at least.
    int Count(size_t size) {
        const int count = Int();
        failed = failed || count < 0 || static_cast<size_t>(count) > rest.size() / size;
        return failed ? 0 : count;
    }
};

// ---- The model

struct XModel {
    std::unordered_map<std::string_view, const XBlock*> named;
    std::unordered_map<const XBlock*, int> materialIds; // of those with a picture or a colour
    std::unordered_set<const XBlock*> shown;            // the meshes that frames have placed
    ModelBudget budget;
    ModelResult result;
};

const XBlock& Resolved(const XModel& model, const XBlock& block) {
    const auto found = block.kind.empty() ? model.named.find(block.name) : model.named.end();
    return found == model.named.end() ? block : *found->second;
}

const XBlock* FindBlock(const XBlock& parent, std::string_view kind) {
    const auto found = std::find_if(parent.blocks.begin(), parent.blocks.end(),
                                    [kind](const XBlock& block) { return block.kind == kind; });
    return found == parent.blocks.end() ? nullptr : &*found;
}

void AddMaterial(XModel& model, const XBlock& material) {
    const XBlock* picture = FindBlock(material, "TEXTUREFILENAME");
    XNumbers numbers = {material.numbers};
    const Vec3 colour = {numbers.Float(), numbers.Float(), numbers.Float()};
    const int id = static_cast<int>(model.materialIds.size());
    if (id == maximumModelMaterials) {
        AddRemark(model.result, tooManyMaterials);
    } else if (picture != nullptr && !picture->text.empty()) {
        ModelSceneAddTexture(model.result.scene, model.materialIds[&material] = id, picture->text);
    } else if (colour != Vec3{1, 1, 1}) {
        ModelSceneAddColour(model.result.scene, model.materialIds[&material] = id, colour);
    }
}

void Survey(XModel& model, const XBlock& parent) {
    for (const XBlock& block : parent.blocks) {
        if (block.kind == "MATERIAL" || block.kind == "MESH") {
            model.named.try_emplace(block.name, &block);
        }
        if (block.kind == "MATERIAL") {
            AddMaterial(model, block);
        } else if (block.kind == "ANIMATIONKEY") {
            AddRemark(model.result, animationLeftOut);
        } else if (block.kind == "SKINWEIGHTS") {
            AddRemark(model.result, "The skeleton is not read.");
        } else if (block.kind == "MESHVERTEXCOLORS") {
            AddRemark(model.result, vertexColoursLeftOut);
        }
        Survey(model, block);
    }
}

void ReadMaterialList(const XModel& model, const XBlock& list, PolygonMesh& mesh) {
    std::vector<int> ids;
    for (const XBlock& material : list.blocks) {
        const auto id = model.materialIds.find(&Resolved(model, material));
        ids.push_back(id == model.materialIds.end() ? -1 : id->second);
    }
    XNumbers numbers = {list.numbers};
    numbers.Next(); // the two counts
    numbers.Next();
    // The last number holds for all faces that are left.
    int number = 0;
    for (MeshPolygon& polygon : mesh.polygons) {
        number = numbers.rest.empty() ? number : numbers.Int();
        const int id = static_cast<size_t>(number) < ids.size() ? ids[number] : -1;
        polygon.material =
            model.materialIds.empty() ? std::clamp(number, -1, maximumModelMaterials) : id;
    }
}

std::optional<PolygonObject> ReadMesh(const XModel& model, const XBlock& block) {
    PolygonMesh mesh;
    if (const XBlock* maps = FindBlock(block, "MESHTEXTURECOORDS")) {
        XNumbers numbers = {maps->numbers};
        for (int count = numbers.Count(2); count > 0; count--) {
            mesh.maps.push_back({numbers.Float(), numbers.Float()});
        }
    }
    XNumbers numbers = {block.numbers};
    for (int count = numbers.Count(3); count > 0; count--) {
        mesh.positions.push_back({numbers.Float(), numbers.Float(), numbers.Float()});
    }
    for (int count = numbers.Count(1); count > 0; count--) {
        mesh.polygons.push_back({numbers.Count(1), -1});
        for (int i = 0; i < mesh.polygons.back().cornerCount; i++) {
            const int corner = numbers.Int();
            mesh.corners.push_back({corner, corner < std::ssize(mesh.maps) ? corner : -1});
        }
    }
    if (const XBlock* list = FindBlock(block, "MESHMATERIALLIST")) {
        ReadMaterialList(model, *list, mesh);
    }
    return numbers.failed ? std::nullopt : BuildPolygonObject(mesh);
}

Mat4 FrameMatrix(const XBlock& frame) {
    Mat4 matrix;
    if (const XBlock* block = FindBlock(frame, "FRAMETRANSFORMMATRIX")) {
        for (int i = 0; i < std::min<int>(16, static_cast<int>(block->numbers.size())); i++) {
            matrix[i] = static_cast<float>(block->numbers[i]);
        }
    }
    return matrix;
}

void AddMesh(XModel& model, const XBlock& block, const Mat4& matrix) {
    std::optional<PolygonObject> built = ReadMesh(model, block);
    if (!built) {
        model.result.reason = "A mesh has fewer vertices or faces than it names.";
    } else if (!model.budget.Spend(built->object)) {
        model.result.reason = modelTooLarge;
    } else if (!built->object.vertices.empty()) {
        const std::string base(block.written.empty() ? "OBJ" : block.written);
        ModelScene& scene = model.result.scene;
        ModelSceneAddObject(scene, base + "_" + std::to_string(scene.nodes.size()),
                            std::move(built->object), matrix);
    }
}

// A mesh outside all frames is shown by those that refer to it, if there are any.
void AddFrame(XModel& model, const XBlock& frame, const Mat4& above) {
    const Mat4 matrix = FrameMatrix(frame) * above;
    for (const XBlock& block : frame.blocks) {
        if (block.kind == "FRAME") {
            AddFrame(model, block, matrix);
        }
        const XBlock& mesh = Resolved(model, block);
        if (mesh.kind == "MESH" && !frame.kind.empty() && !model.result.Refused()) {
            AddMesh(model, mesh, matrix);
            model.shown.insert(&mesh);
        }
    }
}

} // namespace

ModelResult ImportDirectXText(const ModelSource& source) {
    std::string storage;
    std::string_view text = ModelText(source.bytes, storage);
    if (!text.starts_with("xof") || text.size() < headerSize) {
        return RefuseModel("This is no DirectX file.");
    }
    if (text.substr(0, headerSize).find("txt") == std::string_view::npos) {
        return RefuseModel("Binary format of .X files not supported. Save it as text, or as glTF.");
    }
    text.remove_prefix(headerSize);
    XBlock file;
    if (!ReadBlock(text, file, 0)) {
        return RefuseModel("The file is cut short, or its braces don't match.");
    }

    XModel model;
    Survey(model, file);
    const Mat4 toSystem = FileToSystem(FileAxes::YUpLeftHanded);
    AddFrame(model, file, toSystem);
    for (const XBlock& block : file.blocks) {
        if (block.kind == "MESH" && !model.shown.contains(&block) && !model.result.Refused()) {
            AddMesh(model, block, toSystem);
        }
    }
    return model.result.Refused() ? RefuseModel(model.result.reason) : std::move(model.result);
}
