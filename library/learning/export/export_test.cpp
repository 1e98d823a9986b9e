// Checks that chips show the right part of the image and carry the right labels, and that no chip is lost or exported
// twice.
#include <vexa/function_raster.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>
#include <vexa/training_data.h>
#include <vexa/xforms.h>

#include "learning/export/label_counts.h"
#include "learning/export/sequence_image.h"
#include "learning/tile_frame.h"
#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/file.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/planar.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/polygon_rasterizer.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_store.h"
#include "platform/tables/objects.h"

#include <gtest/gtest.h>

#include <future>
#include <map>
#include <sstream>

namespace vexa {
namespace {

// Exports chips from an image in which the value of each pixel tells its own position, so that a
// chip shows by its pixels where it was cut. SetUp() writes this image, a table of 60 triangles in
// two classes, and parameters that each test then changes. run() performs a whole export into a
// folder below the test folder; chipsIn() and pixelsOf() read the files back, and the tests
// compare them with results they work out from valueAt() and shapes_. The later tests cover
// stores, broken tables, stopped and repeated exports, and refused parameters.
class Export : public TestFolder {
protected:
    static constexpr int32_t columns = 1000, rows = 700, size = 256;
    // The image covers 500 x 350 metres in cells of half a metre. Many numbers below follow from
    // this: a chip of 256 cells is 128 metres wide, and metres times 2 are pixels.
    const GridGeometry grid_{500000, 5500000, 0.5, 0.5, columns, rows};
    const SpatialReference map_ = SpatialReference::fromCode(32633);

    void SetUp() override {
        TestFolder::SetUp();
        writeImage("image.tif", 0, columns);

        Database base = Database::open(path("fields.gpkg"), Database::create);
        TableSchema schema;
        schema.fields = {{"Class", FieldType::integer}};
        schema.shape = ShapeKind::polygon;
        schema.reference = map_;
        Table table = base.createTable("Fields", schema);
        Transaction change(base);
        // Ten columns 48 metres apart and six rows 55 metres apart. A triangle is 30.37 wide and
        // 41.9 high, so at least 13 metres stay free between neighbours, and all lie within the
        // image. Each third one has class 4, which makes 20 of class 4 and 40 of class 1.
        for (int32_t i = 0; i < 60; ++i) {  // triangles that don't touch each other
            const double x = 500003.13 + i % 10 * 48, y = 5499990.21 - i / 10 * 55;
            Row row = table.newRow();
            row.values[0] = int64_t{i % 3 == 0 ? 4 : 1};
            row.shape.kind = ShapeKind::polygon;
            row.shape.addPart(std::vector<Coord>{{x, y}, {x + 30.37, y - 7.7}, {x + 11.1, y - 41.9}});
            // Keeps the shapes in the order of the rows, so the tests can compare the files with
            // them without reading the table.
            shapes_.emplace_back(i % 3 == 0 ? 4 : 1, row.shape);
            table.insert(row);
        }
        change.commit();
        features_ = newTable(table);

        // Tiles of 256 cells with strides of 128 give four chips per tile, and a stride of 360
        // degrees gives one angle. The start index 0 makes a repeated export replace the first
        // one; tests that want to add chips or resume take it away.
        for (const auto& [name, value] : std::initializer_list<std::pair<const char*, Variant>>{
                 {"MetaDataFormat", "Classified_Tiles"},
                 {"ImageFormat", "TIFF"},
                 {"TileSizeX", size},
                 {"TileSizeY", size},
                 {"StrideX", size / 2},
                 {"StrideY", size / 2},
                 {"StrideDegree", 360.0},
                 {"StartTileIndex", 0},
                 {"HasClassData", 1},
                 {"ClassValueFieldIndex", 2},
                 {"NumClasses", 2},
                 {"ClassValuesArray", Variant(newLongArray(std::vector<int32_t>{1, 4}))}})
            set(name, value);
    }
    // Writes a range of columns of the whole image. It shows nothing from the given diagonal on.
    void writeImage(const std::string& name, int32_t left, int32_t width,
                    std::optional<std::array<double, 6>> transform = {}, int32_t diagonal = columns + rows) const {
        NewRaster shape;
        shape.columns = width;
        shape.rows = rows;
        shape.type = PT_U32;
        // The six numbers are the origin in x, the steps in x per column and per row, then the
        // same for y. An image that begins at column 400 starts 200 metres further east.
        shape.transform = transform.value_or(std::array{grid_.left + left * 0.5, 0.5, 0.0, grid_.top, 0.0, -0.5});
        shape.reference = map_;
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const Ref<IPixelBlock> block = newPixelBlock({1, width, rows, PT_U32});
        const auto view = planeOf(block.get(), 0).as<uint32_t>();
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < width; ++x) {
                // The value is that of the cell in the whole image, also if the file holds only
                // some of its columns.
                view.at(x, y) = valueAt(left + x, y);
                // The default of 1700 hides nothing, because the largest sum of column and row is
                // 999 + 699 = 1698.
                if (left + x + y >= diagonal) view.mask.clear(view.index(x, y));
            }
        writer.write(0, 0, planesOf(block.get()));
        writer.finish();
    }
    // Numbers the cells row by row from 1, so that 0 is left for pixels that show nothing. Cell
    // (256, 0) has 257 and cell (0, 1) has 1001. The position comes back from (value - 1) % 1000
    // and (value - 1) / 1000. The last value is 700000, which needs more than 16 bits.
    static uint32_t valueAt(int32_t x, int32_t y) { return static_cast<uint32_t>(y * columns + x + 1); }
    void set(const char* name, const Variant& value) { setProperty(parameters_.get(), name, value); }

    // Returns the code instead of checking it, because many tests expect a failure. The result
    // goes to result_, which thus belongs to the latest run. instances_ and cancel_ are null
    // unless a test sets them.
    HRESULT run(const std::string& folder, int32_t workers, IUnknown* features) {
        set("OutputFolder", path(folder));
        const auto whole = create<IExportTrainingData>(classes::ExportTrainingData);
        check(whole->put_NumWorkers(workers));
        return whole->Export(openDataset(path("image.tif")).get(), nullptr, nullptr, features, instances_.get(),
                             parameters_.get(), cancel_.get(), result_.out());
    }
    // Splits each line of the map at its first space into the image and the rest, which can hold
    // several labels. A line without a space gives the image for both, since npos + 1 is 0.
    std::vector<std::pair<std::string, std::string>> chipsIn(const std::string& folder) const {
        std::vector<std::pair<std::string, std::string>> chips;
        std::istringstream lines(readFile(path(folder + "/map.txt")));
        for (std::string line; std::getline(lines, line);)
            chips.emplace_back(line.substr(0, line.find(' ')), line.substr(line.find(' ') + 1));
        return chips;
    }
    // Reads the first band. T has to fit the pixel type, as the pixels are cast and not converted.
    // They are copied into the vector before the block goes away.
    template<class T> std::vector<T> pixelsOf(const std::string& file, rstPixelType type) const {
        const Ref<IPixelBlock> block = newPixelBlock({1, size, size, type});
        const Plane plane = planeOf(block.get(), 0);
        RasterSource::open(path(file))->read(1, {0, 0, size, size}, plane);
        const auto* first = static_cast<const T*>(plane.pixels);
        return {first, first + plane.size()};
    }

