// Makes the commands for programs that build surfaces from images: one for each stereo pair or tile of images, and in
// later stages one for each tile of the resulting point clouds. Files are found by their names:
//
//     City_pair_7_9.las    the points that the images 7 and 9 both see
//     City_3_1_f.las       those of the tile in column 3 and row 1, of whatever pairs
//     City_3_1.las         the same, told apart into ground and all else
//     City_3_1.i3s         a scene
#include <vexa/image_registration.h>

#include "command/args.h"
#include "command/batcher.h"
#include "platform/com/class_entry.h"
#include "platform/com/text.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/files.h"
#include "registration/base/adjustment_options.h"
#include "registration/base/catalog_images.h"
#include "registration/base/overlaps.h"
#include "registration/surfaces/stereo_pairs.h"
#include "registration/surfaces/surface_tiles.h"

#include <chrono>
#include <map>
#include <set>

namespace vexa {
namespace {

std::string nameFor(const std::string& path, int32_t a, int32_t b, const char* ending) {
    return path + "_" + numberText(a) + "_" + numberText(b) + ending;
}

// The common part of both generators: that for images and that for tiles of points. Each call of `Init` makes a new
// object, so that nothing of an earlier mosaic dataset is left.
class SurfaceRun {
public:
    SurfaceRun(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR path,
               IPropertySet* parameters)
        : name_(bstrToUtf8(name)),
          path_(path ? bstrToUtf8(path) : ""),
          images_(catalog, withoutSetAside(catalog, filter).get()),
          pairs_(stereoPairs, {"ImageID1", "ImageID2"}),
          parameters_(copyOf(Ref(parameters))),
          innerParameters_(property(parameters, "Parameters").object<IPropertySet>()) {
        if (!parameters) fail(E_INVALIDARG, "The commands need parameters.");
    }
    virtual ~SurfaceRun() = default;

    HRESULT next(IRasterCommand** command) {
        int32_t gatheredCount = 0;
        const HRESULT result = Batcher(name_, isBatched() ? parameters_.get() : nullptr)
                                   .next(
                                       [&](Batcher::Item& item) {
                                           if (late_) std::rethrow_exception(std::exchange(late_, nullptr));
                                           try {
                                               return take(item) && ++gatheredCount;
                                           } catch (...) {
                                               if (gatheredCount == 0) throw;
                                               // Hands out the commands that are ready, and raises the error at the
                                               // next call.
                                               late_ = std::current_exception();
                                               return false;
                                           }
                                       },
                                       command);
        if (result == S_FALSE) finish();
        return result;
    }

protected:
    virtual bool take(Batcher::Item& item) = 0;
    virtual bool isBatched() const { return true; }
    // A quick answer for the millions of empty tiles between distant sites.
    virtual bool mayHavePoints(const Box2&) const { return true; }
    virtual void finish() { status_.Reset(); }

    bool is(const char* name) const { return equalNoCase(name_, name); }
    std::optional<double> innerNumber(const char* name) const {
        const Variant value = property(innerParameters_.get(), name);
        return value.isNumber() ? std::optional(value.as<double>()) : std::nullopt;
    }
    // Takes the area that the caller drew, else that of the catalog.
    void setArea(const SpatialReference& map) {
        map_ = map;
        if (const auto drawn = property(innerParameters_.get(), "aoi").object<IGeometry>())
            area_ = shapeIn(drawn.get(), map);
        if (!area_.isEmpty()) return;
        writeTraceAt(100, "AOI was empty. The full extent of the catalog would be used as AOI.");
        area_ = inMap(images_.table().extent(), images_.reference(), map);
    }
    // Removes pairs that are in the table more than once. Two runs at a time may both have written them, and a cloud that
    // was joined with itself would confirm its own errors.
    static void dropRepeated(std::vector<RatedPair>& pairs) {
        std::set<std::pair<int32_t, int32_t>> known;
        std::erase_if(pairs,
                      [&](const RatedPair& pair) { return !known.emplace(pair.firstImage, pair.secondImage).second; });
    }
    static Shape inMap(const Box2& box, const SpatialReference& from, const SpatialReference& to) {
        if (box.isEmpty()) return {};
        const Shape shape = polygonOf(box);
        return from.isKnown() && to.isKnown() ? projected(shape, Projection(from, to)) : shape;
    }
    // Finds the needed part of the next tile. False after the last one.
    bool nextTile(Box2& neededArea) {
        while (tile_ < grid_.count()) {
            status_.FirePosition(tile_ + 1);
            const Box2 fullTile = grid_.tile(tile_++);
            if (traces(100))
                writeTraceAt(100, "Current tile        : " + numberText(tile_) + " (" + numberText(column()) + ", " +
                                      numberText(row()) + ").");
            writeExtent("Current tile extent ", fullTile);
            if (!mayHavePoints(fullTile)) continue;
            const Shape common = intersectionOf(area_, polygonOf(fullTile));
            if (!(areaOf(common) > 0)) {
                writeTraceAt(100, "Skipped current tile. The intersection geometry was empty.");
                continue;
            }
            neededArea = grid_.fittedPart(fullTile, extentOf(common));
            writeExtent("Adjusted tile extent", neededArea);
            return true;
        }
        return false;
    }
    int32_t column() const { return (tile_ - 1) % grid_.columns; }
    int32_t row() const { return (tile_ - 1) / grid_.columns; }

