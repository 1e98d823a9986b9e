#include "platform/mosaic/add_images.h"

#include "platform/com/error.h"
#include "platform/core/date.h"
#include "platform/core/file.h"
#include "platform/core/in_order.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/mosaic/far_images.h"
#include "platform/mosaic/image_change.h"
#include "platform/mosaic/image_footprint.h"
#include "platform/mosaic/missing_images.h"
#include "platform/mosaic/moved_images.h"
#include "platform/mosaic/photo_height.h"
#include "platform/mosaic/scan_tiles.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/products/acquisition_date.h"
#include "platform/raster_store/products/sensor_product.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <set>

namespace vexa {
namespace {

// Tells whether a dataset shows the catalog, directly or through other catalogs. Reading a catalog that shows itself
// would never end.
bool showsCatalog(const std::string& image, const std::string& catalog, std::set<std::string>& visitedCatalogs) {
    std::error_code none;
    if (std::filesystem::equivalent(absolutePath(image), absolutePath(catalog), none)) return true;
    if (!IsMosaicDataset(image) || !fileExists(image) || !visitedCatalogs.insert(absolutePath(image)).second)
        return false;
    try {
        const std::vector<std::string> images = MosaicStore::open(image, Database::read).images();
        return std::ranges::any_of(images,
                                   [&](const std::string& one) { return showsCatalog(one, catalog, visitedCatalogs); });
    } catch (const Failure&) {
        return false;  // a catalog that can't be read shows nothing
    }
}

// The number of symbolic links among the folders that lead to an image.
int linksIn(const std::string& image) {
    int count = 0;
    std::error_code none;
    for (std::filesystem::path file = ExtractFileName(image); file.has_relative_path();) {
        file = file.parent_path();
        count += std::filesystem::is_symlink(file, none);
    }
    return count;
}

// Tells whether the date in the catalog was changed from the date in the image's metadata.
bool isCorrected(const Value& date, const ItemRecord& image) {
    std::map<std::string, std::string> told;
    for (const auto& [name, value] : image.properties)
        if (value.type() == VT_BSTR) told.emplace(name, value.text());
    const std::optional<double> own = acquisitionDate(told);
    double days = 0;
    return own && readDate(textOf(date), days) && std::abs(days - *own) > 1.0 / 86400;
}

bool liesIn(const ItemRecord& image, const Shape& footprint, const SpatialReference& catalog) {
    try {
        return footprintOf(image, catalog).shape == footprint;
    } catch (const Failure&) {
        return false;  // the image had no place
    }
}

// Deactivates the tie points of an image whose file has got other coordinates: they were measured in the old ones.
void deactivateTiePoints(const MosaicStore& catalog, int64_t image) {
    const std::string name = catalog.name() + "_TiePoints";
    if (!catalog.database().has(name)) return;
    Table points = catalog.database().table(name);
    const int status = points.schema().find("Status");
    if (status < 0 || points.schema().find("ImageID") < 0) return;
    Row left = points.newRow();
    left.values[static_cast<size_t>(status)] = int64_t{0};
    for (const int64_t id : points.idsOf({.where = "ImageID = " + std::to_string(image)})) {
        left.id = id;
        points.update(left, {status});
    }
}

struct InspectedImage {  // the result of opening an image
    std::string path;
    ImageMark mark;
    Blob record;
    Footprint footprint;
    std::optional<double> date;
    std::string refusal;
};

InspectedImage inspectImage(const std::string& image, const std::string& catalog, const SpatialReference& reference) {
    try {
        std::set<std::string> seen;
        if (showsCatalog(image, catalog, seen)) fail(E_INVALIDARG, "A mosaic dataset can't show itself.");
        ItemRecord record = ItemRecord::of(image);
        record.storeRelativePath(catalog);
        return {record.raster.path, markOf(record), record.pack(), footprintOf(record, reference), record.date, {}};
    } catch (const Failure& problem) {
        if (problem.code() == E_OUTOFMEMORY) throw;
        return {{}, {}, {}, {}, {}, problem.text().empty() ? "The image can't be opened." : problem.text()};
    }
}

// The parts of products of one kind all have the same names, so the name of the product goes in front.
std::string nameOfImage(const std::string& path) {
    const std::string product = fileExists(path) ? "" : splitPath(path).folder;
    return (isSensorProduct(product) ? stemOf(product) + "_" : "") + stemOf(path);
}

// Adds images to a catalog, and updates the rows of those that it has already.
class Adding {
public:
    Adding(MosaicStore& store, Requester requester)
        : store_(store), requester_(requester), rows_(store.catalog()), reference_(rows_.schema().reference) {}