    // Class value and triangle of each feature, in the order of the rows.
    std::vector<std::pair<int32_t, Shape>> shapes_;
    Ref<ITable> features_, instances_;
    const Ref<IPropertySet> parameters_ = newPropertySet();
    Ref<IPropertySet> result_;
    Ref<ITrackCancel> cancel_;
};

// The expected classes are drawn once for the whole image, and each chip must be an exact cut-out
// of them. The export runs without workers first, and its files are then the measure for the one
// with 8 workers.
TEST_F(Export, ChipsAndClassesAreThoseOfTheWhole) {
    std::vector<uint16_t> classes(size_t{columns} * rows);
    for (const auto& [value, shape] : shapes_) {
        PolygonRasterizer cells(grid_, {0, 0, columns, rows});
        cells.add(shape);
        // A run is a stretch of covered cells in one row, with both of its ends included.
        for (PolygonRasterizer::Run run; cells.nextRun(run);)
            for (int32_t x = run.firstColumn; x <= run.lastColumn; ++x)
                classes[static_cast<size_t>(run.row * columns + x)] = static_cast<uint16_t>(value);
    }
    std::string map;
    for (const int32_t workers : {0, 8}) {
        SCOPED_TRACE(workers);
        const std::string folder = "chips" + std::to_string(workers);
        ASSERT_EQ(run(folder, workers, features_.get()), S_OK);
        // The second export into the same folder must leave no chip listed twice, which the counts
        // at the end would show.
        ASSERT_EQ(run(folder, workers, features_.get()), S_OK);  // repeated, which replaces the first export
        if (workers == 0) map = readFile(path(folder + "/map.txt"));
        else EXPECT_EQ(readFile(path(folder + "/map.txt")), map);
        std::set<uint32_t> corners;
        std::set<std::string> names;
        for (const auto& [image, label] : chipsIn(folder)) {
            SCOPED_TRACE(image);
            EXPECT_TRUE(readFile(path("chips0/" + image)) == readFile(path(folder + "/" + image)));
            const auto chip = pixelsOf<uint32_t>(folder + "/" + image, PT_U32);
            const auto labels = pixelsOf<uint16_t>(folder + "/" + label, PT_U16);
            // The first pixel tells where the chip was cut. This works because upright chips start
            // within the image, so that pixel is never 0 here.
            const auto left = static_cast<int32_t>((chip[0] - 1) % columns),
                       top = static_cast<int32_t>((chip[0] - 1) / columns);
            int wrong = 0;
            for (int32_t y = 0; y < size; ++y)
                for (int32_t x = 0; x < size; ++x) {
                    // Chips at the right and lower edges reach beyond the image, and there both
                    // image and labels must be 0. The chip that starts at column 896 has only 104
                    // columns of the image.
                    const bool isInside = left + x < columns && top + y < rows;
                    const auto at = static_cast<size_t>(y * size + x);
                    wrong += chip[at] != (isInside ? valueAt(left + x, top + y) : 0);
                    wrong +=
                        labels[at] != (isInside ? classes[static_cast<size_t>((top + y) * columns + left + x)] : 0);
                }
            EXPECT_EQ(wrong, 0);
            corners.insert(chip[0]);
            names.insert(image);
        }
        // Starts run from 0 to 896 in steps of 128 across and from 0 to 640 down. A set of corners
        // shows a lost position, and the number of names below shows one that was exported twice.
        EXPECT_EQ(corners.size(), 48u);  // one for each of 8 x 6 positions
        EXPECT_EQ(names.size(), chipsIn(folder).size());
        EXPECT_EQ(names.size(), 48u);
        EXPECT_EQ(property(result_.get(), "NumTilesWritten", 0.0), 48);
    }
}

// The image ends at a slant. Features beyond its edge get no box, also if all features of a class are one shape.
TEST_F(Export, BoxesSurroundWhatIsSeen) {
    // Cells count as seen if column plus row is below 900. In the first row this ends at column
    // 899, and in the last row, 699, at column 200.
    constexpr int32_t diagonal = 900;
    std::filesystem::remove(path("image.tif"));
    writeImage("image.tif", 0, columns, {}, diagonal);
    // Tells if at least one cell of the shape is seen. The first column of a run has its smallest
    // sum, so looking at that one is enough.
    const auto isVisible = [&](const Shape& shape) {
        PolygonRasterizer cells(grid_, {0, 0, columns, rows});
        cells.add(shape);
        bool isAny = false;
        for (PolygonRasterizer::Run run; cells.nextRun(run);) isAny |= run.firstColumn + run.row < diagonal;
        return isAny;
    };
    Table classes = Database::open(path("classes.gpkg"), Database::create)
                        .createTable("Classes", tableBehind(features_.get()).schema());
    // Builds a second table with one row per class, whose shape has all triangles of this class as
    // parts. The export must still give a box to each triangle.
    for (const int32_t value : {1, 4}) {
        Row row = classes.newRow();
        row.values[0] = int64_t{value};
        row.shape.kind = ShapeKind::polygon;
        for (const auto& [ownValue, shape] : shapes_)
            if (ownValue == value) row.shape.addPart(shape.part(0));
        classes.insert(row);
    }
    set("MetaDataFormat", "KITTI_rectangles");
    set("StrideX", size);
    set("StrideY", size);
    // KITTI is exported from the joined shapes and VOC from the single ones. The chips are the
    // same, so the number of boxes in both can be compared chip by chip.
    ASSERT_EQ(run("kitti", 0, newTable(classes).get()), S_OK);
    set("MetaDataFormat", "PASCAL_VOC_rectangles");
    ASSERT_EQ(run("voc", 0, features_.get()), S_OK);
    size_t boxes = 0;
    for (const auto& [image, label] : chipsIn("kitti")) {
        // Takes the corner of the chip from its first pixel. A chip whose first pixel is hidden
        // shows nothing at all, as sums only grow to the right and downwards, so it can't be in
        // the list.
        const uint32_t corner = pixelsOf<uint32_t>("kitti/" + image, PT_U32)[0] - 1;
        const double left = grid_.left + corner % columns * 0.5, top = grid_.top - corner / columns * 0.5;
        std::multiset<std::string> expected, found;
        for (const auto& [value, shape] : shapes_) {
            const Box2 chip = Box2{left, top - size * 0.5, left + size * 0.5, top}.intersection(grid_.extent());
            const Shape seen = intersectionOf(shape, polygonOf(chip));
            // The slant decides only whether a triangle gets a box. The box itself surrounds the
            // part within chip and image, including what the slant hides of it.
            if (seen.isEmpty() || !isVisible(seen)) continue;
            const Box2 box = extentOf(seen);
            char line[200];
            // Metres from the left and upper sides of the chip times 2 are pixels. The y axis
            // turns round, so the top of the box comes from yMax. The whole line is compared as
            // text, and so is its format.
            std::snprintf(line, sizeof line, "%3d 0.00 0 0 %7.2f %7.2f %7.2f %7.2f 0 0 0 0 0 0 0", value,
                          (box.xMin - left) * 2, (top - box.yMax) * 2, (box.xMax - left) * 2, (top - box.yMin) * 2);
            expected.insert(line);
        }
        std::istringstream lines(readFile(path("kitti/" + label)));
        for (std::string line; std::getline(lines, line);) found.insert(line);
        EXPECT_EQ(found, expected) << image;
        boxes += found.size();
        // The VOC label has the same number and the ending "xml" in place of "txt".
        const std::string voc = readFile(path("voc/" + label.substr(0, label.size() - 3) + "xml"));
        size_t objects = 0;
        for (size_t at = 0; (at = voc.find("<object>", at)) != std::string::npos; ++at) ++objects;
        EXPECT_EQ(objects, found.size());
    }
    // The statistics are those of the VOC export, which ran last.
    const LabelCounts counts(LabelCounts::features,
                             property(result_.get(), "ExportTrainStats").object<IPropertySet>().get());
    // Of the 4 x 3 corners nine have a sum below 900. The largest of these is 768, as for (768,
    // 0), (512, 256) and (256, 512); the next one is 1024.
    EXPECT_EQ(counts.images, 9);
    EXPECT_EQ(counts.labels, boxes);
    EXPECT_EQ(counts.ofClass[0] + counts.ofClass[1], boxes);
}

// Reads the boxes from both kinds of label texts.
std::vector<Box2> boxesIn(const std::string& text) {
    std::vector<Box2> boxes;
    // KITTI lines have this text right before the four sides, and VOC files begin a box with its
    // tag. A file holds only one of the marks, so the other loop finds nothing.
    for (const std::string_view mark : {"<xmin>", " 0.00 0 0 "})
        for (size_t at = 0; (at = text.find(mark, at)) != std::string::npos;) {
            double sides[4];
            at += mark.size();
            for (double& side : sides) {
                // Jumps over tags or spaces to the next digit. The tags aren't read, so the sides
                // have to come as left, top, right and bottom. A minus sign would be skipped as
                // well.
                at = text.find_first_of("0123456789", at);
                side = std::stod(text.substr(at, 20));
                at = text.find_first_not_of("0123456789.", at);
            }
            boxes.push_back({sides[0], sides[1], sides[2], sides[3]});
        }
    return boxes;
}

// For each pixel of every chip, compares its value with its position as given by the chip's georeference and by its
// labels.
TEST_F(Export, EachPixelLiesWhereItsChipAndItsLabelsSay) {
    // The angles are no multiples of 90 degrees, so the pixels of turned chips have to be
    // interpolated and errors in the turning can't hide behind symmetry.
    const auto names = Variant(newStringArray(std::vector<std::string>{"wood", "water"}));
    set("StrideX", size);
    set("StrideY", size);
    set("StrideDegree", 130.0);
    set("CropTileModeName", "FIXED_SIZE");
    set("ClassNamesArray", names);
    set("InstanceClassNamesArray", names);
    set("InstanceNumClasses", 2);
    set("InstanceClassValueFieldIndex", 2);
    set("InstanceClassValuesArray", property(parameters_.get(), "ClassValuesArray"));
    // The same features serve as instances for the formats that write a second set of labels.
    instances_ = features_;
    for (const std::string format : {"PASCAL_VOC_rectangles", "KITTI_rectangles", "Classified_Tiles", "RCNN_Masks",
                                     "Panoptic_Segmentation", "Export_Tiles", "Labeled_Tiles", "Imagenet"}) {
        set("MetaDataFormat", format);
        ASSERT_EQ(run(format, 8, features_.get()), S_OK) << format;
        const std::string folder = format + "/";
        std::istringstream lines(readFile(path(folder + "map.txt")));
        int chips = 0;
        // The first word of a line is the image. What follows can be no label, one, or several,
        // depending on the format.
        for (std::string line; std::getline(lines, line); ++chips) {
            SCOPED_TRACE(folder + line);
            std::istringstream words(line);
            std::string image;
            words >> image;
            const std::array<double, 6> place = *RasterSource::open(path(folder + image))->info()->transform;
            // Reorders the georeference, which begins with the origin, into the rows of a matrix.
            // toMap leads from pixels to the map, and its inverse brings the features into the
            // pixels of the chip.
            const Affine toMap{place[1], place[2], place[0], place[4], place[5], place[3]}, back = toMap.inverse();
            const auto chip = pixelsOf<uint32_t>(folder + image, PT_U32);
            double worst = 0;
            for (int32_t y = 0; y < size; ++y)
                for (int32_t x = 0; x < size; ++x) {
                    // Position of the pixel's centre in cells of the whole image, with fractions.
                    const Coord cell = grid_.cellsAt(toMap({x + 0.5, y + 0.5}));
                    // Leaves out the outermost cells, where interpolation lacks neighbours on one
                    // side.
                    if (!(cell.x > 1 && cell.y > 1 && cell.x < columns - 1 && cell.y < rows - 1)) continue;
                    // Valid for interpolated positions, too.
                    const double expected = (cell.y - 0.5) * columns + cell.x + 0.5;
                    worst = std::max(worst, std::abs(chip[static_cast<size_t>(y * size + x)] - expected));
                }
            // One row down changes the value by 1000, so a limit of 10 allows a shift of a
            // hundredth of a row.
            EXPECT_LT(worst, columns * 0.01);

            std::vector<Box2> boxes;
            std::vector<char> covered(chip.size()), drawn;
            // Takes copies, because the points are moved into the pixels of this chip and shapes_
            // is needed again for the next one.
            for (auto [value, shape] : shapes_) {
                for (Coord& point : shape.points) point = back(point);
                Shape whole = polygonOf(grid_.extent());
                for (Coord& point : whole.points) point = back(point);
                // What a label may show of the feature: the part that lies both in the image and
                // in the chip.
                const Shape seen = intersectionOf(intersectionOf(shape, whole), polygonOf(Box2{0, 0, size, size}));
                if (!seen.isEmpty()) boxes.push_back(extentOf(seen));
                PolygonRasterizer cells = pixelsIn(seen, size, size);
                for (PolygonRasterizer::Run run; cells.nextRun(run);)
                    std::fill_n(&covered[static_cast<size_t>(run.row * size + run.firstColumn)],
                                run.lastColumn - run.firstColumn + 1, 1);
            }
            for (std::string label; words >> label;) {
                if (label.ends_with(".xml") || label.ends_with(".txt")) {
                    for (const Box2& box : boxesIn(readFile(path(folder + label))))
                        EXPECT_TRUE(std::ranges::any_of(boxes, [&](const Box2& one) {
                            // Boxes are alike if each holds the other after growing by 0.01
                            // pixels, which allows for the rounding of the texts.
                            return one.grown(0.01, 0.01).holds(box) && box.grown(0.01, 0.01).holds(one);
                        }));
                    continue;
                }
                const auto values = pixelsOf<uint16_t>(folder + label, PT_U16);
                // Gets a size only if there is a label raster, so an empty `drawn` means that
                // there was none. Several rasters of a chip, such as one for each class, are
                // joined here, and together they must cover just the pixels of the features.
                drawn.resize(covered.size());
                for (size_t i = 0; i < values.size(); ++i) drawn[i] |= values[i] != 0;
            }
            EXPECT_TRUE(drawn.empty() || drawn == covered);
        }
        // The 4 x 3 tiles at 0, 130 and 260 degrees make 36 chips.
        EXPECT_GE(chips, 36) << format;
    }
}

// Chips that begin late in their tile and are turned reach far into the next blocks of tiles.
TEST_F(Export, TurnedChipsHaveLabelsToTheirCorners) {
    TableSchema schema;
    schema.fields = {{"Class", FieldType::integer}};
    schema.shape = ShapeKind::polygon;
    schema.reference = map_;
    Table table = Database::open(path("ground.gpkg"), Database::create).createTable("Ground", schema);
    // A single feature covers the whole image, so each pixel that shows something has to be
    // labelled with 4.
    table.insert({0, {int64_t{4}}, polygonOf(grid_.extent())});
    for (const char* name : {"TileSizeX", "TileSizeY"}) set(name, 128);
    // With tiles of 128 cells the second chip begins 8 cells before its tile ends.
    for (const char* name : {"StrideX", "StrideY"}) set(name, 120);
    set("StrideDegree", 315.0);
    ASSERT_EQ(run("ground", 0, newTable(table).get()), S_OK);
    for (const auto& [image, label] : chipsIn("ground")) {
        const auto chip = pixelsOf<uint32_t>("ground/" + image, PT_U32);
        const auto labels = pixelsOf<uint16_t>("ground/" + label, PT_U16);
        int unlabelled = 0;
        // A pixel of 0 shows nothing and needs no label.
        for (size_t i = 0; i < chip.size(); ++i) unlabelled += chip[i] != 0 && labels[i] != 4;
        EXPECT_EQ(unlabelled, 0) << image;
    }
}

TEST_F(Export, UprightChipsOfATurnedPhotoAreSmooth) {
    // A map turned by about 20 degrees against the pixels, in cells of about half a metre. The
    // steps of columns and rows are mixed in both axes, so an upright chip has to be interpolated.
    const Affine toMap{0.47, 0.17, grid_.left, 0.17, -0.47, grid_.top}, back = toMap.inverse();
    std::filesystem::remove(path("image.tif"));
    // Brings the matrix into the order of a georeference, with the origin before the steps.
    writeImage("image.tif", 0, columns, std::array{toMap.c, toMap.a, toMap.b, toMap.f, toMap.d, toMap.e});
    set("MetaDataFormat", "Export_Tiles");
    set("HasClassData", 0);
    set("StrideX", size);
    set("StrideY", size);
    ASSERT_EQ(run("smooth", 0, nullptr), S_OK);
    double worst = 0;
    for (const auto& [image, label] : chipsIn("smooth")) {
        const GridGeometry chip = RasterSource::open(path("smooth/" + image))->info()->grid();
        const auto pixels = pixelsOf<uint32_t>("smooth/" + image, PT_U32);
        for (int32_t i = 0; i < size * size; ++i) {
            const Coord cell = back(chip.centreOf(i % size, i / size));
            if (cell.x < 1 || cell.y < 1 || cell.x > columns - 1 || cell.y > rows - 1) continue;
            const double expected = (cell.y - 0.5) * columns + cell.x + 0.5;
            worst = std::max(worst, std::abs(pixels[static_cast<size_t>(i)] - expected));
        }
    }
    // A maximum that stayed 0 would mean that no pixel was compared or none was interpolated.
    EXPECT_GT(worst, 0);
    EXPECT_LT(worst, columns * 0.01);
}

// In this format each feature has its own number in the mask of its class, and features that
// overlap must not cover each other.
TEST_F(Export, EachFeatureHasANumberAndHidesNone) {
    Table table = tableBehind(features_.get());
    Transaction change(table.database());
    Row row = table.newRow();  // covers the first two features of class 1, but with a class of its own
    row.values[0] = int64_t{1};
    // The rectangle overlaps the triangles with index 1 and 2 and has class 1 like them. These
    // can't share one band with it without losing pixels.
    row.shape = polygonOf(Box2{500055, 5499950, 500125, 5499985});
    table.insert(row);
    change.commit();
    const auto names = Variant(newStringArray(std::vector<std::string>{"wood", "A & B <c>"}));
    set("StrideX", size);
    set("StrideY", size);
    set("ClassNamesArray", names);
    set("MetaDataFormat", "RCNN_Masks");
    ASSERT_EQ(run("masks", 8, features_.get()), S_OK);
    const auto first = RasterSource::open(path("masks/labels/wood/000000000000.tif"));
    // One band for features that lie apart and a second one for the feature that overlaps them.
    ASSERT_EQ(first->info()->bands.size(), 2u);
    std::vector<std::set<uint16_t>> found;
    for (int32_t band = 1; band <= 2; ++band) {
        const Ref<IPixelBlock> block = newPixelBlock({1, size, size, PT_U16});
        const auto view = planeOf(block.get(), 0).as<uint16_t>();
        first->read(band, {0, 0, size, size}, planeOf(block.get(), 0));
        found.emplace_back(view.pixels, view.pixels + view.size());
    }
    // Above 3, as the values include 0 for the background beside the numbers of the features. The
    // second band holds a single feature, and its numbers begin at 1 again.
    EXPECT_GT(found[0].size(), 3u);
    EXPECT_EQ(found[1], (std::set<uint16_t>{0, 1}));
    // Names of classes become folders as they are, with spaces and signs that XML would have to
    // escape.
    EXPECT_TRUE(fileExists(path("masks/labels/A & B <c>/000000000000.tif")));

    set("ImageFormat", "JPEG");
    EXPECT_EQ(run("packed", 0, features_.get()), E_INVALIDARG);  // this format can't store 32-bit pixels
    // The refusal comes before any folder for chips is made.
    EXPECT_FALSE(fileExists(path("packed/images")));
    set("ImageFormat", "TIFF");

    set("MetaDataFormat", "Panoptic_Segmentation");
    set("InstanceNumClasses", 2);
    set("InstanceClassValueFieldIndex", 2);
    set("InstanceClassNamesArray", names);
    set("InstanceClassValuesArray", property(parameters_.get(), "ClassValuesArray"));
    instances_ = features_;
    ASSERT_EQ(run("panoptic", 0, features_.get()), S_OK);
    // The instance labels of this format must equal the masks of the format before, byte for byte,
    // as the features and classes are the same.
    EXPECT_EQ(readFile(path("panoptic/labels2/wood/000000000000.tif")),
              readFile(path("masks/labels/wood/000000000000.tif")));
    EXPECT_TRUE(fileExists(path("panoptic/labels/000000000000.tif")));
    EXPECT_TRUE(property(result_.get(), "InstanceTrainStats").object<IPropertySet>());
}

// The images are columns 0 to 399, 0 to 149 and 400 to 999 of the same picture, so the pixel
// values still tell the place in the whole. The narrow one ends at 500075, west of the wanted
// extent, and must give no chip.
TEST_F(Export, ImagesOfASequenceAreCutWhereTheyAreWanted) {
    writeImage("left.tif", 0, 400);
    writeImage("away.tif", 0, 150);
    writeImage("right.tif", 400, 600);
    const std::vector<std::string> images{path("left.tif"), path("away.tif"), path("right.tif")};
    set("ImageSequenceStringArray", Variant(newStringArray(images)));
    set("EnvExtent", Variant(newEnvelope({500100.1, 5499850, 501000, 5600000}, newReference(map_).get())));
    set("StrideX", size);
    set("StrideY", size);
    set("OutputNoFeatureTiles", 1);
    std::string map;
    for (const int32_t workers : {0, 8}) {
        const std::string folder = "sequence" + std::to_string(workers);
        ASSERT_EQ(run(folder, workers, features_.get()), S_OK);
        if (workers == 0) map = readFile(path(folder + "/map.txt"));
        else EXPECT_EQ(readFile(path(folder + "/map.txt")), map);
        std::multiset<std::pair<int32_t, int32_t>> corners;
        // Chips without features are exported as well here, so the list of corners is complete.
        for (const auto& [image, label] : chipsIn(folder)) {
            const auto chip = pixelsOf<uint32_t>(folder + "/" + image, PT_U32);
            const auto left = static_cast<int32_t>((chip[0] - 1) % columns),
                       top = static_cast<int32_t>((chip[0] - 1) / columns);
            corners.emplace(left, top);
            int wrong = 0;
            for (int32_t y = 0; y < size; ++y)
                for (int32_t x = 0; x < size; ++x) {
                    // The extent ends 150 metres below the top, which is row 300. A chip from the
                    // left image ends at column 400, although the next image goes on there: chips
                    // don't mix images.
                    const bool isWanted = top + y < 300 && left + x < (left < 400 ? 400 : columns);
                    wrong += chip[static_cast<size_t>(y * size + x)] != (isWanted ? valueAt(left + x, top + y) : 0);
                }
            EXPECT_EQ(wrong, 0) << image;
        }
        // The extent begins at 500100.1, within cell 200, and chips start at that cell in the left
        // image. In the right one they start at its edge, 400, and go on in steps of 256. A
        // multiset would show a chip that came twice.
        EXPECT_EQ(corners,
                  (std::multiset<std::pair<int32_t, int32_t>>{
                      {200, 0}, {200, 256}, {400, 0}, {400, 256}, {656, 0}, {656, 256}, {912, 0}, {912, 256}}));
    }
    // One feature in the upper left corner has a buffer of 0.002 degrees, about 145 metres to the east.
    const Box2 corner = boxIn(newEnvelope({500000, 5499999, 500001, 5500000}, newReference(map_).get()).get(),
                              newReference(SpatialReference::fromCode(4326)).get());
    // The extent is given in degrees, while the image is in metres.
    const Variant place(newEnvelope(corner, newReference(SpatialReference::fromCode(4326)).get()));
    set("ClassDataExtent", place);
    set("BufferRadius", 0.002);
    set("EnvExtent", Variant());
    set("OutputNoFeatureTiles", 0);
    const SequenceImage near(Args(Variant(parameters_)), ChipOptions(Args(Variant(parameters_))),
                             rasterBehind(Variant(path("image.tif"))).get());
    // The area reaches past the buffer by the width of a chip, 128 metres, so its edge lies near
    // 500273.
    EXPECT_NEAR(near.area.xMax, 500000 + 145 + size * 0.5, 2);
    set("ClassDataExtent", Variant());
    set("BufferRadius", 0.0);
    set("OutputNoFeatureTiles", 1);

    set("MetaDataFormat", "Labeled_Tiles");
    ASSERT_EQ(run("centred", 8, features_.get()), S_OK);
    // The narrow image is 75 metres wide and holds the middles of the first two columns of
    // triangles, near 18 and 66 metres. These are six rows each, so 12 chips come in addition to
    // the 60.
    EXPECT_EQ(chipsIn("centred").size(), 60u + 2 * 6);  // the narrow image shows some of the features again
}

// Rows of this image run east and its columns run north.
TEST_F(Export, LabelsOfPixelsAsTheyWereTakenLieWhereTheFeaturesAre) {
    const double bottom = grid_.top - 500;
    // A step along a row of pixels goes half a metre north, and the next row lies half a metre
    // further east. The 1000 columns thus cover 500 metres from `bottom` up, and the 700 rows
    // cover 350 metres.
    writeImage("turned.tif", 0, columns, std::array{grid_.left, 0.0, 0.5, bottom, 0.5, 0.0});
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    const auto chain = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(arguments->PutValue(Bstr("Raster"), Variant(openDataset(path("turned.tif")))));
    check(chain->Init(create<IUnknown>(classes::GeometricFunction).get(), arguments.get()));
    // One tile as large as the image, so a single label file holds all boxes.
    for (const auto& [name, length] :
         {std::pair("TileSizeX", columns), {"TileSizeY", rows}, {"StrideX", columns}, {"StrideY", rows}})
        set(name, length);
    set("MetaDataFormat", "KITTI_rectangles");
    set("ImageSpaceMode", "PIXEL_SPACE");
    std::multiset<std::string> expected;
    for (const auto& [value, shape] : shapes_) {
        // Triangles further east than 350 metres lie outside of this image. Their box is empty,
        // and no line is expected for them.
        const Box2 box =
            extentOf(intersectionOf(shape, polygonOf(Box2{grid_.left, bottom, grid_.left + 350, grid_.top})));
        char line[200];
        // In pixels as they were taken, x grows to the north and y to the east. The sides of the
        // box therefore come from yMin, xMin, yMax and xMax.
        std::snprintf(line, sizeof line, "%3d 0.00 0 0 %7.2f %7.2f %7.2f %7.2f 0 0 0 0 0 0 0", value,
                      (box.yMin - bottom) * 2, (box.xMin - grid_.left) * 2, (box.yMax - bottom) * 2,
                      (box.xMax - grid_.left) * 2);
        if (!box.isEmpty()) expected.insert(line);
    }
    set("OutputFolder", path("taken"));
    check(create<IExportTrainingData>(classes::ExportTrainingData)
              ->Export(chain.get(), nullptr, nullptr, features_.get(), nullptr, parameters_.get(), nullptr,
                       result_.out()));
    std::istringstream lines(readFile(path("taken/labels/000000000000.txt")));
    std::multiset<std::string> found;
    for (std::string line; std::getline(lines, line);) found.insert(line);
    EXPECT_EQ(found, expected);
}

// The shapes come as JSON in pixel coordinates, and a column names the image to which each
// belongs. Only rows of this image may give labels, whether it is given alone or as a sequence.
TEST_F(Export, FeaturesMayBelongToAnImageAndLieInItsPixels) {
    Database base = Database::open(path("drawn.gpkg"), Database::create);
    TableSchema schema;
    // The class has field index 2 in these tests, so the shape in pixels, two fields later, has 4.
    schema.fields = {{"Class", FieldType::integer}, {"ImageURI"}, {"IShape", FieldType::blob}};
    schema.shape = ShapeKind::polygon;
    schema.reference = map_;
    Table table = base.createTable("Drawn", schema);
    const std::string uri = path("image.tif");
    Transaction change(base);
    for (const auto& [image, json] : std::initializer_list<std::pair<std::string, std::string>>{
             {uri, R"({"geometries": [{"rings": [[[10, 20], [50, 20], [50, 60], [10, 20]]]},
                                      {"rings": [[[300, 5], [310, 5], [310, 25], [300, 5]]]}]})"},
             {"o'ther.tif", R"({"rings": [[[90, 20], [99, 20], [99, 60], [90, 20]]]})"},
             {uri, R"({"rings": [[[100, 200], [120, 200], [120, 230], [100, 200]]]})"}}) {
        Row row = table.newRow();
        row.values = {int64_t{4}, image, Blob(json.begin(), json.end())};
        row.shape = polygonOf(Box2{0, 0, 1, 1});  // far away: only the shape in pixel coordinates counts
        table.insert(row);
    }
    change.commit();
    const Ref<ITable> drawn = newTable(table);
    const auto all = Variant(newStringArray(std::vector<std::string>{uri}));
    set("MetaDataFormat", "KITTI_rectangles");
    set("StrideX", size);
    set("StrideY", size);
    set("ProcessIShapeBlob", 1);
    set("PixelCooBlobFieldIndex", 4);
    for (const bool isSequence : {false, true}) {
        SCOPED_TRACE(isSequence);
        const std::string folder = isSequence ? "one" : "single";
        set("SingleImageFilename", uri);
        set("ImageSequenceStringArray", isSequence ? all : Variant());
        ASSERT_EQ(run(folder, 0, drawn.get()), S_OK);
        // One row has two geometries, and these fall into different chips. Only two tiles show a
        // feature, and the numbers run on without a gap for those left out.
        ASSERT_EQ(chipsIn(folder).size(), 2u);
        EXPECT_EQ(readFile(path(folder + "/labels/000000000000.txt")),
                  "  4 0.00 0 0   10.00   20.00   50.00   60.00 0 0 0 0 0 0 0\n"
                  "  4 0.00 0 0  100.00  200.00  120.00  230.00 0 0 0 0 0 0 0\n");
        // The second chip starts at column 256, so x from 300 to 310 becomes 44 to 54.
        EXPECT_EQ(readFile(path(folder + "/labels/000000000001.txt")),
                  "  4 0.00 0 0   44.00    5.00   54.00   25.00 0 0 0 0 0 0 0\n");
    }
}

