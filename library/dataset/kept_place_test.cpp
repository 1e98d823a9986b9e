// A raster that was edited and saved must lie in the same place for all programs: GDAL, which ignores our companion
// files, finds the same pixels and NoData there.
#include <vexa/image_registration.h>
#include <vexa/raster_geometry.h>

#include "dataset/test_ramps.h"
#include "platform/com/numbers.h"
#include "platform/raster_core/raster_grid.h"
#include "xform/control_points.h"
#include "xform/transform_chain.h"

#include <gdal_alg.h>
#include <gdal_priv.h>

#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>

namespace vexa {
namespace {

// Makes images with GDAL, edits them through the raster interfaces and lets GDAL say where the
// pixels lie. The tests combine `places`, the ways an image can be georeferenced at first, with
// `edits`, pairs of changes applied one after the other.
class KeptPlaceTest : public RampFolder {
protected:
    // Squares of 8 x 8 cells with different values, one of them NoData.
    static constexpr int width = 80, height = 64, side = 8;
    // Ten squares fit into a row and eight into a column, so the values run from 1 to 80 and no
    // two squares share one. Column 17, row 9 lies in the third square of the second row: 1 + 2 +
    // 1 * 10 = 13.
    static uint8_t valueOf(int column, int row) {
        return static_cast<uint8_t>(1 + column / side + row / side * (width / side));
    }
    // Belongs to the square of columns 16 to 23 and rows 16 to 23: 1 + 2 + 2 * 10.
    static constexpr int hole = 23;

