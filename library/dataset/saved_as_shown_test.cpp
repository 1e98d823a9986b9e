// A saved raster equals the one that was shown: the same pixels and the same NoData in the same place, whatever
// settings and filters the raster has.
#include <vexa/colormap.h>
#include <vexa/focal_filters.h>
#include <vexa/mosaic_raster.h>
#include <vexa/pixel_filters.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/raster_core/raster_grid.h"

#include <gdal_priv.h>

#include <cmath>
#include <functional>

namespace vexa {
namespace {

// Saves rasters, opens the results and compares them with the rasters that were saved. Most tests
// write a small GeoTIFF with a known pattern and known holes, put a raster over it, change the
// raster's settings or filter, and pass it through a save and a pixel comparison that describes
// the first kind of difference in words. The raster is read again after saving, so it has to stay
// usable until then. File names are used over and over, so each result and source is deleted
// before the next one takes its name.
class SavedAsShown : public RampFolder {
protected:
    // A file of 40 x 30 cells with all values from the type's lowest on, with NoData pixels in each band, and with a
    // NoData value where one is given.
    Ref<IRasterDataset> source(const char* name, GDALDataType type, std::vector<std::optional<double>> noData,
                               bool isMasked, std::array<double, 6> transform = {left, cell, 0, top, 0, -cell}) {
        // Drivers have to be registered before GetDriverByName can find one. Calling this again in
        // the next test does no harm.
        GDALAllRegister();
        // The mask is stored inside the TIFF and not in a file beside it, so the source stays a
        // single file.
        CPLSetThreadLocalConfigOption("GDAL_TIFF_INTERNAL_MASK", "YES");
        const auto bands = static_cast<int>(noData.size());
        // Created with GDAL itself, so the source doesn't depend on the writing code that is
        // tested here.
        GDALDataset* const file =
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path(name).c_str(), 40, 30, bands, type, nullptr);
        OGRSpatialReference utm;
        utm.importFromEPSG(32633);
        EXPECT_EQ(file->SetGeoTransform(transform.data()), CE_None);
        EXPECT_EQ(file->SetSpatialRef(&utm), CE_None);
        for (int band = 1; band <= bands; ++band) {
            std::vector<double> pixels;
            // 7 and 251 have no common factor, so 1200 pixels run through all values from 0 to 250
            // in each band. In band 1, pixel 215 is (1505 + 1) % 251 = 0, and so is every 251st
            // after it: a NoData value of 0 makes four holes, at 215, 466, 717 and 968.
            for (int i = 0; i < 1200; ++i) pixels.push_back((i * 7 + band) % 251);
            EXPECT_EQ(file->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, 40, 30, pixels.data(), 40, 30, GDT_Float64, 0,
                                                          0, nullptr),
                      CE_None);
            // An empty entry leaves the band without a NoData value. The list counts from 0,
            // GDAL's bands from 1.
            if (const auto value = noData[static_cast<size_t>(band - 1)]) {
                EXPECT_EQ(file->GetRasterBand(band)->SetNoDataValue(*value), CE_None);
            }
        }
        if (isMasked) {
            std::vector<uint8_t> mask(1200, 255);
            // Every 11th pixel becomes a hole, 110 in all, whatever its value is. Such holes can't
            // be found by looking at the pixel values.
            for (size_t i = 0; i < mask.size(); i += 11) mask[i] = 0;
            EXPECT_EQ(file->CreateMaskBand(GMF_PER_DATASET), CE_None);
            EXPECT_EQ(file->GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Write, 0, 0, 40, 30, mask.data(), 40, 30,
                                                                      GDT_Byte, 0, 0, nullptr),
                      CE_None);
        }
        // Closing writes the file out and frees the dataset; only then can it be opened by its
        // name.
        GDALClose(file);
        return open(name);
    }

    // The first difference; "" if there is none.
    static std::string difference(const Ref<IRaster>& shown, const Ref<IRaster>& saved) {
        // The checks go from coarse to fine, as the later ones need the earlier: both rasters are
        // read with the size of the first, and their planes are compared by index.
        const GridGeometry a = gridOf(shown.get()), b = gridOf(saved.get());
        if (a.columns != b.columns || a.rows != b.rows)
            return "size " + std::to_string(b.columns) + " x " + std::to_string(b.rows) + " for " +
                   std::to_string(a.columns) + " x " + std::to_string(a.rows);
        const Box2 there = a.extent(), here = b.extent();
        const double near = 1e-6 * a.cellWidth;
        // Each extent, grown by a millionth of a cell, has to hold the other one. Together this
        // means that they are equal except for rounding; one test alone would accept a smaller
        // extent inside a larger one.
        if (!there.grown(near, near).holds(here) || !here.grown(near, near).holds(there)) return "place";
        const Ref<IPixelBlock> wanted = read(shown, 0, 0, a.columns, a.rows),
                               got = read(saved, 0, 0, a.columns, a.rows);
        const std::vector<Plane> all = planesOf(wanted.get()), found = planesOf(got.get());
        if (all.size() != found.size()) return "bands";
        size_t lost = 0, more = 0, other = 0, valid = 0;
        for (size_t band = 0; band < all.size(); ++band)
            visitPlane(all[band], [&](auto view) {
                // The saved raster may have another pixel type than the shown one, so both planes
                // are visited with their own types and the values are compared as doubles.
                visitPlane(found[band], [&](auto now) {
                    for (size_t i = 0; i < view.size(); ++i) {
                        const bool is = view.mask.isValid(i), was = now.mask.isValid(i);
                        valid += is;
                        // A pixel counts at most once: lost if only the shown raster has it, more
                        // if only the saved one has it, other if both have it with different
                        // values. What lies under a hole in both is ignored.
                        lost += is && !was;
                        more += !is && was;
                        other += is && was && static_cast<double>(view.pixels[i]) != static_cast<double>(now.pixels[i]);
                    }
                });
            });
        // Two empty rasters would agree in everything, so a change that makes all pixels NoData
        // would pass without testing anything.
        if (valid == 0) return "nothing is shown";
        return lost + more + other == 0 ? ""
                                        : std::to_string(lost) + " lost, " + std::to_string(more) + " holes filled, " +
                                              std::to_string(other) + " other, of " + std::to_string(valid);
    }
    // Saves the raster in each format in turn and compares. PNG is tried only on request, for
    // rasters that such a picture can hold.
    void save(const std::string& name, const Ref<IRaster>& raster, bool asImage = false) {
        std::vector<std::pair<const char*, const char*>> formats{
            {"s.tif", "TIFF"}, {"s.img", "IMAGINE Image"}, {"s.nc", "netCDF"}, {"s.crf", "CRF"}, {"s.dat", "ENVI"}};
        if (asImage) formats.push_back({"s.png", "PNG"});
        for (const auto& [file, format] : formats) {
            SCOPED_TRACE(name + " as " + format);
            Ref<IDataset> saved;
            // A failed ASSERT leaves only this function: the other formats are skipped, but the
            // calling test goes on with its next raster.
            ASSERT_EQ(raster.query<ISaveAs>()->SaveAs(Bstr(file), place.get(), Bstr(format), saved.out()), S_OK);
            EXPECT_EQ(difference(raster, full(saved.query<IRasterDataset>())), "");
            // The next call saves under the same names again.
            check(saved->Delete());
        }
    }
};