// The dataset is moved 300 metres east by a transformation. In pixel space the export must cut the
// pixels without it and still leave the dataset as it was.
TEST_F(Export, PixelsAreCutAsTheyWereTakenAndTheirDatasetShowsTheMapAgain) {
    const auto moved = create<IGeometricXform>(classes::GeometricXform);
    const auto shift = create<IPlanarAffine>(classes::PlanarAffine);
    check(shift->Move(300, 0)), check(moved->putref_Transformation(shift.get()));
    check(moved.query<IGeodataXform>()->putref_SpatialReference(newReference(map_).get()));
    const auto arguments = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
    check(arguments->putref_Raster(openDataset(path("image.tif")).get()));
    check(arguments->putref_GeodataXform(moved.query<IGeodataXform>().get()));
    const auto placed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(placed->Init(create<IUnknown>(classes::GeometricFunction).get(), arguments.get()));

    set("MetaDataFormat", "Export_Tiles");
    set("HasClassData", 0);
    set("ImageSpaceMode", "PIXEL_SPACE");
    set("StrideX", size);
    set("StrideY", size);
    set("OutputFolder", path("taken"));
    check(create<IExportTrainingData>(classes::ExportTrainingData)
              ->Export(placed.get(), nullptr, nullptr, nullptr, nullptr, parameters_.get(), nullptr, result_.out()));
    // The second chip begins at cell (256, 0) and must have its value, 257, unchanged.
    EXPECT_EQ(pixelsOf<uint32_t>("taken/" + chipsIn("taken").at(1).first, PT_U32)[0], valueAt(size, 0));
    Ref<IRaster> afterwards;
    check(placed.query<IRasterDataset2>()->CreateFullRaster(afterwards.out()));
    // The dataset still applies its transformation after the export: 500000 + 300.
    EXPECT_NEAR(gridOf(afterwards.get()).left, 500300, 1e-6);
}

