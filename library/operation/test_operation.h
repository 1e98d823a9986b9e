// Helpers for testing operations: rasters given as lists, and a function that runs an operation like a host.
#pragma once

#include <vexa/operation.h>

#include "operation/framework/operation_object.h"
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/scratch.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"

#include <map>
#include <string>
#include <vector>

namespace vexa {

// Compared exactly, never within a tolerance, so a list can't use -9999 as a real value.
inline constexpr double none = -9999;  // marks cells without data in the lists

// Cells lie row by row, so cell (x, y) has the index y * width + x: in a raster 4 wide, (1, 2) is
// cell 9. The default comparison needs equal sizes and exactly equal cells, which lets a test
// compare whole results.
struct Raster {
    int32_t width = 0, height = 0;
    std::vector<double> cells;
    bool operator==(const Raster&) const = default;
    double& at(int32_t x, int32_t y) { return cells[static_cast<size_t>(y) * size_t(width) + size_t(x)]; }
    double at(int32_t x, int32_t y) const { return const_cast<Raster&>(*this).at(x, y); }
    bool holds(int32_t x, int32_t y) const { return x >= 0 && y >= 0 && x < width && y < height; }
    // The bounds are tested first because at() doesn't check them; neighbours outside the raster
    // simply count as having no data.
    bool hasData(int32_t x, int32_t y) const { return holds(x, y) && at(x, y) != none; }
};

struct [[gnu::visibility("hidden")]] SourceObject final : Object<SourceObject, IPixelSource> {
    SourceBands bands;
    HRESULT GetPixelSource(SourceBands * out) override { return *out = bands, S_OK; }
};

// Builds a source in memory with a single band and wraps it as an argument for an operation. The
// list must have at least as many cells as the grid, since the loop runs over the plane and not
// over the list.
inline Variant object(const Raster& raster, rstPixelType type, const GridGeometry& grid,
                      const SpatialReference& reference) {
    const auto source = std::make_shared<MemorySource>(SourceShape{grid, reference, {{type, {}}}});
    const Plane& plane = source->plane(1);
    visitPlane(plane, [&](auto view) {
        for (size_t i = 0; i < view.size(); ++i) {
            view.mask.put(i, raster.cells[i] != none);
            view.pixels[i] = static_cast<std::remove_reference_t<decltype(*view.pixels)>>(raster.cells[i]);
        }
    });
    const Ref<SourceObject> made = make<SourceObject>();
    made->bands = {source, 1, 1};
    return Variant(Ref<IUnknown>(static_cast<IPixelSource*>(made.get())));
}

// Puts the top of the grid at rows times cell height: 3 rows of height 2 start at y = 6, which
// brings the lower edge to 0. A cell height of 0 stands for square cells.
inline Variant object(const Raster& raster, rstPixelType type, double cell = 1, double cellHeight = 0) {
    if (cellHeight == 0) cellHeight = cell;
    return object(raster, type, {0, raster.height * cellHeight, cell, cellHeight, raster.width, raster.height}, {});
}

// Reads the first of the given bands whole, as doubles whatever its own type is, and turns invalid
// cells back into none. The result can thus be compared directly with a raster written as a list.
inline Raster read(const SourceBands& bands) {
    const GridGeometry grid = bands.source->shape()->grid;
    Raster raster{grid.columns, grid.rows, {}};
    const OwnedPlane plane(raster.width, raster.height, PT_F64);
    bands.read({0, 0, double(raster.width), double(raster.height)}, {&plane.plane(), 1});
    for (size_t i = 0; i < plane.plane().size(); ++i)
        raster.cells.push_back(plane.plane().mask.isValid(i) ? static_cast<double*>(plane.plane().pixels)[i] : none);
    return raster;
}

inline Raster read(const std::string& path, int32_t band = 1) { return read({RasterSource::open(path), band, 1}); }

using Arguments = std::map<std::string, Variant>;

struct Cut {
    int32_t block = 1 << 20, threads = 1;
    int64_t memory = int64_t{1} << 30;
};

// Each output name serves both as the property that gets the path and as the name of the TIFF file
// in the scratch folder. Failures of binding or executing go through check, so results are read
// only after a run that succeeded. They are copied into memory while the scratch helper still
// exists.
inline std::map<std::string, Raster> runOperation(const Guid& id, const Arguments& arguments,
                                                  const std::vector<std::string>& outputs, const Cut& cut = {}) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("operation_");
    const Ref<IPropertySet> set = newPropertySet();
    for (const auto& [name, value] : arguments) setProperty(set.get(), name, value);
    for (const std::string& name : outputs) setProperty(set.get(), name, folder + "/" + name + ".tif");
    const auto operation = create<IBellmanOperation>(id);
    check(operation->Bind(set.get()));
    // Block size and memory are set on the operation itself, between Bind and Execute, whereas the
    // number of threads belongs to the engine.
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

}  // namespace vexa
