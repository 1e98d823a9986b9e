// The result of a raster's settings doesn't depend on the order in which they are made, and edits of the georeference
// lose no pixels.
#include <vexa/persist.h>
#include <vexa/pixel_filter.h>
#include <vexa/raster_geometry.h>
#include <vexa/raster_xformer.h>
#include <vexa/xforms.h>

#include "dataset/test_ramps.h"
#include "pixel/coordinate_chain.h"
#include "platform/com/object.h"
#include "platform/core/json.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_core/raster_settings.h"
#include "platform/raster_core/stored_raster.h"

#include <gdal_priv.h>

#include <algorithm>
#include <cmath>
#include <functional>

namespace vexa {
namespace {

Ref<ISpatialReference> reference(int code) { return newReference(SpatialReference::fromCode(code)); }

class RasterSettingsTest : public RampFolder {
protected:
    // What a raster shows, in a form that can be compared: its grid, the code of its reference and
    // the pixels of its first band. Pixels are kept as doubles, so rasters of different pixel
    // types are equal if their values are.
    struct Shown {
        GridGeometry grid;
        int reference = 0;
        std::vector<double> pixels;  // not-a-number for NoData
        bool operator==(const Shown& other) const {
            // Not-a-number differs from itself, so without this rule a raster with a hole wouldn't
            // even equal its own copy.
            const auto same = [](double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); };
            return grid == other.grid && reference == other.reference && std::ranges::equal(pixels, other.pixels, same);
        }
    };
    // Reads the whole grid as one block through the raster, so all of its settings take part in
    // the result. Further bands aren't looked at.
    static Shown shownBy(const Ref<IRaster>& raster) {
        Ref<ISpatialReference> reference;
        check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()));
        Shown shown{gridOf(raster.get()), systemOf(reference.get()).code(), {}};
        const Ref<IPixelBlock> block = read(raster, 0, 0, shown.grid.columns, shown.grid.rows);
        const Plane plane = planeOf(block.get(), 0);
        visitPlane(plane, [&](auto view) {
            for (size_t i = 0; i < view.size(); ++i)
                shown.pixels.push_back(view.mask.isValid(i) ? static_cast<double>(view.pixels[i]) : NAN);
        });
        return shown;
    }
    // Tests use the count to see whether pixels got lost. The plain test raster has one hole, so
    // its full count is columns * rows - 1.
    static size_t validOf(const Shown& shown) {
        return static_cast<size_t>(std::ranges::count_if(shown.pixels, [](double v) { return !std::isnan(v); }));
    }
    // Builds a transform that moves by dx and dy in the units of the given reference.
    static Ref<IGeodataXform> shift(double dx, double dy, int code) {
        const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
        // Each direction is set by itself. The reverse gets the opposite offsets, so that going
        // forward by (100, 30) and back leads to the starting point.
        for (const auto direction : {TransformForward, TransformReverse})
            check(xform->Move(direction, direction == TransformForward ? dx : -dx,
                              direction == TransformForward ? dy : -dy));
        check(xform->putref_SpatialReference(vexa::reference(code).get()));
        return xform.query<IGeodataXform>();
    }
    // Keeps the points in the order given, which matters because source and target points are
    // paired by position.
    static Ref<IPointCollection> listed(std::initializer_list<WKSPoint> points) {
        const auto list = create<IPointCollection>(classes::Multipoint);
        check(list->AddPoints(static_cast<int32_t>(points.size()), points.begin()));
        return list;
    }

    const Ref<IRasterGeometryProc3> proc = create<IRasterGeometryProc3>(classes::RasterGeometryProc);
};