// Formats with centred chips give one chip to each feature, either sorted into folders by class or
// listed with a label. They can't work without features.
TEST_F(Export, FeaturesGetChipsOfTheirOwn) {
    set("MetaDataFormat", "Imagenet");
    for (const int32_t workers : {0, 8})
        for (const bool isAgain : {false, true}) {  // the second time the classes have swapped their names
            const std::vector<std::string> names{isAgain ? "water" : "a wood", isAgain ? "a wood" : "water"};
            const std::string folder = "sorted" + std::to_string(workers);
            set("ClassNamesArray", Variant(newStringArray(names)));
            // In the second export the same numbers belong to the other folder. Files of the first
            // one that stayed behind would make the counts too large.
            ASSERT_EQ(run(folder, workers, features_.get()), S_OK);
            std::map<std::string, int> found, listed;
            // Entries are named relative to the images folder, so the part before the slash is the
            // class.
            for (const files::Entry& entry : files::list(path(folder + "/images"), true))
                if (!entry.facts.isFolder) ++found[entry.name.substr(0, entry.name.find('/'))];
            EXPECT_EQ(found, (std::map<std::string, int>{{names[0], 40}, {names[1], 20}}));
            std::istringstream lines(readFile(path(folder + "/map.txt")));
            for (std::string line; std::getline(lines, line);) {
                // The whole line is the path here. chipsIn() would cut it at the space in "a
                // wood".
                EXPECT_TRUE(fileExists(path(folder + "/" + line))) << line;
                // The folder stands between "images/", which has 7 characters, and the last slash.
                ++listed[line.substr(7, line.rfind('/') - 7)];
            }
            EXPECT_EQ(listed, found);
        }
    set("MetaDataFormat", "Labeled_Tiles");
    set("CropTileModeName", "FIXED_SIZE");
    set("TileSizeX", 32);
    ASSERT_EQ(run("labeled", 0, features_.get()), S_OK);
    ASSERT_EQ(chipsIn("labeled").size(), 60u);
    for (size_t i = 0; i < 60; ++i) {
        const auto file = RasterSource::open(path("labeled/" + chipsIn("labeled")[i].first));
        const GridGeometry chip = file->info()->grid();
        // The chip is laid on the cells of the image, so its middle can be off by half a cell,
        // which is 0.25 metres, in each direction.
        const Coord middle = chip.extent().centre(), wanted = extentOf(shapes_[i].second).centre();
        EXPECT_NEAR(middle.x, wanted.x, 0.25 + 1e-6) << "half a cell";
        EXPECT_NEAR(middle.y, wanted.y, 0.25 + 1e-6);
        EXPECT_EQ(chip.columns, 32);
        const OwnedPlane pixel(1, 1, PT_U32);
        // With an even number of columns the middle falls between two pixels, and the one read
        // here begins right there.
        file->read(1, {chip.columns / 2.0, chip.rows / 2.0, 1, 1}, pixel.plane());
        const Coord cell = grid_.cellsAt(middle);
        // The middle lies on a corner of cells, so adding 0.5 before the cast rounds to that
        // corner even if the number comes out slightly too small.
        EXPECT_EQ(pixel.plane().as<uint32_t>().at(0, 0),
                  valueAt(static_cast<int32_t>(cell.x + 0.5), static_cast<int32_t>(cell.y + 0.5)))
            << "a copy, and no mixture";
    }
    // Nothing can be centred if there is no table of features.
    EXPECT_EQ(run("none", 0, nullptr), E_INVALIDARG);
    set("OutputFolder", "");
    EXPECT_EQ(create<IExportTrainingData>(classes::ExportTrainingData)
                  ->Export(openDataset(path("image.tif")).get(), nullptr, nullptr, features_.get(), nullptr,
                           parameters_.get(), nullptr, result_.out()),
              E_INVALIDARG);
}