    void image(const char* name, const std::function<void(GDALDataset&)>& place) {
        GDALAllRegister();
        GDALDataset* const made = GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), width, height, 1, GDT_Byte, nullptr);
        std::vector<uint8_t> pixels;
        for (int i = 0; i < width * height; ++i) pixels.push_back(valueOf(i % width, i / width));
        EXPECT_EQ(made->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, width, height, pixels.data(), width, height,
                                                   GDT_Byte, 0, 0),
                  CE_None);
        made->GetRasterBand(1)->SetNoDataValue(hole);
        // Runs while the dataset is open, since GDALClose is what finishes the file with the
        // georeference in it.
        place(*made);
        GDALClose(made);
    }

    void copyByGdal(const char* from, const std::string& to, const char* driver) {
        const std::unique_ptr<GDALDataset> image(GDALDataset::Open(path(from).c_str()));
        // FALSE asks for a copy that isn't strict, so a driver may drop what its format can't hold
        // instead of failing. CreateCopy returns an open dataset, and closing it completes the
        // file.
        GDALClose(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(path(to).c_str(), image.get(), FALSE,
                                                                              nullptr, nullptr, nullptr));
    }

    // The first difference between the raster and the file as GDAL sees it; "" if there is none.
    static std::string difference(const Ref<IRaster>& raster, const std::string& file,
                                  const std::optional<std::array<double, 6>>& world = {}) {
        // Works in two steps. The outline of the file, as GDAL places it, must agree with the
        // raster's extent to about one cell. Then the centre of each file pixel well inside of a
        // square is taken to the map and from there into a cell of the raster, which must have the
        // same value and validity. With `world`, the six numbers of a world file replace the
        // georeference that GDAL finds, and GDAL only delivers the pixels.
        const GridGeometry shown = gridOf(raster.get());
        const std::unique_ptr<GDALDataset> there(GDALDataset::Open(file.c_str()));
        if (!there) return "can't be opened";
        const int columns = there->GetRasterXSize(), rows = there->GetRasterYSize();
        // An image without a georeference is compared in pixel coordinates, which count from the centre of the first
        // pixel.
        double six[6];
        const bool isPlaced =
            there->GetGeoTransform(six) == CE_None || there->GetGCPCount() > 0 || there->GetMetadata("RPC");
        const char* const ground[]{"RPC_HEIGHT=300", nullptr};  // in the middle of the model's heights
        // Without a target dataset the transformer ends in map coordinates, so one call serves
        // geotransforms, control points and RPC alike.
        void* const way = !isPlaced ? nullptr
                                    : GDALCreateGenImgProjTransformer2(GDALDataset::ToHandle(there.get()), nullptr,
                                                                       const_cast<char**>(ground));
        const auto inMap = [&](double column, double row) {
            Coord p{column, row};
            double z = 0;
            int good = TRUE;
            // FALSE means from pixel and line to the map. A point that can't be transformed
            // becomes NaN, so that it isn't taken for a position.
            if (way) GDALGenImgProjTransform(way, FALSE, 1, &p.x, &p.y, &z, &good);
            return good ? p : Coord{NAN, NAN};
        };
        // The corner of the first pixel, column 0 and row 0, becomes (-0.5, 0.5), and its centre
        // (0.5, 0.5) becomes (0, 0), because rows count downwards as negative y.
        const Coord off = isPlaced || world ? Coord{0, 0} : Coord{-0.5, 0.5};
        const auto at = [&](double column, double row) {
            // World files place the centre of the first pixel, while columns and rows count from
            // its corner here, hence the 0.5. At (0.5, 0.5) just the fifth and sixth numbers
            // remain. The first two numbers are the step of a column in x and y, the next two the
            // step of a row.
            if (world)
                return Coord{(*world)[4] + (column - 0.5) * (*world)[0] + (row - 0.5) * (*world)[2],
                             (*world)[5] + (column - 0.5) * (*world)[1] + (row - 0.5) * (*world)[3]};
            const Coord p = isPlaced ? inMap(column, row) : Coord{column, -row};
            return Coord{p.x + off.x, p.y + off.y};
        };
        std::string result;
        Box2 box;
        // Samples 17 points on each side, because control points and RPC can bend the sides, and
        // the corners alone would miss where they bulge.
        for (int i = 0; i <= 16; ++i) {
            const double x = columns * i / 16.0, y = rows * i / 16.0;
            for (const Coord p : {at(x, 0), at(x, rows), at(0, y), at(columns, y)}) box.add(p);
        }
        const Box2 extent = shown.extent();
        // Whole cells are shown, so the extents may differ by one.
        const double nearX = 1.01 * shown.cellWidth, nearY = 1.01 * shown.cellHeight;
        // Negated as a whole, so that a NaN in a bound counts as a difference, too.
        if (!(std::abs(box.xMin - extent.xMin) < nearX && std::abs(box.xMax - extent.xMax) < nearX &&
              std::abs(box.yMin - extent.yMin) < nearY && std::abs(box.yMax - extent.yMax) < nearY)) {
            result = "it lies in";
            for (const double n : {box.xMin, box.yMin, box.xMax, box.yMax}) result += " " + numberText(n);
            result += " and not in";
            for (const double n : {extent.xMin, extent.yMin, extent.xMax, extent.yMax}) result += " " + numberText(n);
        }
        std::vector<uint8_t> pixels(static_cast<size_t>(columns) * static_cast<size_t>(rows)), valid(pixels.size());
        GDALRasterBand& band = *there->GetRasterBand(1);
        EXPECT_EQ(band.RasterIO(GF_Read, 0, 0, columns, rows, pixels.data(), columns, rows, GDT_Byte, 0, 0), CE_None);
        EXPECT_EQ(
            band.GetMaskBand()->RasterIO(GF_Read, 0, 0, columns, rows, valid.data(), columns, rows, GDT_Byte, 0, 0),
            CE_None);
        const Ref<IPixelBlock> block = read(raster, 0, 0, shown.columns, shown.rows);
        const auto ours = planeOf(block.get(), 0).as<uint8_t>();
        int wrong = 0, seen = 0;
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column) {
                const auto i = static_cast<size_t>(row * columns + column);
                // Whether the pixel at (x, y) has the value of pixel i, where two NoData pixels
                // are alike. Outside of the image it is false, which leaves out the pixels next to
                // the border.
                const auto isSame = [&](int x, int y) {
                    if (x < 0 || y < 0 || x >= columns || y >= rows) return false;
                    const auto k = static_cast<size_t>(y * columns + x);
                    return !valid[i] == !valid[k] && (!valid[i] || pixels[i] == pixels[k]);
                };
                // Compares only inside of the squares, where a difference of a cell doesn't matter.
                if (!isSame(column - 2, row - 2) || !isSame(column + 2, row + 2) || !isSame(column - 2, row + 2) ||
                    !isSame(column + 2, row - 2))
                    continue;
                const Coord cell = shown.cellsAt(at(column + 0.5, row + 0.5));
                const auto x = static_cast<int32_t>(std::floor(cell.x)), y = static_cast<int32_t>(std::floor(cell.y));
                ++seen;
                // A pixel that falls outside of the raster is wrong, not skipped. Values count
                // only where GDAL sees a valid pixel, since what lies under NoData has no meaning.
                if (!(cell.x >= 0 && cell.y >= 0 && x < ours.width && y < ours.height)) ++wrong;
                else if (ours.isValid(x, y) != (valid[i] != 0)) ++wrong;
                else wrong += valid[i] && ours.at(x, y) != pixels[i];
            }
        if (way) GDALDestroyGenImgProjTransformer(way);
        // An image of 80 x 64 pixels gives 1280 comparisons: the inner 4 x 4 pixels of 80 squares.
        // With fewer than 500 hardly anything was compared, so that counts as a difference even if
        // nothing was wrong.
        if (wrong > 0 || seen < 500)
            result += (result.empty() ? "" : ", ") + std::to_string(wrong) + " of " + std::to_string(seen) +
                      " pixels are others";
        return result;
    }

    using Place = std::function<void(GDALDataset&)>;
    // Takes the numbers in GDAL's order: x of the corner, x per column, x per row, then the same
    // for y. The lambda keeps its own copy, as it is called long after this function has returned.
    static Place six(std::array<double, 6> t) {
        return [t](GDALDataset& made) mutable {
            OGRSpatialReference utm;
            utm.importFromEPSG(32633);
            made.SetGeoTransform(t.data());
            made.SetSpatialRef(&utm);
        };
    }
    // In `tilted` a column steps by (8, 6) and a row by (6, -8): both are 10 long and at right
    // angles, so the cells are square but turned. In `south-up` the rows go north.
    const std::vector<std::pair<const char*, Place>> places{
        {"nowhere", [](GDALDataset&) {}},
        {"north-up", six({left, 10, 0, top, 0, -10})},
        {"tilted", six({left, 8, 6, top, 6, -8})},
        {"south-up", six({left, 10, 0, top, 0, 10})},
        {"control points",
         [](GDALDataset& made) {
             std::vector<GDAL_GCP> points(9);
             GDALInitGCPs(9, points.data());
             for (int i = 0; i < 9; ++i) {
                 // The points lie at columns 0, 40 and 80 and rows 0, 32 and 64. The products
                 // below bend the grid, so that no affine transformation fits it: at column 80,
                 // row 64 they add 0.005 * 80 * 64 = 25.6 to x and 0.005 * 80 * 80 = 32 to y.
                 const double column = i % 3 * 40, row = i / 3 * 32;
                 points[i].dfGCPPixel = column;
                 points[i].dfGCPLine = row;
                 points[i].dfGCPX = left + 10 * column + 2 * row + 0.005 * column * row;
                 points[i].dfGCPY = top + column - 10 * row + 0.005 * column * column;
             }
             OGRSpatialReference utm;
             utm.importFromEPSG(32633);
             made.SetGCPs(9, points.data(), &utm);
             GDALDeinitGCPs(9, points.data());
         }},
        {"RPC",
         [](GDALDataset& made) {
             const std::pair<const char*, const char*> model[]{
                 {"LINE_OFF", "32"},       {"SAMP_OFF", "40"},     {"LAT_OFF", "49.6"},  {"LONG_OFF", "15"},
                 {"HEIGHT_OFF", "300"},    {"LINE_SCALE", "32"},   {"SAMP_SCALE", "40"}, {"LAT_SCALE", "0.003"},
                 {"LONG_SCALE", "0.0055"}, {"HEIGHT_SCALE", "500"}};
             for (const auto& [name, value] : model) made.SetMetadataItem(name, value, "RPC");
             const double lists[][6]{
                 {0, 0, -1, 0.05, 0.02}, {1, 0, 0, 0.01}, {0, 1, 0.1, 0.1, 0, 0.01}, {1, 0, 0, 0.01}};
             const char* const names[]{"LINE_NUM_COEFF", "LINE_DEN_COEFF", "SAMP_NUM_COEFF", "SAMP_DEN_COEFF"};
             for (int list = 0; list < 4; ++list) {
                 std::string numbers;
                 for (int i = 0; i < 20; ++i) numbers += numberText(i < 6 ? lists[list][i] : 0) + " ";
                 made.SetMetadataItem(names[list], numbers.c_str(), "RPC");
             }
         }},
    };

    // An image that was aligned by control points is warped again from its pixels, not from its place in the map.
    static bool isFitted(const std::string& place) { return place == "control points"; }

    const Ref<IRasterGeometryProc3> proc = create<IRasterGeometryProc3>(classes::RasterGeometryProc);
    static double cell(IRaster* raster) { return gridOf(raster).cellWidth; }
    using Edit = std::pair<const char*, std::function<void(IRaster*)>>;
    const Edit shift{"shifted", [this](IRaster*r) { check(proc->Shift(7 * cell(r), -3 * cell(r), r)); }},
        turn{"turned", [this](IRaster*r) { check(proc->Rotate(nullptr, 30, r)); }},
        quarter{"turned by a quarter", [this](IRaster*r) { check(proc->Rotate(nullptr, 90, r)); }},
        flip{"flipped", [this](IRaster*r) { check(proc->Flip(r)); }},
        mirror{"mirrored", [this](IRaster*r) { check(proc->Mirror(r)); }},
        twice{"doubled", [this](IRaster*r) { check(proc->Rescale(2, 2, r)); }},
        links{"aligned",
              [this](IRaster*r) {
                  const Box2 box = gridOf(r).extent();
                  // All three corners move by the same offset, that of `shift`, so the first-order
                  // warp through them amounts to a shift that is expressed by control points.
                  const Coord by{7 * cell(r), -3 * cell(r)};
                  const auto from = create<IPointCollection>(classes::Multipoint),
                             to = create<IPointCollection>(classes::Multipoint);
                  for (const Coord p : {Coord{box.xMin, box.yMin}, {box.xMin, box.yMax}, {box.xMax, box.yMax}}) {
                      const WKSPoint source{p.x, p.y}, target{p.x + by.x, p.y + by.y};
                      check(from->AddPoints(1, &source));
                      check(to->AddPoints(1, &target));
                  }
                  check(proc->Warp(from.get(), to.get(), 1, r));
              }},
        // The same as GDAL computes it from control points: nine of them determine the second order.
        bent{"bent",
             [this](IRaster*r) {
                 const Box2 box = gridOf(r).extent();
                 const auto from = create<IPointCollection>(classes::Multipoint),
                            to = create<IPointCollection>(classes::Multipoint);
                 for (int i = 0; i < 9; ++i) {
                     // x and y are 0, 0.5 or 1. The offsets grow with x * y and x * x, so the
                     // lower left corner stays, the lower right one moves up by 3 cells, and the
                     // upper right one by 4 to the right and 3 up.
                     const double x = i % 3 / 2.0, y = i / 3 / 2.0;
                     const WKSPoint source{box.xMin + x * box.width(), box.yMin + y * box.height()},
                         target{source.x + 4 * cell(r) * x * y, source.y + 3 * cell(r) * x * x};
                     check(from->AddPoints(1, &source));
                     check(to->AddPoints(1, &target));
                 }
                 check(proc->Warp(from.get(), to.get(), 2, r));
             }},
        none{"left", [](IRaster*) {}};
    // Copies the edits above, so it must stay declared after them: members are initialized in the
    // order of their declaration. `links` and `bent` only come first in a pair, which is why the
    // tests look at `first` alone to skip them.
    const std::vector<std::pair<Edit, Edit>> edits{
        {none, none}, {flip, none},  {flip, mirror},  {shift, turn}, {twice, flip}, {quarter, shift}, {mirror, twice},
        {turn, turn}, {links, none}, {links, mirror}, {shift, none}, {bent, none},  {bent, turn}};
};

