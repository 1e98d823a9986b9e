/*
 * Checks the pixels that views deliver through resampling, transforms and changes of reference.
 * What they give is compared with known values, with the output of GDAL's warper, or with the same
 * pixels read in another way. Many sources hold a smooth surface computed from column and row, so
 * that a cell taken from the wrong place shows up as a wrong value. A test typically builds a
 * source, lays a view with its own grid over it, reads into planes that it owns, and then looks at
 * the pixels, the mask or both. No test uses the rasters of another.
 */
#include "raster/raster_view.h"

#include "filter/filter_over.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"

#include <vexa/focal_filters.h>

#include <gdal_utils.h>
#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

// The waves alone stay between 10 and 190, and the slope adds (x + y) / 20. For columns and rows
// from 0 the result is thus at least 10, which leaves -1 and 0 free to mean something else. In 400
// by 400 cells it stays below 230 and fits into a byte.
double ramp(double x, double y) { return 100 + 50 * std::sin(x / 9) + 40 * std::cos(y / 7) + (x + y) / 20; }

// The surface depends on column and row, not on map coordinates, so two sources made here hold the
// same values at their upper left corners wherever they lie. An empty text gives a raster without
// a reference. Integer types lose the fraction in the cast.
std::shared_ptr<MemorySource> rampIn(const GridGeometry& grid, const char* reference, rstPixelType type = PT_F32) {
    const auto source = std::make_shared<MemorySource>(
        SourceShape{grid, *reference ? SpatialReference::fromText(reference) : SpatialReference(), {{type}}, {}});
    visitPlane(source->plane(1), [&](auto view) {
        for (int32_t y = 0; y < view.height; ++y)
            for (int32_t x = 0; x < view.width; ++x)
                view.at(x, y) = static_cast<typename decltype(view)::Value>(ramp(x, y));
    });
    return source;
}

// No further NoData value and no transform are set for the band, so it follows the transform of
// the view.
std::vector<BandOfRaster> onlyBandOf(const std::shared_ptr<const PixelSource>& source) {
    const std::shared_ptr<const SourceShape> shape = source->shape();
    return {{{source, 1, 1}, {}, {}, shape}};
}

// A source that puts two sources side by side.
class Halves final : public PixelSource {
public:
    // The right source must have the cell size and rows of the left one and begin where that ends,
    // because the joint shape is that of the left with more columns. With 150 and 110 columns the
    // result has 260.
    Halves(std::shared_ptr<MemorySource> left, std::shared_ptr<MemorySource> right)
        : left_(std::move(left)), right_(std::move(right)) {
        SourceShape shape = *left_->shape();
        shape.grid.columns += right_->shape()->grid.columns;
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    Origin originOf(int32_t) const override { return {}; }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // Columns from this one on belong to the right source, whose own count starts at 0: column
        // 160 of the whole is its column 10 if the left has 150.
        const int32_t border = left_->shape()->grid.columns;
        // The right half gets a plane of its own, since reading it straight into the caller's
        // would put its empty pixels over what the left half has just delivered. Later just its
        // valid pixels are copied, so the right half wins where both have a value. One plane is
        // filled, hence sources of a single band.
        const OwnedPlane other(planes[0].width, planes[0].height, planes[0].type);
        left_->read(firstBand, area, planes, resampling);
        right_->read(firstBand, {area.column - border, area.row, area.columns, area.rows}, other.plane(), resampling);
        for (int32_t y = 0; y < other.plane().height; ++y)
            for (int32_t x = 0; x < other.plane().width; ++x)
                if (other.plane().mask.isValid(static_cast<size_t>(y) * static_cast<size_t>(other.plane().width) +
                                               static_cast<size_t>(x)))
                    copyPart(other.plane(), x, y, planes[0], x, y, 1, 1);
    }
    const std::shared_ptr<MemorySource> left_, right_;
    std::shared_ptr<const SourceShape> shape_;
};