// Each case runs one export with some parameters changed and compares the whole map and a part of
// the first label file.
TEST_F(Export, LabelsFollowWhatIsAskedOfThem) {
    TableSchema schema;
    schema.fields = {{"Class", FieldType::integer},
                     {"MultiLabel_Roof & <x>", FieldType::integer},
                     {"multilabel_Tree", FieldType::integer}};
    schema.reference = map_;
    // Makes a table with one row per shape. The class counts from 1, the second field is set only
    // in the first row and the third one in all, so the first shape belongs to both labels.
    const auto tableOf = [&](const char* name, const std::vector<Shape>& shapes) {
        schema.shape = shapes[0].kind;
        Database base = Database::open(path(name), Database::create);
        Table table = base.createTable("Some", schema);
        Transaction change(base);
        for (size_t i = 0; i < shapes.size(); ++i) {
            Row row = table.newRow();
            row.values = {int64_t(i + 1), int64_t{i == 0}, int64_t{1}};
            row.shape = shapes[i];
            table.insert(row);
        }
        change.commit();
        return newTable(table);
    };
    // Half of the first square lies in the first chip, and 30 % of the second one.
    const Ref<ITable> squares = tableOf("squares.gpkg", {polygonOf(Box2{500123, 5499980, 500133, 5499990}),
                                                         polygonOf(Box2{500125, 5499950, 500135, 5499960})}),
                      points = tableOf("points.gpkg", {pointShape({500050, 5499950}), pointShape({500100, 5499950})});
    // The first chip ends at 500128, so it holds 5 of the 10 metres of the first square and 3 of
    // the second. A ratio of 0.5 keeps the one that reaches it exactly. Its left side is 123
    // metres from the edge, or 246 pixels. A point 50 metres from both edges lies at pixel 100,
    // and a buffer of 5 metres makes its box reach from 90 to 110.
    const struct {
        const char *what, *format;
        const Ref<ITable>& features;
        std::vector<std::pair<const char*, Variant>> more;
        std::string list, label;  // expected part of the first chip's files
        ptrdiff_t lines = 0;      // expected number of lines in `label`; 0: any
    } cases[] = {
        {"what lies in a chip to a small share",
         "KITTI_rectangles",
         squares,
         {{"MinPolygonOverlapRatio", 0.5}},
         "images/000000000000.tif labels/000000000000.txt\nimages/000000000001.tif labels/000000000001.txt\n",
         "  1 0.00 0 0  246.00   20.00  256.00   40.00 0 0 0 0 0 0 0\n",
         1},
        {"more classes than are listed",
         "KITTI_rectangles",
         squares,
         {{"NumClasses", 7}},
         "images/000000000000.tif labels/000000000000.txt\nimages/000000000001.tif labels/000000000001.txt\n",
         "  1 0.00 0 0  246.00   20.00  256.00   40.00 0 0 0 0 0 0 0\n"},
        {"points without a size",
         "Labeled_Tiles",
         points,
         {},
         "images/000000000000.tif 1\nimages/000000000001.tif 2\n",
         ""},
        {"points with one",
         "KITTI_rectangles",
         points,
         {{"BufferRadius", 5.0}},
         "images/000000000000.tif labels/000000000000.txt\n",
         "  1 0.00 0 0   90.00   90.00  110.00  110.00 0"},
        {"several classes",
         "MultiLabeled_Tiles",
         squares,
         {{"ClassValueFieldIndex", -1}, {"NumClasses", 0}},
         "images/000000000000.tif labels/000000000000.xml\nimages/000000000001.tif labels/000000000001.xml\n",
         "<name>Roof &amp; &lt;x&gt;,Tree</name>"},
    };
    set("ClassValuesArray", Variant(newLongArray(std::vector<int32_t>{1, 2})));
    set("StrideX", size);
    set("StrideY", size);
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        std::vector<std::pair<const char*, Variant>> before;
        // Notes the old value before setting the new one. The comma keeps this order.
        for (const auto& [name, value] : one.more)
            before.emplace_back(name, property(parameters_.get(), name)), set(name, value);
        set("MetaDataFormat", one.format);
        ASSERT_EQ(run(one.what, 0, one.features.get()), S_OK);
        // Puts the parameters back before the comparisons, so a case that differs doesn't disturb
        // the next one.
        for (const auto& [name, value] : before) set(name, value);
        const std::string list = readFile(path(one.what + std::string("/map.txt")));
        EXPECT_EQ(list, one.list);
        if (one.label.empty()) continue;
        const std::string label = readFile(path(one.what + ("/" + chipsIn(one.what)[0].second)));
        EXPECT_NE(label.find(one.label), std::string::npos) << label;
        if (one.lines > 0) {
            EXPECT_EQ(std::ranges::count(label, '\n'), one.lines) << label;
        }
    }

    // A right triangle with legs of 30 metres or 60 pixels covers 60 * 60 / 2 = 1800 pixels. The
    // rest of the chip has to be 0. The tolerance of 60 allows about one pixel per row along the
    // slanted side.
    const Coord corner{500050, 5499990};
    Shape triangle;
    triangle.kind = ShapeKind::polygon;
    triangle.addPart(std::vector<Coord>{corner, {corner.x + 30, corner.y}, {corner.x, corner.y - 30}});
    set("MetaDataFormat", "Labeled_Tiles");
    set("CropTileModeName", "FIXED_SIZE");
    set("BlackenAroundFeature", 1);
    ASSERT_EQ(run("alone", 0, tableOf("triangle.gpkg", {triangle}).get()), S_OK);
    const auto chip = pixelsOf<uint32_t>("alone/images/000000000000.tif", PT_U32);
    // Pixels inside of the triangles.
    EXPECT_NEAR(static_cast<double>(chip.size() - std::ranges::count(chip, 0u)), 1800, 60);
}