    Ref<IPropertySet> argument() const { return copyOfValues(parameters_.get()); }
    Variant envelope(const Box2& box) const { return Variant(newEnvelope(box, newReference(map_).get())); }
    static void writeTraceAt(int level, const std::string& text) {
        if (traces(level)) writeTrace("StereoPairCommands", text);
    }
    static void writeExtent(const std::string& what, const Box2& box) {
        if (!traces(100)) return;
        writeTraceAt(100, what + ": xmin = " + numberText(box.xMin) + ", ymin = " + numberText(box.yMin) +
                              ", xmax = " + numberText(box.xMax) + ", ymax = " + numberText(box.yMax) + ".");
    }

    const std::string name_, path_;
    const CatalogImages images_;
    Records<RatedPair> pairs_;
    const Ref<IPropertySet> parameters_, innerParameters_;
    SpatialReference map_;
    Shape area_;
    SurfaceTiles grid_;
    int32_t tile_ = 0;  // the next one
    RasterStatusHelper status_;

private:
    std::exception_ptr late_;
};

// ---- images

// The ground that pairs show. It is counted in cells, as the outlines of thousands of areas can't be joined without errors.
class ShownGround {
public:
    // Pairs have as many cells in the mean. Those of a plane show a thousand times as much as those of a drone, and would
    // have millions if cells suited the drone's.
    explicit ShownGround(const std::vector<RatedPair>& pairs) {
        constexpr double cellsAPair = 256;
        double area = 0;
        for (const RatedPair& pair : pairs) area += areaOf(pair.commonArea);
        cell_ = std::sqrt(area / static_cast<double>(pairs.size()) / cellsAPair);
    }
    // Adds an area, unless no more than this part of it is new.
    bool add(const Shape& area, double leastPart = 0) {
        std::vector<std::pair<int64_t, int64_t>> newCells;
        const Box2 box = extentOf(area);
        for (double y = std::ceil(box.yMin / cell_); y * cell_ <= box.yMax; ++y)
            for (double x = std::ceil(box.xMin / cell_); x * cell_ <= box.xMax; ++x)
                if (const std::pair at(static_cast<int64_t>(x), static_cast<int64_t>(y));
                    !cells_.contains(at) && containsPoint(area, {x * cell_, y * cell_}))
                    newCells.push_back(at);
        if (static_cast<double>(newCells.size()) * cell_ * cell_ <= leastPart * areaOf(area)) return false;
        cells_.insert(newCells.begin(), newCells.end());
        return true;
    }

private:
    double cell_;
    std::set<std::pair<int64_t, int64_t>> cells_;
};

class ImageRun final : public SurfaceRun {
public:
    ImageRun(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR path, double coverage,
             const StereoPairSort& sort, IPropertySet* parameters)
        : SurfaceRun(name, catalog, filter, stereoPairs, path, parameters), coverage_(coverage), sort_(sort) {
        for (const char* field : {"Overlap", "Angle", "DiffGSD", "DiffOP"})
            if (!pairs_.has(field)) fail(E_INVALIDARG, "The stereo pairs have no field " + std::string(field) + ".");
        // The caller names the map in which later stages lay their tiles, so that it is used here, too.
        auto reference = property(parameters, "SpatialReference").object<ISpatialReference>();
        const auto drawn = property(innerParameters_.get(), "aoi").object<IGeometry>();
        if (!reference && drawn) check(drawn->get_SpatialReference(reference.out()));
        setArea(reference || drawn ? systemOf(reference.get()) : images_.reference());
        if (!map_.isProjected())
            fail(E_INVALIDARG, "The reference is in degrees; surfaces need one in metres or feet.");

        const Args args{Variant(parameters_)};
        const std::string method = args.text("Method");
        std::string policy = AdjustmentOptions(args.text("Options")).text("launchPolicy");
        const bool isMesh = equalNoCase(method, "MVM"),
                   isKnown = isMesh || equalNoCase(method, "ETM") || equalNoCase(method, "SGM");
        if (isKnown && policy.empty()) policy = isMesh ? "Tilewise" : "Pairwise";
        isTilewise_ = equalNoCase(policy, "Tilewise");
        isPairwise_ = equalNoCase(policy, "Pairwise");
        if (isKnown && !isTilewise_ && (isMesh || !isPairwise_))
            fail(E_INVALIDARG, "The method " + method + " can't be launched as \"" + policy + "\".");

        if (isTilewise_) {
            const double cell = args.number("GSD", 0.0);
            const auto size = [&](const char* key) { return innerNumber(key).value_or(args.number(key, cell * 1000)); };
            grid_ = SurfaceTiles(extentOf(area_), {cell, size("tdx"), size("tdy"), innerNumber("tox"),
                                                   innerNumber("toy"), is("GenerateMesh")});
        } else if (isPairwise_) {
            const std::vector<RatedPair> pairs = pairsIn(extentOf(area_));
            chosenPairs_ = chosenFrom(pairs);
            if (property(innerParameters_.get(), "RemoveOtherPairs", false)) removeOthersOf(pairs);
        }
        status_.FireStart(isTilewise_ ? grid_.count() : static_cast<int64_t>(chosenPairs_.size()),
                          messageText(is("GenerateDSM") ? message::generatingSurface : message::generatingMesh));
    }

private:
    bool isBatched() const override { return !is("GenerateStereoPairs"); }