using Change = std::function<void(const Ref<IRaster>&)>;
// Makes a change that sets a pixel filter. The filter is created when the change is applied, so
// rasters don't share one, and the settings are captured by value, as the change outlives this
// call. The interface has to be named by the caller, since it can't be deduced from a lambda.
template<class I> Change through(const Guid& filter, std::function<void(I&)> settings) {
    return [=](const Ref<IRaster>& raster) {
        const auto made = create<I>(filter);
        settings(*made);
        check(raster.query<IPixelOperation>()->putref_PixelFilter(made.template query<IPixelFilter>().get()));
    };
}

TEST_F(SavedAsShown, HolesAndValuesWhateverLiesBetween) {
    // Holes come from a value, from a mask, or from both at once, and the bands may disagree about
    // the value. Only the first two sources have a single band of bytes, which is what PNG is
    // tried with.
    const struct {
        const char* name;
        GDALDataType type;
        std::vector<std::optional<double>> noData;
        bool isMasked;
    } sources[]{
        {"value", GDT_Byte, {0}, false},           {"mask", GDT_Byte, {{}}, true},
        {"value in one", GDT_Byte, {5, {}}, true}, {"two values", GDT_Int16, {5, 9}, false},
        {"floats", GDT_Float32, {7}, false},
    };
    // Each change is applied alone to a new raster. They move holes, fill them, add new ones, or
    // give valid pixels a value that already stands for NoData. The 17 set as a NoData value also
    // occurs among the pixels.
    const struct {
        const char* name;
        Change change;
    } changes[]{
        {"as it is", [](const auto&) {}},
        {"other cells", [](const auto& r) { check(r.template query<IRasterProps>()->put_Width(80)); }},
        {"mixed",
         [](const auto& r) {
             // 63 columns for 40 isn't a whole ratio, so bilinear cells lie between pixels, and
             // some of them next to holes.
             check(r.template query<IRasterProps>()->put_Width(63));
             check(r->put_ResampleMethod(ResampleBilinear));
         }},
        {"a value of its own",
         [](const auto& r) { check(r.template query<IRasterProps>()->put_NoDataValue(Variant(17).get())); }},
        {"no value", [](const auto& r) { check(r.template query<IRasterProps>()->put_NoDataValue(Variant().get())); }},
        {"holes filled",
         through<INoDataFilter2>(classes::NoDataFilter,
                                 [](auto& f) { check(queryAs<INoDataFilter>(&f)->put_NoDataValue(0)); })},
        {"holes told",
         through<INoDataFilter2>(classes::NoDataFilter, [](auto& f) { check(f.put_OutputMode(FlagValid)); })},
        {"remapped", through<IRemapFilter>(classes::RemapFilter,
                                           [](auto& f) {
                                               // Valid pixels become 0 and 5, which are NoData
                                               // values of some of the sources. A file that just
                                               // kept the old value would lose them as holes. The
                                               // third class makes new holes from valid pixels.
                                               check(f.AddClass(20, 90, 0));
                                               check(f.AddClass(100, 110, 5));
                                               check(f.AddNoDataClass(120, 140));
                                           })},
        {"stretched", through<IGammaFilter2>(classes::GammaFilter,
                                             [](auto& f) {
                                                 // Two entries each, as the sources have up to two
                                                 // bands.
                                                 const std::vector<double> l{20, 20}, h{200, 200}, g{1, 1};
                                                 const Ref<IDoubleArray> low = newDoubleArray(l),
                                                                         high = newDoubleArray(h),
                                                                         gamma = newDoubleArray(g);
                                                 check(f.SetGammaByBand(low.get(), high.get(), gamma.get()));
                                             })},
        {"gradients", through<IStockConvolutionFilter>(classes::RasterConvolutionFilter,
                                                       [](auto& f) { check(f.put_KernelType(4)); })},
    };
    for (const auto& [name, type, noData, isMasked] : sources) {
        const Ref<IRasterDataset> dataset = source("a.tif", type, noData, isMasked);
        for (const auto& [what, change] : changes) {
            // A new raster for each change, as settings and filters stay on the raster they were
            // applied to.
            const Ref<IRaster> raster = full(dataset);
            change(raster);
            save(std::string(name) + ", " + what, raster, type == GDT_Byte && noData.size() == 1);
        }
        check(dataset.query<IDataset>()->Delete());
    }
}