// A transform that rotates, scales and bends.
class Bend final : public Object<Bend, IGeodataXform> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000031"};
    static constexpr auto className = "Bend";
    // The transform ends in metres of UTM zone 33. A view in that reference needs the transform
    // alone, one in another reference has to project afterwards.
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, newReference(SpatialReference::fromCode(32633)));
    }
    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
    HRESULT get_Domains(IGeometryCollection** domains) override { return give(domains, Ref<IGeometryCollection>()); }
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return give(identity, false); }
    // Forward leads from the raster's own coordinates to the map: first the bend, then the turn,
    // the scale and the shift. The way back undoes them in the opposite order.
    HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) override {
        constexpr double turn = 0.3, scale = 12, x0 = 500000, y0 = 5500000;
        for (int32_t i = 0; i < count; ++i) {
            WKSPoint& p = points[i];
            if (direction == TransformForward) {
                // The bend moves x by an amount that depends on y alone and leaves y as it is, so
                // the inverse is exact and needs no iteration. At y = -160 the shift is 25600 /
                // 4000 = 6.4 cells.
                const double x = p.x + p.y * p.y / 4000, y = p.y;
                p = {x0 + scale * (x * std::cos(turn) - y * std::sin(turn)),
                     y0 + scale * (x * std::sin(turn) + y * std::cos(turn))};
            } else {
                const double dx = (p.x - x0) / scale, dy = (p.y - y0) / scale;
                const double x = dx * std::cos(turn) + dy * std::sin(turn),
                             y = dy * std::cos(turn) - dx * std::sin(turn);
                p = {x - y * y / 4000, y};
            }
        }
        return S_OK;
    }
    HRESULT TransformCellsize(vexaTransformDirection, double* width, double* height, IEnvelope*) override {
        // One cell is 12 metres wide on the map, the same scale as in Transform. Both factors must
        // change together.
        return *width *= 12, *height *= 12, S_OK;
    }
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        return guarded([&] {
            const Box2 box = boxOf(extent);
            Box2 moved;
            for (int i = 0; i <= 400; ++i) {
                WKSPoint p{box.xMin + box.width() * (i % 21) / 20, box.yMin + box.height() * (i / 21) / 20};
                check(Transform(direction, 1, &p));
                moved.add(Coord{p.x, p.y});
            }
            return extent->PutCoords(moved.xMin, moved.yMin, moved.xMax, moved.yMax);
        });
    }
    HRESULT TransformPoints(vexaTransformDirection, IPointCollection*) override { return E_NOTIMPL; }
};

// Pixels that are marked invalid are copied too, so two planes are equal only if even the values
// under their masks agree. Comparing bytes also tells apart floats that would compare as equal,
// such as 0 and -0.
std::vector<uint8_t> bytesOf(const Plane& plane) {
    std::vector<uint8_t> bytes(plane.size() * static_cast<size_t>(bytesPerPixel(plane.type)) + plane.size());
    for (size_t i = 0; i < plane.size(); ++i) bytes.push_back(plane.mask.isValid(i));
    std::memcpy(bytes.data(), plane.pixels, plane.size() * static_cast<size_t>(bytesPerPixel(plane.type)));
    return bytes;
}

}  // namespace