    // The pairs of an area, the best first. Pairs that somebody has selected stay as they are, wherever they lie.
    std::vector<RatedPair> pairsIn(const Box2& area) const {
        std::vector<RatedPair> ratedPairs;
        const auto read = [&](const Query& query) {
            auto rows = pairs_.search(query);
            if (rows.size() > INT32_MAX) fail(E_FAIL, "The stereo pair limit was reached.");
            ratedPairs.reserve(rows.size());
            for (RatedPair pair; rows.nextRecord(pair);) {
                pair.id = rows.id();
                ratedPairs.push_back(pair);
            }
        };
        if (pairs_.has("Selected")) read({.where = "Selected = 1"});
        if (ratedPairs.empty()) {
            read({.area = inMap(area, map_, pairs_.table().schema().reference)});
            sort_(ratedPairs);
        }
        dropRepeated(ratedPairs);
        return ratedPairs;
    }
    // The pairs whose images may be used, and then, if the caller wants the whole ground, those of the others that alone
    // show some of it. Images at the edge of a flight, or tilted by wind, would leave gaps otherwise.
    std::vector<RatedPair> chosenFrom(const std::vector<RatedPair>& pairs) {
        std::vector<RatedPair> chosen, others;
        for (const RatedPair& pair : pairs) (use(pair) ? chosen : others).push_back(pair);
        if (others.empty() || !property(innerParameters_.get(), "WholeGround", false)) return chosen;
        ShownGround ground(pairs);
        for (const RatedPair& pair : chosen) ground.add(pair.commonArea);
        constexpr double leastPart = 0.06;  // of what a pair shows; less isn't worth its errors elsewhere
        for (const RatedPair& pair : others)
            if (isUsable(pair) && ground.add(pair.commonArea, leastPart)) chosen.push_back(pair);
        return chosen;
    }
    // Removes the clouds of pairs that an earlier run has chosen, but this one hasn't. The table can't tell them later, as
    // another run may write its rows anew at any time.
    void removeOthersOf(const std::vector<RatedPair>& pairs) const {
        std::set<int64_t> chosen;
        for (const RatedPair& pair : chosenPairs_) chosen.insert(pair.id);
        for (const RatedPair& pair : pairs)
            if (!chosen.contains(pair.id)) files::remove(cloudOf(pair));
    }
    std::string cloudOf(const RatedPair& pair) const {
        return nameFor(path_ + "_pair", pair.firstImage, pair.secondImage, ".las");
    }
    bool isUsable(const RatedPair& pair) const {
        return !pair.isOblique() && images_.find(pair.firstImage) && images_.find(pair.secondImage);
    }
    // Counts one more use of both images. False when one of them has been used often enough.
    bool use(const RatedPair& pair) {
        if (!isUsable(pair)) return false;
        const int32_t first = ++uses_[pair.firstImage], second = ++uses_[pair.secondImage];
        return (first == 1 || first <= coverage_) && (second == 1 || second <= coverage_);
    }
    Ref<IName> nameOf(int32_t image) {
        const auto [found, isNew] = names_.try_emplace(image);
        if (isNew) found->second = images_.find(image)->datasetName();
        return found->second;
    }