TEST_F(KeptPlaceTest, ForEverybodyOnEveryRoad) {
    const std::pair<const char*, const char*> containers[]{
        {"s.tif", "TIFF"}, {"s.img", "IMAGINE Image"}, {"s.png", "PNG"},  {"s.dat", "ENVI"},
        {"s.bsq", "BSQ"},  {"s.crf", "CRF"},           {"s.ntf", "NITF"}, {"c.tif", "COG"}};
    size_t turn = 0;
    for (const auto& [where, place] : places)
        for (const auto& [first, second] : edits) {
            // Counted before a pair is skipped, so skipping doesn't change the formats of the
            // others. The two numbers differ by 3 modulo 8 and so name different formats: the
            // first round takes 1 and 4, IMAGINE Image and BSQ.
            ++turn;
            if (isFitted(where) && first.first == bent.first) continue;
            SCOPED_TRACE(std::string(where) + ", " + first.first + " and " + second.first);
            image("a.tif", place);
            {
                const Ref<IRaster> raster = full(open("a.tif"));
                first.second(raster.get());
                second.second(raster.get());
                Ref<IDataset> saved;
                // `this->` is needed, since the loop's `place` hides the folder of the fixture.
                check(raster.query<ISaveAs>()->SaveAs(Bstr("u.tif"), this->place.get(), Bstr("TIFF"), saved.out()));
                EXPECT_EQ(difference(raster, path("u.tif")), "") << "saved before anything is stored";
                check(saved->Delete());
                ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
            }
            const Ref<IRasterDataset> stored = open("a.tif");
            const Ref<IRaster> raster = full(stored);
            for (const size_t container : {turn % 8, (turn + 3) % 8}) {  // each format in its turn
                const auto& [file, format] = containers[container];
                SCOPED_TRACE(format);
                Ref<IDataset> saved;
                const auto save = [&] {
                    check(raster.query<ISaveAs>()->SaveAs(Bstr(file), this->place.get(), Bstr(format), saved.out()));
                };
                try {
                    save();
                } catch (const Failure& failure) {
                    EXPECT_NE(failure.text().find("only supports writing 4 GCPs"), std::string::npos) << failure.text();
                    continue;
                }
                // Checked twice: the file as GDAL sees it against the raster that was saved, then
                // against the same file as this library opens it. The first alone would miss a
                // place that is applied twice in reading.
                EXPECT_EQ(difference(raster, path(file)), "");
                EXPECT_EQ(difference(full(saved.query<IRasterDataset>()), path(file)), "") << "as we read it again";
                check(saved->Delete());
            }
            {
                SCOPED_TRACE("copied as it is, though nobody may write into it");
                // The other user below has to create s.tif in this folder, which needs write
                // permission for everybody, while a.tif itself can only be read.
                std::filesystem::permissions(path(""), std::filesystem::perms::all);
                std::filesystem::permissions(path("a.tif"), std::filesystem::perms{0444});
                Ref<IDataset> copy;
                const uid_t user = ::geteuid();
                ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root could write read-only files, too
                const HRESULT copied = stored.query<IDataset>()->Copy(Bstr("s.tif"), this->place.get(), copy.out());
                // Goes back to the first user before the result is checked, as a failed ASSERT
                // leaves the test and would keep the rest of the process under the other user.
                ASSERT_EQ(::seteuid(user), 0);
                ASSERT_EQ(copied, S_OK);
                EXPECT_EQ(difference(raster, path("s.tif")), "");
                EXPECT_EQ(difference(full(copy.query<IRasterDataset>()), path("s.tif")), "") << "as we read it again";
                check(copy->Delete());
            }
            check(stored.query<IDataset>()->Delete());
        }
}