// Pixels must be the same to the last bit whatever blocks and however many threads they are read with, through a
// transform, another reference and a filter with a window.
TEST(RasterView, GivesTheSameBitsInAnyBlocks) {
    // The origin of -0.5 puts the centres of cells on whole numbers. The left half ends at -0.5 +
    // 150 = 149.5, where the right one starts.
    const auto left = rampIn({-0.5, 0.5, 1, 1, 150, 170}, ""), right = rampIn({149.5, 0.5, 1, 1, 110, 170}, "");
    const auto halves = std::make_shared<Halves>(left, right);
    const Ref<IGeodataXform> bend = make<Bend>();
    const SpatialReference map = SpatialReference::fromCode(3857);
    // Without a reference of its own the raster gets its place from the transform, and the result
    // is then projected to web Mercator. Both steps take part in each read below.
    const Box2 extent = MapWay(SpatialReference(), bend, map).toMap(halves->shape()->grid.extent());
    const auto smooth = create<IPixelFilter>(classes::FocalMeanFilter);
    for (const rstResamplingTypes method :
         {ResampleNearest, ResampleBilinear, ResampleCubic, ResampleBilinearGaussBlur})
        for (const int32_t size : {230, 37}) {  // with the second size each pixel covers many cells
            // The turned raster is about 300 cells wide on the map. With 230 columns a pixel
            // covers little more than one cell, with 37 about eight, so both enlarging and
            // strongly reducing ways of resampling are compared.
            const GridGeometry grid = GridGeometry::divided(extent, size, size + 3);
            const auto plain = std::make_shared<RasterView>(View{grid, map, bend, method}, onlyBandOf(halves), PT_F32);
            // The filter's window reaches beyond the edge of a tile, so pixels near that edge need
            // neighbours that belong to other tiles.
            const OpenPixels filtered = sourceOver(plain, smooth.get(), method);
            const OpenSource& view = *filtered;
            const OwnedPlane whole(grid.columns, grid.rows, PT_F32), parts(grid.columns, grid.rows, PT_F32);
            view.readFrom(1, 0, 0, {&whole.plane(), 1});
            // Two empty planes would be equal as well. The turned raster leaves the corners of its
            // extent empty and fills somewhat more than half of it, so a third is a bound with
            // room to spare.
            EXPECT_GT(whole.plane().mask.countValid(), whole.plane().size() / 3);
            // Each tile is copied to its own place in the second plane, so the order in which
            // tiles arrive doesn't matter.
            readTiles(view, 23, 31, [&](const CellWindow& tile, std::span<const Plane> planes) {
                copyPart(planes[0], 0, 0, parts.plane(), static_cast<int32_t>(tile.column),
                         static_cast<int32_t>(tile.row), planes[0].width, planes[0].height);
            });
            EXPECT_EQ(bytesOf(whole.plane()), bytesOf(parts.plane())) << "method " << method << ", " << size;
        }
}

// Regression: a pixel may cover almost exactly as many cells as a pyramid level does.
TEST(RasterView, HasNoHolesWhereALevelFits) {
    // The last list holds the reductions of the pyramid levels, here to a half and a quarter of
    // the columns and rows.
    SourceShape shape{{-0.5, 0.5, 1, 1, 260, 170}, {}, {{PT_U8}}, {2, 4}};
    const auto source = std::make_shared<MemorySource>(shape);
    const Ref<IGeodataXform> bend = make<Bend>();
    const SpatialReference map = SpatialReference::fromCode(32633);
    const Box2 extent = MapWay(SpatialReference(), bend, map).toMap(shape.grid.extent());
    // At 12 metres per cell the pixel's width goes from 46 / 12 = 3.83 to 50 / 12 = 4.17 cells and
    // so passes the level of 4. Steps of about 2.4 millimetres, some 1700 in all, come very close
    // to it from both sides. The height is always more than 4.2 cells, so the two directions never
    // fit the level at once.
    for (double cell = 46; cell < 50; cell *= 1.00005) {
        const GridGeometry grid = GridGeometry::fitted(extent, cell, 1.1 * cell);
        const OwnedPlane all(grid.columns, grid.rows, PT_U8);
        RasterView(View{grid, map, bend, ResampleNearest}, onlyBandOf(source), PT_U8)
            .read(1, {0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)}, all.plane());
        // The assertion ends the test at the first cell size that leaves holes, and prints it.
        ASSERT_GT(all.plane().mask.countValid(), all.plane().size() / 3) << cell;
    }
}

