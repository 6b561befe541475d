#include "engine/formats/blender/blend_file.h"

#include <set>

#include "engine/formats/model/model_text.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr size_t largestStruct = 1 << 30;

uint64_t ReadPointer(const BlendFile& file, ByteReader& reader) {
    return file.pointerSize == 8 ? reader.Read<uint64_t>() : reader.Read<uint32_t>();
}

// "BLENDER" | '_' or '-' for pointers of 4 or 8 bytes | 'v' or 'V' for little or big end | "279"
bool ReadHeader(ByteReader& reader, BlendFile& file) {
    const std::string_view header = reader.ReadText(12);
    if (header.size() < 12 || !header.starts_with("BLENDER") ||
        (header[7] != '_' && header[7] != '-') || (header[8] != 'v' && header[8] != 'V')) {
        return false;
    }
    file.pointerSize = header[7] == '_' ? 4 : 8;
    file.bigEndian = reader.bigEndian = header[8] == 'V';
    file.version = ParseInt(header.substr(9));
    return true;
}

// code | i32 size | address | i32 struct | i32 count | data. The last block may be its code alone.
BlendBlock NextBlendBlock(const BlendFile& file, ByteReader& reader) {
    BlendBlock block;
    block.code = reader.ReadText(4);
    if (block.code != "ENDB") {
        const uint32_t size = reader.Read<uint32_t>();
        block.address = ReadPointer(file, reader);
        block.structIndex = reader.Read<int32_t>();
        reader.Read<int32_t>();
        block.data = reader.Take(size);
    }
    return block;
}

bool ReadBlocks(ByteReader& reader, BlendFile& file) {
    int owner = 0;
    for (;;) {
        BlendBlock block = NextBlendBlock(file, reader);
        if (reader.failed || block.code == "ENDB") {
            return !reader.failed;
        }
        const int index = static_cast<int>(file.blocks.size());
        block.owner = owner = block.code == "DATA" ? owner : index;
        file.blockOfAddress.emplace(std::pair(block.address, block.code == "DATA" ? owner : -1),
                                    index);
        file.blocks.push_back(block);
    }
}

// ---- The catalogue: "SDNA", then "NAME", "TYPE", "TLEN" and "STRC", each at a multiple of four

bool EnterTable(ByteReader& reader, std::string_view tag) {
    reader.Take((4 - reader.position % 4) % 4);
    return reader.ReadText(4) == tag;
}

std::vector<std::string_view> ReadTexts(ByteReader& reader, std::string_view tag) {
    std::vector<std::string_view> texts;
    if (EnterTable(reader, tag)) {
        for (int count = reader.Read<int32_t>(); count > 0 && !reader.failed; count--) {
            texts.push_back(reader.ReadText());
        }
    }
    return texts;
}

// 16 for "obmat[4][4]", 1 without brackets.
size_t BlendFieldArrayCount(std::string_view name) {
    size_t count = 1;
    for (size_t open = name.find('['); open != name.npos; open = name.find('[', open + 1)) {
        count = std::min(count * std::max(ParseInt(name.substr(open + 1)), 0), largestStruct);
    }
    return count;
}

std::string_view BareName(std::string_view name) {
    name.remove_prefix(std::min(name.find_first_not_of("(*"), name.size()));
    return name.substr(0, name.find_first_of("[)"));
}

struct CatalogueTables {
    std::vector<std::string_view> names, types;
    std::vector<uint16_t> lengths; // of the types
};

// u16 type | u16 field count | of each field u16 type, u16 name
bool ReadStruct(ByteReader& reader, const CatalogueTables& tables, BlendFile& file) {
    const size_t ownType = reader.Read<uint16_t>();
    if (ownType >= tables.types.size()) {
        return false;
    }
    file.structOfName.emplace(tables.types[ownType], static_cast<int>(file.structs.size()));
    BlendStruct& read = file.structs.emplace_back();
    read.name = tables.types[ownType];
    for (int count = reader.Read<uint16_t>(); count > 0; count--) {
        const size_t type = reader.Read<uint16_t>(), nameIndex = reader.Read<uint16_t>();
        if (reader.failed || type >= tables.types.size() || nameIndex >= tables.names.size()) {
            return false;
        }
        const std::string_view name = tables.names[nameIndex];
        const bool isPointer = name.find('*') != name.npos;
        const size_t elementSize = isPointer ? file.pointerSize : tables.lengths[type];
        const size_t size = elementSize * BlendFieldArrayCount(name);
        read.fields.emplace(BareName(name),
                            BlendField{tables.types[type], read.size, size, elementSize});
        read.size += size;
    }
    return !reader.failed && read.size <= largestStruct;
}

bool ReadCatalogue(BlendFile& file) {
    const auto block = std::ranges::find(file.blocks, "DNA1", &BlendBlock::code);
    if (block == file.blocks.end()) {
        return false;
    }
    ByteReader reader = {block->data, file.bigEndian};
    reader.Take(4);
    CatalogueTables tables;
    tables.names = ReadTexts(reader, "NAME");
    tables.types = ReadTexts(reader, "TYPE");
    if (!EnterTable(reader, "TLEN")) {
        return false;
    }
    for (size_t i = 0; i < tables.types.size(); i++) {
        tables.lengths.push_back(reader.Read<uint16_t>());
    }
    if (!EnterTable(reader, "STRC")) {
        return false;
    }
    for (int count = reader.Read<int32_t>(); count > 0; count--) {
        if (!ReadStruct(reader, tables, file)) {
            return false;
        }
    }
    return !reader.failed;
}

} // namespace