// Some formats can't change a NoData value once it is stored. They get a mask then, or refuse values that they can't
// keep.
TEST_F(SavedAsShown, ValuesOfHolesInFormatsThatKeepThem) {
    // The first round saves the raster as it is, and all four formats have to take it. The second
    // round follows the changes at the end of the loop, and two of them may refuse.
    const Ref<IRaster> raster = full(source("a.tif", GDT_Byte, {0}, false));
    for (const int least : {4, 2}) {
        int kept = 0;
        for (const auto& [file, format] :
             {std::pair("s.ers", "ERS"), {"s.rst", "RST"}, {"s.grd", "RRASTER"}, {"s.hdf", "HDF"}}) {
            Ref<IDataset> saved;
            // Refusing is allowed, but saving something else is not: whatever was saved has to be
            // equal.
            if (raster.query<ISaveAs>()->SaveAs(Bstr(file), place.get(), Bstr(format), saved.out()) != S_OK) continue;
            EXPECT_EQ(difference(raster, full(saved.query<IRasterDataset>())), "") << format;
            check(saved->Delete());
            ++kept;
        }
        EXPECT_GE(kept, least);
        // Values from 20 to 90 become 0 and are still valid, while 0 is the NoData value of the
        // file. A format that can't tell the two apart has to refuse.
        through<IRemapFilter>(classes::RemapFilter, [](IRemapFilter& to) { check(to.AddClass(20, 90, 0)); })(raster);
        // One column less than the file has, so its pixels can't simply be copied one for one.
        check(raster.query<IRasterProps>()->put_Width(39));
    }
}