// Compares with GDAL's warper for rasters that are hard to project.
TEST(RasterView, ProjectsAsGdalDoes) {
    struct Case {
        const char* name;
        GridGeometry from;
        const char* source;
        GridGeometry to;
        const char* target;
        double most;        // for interpolating methods: mean difference of pixels with values from 10 to 300
        double mostPicked;  // for the others: share of pixels that may differ
    };
    // Grids are given as left, top, cell width, cell height, columns and rows. At this latitude
    // web Mercator stretches lengths about 1.5 times, so in the second case a pixel of 900 metres
    // covers about 19 cells of 30 metres each way. In the third, the map runs from about 72
    // degrees west to 72 east, and its western half comes from the source's columns beyond 288
    // degrees. Two cases have the pole inside a grid or at its edge, where longitudes converge.
    const Case cases[] = {
        {"UTM to web",
         {500000, 5500000, 30, 30, 400, 400},
         "EPSG:32633",
         {1669000, 6380000, 40, 40, 480, 470},
         "EPSG:3857",
         0.2,
         0.002},
        {"reduced much",
         {500000, 5500000, 30, 30, 2000, 2000},
         "EPSG:32633",
         {1669000, 6380000, 900, 900, 105, 105},
         "EPSG:3857",
         2.5,
         0.01},
        {"from 0 to 360",
         {0, 90, 1, 1, 360, 180},
         "EPSG:4326",
         {-8000000, 6000000, 100000, 100000, 160, 120},
         "EPSG:4087",
         0.3,
         0.01},
        {"pole in degrees",
         {-180, 90, 0.5, 0.5, 720, 360},
         "EPSG:4326",
         {-3000000, 3000000, 30000, 30000, 200, 200},
         "EPSG:3413",
         0.5,
         0.02},
        {"pole in metres",
         {-4000000, 4000000, 20000, 20000, 400, 400},
         "EPSG:3413",
         {-180, 90, 1, 1, 360, 30},
         "EPSG:4326",
         5,
         0.03},
        {"coarse cone",
         {-130, 60, 2.5, 2.5, 28, 16},
         "EPSG:4326",
         {-2500000, 3200000, 25000, 25000, 200, 130},
         "EPSG:5070",
         0.2,
         0.01},
    };
    // GetDriverByName finds registered drivers only, so GDAL must be set up before the first
    // dataset is made.
    setUpGdal();
    for (const Case& one : cases) {
        const auto source = rampIn(one.from, one.source);
        GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("MEM");
        const auto dataset = [&](const GridGeometry& grid, const char* reference) {
            DatasetHandle made(driver->Create("", grid.columns, grid.rows, 1, GDT_Float32, nullptr));
            // The height is negative because rows run down from the top while y grows upwards.
            double transform[6] = {grid.left, grid.cellWidth, 0, grid.top, 0, -grid.cellHeight};
            made->SetGeoTransform(transform);
            OGRSpatialReference system;
            system.SetFromUserInput(reference);
            // EPSG:4326 puts latitude first. The grids here have longitude as x, and without this
            // setting GDAL would exchange the two.
            system.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
            made->SetSpatialRef(&system);
            // The surface never falls below 10, so -1 can't be mistaken for one of its values.
            // Pixels of the target that the warper doesn't reach keep the -1 they are filled with.
            made->GetRasterBand(1)->SetNoDataValue(-1);
            made->GetRasterBand(1)->Fill(-1);
            return made;
        };
        const DatasetHandle from = dataset(one.from, one.source);
        ASSERT_EQ(
            from->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, one.from.columns, one.from.rows, source->plane(1).pixels,
                                             one.from.columns, one.from.rows, GDT_Float32, 0, 0, nullptr),
            CE_None);
        for (const rstResamplingTypes method : {ResampleNearest, ResampleBilinear, ResampleCubic}) {
            const DatasetHandle to = dataset(one.to, one.target);
            const char* names[] = {"near", "bilinear", "cubic"};
            // The method serves as index into the names, so they must stand in the order of the
            // enumeration's values. An error threshold of 0 makes GDAL project each pixel exactly
            // instead of interpolating between projected points.
            const char* arguments[] = {"-r", names[method], "-et", "0", nullptr};
            GDALWarpAppOptions* options = GDALWarpAppOptionsNew(const_cast<char**>(arguments), nullptr);
            GDALDatasetH inputs[] = {from.get()};
            int failed = 0;
            // The target already exists, so its grid and reference decide where the pixels go.
            GDALWarp(nullptr, to.get(), 1, inputs, options, &failed);
            GDALWarpAppOptionsFree(options);
            std::vector<float> expected(static_cast<size_t>(one.to.cellCount()));
            ASSERT_EQ(to->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, one.to.columns, one.to.rows, expected.data(),
                                                     one.to.columns, one.to.rows, GDT_Float32, 0, 0, nullptr),
                      CE_None);

            const RasterView view({one.to, SpatialReference::fromText(one.target), nullptr, method}, onlyBandOf(source),
                                  PT_F32);
            const OwnedPlane read(one.to.columns, one.to.rows, PT_F32);
            view.readFrom(1, 0, 0, {&read.plane(), 1});
            double sum = 0;
            size_t both = 0, theirs = 0, apart = 0, other = 0;
            for (size_t i = 0; i < expected.size(); ++i) {
                const bool known = expected[i] != -1, valid = read.plane().mask.isValid(i);
                // Coverage is counted apart from values: a pixel that just one side has filled
                // goes into apart and is then left out of the differences.
                theirs += known;
                apart += known != valid;
                if (!known || !valid) continue;
                const double off =
                    std::abs(static_cast<double>(expected[i] - static_cast<float*>(read.plane().pixels)[i]));
                ++both;
                sum += off;
                // Picking the same cell gives the same value, so a larger difference means that
                // another cell was picked.
                other += off > 1e-3;
            }
            // Ensures that the results overlap at all, and keeps the divisions below from dividing
            // by zero.
            ASSERT_GT(both, 0u) << one.name;
            const double share = static_cast<double>(both);
            // Along the edge of the raster the two may decide differently, for up to 2 percent of
            // the pixels that GDAL filled.
            EXPECT_LE(static_cast<double>(apart), 0.02 * static_cast<double>(theirs)) << one.name << " " << method;
            // A neighbouring cell may differ by several units, which says little about the error
            // of place. Picked pixels are therefore counted, while for mixed ones the mean
            // difference is taken.
            if (method == ResampleNearest) {
                EXPECT_LE(static_cast<double>(other) / share, one.mostPicked) << one.name;
            } else {
                EXPECT_LE(sum / share, one.most) << one.name << " " << method;
            }
        }
    }
}