std::optional<BlendFile> ReadBlendStructure(std::span<const uint8_t> bytes) {
    BlendFile file;
    ByteReader reader = {bytes};
    if (!ReadHeader(reader, file) || !ReadBlocks(reader, file) || !ReadCatalogue(file)) {
        return std::nullopt;
    }
    return file;
}

BlendRecord::BlendRecord(const BlendFile& file, int block)
    : file(&file), block(block), data(file.blocks[block].data) {
    const int index = file.blocks[block].structIndex;
    if (index > 0 && index < std::ssize(file.structs)) {
        type = &file.structs[index];
    }
}

std::string_view BlendRecord::Type() const {
    return type == nullptr ? std::string_view() : type->name;
}

size_t BlendRecord::Count() const {
    return type == nullptr || type->size == 0 ? 0 : data.size() / type->size;
}

BlendRecord BlendRecord::operator[](size_t index) const {
    if (index >= Count()) {
        return {};
    }
    BlendRecord element = *this;
    element.data = data.subspan(index * type->size);
    return element;
}

const BlendField* BlendRecord::FindBlendField(std::string_view name) const {
    if (type == nullptr) {
        return nullptr;
    }
    const auto found = type->fields.find(name);
    return found == type->fields.end() || found->second.offset + found->second.size > data.size()
               ? nullptr
               : &found->second;
}

ByteReader BlendRecord::Element(const BlendField* field, size_t index) const {
    if (field == nullptr || field->size == 0 || index >= field->size / field->elementSize) {
        return {};
    }
    return {data.subspan(field->offset + index * field->elementSize, field->elementSize),
            file->bigEndian};
}

int BlendRecord::Int(std::string_view field, size_t index) const {
    ByteReader element = Element(FindBlendField(field), index);
    switch (element.Left()) {
        case 1:
            return element.Read<uint8_t>();
        case 2:
            return element.Read<int16_t>();
        default:
            return element.Read<int32_t>();
    }
}

float BlendRecord::Float(std::string_view field, size_t index) const {
    return Element(FindBlendField(field), index).Read<float>();
}

Vec3 BlendRecord::Vector(std::string_view name) const {
    const BlendField* field = FindBlendField(name);
    return {Element(field, 0).Read<float>(), Element(field, 1).Read<float>(),
            Element(field, 2).Read<float>()};
}

Mat4 BlendRecord::Matrix(std::string_view name) const {
    Mat4 matrix;
    if (const BlendField* field = FindBlendField(name)) {
        for (size_t i = 0; i < std::size(matrix.m); i++) {
            matrix.m[i] = Element(field, i).Read<float>();
        }
    }
    return matrix;
}

std::string_view BlendRecord::Text(std::string_view name) const {
    const BlendField* field = FindBlendField(name);
    return field == nullptr ? "" : ByteReader{data.subspan(field->offset)}.ReadText(field->size);
}

BlendRecord BlendRecord::Member(std::string_view name) const {
    const BlendField* field = FindBlendField(name);
    if (field == nullptr || !file->structOfName.contains(field->type)) {
        return {};
    }
    BlendRecord member = *this;
    member.type = &file->structs[file->structOfName.at(field->type)];
    member.data = data.subspan(field->offset, field->size);
    return member;
}

// A pointer names data of the same owner, or an owner.
BlendRecord BlendRecord::Pointee(ByteReader pointer) const {
    const uint64_t address = file == nullptr ? 0 : ReadPointer(*file, pointer);
    if (address == 0) {
        return {};
    }
    for (const int owner : {file->blocks[block].owner, -1}) {
        const auto found = file->blockOfAddress.find({address, owner});
        if (found != file->blockOfAddress.end()) {
            return {*file, found->second};
        }
    }
    return {};
}

BlendRecord BlendRecord::Follow(std::string_view field, size_t index) const {
    return Pointee(Element(FindBlendField(field), index));
}

BlendRecord BlendRecord::FollowElement(size_t index) const {
    if (file == nullptr || index >= data.size() / file->pointerSize) {
        return {};
    }
    return Pointee({data.subspan(index * file->pointerSize), file->bigEndian});
}

// Whatever the records are, each starts with the pointer to the next one.
std::vector<BlendRecord> BlendRecord::List(std::string_view field) const {
    std::vector<BlendRecord> records;
    std::set<int> seen;
    for (BlendRecord record = Member(field).Follow("first");
         record && seen.insert(record.block).second; record = record.FollowElement(0)) {
        records.push_back(record);
    }
    return records;
}

std::vector<BlendRecord> FindBlendRecords(const BlendFile& file, std::string_view type) {
    std::vector<BlendRecord> records;
    for (int block = 0; block < std::ssize(file.blocks); block++) {
        if (const BlendRecord record(file, block); record.Type() == type) {
            records.push_back(record);
        }
    }
    return records;
}

std::string BlendName(const BlendRecord& record) {
    const std::string_view name = record.Member("id").Text("name");
    return ModelName(name.substr(std::min<size_t>(name.size(), 2))); // behind the block's code
}
