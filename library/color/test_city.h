// A test mosaic dataset of photos that show one scene, each taken by a camera with its own response. It measures how
// much the photos differ where they see the same ground, before and after correction.
#pragma once

#include <vexa/color_correction.h>
#include <vexa/mosaic.h>

#include "color/correction_table.h"
#include "mosaic/test_mosaic.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

namespace vexa {

class PhotographedCity : public MosaicRaster {
protected:
    struct Place {
        int x, y;
    };
    using Photos = std::vector<std::vector<uint16_t>>;
    // Returns the value that the camera records at a place of the scene, 0 to 255.
    using Camera = std::function<double(int x, int y)>;

    explicit PhotographedCity(int side) : side(side) {}

    // Takes photos of `side` cells; `at` holds their corners. Wide ones have 12 bits. `newCamera` is called once for
    // each photo.
    void photograph(const std::vector<Place>& at, bool isWide, const std::function<Camera(const Place&)>& newCamera) {
        if (city) {
            TearDown();
            SetUp();
        }
        places = at;
        pixels.clear();
        std::vector<std::string> files;
        for (const Place& place : places) {
            const std::string name = "i" + std::to_string(pixels.size()) + ".tif";
            const Camera camera = newCamera(place);
            std::vector<uint16_t>& own = pixels.emplace_back();
            for (int y = place.y; y < place.y + side; ++y)
                for (int x = place.x; x < place.x + side; ++x)
                    own.push_back(static_cast<uint16_t>(std::lround(camera(x, y) * (isWide ? 16 : 1))));
            image(name, place.x, place.y, side, side, 0, isWide ? GDT_UInt16 : GDT_Byte);
            write(name, own);
            files.push_back(path(name));
        }
        city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city.query<IMosaicDatasetEdit>()->Create(Bstr(path("City.qmd")), newReference(utm33).get()));
        add(files);
    }
    void write(const std::string& name, std::vector<uint16_t> values) {
        const DatasetHandle file(GDALDataset::Open(path(name).c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
        if (file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, values.data(), side, side, GDT_UInt16, 0, 0,
                                             nullptr) != CE_None)
            fail(E_FAIL, "A photo isn't written.");
    }
    void add(const std::vector<std::string>& files) {
        for (const std::string& file : files) {
            Ref<IRasterBand> band;
            check(open(file.substr(file.rfind('/') + 1).c_str()).query<IRasterBandCollection>()->Item(0, band.out()));
            check(band->ComputeStatsAndHist());
        }
        check(city.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    }
    void TearDown() override {
        city = nullptr;
        MosaicRaster::TearDown();
    }

    // All photos after the stored corrections were applied.
    Photos corrected() const {
        const MosaicStore store = MosaicStore::open(path("City.qmd"));
        StoredCorrections corrections(path("City.qmd"), store.colorCorrection().value().name());
        return corrected([&](int64_t image) {
            const auto own = corrections.of(image);
            return own ? own : std::make_shared<const Correction>();
        });
    }
    template<class CorrectionOf> Photos corrected(CorrectionOf&& correctionOf) const {
        Photos all;
        for (size_t i = 0; i < places.size(); ++i) {
            const OwnedPlane own(side, side, PT_U16);
            const auto view = own.plane().as<uint16_t>();
            std::ranges::copy(pixels[i], view.pixels);
            view.mask.setAll();
            correctionOf(static_cast<int64_t>(i) + 1)
                ->apply(1, {left + places[i].x * cell, top - places[i].y * cell, cell, cell, side, side}, utm33,
                        {&own.plane(), 1});
            all.emplace_back(view.pixels, view.pixels + side * side);
        }
        return all;
    }
    // Sum of the differences over the common ground of two photos, and the number of its cells.
    std::pair<double, double> apart(const Photos& all, size_t one, size_t other) const {
        const int x = places[other].x - places[one].x, y = places[other].y - places[one].y;
        double sum = 0, count = 0;
        for (int row = std::max(y, 0); row < std::min(side, side + y); ++row)
            for (int column = std::max(x, 0); column < std::min(side, side + x); ++column, ++count)
                sum += std::abs(all[one][static_cast<size_t>(row * side + column)] -
                                all[other][static_cast<size_t>((row - y) * side + column - x)]);
        return {sum, count};
    }
    double difference(const Photos& all, size_t one, size_t other) const {
        const auto [sum, count] = apart(all, one, other);
        return sum / count;
    }
    double difference(const Photos& all) const {  // mean over all pairs of photos with common ground
        double sum = 0, count = 0;
        for (size_t one = 0; one < places.size(); ++one)
            for (size_t other = one + 1; other < places.size(); ++other) {
                const auto [own, cells] = apart(all, one, other);
                sum += own;
                count += cells;
            }
        return sum / count;
    }

    const int side;
    const SpatialReference utm33 = SpatialReference::fromCode(32633);
    std::vector<Place> places;
    Photos pixels;
    Ref<IMosaicDataset> city;
};

}  // namespace vexa
