/*
 * Checks registration against images painted from a synthetic landscape, so that the true place of
 * every pixel is known. A test typically writes a raster with a false claimed place, registers it
 * by matching or by a link file, opens the file again and compares where SensorView puts some
 * pixels with the truth. Reopening matters, because the result is stored in the dataset and not in
 * the objects at hand. The later tests call the neighbouring operations for tie points, patches
 * and corners. The fixture's map reference is shared by the image writer and the tests, so it must
 * be set before images are written.
 */
#include "platform/com/attach.h"
#include "platform/core/file.h"
#include "platform/function_rasters/function_template.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/sensor_view.h"
#include "registration/base/test_photos.h"
#include "registration/pairs/links.h"
#include "registration/pairs/operations.h"
#include "xform/control_points.h"

#include <functional>
#include <gdal_alg.h>

namespace vexa {
namespace {

const Attached attached;

// Gives the tests a folder for their files and a writer of images. The painted ground depends on
// `truth` alone and the georeference on `claimed` alone, which is how an image can lie about its
// place.
class Registering : public TestFolder {
protected:
    SpatialReference map_ = testMap();  // that images claim to lie in

    // Writes an image whose pixels truly lie where `truth` says. It claims to lie in another grid, or nowhere.
    Ref<IRasterDataset> write(const char* name, int32_t columns, int32_t rows,
                              const std::function<Coord(Coord pixel)>& truth, const GridGeometry* claimed,
                              double gain = 200, double water = -1, double bright = INFINITY) {
        const OwnedPlane pixels(columns, rows, PT_U16);
        // Marks all pixels as valid, in agreement with `hasHoles = false` below.
        pixels.plane().mask.fill(0, pixels.plane().size(), true);
        const auto view = pixels.plane().as<uint16_t>();
        for (int32_t row = 0; row < rows; ++row)
            for (int32_t column = 0; column < columns; ++column) {
                const Coord place = truth({double(column), double(row)});
                // Rises from 0 to 1 over three units east of `water`: 1.5 units past it gives 0.5.
                // With the default of -1, places at large eastings are all land.
                const double land = std::clamp((place.x - water) / 3, 0.0, 1.0);  // a beach between both
                // The 0.5 makes the cast round. On land a colour of 0.6 with gain 200 gives 140.5,
                // stored as 140; open water gives 40.
                const double value = 20.5 + gain * (0.1 + land * (TestBlock::colourAt({place.x, place.y, 0}, 0) - 0.1));
                // From `bright` on, values are 250 times as large: 140.5 becomes 35125. That needs
                // 16 bits, and it makes a jump in brightness that matching has to cope with.
                view.at(column, row) = static_cast<uint16_t>(place.x < bright ? value : 250 * value);
            }
        NewRaster about{.columns = columns, .rows = rows, .type = PT_U16, .hasHoles = false};
        // With no claimed grid the file gets neither transform nor reference, like a plain scan.
        if (claimed) {
            about.transform = transformOf(*claimed);
            about.reference = map_;
        }
        RasterWriter writer(path(name), formatNamed("TIFF"), about, true);
        writer.write(0, 0, {&pixels.plane(), 1});
        // The file has to be finished before the dataset opens it.
        writer.finish();
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path(name))));
        return dataset;
    }
    // The tests call this for each registration, so that the raster is made from the dataset as it
    // was last opened.
    static Ref<IRaster> full(const Ref<IRasterDataset>& dataset) {
        Ref<IRaster> raster;
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        return raster;
    }
};

TEST_F(Registering, AnImageTakesItsPlaceFromAnother) {
    const double east = TestBlock::east, north = TestBlock::north;
    // 0.25 units a cell against the image's 0.3, so the two images never share a pixel grid.
    const GridGeometry grid{east - 120, north + 100, 0.25, 0.25, 1000, 800};
    // A part of it comes from a sensor with more bits.
    const auto reference = write(
        "map.tif", grid.columns, grid.rows, [&](Coord p) { return grid.centreOf(int64_t(p.x), int64_t(p.y)); }, &grid,
        200, -1, east + 100);
    // No turn, a small one and one close to a right angle. Each pass writes the image again, so no
    // earlier result carries over.
    for (const double degrees : {0.0, 14.0, -80.0}) {
        SCOPED_TRACE(degrees);
        // Both factors already contain the cell size of 0.3, so the rotation below turns pixels
        // straight into map units.
        const double turn = degrees * 3.14159265358979 / 180, c = 0.3 * std::cos(turn), s = 0.3 * std::sin(turn);
        const auto truth = [&](Coord p) {
            // Counts from pixel (250, 200), the middle. Rows grow downwards and northings upwards,
            // hence the reversed y.
            const double x = p.x - 250, y = 200 - p.y;
            return Coord{east + 10.07 + c * x - s * y, north - 8.03 + s * x + c * y};
        };
        // The claim puts the middle near east + 21 and north - 17, while the truth is east + 10.07
        // and north - 8.03. Matching has to bridge about 11 and 9 units, and the turn as well.
        const GridGeometry claimed{east - 75 + 21, north + 60 - 17, 0.3, 0.3, 500, 400};
        const auto image = write("image.tif", 500, 400, truth, &claimed, 110);
        const Job job({}, newPropertySet(), nullptr);
        // An empty remark means that enough details matched. No link file is given, so the links
        // come from comparing the images.
        EXPECT_EQ(registerRaster(job, full(image), full(reference), {"", 1, "", path("residuals.txt")}), "");

        // A new dataset object sees only what was stored in the file.
        const auto again = create<IRasterDataset>(classes::RasterDataset);
        check(again->OpenFromFile(Bstr(path("image.tif"))));
        // Three corners and the middle, so that a wrong turn or scale shows as well as a wrong
        // shift.
        std::vector<WKSPointZ> corners{{5, 5, 0}, {494, 5, 0}, {494, 394, 0}, {250, 200, 0}}, places = corners;
        SensorView(again.get(), testMap()).toMap(places);
        for (size_t i = 0; i < corners.size(); ++i) {
            const Coord there = truth({corners[i].x, corners[i].y});
            // Divided by the cell size, the error counts in pixels: 0.05 of them is 0.015 map
            // units.
            EXPECT_LT(std::hypot(places[i].x - there.x, places[i].y - there.y) / 0.3, 0.05);
        }
        // The image is back where it was.
        registerRaster(job, full(again), nullptr, {"reset", 1, "", ""});
        // "reset" in small letters works as well, since modes are compared without regard to case.
        // No reference is needed for it.
        check(again->OpenFromFile(Bstr(path("image.tif"))));
        places = corners;
        SensorView(again.get(), testMap()).toMap(places);
        // The claimed place is wanted here, not the true one.
        EXPECT_NEAR(places[3].x, claimed.centreOf(250, 200).x, 1e-6);
    }
}