// Exports to a folder and to a store and expects the same files in both, though one export has no
// workers and the other 8.
TEST_F(Export, GoesToStoresAsItGoesToFolders) {
    set("StrideX", size);
    set("StrideY", size);
    ASSERT_EQ(run("local", 0, features_.get()), S_OK);
    TestStore store;
    // The first line has number 3, which the new export uses again, so it must go. The other image
    // has no such number, and its line must stay ahead of the new ones.
    store.files["chips/map.txt"] = "images/000000000003.tif old\nimages/older.tif labels/old\n";
    set("OutputFolder", std::string(TestStore::place) + "chips");
    const auto whole = create<IExportTrainingData>(classes::ExportTrainingData);
    check(whole->put_NumWorkers(8));
    ASSERT_EQ(whole->Export(openDataset(path("image.tif")).get(), nullptr, nullptr, features_.get(), nullptr,
                            parameters_.get(), nullptr, result_.out()),
              S_OK);
    EXPECT_EQ(store.files["chips/map.txt"], "images/older.tif labels/old\n" + readFile(path("local/map.txt")));
    for (const auto& [image, label] : chipsIn("local")) {
        for (const std::string& name : {image, label}) {
            const std::string found = store.files["chips/" + name], expected = readFile(path("local/" + name));
            EXPECT_TRUE(found == expected) << name << " " << found.size() << " " << expected.size();
        }
    }
}

// Workers share a copy of a shapefile.
TEST_F(Export, WorkersFindTheFeaturesOfShapefiles) {
    std::filesystem::create_directory(path("shapes"));
    Ref<IFields> fields;
    Ref<ICursor> rows;
    Ref<ITable> shapes;
    check(features_->get_Fields(fields.out()));
    check(features_->Search(nullptr, rows.out()));
    check(newFolderWorkspace(path("shapes"))->CreateTable(Bstr("shapes"), fields.get(), shapes.out()));
    CopyRows(rows.get(), nullptr, shapes.get());
    // The export without workers reads the shapefile itself and is the measure for the one that
    // shares it.
    ASSERT_EQ(run("one", 0, shapes.get()), S_OK);
    ASSERT_EQ(run("many", 8, shapes.get()), S_OK);
    EXPECT_EQ(readFile(path("one/map.txt")), readFile(path("many/map.txt")));
    const auto chips = chipsIn("one");
    // An empty list would let the comparison below pass without looking at a single label.
    EXPECT_FALSE(chips.empty());
    for (const auto& [image, label] : chips)
        EXPECT_TRUE(readFile(path("one/" + label)) == readFile(path("many/" + label))) << label;
}