// An image without a georeference gets one that all programs read, whatever its format supports.
TEST_F(KeptPlaceTest, ForEverybodyInPlace) {
    for (const char* const driver : {"GTiff", "HFA", "PNG", "ENVI", "EHdr", "NITF"})
        for (const auto& [first, second] : edits) {
            // Control points stay in our companion, so that the alignment can be undone.
            if (first.first == links.first || first.first == bent.first) continue;
            SCOPED_TRACE(std::string(driver) + ", " + first.first + " and " + second.first);
            image("a.tif", [](GDALDataset&) {});
            const std::string name = "b.dat";
            copyByGdal("a.tif", name, driver);
            const Ref<IRaster> raster = full(open(name.c_str()));
            first.second(raster.get());
            second.second(raster.get());
            ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
            EXPECT_EQ(difference(raster, path(name)), "");
            EXPECT_EQ(difference(full(open(name.c_str())), path(name)), "") << "as we read it again";
            check(open(name.c_str()).query<IDataset>()->Delete());
            check(open("a.tif").query<IDataset>()->Delete());
        }
}

// A world file says the same as our companion, and changes nothing for us.
TEST_F(KeptPlaceTest, ForEverybodyInWorldFiles) {
    size_t turn = 0;
    for (const auto& [where, place] : places)
        for (const auto& [first, second] : edits) {
            // There are 13 edits for each place, an odd number, so a pair that gets GTiff with one
            // place gets PNG with the next.
            const char* const driver = ++turn % 2 ? "GTiff" : "PNG";
            if (isFitted(where) && first.first == bent.first) continue;
            SCOPED_TRACE(std::string(driver) + ", " + where + ", " + first.first + " and " + second.first);
            image("a.tif", place);
            const std::string name = std::string(driver) == "PNG" ? "b.png" : "b.tif";
            copyByGdal("a.tif", name, driver);
            {
                const Ref<IRaster> raster = full(open(name.c_str()));
                first.second(raster.get());
                second.second(raster.get());
                ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
            }
            const Ref<IRasterDataset> dataset = open(name.c_str());
            const GridGeometry before = gridOf(full(dataset).get());
            // Six numbers can only express an affine place; where no world file was written, there
            // is nothing to compare.
            if (dataset.query<IWorldFileExport>()->Write() == S_OK) {
                std::array<double, 6> lines;
                std::ifstream file(path(std::string(driver) == "PNG" ? "b.pgw" : "b.tfw"));
                for (double& line : lines) file >> line;
                // Opened again beside the new world file; the corner may move by no more than a
                // hundredth of a cell.
                const Ref<IRaster> after = full(open(name.c_str()));
                EXPECT_NEAR(gridOf(after.get()).left, before.left, 0.01 * before.cellWidth);
                EXPECT_NEAR(gridOf(after.get()).top, before.top, 0.01 * before.cellWidth);
                // The six lines take the place of GDAL's georeference here, so this tests the
                // world file by itself.
                EXPECT_EQ(difference(after, path(name), lines), "");
            }
            check(dataset.query<IDataset>()->Delete());
            check(open("a.tif").query<IDataset>()->Delete());
        }
}