// The only piece that is compared in detail shows the sea.
TEST_F(Registering, AnImageTakesItsPlaceWithoutDetailsToo) {
    // The image spans east - 75 to east + 75 and the beach starts at east + 30, so its middle is
    // all water.
    const double east = TestBlock::east, north = TestBlock::north, beach = east + 30;
    const GridGeometry grid{east - 120, north + 100, 0.25, 0.25, 1000, 800};
    const auto truth = [&](Coord p) { return Coord{east - 75 + 0.3 * p.x, north + 60 - 0.3 * p.y}; };
    const auto reference = write(
        "map.tif", grid.columns, grid.rows, [&](Coord p) { return grid.centreOf(int64_t(p.x), int64_t(p.y)); }, &grid,
        200, beach);
    const GridGeometry claimed{east - 75 + 21, north + 60 - 17, 0.3, 0.3, 500, 400};
    const auto image = write("image.tif", 500, 400, truth, &claimed, 110, beach);
    // Mode 0 limits the detailed comparison to one block, here of size 130.
    const Job job({.generationMode = 0, .sampleBlockSize = 130}, newPropertySet(), nullptr);
    // The raster is registered in spite of the remark, which only asks the user to look.
    EXPECT_TRUE(registerRaster(job, full(image), full(reference), {"", 1, "", ""}).starts_with("Few details match"));
    check(image->OpenFromFile(Bstr(path("image.tif"))));
    for (const Coord pixel : {Coord{5, 5}, {494, 5}, {494, 394}, {5, 394}}) {
        std::vector<WKSPointZ> place{{pixel.x, pixel.y, 0}};
        SensorView(image.get(), testMap()).toMap(place);
        // Two pixels are allowed here, against 0.05 where details match.
        EXPECT_LT(std::hypot(place[0].x - truth(pixel).x, place[0].y - truth(pixel).y) / 0.3, 2);
    }
}

// Sheets of one map series match in many details, but only along their margins.
TEST_F(Registering, AnotherMapSheetWithTheSameFrameIsDoubted) {
    const GridGeometry grid{TestBlock::east - 120, TestBlock::north + 100, 0.25, 0.25, 600, 600};
    // Paints a sheet whose outer 60 pixels show the same ground each time, while the inner part
    // shows ground `awayFromFrame` units further east.
    const auto sheet = [&](const char* name, double awayFromFrame) {
        const auto truth = [&](Coord p) {
            // The smallest distance to an edge decides: pixel (59, 300) belongs to the frame, (60,
            // 300) no longer does.
            const bool isInFrame = std::min({p.x, p.y, 599 - p.x, 599 - p.y}) < 60;
            const Coord place = grid.centreOf(int64_t(p.x), int64_t(p.y));
            return Coord{place.x + (isInFrame ? 0 : awayFromFrame), place.y};
        };
        return full(write(name, 600, 600, truth, &grid));
    };
    const Job job({}, newPropertySet(), nullptr);
    const auto reference = sheet("map.tif", 0);
    // The control case: with the inside equal too, the same frame raises no doubt.
    EXPECT_EQ(registerRaster(job, sheet("same.tif", 0), reference, {"", 1, "", ""}), "");
    // 300 units exceed the sheet's width of 150, so the insides have no ground in common.
    EXPECT_TRUE(
        registerRaster(job, sheet("other.tif", 300), reference, {"", 1, "", ""}).starts_with("Few details match"));
}

