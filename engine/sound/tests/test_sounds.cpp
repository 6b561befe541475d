#include "engine/sound/tests/test_sounds.h"

#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string_view>

namespace {

constexpr int rowCount = 64;
constexpr int channelCount = 4;
constexpr int waveLength = 32;

// Files grow as they are written to.
void Put(Bytes& file, size_t position, size_t value, size_t size = 1) {
    file.resize(std::max(file.size(), position + size));
    for (size_t i = 0; i < size; i++) {
        file[position + i] = static_cast<uint8_t>(value >> (8 * i));
    }
}

void PutText(Bytes& file, size_t position, std::string_view text) {
    for (const char letter : text) {
        Put(file, position++, letter);
    }
}

void Append(Bytes& file, std::initializer_list<int> bytes) {
    file.insert(file.end(), bytes.begin(), bytes.end());
}

void AppendPages(Bytes& file, ogg_stream_state& stream) {
    ogg_page page;
    while (ogg_stream_flush(&stream, &page) != 0) {
        file.insert(file.end(), page.header, page.header + page.header_len);
        file.insert(file.end(), page.body, page.body + page.body_len);
    }
}

} // namespace

Bytes MakeWav(const WavContent& content) {
    Bytes file;
    PutText(file, 0, "RIFF....WAVEfmt ");
    Put(file, 16, 16, 4);
    Put(file, 20, content.encoding, 2);
    Put(file, 22, content.channelCount, 2);
    Put(file, 24, content.rate, 4);
    Put(file, 34, content.bits, 2);
    PutText(file, 36, "LIST");
    Put(file, 40, 3, 4);
    PutText(file, 48, "data");
    Put(file, 52, content.samples.size(), 4);
    file.insert(file.end(), content.samples.begin(), content.samples.end());
    Put(file, 4, file.size() - 8, 4);
    return file;
}

Bytes MakeWav(const std::vector<int16_t>& samples, int rate) {
    WavContent content{.rate = rate};
    for (const int16_t sample : samples) {
        Append(content.samples, {sample, sample >> 8});
    }
    return MakeWav(content);
}

Bytes MakeOgg(int rate, int channelCount, int frameCount, int serial) {
    vorbis_info info;
    vorbis_info_init(&info);
    if (vorbis_encode_init_vbr(&info, channelCount, rate, 0.6f) != 0) {
        return {};
    }
    vorbis_comment comment;
    vorbis_comment_init(&comment);
    vorbis_dsp_state encoder;
    vorbis_analysis_init(&encoder, &info);
    vorbis_block block;
    vorbis_block_init(&encoder, &block);
    ogg_stream_state stream;
    ogg_stream_init(&stream, serial);

    Bytes file;
    ogg_packet packets[3];
    vorbis_analysis_headerout(&encoder, &comment, &packets[0], &packets[1], &packets[2]);
    for (ogg_packet& packet : packets) {
        ogg_stream_packetin(&stream, &packet);
    }
    AppendPages(file, stream);

    float** channels = vorbis_analysis_buffer(&encoder, frameCount);
    for (int i = 0; i < frameCount; i++) {
        for (int channel = 0; channel < channelCount; channel++) {
            const double angle = 2 * std::numbers::pi * 441 * i / rate;
            channels[channel][i] = channel == 0 ? static_cast<float>(std::sin(angle) / 2) : 0;
        }
    }
    vorbis_analysis_wrote(&encoder, frameCount);
    vorbis_analysis_wrote(&encoder, 0);
    constexpr int packetsPerPage = 8; // short files have all of their sound on one
    for (int i = 1; vorbis_analysis_blockout(&encoder, &block) == 1; i++) {
        vorbis_analysis(&block, &packets[0]);
        ogg_stream_packetin(&stream, &packets[0]);
        if (i % packetsPerPage == 0) {
            AppendPages(file, stream);
        }
    }
    AppendPages(file, stream);

    ogg_stream_clear(&stream);
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&encoder);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
    return file;
}

Bytes MakeMod(const std::vector<TestCell>& cells, int positionCount) {
    constexpr size_t patternStart = 1084;
    Bytes file(patternStart + rowCount * channelCount * 4);
    PutText(file, 20, "a flat line");
    Put(file, 43, waveLength / 2);
    Put(file, 45, 32);
    Put(file, 49, waveLength / 2);
    Put(file, 950, positionCount);
    PutText(file, 1080, "M.K.");
    for (const TestCell& cell : cells) {
        const size_t start = patternStart + 4 * (cell.row * channelCount + cell.channel);
        Put(file, start, cell.note >> 8);
        Put(file, start + 1, cell.note);
        Put(file, start + 2, cell.instrument << 4 | cell.effect);
        Put(file, start + 3, cell.parameter);
    }
    file.insert(file.end(), waveLength, 64);
    return file;
}