// A scan is placed roughly, a world file is written for others, and then the place is corrected.
TEST_F(KeptPlaceTest, AfterAWorldFileWasWrittenInBetween) {
    image("a.tif", [](GDALDataset&) {});
    const Ref<IRasterDataset> dataset = open("a.tif");
    const auto schema = dataset.query<IGeoDatasetSchemaEdit2>();
    const auto referenceOf = [](int code) { return newReference(SpatialReference::fromCode(code)); };
    // Pixel (0, 0) is the centre of the first pixel and goes to (left, top), so the corner of the
    // image lies half a cell of 10 away, at (left - 5, top + 5).
    check(schema->AlterGeodataXform(affineXform({10, 0, left, 0, 10, top}, referenceOf(32633).get()).get()));
    Ref<IRasterBand> band;  // pixels that aren't flushed yet
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), newPixelBlock({1, 4, 4, PT_U8}).get()));
    ASSERT_EQ(dataset.query<IWorldFileExport>()->Write(), S_OK);
    // Works on map coordinates: the place from above stays and moves by 500 in x, while the
    // reference becomes the one given here.
    check(schema->AlterGeodataXform(affineXform({1, 0, 500, 0, 1, 0}, referenceOf(32634).get()).get()));
    for (const Ref<IRasterDataset>& shown : {dataset, open("a.tif")}) {
        Ref<IEnvelope> extent;
        check(shown.query<IGeoDataset>()->get_Extent(extent.out()));
        EXPECT_NEAR(boxOf(extent.get()).xMin, left - 5 + 500, 0.01);
        EXPECT_NEAR(boxOf(extent.get()).yMax, top + 5, 0.01);
        Ref<ISpatialReference> reference;
        check(shown.query<IGeoDataset>()->get_SpatialReference(reference.out()));
        EXPECT_EQ(systemOf(reference.get()).code(), 32634);
    }
}

