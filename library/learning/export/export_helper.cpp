// Exports the chips and labels of one block of tiles, and returns statistics of them.
#include <vexa/training_data.h>

#include "learning/export/chip_labels.h"
#include "learning/export/label_counts.h"
#include "learning/export/label_formats.h"
#include "learning/export/label_images.h"
#include "learning/export/sequence_image.h"
#include "learning/tile_grid.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/core/progress.h"
#include "platform/core/record.h"
#include "platform/function_rasters/palette_colors.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/small_raster.h"
#include "statistics/accumulate.h"
#include "statistics/real_planes.h"

#include <cmath>
#include <cstdio>

namespace vexa {
namespace {

// Cuts chips from one or two images, writes them with their labels into numbered files, and
// returns the map lines and statistics as a property set. The constructor reads the parameters and
// brings the images to the cells of the export. run() then cuts either a block of tiles, through
// exportBlock() and exportChip(), or chips around features, through exportFeatures() and
// exportFeature(). Both ways share nextNumber_, lines_ and the counts, which advance only once a
// chip is written. ExportTrainingDataHelper wraps one such run in each call of Export().
class ChipExport {
public:
    // The order of the steps matters: wholeImage_ and cells_ come first, because shownInCells()
    // needs both to prepare the images. Sizes below 1 and formats that can't hold the pixels fail
    // here, before run() makes folders for images or labels.
    explicit ChipExport(const Args& args)
        : args_(args),
          options_(args),
          classes_(args, {}, options_.labels.classes),
          target_(folderFor(args)),
          folder_(isWholeName(target_) || args.number("RunDistributed", 0) != 0 ? scratch_.makeFolder("chips_")
                                                                                : target_),
          features_(LabelCounts::features, classes_.values.size()),
          pixels_(LabelCounts::pixels, classes_.values.size()),
          instanceClasses_(args, "Instance", options_.labels.writeEach ? ClassUse::labelFolders : ClassUse::told),
          instances_(LabelCounts::features, instanceClasses_.values.size()),
          isOfSequence_(!args.text("CurrentImageInSequence").empty()) {
        const auto raster = args.required("Raster").object<IRaster>("Raster"), second = args.object<IRaster>("Raster2"),
                   classified = args.object<IRaster>("ClassifiedRaster");
        if (isOfSequence_) {
            SequenceImage image(args, options_, raster.get(), {second, classified});
            wholeImage_ = image.wholeImage;
            cells_ = image.cells;
            area_ = image.area;
        } else {
            const auto extent = args.object<IEnvelope>("Extent");
            const auto width = args.number<int32_t>("Width", 0), height = args.number<int32_t>("Height", 0);
            if (!extent || width < 1 || height < 1) fail(E_INVALIDARG, "The chips have no extent, width or height.");
            // Chips are placed in the reference of the extent, which replaces the one found for
            // the raster. In image space the one from ImagePlace stays.
            wholeImage_ = ImagePlace(raster.get(), options_.inImageSpace);
            if (!options_.inImageSpace)
                check(extent.query<IGeometry>()->get_SpatialReference(wholeImage_.reference.out()));
            cells_ = GridGeometry::divided(boxOf(extent.get()), width, height);
        }
        // An image of a sequence can leave no cells to export. files_ and images_ then stay empty,
        // and run() has to get to its result without touching either.
        if (cells_.cellCount() == 0) return;
        files_.emplace(folder_, options_.format, systemOf(wholeImage_.reference.get()));
        // images_[0] is the main image and images_[1] the optional second one. exportChip()
        // matches its blocks with the images by this order. The classified raster isn't in the
        // list, because it is read without smoothing and written as labels.
        images_.push_back({pictureIn(raster), "images", {}});
        if (second) images_.push_back({pictureIn(second), "images2", {}});
        if (classified) classifiedRaster_ = shownInCells(classified);
        if (const auto mask = args.object<IGeometry>("MaskPolygon"))
            mask_ = shapeIn(mask.get(), wholeImage_.reference.get());
        for (Image& image : images_) {
            const SourceBands pixels = vexa::pixelsOf(image.raster.get());
            image.writer = std::make_shared<SmallRasterWriter>(systemOf(wholeImage_.reference.get()),
                                                               descriptionsOf(*pixels.source));
            // The comparison counts as 1 or 0, so four bands of which the last is opacity give a
            // colorCount of 3.
            image.colorCount = static_cast<size_t>(pixels.count - endsWithOpacity(pixels));
            files_->checkHolds(pixels.count, pixels.shape().type());
        }
    }

