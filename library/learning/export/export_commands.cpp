// Divides an export of training data into commands: one for each block of tiles, area with centred features, or image
// of a sequence.
#include <vexa/training_data.h>

#include "command/new_command.h"
#include "command/raster_sources.h"
#include "learning/export/sequence_image.h"
#include "learning/tile_grid.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

namespace vexa {
namespace {

// The parts into which an export is divided. Each part reserves numbers for as many chips as it may produce.
class Parts {
public:
    // The command object owns its parts through a pointer to this class, so deleting them needs a
    // virtual destructor.
    virtual ~Parts() = default;
    // Adds the next part to the command's arguments. Returns false after the last one. `place` counts all parts,
    // including those skipped.
    virtual bool next(IPropertySet* argument, int32_t& place) = 0;

    // `readCount` includes the chips of skipped blocks, while `givenCount` covers just the parts
    // that were returned. The latter sets the chip numbers, so skipped parts reserve none.
    double readCount = 0, givenCount = 0,
           totalCount = 0;  // numbers of chips; for a sequence `readCount` and `totalCount` count images
    bool inParallel = false;
};

void put(IPropertySet* argument, const char* name, const Variant& value) { setProperty(argument, name, value); }

// Walks over the tiles in rectangular blocks, row by row, and passes over blocks that have no
// feature near them.
class Blocks final : public Parts {
public:
    Blocks(const Args& args, const ChipOptions& options, const ImagePlace& image, const Ref<IFeatureClass>& table,
           int32_t workers)
        : options_(options),
          grid_{image.cells, options.width, options.height},
          tiles_(grid_.allTiles()),
          chipsPerTile_(static_cast<double>(options.chipsPerCell())) {
        const auto tileCount = static_cast<double>(tiles_.columns * tiles_.rows);
        // At most about 500 blocks along each side, or about four for each worker.
        const auto side = [&](int64_t tiles) {
            // Applies if blocks of 50 x 50 tiles would be fewer than the workers. For 8 workers
            // and 100 x 100 tiles the side is sqrt(10000 / 32), rounded to 18, which makes 6 x 6 =
            // 36 blocks. The minimum of 3 avoids tiny ones.
            if (workers > 1 && workers * 2500.0 > tileCount)
                return std::max<int64_t>(3, std::lround(std::sqrt(tileCount / (workers * 4.0))));
            // 40000 tiles along a side would make 800 blocks of 50, so the blocks grow to 80 tiles
            // and their number falls to 500.
            const int64_t usual = std::min<int64_t>(50, tiles);
            return tiles / usual > 500 ? tiles / 500 : usual;
        };
        block_ = {0, 0, side(tiles_.columns), side(tiles_.rows)};
        totalCount = tileCount * chipsPerTile_;
        inParallel = totalCount >= 100;
        // Blocks may be skipped just when chips depend on features. If chips without features are
        // wanted, for example, an empty block still produces some. In such cases `features_` stays
        // empty and every block is returned.
        const bool isOfItem = args.number("ProcessIShapeBlob", 0) > 0 || args.number("ProcessMDItemsSeparately", 0) > 0;
        if (table && options.areLabelled && !options.withoutFeatures && !options.inImageSpace && !isOfItem &&
            !args.has("MaskPolygon"))
            features_.emplace(args, table, image);
    }
    bool next(IPropertySet* argument, int32_t& place) override {
        // `block_` keeps its full size and is cut at the right and lower edges here. The result is
        // empty once its row lies below the last tile. `place` is raised for skipped blocks; for a
        // returned one the caller does it.
        for (CellWindow block; !(block = block_.intersection(tiles_)).isEmpty(); ++place) {
            const double chips = static_cast<double>(block.columns * block.rows) * chipsPerTile_;
            // Moves on before anything can return or skip, so that the next turn or call begins
            // with the following block.
            block_.column += block_.columns;
            if (block_.column >= tiles_.columns) {
                block_.column = 0;
                block_.row += block_.rows;
            }
            readCount += chips;
            // Chips that begin in this block can show cells beyond it, so the search covers that
            // margin, too. Testing the bare block would lose chips with features just outside.
            if (features_ && !features_->areNear(grid_.cells.extentOf(options_.shownBy(block, grid_.cells)))) continue;
            put(argument, "nPosX", static_cast<int32_t>(block.column));
            put(argument, "nPosY", static_cast<int32_t>(block.row));
            put(argument, "nTilesXCurr", static_cast<int32_t>(block.columns));
            put(argument, "nTilesYCurr", static_cast<int32_t>(block.rows));
            givenCount += chips;
            return true;
        }
        return false;
    }

private:
    const ChipOptions options_;
    const TileGrid grid_;
    const CellWindow tiles_;
    const double chipsPerTile_;
    CellWindow block_;  // the next block
    std::optional<FeatureSource> features_;
};

// Parts for chips that are centred on features.
class Areas final : public Parts {
public:
    // Divides the area with the most features into quarters, until each has few features or there are enough areas for
    // all workers.
    Areas(const Args& args, const ChipOptions& options, const ImagePlace& image, const Ref<IFeatureClass>& table,
          int32_t workers)
        : chipsPerFeature_(static_cast<double>(options.angles())) {
        const Box2 imageExtent = image.cells.extent();
        // Starts with one area for the whole image, which holds the centres of all its features.
        areas_.push_back({imageExtent, {}});
        for (const CentredFeature& feature : centredFeatures(args, table, image, imageExtent, imageExtent))
            areas_[0].features.push_back(feature.centre());
        // Each feature gets a chip for every angle: 120 features turned by 90 degrees make 480
        // chips.
        totalCount = static_cast<double>(areas_[0].features.size()) * chipsPerFeature_;
        inParallel = totalCount >= 100;
        // Each round replaces one area by four. With 4 workers the limit is 200, and the count can
        // go from 199 to 202. The limit also ends the loop if more than 500 features share one
        // point, which no division can separate.
        while (static_cast<int64_t>(areas_.size()) < int64_t{workers} * 50) {
            const auto largestArea =
                std::ranges::max_element(areas_, {}, [](const Area& one) { return one.features.size(); });
            if (largestArea->features.size() <= 500) break;
            // Must be moved out before `erase`, which would destroy the area while its features
            // are still needed.
            const Area area = std::move(*largestArea);
            const Box2& box = area.box;
            const Coord middle = box.centre();
            const Box2 quarters[] = {{box.xMin, middle.y, middle.x, box.yMax},
                                     {middle.x, middle.y, box.xMax, box.yMax},
                                     {box.xMin, box.yMin, middle.x, middle.y},
                                     {middle.x, box.yMin, box.xMax, middle.y}};
            // The quarters take the place of the divided area, so neighbours stay close together
            // in the order of commands. `at` is renewed by each insertion, as this may move the
            // whole vector.
            auto at = areas_.erase(largestArea);
            for (const Box2& quarter : quarters) {
                Area part{quarter, {}};
                // A centre on the line between quarters must go to one of them alone, or its chips
                // would be counted twice.
                for (const Coord& one : area.features)
                    if (belongsTo(quarter, imageExtent, one)) part.features.push_back(one);
                at = areas_.insert(at, std::move(part)) + 1;
            }
        }
    }
    bool next(IPropertySet* argument, int32_t& place) override {
        // `place` is the index itself, so the caller must raise it after each part. Areas without
        // features are returned as well.
        if (static_cast<size_t>(place) == areas_.size()) return false;
        const Area& area = areas_[static_cast<size_t>(place)];
        // No area is skipped, so both counts stay equal.
        givenCount = readCount += static_cast<double>(area.features.size()) * chipsPerFeature_;
        const std::vector<double> sides{area.box.xMin, area.box.xMax, area.box.yMin, area.box.yMax};
        put(argument, "SubExtent", Variant(newDoubleArray(sides)));
        return true;
    }

private:
    struct Area {
        Box2 box;
        std::vector<Coord> features;  // centres of the features
    };
    std::vector<Area> areas_;
    const double chipsPerFeature_;
};

// Makes one part for each image. Images are opened one by one as `next` reaches them, to count
// their chips, so a long sequence costs no time in advance.
class Images final : public Parts {
public:
    Images(std::vector<std::string> images, ChipOptions options, Ref<IFeatureClass> table)
        : images_(std::move(images)), options_(std::move(options)), table_(std::move(table)) {
        totalCount = static_cast<double>(images_.size());
        inParallel = images_.size() > 1;
    }
    bool next(IPropertySet* argument, int32_t& place) override {
        for (; static_cast<size_t>(place) < images_.size(); ++place) {
            // chipsOf reads its arguments from this same set, so the image must be in it first. If
            // the image is skipped, the next one overwrites the entry.
            put(argument, "CurrentImageInSequence", images_[static_cast<size_t>(place)]);
            const double chips = chipsOf(Args{Variant(Ref(argument))}, images_[static_cast<size_t>(place)]);
            if (chips <= 0) continue;
            // `place` counts from 0, so this is the number of images before the current one.
            readCount = place;
            givenCount += chips;
            return true;
        }
        return false;
    }

private:
    // An upper bound for the chips of one image. For 10 x 8 tiles of 256 pixels, a stride of 128
    // and one angle, each tile has 2 x 2 chips, which makes 320. For centred chips it is the
    // number of features times the angles.
    double chipsOf(const Args& args, const std::string& path) const {
        const Ref<IRaster> raster = openRaster(path, options_.inImageSpace);
        const SequenceImage image(args, options_, raster.get());
        if (image.cells.cellCount() == 0) return 0;
        if (options_.areCentred())
            return static_cast<double>(centredFeatures(args, table_, image.wholeImage, image.area, image.area).size()) *
                   static_cast<double>(options_.angles());
        const CellWindow tiles = TileGrid{image.cells, options_.width, options_.height}.allTiles();
        return static_cast<double>(tiles.columns * tiles.rows) * static_cast<double>(options_.chipsPerCell());
    }
    const std::vector<std::string> images_;
    const ChipOptions options_;
    const Ref<IFeatureClass> table_;
};

// Init chooses how the export is divided, and each call of Next then returns one command, until
// S_FALSE reports the end. The commands carry their own chip numbers, so they don't depend on the
// order in which they run.
class ExportTrainingDataCommands final : public Object<ExportTrainingDataCommands, IExportTrainingDataCommands> {
public:
    static constexpr Guid clsid = classes::ExportTrainingDataCommands;
    static constexpr auto className = "ExportTrainingDataCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, IPropertySet* parameters, IUnknown* raster, IUnknown* features, int32_t workers) override {
        // If Init fails, no parts of an earlier export remain, and Next returns E_FAIL.
        parts_ = nullptr;
        if (!name || !*name || !parameters || !raster) return E_INVALIDARG;
        return guarded([&] {
            const Args args{Variant(Ref(parameters))};
            const ChipOptions options(args);
            const auto table = queryAs<IFeatureClass>(features);
            auto images = valuesOf(args.object<IStringArray>("ImageSequenceStringArray").get());
            const ImagePlace image(raster, options.inImageSpace);
            firstNumber_ = args.number("StartTileIndex", 0.0);
            name_ = bstrToUtf8(name);
            parameters_ = Ref(parameters);
            place_ = 0;
            mode_ = options.areCentred();
            // A sequence comes first even if chips are centred on features, as Images handles both
            // kinds.
            if (!images.empty()) parts_ = std::make_unique<Images>(std::move(images), options, table);
            else if (options.areCentred()) parts_ = std::make_unique<Areas>(args, options, image, table, workers);
            else parts_ = std::make_unique<Blocks>(args, options, image, table, workers);
            isParallel_ = parts_->inParallel;
        });
    }

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (!parts_) return E_FAIL;
        return guarded([&] {
            // Each command gets a copy of its own, as `next` writes the position of its part into
            // it.
            const Ref<IPropertySet> argument = copyOfValues(parameters_.get());
            // Must be read before `next` adds the chips of this part. With a first number of 100
            // and parts of 40 and 25 chips, the parts begin at 100 and 140, and a third one would
            // begin at 165.
            const double before = firstNumber_ + parts_->givenCount;
            if (!parts_->next(argument.get(), place_)) return S_FALSE;
            put(argument.get(), "nStartTileIndexThisBundle", before);
            put(argument.get(), "JumpToFeatureMode", mode_);
            put(argument.get(), "NumTilesRead", parts_->readCount);
            put(argument.get(), "NumTilesTotal", parts_->totalCount);
            // `next` leaves `place_` at the part it returned, so raising it here is what leads to
            // the following one. The command is given the index from before.
            return give(command, newCommand(name_, place_++, Variant(argument)));
        });
    }
    PROPERTY(VARIANT_BOOL, RunInParallel, isParallel_);

private:
    std::unique_ptr<Parts> parts_;
    std::string name_;
    Ref<IPropertySet> parameters_;
    double firstNumber_ = 0;  // number of the first chip
    int32_t place_ = 0;       // index of the next part
    int32_t mode_ = 0;        // 1: chips are centred on features
    bool isParallel_ = false;
};
REGISTER_CLASS(ExportTrainingDataCommands);

}  // namespace
}  // namespace vexa