// On both sides of the date line the same ground has longitudes that differ by 360 degrees.
TEST_F(Registering, ImagesMeetAcrossTheDateLine) {
    // Must come before the images are written, because `write` stores this reference in them.
    map_ = SpatialReference::fromCode(4326);
    constexpr double cell = 1e-5;
    // The ground is painted in the block's own units, a quarter for each pixel, and has nothing to
    // do with the degrees claimed below.
    const auto truth = [](Coord p) { return Coord{TestBlock::east + p.x / 4, TestBlock::north - p.y / 4}; };
    // The reference crosses 180 degrees at column 300. The image claims to start on the other
    // side, at -180 - 160 cells.
    const GridGeometry grid{180 - 300 * cell, -17, cell, cell, 600, 500},
        claimed{-180 - 160 * cell, -17 - 90 * cell, cell, cell, 400, 300};
    // The image shows the reference's window from column 120 and row 80 on. Its true left edge is
    // 180 - 180 cells, so apart from the 360 degrees its claim is 20 cells off, and 10 cells in y.
    const auto reference = write("map.tif", 600, 500, truth, &grid), image = write(
                                                                         "image.tif", 400, 300,
                                                                         [&](Coord p) {
                                                                             return truth({p.x + 120, p.y + 80});
                                                                         },
                                                                         &claimed);
    registerRaster(Job({}, newPropertySet(), nullptr), full(image), full(reference), {"", 1, "", ""});
    check(image->OpenFromFile(Bstr(path("image.tif"))));
    std::vector<WKSPointZ> middle{{200, 150, 0}};
    SensorView(image.get(), map_).toMap(middle);
    // Pixel (200, 150) of the image is pixel (320, 230) of the reference, by the window's offset
    // of 120 and 80.
    const Coord there = grid.centreOf(320, 230);
    // The image has to stay on its own side of the date line, so the wanted longitude is the
    // reference's less 360.
    EXPECT_NEAR(middle[0].x, there.x - 360, 0.05 * cell);
    EXPECT_NEAR(middle[0].y, there.y, 0.05 * cell);
}

// The links of a file are fitted as GDAL fits them. With too few links for the order nothing changes.
TEST_F(Registering, LinksAreFittedAsOthersFitThem) {
    constexpr double east = 400000, north = 5000000;
    const GridGeometry grid{east, north, 2, 2, 500, 400};
    // Twenty points in five columns and four rows, which is more than the ten terms of a
    // third-order polynomial.
    std::vector<GDAL_GCP> gcps(20);
    GDALInitGCPs(static_cast<int>(gcps.size()), gcps.data());
    std::string text = "Link table\n";
    for (size_t i = 0; i < gcps.size(); ++i) {
        GDAL_GCP& gcp = gcps[i];
        gcp.dfGCPPixel = 50 + 97 * static_cast<double>(i % 5);
        gcp.dfGCPLine = 20 + 110 * static_cast<double>(i / 5);
        // The noise is at most a quarter unit and the same in each run. Because of it no order
        // fits exactly, so agreement with GDAL shows that the same least squares are solved.
        const double x = gcp.dfGCPPixel / 250 - 1, y = gcp.dfGCPLine / 200 - 1, noise = std::sin(double(i * i)) / 4;
        gcp.dfGCPX = east + 90 + 480 * x + 35 * y + 6 * x * x - 4 * x * y + 2 * y * y * y + noise;
        gcp.dfGCPY = north - 40 - 410 * y + 28 * x + 5 * y * y - 3 * x * x * x - noise;
        // A row holds a number, the start and the target. The start is the pixel's place in the
        // grid with cells of 2: column 244 becomes 400488.
        for (const double value : {double(i), grid.left + 2 * gcp.dfGCPPixel, grid.top - 2 * gcp.dfGCPLine, gcp.dfGCPX})
            text += numberText(value) + '\t';
        text += numberText(gcp.dfGCPY) + '\n';
    }
    replaceFile(path("links.txt"), text);
    const Job job({}, newPropertySet(), nullptr);
    // Zero turns the removal of wrong links off. GDAL fits all twenty, so a dropped link would
    // make the results differ.
    setProperty(job.parameters.get(), "MaximumRMS", 0.0);  // all of them count
    for (const int order : {1, 2, 3}) {
        // Written anew for each order, so that every fit starts from an image without an earlier
        // one.
        const auto image = write(
            "image.tif", 500, 400, [](Coord p) { return p; }, &grid);
        registerRaster(job, full(image), nullptr, {"", order, path("links.txt"), ""});
        const auto again = create<IRasterDataset>(classes::RasterDataset);
        check(again->OpenFromFile(Bstr(path("image.tif"))));
        const SensorView view(again.get(), testMap());
        // The same points are given to GDAL directly as pixels and lines, without the way through
        // the text file.
        void* const gdal = GDALCreateGCPTransformer(static_cast<int>(gcps.size()), gcps.data(), order, FALSE);
        for (double column = 0; column < 500; column += 83)
            for (double row = 0; row < 400; row += 79) {
                // GDAL counts from the corner of a pixel, while SensorView takes whole numbers as
                // centres. Hence the half pixel.
                double x = column + 0.5, y = row + 0.5, z = 0;
                int good = 0;
                GDALGCPTransform(gdal, FALSE, 1, &x, &y, &z, &good);
                std::vector<WKSPointZ> place{{column, row, 0}};
                view.toMap(place);
                EXPECT_LT(std::hypot(place[0].x - x, place[0].y - y), 1e-5) << order;
            }
        GDALDestroyGCPTransformer(gdal);
    }
    // GDALInitGCPs gave each point strings of its own, which have to be freed.
    for (GDAL_GCP& gcp : gcps) GDALDeinitGCPs(1, &gcp);

    // Cuts the table before the row that starts with 5. The rows 0 to 4 remain, but an order of 2
    // has six terms for each axis.
    replaceFile(path("links.txt"), text.substr(0, text.find("\n5\t") + 1));
    const auto image = write(
        "few.tif", 500, 400, [](Coord p) { return p; }, &grid);
    // The list of files is compared afterwards, so that a failed fit is seen to add none.
    const std::set<std::string> files = listing();
    EXPECT_THROW(registerRaster(job, full(image), nullptr, {"", 2, path("links.txt"), ""}), Failure);
    EXPECT_EQ(listing(), files);
}