    Ref<IPropertySet> run() {
        const auto number = [&](const char* name) { return args_.number(name, 0.0); };
        const double firstNumber = number("nStartTileIndexThisBundle");
        // The condition is written so that NaN fails, too. Whole numbers of this size are exact in
        // a double, so the count of written chips can be had by subtraction below.
        if (!(firstNumber >= 0 && firstNumber < 1e15)) fail(E_INVALIDARG, "The number of the first chip is below 0.");
        nextNumber_ = static_cast<int64_t>(firstNumber);
        // An image of a sequence is exported whole, as one block of all its tiles. Otherwise the
        // caller gives the block in tiles, and numbers that are left out count as 0, which leaves
        // nothing to export.
        const CellWindow block =
            isOfSequence_
                ? TileGrid{cells_, options_.width, options_.height}.allTiles()
                : CellWindow{args_.number<int32_t>("nPosX", 0), args_.number<int32_t>("nPosY", 0),
                             args_.number<int32_t>("nTilesXCurr", 0), args_.number<int32_t>("nTilesYCurr", 0)};
        // Centred chips follow the features, so the block of tiles plays no part for them.
        if (options_.areCentred() && cells_.cellCount() > 0) exportFeatures();
        else if (!block.isEmpty()) exportBlock(block);
        // The working folder is copied in one go after the last chip. If a chip fails, its
        // exception skips this line, and the target gets nothing from the working folder.
        if (folder_ != target_ && !lines_.empty()) files::copy(folder_, target_);

        const Ref<IPropertySet> result = newPropertySet();
        const auto put = [&](const char* name, const Variant& value) { setProperty(result.get(), name, value); };
        // A first number of 4400 and 12 chips give 12 tiles written and 4412 as the next number.
        put("NumTilesWrittenThisBundle", static_cast<double>(nextNumber_) - firstNumber);
        put("NextTileIndexThisBundle", static_cast<double>(nextNumber_));
        put("NumTilesRead", number("NumTilesRead"));
        put("NumTilesTotal", number("NumTilesTotal"));
        // Without a line no chip was written, and images_ may be empty. This return must therefore
        // stay before images_[0].
        if (lines_.empty()) return result;
        put("MapFileLinesThisBundle", Variant(newStringArray(lines_)));
        if (features_.images > 0) put("ExportTrainStatsThisBundle", Variant(features_.storedForm()));
        if (instances_.images > 0) put("InstanceTrainStatsThisBundle", Variant(instances_.storedForm()));
        if (pixels_.images > 0) put("ClassPixelStatsThisBundle", Variant(pixels_.storedForm()));
        put("AccuTileStatsThisBundle", images_[0].numbers());
        if (images_.size() > 1) put("AccuTileStats2ThisBundle", images_[1].numbers());
        return result;
    }

private:
    struct Image {
        Ref<IRaster> raster;
        std::string folder;
        std::vector<BandStatistics> bands;
        std::shared_ptr<const SmallRasterWriter> writer = nullptr;
        size_t colorCount = 0;  // bands without the one that tells opacity, which is valid where nothing is seen

        // Gives seven numbers for each band, band after band: minimum, maximum, the finished mean
        // and deviation, then mean, squares and weight of the running sums. Three bands make a
        // list of 21. finished() returns a result of its own, so the running sums are reported as
        // they stand.
        Variant numbers() const {
            std::vector<double> numberList;
            for (const BandStatistics& band : bands) {
                const BandStatistics done = band.finished();
                const Moments& sums = band.running;
                numberList.insert(numberList.end(), {sums.minimum, sums.maximum, done.mean, done.deviation, sums.mean,
                                                     sums.squares, sums.weight});
            }
            return Variant(newDoubleArray(numberList));
        }
    };

