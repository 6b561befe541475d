#include "platform/shaders/hlsl_places.h"

#include <glslang/MachineIndependent/iomapper.h>
#include <glslang/Public/ShaderLang.h>

#include "platform/basics/text_numbers.h"
#include "platform/shaders/hlsl.h"

namespace {

struct Semantic {
    std::string name; // in capitals, without its number
    int index = 0;
};

Semantic ReadSemantic(std::string_view text) {
    Semantic semantic;
    const size_t nameLength = text.find_last_not_of("0123456789") + 1;
    for (const char letter : text.substr(0, nameLength)) {
        const bool isSmall = letter >= 'a' && letter <= 'z';
        semantic.name += isSmall ? static_cast<char>(letter - 'a' + 'A') : letter;
    }
    semantic.index = ParseInt(text.substr(nameLength));
    return semantic;
}

class PlaceResolver : public glslang::TIoMapResolver {
public:
    using Entry = glslang::TVarEntryInfo;

    std::string messages;

    int resolveSet(EShLanguage stage, Entry& entry) override {
        return entry.newSet = stage == EShLangVertex ? 0 : 1;
    }

    int resolveBinding(EShLanguage, Entry& entry) override {
        const glslang::TType& type = entry.symbol->getType();
        int first = 0;
        int end = textureBinding;
        if (type.getBasicType() == glslang::EbtSampler) {
            const bool isSampler = type.getSampler().isPureSampler();
            first = isSampler ? samplerBinding : textureBinding;
            end = isSampler ? samplerBinding + 16 : samplerBinding;
        }
        const glslang::TQualifier& qualifier = type.getQualifier();
        const int binding = first + static_cast<int>(qualifier.layoutBinding);
        if (!qualifier.hasBinding() || binding >= end) {
            Refuse(entry, "needs a register, such as ': register(t0)'");
        }
        return entry.newBinding = binding;
    }

    int resolveInOutLocation(EShLanguage stage, Entry& entry) override {
        const glslang::TQualifier& qualifier = entry.symbol->getType().getQualifier();
        if (qualifier.builtIn != glslang::EbvNone) {
            return -1;
        }
        const std::string_view text = qualifier.semanticName ? qualifier.semanticName : "";
        const Semantic semantic = ReadSemantic(text);
        const bool isTarget = stage == EShLangFragment && semantic.name == "SV_TARGET";
        const int location = isTarget ? semantic.index : VertexSemanticLocation(text);
        if (location < 0) {
            Refuse(entry, "unknown semantic");
        }
        return entry.newLocation = location;
    }

    bool validateBinding(EShLanguage, Entry&) override { return true; }
    bool validateInOut(EShLanguage, Entry&) override { return true; }
    int resolveUniformLocation(EShLanguage, Entry&) override { return -1; }
    int resolveInOutComponent(EShLanguage, Entry&) override { return -1; }
    int resolveInOutIndex(EShLanguage, Entry&) override { return -1; }
    void notifyBinding(EShLanguage, Entry&) override {}
    void notifyInOut(EShLanguage, Entry&) override {}
    void beginNotifications(EShLanguage) override {}
    void endNotifications(EShLanguage) override {}
    void beginResolve(EShLanguage) override {}
    void endResolve(EShLanguage) override {}
    void beginCollect(EShLanguage) override {}
    void endCollect(EShLanguage) override {}
    void reserverStorageSlot(Entry&, TInfoSink&) override {}
    void reserverResourceSlot(Entry&, TInfoSink&) override {}
    void addStage(EShLanguage, glslang::TIntermediate&) override {}

private:
    void Refuse(const Entry& entry, const char* why) {
        // An input's name is "i.v0", its line unknown: 0.
        std::string name(entry.symbol->getName().c_str());
        name.erase(0, name.rfind('.') + 1);
        messages += "ERROR: 0:" + std::to_string(entry.symbol->getLoc().line) + ": '" + name +
                    "' : " + why + "\n";
    }
};

} // namespace

int VertexSemanticLocation(std::string_view semantic) {
    struct Row {
        std::string_view name;
        int count;
    };
    // Locations count on from row to row. Every device has 16.
    constexpr Row rows[] = {{"POSITION", 2},     {"NORMAL", 2}, {"BLENDWEIGHT", 1},
                            {"BLENDINDICES", 1}, {"COLOR", 2},  {"TEXCOORD", 8}};
    const Semantic given = ReadSemantic(semantic);
    int first = 0;
    for (const Row& row : rows) {
        if (row.name == given.name) {
            return given.index < row.count ? first + given.index : -1;
        }
        first += row.count;
    }
    return -1;
}

bool PlaceShaderInterface(glslang::TProgram& program, std::string& messages) {
    PlaceResolver resolver;
    const bool isMapped = program.mapIO(&resolver);
    messages = isMapped || !resolver.messages.empty() ? resolver.messages : program.getInfoLog();
    return isMapped && messages.empty();
}