// A host's own table, which fails after some rows.
class Broken final : public Object<Broken, IFeatureClass> {
public:
    Broken(Ref<ITable> rows, int32_t good) : rows_(std::move(rows)), good_(good) {}
    // Hands on the rows of a real cursor until the given number is used up, and then reports a
    // read error for each further call.
    class Rows final : public Object<Rows, ICursor> {
    public:
        Rows(Ref<ICursor> rows, int32_t good) : rows_(std::move(rows)), good_(good) {}
        // The count falls with each call, also with the one that would tell the end of the rows.
        // For 60 rows, 61 calls have to succeed before the end is reached.
        HRESULT NextRow(IRow** row) override { return good_-- > 0 ? rows_->NextRow(row) : STG_E_READFAULT; }
        HRESULT FindField(BSTR, int32_t*) override { return E_NOTIMPL; }
        HRESULT get_Fields(IFields**) override { return E_NOTIMPL; }
        HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
        HRESULT DeleteRow() override { return E_NOTIMPL; }
        HRESULT InsertRow(IRow*, int64_t*) override { return E_NOTIMPL; }
        HRESULT Flush() override { return E_NOTIMPL; }

    private:
        const Ref<ICursor> rows_;
        int32_t good_;
    };
    // Each search gets a cursor with a count of its own, so reading the table twice doesn't use up
    // the rows sooner.
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override {
        Ref<ICursor> rows;
        const HRESULT found = rows_->Search(filter, rows.out());
        return failed(found) ? found : give(cursor, make<Rows>(rows, good_));
    }
    // The fields and the search are all that this table offers. The other methods refuse, and an
    // export from it still has to succeed.
    HRESULT get_Fields(IFields** fields) override { return rows_->get_Fields(fields); }
    HRESULT FindField(BSTR name, int32_t* index) override { return rows_->FindField(name, index); }
    HRESULT get_OIDFieldName(BSTR*) override { return E_NOTIMPL; }
    HRESULT AddField(IField*) override { return E_NOTIMPL; }
    HRESULT AddIndex(BSTR) override { return E_NOTIMPL; }
    HRESULT CreateRowBuffer(IRow**) override { return E_NOTIMPL; }
    HRESULT GetRow(int64_t, IRow**) override { return E_NOTIMPL; }
    HRESULT GetRows(VARIANT, ICursor**) override { return E_NOTIMPL; }
    HRESULT RowCount(IQueryFilter*, int64_t*) override { return E_NOTIMPL; }
    HRESULT Update(IQueryFilter*, ICursor**) override { return E_NOTIMPL; }
    HRESULT Insert(ICursor**) override { return E_NOTIMPL; }
    HRESULT UpdateSearchedRows(IQueryFilter*, IRow*) override { return E_NOTIMPL; }
    HRESULT DeleteSearchedRows(IQueryFilter*) override { return E_NOTIMPL; }
    HRESULT Select(IQueryFilter*, ISelectionSet**) override { return E_NOTIMPL; }
    HRESULT get_ShapeType(vexaGeometryType*) override { return E_NOTIMPL; }
    HRESULT get_ShapeFieldName(BSTR*) override { return E_NOTIMPL; }

private:
    const Ref<ITable> rows_;
    const int32_t good_;
};

// An error while reading must not pass for the end of the table, or an export would silently lack
// features.
TEST_F(Export, FailsWithItsTableOrIsComplete) {
    set("MetaDataFormat", "KITTI_rectangles");
    set("StrideX", size);
    set("StrideY", size);
    // With 60 the error comes after the last row, in place of the end. Even then the export has to
    // fail.
    for (const int32_t good : {0, 1, 59, 60})
        EXPECT_EQ(run("broken", 0, Ref<IFeatureClass>(make<Broken>(features_, good)).get()), STG_E_READFAULT) << good;
    EXPECT_FALSE(fileExists(path("broken/map.txt")));
    // One more successful call reaches the real end of the rows.
    ASSERT_EQ(run("broken", 0, Ref<IFeatureClass>(make<Broken>(features_, 61)).get()), S_OK);
    EXPECT_EQ(chipsIn("broken").size(), 12u);
    // The line has no line break at its end. If the export just appended to it, this line and the
    // first new one would become one, and the count below would be 12 and not 13.
    replaceFile(path("broken/map.txt"), "images/older.tif labels/old");  // left by an interrupted export
    ASSERT_EQ(run("broken", 0, features_.get()), S_OK);
    EXPECT_EQ(chipsIn("broken").size(), 13u);
}