// If they were written in parts, such files would always have four bands.
TEST_F(SavedAsShown, PicturesInGeoPackages) {
    for (const size_t bands : {1, 3, 4}) {
        // The vector holds as many empty entries as there are bands, so no band has a NoData
        // value.
        const Ref<IRasterDataset> dataset = source("a.tif", GDT_Byte, std::vector<std::optional<double>>(bands), false);
        const Ref<IRaster> raster = full(dataset);
        // Half the columns and half the rows of the file.
        check(raster.query<IRasterProps>()->put_Width(20));
        check(raster.query<IRasterProps>()->put_Height(15));
        Ref<IDataset> saved;
        ASSERT_EQ(raster.query<ISaveAs>()->SaveAs(Bstr("s.gpkg"), place.get(), Bstr("GPKG"), saved.out()), S_OK);
        EXPECT_EQ(difference(raster, full(saved.query<IRasterDataset>())), "") << bands;
        check(saved->Delete());
        check(dataset.query<IDataset>()->Delete());
    }
}

// Codes of a few bits that a table recodes, and codes with colours, of which the first one isn't NoData.
TEST_F(SavedAsShown, CodesStayCodes) {
    const Ref<IRasterDataset> few = make("few.tif", 1, PT_U4);
    const Ref<IRaster> raster = full(few);
    through<ILutFilter>(classes::LutFilter, [](ILutFilter& table) {
        // The size comes first, with one entry for each of the 16 codes that four bits can hold.
        // Code 9 becomes 153, which no longer fits into four bits, so the saved file needs a wider
        // type than the source.
        check(table.put_Size(16));
        for (int32_t i = 0; i < 16; ++i) check(table.put_Value(i, i == 9 ? 153 : i));
    })(raster);
    save("few bits", raster);

    const auto colors = create<IRasterColormap>(classes::RasterColormap);
    std::vector<int32_t> all;
    // Repeats i in three bytes, so 1 gives 0x010101 and 255 gives 0xFFFFFF. These are greys, for
    // which the order of the channels doesn't matter.
    for (int32_t i = 0; i < 256; ++i) all.push_back(i * 0x10101);
    check(colors->put_Colors(Variant(all).get()));
    // No NoData value, then 0, which four pixels have, then 255, which no pixel has, as the
    // pattern ends at 250.
    for (const std::optional<double> noData : {std::optional<double>(), {0.0}, {255.0}}) {
        const Ref<IRasterDataset> dataset = source("c.tif", GDT_Byte, {noData}, false);
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        check(band.query<IRasterBandColormap>()->AlterColormap(colors.get()));
        // Opened again after the colormap was altered, so that the raster starts from the file as
        // it is now stored.
        const Ref<IRaster> colored = full(open("c.tif"));
        Ref<IDataset> saved;
        ASSERT_EQ(colored.query<ISaveAs>()->SaveAs(Bstr("c.gpkg"), place.get(), Bstr("GPKG"), saved.out()), S_OK);
        EXPECT_EQ(difference(colored, full(saved.query<IRasterDataset>())), "") << noData.value_or(-1);
        check(saved->Delete());
        check(dataset.query<IDataset>()->Delete());
    }
}