// Readers of elevations interpolate between the pixels of a file, although its raster uses nearest neighbour by
// default.
TEST(RasterView, MixesPixelsForWhoeverAsks) {
    const GridGeometry grid{500000, 5500000, 10, 10, 60, 60};
    const auto source = rampIn(grid, "EPSG:32633");
    for (const char* target : {"EPSG:32633", "EPSG:32632"}) {
        const SpatialReference reference = SpatialReference::fromText(target);
        const Box2 box = projected(grid.extent(), Projection(source->shape()->reference, reference));
        const auto read = [&](rstResamplingTypes method, Resampling wanted) {
            const RasterView view({GridGeometry::divided(box, 60, 60), reference, nullptr, method}, onlyBandOf(source),
                                  PT_F32);
            const OwnedPlane plane(30, 30, PT_F32);
            // The area starts at fractions of a pixel. In the source's own reference the grids
            // coincide, and from whole numbers nearest and bilinear would give the same pixels, so
            // that the test couldn't tell them apart.
            view.read(1, {10.3, 12.6, 30, 30}, plane.plane(), wanted);
            return bytesOf(plane.plane());
        };
        const auto mixed = read(ResampleBilinear, Resampling::nearest);
        // It is enough that either the view or the reader asks for mixing, and the result is the
        // same to the last bit.
        EXPECT_EQ(read(ResampleNearest, Resampling::bilinear), mixed) << target;
        const auto picked = read(ResampleNearest, Resampling::nearest);
        EXPECT_NE(picked, mixed) << target;
        constexpr rstResamplingTypes unknownMethod = 99;  // rasters may be stored with any number
        // A number that names no method is read as nearest neighbour.
        EXPECT_EQ(read(unknownMethod, Resampling::nearest), picked) << target;
    }
    // So do views of a view: a catalog that resamples its images, shown in another reference.
    const SpatialReference other = SpatialReference::fromText("EPSG:32632");
    const Box2 there = projected(grid.extent(), Projection(source->shape()->reference, other));
    // The inner view is given no method, so mixing must be asked for by the outer one and passed
    // on through it.
    const auto inner =
        std::make_shared<RasterView>(View{GridGeometry::divided(there, 60, 60), other}, onlyBandOf(source), PT_F32);
    const RasterView back({grid, source->shape()->reference, nullptr, ResampleBilinear}, onlyBandOf(inner), PT_F32);
    const OwnedPlane plane(40, 40, PT_F32);
    // Starts ten cells inside, because the edges have passed through two projections and may lack
    // neighbours.
    back.readFrom(1, 10, 10, {&plane.plane(), 1});
    double most = 0;
    for (int32_t y = 0; y < 40; ++y)
        for (int32_t x = 0; x < 40; ++x)
            most = std::max(most, std::abs(plane.plane().as<float>().at(x, y) - ramp(x + 10, y + 10)));
    // Where the surface is steep it changes by more than 5 from cell to cell, so picking the
    // nearest cell in either step could be off by more than 2. Interpolating twice stays below
    // 0.5.
    EXPECT_LT(most, 0.5);
}