TEST_F(RasterSettingsTest, GiveTheSameRasterInAnyOrder) {
    using Setting = std::function<HRESULT(const Ref<IRaster>&)>;
    const Ref<IRasterDataset> one = make("a.tif"), other = make("b.tif");
    // Lies inside the image, 400 by 200 metres, and reaches its edges nowhere, so shifting or
    // projecting still leaves pixels to show.
    const Box2 part{left + 50, top - 250, left + 450, top - 50};
    // Appending the bands is a setting like the others: in some orders the raster gets its size,
    // reference or extent while it still has no bands.
    const Setting bands = [&](const Ref<IRaster>& r) {
        return r.query<IRasterBandCollection>()->AppendBands(one.query<IRasterBandCollection>().get());
    };
    const Setting moved = [](const Ref<IRaster>& r) {
        return r.query<IRaster2>()->put_GeodataXform(shift(100, 30, 32633).get());
    };
    const Setting degrees = [](const Ref<IRaster>& r) {
        return r.query<IRasterProps>()->put_SpatialReference(vexa::reference(4326).get());
    };
    // The extent brings its own reference. It must mean the same place whether the raster shows
    // metres or degrees at that moment.
    const Setting extent = [&](const Ref<IRaster>& r) {
        return r.query<IRasterProps>()->put_Extent(newEnvelope(part, vexa::reference(32633).get()).get());
    };
    const Setting wide = [](const Ref<IRaster>& r) { return r.query<IRasterProps>()->put_Width(25); };
    const Setting mixed = [](const Ref<IRaster>& r) { return r->put_ResampleMethod(ResampleBilinear); };
    const Setting wholeNumbers = [](const Ref<IRaster>& r) { return r.query<IRasterProps>()->put_PixelType(PT_S32); };
    // The value comes from the cell at column 30, row 20, which lies inside part, so the setting
    // makes a hole that can be seen.
    const Setting noData = [](const Ref<IRaster>& r) {
        return r.query<IRasterProps>()->put_NoDataValue(Variant(valueAt(30, 20)).get());
    };
    // The size is what the settings must lead to. An extent changes the size of the cells and not
    // their number, so 60 by 40 stays; a width of 25 leaves the 40 rows alone.
    const struct {
        const char* name;
        std::vector<Setting> settings;
        std::pair<int, int> size;
    } cases[]{
        {"moved", {bands, moved, extent}, {60, 40}},
        {"projected", {bands, degrees, extent}, {60, 40}},
        {"all", {bands, moved, degrees, extent}, {60, 40}},
        {"other cells", {bands, degrees, wide, mixed}, {25, 40}},
        {"other pixels", {bands, wholeNumbers, noData, extent}, {60, 40}},
    };
    for (const auto& [name, settings, size] : cases)
        for (const Guid& kind : {classes::Raster, classes::GenericRaster}) {
            std::optional<Shown> first;
            // The indexes start in ascending order, since next_permutation then visits every order
            // before it reports that it has wrapped around. Three settings give 6 orders, four
            // give 24.
            std::vector<size_t> order(settings.size());
            for (size_t i = 0; i < order.size(); ++i) order[i] = i;
            do {
                // Each order needs a new raster, because settings would pile up on a used one.
                const auto raster = create<IRaster>(kind);
                for (const size_t i : order) ASSERT_EQ(settings[i](raster), S_OK) << name;
                const Shown now = shownBy(raster);
                // The first order sets the standard for the rest. Its size and number of valid
                // pixels are tested too, for otherwise rasters that are all empty would count as
                // equal.
                if (!first) {
                    first = now;
                    EXPECT_EQ(std::pair(now.grid.columns, now.grid.rows), size) << name;
                    EXPECT_GT(validOf(now), 500) << name;
                }
                ASSERT_TRUE(now == *first) << name << ": " << now.grid.columns << " x " << now.grid.rows;
                // A clone and a stored and restored raster show the same.
                Ref<IClone> clone;
                check(raster.query<IClone>()->Clone(clone.out()));
                ASSERT_TRUE(shownBy(clone.query<IRaster>()) == now) << name;
                Ref<IRaster> band;
                // The raster made for the first band alone must carry the same settings; Shown
                // holds just that band, so the two can be compared directly.
                check(raster.query<IRasterImpl>()->GetRaster(0, band.out()));
                ASSERT_TRUE(shownBy(band) == now) << name;
            } while (std::ranges::next_permutation(order).found);
        }

    // A setting that fails changes nothing.
    const Ref<IRaster> raster = full(other);
    const Shown before = shownBy(raster);
    const auto flat = create<IPolynomialXform>(classes::PolynomialXform);
    // Scaling by zero maps the whole plane to one point and has no inverse, so the raster can't
    // use it.
    check(flat->Scale(TransformForward, 0, 0));
    EXPECT_EQ(raster.query<IRaster2>()->put_GeodataXform(flat.get()), E_FAIL);
    EXPECT_EQ(raster.query<IRasterProps>()->put_Width(0), E_INVALIDARG);
    // Compared after both refusals, so a setting that was half applied before its error would show
    // here.
    EXPECT_TRUE(shownBy(raster) == before);
}