// A caller that has the raster open sees all pixels in one consistent place: the old one or the new one.
TEST_F(KeptPlaceTest, ForThoseWhoHaveItOpen) {
    const auto pixelsOf = [](const Ref<IRaster>& raster) {
        const GridGeometry grid = gridOf(raster.get());
        const Ref<IPixelBlock> block = read(raster, 0, 0, grid.columns, grid.rows);
        const auto pixels = planeOf(block.get(), 0).as<uint8_t>();
        std::vector<int> all;
        for (int i = 0; i < pixels.width * pixels.height; ++i) {
            const int x = i % pixels.width, y = i / pixels.width;
            // -1 stands for NoData and can't be mistaken for a byte.
            all.push_back(pixels.isValid(x, y) ? pixels.at(x, y) : -1);
        }
        return all;
    };
    for (const auto& [where, place] : places)
        for (const auto& [first, second] : edits) {
            if (isFitted(where) && first.first == bent.first) continue;
            SCOPED_TRACE(std::string(where) + ", " + first.first + " and " + second.first);
            image("a.tif", place);
            // Opened before the change, but its pixels are read only after it. Those in `seen`
            // come from an opening of their own, so that reading them early can't hide a mix of
            // old grid and new pixels here.
            const Ref<IRaster> raster = full(open("a.tif"));
            const GridGeometry before = gridOf(raster.get());
            const std::vector<int> seen = pixelsOf(full(open("a.tif")));
            {
                const Ref<IRaster> other = full(open("a.tif"));
                first.second(other.get());
                second.second(other.get());
                ASSERT_EQ(proc->StoreGeoreference(other.get()), S_OK);
            }
            // The grid tells which state the raster shows. With the old one the pixels must be
            // those from before the change; with a new one they must lie where GDAL now finds them
            // in the file.
            if (gridOf(raster.get()) == before) EXPECT_TRUE(pixelsOf(raster) == seen);
            else EXPECT_EQ(difference(raster, path("a.tif")), "");
            check(open("a.tif").query<IDataset>()->Delete());
        }
}