    // Resamples an image to the cells of the export, so that all images of a chip show the same ground.
    Ref<IRaster> shownInCells(const Ref<IRaster>& given) const {
        // The copy takes the new reference and grid. The reference is set first, because the cells
        // are measured in it.
        const Ref<IRaster> own = copyOf(given);
        if (wholeImage_.reference && !options_.inImageSpace)
            check(own.query<IRasterProps>()->put_SpatialReference(wholeImage_.reference.get()));
        setGrid(own.get(), cells_);
        return own;
    }

    // What the image files hold. Pixels that can't be seen are invalid, so JPEG files do without their opacity.
    Ref<IRaster> pictureIn(const Ref<IRaster>& given) const {
        const Ref<IRaster> own = shownInCells(given);
        const SourceBands pixels = vexa::pixelsOf(own.get());
        if (options_.format.name == "JPEG" && endsWithOpacity(pixels))
            check(own.query<IRasterBandCollection>()->Remove(pixels.count - 1));
        return inColors(own);
    }
    // A single band doesn't count as opacity, so at least one band is left for the colours.
    static bool endsWithOpacity(const SourceBands& pixels) {
        return pixels.count > 1 && colorRoleOf(*pixels.source, pixels.firstBand + pixels.count - 1) == opacityRole;
    }

    void makeFolders(const std::string& name, bool areSorted, const LabelClasses& classes) {
        files_->makeFolder(name);
        if (!areSorted) return;
        for (const std::string& one : classes.folders) files_->makeFolder(name + "/" + one);
    }

    // Visits rows, columns, offsets within a tile and angles in this order, which decides the
    // numbers of the chips; other loops would renumber them. With tiles of 256 cells and strides
    // of 128, column 2 has chips that start at cells 512 and 640.
    void exportBlock(const CellWindow& block) {
        for (const Image& image : images_) files_->makeFolder(image.folder);
        if (classifiedRaster_ || options_.areLabelled)
            makeFolders("labels", options_.labels.classes == ClassUse::labelFolders, classes_);
        if (options_.labels.writeEach) makeFolders("labels2", true, instanceClasses_);
        const int32_t width = options_.width, height = options_.height;
        // Features are read for all that the chips of the block can show and not just for its
        // tiles, because chips that are turned or begin late in a tile reach beyond them.
        const auto readFeatures = [&](std::optional<LabelledFeatures>& features, const char* prefix) {
            features.emplace(args_, cells_, options_.shownBy(block, cells_), options_, wholeImage_, prefix);
        };
        std::optional<LabelledFeatures> features;
        if (options_.areLabelled) readFeatures(features, "");
        if (options_.labels.writeEach) readFeatures(instanceFeatures_, "Instance");
        RasterStatusHelper status;
        // Progress is counted in tiles. The calls with 0 steps, one after each chip, add nothing
        // to it.
        status.FireStart(block.columns * block.rows);
        for (int64_t row = block.row; row < block.row + block.rows; ++row)
            for (int64_t column = block.column; column < block.column + block.columns; ++column, status.FireSteps())
                for (int32_t y = 0; y < height; y += options_.strideY)
                    for (int32_t x = 0; x < width; x += options_.strideX)
                        for (int64_t turn = 0; turn < options_.angles(); ++turn, status.FireSteps(0))
                            exportChip(
                                {cells_, static_cast<double>(column * width + x), static_cast<double>(row * height + y),
                                 width, height, static_cast<double>(turn) * options_.strideDegree},
                                features ? &*features : nullptr);
    }