// The NoData value can be that of the bands, another one, or none.
TEST_F(RasterSettingsTest, HolesAreWhatCallersSay) {
    // The test asks for a GDAL driver before it has opened anything through the library, so the
    // drivers are registered here.
    GDALAllRegister();
    GDALDataset* const file =
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path("a.tif").c_str(), 9, 9, 1, GDT_Int32, nullptr);
    // Writes each number from 0 to 8 to the diagonal cell of the same column and row, so the cell
    // (7, 7) holds the NoData value 7 and (8, 8) a neighbouring one.
    for (int32_t at = 0; at < 9; ++at)
        EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, at, at, 1, 1, &at, 1, 1, GDT_Int32, 0, 0), CE_None);
    EXPECT_EQ(file->GetRasterBand(1)->SetNoDataValue(7), CE_None);
    // The file has to be closed before it is opened through the library, so that the pixels and
    // the NoData value are on disk.
    GDALClose(file);
    const Ref<IRaster> raster = full(open("a.tif"));
    const auto properties = raster.query<IRasterProps>();
    // Reads one pixel twice, from the raster and from its transformer, and counts the valid
    // answers. Two mean valid and none means a hole; one means that the two disagree, which is
    // reported as a failure.
    const auto valid = [&](int32_t column, int32_t row) {
        int seen = 0;
        Ref<IUnknown> transformer;
        check(raster.query<IRaster2>()->get_RasterXformer(transformer.out()));
        const Ref<IPixelBlock> block = read(raster, column, row, 1, 1), other = newPixelBlock({1, 1, 1, PT_S32});
        check(transformer.query<IRasterXformer>()->Read(newPnt(column, row).get(), other.get()));
        for (const auto& one : {block, other}) seen += planeOf(one.get(), 0).mask.isValid(0);
        EXPECT_NE(seen, 1) << "its transformer sees something else";
        return seen == 2;
    };
    EXPECT_FALSE(valid(7, 7));
    EXPECT_TRUE(valid(8, 8));
    // The raster's own value takes precedence over the 7 of its band.
    check(properties->put_NoDataValue(Variant(8).get()));
    EXPECT_FALSE(valid(8, 8));
    // An empty variant says that there is no NoData value at all. It doesn't bring back the 7 of
    // the band, so (7, 7) is valid now.
    check(properties->put_NoDataValue(Variant().get()));
    EXPECT_TRUE(valid(7, 7));
    EXPECT_TRUE(valid(8, 8));
}

TEST_F(RasterSettingsTest, ShowsLessThanAThousandthOfACell) {
    const Ref<IRaster> raster = full(make("a.tif"));
    // The grid begins at the centre of column 5, row 3, and its eight cells together span 0.00008
    // of a source cell. Every pixel must therefore show that one cell; coordinates rounded too
    // coarsely would miss it.
    setGrid(raster.get(), {left + 5.5 * cell, top - 3.5 * cell, 1e-5 * cell, 1e-5 * cell, 8, 8});
    for (const double seen : shownBy(raster).pixels) EXPECT_EQ(seen, valueAt(5, 3));
}

TEST_F(RasterSettingsTest, HolesStayWithThePropertiesOfARasterWithoutAny) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    // The value is set on the band before the raster is made, so the raster has it from its
    // dataset and not from a call of its own.
    check(band.query<IRasterProps>()->put_NoDataValue(Variant(valueAt(8, 8)).get()));
    const Ref<IRaster> raster = full(dataset);
    const size_t before = validOf(shownBy(raster));
    // The properties come from a raster for which no NoData value was set. Copying them must not
    // wipe out the one that is already there.
    check(raster.query<IRasterImpl>()->CopyProperties(full(make("b.tif")).get()));
    EXPECT_EQ(validOf(shownBy(raster)), before);
}

