// Packing and unpacking the stored block of an object.

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "engine/io/memory_stream.h"
#include "engine/io/packing.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_storage.h"

#ifdef HAVE_ZLIB
#include <zlib.h>
#endif
#ifdef HAVE_DEFLATE
#include <libdeflate.h>
#endif

namespace {

using Bytes = std::vector<uint8_t>;

// The stored form of a piece of land with so many cells on each side.
const Bytes& StoredLand(int side) {
    static std::vector<Bytes> made(4096);
    if (!made[side].empty()) {
        return made[side];
    }
    Object3D land;
    AllocateVerticesAndFaces(land, (side + 1) * (side + 1), 2 * side * side);
    for (int i = 0; i < VertexCount(land); i++) {
        const auto x = static_cast<float>(i % (side + 1));
        const auto z = static_cast<float>(i / (side + 1));
        const float height = 3 * std::sin(x * 0.05f) + 2 * std::cos(z * 0.07f);
        SetPosition(land.vertices[i], {x * 0.1f, height + std::sin(x * z * 0.001f), z * 0.1f});
        land.vertices[i].u = x / static_cast<float>(side);
        land.vertices[i].v = z / static_cast<float>(side);
    }
    for (int i = 0; i < side * side; i++) {
        const int corner = i / side * (side + 1) + i % side;
        SetFaceIndices(land.faces[2 * i], corner, corner + 1, corner + side + 1);
        SetFaceIndices(land.faces[2 * i + 1], corner + 1, corner + side + 2, corner + side + 1);
    }
    ComputeVertexNormals(land);
    MemoryWriteStream stream;
    (void)WriteObject3D(land, stream);
    return made[side] = std::move(stream.bytes);
}

void OfBothSizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(20)->Arg(400)->Unit(benchmark::kMicrosecond)->UseRealTime();
}

void Report(benchmark::State& state, size_t size, size_t packedSize) {
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
    state.counters["packed"] = static_cast<double>(packedSize) / static_cast<double>(size);
}

void PackBlock(benchmark::State& state) {
    const Bytes& bytes = StoredLand(static_cast<int>(state.range(0)));
    size_t packedSize = 0;
    for (auto _ : state) {
        packedSize = CompressBlock(bytes).data.size();
    }
    Report(state, bytes.size(), packedSize);
}
BENCHMARK(PackBlock)->Name("PackBlock/Brackfen")->Apply(OfBothSizes);

void UnpackBlock(benchmark::State& state) {
    const Bytes& bytes = StoredLand(static_cast<int>(state.range(0)));
    const CompressedBlock block = CompressBlock(bytes);
    for (auto _ : state) {
        benchmark::DoNotOptimize(InflateStoredBlock(block));
    }
    Report(state, bytes.size(), block.data.size());
}
BENCHMARK(UnpackBlock)->Name("UnpackBlock/Brackfen")->Apply(OfBothSizes);

#ifdef HAVE_ZLIB

Bytes PackWithZlib(const Bytes& bytes) {
    uLongf size = compressBound(bytes.size());
    Bytes packed(size);
    compress2(packed.data(), &size, bytes.data(), bytes.size(), 1);
    packed.resize(size);
    return packed;
}

void PackBlockZlib(benchmark::State& state) {
    const Bytes& bytes = StoredLand(static_cast<int>(state.range(0)));
    size_t packedSize = 0;
    for (auto _ : state) {
        packedSize = PackWithZlib(bytes).size();
    }
    Report(state, bytes.size(), packedSize);
}
BENCHMARK(PackBlockZlib)->Name("PackBlock/zlib")->Apply(OfBothSizes);

void UnpackBlockZlib(benchmark::State& state) {
    const Bytes& bytes = StoredLand(static_cast<int>(state.range(0)));
    const Bytes packed = PackWithZlib(bytes);
    for (auto _ : state) {
        Bytes unpacked(bytes.size());
        uLongf size = unpacked.size();
        uncompress(unpacked.data(), &size, packed.data(), packed.size());
        benchmark::DoNotOptimize(unpacked.data());
    }
    Report(state, bytes.size(), packed.size());
}
BENCHMARK(UnpackBlockZlib)->Name("UnpackBlock/zlib")->Apply(OfBothSizes);

#endif

#ifdef HAVE_DEFLATE

Bytes PackWithLibdeflate(const Bytes& bytes) {
    libdeflate_compressor* packer = libdeflate_alloc_compressor(1);
    Bytes packed(libdeflate_zlib_compress_bound(packer, bytes.size()));
    packed.resize(
        libdeflate_zlib_compress(packer, bytes.data(), bytes.size(), packed.data(), packed.size()));
    libdeflate_free_compressor(packer);
    return packed;
}

void PackBlockLibdeflate(benchmark::State& state) {
    const Bytes& bytes = StoredLand(static_cast<int>(state.range(0)));
    size_t packedSize = 0;
    for (auto _ : state) {
        packedSize = PackWithLibdeflate(bytes).size();
    }
    Report(state, bytes.size(), packedSize);
}
BENCHMARK(PackBlockLibdeflate)->Name("PackBlock/libdeflate")->Apply(OfBothSizes);

void UnpackBlockLibdeflate(benchmark::State& state) {
    const Bytes& bytes = StoredLand(static_cast<int>(state.range(0)));
    const Bytes packed = PackWithLibdeflate(bytes);
    for (auto _ : state) {
        Bytes unpacked(bytes.size());
        libdeflate_decompressor* unpacker = libdeflate_alloc_decompressor();
        libdeflate_zlib_decompress(unpacker, packed.data(), packed.size(), unpacked.data(),
                                   unpacked.size(), nullptr);
        libdeflate_free_decompressor(unpacker);
        benchmark::DoNotOptimize(unpacked.data());
    }
    Report(state, bytes.size(), packed.size());
}
BENCHMARK(UnpackBlockLibdeflate)->Name("UnpackBlock/libdeflate")->Apply(OfBothSizes);

#endif

} // namespace