// Two links are fitted exactly, also after an earlier fit.
TEST_F(Registering, TwoLinksAreObeyed) {
    const GridGeometry grid{400000, 5000000, 2, 2, 500, 400};
    const auto image = write(
        "image.tif", 500, 400, [](Coord p) { return p; }, &grid);
    // Writes the links as four columns, without the number and heading used above, and registers
    // the image by them. The dataset is reopened before, to start from the stored place, and
    // after, to show the new one.
    const auto fit = [&](const std::vector<std::pair<Coord, Coord>>& links, int32_t order = 1) {
        std::string text;
        for (const auto& [from, to] : links)
            text += numberText(from.x) + '\t' + numberText(from.y) + '\t' + numberText(to.x) + '\t' + numberText(to.y) +
                    '\n';
        replaceFile(path("links.txt"), text);
        check(image->OpenFromFile(Bstr(path("image.tif"))));
        registerRaster(Job({}, newPropertySet(), nullptr), full(image), nullptr, {"", order, path("links.txt"), ""});
        check(image->OpenFromFile(Bstr(path("image.tif"))));
    };
    // Fits are taken back one by one, until nothing is left to take back.
    const auto middle = [&] {
        // One pixel is enough to tell the states of the image apart.
        std::vector<WKSPointZ> place{{250, 200, 0}};
        SensorView(image.get(), testMap()).toMap(place);
        return Coord{place[0].x, place[0].y};
    };
    // Takes one step back and returns where the middle lies then.
    const auto reset = [&] {
        registerRaster(Job({}, newPropertySet(), nullptr), full(image), nullptr, {"RESET", 1, "", ""});
        check(image->OpenFromFile(Bstr(path("image.tif"))));
        return middle();
    };
    const Coord at{400000.5, 4999800.5}, first = middle();
    // A single link gives a shift, whatever order is asked for, so the middle must move by exactly
    // 7 and 9.
    fit({{at, {at.x + 7, at.y + 9}}});
    EXPECT_EQ(middle(), (Coord{first.x + 7, first.y + 9}));
    EXPECT_EQ(reset(), first);
    // Four links that do not agree exactly leave an earlier fit on the image, which the two links
    // then have to replace.
    fit({{at, {at.x + 30, at.y - 12}},
         {{at.x + 700, at.y}, {at.x + 731, at.y - 14}},
         {{at.x, at.y - 400}, {at.x + 28, at.y - 413}},
         {{at.x + 700, at.y - 400}, {at.x + 729, at.y - 415}}});
    // Their starts are places under the four-link fit, not the places that the file first claimed.
    const std::vector<std::pair<Coord, Coord>> two{{{400100.5, 4999700.5}, {400090.5, 4999705.5}},
                                                   {{400700.5, 4999400.5}, {400691.5, 4999402.5}}};
    // The pixel at a source now must lie at the link's target afterwards.
    std::vector<WKSPointZ> pixels;
    for (const auto& [from, to] : two) pixels.push_back({from.x, from.y, 0});
    // Has to happen before the next fit, while the view still shows the place that the links start
    // from.
    SensorView(image.get(), testMap()).toPixels(pixels);
    // The default order of 1 is passed, but two links turn it into a similarity, which passes
    // through both.
    fit(two);
    SensorView(image.get(), testMap()).toMap(pixels);
    for (size_t i = 0; i < 2; ++i)
        EXPECT_LT(std::hypot(pixels[i].x - two[i].second.x, pixels[i].y - two[i].second.y), 1e-5);
    // A shift leaves the rest of that fit as it is.
    const Coord fitted = middle(), moved{fitted.x + 5, fitted.y};
    // All three links say the same: 5 units east. With order -2 and a fit already there, only a
    // shift is added.
    fit({{fitted, moved}, {{fitted.x + 90, fitted.y}, {moved.x + 90, moved.y}}, {at, {at.x + 5, at.y}}}, -2);
    EXPECT_NEAR(middle().x, moved.x, 1e-6);
    // One reset removes the shift alone and leaves the two-link fit.
    EXPECT_EQ(reset(), fitted);

    // Links in a table lie in the map of that table.
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    // A path inside this database is what makes the registration read a table instead of a text
    // file.
    const auto home = newWorkspace(Database::open(path("links.gpkg"), Database::create));
    PointTable table(
        createRegistrationTable(RegistrationTable::tiePoints, home.get(), "Points", newReference(degrees).get()).get());
    // Two records form the link: point 1 as image 7 has it, and the same point under ID 0, which
    // is the ground. Both are stored in degrees, though the image lies in testMap().
    for (const auto& [id, place] : {std::pair(7, fitted), std::pair(0, moved)}) {
        const Coord at = Projection(testMap(), degrees).apply(place);
        table.insert({.image = id, .point = 1, .place = {at.x, at.y, 0}});
    }
    const Job ofImage({}, newPropertySet(), nullptr);
    // Without IMAGEID the path would be taken for a link file.
    setProperty(ofImage.parameters.get(), "IMAGEID", 7);
    registerRaster(ofImage, full(image), nullptr, {"", 1, path("links.gpkg/Points"), ""});
    check(image->OpenFromFile(Bstr(path("image.tif"))));
    // Looser than the shift above, because the places went to degrees and back.
    EXPECT_NEAR(middle().x, moved.x, 1e-5);
    // First the table's link is taken back, then the two-link fit. That one replaced the four-link
    // fit, so the next reset already reaches the first place, and the last finds nothing to do.
    EXPECT_EQ(reset(), fitted);
    EXPECT_EQ(reset(), first);
    EXPECT_EQ(reset(), first);

    // An image of a catalog is back in its map then, too.
    const auto city = catalogOfPhotos(path("City.qmd"), {path("image.tif")}, testMap());
    // Registers and then resets, with the item fetched again each time so that the second pass
    // sees what the first one stored. The links are those that the last call of `fit` wrote.
    for (const char* mode : {"", "RESET"}) {
        const auto item = CatalogImages(city.get())[0].dataset();
        registerRaster(Job({}, newPropertySet(), nullptr), full(item), nullptr, {mode, 1, path("links.txt"), ""});
    }
    EXPECT_TRUE(SensorView(CatalogImages(city.get())[0].dataset().get()).map().sameAs(testMap()));
}