// A filter that fills invalid pixels with their value plus 10.
class Painter final : public Object<Painter, IPixelFilter> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000009"};
    static constexpr auto className = "Painter";
    HRESULT GetSize(int32_t* width, int32_t* height) override { return *width = *height = 1, S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 0, S_OK; }
    // Leaves the mask as it is, so a painted pixel is still a hole. Its value then tells what the
    // filter was given: 9 means that it got -1.
    HRESULT Filter(IPixelBlock* block) override {
        for (const Plane& plane : planesOf(block)) {
            const auto pixels = plane.as<double>();
            for (size_t i = 0; i < pixels.size(); ++i)
                if (!pixels.mask.isValid(i)) pixels.pixels[i] += 10;
        }
        return S_OK;
    }
};

// Callers that don't read the mask recognise NoData by its value. Filters also get pixels with it, and values that they
// write there stay.
TEST_F(RasterSettingsTest, HolesHaveTheValueOfTheirBandInAnyGrid) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2);
    // Each entry takes another way to the pixels: none changed, cells of another size, and a
    // projection.
    const std::pair<const char*, std::function<HRESULT(IRasterProps&)>> grids[] = {
        {"its own", [](IRasterProps&) { return S_OK; }},
        {"coarser", [](IRasterProps& shown) { return shown.put_Width(20); }},
        {"of another map", [](IRasterProps& shown) { return shown.put_SpatialReference(reference(4326).get()); }}};
    for (const auto& [name, change] : grids) {
        const Ref<IRaster> raster = full(dataset);
        const auto shown = raster.query<IRasterProps>();
        // One value for each band, so that a mix-up of the bands would show.
        check(shown->put_NoDataValue(Variant(std::vector{-1.0, -2.0}).get()));
        check(change(*shown));
        // The block reaches two cells beyond the grid on each side, so there are holes outside the
        // image as well as in it.
        const Ref<IPixelBlock> block = read(raster, -2, -2, columns + 4, rows + 4);
        // Set after the first read, so block holds the plain values and painted the filtered ones.
        check(raster.query<IPixelOperation>()->putref_PixelFilter(vexa::make<Painter>().get()));
        const Ref<IPixelBlock> painted = read(raster, -2, -2, columns + 4, rows + 4);
        for (int32_t band = 0; band < 2; ++band) {
            const auto pixels = planeOf(block.get(), band).as<double>();
            size_t holes = 0;
            for (size_t i = 0; i < pixels.size(); ++i) {
                if (pixels.mask.isValid(i)) continue;
                // The first band must hold -1 in its holes and the second -2. After painting these
                // are 9 and 8, which shows both what the filter received and that its result
                // wasn't overwritten.
                ASSERT_EQ(pixels.pixels[i], -1 - band) << name << " " << i;
                ASSERT_EQ(planeOf(painted.get(), band).as<double>().pixels[i], 9 - band) << name << " " << i;
                ++holes;
            }
            // Holes and valid pixels must both occur; with no holes the loop above would have
            // tested nothing.
            EXPECT_GT(holes, 0u);
            EXPECT_LT(holes, pixels.size());
        }
    }
}

// Sends a raster through its storable form and JSON, so what comes back has just the settings that
// were written.
Ref<IRaster> storedAndOpened(const Ref<IRaster>& raster) {
    return fromJson(toJson(storableRaster(raster.get()).get())).query<IRaster>();
}