    // Opens the images and prepares their rows. This happens before the transaction begins, since opening many images
    // would lock out other writers for too long.
    void open(const std::vector<std::string>& images, ITrackCancel* cancel) {
        RasterStatusHelper status(cancel);
        status.FireStart(static_cast<int64_t>(images.size()), "Adding images...");
        // Threads mostly wait for disks and servers here, so a container with one core needs several, too.
        const size_t threads = std::clamp<size_t>(std::thread::hardware_concurrency(), 1, 8);
        inOrder(
            images.size(), threads, [&](size_t i) { return inspectImage(images[i], store_.path(), reference_); },
            [&](size_t i, InspectedImage found) {
                status.FireSteps();
                if (found.refusal.empty()) prepareRow(images[i], std::move(found));
                else result_.refusedImages.push_back({images[i], std::move(found.refusal)});
            });
        if (rows_.schema().find("Alignment") < 0)
            return;  // without this field no image of the catalog has been adjusted
        for (NewImage& image : images_)
            if (ItemRecord photo = recordOf(image.row); guessGroundHeight(photo, image.row.shape, store_)) {
                setPlace(image.row, footprintOf(photo, reference_));
                setRecord(image.row, photo);
            }
    }

    // Writes all rows in one transaction.
    MosaicStore::Added write() {
        Transaction transaction(store_.database());
        statistics_ = store_.statistics();
        if (!images_.empty()) readCatalog();
        if (!reference_.isKnown()) placeFirstTiles();
        for (NewImage& image : images_) result_.ids.push_back(writeRow(image));
        if (!newRows_.empty()) refuseFarImages();
        if (requester_ == Requester::editor) removeMissing();
        store_.setStatistics(statistics_);  // the changes of rows have deleted them
        transaction.commit();
        return std::move(result_);
    }

private:
    struct NewImage {
        std::string path;
        ImageMark mark;
        Row row;
        std::string givenName;
    };

    size_t indexOf(const char* field) const {
        const int found = rows_.schema().find(field);
        if (found < 0) fail(E_FAIL, rows_.name() + " has lost its field " + field + ".");
        return static_cast<size_t>(found);
    }
    ItemRecord recordOf(const Row& row) const { return store_.recordIn(std::get<Blob>(row.values[raster_])); }
    void setRecord(Row& row, const ItemRecord& image) const { row.values[raster_] = image.pack(); }
    void setPlace(Row& row, Footprint footprint) const {
        row.shape = std::move(footprint.shape);
        row.values[lowestField_] = footprint.finestCell;
        row.values[highestField_] = footprint.coarsestCell;
        row.values[minField_] = 0.0;
        row.values[maxField_] = footprint.coarsestCell * 10;
    }
    void prepareRow(const std::string& image, InspectedImage inspection) {
        Row& row =
            images_.emplace_back(NewImage{std::move(inspection.path), std::move(inspection.mark), rows_.newRow()}).row;
        images_.back().givenName = image;
        if (inspection.footprint.isReferenceAssumed) result_.imagesWithoutReference.push_back(image);
        setPlace(row, std::move(inspection.footprint));
        row.values[raster_] = std::move(inspection.record);
        row.values[name_] = nameOfImage(image);
        row.values[category_] = static_cast<int64_t>(ItemCategory::image);
        if (dateField_ >= 0 && inspection.date) row.values[static_cast<size_t>(dateField_)] = *inspection.date;
    }

    void readCatalog() {
        std::set<ImageMark> newMarks;
        for (const NewImage& image : images_) newMarks.insert(image.mark);
        store_.forEachImage([&](int64_t id, const ItemRecord& image) {
            scanTiles_.add(image.raster);
            existingRows_.emplace(image.raster.path, id);
            behindLinks_.emplace(withoutLinks(image.raster.path), id);
            if (newMarks.contains(markOf(image)) && isGone(image.raster.path)) movedImages_.add(id, image);
        });
    }
    // The image's path without symbolic links to its folder.
    std::string withoutLinks(const std::string& path) {
        const std::string file = ExtractFileName(path);
        if (isWholeName(file)) return path;
        const auto [folder, name] = splitPath(file);
        const auto [real, isNew] = realFolders_.try_emplace(folder, folder);
        std::error_code none;
        if (isNew)
            if (const auto found = std::filesystem::canonical(folder, none); !none) real->second = found.string();
        return std::string(path).replace(path.find(file), file.size(), joinPath(real->second, name));
    }
    void placeFirstTiles() {
        for (const NewImage& image : images_) scanTiles_.add(recordOf(image.row).raster);
        for (NewImage& image : images_) {
            ItemRecord tile = recordOf(image.row);
            if (!scanTiles_.beginWith(tile)) continue;
            tile.xform = PackObject(placeOfFirstTile().get());
            setPlace(image.row, footprintOf(tile, reference_));
            setRecord(image.row, tile);
        }
    }