// Looks at the blocks that are handed to workers, without running them. The stride in x is half a
// tile, so a tile counts for two chips.
TEST_F(Export, WorkIsDividedAmongWorkersAndLeftOutWhereNothingIs) {
    // 63 x 44 tiles
    set("TileSizeX", 16);
    set("TileSizeY", 16);
    set("StrideX", 8);
    set("StrideY", 16);
    set("FeatureFilter", Variant(newQueryFilter("Class = 7")));
    Table table = tableBehind(features_.get());
    Transaction change(table.database());
    Row row = table.newRow();
    row.values[0] = int64_t{7};
    // One small feature in the first block and one in the last. The second lies near cell (980,
    // 679), which is tile (61, 42).
    row.shape = polygonOf(Box2{500003, 5499990, 500004, 5499991});
    table.insert(row);
    row.shape = polygonOf(Box2{500490, 5499660, 500491, 5499661});
    table.insert(row);
    change.commit();
    Ref<IRaster> raster;
    check(openDataset(path("image.tif")).query<IRasterDataset2>()->CreateFullRaster(raster.out()));
    const struct {
        int32_t workers;
        bool isEverywhere;
        std::vector<std::array<int32_t, 6>> parts;  // id, column, row, columns, rows, number of the first chip
    } cases[] = {
        {1, true, {{0, 0, 0, 50, 44, 0}, {1, 50, 0, 13, 44, 4400}}},
        {4, false, {{0, 0, 0, 13, 13, 0}, {19, 52, 39, 11, 5, 338}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.workers);
        set("OutputNoFeatureTiles", one.isEverywhere);
        const auto commands = create<IExportTrainingDataCommands>(classes::ExportTrainingDataCommands);
        check(commands->Init(Bstr("Any"), parameters_.get(), raster.get(), features_.get(), one.workers));
        std::vector<std::array<int32_t, 6>> found;
        Ref<IRasterCommand> command;
        // The command is released before the next one is taken. S_FALSE tells the end and isn't an
        // error, so check() lets it through.
        for (; check(commands->Next(command.out())) == S_OK; command = nullptr) {
            Variant argument;
            int32_t id = 0;
            check(command->get_ID(&id)), check(command->get_Argument(argument.out()));
            // A parameter that is missing shows up as -1, which no expected part contains.
            const auto number = [&](const char* name) {
                return static_cast<int32_t>(property(argument.object<IPropertySet>().get(), name, -1.0));
            };
            found.push_back({id, number("nPosX"), number("nPosY"), number("nTilesXCurr"), number("nTilesYCurr"),
                             number("nStartTileIndexThisBundle")});
        }
        EXPECT_EQ(found, one.parts);
        // Asking again after the end gives the same answer.
        EXPECT_EQ(commands->Next(command.out()), S_FALSE);
    }
}

// The second export writes its first block anew and then fails in the next one. The map must then
// list the new chips and those of the first export that weren't replaced, each once.
TEST_F(Export, ListsEachChipOnceThoughItBreaksOff) {
    // two blocks
    set("TileSizeX", 19);
    set("StrideX", 19);
    set("StrideY", size);
    ASSERT_EQ(run("again", 0, features_.get()), S_OK);
    const size_t all = chipsIn("again").size();
    Table table = tableBehind(features_.get());
    Transaction change(table.database());
    Row row = table.newRow();
    row.values[0] = int64_t{9};  // a value without a class, visible in the second block only
    // Columns 960 to 979 of the image, which are in tiles 50 and 51 of 19 cells each.
    row.shape = polygonOf(Box2{500480, 5499990, 500490, 5499999});
    table.insert(row);
    change.commit();
    ASSERT_EQ(run("again", 0, features_.get()), E_FAIL);
    std::set<std::string> images;
    for (const auto& [image, label] : chipsIn("again")) EXPECT_TRUE(images.insert(image).second) << image;
    EXPECT_EQ(images.size(), all);
}

// Lets an export go on for a given number of questions and stops it at each one after that, which
// breaks it off at a point the test can choose.
class StopAfter final : public Object<StopAfter, ITrackCancel> {
public:
    explicit StopAfter(int32_t questions) : left_(questions) {}
    HRESULT Cancel() override { return S_OK; }
    HRESULT Reset() override { return S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return *goOn = left_-- > 0 ? VARIANT_TRUE : VARIANT_FALSE, S_OK; }

private:
    // Atomic, so that questions from several threads are counted correctly.
    std::atomic<int32_t> left_;
};

// Without a start index an export into the folder of a stopped one takes up its work. After enough
// attempts the folder must look as if it had never been stopped.
TEST_F(Export, GoesOnWhereItWasStopped) {
    set("StartTileIndex", Variant());
    set("TileSizeX", 16);
    set("StrideX", 16);
    set("StrideY", size);
    const auto mapOf = [&](const std::string& folder) { return readFile(path(folder + "/map.txt")); };
    ASSERT_EQ(run("whole", 0, features_.get()), S_OK);
    int32_t stops = 0;
    // Each attempt may ask 60 questions more than the one before, so the work gets done at last.
    // The upper limit ends the loop if it never does.
    for (int32_t questions = 20; questions < 5000; questions += 60, ++stops) {
        cancel_ = make<StopAfter>(questions);
        if (run("stopped", 0, features_.get()) == S_OK) break;
    }
    cancel_ = nullptr;
    // With fewer stops the test would say little about resuming.
    EXPECT_GT(stops, 1);
    EXPECT_EQ(mapOf("stopped"), mapOf("whole"));
    const auto names = [&](const std::string& folder) {
        std::set<std::string> all;
        for (const files::Entry& entry : files::list(path(folder), true)) all.insert(entry.name);
        return all;
    };
    // Compares the names of all files, so nothing that marks unfinished work may remain either.
    EXPECT_EQ(names("stopped"), names("whole"));

    // Another export into such a folder deletes nothing: users' pictures may have numbers as names, too.
    cancel_ = make<StopAfter>(80);
    EXPECT_EQ(run("left", 0, features_.get()), E_ABORT);
    cancel_ = nullptr;
    // Puts a picture into the folder that the export didn't make, though its name looks like a
    // number of a chip.
    std::filesystem::copy(path("whole/images/000000000000.tif"), path("left/images/000000000900.tif"));
    const auto before = names("left");
    set("StrideX", 8);
    // The stride differs from that of the stopped export, so this one can't continue it. It still
    // has to leave the files that are there.
    ASSERT_EQ(run("left", 0, features_.get()), S_OK);
    const auto after = names("left");
    for (const std::string& name : before) EXPECT_TRUE(after.contains(name) || name == "map.unfinished") << name;
}

// The second export has the same chips, but its filter finds no feature. Label files of the first
// one would then describe features that are no longer there.
TEST_F(Export, ChipsMadeAnewKeepNoLabelsOfBefore) {
    set("ClassNamesArray", Variant(newStringArray(std::vector<std::string>{"wood", "water"})));
    set("StrideX", size);
    set("StrideY", size);
    set("OutputNoFeatureTiles", 1);
    for (const std::string format : {"KITTI_rectangles", "Classified_Tiles", "RCNN_Masks"}) {
        SCOPED_TRACE(format);
        set("MetaDataFormat", format);
        set("FeatureFilter", Variant());
        ASSERT_EQ(run(format, 0, features_.get()), S_OK);
        set("FeatureFilter", Variant(newQueryFilter("Class = 7")));
        ASSERT_EQ(run(format, 0, features_.get()), S_OK);
        // The 4 x 3 tiles are all exported again, since chips without features are wanted.
        EXPECT_EQ(chipsIn(format).size(), 12u);
        // Folders may stay, and only files count as labels left behind.
        for (const files::Entry& entry : files::list(path(format + "/labels"), true))
            EXPECT_TRUE(entry.facts.isFolder) << entry.name;
    }
}

// Four exports write the same numbers into one folder at the same time. Whichever ends last, the
// map must list each image once and its labels must exist.
TEST_F(Export, SeveralIntoOneFolderTakeTurns) {
    set("OutputFolder", path("shared"));
    set("TileSizeX", 100);
    std::vector<std::future<HRESULT>> all;
    for (int32_t i = 0; i < 4; ++i)
        all.push_back(std::async(std::launch::async, [this] {
            // Each thread has its own result and opens the image for itself. result_ would be
            // written by all of them at once.
            Ref<IPropertySet> result;
            return create<IExportTrainingData>(classes::ExportTrainingData)
                ->Export(openDataset(path("image.tif")).get(), nullptr, nullptr, features_.get(), nullptr,
                         parameters_.get(), nullptr, result.out());
        }));
    for (auto& one : all) EXPECT_EQ(one.get(), S_OK);
    std::set<std::string> images;
    for (const auto& [image, label] : chipsIn("shared")) {
        EXPECT_TRUE(images.insert(image).second) << image;
        EXPECT_TRUE(fileExists(path("shared/" + label)));
    }
}

// Without a start index, an export into a finished folder continues its numbers. This is allowed
// only if format, classes and sizes agree with what is there.
TEST_F(Export, FurtherChipsComeToThoseThatAreThereIfTheyAreAlike) {
    set("StartTileIndex", Variant());
    set("StrideX", size);
    set("StrideY", size);
    set("ClassNamesArray", Variant(newStringArray(std::vector<std::string>{"wood", "water"})));
    ASSERT_EQ(run("more", 0, features_.get()), S_OK);
    const std::string first = readFile(path("more/map.txt")), image = readFile(path("more/images/000000000000.tif"));
    set("FeatureFilter", Variant(newQueryFilter("Class = 4")));
    ASSERT_EQ(run("more", 0, features_.get()), S_OK);
    // The new lines come after the old ones, which stay as they were.
    EXPECT_TRUE(readFile(path("more/map.txt")).starts_with(first));
    EXPECT_TRUE(readFile(path("more/images/000000000000.tif")) == image);
    // Triangles of class 4 are found in all 12 tiles, so the second export adds as many chips as
    // the first one made. The last number is then 23.
    EXPECT_EQ(chipsIn("more").size(), 24u);
    EXPECT_EQ(chipsIn("more").back().second, "labels/000000000023.tif");
    // Each of these would mix unlike chips in one folder: other labels, another image format,
    // other classes or another size.
    for (const auto& [name, value] : {std::pair<const char*, Variant>("MetaDataFormat", "KITTI_rectangles"),
                                      {"MetaDataFormat", "RCNN_Masks"},
                                      {"ImageFormat", "MRF"},
                                      {"ClassValuesArray", Variant(newLongArray(std::vector<int32_t>{0, 1, 4}))},
                                      {"TileSizeX", size / 2}}) {
        const Variant before = property(parameters_.get(), name);
        set(name, value);
        EXPECT_EQ(run("more", 0, features_.get()), E_INVALIDARG) << name;
        set(name, before);
    }
    // The refused exports have added nothing to the map.
    EXPECT_EQ(chipsIn("more").size(), 24u);
}

TEST_F(Export, WhatCantBeRightIsRefused) {
    // Sizes and strides have to be above 0, and the format must be known. The class value 70000
    // doesn't fit into labels of 16 bits, which end at 65535.
    const std::pair<const char*, Variant> wrong[] = {
        {"TileSizeX", 0},
        {"StrideY", -1},
        {"StrideDegree", 0.0},
        {"MetaDataFormat", "Nonsense"},
        {"ClassValuesArray", Variant(newLongArray(std::vector<int32_t>{1, 70000}))}};
    for (const auto& [name, value] : wrong) {
        const Variant before = property(parameters_.get(), name);
        set(name, value);
        EXPECT_EQ(run("wrong", 0, features_.get()), E_INVALIDARG) << name;
        set(name, before);
    }
    set("ClassValuesArray", Variant(newLongArray(std::vector<int32_t>{1, 5})));
    // The list of classes is fine by itself, so this shows only when the features are read. Hence
    // another code than for wrong parameters.
    EXPECT_EQ(run("wrong", 0, features_.get()), E_FAIL);  // some features have class 4
    set("MetaDataFormat", "RCNN_Masks");
    // This format uses the names of classes as folders. Names that would lead out of the folder,
    // have no text or contain a separator are refused, and so is a second "wood", which would
    // share the folder of the first.
    for (const char* name : {"../x", "", "..", "a\\b", "wood"}) {
        set("ClassNamesArray", Variant(newStringArray(std::vector<std::string>{"wood", name})));
        EXPECT_EQ(run("wrong", 0, features_.get()), E_INVALIDARG) << name;
    }
}

}  // namespace
}  // namespace vexa