// Settings made on a raster's transformer apply to the raster, until the raster gets others.
TEST_F(RasterSettingsTest, TheTransformerStaysWithItsRaster) {
    const Ref<IRaster> raster = full(make("a.tif"));
    // With three columns for each source column, nearest and bilinear sampling give different
    // pixels, which the comparisons below need.
    check(raster.query<IRasterProps>()->put_Width(columns * 3));
    Ref<IUnknown> one, other;
    check(raster.query<IRaster2>()->get_RasterXformer(one.out()));
    const Shown nearest = shownBy(raster);
    const auto resampler = create<IPixelResampler>(classes::SimplePixelResampler);
    check(resampler.query<IPixelResampler2>()->put_ResamplingMethod(ResampleBilinear));
    // The resampler is changed on the transformer alone. The raster must show the effect, and also
    // store it, although it wasn't told itself.
    check(one.query<IRasterXformer>()->putref_PixelResampler(resampler.get()));
    EXPECT_FALSE(shownBy(raster) == nearest);
    EXPECT_TRUE(shownBy(storedAndOpened(raster)) == shownBy(raster));
    // A setting made on the raster replaces the transformer's, so the first picture returns.
    check(raster->put_ResampleMethod(ResampleNearest));
    EXPECT_TRUE(shownBy(raster) == nearest);
    check(raster.query<IRaster2>()->get_RasterXformer(other.out()));
    // Callers may hold on to a transformer: later settings of the raster must change that object
    // and not put a new one in its place.
    EXPECT_TRUE(sameObject(one.get(), other.get()));

    // Pyramids can be ignored. In this file the cells are whole hundreds and even numbers; the means in its pyramids
    // aren't.
    make("b.tif");
    GDALDataset* const file = GDALDataset::Open(path("b.tif").c_str(), GDAL_OF_UPDATE);
    int levels[]{2, 4};
    ASSERT_EQ(file->BuildOverviews("AVERAGE", 2, levels, 0, nullptr, nullptr, nullptr), CE_None);
    // Closing finishes the pyramids in the file before the library opens it.
    GDALClose(file);
    const Ref<IRaster> small = full(open("b.tif"));
    // A quarter of the size matches the pyramid level 4, so that level would be taken unless the
    // hint forbids it.
    check(small.query<IRasterProps>()->put_Width(columns / 4));
    check(small.query<IRasterProps>()->put_Height(rows / 4));
    for (const int32_t hint : {0, 4}) {
        check(small.query<IRasterResamplingControl>()->put_ResamplingHint(hint));
        const Shown shown = shownBy(small);
        // With hint 0 some pixels must be odd or broken, as they are means from the pyramids. With
        // hint 4 they must all be even, as they come from the cells themselves. Holes are passed
        // over in both cases.
        EXPECT_EQ(std::ranges::all_of(shown.pixels, [](double v) { return std::isnan(v) || std::fmod(v, 2) == 0; }),
                  hint == 4);
    }
}