    // Cuts chips around features, one for each angle. In a sequence both areas come from
    // SequenceImage; otherwise the features are taken from SubExtent and the exported extent is
    // that of the cells.
    void exportFeatures() {
        Box2 exportedExtent = area_;
        if (!isOfSequence_) {
            const auto sides = valuesOf(args_.required("SubExtent").object<IDoubleArray>("SubExtent").get());
            if (sides.size() != 4) fail(E_INVALIDARG, "The area of the features doesn't have four sides.");
            // SubExtent lists both x values before both y values, while Box2 takes the lower
            // corner and then the upper one. Hence the places 0, 2, 1, 3.
            area_ = {sides[0], sides[2], sides[1], sides[3]};
            exportedExtent = cells_.extent();
        }
        makeFolders("images", options_.labels.classes == ClassUse::imageFolders, classes_);
        if (options_.labels.write) files_->makeFolder("labels");
        const std::vector<CentredFeature> features =
            centredFeatures(args_, args_.object<IFeatureClass>("FeatureClass"), wholeImage_, exportedExtent, area_);
        RasterStatusHelper status;
        status.FireStart(static_cast<int64_t>(features.size()));
        for (const CentredFeature& feature : features) {
            const Box2 box = extentOf(feature.shape);
            // Unless all chips have one size, a side is that of the feature in cells, rounded and
            // kept between 3 and the largest size. A width of 30.37 in cells of 0.5 gives 60.74
            // and so 61. The limit is applied before the cast, which thus can't overflow.
            const auto side = [&](int32_t most, double cells) {
                return options_.haveOneSize
                           ? most
                           : std::max(3, static_cast<int32_t>(std::min<double>(most, std::floor(cells + 0.5))));
            };
            for (int64_t turn = 0; turn < options_.angles(); ++turn, status.FireSteps(0))
                exportFeature(feature, TileFrame::frameAround(cells_, feature.centre(),
                                                              side(options_.width, box.width() / cells_.cellWidth),
                                                              side(options_.height, box.height() / cells_.cellHeight),
                                                              static_cast<double>(turn) * options_.strideDegree));
            status.FireSteps();
        }
    }

    // Only the first image is cut here. The cheap test against the mask polygon comes before the
    // pixels are read, and a chip that is left out uses up no number.
    void exportFeature(const CentredFeature& feature, const TileFrame& chip) {
        if (isMasked(chip.footprint())) return;
        const Ref<IPixelBlock> block = readTile(images_[0].raster.get(), chip, ResampleBilinear);
        const std::vector<Plane> planes = planesOf(block.get());
        // Index of the pixel in the middle, row by row: a chip of 32 x 32 has it at 16 * 32 + 16 =
        // 528. A feature whose middle isn't visible gets no chip.
        const auto middle = static_cast<size_t>(chip.height / 2 * chip.width + chip.width / 2);
        if (!planes[0].mask.isValid(middle) || !hasContent(planes)) return;
        const bool isArea = feature.shape.kind == ShapeKind::polygon;
        const Box2 whole{0, 0, static_cast<double>(chip.width), static_cast<double>(chip.height)};
        ChipLabel label{feature.value, chip.inPixels(feature.shape), {whole}, {}, feature.names};
        // An upright chip that was cut to the size of its polygon is filled by it, so the box
        // stays the whole chip. With one size for all or a turned chip the box has to be found
        // from the shape and is cut off at the chip's edges.
        if (isArea && (options_.haveOneSize || chip.angle != 0))
            label.boxes = {extentOf(label.shape).intersection(whole)};
        for (const Plane& plane : planes) visitPlane(plane, [&](auto view) { view.fillInvalid(0); });
        if (isArea && args_.number("BlackenAroundFeature", 0) == 1) blackenAround(label.shape, planes);

        const std::vector<ChipLabel> labels{std::move(label)};
        const std::string number = claimNumber();
        const bool isSorted = options_.labels.classes == ClassUse::imageFolders;
        const std::string folder = isSorted ? "/" + classes_.folders[classes_.placeOf(feature.value)] : "";
        std::string line = writeImage(images_[0], folder, number, chip, planes);
        // Points and lines have their class value written straight into the map line, as in
        // "images/000000000000.tif 1". Polygons get the path of a label file, if the format has
        // one.
        if (!isArea) line += " " + numberText(feature.value);
        else if (options_.labels.write) line += " " + writeLabels(number, chip, labels, planes.size());
        features_.add(labels, classes_);
        lines_.push_back(line);
        ++nextNumber_;
    }