    bool take(Batcher::Item& item) override {
        if (!isTilewise_ && !isPairwise_) fail(E_FAIL, "Neither pairs nor tiles were asked for.");
        return isTilewise_ ? takeTile(item) : takePair(item);
    }
    bool takePair(Batcher::Item& item) {
        while (nextIndex_ < chosenPairs_.size()) {
            const RatedPair& pair = chosenPairs_[nextIndex_++];
            status_.FirePosition(static_cast<int64_t>(nextIndex_));
            const std::string cloud = cloudOf(pair);
            const std::pair images(pair.firstImage, pair.secondImage);
            if (onlyMissing_ && files::exists(cloud)) {
                numbers_.emplace(images, static_cast<int32_t>(numbers_.size()) + 1);
                continue;
            }
            item = {in32Bits(pair.id), argument()};
            const auto put = [&](const char* key, const Variant& value) {
                setProperty(item.argument.get(), key, value);
            };
            if (is("GenerateStereoPairs")) {
                put("pair", Variant(newLongArray(std::array{pair.firstImage, pair.secondImage})));
            } else {
                const Ref<IName> first = nameOf(pair.firstImage), second = nameOf(pair.secondImage);
                if (!first || !second) continue;
                put("Path", cloud);
                put("Image", PackObject(first.get()));
                put("Image2", PackObject(second.get()));
                put("ImageID", pair.firstImage);
                put("ImageID2", pair.secondImage);
                put("Extent", envelope(extentOf(area_)));
            }
            numbers_.emplace(images, static_cast<int32_t>(numbers_.size()) + 1);
            return true;
        }
        return false;
    }
    bool takeTile(Batcher::Item& item) {
        for (Box2 neededArea; nextTile(neededArea);) {
            uses_.clear();
            const auto pairs = newArray();
            for (const RatedPair& pair : pairsIn(neededArea)) {
                if (!use(pair)) continue;
                const auto told = newPropertySet();
                setProperty(told.get(), "ImageID1", pair.firstImage);
                setProperty(told.get(), "ImageID2", pair.secondImage);
                setProperty(told.get(), "Overlap", std::isnan(pair.overlap) ? Variant() : Variant(pair.overlap));
                setProperty(told.get(), "Angle", std::isnan(pair.angle) ? Variant() : Variant(pair.angle));
                check(pairs->Add(told.get()));
            }
            const auto names = newArray();
            std::vector<int32_t> ids;
            for (const auto& [image, count] : uses_)
                if (const Ref<IName> name = nameOf(image)) ids.push_back(image), check(names->Add(name.get()));
            if (ids.size() < 2) continue;
            item = {tile_, argument()};
            const auto put = [&](const char* key, const Variant& value) {
                setProperty(item.argument.get(), key, value);
            };
            put("Path", nameFor(path_, column(), row(), is("GenerateDSM") ? "_f.las" : ".i3s"));
            put("Images", Variant(names));
            put("ImageIDs", Variant(newLongArray(ids)));
            put("StereoPairs", Variant(pairs));
            put("Extent", envelope(neededArea.grown(8 * grid_.cell, 8 * grid_.cell)));
            return true;
        }
        return false;
    }