// Each edit is applied twice, also on rasters that are shown in another reference or with other cells.
TEST_F(RasterSettingsTest, EditsKeepAllPixels) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    using Edit = std::function<HRESULT(IRaster*)>;
    // Applying an edit twice tells edits that add up from those that don't: rescaling by 2 gives 4
    // * cell, while fitting to points gives the same cells as after one edit.
    const struct {
        const char* name;
        Edit work;
        double cellWidth;  // of the raster, in metres, after the second edit
    } edits[]{
        {"shift", [&](IRaster* r) { return proc->Shift(0.001, 0.001, r); }, cell},
        {"rescale", [&](IRaster* r) { return proc->Rescale(2, 2, r); }, 4 * cell},
        {"rotate", [&](IRaster* r) { return proc->Rotate(nullptr, 90, r); }, cell},
        {"clip",
         [&](IRaster* r) {
             // Clipping to the extent that the raster has at that moment must take nothing away,
             // the second time as well as the first.
             Ref<IEnvelope> extent;
             check(queryAs<IRasterProps>(r)->get_Extent(extent.out()));
             return proc->ClipToEnvelope(extent.get(), r);
         },
         cell},
        {"two points",
         [&](IRaster* r) {
             // The distance from the first point to the second grows from 100 to 200 metres, so
             // the cells double. The result after two fits is still 2 * cell.
             return proc->FitTwoPointSimilarity(listed({{left, top}, {left + 100, top}}).get(),
                                                listed({{left, top}, {left + 200, top}}).get(), r);
         },
         2 * cell},
        {"warp",
         [&](IRaster* r) {
             // Three pairs of points fix both axes: 100 metres become 300 to the right and
             // downwards, hence 3 * cell.
             return proc->Warp(listed({{left, top}, {left + 100, top}, {left, top - 100}}).get(),
                               listed({{left, top}, {left + 300, top}, {left, top - 300}}).get(), 1, r);
         },
         3 * cell},
    };
    for (const auto& [name, work, cellWidth] : edits)
        for (const int code : {32633, 4326})
            for (const int coarser : {1, 2}) {
                SCOPED_TRACE(std::string(name) + " in " + std::to_string(code) + ", " + std::to_string(coarser));
                const Ref<IRaster> raster = full(dataset);
                const auto properties = raster.query<IRasterProps>();
                // The reference comes before the numbers of cells, so these count cells of the
                // grid that is finally shown.
                check(properties->put_SpatialReference(vexa::reference(code).get()));
                check(properties->put_Width(columns / coarser));
                check(properties->put_Height(rows / coarser));
                // Counted after the settings, so the loss measured below comes from the two edits
                // and not from projecting or coarser cells.
                const size_t before = validOf(shownBy(raster));
                ASSERT_EQ(work(raster.get()), S_OK);
                ASSERT_EQ(work(raster.get()), S_OK);
                const Shown now = shownBy(raster);
                // In degrees the grid is rotated against the image, which cuts its corners.
                EXPECT_NEAR(static_cast<double>(validOf(now)), static_cast<double>(before), before * 0.06);
                // The expected widths are in metres, so they can't be compared with a grid in
                // degrees. A raster with half the columns starts with double cells: rescaling it
                // twice gives 8 * cell.
                if (now.reference == 32633) {
                    EXPECT_NEAR(now.grid.cellWidth, cellWidth * coarser, 1e-6);
                }
            }
}

// A host's own raster, which can only be edited through the public interfaces.
class Hosted final : public Object<Hosted> {
public:
    // Makes a library raster as part of this object by COM aggregation. The raster gets this
    // object as its outer one, and the first interface asked for has to be IUnknown, as COM
    // requires when there is an outer object.
    Hosted() {
        check(
            JxCreateInstance(classes::Raster, innerObject(), 23, IUnknown::iid, reinterpret_cast<void**>(own_.out())));
    }

private:
    // Passes requests on to the inner raster but denies IRasterSettings, so code that is given
    // this object has to manage with the other interfaces.
    void* answer(const Guid& id) override {
        IUnknown* found = nullptr;
        if (id == IRasterSettings::iid || own_->QueryInterface(id, reinterpret_cast<void**>(&found)) != S_OK)
            return nullptr;
        // QueryInterface has added a reference. It is given back at once, because the pointer is
        // returned without one; the object behind it lives on through own_.
        found->Release();
        return found;
    }
    // Holds the inner raster for as long as this object exists.
    Ref<IUnknown> own_;
};

TEST_F(RasterSettingsTest, RastersOfHostsMoveToo) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const auto raster = Ref<IUnknown>::attach((new Hosted)->innerObject()).query<IRaster>();
    check(raster.query<IRasterBandCollection>()->AppendBands(dataset.query<IRasterBandCollection>().get()));
    // Makes sure that the disguise works. If the interface were found, the edits below could take
    // the same way as for the library's own rasters.
    ASSERT_FALSE(raster.query<IRasterSettings>());
    ASSERT_EQ(proc->Shift(100, 0, raster.get()), S_OK);
    ASSERT_EQ(proc->Shift(100, 0, raster.get()), S_OK);
    const Shown now = shownBy(raster);
    // Two shifts of 100 add up to 200, so the second starts from the place that the first has led
    // to.
    EXPECT_NEAR(now.grid.left, left + 200, 1e-6);
    EXPECT_EQ(validOf(now), columns * rows - 1);
    // Reset undoes both shifts at once and not just the last one.
    ASSERT_EQ(proc->Reset(raster.get()), S_OK);
    EXPECT_NEAR(gridOf(raster.get()).left, left, 1e-6);
}