    // A chip has to lie in the polygon with more than 99.99 % of its area, which leaves room for
    // rounding in the intersection. Of 16384 square metres more than 16382.36 must be inside. A
    // footprint without area counts as masked.
    bool isMasked(const Shape& footprint) const {
        return mask_ && !(areaOf(intersectionOf(footprint, *mask_)) > areaOf(footprint) * 0.9999);
    }
    // Gives the next number as 12 digits and makes files_ forget what it has under this number if
    // that lies below NextTileIndex. Without NextTileIndex this happens for each chip. The number
    // isn't used up here: the callers raise nextNumber_ after the chip is written.
    std::string claimNumber() const {
        char number[32];
        std::snprintf(number, sizeof number, "%012lld", static_cast<long long>(nextNumber_));
        if (static_cast<double>(nextNumber_) < args_.number("NextTileIndex", 1e15)) files_->forget(number);
        return number;
    }
    // Adds the pixels to the statistics of the image before writing them. The first chip gives
    // `bands` its size, and later code relies on that for the number of bands.
    std::string writeImage(Image& image, const std::string& below, const std::string& number, const TileFrame& chip,
                           std::span<const Plane> planes) const {
        image.bands.resize(planes.size());
        const RealPlanes real(planes);
        for (size_t band = 0; band < planes.size(); ++band) accumulate(real.planes()[band], image.bands[band]);
        return files_->write(image.folder + below + "/" + number, chip, planes, *image.writer);
    }
    // Returns an empty text if the format writes no labels or the chip has none, so that callers
    // can leave the label out of the map line.
    std::string writeLabels(const std::string& number, const TileFrame& chip, const std::vector<ChipLabel>& labels,
                            size_t bands) const {
        if (!options_.labels.write || labels.empty()) return {};
        const std::string image = number + "." + options_.format.extension;
        return options_.labels.write(*files_, {chip, number, image, static_cast<int32_t>(bands), labels, classes_});
    }

    // Goes from cheap tests to costly ones: chips beyond the cells, without features or outside of
    // the mask polygon are dropped before pixels are read. The labels are found a second time once
    // the visible pixels are known.
    void exportChip(const TileFrame& chip, const LabelledFeatures* features) {
        const Shape footprint = chip.footprint();
        const Box2 common = extentOf(footprint).intersection(cells_.extent());
        if (!(common.width() > 0 && common.height() > 0)) return;
        std::vector<ChipLabel> labels;
        if (features) labels = features->labelsOn(chip);
        if (features && labels.empty() && !options_.withoutFeatures) return;
        if (isMasked(footprint)) return;

        const auto read = [&](const Ref<IRaster>& raster, bool isSmooth) {
            return readTile(raster.get(), chip, isSmooth ? ResampleBilinear : ResampleNearest);
        };
        std::vector<Ref<IPixelBlock>> blocks;
        for (const Image& image : images_) blocks.push_back(read(image.raster, true));
        if (classifiedRaster_) blocks.push_back(read(classifiedRaster_, false));
        // Turned chips and those at the edge can show pixels past the cells of this image. They
        // are hidden in the blocks themselves, so the masks below leave them out.
        if (isOfSequence_ && !cells_.extent().holds(extentOf(footprint)))  // nothing is labelled beyond the image
            for (const auto& block : blocks)
                hideAround(chip.inPixels(polygonOf(cells_.extent())), planesOf(block.get()));
        const Plane first = planeOf(blocks[0].get(), 0);
        // Holds the pixels that are valid in the first band of each raster, the classified one
        // included. A chip without such a pixel is dropped.
        const OwnedMask commonMask(first.mask);
        for (const auto& block : blocks) commonMask.keepCommon(planeOf(block.get(), 0).mask);
        if (!commonMask.anyValid()) return;
        // Features beyond the image get no labels, or detectors would learn that black is a tree.
        const OwnedMask visiblePixels(first.mask.size(), true);
        // A pixel is visible if each image has a valid colour there. Opacity bands are left out
        // through colorCount, as they are valid where nothing is seen. The blocks of the images
        // come first, so both lists share the index i.
        for (size_t i = 0; i < images_.size(); ++i) {
            const std::vector<Plane> planes = planesOf(blocks[i].get());
            visiblePixels.keepCommon(validInAny(std::span(planes).first(images_[i].colorCount)));
        }
        // The labels found at first stay if nothing is hidden. Otherwise features may have
        // vanished, and the chip is then kept only if chips without features are wanted and the
        // first image has content.
        if (features && !visiblePixels.allValid()) labels = features->labelsOn(chip, &visiblePixels);
        if (features && labels.empty() && !(options_.withoutFeatures && hasContent(planesOf(blocks[0].get())))) return;
        for (const auto& block : blocks)
            for (const Plane& plane : planesOf(block.get())) {
                // Without features the rasters show only what they have in common. With features
                // each keeps its own mask, since the labels are already limited to visible pixels.
                if (!features) plane.mask.keepCommon(commonMask);
                visitPlane(plane, [](auto view) { view.fillInvalid(0); });
            }

        const std::string number = claimNumber();
        std::string line;
        for (size_t i = 0; i < images_.size(); ++i) {
            const std::string path = writeImage(images_[i], {}, number, chip, planesOf(blocks[i].get()));
            line += i == 0 ? path : " " + path + " ";
        }
        std::string label;
        // A classified raster goes before features as the source of labels. Its block was added
        // last, so it is blocks.back().
        if (classifiedRaster_) {
            label = files_->writeLabels("labels/" + number, chip, planesOf(blocks.back().get()), {});
            pixels_.add(planeOf(blocks.back().get(), 0), classes_);
        } else if (features) {
            // The number of bands is known only after writeImage(), so the images must be written
            // before the labels.
            label = writeLabels(number, chip, labels, images_[0].bands.size());
            // A chip without labels still counts as an image in the statistics.
            if (labels.empty()) ++features_.images;
            else features_.add(labels, classes_);
        }
        // Formats with a second set of labels write it to "labels2" under the same number. Its
        // path follows the first label in the map line, with a space between them only if there is
        // a first one.
        if (instanceFeatures_) {
            const std::vector<ChipLabel> instances = instanceFeatures_->labelsOn(chip, &visiblePixels);
            const std::string more =
                options_.labels.writeEach(*files_, {chip, number, {}, 0, instances, instanceClasses_, "labels2"});
            if (!more.empty()) label += (label.empty() ? "" : " ") + more;
            if (!instances.empty()) instances_.add(instances, instanceClasses_);
        }
        lines_.push_back(label.empty() ? line : line + " " + label);
        ++nextNumber_;
    }

