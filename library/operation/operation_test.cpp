#include <vexa/operation.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/scratch.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"
#include "operation/engine/operation_object.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <queue>
#include <random>

namespace vexa {
namespace {

constexpr double none = -9999;  // no data, in the lists of this test

struct Raster {
    int32_t width = 0, height = 0;
    std::vector<double> cells;
    bool operator==(const Raster&) const = default;
    double& at(int32_t x, int32_t y) { return cells[static_cast<size_t>(y) * size_t(width) + size_t(x)]; }
    double at(int32_t x, int32_t y) const { return const_cast<Raster&>(*this).at(x, y); }
    bool holds(int32_t x, int32_t y) const { return x >= 0 && y >= 0 && x < width && y < height; }
    bool hasData(int32_t x, int32_t y) const { return holds(x, y) && at(x, y) != none; }
};

struct SourceObject final : Object<SourceObject, IPixelSource> {
    SourceBands bands;
    HRESULT GetPixelSource(SourceBands* out) override { return *out = bands, S_OK; }
};

Variant object(const Raster& raster, rstPixelType type, double cell = 1) {
    const auto source = std::make_shared<MemorySource>(
        SourceShape{{0, raster.height * cell, cell, cell, raster.width, raster.height}, {}, {{type, {}}}});
    const Plane& plane = source->plane(1);
    visitPlane(plane, [&](auto view) {
        for (size_t i = 0; i < view.size(); ++i) {
            view.valid.put(i, raster.cells[i] != none);
            view.pixels[i] = static_cast<std::remove_reference_t<decltype(*view.pixels)>>(raster.cells[i]);
        }
    });
    const Ref<SourceObject> made = make<SourceObject>();
    made->bands = {source, 1, 1};
    return Variant(Ref<IUnknown>(static_cast<IPixelSource*>(made.get())));
}

Raster read(const std::string& path, int32_t band = 1) {
    const auto source = RasterSource::open(path);
    const auto info = source->info();
    Raster raster{info->columns, info->rows, {}};
    const OwnedPlane plane(raster.width, raster.height, PT_F64);
    source->read(band, {0, 0, double(raster.width), double(raster.height)}, plane.plane());
    for (size_t i = 0; i < plane.plane().size(); ++i)
        raster.cells.push_back(plane.plane().valid.isValid(i) ? static_cast<double*>(plane.plane().pixels)[i] : none);
    return raster;
}

using Arguments = std::map<std::string, Variant>;

struct Cut {
    int32_t block = 1 << 20, threads = 1;
    size_t memory = size_t{1} << 30;
};

std::map<std::string, Raster> runOperation(const Guid& id, const Arguments& arguments,
                                           const std::vector<std::string>& outputs, const Cut& cut = {}) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("operation_");
    const Ref<IPropertySet> set = newPropertySet();
    for (const auto& [name, value] : arguments) setProperty(set.get(), name, value);
    for (const std::string& name : outputs) setProperty(set.get(), name, folder + "/" + name + ".tif");
    const auto operation = create<IBellmanOperation>(id);
    check(operation->Bind(set.get()));
    Operation& work = operation.query<IOperationWork>()->work();
    work.blockSize = cut.block;
    work.memory = cut.memory;
    const auto engine = create<IBellman>(classes::Bellman);
    check(engine->put_WorkerCount(cut.threads));
    check(engine->Execute(operation.get(), nullptr, nullptr));
    std::map<std::string, Raster> results;
    for (const std::string& name : outputs) results[name] = read(folder + "/" + name + ".tif");
    return results;
}

// Hills, pits, flats and holes.
Raster landscape(int32_t width, int32_t height, double step, uint32_t seed = 1) {
    std::mt19937 random(seed);
    Raster raster{width, height, {}};
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            const double hills =
                40 * std::sin(x * 0.05) * std::cos(y * 0.07) + 0.1 * x + 5 * std::sin(x * 0.4 + y * 0.3);
            const double rough = std::uniform_real_distribution(0.0, 6.0)(random);
            raster.cells.push_back(std::round((100 + hills + rough) / step) * step);
        }
    for (int i = 0; i < 12; ++i) {
        const int32_t x0 = int32_t(random() % uint32_t(width)), y0 = int32_t(random() % uint32_t(height));
        const auto size = int32_t(random() % 9);
        for (int32_t y = y0; y < std::min(height, y0 + size); ++y)
            for (int32_t x = x0; x < std::min(width, x0 + size); ++x) raster.at(x, y) = none;
    }
    return raster;
}

constexpr int32_t dx[] = {1, 1, 0, -1, -1, -1, 0, 1}, dy[] = {0, 1, 1, 1, 0, -1, -1, -1};

// The plain way: the lowest cell that water has reached lets it rise in those around it.
Raster filled(const Raster& surface) {
    Raster levels = surface;
    std::vector<bool> seen(surface.cells.size());
    using Entry = std::tuple<double, int32_t, int32_t>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue;
    for (int32_t y = 0; y < surface.height; ++y)
        for (int32_t x = 0; x < surface.width; ++x) {
            bool outlet = false;
            for (int k = 0; k < 8; ++k) outlet |= !surface.hasData(x + dx[k], y + dy[k]);
            if (!surface.hasData(x, y) || !outlet) continue;
            queue.push({surface.at(x, y), x, y});
            seen[size_t(y) * size_t(surface.width) + size_t(x)] = true;
        }
    while (!queue.empty()) {
        const auto [level, x, y] = queue.top();
        queue.pop();
        for (int k = 0; k < 8; ++k) {
            const int32_t c = x + dx[k], r = y + dy[k];
            if (!surface.hasData(c, r) || seen[size_t(r) * size_t(surface.width) + size_t(c)]) continue;
            seen[size_t(r) * size_t(surface.width) + size_t(c)] = true;
            levels.at(c, r) = std::max(level, surface.at(c, r));
            queue.push({levels.at(c, r), c, r});
        }
    }
    return levels;
}

TEST(Operations, filling_raises_each_cell_to_where_its_water_spills) {
    for (const rstPixelType type : {PT_S16, PT_F32, PT_F64}) {
        const Raster surface = landscape(150, 110, type == PT_S16 ? 1 : 0.125);
        const Raster expected = filled(surface);
        for (const Cut& cut : {Cut{}, Cut{50}, Cut{7, 4}, Cut{50, 4, 0}})
            EXPECT_EQ(runOperation(classes::FillOperation, {{"Surface", object(surface, type)}}, {"Fill"}, cut)["Fill"],
                      expected)
                << type << " in blocks of " << cut.block;
    }
}

}  // namespace
}  // namespace vexa
