// A raster for tests: the value of a pixel tells its position (column + 1000 row + 1000000 band), and reads are
// counted.
#pragma once

#include <vexa/raster.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <vector>

namespace vexa {

// Pixels are computed when they are read, so rasters of any size cost no memory. Tests set the
// public fields directly. Reads change `reads` and `answers` without a lock, so they must come
// from one thread at a time.
class [[gnu::visibility("hidden")]] TestRaster final : public Object<TestRaster, IRaster, IRasterProps, IRasterImpl> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000001"};
    static constexpr auto className = "TestRaster";

    // The extent has cells of one unit with the upper left corner at the origin: 4 by 3 pixels
    // span x from 0 to 4 and y from -3 to 0, so column = x and row = -y.
    static Ref<TestRaster> of(int32_t width, int32_t height, int32_t bands = 1, rstPixelType type = PT_S32) {
        Ref<TestRaster> raster = make<TestRaster>();
        raster->width = width;
        raster->height = height;
        raster->bands = bands;
        raster->type = type;
        raster->extent = {0, -static_cast<double>(height), static_cast<double>(width), 0};
        return raster;
    }

    int32_t width = 0, height = 0, bands = 1;
    rstPixelType type = PT_S32;
    Box2 extent;
    std::vector<HRESULT> answers;  // results of the next reads; S_OK after those
    int reads = 0;

    // Takes the next answer, if there is one, before touching the block: a failure leaves the
    // block as it was but counts as a read. With answers {E_FAIL, S_OK}, the first read fails and
    // later ones succeed.
    HRESULT Read(IPnt * topLeft, IPixelBlock * block) override {
        ++reads;
        if (!answers.empty()) {
            const HRESULT answer = answers.front();
            answers.erase(answers.begin());
            if (answer != S_OK) return answer;
        }
        return guarded([&] {
            const auto [left, top] = coordsOf(topLeft);
            int32_t band = 0;
            for (const Plane& plane : planesOf(block)) {
                visitPlane(plane, [&](auto view) {
                    for (int32_t y = 0; y < view.height; ++y)
                        for (int32_t x = 0; x < view.width; ++x) {
                            // Column 5 of row 2 in the second band gives 5 + 2000 + 1000000 =
                            // 1002005. Values identify a pixel only while columns and rows stay
                            // below 1000, and the pixel type must be able to hold them.
                            const double column = left + x, row = top + y;
                            const bool inside = column >= 0 && row >= 0 && column < width && row < height;
                            view.at(x, y) = static_cast<typename decltype(view)::Value>(
                                inside ? column + 1000 * row + 1000000 * band : 0);
                            // Pixels beyond the raster are 0 and marked invalid, so a test can
                            // tell them from the pixel at column 0, row 0, band 0, which is 0 but
                            // valid.
                            view.mask.put(view.index(x, y), inside);
                        }
                });
                // Bands are numbered by the planes of the block, whatever `bands` says.
                ++band;
            }
        });
    }
    HRESULT CreatePixelBlock(IPnt * size, IPixelBlock * *block) override {
        return guarded([&] {
            const auto [w, h] = coordsOf(size);
            // The block gets the raster's bands and type; only its size is the caller's.
            return give(block, newPixelBlock({bands, static_cast<int32_t>(w), static_cast<int32_t>(h), type}));
        });
    }
    HRESULT CreateCursor(IRasterCursor**) override { return E_NOTIMPL; }
    HRESULT get_ResampleMethod(rstResamplingTypes * method) override { return give(method, ResampleNearest); }
    // Accepted but not kept: the getter goes on answering ResampleNearest.
    HRESULT put_ResampleMethod(rstResamplingTypes) override { return S_OK; }

    PROPERTY(int32_t, Width, width);
    PROPERTY(int32_t, Height, height);
    PROPERTY(rstPixelType, PixelType, type);
    HRESULT get_MapModel(IUnknown**) override { return E_NOTIMPL; }
    HRESULT put_MapModel(IUnknown*) override { return E_NOTIMPL; }
    // An empty VARIANT means that there is no such value; invalid pixels are told by the mask
    // alone.
    HRESULT get_NoDataValue(VARIANT * noData) override { return *noData = {}, S_OK; }
    HRESULT put_NoDataValue(VARIANT) override { return S_OK; }
    HRESULT MeanCellSize(IPnt * *size) override {
        // Follows the extent: 4 columns over a width of 8 units give 2.
        return give(size, newPnt(extent.width() / width, extent.height() / height));
    }
    HRESULT get_IsInteger(VARIANT_BOOL * integer) override { return give(integer, isInteger(type)); }
    HRESULT get_SpatialReference(ISpatialReference * *reference) override {
        // Hands out an empty reference, so callers must cope with a raster that has none.
        return give(reference, Ref<ISpatialReference>());
    }
    HRESULT put_SpatialReference(ISpatialReference*) override { return S_OK; }
    HRESULT get_Extent(IEnvelope * *out) override { return give(out, newEnvelope(extent)); }
    // Moves or scales the raster on the map only; Read goes by columns and rows and gives the same
    // pixels as before.
    HRESULT put_Extent(IEnvelope * value) override { return extent = boxOf(value), S_OK; }
    HRESULT get_BandCount(int32_t * count) override { return give(count, bands); }
    HRESULT GetRaster(int32_t, IRaster**) override { return E_NOTIMPL; }
    HRESULT CopyProperties(IRaster*) override { return E_NOTIMPL; }
};

}  // namespace vexa