// Rotated and south-up files, parts, other references and mosaics of all these, with and without pyramids.
TEST_F(SavedAsShown, PlacesWhateverLiesBetween) {
    // In GDAL's order: x of the origin, x per column, x per row, then the same for y. The south-up
    // file has a positive step per row, so its first row is the southernmost. In the turned one a
    // column moves by (8, 6) and a row by (6, -8): both are 10 long and at right angles, so the
    // cells are squares turned by about 37 degrees.
    const std::array<double, 6> north{left, cell, 0, top, 0, -cell}, south{left, cell, 0, top, 0, cell},
        turned{left, 8, 6, top, 6, -8};
    // Keeps a share of the columns and rows, cut down to whole cells. A grid of 40 x 30 with 0.5
    // and 0.7 becomes 20 x 21.
    const auto part = [](double width, double height) -> Change {
        return [=](const Ref<IRaster>& raster) {  // the upper left corner stays
            const GridGeometry all = gridOf(raster.get());
            GridGeometry some = all;
            some.columns = static_cast<int32_t>(all.columns * width),
            some.rows = static_cast<int32_t>(all.rows * height);
            setGrid(raster.get(), some);
        };
    };
    const struct {
        const char* name;
        Change change;
    } changes[]{
        {"all", [](const auto&) {}},
        {"a part", part(0.5, 0.7)},
        {"finer", [](const auto& r) { check(r.template query<IRasterProps>()->put_Height(90)); }},
        {"an extent alone",
         [](const auto& r) {
             // Takes 70 units off the bottom and 90 off the right, and sets neither width nor
             // height.
             const Box2 all = gridOf(r.get()).extent();
             check(r.template query<IRasterProps>()->put_Extent(
                 newEnvelope({all.xMin, all.yMin + 70, all.xMax - 90, all.yMax}).get()));
         }},
        {"degrees",
         [](const auto& r) {
             // The source is in UTM metres, so its pixels have to be projected to longitude and
             // latitude.
             check(r.template query<IRasterProps>()->put_SpatialReference(
                 newReference(SpatialReference::fromCode(4326)).get()));
         }},
        {"mixed",
         [](const auto& r) {
             check(r.template query<IRasterProps>()->put_Width(97));
             check(r->put_ResampleMethod(ResampleCubic));
         }},
    };
    for (const auto& [what, transform] : {std::pair("north-up", north), {"south-up", south}, {"turned", turned}})
        for (const bool hasPyramids : {false, true}) {
            const Ref<IRasterDataset> dataset = source("a.tif", GDT_Byte, {0}, false, transform);
            // Built before a raster is made over the dataset. Lower levels must not change what is
            // saved.
            if (hasPyramids) check(dataset.query<IRasterPyramid>()->Create());
            for (const bool isMosaic : {false, true})
                for (const auto& [name, change] : changes) {
                    Ref<IRaster> raster = full(dataset);
                    // A mosaic of a single raster has to behave like that raster. The variable
                    // then refers to the mosaic, so the change below is applied to the mosaic and
                    // not to its member.
                    if (isMosaic) {
                        const auto mosaic = create<IRasterCollection>(classes::MosaicRaster);
                        check(mosaic->Append(raster.get()));
                        raster = mosaic.query<IRaster>();
                    }
                    change(raster);
                    SCOPED_TRACE(std::string(what) + (hasPyramids ? ", pyramids" : "") + (isMosaic ? ", mosaic" : "") +
                                 ", " + name);
                    Ref<IDataset> saved;
                    ASSERT_EQ(raster.query<ISaveAs>()->SaveAs(Bstr("s.tif"), place.get(), Bstr("TIFF"), saved.out()),
                              S_OK);
                    EXPECT_EQ(difference(raster, full(saved.query<IRasterDataset>())), "");
                    check(saved->Delete());
                }
            // The next round creates a.tif anew, with another transform or with pyramids.
            check(dataset.query<IDataset>()->Delete());
        }
}

// The extent of such a scan is in pixels of the file, and so is everything that was drawn over it.
TEST_F(SavedAsShown, ScansWithoutAPlaceInOtherCells) {
    GDALAllRegister();
    // Neither a transform nor a spatial reference is set, unlike in source().
    GDALDataset* const file =
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path("a.tif").c_str(), 40, 30, 1, GDT_Byte, nullptr);
    // With one value everywhere, resampling can't change a pixel, so a failure points to the size,
    // the place or the mask.
    check(file->GetRasterBand(1)->Fill(7) == CE_None ? S_OK : E_FAIL);
    GDALClose(file);
    const Ref<IRaster> raster = full(open("a.tif"));
    // 20 x 15 cells for 40 x 30 pixels: over the same extent a cell covers 2 x 2 pixels. If the
    // saved raster counted its extent in its own cells, the comparison would return "place".
    check(raster.query<IRasterProps>()->put_Width(20));
    check(raster.query<IRasterProps>()->put_Height(15));
    save("scan", raster);
}

TEST_F(SavedAsShown, PartsOfBandsThatWereMoved) {
    const Ref<IRasterDataset> dataset = source("a.tif", GDT_Byte, {0}, false);
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    const auto ops = band.query<IRasterGeometryOps>();
    // 40 x 30 cells like the file, but 5 cells further to the right.
    const Box2 all{left + 5 * cell, top - 30 * cell, left + 45 * cell, top};
    check(ops->SetExtent(newEnvelope(all).get(), VARIANT_FALSE));
    const auto raster = create<IRaster>(classes::Raster);
    // This very band object is appended, as it is the one whose extent was set.
    check(raster.query<IRasterBandCollection>()->AppendBand(band.get()));
    // 20 columns over an extent of 20 cells: the left half of the moved band, with cells as wide
    // as in the file.
    check(raster.query<IRasterProps>()->put_Width(20));
    check(raster.query<IRasterProps>()->put_Extent(
        newEnvelope({all.xMin, all.yMin, all.xMin + 20 * cell, all.yMax}).get()));
    save("moved", raster);
}

}  // namespace
}  // namespace vexa