// Links count the pixels of a scan until it has a place. A fit to any number of links can be taken back.
TEST_F(Registering, ScansArePlacedOnceAndGoBack) {
    // One link gives a shift, two a similarity and four a first-order fit, so each kind is placed
    // and taken back.
    for (const size_t count : {1, 2, 4}) {
        SCOPED_TRACE(count);
        // The previous round leaves this file behind, and with it the new scan would not be
        // without a map.
        removeFile(path("scan.prj"));
        const auto scan = write(
            "scan.tif", 500, 400, [](Coord p) { return p; }, nullptr);
        std::string text;
        for (size_t i = 0; i < count; ++i) {
            // The starts lie at x 10 or 460 and y -20 or -370: rows of a scan count downwards as
            // negative y. All targets are the starts plus the same offset, so each kind of fit
            // must give the same place.
            const double x = 10 + 450.0 * static_cast<double>(i % 2), y = -20 - 350.0 * static_cast<double>(i / 2);
            for (const double value : {x, y, 400000 + x, 5000000 + y}) text += numberText(value) + '\t';
            text.back() = '\n';
        }
        replaceFile(path("links.txt"), text);
        // Registers with the given mode and returns the x of the middle pixel as it is stored
        // afterwards.
        const auto done = [&](const char* mode) {
            registerRaster(Job({}, newPropertySet(), nullptr), full(scan), nullptr, {mode, 1, path("links.txt"), ""});
            check(scan->OpenFromFile(Bstr(path("scan.tif"))));
            std::vector<WKSPointZ> place{{250, 200, 0}};
            SensorView(scan.get(), {}).toMap(place);
            return place[0].x;
        };
        // Pixel 250 plus the offset of 400000.
        EXPECT_NEAR(done(""), 400250, 1e-3);
        // The links still count pixels, but the raster now lies in a map, so none of them begins
        // on it and the second try is refused.
        EXPECT_THROW(done(""), Failure);
        // Gives the placed scan a map, as somebody who knows it would.
        replaceFile(path("scan.prj"), testMap().prjText());
        // The pixel count is back, so the links would fit again.
        EXPECT_NEAR(done("RESET"), 250, 1e-3);
        EXPECT_TRUE(fileExists(path("scan.prj")));  // it will be true again
    }
}

TEST(Links, ThatStayKeepTheirHeights) {
    const auto from = create<IPointCollectionZ>(classes::Multipoint),
               to = create<IPointCollectionZ>(classes::Multipoint);
    // Twelve links in rows of four, 100 apart. All of them move by 3, except number 5 at (100,
    // 100), which misses by another 40.
    for (int i = 0; i < 12; ++i) {
        const double x = i % 4 * 100, y = i / 4 * 100, miss = i == 5 ? 40 : 0;
        // The heights count along with the index, so they later show which links stayed.
        const WKSPointZ source{x, y, 10.0 + i}, target{x + 3 + miss, y, 20.0 + i};
        check(from->AddPoints(1, &source));
        check(to->AddPoints(1, &target));
    }
    // First order with a limit of 1: the miss of 40 stands out clearly, while the other links
    // agree exactly.
    const auto removed = removeBlunders(Job({}, newPropertySet(), nullptr), from.query<IPointCollection>().get(),
                                        to.query<IPointCollection>().get(), 1, 1);
    // The result holds the starts of the removed links, here the one bad link.
    EXPECT_EQ(pointsOf(removed.get()), std::vector<Coord>({{100, 100}}));
    for (const auto& [list, first] : {std::pair(from, 10.0), std::pair(to, 20.0)}) {
        // Index 4 is unchanged, while index 5 now holds the former link 6. A height taken by the
        // new index instead of the old would be one too small.
        std::array<WKSPointZ, 11> left;
        ASSERT_EQ(list->QueryPoints(0, 11, left.data()), S_OK);
        EXPECT_EQ(left[4].z, first + 4);
        EXPECT_EQ(left[5].z, first + 6);
    }
}

// An image of other ground stays where it was, however much it looks like the reference.
TEST_F(Registering, AnImageOfSomethingElseStays) {
    const GridGeometry grid{TestBlock::east - 60, TestBlock::north + 50, 0.25, 0.25, 480, 400};
    const auto reference = write(
        "map.tif", 480, 400, [&](Coord p) { return grid.centreOf(int64_t(p.x), int64_t(p.y)); }, &grid);
    // Claims the same grid as the reference but shows ground 5000 units east and 3000 south, far
    // outside the 120 by 100 units that the reference covers.
    const auto image = write(
        "else.tif", 480, 400,
        [&](Coord p) {
            const Coord place = grid.centreOf(int64_t(p.x), int64_t(p.y));
            return Coord{place.x + 5000, place.y - 3000};
        },
        &grid);
    // Taken before the attempt, because the failure must leave no new file behind.
    const std::set<std::string> files = listing();
    EXPECT_THROW(registerRaster(Job({}, newPropertySet(), nullptr), full(image), full(reference), {"", 1, "", ""}),
                 Failure);
    EXPECT_EQ(listing(), files);
}

