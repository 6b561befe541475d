#include "engine/formats/fbx/fbx_nodes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <limits>
#include <type_traits>
#include <utility>

#include "engine/formats/model/model_files.h"
#include "engine/io/deflate_decoder.h"
#include "engine/io/packing.h"

namespace {

// ---- Binary nodes
//
//   end offset | value count | length of the values | u8 name length | name | values | children
//
// The first three have 32 or 64 bits. A header of zeros closes a list of children.

constexpr size_t byteOrderOffset = 22; // 1: the highest byte of each number comes first
constexpr size_t versionOffset = 23;
constexpr size_t firstNodeOffset = 27;
constexpr uint32_t firstWideVersion = 7500;

template <typename Number>
Number Load(const char* bytes, bool bigEndian) {
    std::array<char, sizeof(Number)> stored;
    std::copy_n(bytes, stored.size(), stored.begin());
    if (bigEndian) {
        std::ranges::reverse(stored);
    }
    return std::bit_cast<Number>(stored);
}

struct BinaryFile {
    std::string_view bytes;
    bool wideHeaders = false, bigEndian = false;
    size_t position = firstNodeOffset;
};

struct FbxNodeHeader {
    uint64_t endOffset = 0; // 0: there are no more nodes on this level
    std::string_view name, values;
};

// Leaves the file behind the node's values. No value: the node reaches beyond the end.
std::optional<FbxNodeHeader> ReadFbxNodeHeader(BinaryFile& file, size_t end) {
    const size_t width = file.wideHeaders ? sizeof(uint64_t) : sizeof(uint32_t);
    if (end - file.position < 3 * width + 1) {
        return std::nullopt;
    }
    const char* start = file.bytes.data() + file.position;
    const auto field = [&](size_t index) -> uint64_t {
        return file.wideHeaders ? Load<uint64_t>(start + index * width, file.bigEndian)
                                : Load<uint32_t>(start + index * width, file.bigEndian);
    };
    file.position += 3 * width + 1;
    FbxNodeHeader header;
    header.endOffset = field(0);
    if (header.endOffset == 0) {
        return header;
    }
    const uint64_t valuesLength = field(2);
    const size_t nameLength = static_cast<uint8_t>(start[3 * width]);
    if (header.endOffset > end || header.endOffset < file.position + nameLength ||
        valuesLength > header.endOffset - file.position - nameLength) {
        return std::nullopt;
    }
    header.name = file.bytes.substr(file.position, nameLength);
    header.values = file.bytes.substr(file.position + nameLength, valuesLength);
    file.position += nameLength + valuesLength;
    return header;
}

// Reads the node's children, which end at the given offset.
bool ReadFbxNode(BinaryFile& file, int depth, size_t end, FbxNode& node) {
    while (depth == 0 || file.position < end) {
        const std::optional<FbxNodeHeader> header = ReadFbxNodeHeader(file, end);
        if (!header || depth > maximumFbxDepth) {
            return false;
        }
        if (header->endOffset == 0) {
            break;
        }
        node.children.push_back(
            {header->name,
             header->values,
             file.bigEndian ? FbxEncoding::BigEndian : FbxEncoding::LittleEndian,
             {}});
        if (!ReadFbxNode(file, depth + 1, header->endOffset, node.children.back())) {
            return false;
        }
    }
    file.position = end;
    return true;
}

// ---- Binary values: a letter for the type, then the value. That of an array is
//
//   u32 count | u32 encoding, 0 or zlib | u32 length | bytes

constexpr size_t arrayHeaderSize = 12;
constexpr size_t zlibHeaderSize = 2;

// Of a single value or of an element of an array; 0: it is no type of number.
size_t NumberSize(char type) {
    constexpr std::string_view types = "CBZbcYIFifDLdl";
    constexpr std::array<size_t, types.size()> sizes = {1, 1, 1, 1, 1, 2, 4, 4, 4, 4, 8, 8, 8, 8};
    const size_t index = types.find(type);
    return index == std::string_view::npos ? 0 : sizes[index];
}

// What doesn't fit becomes the lowest number, or infinity.
template <typename Number, typename Stored>
Number Converted(Stored stored) {
    if constexpr (std::is_integral_v<Number> && !std::is_same_v<Number, Stored>) {
        constexpr Number lowest = std::numeric_limits<Number>::lowest();
        const auto value = static_cast<double>(stored);
        if (!(value > static_cast<double>(lowest) && value < -static_cast<double>(lowest))) {
            return lowest;
        }
    }
    return static_cast<Number>(stored);
}

template <typename Stored>
FbxValue NumberValue(Stored stored) {
    return {FbxValueKind::Number, Converted<int64_t>(stored), static_cast<double>(stored), {}, 0};
}

FbxValue SingleValue(char type, std::string_view bytes, bool bigEndian) {
    switch (type) {
        case 'Y':
            return NumberValue(Load<int16_t>(bytes.data(), bigEndian));
        case 'I':
            return NumberValue(Load<int32_t>(bytes.data(), bigEndian));
        case 'L':
            return NumberValue(Load<int64_t>(bytes.data(), bigEndian));
        case 'F':
            return NumberValue(Load<float>(bytes.data(), bigEndian));
        case 'D':
            return NumberValue(Load<double>(bytes.data(), bigEndian));
        default: // One byte is a letter code or a truth value.
            return {FbxValueKind::Text, bytes[0], static_cast<double>(bytes[0]), bytes, 0};
    }
}

FbxValue TakeBinaryValue(std::string_view& values, bool bigEndian) {
    if (values.empty()) {
        return {};
    }
    const char type = values[0];
    const std::string_view rest = values.substr(1);
    const bool isString = type == 'S' || type == 'R';
    const bool isArray = type >= 'a' && type <= 'z';
    const size_t header = isString ? sizeof(uint32_t) : isArray ? arrayHeaderSize : 0;
    values = {};
    if (rest.size() < header) {
        return {};
    }
    size_t size = NumberSize(type);
    if (isArray && Load<uint32_t>(rest.data() + 4, bigEndian) == 0) {
        size *= Load<uint32_t>(rest.data(), bigEndian);
    } else if (header > 0) {
        size = Load<uint32_t>(rest.data() + header - sizeof(uint32_t), bigEndian);
    }
    if (header + size == 0 || size > rest.size() - header) {
        return {};
    }
    values = rest.substr(header + size);
    if (isArray) {
        return {FbxValueKind::Array, 0, 0, rest.substr(0, header + size), type, bigEndian};
    }
    if (isString) {
        const FbxValueKind kind = type == 'S' ? FbxValueKind::Text : FbxValueKind::Bytes;
        return {kind, 0, 0, rest.substr(header, size), 0};
    }
    return SingleValue(type, rest.substr(0, size), bigEndian);
}

template <typename Number, typename Stored>
std::optional<std::vector<Number>> DecodeArray(std::string_view array, bool bigEndian) {
    const size_t count = Load<uint32_t>(array.data(), bigEndian);
    const bool isPacked = Load<uint32_t>(array.data() + 4, bigEndian) != 0;
    const size_t size = count * sizeof(Stored);
    std::span<const uint8_t> bytes = BytesOfText(array.substr(arrayHeaderSize));

    std::vector<uint8_t> unpacked;
    if (isPacked && count > 0) {
        if (bytes.size() < zlibHeaderSize || !MayUnpackTo(bytes.size(), size)) {
            return std::nullopt;
        }
        unpacked.resize(size);
        if (Unpack(bytes.subspan(zlibHeaderSize), unpacked) != size) {
            return std::nullopt;
        }
        bytes = unpacked;
    }
    std::vector<Number> numbers(count);
    const auto* stored = reinterpret_cast<const char*>(bytes.data());
    for (size_t i = 0; i < count; i++) {
        numbers[i] = Converted<Number>(Load<Stored>(stored + i * sizeof(Stored), bigEndian));
    }
    return numbers;
}

template <typename Number>
std::optional<std::vector<Number>> DecodeArray(const FbxValue& array) {
    switch (array.arrayType) {
        case 'd':
            return DecodeArray<Number, double>(array.text, array.bigEndian);
        case 'f':
            return DecodeArray<Number, float>(array.text, array.bigEndian);
        case 'i':
            return DecodeArray<Number, int32_t>(array.text, array.bigEndian);
        case 'b':
            return DecodeArray<Number, int8_t>(array.text, array.bigEndian);
        case 'l':
            return DecodeArray<Number, int64_t>(array.text, array.bigEndian);
        default:
            return std::nullopt;
    }
}

// ---- Text
//
//   Name: value, "value", ... { children }     ; comment
//
// Values may go on over any number of lines, so they end only at a brace or at the next name.
// Version 7 writes an array as "Name: *count { a: values }".

constexpr std::array<bool, 256> CharacterSet(std::string_view characters) {
    std::array<bool, 256> set = {};
    for (const char character : characters) {
        set[static_cast<uint8_t>(character)] = true;
    }
    return set;
}
constexpr std::array<bool, 256> structureMarks = CharacterSet("{}:;\"");
constexpr std::array<bool, 256> separators = CharacterSet(" \t\r\n,");

bool IsSeparator(char character) {
    return separators[static_cast<uint8_t>(character)];
}

// The position of the next brace or colon outside of quotes and comments, or the text's length.
size_t FindStructureMark(std::string_view text, size_t position) {
    for (; position < text.size(); position++) {
        const char character = text[position];
        if (!structureMarks[static_cast<uint8_t>(character)]) {
            continue;
        }
        if (character != ';' && character != '"') {
            return position;
        }
        position = text.find(character == ';' ? '\n' : '"', position + 1);
        if (position == std::string_view::npos) {
            break;
        }
    }
    return text.size();
}

// Where the word starts that ends at the colon; not before the limit.
size_t StartOfName(std::string_view text, size_t limit, size_t colon) {
    size_t start = colon;
    while (start > limit && !IsSeparator(text[start - 1]) && text[start - 1] != '"') {
        start--;
    }
    return start;
}

FbxValue WordValue(std::string_view word) {
    const char* end = word.data() + word.size();
    int64_t integer = 0;
    if (const auto read = std::from_chars(word.data(), end, integer);
        read.ptr == end && read.ec == std::errc()) {
        return NumberValue(integer);
    }
    // A number too small for a double stays 0, and of "1.#QNAN" the start counts.
    double number = 0;
    const char* start = word.data() + (word[0] == '+' ? 1 : 0);
    if (std::from_chars(start, end, number).ptr != start) {
        return NumberValue(number);
    }
    return {FbxValueKind::Text, 0, 0, word, 0};
}

FbxValue TakeTextValue(std::string_view& values) {
    while (!values.empty() && (IsSeparator(values[0]) || values[0] == ';')) {
        values.remove_prefix(values[0] == ';' ? std::min(values.find('\n'), values.size()) : 1);
    }
    if (values.empty()) {
        return {};
    }
    if (values[0] == '"') {
        const std::string_view text = values.substr(1, values.find('"', 1) - 1);
        values.remove_prefix(std::min(text.size() + 2, values.size()));
        return {FbxValueKind::Text, 0, 0, text, 0};
    }
    size_t length = 1;
    while (length < values.size() && !IsSeparator(values[length]) && values[length] != ';') {
        length++;
    }
    const std::string_view word = values.substr(0, length);
    values.remove_prefix(length);
    return WordValue(word);
}

} // namespace