    // Writes into the table which pairs were used, and in which order. Another run may have written the rows anew since
    // they were read, so the images tell which is which. Of a pair that is there twice, one row counts.
    void finish() override {
        SurfaceRun::finish();
        if (!isPairwise_ || !pairs_.has("Used")) return;
        Table table = pairs_.table();
        const int place = table.schema().find("Used");
        try {
            TableChange transaction(table);
            std::map numbers = numbers_;
            Row row;
            const auto image = [&](const char* field) {
                int32_t id = 0;
                record::read(row.values[static_cast<size_t>(table.schema().find(field))], id);
                return id;
            };
            for (Cursor rows = table.search({.fields = "ImageID1, ImageID2, Used"}); rows.readNext(row);) {
                const auto found = numbers.extract({image("ImageID1"), image("ImageID2")});
                row.values[static_cast<size_t>(place)] = int64_t{found ? found.mapped() : 0};
                table.update(row, {place});
            }
            transaction.commit();
        } catch (const Failure& failure) {
            // The surfaces are complete without these numbers, also when the catalog may only be read.
            if (failure.code() != STG_E_ACCESSDENIED) throw;
            writeTraceAt(1, failure.text());
        }
    }

    const double coverage_;
    const StereoPairSort sort_;
    const bool onlyMissing_ = property(innerParameters_.get(), "OnlyMissingPairs", false);
    bool isTilewise_ = false, isPairwise_ = false;
    std::vector<RatedPair> chosenPairs_;  // for a run pair by pair
    size_t nextIndex_ = 0;
    std::map<int32_t, int32_t> uses_;
    std::map<int32_t, Ref<IName>> names_;
    std::map<std::pair<int32_t, int32_t>, int32_t> numbers_;  // of pairs that got a command, in order, by their images
};

// ---- tiles of points

class TileRun final : public SurfaceRun {
public:
    TileRun(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR path,
            ISpatialReference* reference, const SurfaceTiles::Terms& terms, IPropertySet* parameters)
        : SurfaceRun(name, catalog, filter, stereoPairs, path, parameters) {
        if (!reference) fail(E_INVALIDARG, "The tiles need a map.");
        setArea(systemOf(reference));
        grid_ = SurfaceTiles(extentOf(area_),
                             {terms.cell, terms.width, terms.height, innerNumber("tox"), innerNumber("toy")});
        writeExtent("AOI extent    ", extentOf(area_));
        writeTraceAt(100, "LAS tile count: " + numberText(grid_.count()) + " (" + numberText(grid_.columns) + " x " +
                              numberText(grid_.rows) + ").");
        status_.FireStart(grid_.count(), messageText(is("FuseDSM")     ? message::fusingSurface
                                                     : is("FilterDSM") ? message::filteringSurface
                                                                       : message::generatingMesh));
        std::vector<Shape> areas;
        for (const CatalogImage& image : CatalogImages(catalog, nullptr))
            areas.push_back(inMap(extentOf(image.footprint), images_.reference(), map_));
        imageAreas_.emplace(std::move(areas));
        if (!is("TextureDSM")) return;
        std::vector<Shape> footprints;
        for (const CatalogImage& image : images_) footprints.push_back(image.footprint);
        footprints_.emplace(std::move(footprints));
    }
    // Removes the input tiles after the last stage that needs them, but only if all output tiles exist: otherwise a new
    // run needs the input again.
    ~TileRun() override {
        if (!isFinished_) return;
        try {
            for (const auto& [input, output] : usedUp_)
                if (const auto made = files::facts(output); !made || made->time < startTime_) return;
            for (const auto& [input, output] : usedUp_)
                for (const char* ending : {".las", ".zlas", ".prj", ".lasx"})
                    files::remove(withExtension(input, ending));
        } catch (const Failure& failure) {
            writeTraceAt(2, failure.text());
        }
    }

private:
    bool mayHavePoints(const Box2& tile) const override {
        return !imageAreas_->areasNear(tile.grown(grid_.width, grid_.height)).empty();
    }
    static bool hasPoints(const std::string& las) {
        return files::exists(las) || files::exists(withExtension(las, ".zlas"));
    }
    std::vector<std::string> cloudsOfPairs(const Box2& area) const {
        std::vector<std::string> clouds;
        std::vector<RatedPair> pairs =
            pairs_.allRecords({.area = inMap(area, map_, pairs_.table().schema().reference)});
        dropRepeated(pairs);
        for (const RatedPair& pair : pairs) {
            if (!images_.find(pair.firstImage) || !images_.find(pair.secondImage)) continue;
            const std::string las = nameFor(path_ + "_pair", pair.firstImage, pair.secondImage, ".las");
            if (hasPoints(las)) clouds.push_back(las);
        }
        return clouds;
    }
    // The clouds of the tile and of those around it. Empty when the tile itself has none.
    std::vector<std::string> cloudsAround() const {
        const std::string own = nameFor(path_, column(), row(), "_f.las");
        if (!hasPoints(own)) return {};
        std::vector<std::string> found{own};
        for (int32_t y = row() - 1; y <= row() + 1; ++y)
            for (int32_t x = column() - 1; x <= column() + 1; ++x)
                if (const std::string las = nameFor(path_, x, y, "_f.las"); las != own && hasPoints(las))
                    found.push_back(las);
        return found;
    }