    // Only a reference, so the Args must outlive this object, as they do in Export().
    const Args& args_;
    const ChipOptions options_;
    const LabelClasses classes_;
    const std::string target_;
    // Has to be declared before folder_, whose initializer may already ask it for a folder.
    ScratchFileHelper scratch_;
    const std::string folder_;  // a local working folder; cloud stores and remote disks get all files at the end
    ImagePlace wholeImage_;     // grid and reference of the whole image
    GridGeometry cells_;        // the cells that are exported
    Box2 area_;                 // area of the features that get centred chips
    std::optional<ChipFiles> files_;
    std::vector<Image> images_;
    Ref<IRaster> classifiedRaster_;
    std::optional<Shape> mask_;
    LabelCounts features_, pixels_;
    const LabelClasses instanceClasses_;
    LabelCounts instances_;
    const bool isOfSequence_;
    // Filled by exportBlock() if the format writes a second set of labels, and empty otherwise.
    std::optional<LabelledFeatures> instanceFeatures_;
    int64_t nextNumber_ = 0;
    std::vector<std::string> lines_;  // lines for "map.txt"
};

class ExportTrainingDataHelper final : public Object<ExportTrainingDataHelper, IExportTrainingDataHelper> {
public:
    static constexpr Guid clsid = classes::ExportTrainingDataHelper;
    static constexpr auto className = "ExportTrainingDataHelper";
    static constexpr bool raisesErrors = true;

    // The result is cleared before anything can fail, so a caller that gets an error finds an
    // empty value. guarded() turns exceptions, such as those of fail() and check(), into the
    // returned code, and detach() hands the result over to the caller.
    HRESULT Export(VARIANT* result) override {
        if (!result) return E_POINTER;
        *result = {};
        if (!parameters_) return E_INVALIDARG;
        return guarded([&] {
            const Args args{Variant(parameters_)};
            *result = Variant(ChipExport(args).run()).detach();
        });
    }
    PROPERTY_OBJECT(IPropertySet, Parameters, parameters_);

private:
    Ref<IPropertySet> parameters_;
};
REGISTER_CLASS(ExportTrainingDataHelper);

}  // namespace
}  // namespace vexa