// Some formats compute statistics of the pixels that they copy, and GDAL would store them beside the source.
TEST_F(KeptPlaceTest, CopiesLeaveTheirSourceAsItIs) {
    image("a.tif", six({left, 10, 0, top, 0, -10}));
    {
        const Ref<IRaster> raster = full(open("a.tif"));
        ASSERT_EQ(proc->Shift(70, 30, raster.get()), S_OK);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    }
    const auto companion = [&] {
        std::ifstream file(path("a.tif.aux.xml"));
        return std::string{std::istreambuf_iterator<char>(file), {}};
    };
    const std::string before = companion();
    // A missing companion reads as an empty text, which would equal itself in the comparisons
    // below, so this makes sure that the stored shift is really there.
    EXPECT_NE(before.find("GeodataXform"), std::string::npos);
    for (const auto& [file, format] : {std::pair("s.rst", "RST"), {"s.asc", ""}, {"s.png", "PNG"}}) {
        Ref<IDataset> saved;
        check(full(open("a.tif")).query<ISaveAs>()->SaveAs(Bstr(file), place.get(), Bstr(format), saved.out()));
        EXPECT_EQ(companion(), before) << format;
    }
    // The format refuses this rotation, but only after it has computed statistics.
    image("t.tif", six({left, 8, 6, top, 6, -8}));
    {
        const Ref<IRaster> raster = full(open("t.tif"));
        ASSERT_EQ(proc->Shift(70, 30, raster.get()), S_OK);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    }
    Ref<IDataset> saved;
    EXPECT_TRUE(
        failed(full(open("t.tif")).query<ISaveAs>()->SaveAs(Bstr("t.rst"), place.get(), Bstr("RST"), saved.out())));
    // The first corner is the westernmost point of this tilted image, so its left side was `left`
    // and became left + 70. Falling back to `left` would mean that the failed save had lost the
    // shift.
    EXPECT_GT(gridOf(full(open("t.tif")).get()).left, left + 69);
}