// Points, storing and the list of transforms use the reference in which the raster is shown.
TEST_F(RasterSettingsTest, EditsKnowTheReferenceShown) {
    const auto list = proc.query<IRasterGeometryProc4>();
    const SpatialReference degrees = SpatialReference::fromCode(4326), metres = SpatialReference::fromCode(32633);
    // The offsets 305 and 205 are the centre of the cell in column 30, row 20, with cells of 10
    // metres. The point is given in degrees because the raster will be shown in degrees.
    const Coord middle = Projection(metres, degrees).apply(Coord{left + 305, top - 205});
    make("a.tif");
    Shown shown;
    {
        // The dataset and its raster end with this block, so what is opened afterwards can know
        // the georeference from storage only.
        const Ref<IRasterDataset> dataset = open("a.tif");
        const Ref<IRaster> raster = full(dataset);
        Ref<IGeodataXform> way;
        check(raster.query<IRaster2>()->get_GeodataXform(way.out()));
        EXPECT_TRUE(way.query<IIdentityXform>());
        check(raster.query<IRasterProps>()->put_SpatialReference(vexa::reference(4326).get()));
        // Showing the raster in another reference turns the identity into a coordinate transform,
        // and the raster tells of it as if a caller had set it.
        check(raster.query<IRaster2>()->get_GeodataXform(way.out()));
        ASSERT_TRUE(way.query<ICoordinateXform>());
        shown = shownBy(raster);
        check(raster.query<IRaster2>()->put_GeodataXform(way.get()));
        EXPECT_TRUE(shownBy(raster) == shown) << "what it tells may be put back";

        const WKSPoint map{middle.x, middle.y};
        WKSPoint pixel{};
        ASSERT_EQ(proc->ConvertPoints(1, &map, VARIANT_TRUE, raster.get(), &pixel), S_OK);
        // Whole pixel coordinates mean the centres of cells here, so the centre gives 30 and 20
        // rather than 30.5 and 20.5.
        EXPECT_NEAR(pixel.x, 30, 1e-4);
        EXPECT_NEAR(pixel.y, 20, 1e-4);
        // Starts as true, so that the expected false has to come from the call.
        VARIANT_BOOL simple = VARIANT_TRUE;
        EXPECT_EQ(proc->IsSimpleGeoreference(raster.get(), &simple), S_OK);
        EXPECT_FALSE(simple);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    }
    const Ref<IRaster> again = full(open("a.tif"));
    // No setting was made on this raster, so the degrees come from the stored georeference.
    EXPECT_TRUE(shownBy(again) == shown);
    // Taking the first transform out of the chain leads back to the metres of the file, with every
    // pixel but the one hole.
    ASSERT_EQ(list->RemoveTransform(again.get(), 0), S_OK);
    EXPECT_EQ(shownBy(again).reference, 32633);
    EXPECT_EQ(validOf(shownBy(again)), columns * rows - 1);

    // With targets in degrees, and with a projection appended to the chain.
    const Ref<IRaster> warped = full(make("b.tif")), appended = full(make("c.tif"));
    const Projection toDegrees(metres, degrees);
    // The corners are projected one by one. The warp keeps to three pairs, and its source points
    // stay in metres while the targets are in degrees.
    const Coord a = toDegrees.apply(Coord{left, top}), b = toDegrees.apply(Coord{left + 600, top}),
                c = toDegrees.apply(Coord{left, top - 400});
    const auto there = listed({{a.x, a.y}, {b.x, b.y}, {c.x, c.y}});
    // The reference travels with the target points. The raster is expected to take it over, as the
    // code 4326 below shows.
    check(there.query<IGeometry>()->putref_SpatialReference(vexa::reference(4326).get()));
    ASSERT_EQ(
        proc->Warp(listed({{left, top}, {left + 600, top}, {left, top - 400}}).get(), there.get(), 1, warped.get()),
        S_OK);
    // States both ends of the projection, so that it fits the metres in which the chain ends
    // before it is appended.
    const auto projection = create<ICoordinateXform>(classes::CoordinateXform);
    check(projection->putref_InputSpatialReference(vexa::reference(32633).get()));
    check(projection->putref_SpatialReference(vexa::reference(4326).get()));
    ASSERT_EQ(list->AppendTransform(appended.get(), projection.get()), S_OK);
    for (const Ref<IRaster>& raster : {warped, appended}) {
        const Shown now = shownBy(raster);
        EXPECT_EQ(now.reference, 4326);
        // Some pixels may be lost at the edges when the grid is turned: of 60 by 40 cells more
        // than 2160 must remain.
        EXPECT_GT(validOf(now), columns * rows * 9 / 10);
    }
}