// Fractions are rounded once, after they were mixed.
TEST(RasterView, RoundsWhatItMixed) {
    const GridGeometry grid{500000, 5500000, 10, 10, 80, 80};
    const auto source = rampIn(grid, "EPSG:32633");
    // One cell in four along each row and column holds 0.6, the others 1.6. A pixel over 4 by 4
    // cells has the mean (3 * 1.6 + 0.6) / 4 = 1.35, which rounds to 1. Rounding the cells first
    // would give (3 * 2 + 1) / 4 = 1.75 and thus 2.
    const auto pixels = source->plane(1).as<float>();
    for (int32_t y = 0; y < 80; ++y)
        for (int32_t x = 0; x < 80; ++x) pixels.at(x, y) = (x + y) % 4 ? 1.6f : 0.6f;
    for (const char* target : {"EPSG:32633", "EPSG:32632"}) {
        const SpatialReference reference = SpatialReference::fromText(target);
        const Box2 box = projected(grid.extent(), Projection(source->shape()->reference, reference));
        const RasterView view({GridGeometry::divided(box, 20, 20), reference, nullptr, ResampleBilinear},
                              onlyBandOf(source), PT_S16);
        const OwnedPlane middle(4, 4, PT_S16);
        view.readFrom(1, 8, 8, {&middle.plane(), 1});
        for (const int32_t x : {0, 1, 2, 3}) EXPECT_EQ(middle.plane().as<int16_t>().at(x, x), 1) << target;
    }
}

// Roads are narrow, and take as much of the map in any reference. Where a pixel covers many cells, a class may have most of
// them and no majority in any part.
TEST(RasterView, CountsTheCellsThatAPixelCovers) {
    const GridGeometry grid{500000, 5500000, 10, 10, 400, 400};
    const auto source = rampIn(grid, "EPSG:32633", PT_U8);
    const SpatialReference reference = SpatialReference::fromText("EPSG:32632");
    const Box2 box = projected(grid.extent(), Projection(source->shape()->reference, reference));
    // The calls share one source and overwrite all its cells, so a view is made and read within
    // the same call.
    const auto shareOfFive = [&](int32_t cell, auto&& value) {
        const auto pixels = source->plane(1).as<uint8_t>();
        for (int32_t y = 0; y < 400; ++y)
            for (int32_t x = 0; x < 400; ++x) pixels.at(x, y) = static_cast<uint8_t>(value(x, y));
        const RasterView view({GridGeometry::fitted(box, cell, cell), reference, nullptr, ResampleMajority},
                              onlyBandOf(source), PT_U8);
        const OwnedPlane shown(3000 / cell, 3000 / cell, PT_U8);
        // Looks at 3000 metres of the raster's 4000, starting 500 from the corner of the box. In
        // the neighbouring zone the raster is tilted by some degrees, which leaves empty wedges of
        // about 300 metres along the sides of the box.
        view.readFrom(1, 500 / cell, 500 / cell, {&shown.plane(), 1});
        const auto* const first = static_cast<const uint8_t*>(shown.plane().pixels);
        const auto size = static_cast<ptrdiff_t>(shown.plane().size());
        return static_cast<double>(std::count(first, first + size, 5)) / static_cast<double>(size);
    };
    // Roads are two cells wide in every twenty, a share of 0.1, and a pixel is about as large as a
    // cell.
    EXPECT_NEAR(shareOfFive(10, [](int x, int) { return x % 20 < 2 ? 5 : 1; }), 0.1, 0.01);
    // Class 5 has one cell in each block of 2 by 2, a quarter of all. The other three cells of a
    // block share one of four classes, so each of these has 3 / 16 overall. Counting all cells
    // under a pixel gives 5, whereas taking the majority of each block first would lose it
    // entirely.
    EXPECT_EQ(shareOfFive(100, [](int x, int y) { return x % 2 + y % 2 == 0 ? 5 : (x / 2 + y / 2) % 4; }), 1);
}