// Other programs drop the parts of the companion that they don't know, set a reference, and correct the georeference.
TEST_F(KeptPlaceTest, OtherProgramsChangeAFileThatWasMoved) {
    // 70 columns add (700, 60) and 60 rows downwards add (50, -600), so the last point lies (750,
    // -540) from the first. The four pairs thus fit a first-order warp exactly.
    const std::vector<Coord> pixels{{0, 0}, {70, 0}, {0, -60}, {70, -60}},
        map{{left, top}, {left + 700, top + 60}, {left + 50, top - 600}, {left + 750, top - 540}};
    const auto file = [&](unsigned access, const std::function<void(GDALDataset&)>& work) {
        // GDAL writes what was changed when `other` is destroyed at the end of this function,
        // before our side opens the file again.
        const std::unique_ptr<GDALDataset> other(GDALDataset::Open(path("a.tif").c_str(), access));
        work(*other);
    };
    // Scripts write such files after reading an image without a georeference.
    const auto untold = [](GDALDataset& made) {
        std::array<double, 6> place{0, 1, 0, 0, 0, 1};
        made.SetGeoTransform(place.data());
    };
    const Place kinds[]{six({left, 10, 0, top, 0, -10}), [](GDALDataset&) {}, untold};
    for (const Place& kind : kinds) {
        // Told by the address in the array: only the first kind starts with a real place in the
        // map, and the other two are aligned by points.
        const bool isScan = &kind != kinds;
        SCOPED_TRACE(&kind - kinds);
        image("a.tif", kind);
        {
            const Ref<IRaster> raster = full(open("a.tif"));
            if (isScan) ASSERT_EQ(proc->Warp(newPoints(pixels).get(), newPoints(map).get(), 1, raster.get()), S_OK);
            else ASSERT_EQ(proc->Shift(70, 30, raster.get()), S_OK);
            ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
        }
        const GridGeometry moved = gridOf(full(open("a.tif")).get());
        // Opened only for reading, but GDAL keeps the statistics in the .aux.xml file and rewrites
        // it for them.
        file(GDAL_OF_READONLY, [](GDALDataset& other) {
            double numbers[4];
            other.GetRasterBand(1)->ComputeStatistics(FALSE, &numbers[0], &numbers[1], &numbers[2], &numbers[3],
                                                      nullptr, nullptr);
        });
        EXPECT_EQ(gridOf(full(open("a.tif")).get()), moved);
        file(GDAL_OF_UPDATE, [](GDALDataset& other) {
            OGRSpatialReference reference;
            reference.importFromEPSG(25832);
            other.SetSpatialRef(&reference);
        });
        Ref<ISpatialReference> reference;
        check(full(open("a.tif")).query<IRasterProps>()->get_SpatialReference(reference.out()));
        if (isScan) {
            EXPECT_EQ(systemOf(reference.get()).code(), 25832);
        }
        EXPECT_EQ(gridOf(full(open("a.tif")).get()), moved);
        file(GDAL_OF_UPDATE, [](GDALDataset& other) {
            std::array<double, 6> place{left + 100, 10, 0, top, 0, -10};
            other.SetGeoTransform(place.data());
        });
        // The new place counts by itself: the earlier shift of 70 isn't added to it, which would
        // give left + 170.
        EXPECT_EQ(gridOf(full(open("a.tif")).get()), (GridGeometry{left + 100, top, 10, 10, width, height}));
        check(open("a.tif").query<IDataset>()->Delete());
    }
}

}  // namespace
}  // namespace vexa