    bool take(Batcher::Item& item) override {
        for (Box2 neededArea; nextTile(neededArea);) {
            const std::vector<std::string> clouds = is("FuseDSM") ? cloudsOfPairs(neededArea) : cloudsAround();
            if (clouds.empty()) {  // perhaps an earlier run has used them up
                writeTraceAt(100, "Skipped current tile. No input las files.");
                continue;
            }
            const std::string output = nameFor(path_, column(), row(),
                                               is("FuseDSM")     ? "_f.las"
                                               : is("FilterDSM") ? ".las"
                                                                 : ".i3s");
            if (!is("FuseDSM")) usedUp_.emplace_back(clouds[0], output);
            item = {tile_, argument()};
            const auto put = [&](const char* key, const Variant& value) {
                setProperty(item.argument.get(), key, value);
            };
            put("LasFiles", Variant(newStringArray(clouds)));
            put("Extent", envelope(neededArea));
            put(is("TextureDSM") ? "i3s" : "Las", output);
            if (footprints_) {
                const auto names = create<IVariantArray>(classes::VariantArray);
                std::vector<int32_t> ids;
                for (const Overlaps::Common& seen : footprints_->of(inMap(neededArea, map_, images_.reference())))
                    if (const Ref<IName> name = images_[seen.index].datasetName())
                        ids.push_back(images_[seen.index].id), check(names->Add(PackObject(name.get())));
                put("Images", Variant(names));
                put("ImageIDs", Variant(newLongArray(ids)));
            }
            return true;
        }
        return false;
    }
    void finish() override {
        SurfaceRun::finish();
        isFinished_ = true;
    }

    std::optional<Overlaps> footprints_, imageAreas_;
    std::vector<std::pair<std::string, std::string>> usedUp_;  // tiles, and what was to be made of them
    const int64_t startTime_ = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
    bool isFinished_ = false;
};

// ---- the objects for hosts

template<class Self, class Interface> class Commands : public Object<Self, Interface> {
public:
    static constexpr bool raisesErrors = true;

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (!run_) return E_FAIL;
        return guarded([&] { return run_->next(command); });
    }

protected:
    std::unique_ptr<SurfaceRun> run_;
};

class StereoPairCommands final : public Commands<StereoPairCommands, IStereoPairCommands> {
public:
    static constexpr Guid clsid = classes::StereoPairCommands;
    static constexpr auto className = "StereoPairCommands";

    HRESULT Init(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR path, double coverage,
                 double minimumArea, double minimumQuality, double maximumDiffGSD, double maximumDiffOP,
                 IPropertySet* parameters) override {
        run_ = nullptr;
        return guarded([&] {
            run_ = std::make_unique<ImageRun>(
                name, catalog, filter, stereoPairs, path, coverage,
                StereoPairSort{minimumArea, minimumQuality, maximumDiffGSD, maximumDiffOP}, parameters);
        });
    }
};
REGISTER_CLASS(StereoPairCommands);

class StereoPairTileCommands final : public Commands<StereoPairTileCommands, IStereoPairTileCommands> {
public:
    static constexpr Guid clsid = classes::StereoPairTileCommands;
    static constexpr auto className = "StereoPairTileCommands";

    HRESULT Init(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR path,
                 ISpatialReference* reference, double cell, double width, double height,
                 IPropertySet* parameters) override {
        run_ = nullptr;
        return guarded([&] {
            run_ = std::make_unique<TileRun>(name, catalog, filter, stereoPairs, path, reference,
                                             SurfaceTiles::Terms{cell, width, height, {}, {}}, parameters);
        });
    }
};
REGISTER_CLASS(StereoPairTileCommands);

}  // namespace
}  // namespace vexa