// With a setting, points are found in images that lie in a map without a sensor model, by what these show there.
TEST_F(Registering, PointsAreFoundWithoutASensor) {
    const double east = TestBlock::east, north = TestBlock::north;
    // `beside` has the same size but starts 2 units further east.
    const GridGeometry grid{east - 60, north + 50, 0.25, 0.25, 480, 400},
        beside{grid.left + 2, grid.top, 0.25, 0.25, 480, 400};
    const auto truth = [&](Coord p) { return grid.centreOf(int64_t(p.x), int64_t(p.y)); };
    // Both show the same ground pixel for pixel, and only the second one's claim is off. A point
    // found by content therefore lies at the same pixel in both.
    const std::vector<Ref<IUnknown>> images{write("a.tif", 480, 400, truth, &grid),
                                            write("b.tif", 480, 400, truth, &beside)};
    const Job job({}, newPropertySet(), nullptr);
    const auto anchor = newPoint(grid.centreOf(240, 210), NAN, newReference(testMap()).get());
    // Without the setting, images that have no sensor model are refused.
    EXPECT_THROW(locateTiePoints(job, images, {7, 9}, anchor.get()), Failure);
    // Set for this one call and removed right after, since the environment is shared with the
    // tests that follow.
    setenv("VEXA_Raster_RyZMch", "0", 1);
    const auto found = objectsOf<ITiePoint3>(locateTiePoints(job, images, {7, 9}, anchor.get()).get());
    unsetenv("VEXA_Raster_RyZMch");
    ASSERT_EQ(found.size(), 2u);
    // The points come in the opposite order of the images: first that of ID 9, then that of ID 7.
    for (const size_t i : {0, 1}) {
        int32_t id = 0;
        Ref<IPoint> place;
        Coord at{};
        check(found[i]->get_ImageID(&id));
        check(found[i]->get_Location(place.out()));
        check(place->QueryCoords(&at.x, &at.y));
        // Pixel (240, 210) as each image's own claim places it: 2 units further east in the second
        // image.
        const Coord wanted = (i ? grid : beside).centreOf(240, 210);
        EXPECT_EQ(id, i ? 7 : 9);
        // About half a cell of 0.25.
        EXPECT_LT(std::hypot(at.x - wanted.x, at.y - wanted.y), 0.13);
    }
}

// Returns the location of a match's end: its From point, or its To point if `isSecond` is set.
Ref<IPoint> placeOf(const Ref<IImageMatchPoint>& match, bool isSecond) {
    Ref<IImageFeaturePoint> end;
    Ref<IPoint> place;
    check(isSecond ? match->get_To(end.out()) : match->get_From(end.out()));
    check(end->get_Location(place.out()));
    return place;
}

TEST_F(Registering, MatchesLeadToWhatIsThere) {
    const double east = TestBlock::east, north = TestBlock::north;
    // The second grid starts 9.9 units further east, which is 39.6 cells. Matches that snapped to
    // whole pixels would miss by 0.4 of one.
    const GridGeometry grid{east - 60, north + 50, 0.25, 0.25, 480, 400},
        other{east - 50.1, north + 45.07, 0.25, 0.25, 400, 360};
    const auto placed = [](const GridGeometry& in) {
        return [&in](Coord p) { return in.centreOf(int64_t(p.x), int64_t(p.y)); };
    };
    // West of this place there is nothing but water.
    const auto a = full(write("a.tif", grid.columns, grid.rows, placed(grid), &grid, 200, east - 25)),
               b = full(write("b.tif", other.columns, other.rows, placed(other), &other, 120, east - 25));
    Job job({.matchMethod = 1}, newPropertySet(), nullptr);
    const auto matches = registerImages(job, a.get(), {Ref<IUnknown>(b)});
    int32_t count = 0;
    check(matches->get_Count(&count));
    // Enough matches for the shares that are compared further down to mean something.
    ASSERT_GT(count, 30);
    // The first round checks what registerImages found and then pushes each second end 2.4 cells
    // east and 1.6 south. The second round checks that matchImagePatch has brought them back.
    for (const bool isRefined : {false, true}) {
        for (int32_t i = 0; i < count; ++i) {
            Ref<IImageMatchPoint> match;
            Coord from{}, to{};
            check(matches->get_Element(i, match.out()));
            check(placeOf(match, false)->QueryCoords(&from.x, &from.y));
            check(placeOf(match, true)->QueryCoords(&to.x, &to.y));
            EXPECT_LT(std::hypot(to.x - from.x, to.y - from.y) / 0.25, 0.05) << i;
            // Water looks the same everywhere and gives nothing to match. One unit is allowed
            // beyond the beach at east - 25.
            EXPECT_GT(from.x, east - 26);
            if (!isRefined) check(placeOf(match, true)->PutCoords(to.x + 0.6, to.y - 0.4));
        }
        // Works on the matches in place, so the next round reads the same collection.
        if (!isRefined) matchImagePatch(job, a.get(), b.get(), matches.get());
    }

    // A match with a lower correlation is only believed when other links say the same.
    const auto noisy = full(write(
        "noisy.tif", other.columns, other.rows,
        [&](Coord p) {
            const Coord at = placed(other)(p);
            return Coord{at.x + std::sin(p.x * 91 + p.y * 57) * 0.6, at.y + std::sin(p.x * 71 - p.y * 83) * 0.6};
        },
        &other, 200, east - 25));
    for (const int links : {-1, 8}) {
        // The job object is kept and only this parameter changes between the rounds.
        setProperty(job.parameters.get(), "NumberOfControlPoints", links);
        int32_t believed = 0;
        for (int32_t i = 0; i < count; ++i) {
            // Each match is passed in a collection of its own, so it cannot gain support from the
            // others in the list.
            const auto alone = create<IImageMatchPoints>(classes::ImageMatchPoints);
            Ref<IImageMatchPoint> match;
            double score = 0;
            check(matches->get_Element(i, match.out()));
            // Put below zero first, so that a positive score afterwards can only come from this
            // call.
            check(match->put_Score(-1));
            check(alone->Add(match.get()));
            const bool isMatched = matchImagePatch(job, a.get(), noisy.get(), alone.get());
            check(match->get_Score(&score));
            // The returned flag and the score have to agree about whether the match was accepted.
            EXPECT_EQ(isMatched, score > 0);
            believed += score > 0;
        }
        // With -1 fewer than a tenth may be believed, with 8 more than half must be. The images
        // and matches are the same in both rounds, so the parameter makes the difference.
        if (links < 0) EXPECT_LT(believed, count / 10);
        else EXPECT_GT(believed, count / 2);
    }
}