// Alpha that is interpolated beyond the edge of the colours would show as a black rim.
TEST(RasterView, EndsOpacityWithTheColors) {
    const std::string path = "/vsimem/seen.tif";
    setUpGdal();
    {
        const char* options[] = {"ALPHA=YES", nullptr};
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path.c_str(), 40, 40, 2, GDT_Byte, const_cast<char**>(options)));
        // Color and opacity are both 200 in the left 18 columns. The other 22 stay at 0 and are
        // transparent.
        const std::vector<uint8_t> seen(18 * 40, 200);
        for (GDALRasterBand* band : file->GetBands())
            ASSERT_EQ(band->RasterIO(GF_Write, 0, 0, 18, 40, const_cast<uint8_t*>(seen.data()), 18, 40, GDT_Byte, 0, 0),
                      CE_None);
    }
    // The dataset was closed at the end of the block above, which writes the file out. It can't be
    // opened for reading earlier.
    const auto source = RasterSource::open(path);
    GridGeometry grid = source->shape()->grid;
    // 25 pixels of 1.6 cells span the 40 cells of the file. The edge at column 18 falls into pixel
    // 11, which covers 17.6 to 19.2, so that pixel has to mix across it.
    grid.cellWidth *= 1.6;
    grid.cellHeight *= 1.6;
    grid.columns = grid.rows = 25;
    const RasterView view({grid, {}, nullptr, ResampleBilinear}, {{{source, 1, 1}, {}, {}}, {{source, 2, 1}, {}, {}}},
                          PT_U8);
    const OwnedPlane color(25, 25, PT_U8), opacity(25, 25, PT_U8), alone(25, 25, PT_U8);
    view.readFrom(1, 0, 0, std::vector{color.plane(), opacity.plane()});
    // Opacity read alone must end at the same pixel as when read with the color, although the
    // caller doesn't ask for the color here.
    view.readFrom(2, 0, 0, {&alone.plane(), 1});
    for (int32_t x = 0; x < 25; ++x) {
        const int shown = opacity.plane().as<uint8_t>().at(x, 9);
        // Where anything shows, the color is the full 200: the zeros beyond the edge must not
        // darken it.
        EXPECT_EQ(color.plane().as<uint8_t>().at(x, 9), shown > 0 ? 200 : 0) << x;
        EXPECT_EQ(alone.plane().as<uint8_t>().at(x, 9), shown) << x;
    }
    // Files under /vsimem stay in memory until they are unlinked.
    VSIUnlink(path.c_str());
}

// Cells near the centre of a pixel must have more weight than with a plain mean.
TEST(RasterView, BlursByABell) {
    const GridGeometry grid{0, 64, 1, 1, 64, 64};
    // A pixel covers 8 by 8 cells, and pixel 3 spans cells 24 to 31 with its centre at 28. A
    // single cell of 64 adds 1 to a plain mean wherever it lies in the pixel, so the result shows
    // the weight of that cell.
    const auto shareOf = [&](int32_t cell, rstResamplingTypes method) {
        const auto source = std::make_shared<MemorySource>(SourceShape{grid, {}, {{PT_F32}}, {}});
        source->plane(1).as<float>().at(cell, cell) = 64;
        const RasterView view({{0, 64, 8, 8, 8, 8}, {}, nullptr, method}, onlyBandOf(source), PT_F32);
        const OwnedPlane pixels(8, 8, PT_F32);
        view.readFrom(1, 0, 0, {&pixels.plane(), 1});
        return pixels.plane().as<float>().at(3, 3);
    };
    // Cell 28 touches the centre and cell 25 is near the corner. Dividing one weight by the other
    // cancels any common factor, and bilinear serves as the measure for a flat mean.
    for (const rstResamplingTypes method : {ResampleBilinearGaussBlur, ResampleBilinearGaussBlurPlus})
        EXPECT_GT(shareOf(28, method) / shareOf(25, method),
                  1.2 * shareOf(28, ResampleBilinear) / shareOf(25, ResampleBilinear))
            << method;
}