    // Returns the id of the image's row.
    int64_t writeRow(NewImage& image) {
        const ItemRecord newRecord = recordOf(image.row);
        int64_t& known = existingRows_[image.path];
        int64_t& sameFile = behindLinks_[withoutLinks(image.path)];
        if (known == 0) known = sameFile;
        if (known != 0) {
            updateRow(image, known, newRecord);
            return sameFile = known;
        }
        statistics_.reset();
        // A copy of an image whose disk is disconnected now can't be told from a moved file, and takes over its row.
        known = movedImages_.popRowOf(image.mark, newRecord);
        if (known == 0) newRows_.push_back(known = rows_.insert(image.row));
        else moveRow(image, known, newRecord);
        return sameFile = known;
    }
    void refuseFarImages() {
        const std::vector<int64_t> farRows = findFarImages(store_, newRows_.front());
        if (farRows.empty() || canBeOpened()) return;
        const auto isFar = [&](int64_t row) { return std::ranges::count(farRows, row) > 0; };
        for (size_t i = 0; i < images_.size(); ++i)
            if (isFar(result_.ids[i]))
                result_.refusedImages.push_back({images_[i].givenName,
                                                 "The image reaches so far from the others that a raster of "
                                                 "all would have too many cells."});
        std::erase_if(result_.ids, isFar);
        store_.remove(farRows);
    }
    bool canBeOpened() const {
        try {
            return newCatalogSource(store_) != nullptr;
        } catch (const Failure& failure) {
            if (failure.code() == E_OUTOFMEMORY) throw;
            return false;
        }
    }
    // The row of an image whose file has another path now.
    void moveRow(NewImage& newImage, int64_t id, const ItemRecord& newRecord) {
        ItemRecord image = store_.item(id);
        std::vector<int> changedFields{static_cast<int>(raster_)};
        // The correction of the image's colours still holds, though a copied file may be younger.
        if (const int corrected = rows_.schema().find("ItemTS"); corrected >= 0) {
            const Value before = rows_.get(id)->values[static_cast<size_t>(corrected)];
            if (!isNull(before) && !hasChangedSince(before, image.time / 1'000'000'000)) {
                newImage.row.values[static_cast<size_t>(corrected)] = dateNow();
                changedFields.push_back(corrected);
            }
        }
        existingRows_.erase(image.raster.path);
        image.moveTo(newImage.path);
        image.storeRelativePath(store_.path());
        image.storeGroundPath(store_.path());
        image.content = newRecord.content;
        image.time = newRecord.time;
        newImage.row.id = id;
        setRecord(newImage.row, image);
        rows_.update(newImage.row, changedFields);
    }
    // Changes that were made to the image in this catalog are kept: its corrected place and properties. A footprint
    // that was drawn by hand is kept unless the image has moved.
    void updateRow(NewImage& image, int64_t id, ItemRecord newRecord) {
        Row& row = image.row;
        row.id = id;
        ItemRecord oldRecord = store_.item(id);
        // Whoever only looks at the catalog doesn't settle that an image stays where it was before the catalog moved.
        if (requester_ == Requester::viewer && !oldRecord.missingAt.empty()) newRecord.seenFrom = oldRecord.seenFrom;
        newRecord.cameFrom = oldRecord.cameFrom;
        oldRecord.findGround(store_.path());
        if (!lostGroundOf(oldRecord.ground()).empty())
            return;  // without its elevation model the image can't be placed anew
        // Of two paths to the same file, the one with fewer symbolic links stays: a link may lead elsewhere tomorrow.
        if (linksIn(newRecord.raster.path) > linksIn(oldRecord.raster.path)) {
            newRecord.moveTo(oldRecord.raster.path);
            newRecord.storeRelativePath(store_.path());
        }
        std::vector<int> changedFields{static_cast<int>(raster_), static_cast<int>(lowestField_),
                                       static_cast<int>(highestField_)};
        if (dateField_ >= 0 && !isNull(row.values[static_cast<size_t>(dateField_)]) &&
            !isCorrected(rows_.get(id)->values[static_cast<size_t>(dateField_)], oldRecord))
            changedFields.push_back(dateField_);
        if (hasOtherCoordinates(oldRecord.raster, newRecord.raster)) deactivateTiePoints(store_, id);
        if (!oldRecord.function.empty()) keepCorrection(row, newRecord, oldRecord, changedFields);
        if (oldRecord.content != 0 && newRecord.content != oldRecord.content) outdateColors(row, changedFields);
        setRecord(row, newRecord);
        const bool hasMoved = !liesIn(oldRecord, row.shape, reference_);
        if (hasMoved) changedFields.push_back(Table::shapePlace);
        else if (newRecord.raster.columns == oldRecord.raster.columns && newRecord.raster.rows == oldRecord.raster.rows)
            keepCellSize(row);
        if (statistics_ && (hasMoved || !showsTheSame(oldRecord, newRecord))) statistics_.reset();
        rows_.update(row, changedFields);
    }
    // Marks the correction of the image's colours as outdated: it was made for the former file. Times don't tell this
    // when the new file is older than the correction.
    void outdateColors(Row& row, std::vector<int>& changedFields) const {
        const int corrected = rows_.schema().find("ItemTS");
        if (corrected < 0 || isNull(rows_.get(row.id)->values[static_cast<size_t>(corrected)])) return;
        row.values[static_cast<size_t>(corrected)] = 0.0;
        changedFields.push_back(corrected);
    }
    // Keeps the size of the cells, as an adjustment measures it more exactly than the footprint tells. The coarsest
    // cell follows new pyramids.
    void keepCellSize(Row& row) const {
        const double known = numberOf(rows_.get(row.id)->values[lowestField_]);
        const double coarser = numberOf(row.values[highestField_]) / numberOf(row.values[lowestField_]);
        if (!(known > 0)) return;
        row.values[lowestField_] = known;
        row.values[highestField_] = known * coarser;
    }
    void keepCorrection(Row& row, ItemRecord& newRecord, const ItemRecord& oldRecord, std::vector<int>& changedFields) {
        newRecord.properties.insert(oldRecord.properties.begin(), oldRecord.properties.end());
        const bool wasMoved = wasTakenElsewhere(oldRecord, newRecord);
        if (!wasMoved || requester_ == Requester::viewer)
            if (const auto footprint = correctAsBefore(newRecord, oldRecord, reference_)) {
                if (wasMoved) keepPhotoPlace(newRecord, oldRecord);  // the next editor has to see the difference
                return setPlace(row, *footprint);
            }
        newRecord.function = functionWithoutCorrection(newRecord);
        newRecord.properties.erase("AdjustmentQuality");
        result_.changedImages.push_back(
            {newRecord.raster.path, "lies elsewhere than before: it has lost its place of its own in this catalog."});
        const int alignment = rows_.schema().find("Alignment");
        if (alignment < 0) return;
        row.values[static_cast<size_t>(alignment)] = int64_t{0};
        changedFields.push_back(alignment);
    }

    void removeMissing() {
        std::set<std::string> folders;
        for (const NewImage& image : images_)
            for (const std::string& path : {image.path, withoutLinks(image.path)})
                folders.insert(splitPath(ExtractFileName(path)).folder);
        for (const auto& [path, id] : existingRows_) {
            const std::string file = ExtractFileName(path);
            std::error_code none;
            // The disk that a symbolic link leads to may just be disconnected.
            if (!folders.contains(splitPath(file).folder) || std::filesystem::is_symlink(file, none) || !isGone(path))
                continue;
            store_.remove({id});
            statistics_.reset();
            result_.changedImages.push_back({path, "is gone, so this catalog no longer shows it."});
        }
    }

    MosaicStore& store_;
    const Requester requester_;
    Table rows_;
    const SpatialReference reference_;
    const size_t raster_ = indexOf("Raster"), name_ = indexOf("Name"), lowestField_ = indexOf("LowPS"),
                 highestField_ = indexOf("HighPS"), minField_ = indexOf("MinPS"), maxField_ = indexOf("MaxPS"),
                 category_ = indexOf("Category");
    const int dateField_ = rows_.schema().find("AcquisitionDate");  // -1: the catalog has no such field
    MosaicStore::Added result_;
    std::optional<std::string> statistics_;  // of the whole catalog, while it shows the same pixels as before
    std::vector<NewImage> images_;
    std::vector<int64_t> newRows_;                    // of images that had none
    std::map<std::string, int64_t> existingRows_;     // the paths of all images of the catalog, with their rows
    std::map<std::string, int64_t> behindLinks_;      // the same, by the paths that links to their folders lead to
    std::map<std::string, std::string> realFolders_;  // where links to folders lead
    MovedImages movedImages_;                         // missing images with the same marks as the new ones
    ScanTiles scanTiles_;
};

}  // namespace

MosaicStore::Added addImages(MosaicStore& catalog, const std::vector<std::string>& images, Requester requester,
                             ITrackCancel* cancel) {
    Adding adding(catalog, requester);
    adding.open(images, cancel);
    return adding.write();
}

}  // namespace vexa