TEST_F(Registering, PatchesAreFoundInATurnedImage) {
    const GridGeometry grid{TestBlock::east - 60, TestBlock::north + 50, 0.25, 0.25, 480, 400};
    // Turns a place about the centre of the block, anticlockwise for positive degrees.
    const auto turned = [&](Coord place, double degrees) {
        const double turn = degrees * 3.14159265358979 / 180, x = place.x - TestBlock::east,
                     y = place.y - TestBlock::north;
        return Coord{TestBlock::east + std::cos(turn) * x - std::sin(turn) * y,
                     TestBlock::north + std::sin(turn) * x + std::cos(turn) * y};
    };
    const auto placed = [&](Coord p) { return grid.centreOf(int64_t(p.x), int64_t(p.y)); };
    // The second image claims the same grid but shows ground turned by 20 degrees. What lies at
    // `from` in the first is therefore seen at the place turned by -20 in the second.
    const auto a = full(write("a.tif", grid.columns, grid.rows, placed, &grid)),
               b = full(write(
                   "b.tif", grid.columns, grid.rows, [&](Coord p) { return turned(placed(p), 20); }, &grid));
    const Job job({.matchMethod = 1}, newPropertySet(), nullptr);
    int32_t count = 0;
    // 17 steps each way, which makes 289 starts.
    for (double x = -32; x <= 32; x += 4)
        for (double y = -32; y <= 32; y += 4) {
            const Coord from{TestBlock::east + x, TestBlock::north + y}, to = turned(from, -20);
            const auto match = create<IImageMatchPoint>(classes::ImageMatchPoint);
            const auto matches = create<IImageMatchPoints>(classes::ImageMatchPoints);
            const auto one = create<IImageFeaturePoint>(classes::ImageFeaturePoint),
                       other = create<IImageFeaturePoint>(classes::ImageFeaturePoint);
            // The second end starts 0.1 units beside the truth, so only the turn of the patch is
            // hard and not the distance.
            check(one->putref_Location(newPoint(from, nullptr).get()));
            check(other->putref_Location(newPoint({to.x + 0.1, to.y}, nullptr).get()));
            check(match->putref_From(one.get()));
            check(match->putref_To(other.get()));
            check(matches->Add(match.get()));
            // A patch that is not matched just does not count, since some spots may have too
            // little to go by.
            if (!matchImagePatch(job, a.get(), b.get(), matches.get())) continue;
            Coord found{};
            check(placeOf(match, true)->QueryCoords(&found.x, &found.y));
            // The same 0.1 is the limit, so a guess has to come closer than it started.
            count += std::hypot(found.x - to.x, found.y - to.y) < 0.1;
        }
    // About four fifths of the 289.
    EXPECT_GT(count, 230);
}

TEST_F(Registering, ColoursOfSharpenedImagesGoBelowTheFineOnes) {
    // Fine and coarse cover the same 120 by 100 units, at cells of 0.25 and 0.5. The colours claim
    // to lie 2.6 units too far east and 1.9 too far south.
    const GridGeometry fine{TestBlock::east - 60, TestBlock::north + 50, 0.25, 0.25, 480, 400},
        coarse{fine.left, fine.top, 0.5, 0.5, 240, 200}, claimed{fine.left + 2.6, fine.top - 1.9, 0.5, 0.5, 240, 200};
    const auto placed = [](const GridGeometry& in) {
        return [&in](Coord p) { return in.centreOf(int64_t(p.x), int64_t(p.y)); };
    };
    const auto pan = write("pan.tif", fine.columns, fine.rows, placed(fine), &fine),
               colours = write("colours.tif", coarse.columns, coarse.rows, placed(coarse), &claimed, 130);
    // Builds the sharpened image as a function over both files, so registering it has to find the
    // multispectral file behind it.
    const auto arguments = create<IPansharpeningFunctionArguments>(classes::PansharpeningFunctionArguments);
    check(arguments->putref_PanchromaticRaster(pan.get()));
    check(arguments->putref_MultispectralRaster(colours.get()));
    const auto sharpened = newFunctionRaster(newTemplate({create<IUnknown>(classes::PansharpeningFunction),
                                                          arguments.query<IRasterFunctionArguments>(), nullptr})
                                                 .get())
                               .query<IRasterDataset>();
    // Reads the file of the colours itself, because that is the part which moves.
    const auto middle = [&] {
        const auto again = create<IRasterDataset>(classes::RasterDataset);
        check(again->OpenFromFile(Bstr(path("colours.tif"))));
        std::vector<WKSPointZ> at{{120, 100, 0}};
        SensorView(again.get(), testMap()).toMap(at);
        return Coord{at[0].x, at[0].y};
    };
    const Job job({}, newPropertySet(), nullptr);
    // Neither a reference nor links are given: the image's own two parts are matched with each
    // other.
    registerRaster(job, full(sharpened), nullptr, {"register_ms", 1, "", ""});
    const Coord truth = coarse.centreOf(120, 100);
    // A tenth of a coarse cell.
    EXPECT_LT(std::hypot(middle().x - truth.x, middle().y - truth.y), 0.05);
    registerRaster(job, full(sharpened), nullptr, {"RESET", 1, "", ""});
    // The reset has to reach the multispectral part as well. The claimed error of 2.6 is then
    // back.
    EXPECT_NEAR(middle().x, truth.x + 2.6, 1e-6);
}