// The best datum transformation changes with the region: at this border the two differ by twelve metres.
TEST(RasterView, LeavesNoGapBetweenWaysFromDatumToDatum) {
    const auto source = rampIn({440000, 5700000, 1000, 1000, 40, 40}, "EPSG:32633");
    const RasterView view({{-740000, -900000, 1000, 1000, 30, 25}, SpatialReference::fromCode(5514), nullptr},
                          {{{source, 1, 1}, {}}}, PT_F32);
    const OwnedPlane pixels(30, 25, PT_F32);
    view.readFrom(1, 0, 0, {&pixels.plane(), 1});
    // A seam would leave some of the 750 pixels without a value, as the source is meant to reach
    // beyond the view on all sides.
    EXPECT_TRUE(pixels.plane().mask.allValid()) << pixels.plane().mask.countValid();
}

// Global grids often name no reference. They are then read in the reference of the view.
TEST(RasterView, LeavesNoGapAtTheDateLine) {
    for (const char* own : {"EPSG:4326", ""}) {
        const auto source = rampIn({-180, 90, 10, 10, 36, 18}, own);
        // These are the centres of single pixels of 10 degrees. The one at -186 lies at 174
        // degrees east, outside the grid's own range of -180 to 180, and the one at 180.1 needs
        // cells from both ends of a row.
        for (const double longitude : {-186.0, -184.0, -180.1, 180.1, 184.0, 186.0}) {
            const RasterView view(
                {{longitude - 5, 5, 10, 10, 1, 1}, SpatialReference::fromCode(4326), nullptr, ResampleBilinear},
                onlyBandOf(source), PT_F32);
            const OwnedPlane pixel(1, 1, PT_F32);
            view.readFrom(1, 0, 0, {&pixel.plane(), 1});
            EXPECT_TRUE(pixel.plane().mask.isValid(0)) << longitude << own;
        }
    }
}

// A mosaic may cover slightly more than all longitudes, as with images on both sides of the date line, or most of them.
// Either way, most of it is empty.
TEST(RasterView, ReadsLittleWhereLongitudesBeginAnew) {
    struct Wide final : PixelSource {
        explicit Wide(const GridGeometry& grid)
            : known(std::make_shared<SourceShape>(SourceShape{grid, SpatialReference::fromCode(4326), {{PT_U8}}, {}})) {
        }
        Origin originOf(int32_t) const override { return {}; }
        std::shared_ptr<const SourceShape> shape() const override { return known; }
        void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
            // Keeps the widest request that reaches the source, or 0 if none does. Pixels are just
            // marked valid, since their values don't matter here.
            widest = std::max(widest, area.columns);
            for (const Plane& plane : planes) plane.mask.fill(0, plane.size(), true);
        }
        const std::shared_ptr<const SourceShape> known;
        mutable double widest = 0;
    };
    const auto widestRead = [](const GridGeometry& bands, const GridGeometry& map, int reference) {
        const auto source = std::make_shared<Wide>(bands);
        const RasterView view({map, SpatialReference::fromCode(reference), nullptr}, onlyBandOf(source), PT_U8);
        const OwnedPlane pixels(map.columns, map.rows, PT_U8);
        view.readFrom(1, 0, 0, {&pixels.plane(), 1});
        return source->widest;
    };
    // The raster spans 3600010 * 0.0001 = 360.001 degrees, and the map runs from 179.995 to
    // 180.004, over the date line. It covers about 90 cells. Taking the smallest and largest
    // column of both sides as one window would ask for millions.
    const double atDateLine =
        widestRead({-180.0005, 1, 1e-4, 1e-4, 3600010, 20}, {179.995, 0.9995, 0.9e-4, 0.9e-4, 100, 10}, 4326);
    // A view that read nothing would pass the upper bound too.
    EXPECT_GT(atDateLine, 0);
    EXPECT_LT(atDateLine, 200);
    // From 120 degrees west to 150 degrees east: nothing lies at 165 degrees west.
    EXPECT_EQ(widestRead({-120, 1, 1e-4, 1e-4, 2700000, 10000}, {-18'368'000, 50'000, 10, 10, 100, 10}, 3857), 0);
}

}  // namespace vexa