Bytes MakeS3m(const std::vector<TestCell>& cells, const Bytes& orders) {
    constexpr size_t instrumentStart = 128;
    constexpr size_t patternStart = 208;
    Bytes file;
    Put(file, 32, orders.size(), 2);
    Put(file, 34, 1, 2);
    Put(file, 36, 1, 2);
    PutText(file, 44, "SCRM");
    Put(file, 49, 6);
    Put(file, 50, 125);
    file.resize(96);
    file.insert(file.end(), orders.begin(), orders.end());
    Append(file, {instrumentStart / 16, 0, patternStart / 16, 0});

    file.resize(patternStart + 2);
    for (int row = 0; row < rowCount; row++) {
        for (const TestCell& cell : cells) {
            if (cell.row == row) {
                Append(file, {0xE0 | cell.channel, cell.note != 0 ? cell.note : 255,
                              cell.instrument, cell.volume, cell.effect, cell.parameter});
            }
        }
        Append(file, {0});
    }
    file.resize(file.size() / 16 * 16 + 16);
    Put(file, instrumentStart, 1);
    Put(file, instrumentStart + 14, file.size() / 16, 2);
    Put(file, instrumentStart + 16, waveLength, 4);
    Put(file, instrumentStart + 24, waveLength, 4);
    Put(file, instrumentStart + 28, 32);
    Put(file, instrumentStart + 31, 1);
    Put(file, instrumentStart + 32, 8363, 4);
    file.insert(file.end(), waveLength, 127 + 64);
    return file;
}

Bytes MakeXm(const std::vector<TestCell>& cells, int fadeout, int version) {
    Bytes header;
    PutText(header, 0, "Extended Module: ");
    Put(header, 58, version, 2);
    Put(header, 60, 21, 4);
    size_t position = 64;
    for (const int value : {1, 0, channelCount, 1, 1, 0, 6, 125}) {
        Put(header, position, value, 2);
        position += 2;
    }
    Put(header, position, 0);

    Bytes pattern;
    const size_t patternHeaderSize = version == 0x0102 ? 8 : 9;
    Put(pattern, 0, patternHeaderSize, 4);
    Put(pattern, 5, version == 0x0102 ? rowCount - 1 : rowCount);
    pattern.resize(patternHeaderSize);
    for (int i = 0; i < rowCount * channelCount; i++) {
        const auto cell = std::ranges::find_if(
            cells, [i](const TestCell& c) { return c.row * channelCount + c.channel == i; });
        if (cell == cells.end()) {
            Append(pattern, {0x80});
        } else {
            Append(pattern, {cell->note, cell->instrument, std::max(cell->volume, 0), cell->effect,
                             cell->parameter});
        }
    }
    Put(pattern, patternHeaderSize - 2, pattern.size() - patternHeaderSize, 2);

    constexpr size_t sampleStart = 263;
    Bytes instrument;
    Put(instrument, 0, 263, 4);
    Put(instrument, 27, 1, 2);
    Put(instrument, 29, 40, 4);
    Put(instrument, 239, fadeout, 2);
    Put(instrument, sampleStart, waveLength, 4);
    Put(instrument, sampleStart + 8, waveLength, 4);
    Put(instrument, sampleStart + 12, 32);
    Put(instrument, sampleStart + 14, 1);
    Put(instrument, sampleStart + 15, 128);
    instrument.resize(sampleStart + 40);

    Bytes wave = {64};
    wave.resize(waveLength);

    const bool patternsFirst = version >= 0x0104;
    Bytes file;
    for (const Bytes* part : {&header, patternsFirst ? &pattern : &instrument,
                              patternsFirst ? &instrument : &pattern, &wave}) {
        file.insert(file.end(), part->begin(), part->end());
    }
    return file;
}

std::vector<float> PlayFrames(Mixer& mixer, int frameCount) {
    auto& memory = dynamic_cast<AudioMemory&>(*mixer.output);
    memory.samples.clear();
    memory.Advance(frameCount);
    return memory.samples;
}