std::optional<FbxNode> ReadFbxBinary(std::span<const uint8_t> bytes) {
    if (bytes.size() < firstNodeOffset) {
        return std::nullopt;
    }
    BinaryFile file = {TextOfBytes(bytes)};
    file.bigEndian = bytes[byteOrderOffset] == 1;
    file.wideHeaders =
        Load<uint32_t>(file.bytes.data() + versionOffset, file.bigEndian) >= firstWideVersion;
    FbxNode root;
    if (!ReadFbxNode(file, 0, bytes.size(), root)) {
        return std::nullopt;
    }
    return root;
}

std::optional<FbxNode> ReadFbxText(std::span<const uint8_t> file) {
    const std::string_view text = TextOfBytes(file);
    FbxNode root;
    std::vector<FbxNode*> open = {&root};
    FbxNode* named = nullptr; // the node whose values are being passed
    for (size_t position = 0;;) {
        const size_t mark = FindStructureMark(text, position);
        const char character = mark < text.size() ? text[mark] : '\0';
        const size_t end = character == ':' ? StartOfName(text, position, mark) : mark;
        if (named != nullptr) {
            named->values = text.substr(position, end - position);
        }
        if (character == ':') {
            open.back()->children.push_back(
                {text.substr(end, mark - end), {}, FbxEncoding::Text, {}});
            named = &open.back()->children.back();
        } else if (character == '{' && named != nullptr && open.size() <= maximumFbxDepth) {
            open.push_back(std::exchange(named, nullptr));
        } else if (character == '}' && open.size() > 1) {
            open.pop_back();
            named = nullptr;
        } else if (mark == text.size() && open.size() == 1) {
            return root;
        } else {
            return std::nullopt;
        }
        position = mark + 1;
    }
}