// Callers can choose the datum transformation; the results differ by some metres.
TEST_F(RasterSettingsTest, DatumsAreTransformedAsCallersWish) {
    make("a.tif");
    GDALDataset* const file = GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE);
    OGRSpatialReference ed50;
    ed50.importFromEPSG(23033);
    // The file is given a reference on the ED50 datum, while the raster will be shown in one on
    // WGS 84. Without a change of datum, the choice of a transformation would have no effect.
    ASSERT_EQ(file->SetSpatialRef(&ed50), CE_None);
    GDALClose(file);
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    std::vector<Box2> extents;
    for (const int code : {1133, 1311, 1145}) {
        Ref<IDatumTransformation> datums;
        ASSERT_EQ(factory->CreateTransformation(code, datums.out()), S_OK);
        const auto set = create<IGeoTransformationOperationSet>(classes::TransformationSet);
        check(set->Set(TransformForward, datums.get()));
        // A new raster for each code keeps the transformation chosen before from having an
        // influence.
        const Ref<IRaster> raster = full(open("a.tif"));
        check(raster.query<IRasterProps>()->put_SpatialReference(vexa::reference(32633).get()));
        check(raster.query<IRaster2>()->putref_GeoTransformations(set.get()));
        // Collected for the comparison after the loop, where the three results must differ.
        extents.push_back(gridOf(raster.get()).extent());
        // The chosen transformation has to be stored with the raster; a default one would move the
        // grid by metres.
        EXPECT_EQ(gridOf(storedAndOpened(raster).get()), gridOf(raster.get()));
        EXPECT_GT(validOf(shownBy(raster)), columns * rows * 95 / 100);  // the pixels are transformed in the same way

        // The same way built directly from the two references and the set, to test how it treats
        // boxes.
        const CoordinateChain way(SpatialReference::fromCode(23033), SpatialReference::fromCode(32633), set.get());
        std::vector<Coord> corners{{left, top}, {left + 600, top}, {left, top - 400}, {left + 600, top - 400}};
        const Box2 moved = way.apply(TransformForward, Box2{left, top - 400, left + 600, top});
        // Changes the corners in place. Their common box is the measure for the box that was
        // transformed as a whole.
        way.apply(TransformForward, corners);
        Box2 exact;
        for (const Coord corner : corners) exact.add(corner);
        // A box that also covered the result of another datum transformation would be wider by
        // metres, far more than this tolerance.
        EXPECT_NEAR(moved.width(), exact.width(), 0.01) << "it doesn't hold another way's place, too";
        EXPECT_NEAR(moved.yMin, exact.yMin, 0.01);
        const CoordinateChain toWeb(SpatialReference::fromCode(4230), SpatialReference::fromCode(3857), set.get());
        // The whole circle of longitudes must keep its width, which in Web Mercator is 2 * pi *
        // 6378137, about 40075017 metres. The change of datum may move the edges at 180 degrees,
        // but must not wrap one of them around to the other side.
        EXPECT_NEAR(toWeb.apply(TransformForward, Box2{-180, -80, 180, 80}).width(), 40075017, 2000);
    }
    // The remainder closes the circle, so the pairs 0 and 1, 1 and 2, and 2 and 0 are compared.
    // Each must differ by more than half a metre, or the caller's choice would have been ignored.
    for (size_t i = 0; i < extents.size(); ++i)
        EXPECT_GT(std::abs(extents[i].xMin - extents[(i + 1) % 3].xMin) +
                      std::abs(extents[i].yMin - extents[(i + 1) % 3].yMin),
                  0.5);
}

}  // namespace
}  // namespace vexa