TEST_F(Registering, SensorsTakeTheirPlaceFromPoints) {
    // The cameras in the catalog are displaced, while testCamera() gives the true ones that the
    // results are compared with.
    const auto city = writeTestCatalog(path(""), 2, displacedCamera);
    Ref<IFeatureClass> catalog;
    Ref<IWorkspace> workspace;
    check(city->get_Catalog(catalog.out()));
    check(catalog.query<IDataset>()->get_Workspace(workspace.out()));
    writeTestPoints(newTestTable(RegistrationTable::tiePoints, "Points", workspace).get(), 3);
    Links links;  // their file has no heights
    // The true camera of the second image, which turns pixels into links without error.
    const SensorView second(testCamera(1).get(), testMap());
    // Five links spread over the image, where at least three are needed.
    for (const Coord pixel : {Coord{20, 30}, {600, 50}, {580, 440}, {60, 400}, {330, 200}}) {
        const WKSPointZ ground = second.groundAt(pixel, TestBlock::level);
        // The start is in image coordinates, as orders -5 and -6 expect. No height is given, so
        // registration has to take it from the ground under the image.
        links.add(second.imageCoords(pixel), {ground.x, ground.y});
    }
    // The targets also serve as the places reached.
    writeLinkFile(path("links.txt"), links, links.to);
    // The first image takes its links from the table of tie points, the second from the file, so
    // both sources are tried with a sensor.
    for (const size_t image : {0, 1}) {
        const Job job({}, newPropertySet(), nullptr);
        // Selects this image's records. The second image must not have it, as its links are in a
        // file.
        if (image == 0) setProperty(job.parameters.get(), "IMAGEID", 1);
        registerRaster(job, full(CatalogImages(catalog.get())[image].dataset()), nullptr,
                       {"", -5, path(image == 0 ? "City.qmd/Points" : "links.txt"), ""});
        // None of the links was taken here, so a fit that only suits its own points would show.
        const Coord middle{319.5, 239.5};
        // Both views meet the same level, so the difference comes from the cameras alone.
        const WKSPointZ place = CatalogImages(catalog.get())[image].view().groundAt(middle, TestBlock::level),
                        truth = SensorView(testCamera(static_cast<int>(image)).get(), testMap())
                                    .groundAt(middle, TestBlock::level);
        EXPECT_LT(std::hypot(place.x - truth.x, place.y - truth.y), 0.01) << image;
    }
}

TEST_F(Registering, CornersAreFoundBesideThePlaceThatIsGiven) {
    const OwnedPlane pixels(40, 30, PT_U8);
    pixels.plane().mask.setAll();
    const auto view = pixels.plane().as<uint8_t>();
    // A bright area from column 20 and row 12 on, on a dark ground. It has one corner inside the
    // image.
    for (int32_t row = 0; row < 30; ++row)
        for (int32_t column = 0; column < 40; ++column) view.at(column, row) = column >= 20 && row >= 12 ? 200 : 30;
    const GridGeometry grid{500000, 5000000, 2, 2, 40, 30};
    RasterWriter writer(
        path("corner.tif"), formatNamed("TIFF"),
        {.columns = 40, .rows = 30, .transform = transformOf(grid), .reference = testMap(), .hasHoles = false}, true);
    writer.write(0, 0, {&pixels.plane(), 1});
    writer.finish();
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(path("corner.tif"))));
    const Job job({}, newPropertySet(), nullptr);
    // Starts two columns to the right of the corner and two rows above it, so the corner has to be
    // searched for.
    const auto corner = detectCorner(job, full(dataset).get(), newPoint(grid.centreOf(22, 10)).get());
    ASSERT_TRUE(corner);
    Ref<IPoint> place;
    Coord at{};
    check(corner->get_Location(place.out()));
    check(place->QueryCoords(&at.x, &at.y));
    // A little more than one cell of 2 units.
    EXPECT_NEAR(at.x, grid.centreOf(20, 12).x, 2.1);
    EXPECT_NEAR(at.y, grid.centreOf(20, 12).y, 2.1);
    // From (8, 8) the corner is 12 columns and 4 rows away and the surroundings are evenly dark.
    // Finding nothing gives null, not an error.
    EXPECT_FALSE(detectCorner(job, full(dataset).get(), newPoint(grid.centreOf(8, 8)).get()));
    // The square that is searched ends beside the corner.
    EXPECT_FALSE(detectCorner(job, full(dataset).get(), newPoint(grid.centreOf(24, 12)).get()));
}

}  // namespace
}  // namespace vexa