const FbxNode& FbxChild(const FbxNode& node, std::string_view name) {
    static const FbxNode none;
    const auto child = std::ranges::find(node.children, name, &FbxNode::name);
    return child == node.children.end() ? none : *child;
}

FbxValue TakeFbxValue(std::string_view& values, FbxEncoding encoding) {
    return encoding == FbxEncoding::Text
               ? TakeTextValue(values)
               : TakeBinaryValue(values, encoding == FbxEncoding::BigEndian);
}

FbxValue FbxValueAt(const FbxNode& node, int index) {
    std::string_view values = node.values;
    for (int i = 0; i < index; i++) {
        TakeFbxValue(values, node.encoding);
    }
    return TakeFbxValue(values, node.encoding);
}

template <typename Number>
std::optional<std::vector<Number>> ReadFbxArray(const FbxNode& node) {
    const bool isText = node.encoding == FbxEncoding::Text;
    const bool isCounted = isText && FbxValueAt(node, 0).text.starts_with('*');
    std::string_view values = isCounted ? FbxChild(node, "a").values : node.values;
    std::vector<Number> numbers;
    while (!values.empty()) {
        const FbxValue value = TakeFbxValue(values, node.encoding);
        if (value.kind == FbxValueKind::Array) {
            return DecodeArray<Number>(value);
        }
        if (value.kind == FbxValueKind::None && isText) {
            break;
        }
        if (value.kind != FbxValueKind::Number) {
            return std::nullopt;
        }
        numbers.push_back(std::is_integral_v<Number> ? Converted<Number>(value.integer)
                                                     : Converted<Number>(value.number));
    }
    return numbers;
}

template std::optional<std::vector<float>> ReadFbxArray(const FbxNode&);
template std::optional<std::vector<double>> ReadFbxArray(const FbxNode&);
template std::optional<std::vector<int32_t>> ReadFbxArray(const FbxNode&);
template std::optional<std::vector<int64_t>> ReadFbxArray(const FbxNode&);
