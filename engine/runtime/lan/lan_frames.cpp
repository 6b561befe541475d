#include "engine/runtime/lan/lan_frames.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

namespace {

constexpr int16_t keepAlive = -666;
constexpr size_t headerSize = 12;
constexpr size_t listedPeers = 64, listedAddressSize = 16;
constexpr size_t peerListSize = 4 + listedPeers * (listedAddressSize + 4);

template <typename T>
void Append(std::vector<uint8_t>& bytes, T value) {
    const size_t size = bytes.size();
    bytes.resize(size + sizeof value);
    std::memcpy(&bytes[size], &value, sizeof value);
}

template <typename T>
T ValueAt(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

} // namespace

LanName LanNameOf(std::string_view text) {
    LanName name = {};
    std::copy_n(text.begin(), std::min(text.size(), name.size()), name.begin());
    return name;
}

std::string TextOfLanName(const LanName& name) {
    return {name.begin(), std::ranges::find(name, '\0')};
}

void AppendLanInt(std::vector<uint8_t>& bytes, int32_t value) {
    Append(bytes, value);
}

void AppendLanText(std::vector<uint8_t>& bytes, std::string_view text) {
    bytes.insert(bytes.end(), text.begin(), text.end());
    bytes.push_back(0);
}

std::optional<int32_t> LanIntAt(std::span<const uint8_t> bytes, size_t position) {
    if (bytes.size() < 4 || position > bytes.size() - 4) {
        return std::nullopt;
    }
    return ValueAt<int32_t>(&bytes[position]);
}

std::string LanTextAt(std::span<const uint8_t> bytes, size_t position) {
    const std::span<const uint8_t> text = bytes.subspan(std::min(position, bytes.size()));
    return {text.begin(), std::ranges::find(text, 0)};
}

void AppendLanFrame(std::vector<uint8_t>& bytes, const LanMessage& message) {
    assert(message.data.size() <= longestLanData);
    Append(bytes, static_cast<int16_t>(message.data.size()));
    Append(bytes, static_cast<int16_t>(message.type));
    bytes.insert(bytes.end(), message.name.begin(), message.name.end());
    bytes.insert(bytes.end(), message.data.begin(), message.data.end());
}

void AppendLanKeepAlive(std::vector<uint8_t>& bytes) {
    Append(bytes, keepAlive);
}

void AddLanBytes(LanFrameReader& reader, std::span<const uint8_t> received) {
    reader.bytes.erase(reader.bytes.begin(),
                       reader.bytes.begin() + static_cast<ptrdiff_t>(reader.position));
    reader.position = 0;
    reader.bytes.insert(reader.bytes.end(), received.begin(), received.end());
}

LanRead ReadLanFrame(LanFrameReader& reader, LanMessage& message) {
    while (reader.bytes.size() - reader.position >= sizeof keepAlive) {
        const uint8_t* bytes = &reader.bytes[reader.position];
        const size_t available = reader.bytes.size() - reader.position;
        const auto length = ValueAt<int16_t>(bytes);
        if (length == keepAlive) {
            reader.position += sizeof keepAlive;
            continue;
        }
        if (length < 0 || static_cast<size_t>(length) > longestLanData) {
            return LanRead::Damaged;
        }
        if (available < headerSize + static_cast<size_t>(length)) {
            return LanRead::Incomplete;
        }
        message.type = static_cast<LanType>(ValueAt<int16_t>(bytes + 2));
        std::copy_n(bytes + 4, message.name.size(), message.name.begin());
        message.data.assign(bytes + headerSize, bytes + headerSize + length);
        reader.position += headerSize + static_cast<size_t>(length);
        return LanRead::Frame;
    }
    return LanRead::Incomplete;
}

void AppendLanPeerList(std::vector<uint8_t>& bytes, std::span<const LanPeer> peers) {
    peers = peers.first(std::min(peers.size(), listedPeers));
    const size_t start = bytes.size();
    bytes.resize(start + peerListSize);
    const auto count = static_cast<int32_t>(peers.size() + 1);
    std::memcpy(&bytes[start], &count, 4);
    for (size_t i = 0; i < peers.size(); i++) {
        const std::string& address = peers[i].address;
        std::copy_n(address.begin(), std::min(address.size(), listedAddressSize - 1),
                    &bytes[start + 4 + i * listedAddressSize]);
        std::memcpy(&bytes[start + 4 + listedPeers * listedAddressSize + i * 4], &peers[i].player,
                    4);
    }
}

std::vector<LanPeer> ReadLanPeerList(std::span<const uint8_t> bytes) {
    std::vector<LanPeer> peers;
    const int64_t count = int64_t{LanIntAt(bytes, 0).value_or(0)} - 1;
    if (bytes.size() < peerListSize || count < 0 || static_cast<size_t>(count) > listedPeers) {
        return peers;
    }
    for (size_t i = 0; i < static_cast<size_t>(count); i++) {
        const auto address = bytes.subspan(4 + i * listedAddressSize, listedAddressSize);
        peers.push_back(
            {LanTextAt(address, 0), *LanIntAt(bytes, 4 + listedPeers * listedAddressSize + i * 4)});
    }
    return peers;
}
