// A stored catalog of images that are read together as one raster: a GeoPackage "City.qmd" that other geographic
// programs can open. It deals in plain values; the dataset that hosts see (mosaic_dataset.cpp) is built on it.
//
//     MosaicStore city = MosaicStore::create("City.qmd", SpatialReference::fromCode(25832));
//     for (const auto& [image, reason] : city.add(images, trackCancel).refusedImages) ...
//     for (Cursor rows = city.catalog().search({.where = "LowPS < 0.5"}); rows.readNext(row);) ...
//
// The tables of City.qmd: QMD_City_CAT is the catalog, with a row for each image; QMD_City_STR has the stereo pairs;
// QMD_City_DEF has names and values that say how the images are shown together; QMD_City_BND has the boundary, the area
// that the images cover; QMD_City_CCA has the colour corrections. City_TiePoints exists once tie points were searched.
// The tables keep their names when the file is renamed. A store belongs to one thread at a time, as all databases do.
#pragma once

#include <vexa/track_cancel.h>

#include "platform/mosaic/item_record.h"
#include "platform/tables/table.h"

#include <functional>

namespace vexa {

enum class ItemCategory : int32_t { image = 1, setAside = 5 };
inline constexpr auto shownImages = "Category = 1 AND MaxPS > 0";

class MosaicStore {
public:
    // The extension must be ".qmd". Raises E_FAIL when the file exists.
    static MosaicStore create(const std::string& path, const SpatialReference& reference);
    static MosaicStore open(const std::string& path, Database::Mode mode = Database::write);

    struct Refused {
        std::string image, reason;
    };
    struct Added {
        std::vector<int64_t> ids;  // of the rows, in the order of the images
        std::vector<Refused> refusedImages;
        std::vector<Refused> changedImages;               // rows that lost something, and those that were removed
        std::vector<std::string> imagesWithoutReference;  // they are taken to lie in the catalog's
    };
    // Adds images, or updates the rows of those that are in the catalog already. Images that can't be opened, or have
    // no place in the map, are returned in `refusedImages`. All others are added in one transaction: if the caller cancels,
    // none is. An updated row keeps its id. It also keeps its corrections as long as the file lies where it did in the
    // map. Rows are removed whose files were deleted or renamed in the folders of these images, and photos whose place
    // has been corrected since their adjustment wait for another one.
    //
    // If the file of a row is gone, and a new image has the same name, place, size, bytes in its middle and time, the row
    // moves to it. Packed files are recognised without their time. If several rows match, the image gets a new one.
    Added add(const std::vector<std::string>& images, ITrackCancel* cancel = nullptr);

    // Creates a dataset with its first images. The file appears only when it is complete, and nothing is left after a
    // failure. If the dataset exists, or another process creates it meanwhile, the images are added to it.
    static Added createOf(const std::string& path, const SpatialReference& reference,
                          const std::vector<std::string>& images, ITrackCancel* cancel = nullptr);

    // Deletes the colour corrections of images whose files have changed since, and returns their paths. These images then
    // count as not yet corrected.
    std::vector<std::string> dropOldCorrections(const std::vector<int64_t>& images);

    std::vector<std::string> images() const;  // the paths of all images
    void forEachImage(const std::function<void(int64_t row, const ItemRecord& image)>& visit) const;

    void remove(const std::vector<int64_t>& images);  // with their colour corrections
    std::vector<std::string> removeMissing();         // removes images whose files are gone, and returns their paths

    // Updates the rows of images whose files have changed since they were described, for example by a later alignment.
    // False when another writer is busy and `waits` is false.
    bool followImages(bool waits = true);

    // Changes the paths of images that were moved, and of elevation models below them. Each pair is an old folder and its
    // new path; the longest old folder that matches a path is replaced. All rows change or none. Returns the number of
    // changed rows.
    int64_t replaceFolders(std::vector<std::pair<std::string, std::string>> folders, ITrackCancel* cancel = nullptr);

    const std::string& name() const { return name_; }  // "City"
    const std::string& path() const { return path_; }  // paths of images are relative to it
    Database database() const { return base_; }
    // False once another file has its place. One that was copied over it may have tables of another name.
    bool isThere() const { return base_.isThere() && base_.has(tableName("CAT")); }
    Table catalog() const;  // raises E_FAIL when another program has removed the raster field
    Table stereoPairs() const { return table("STR"); }
    // A hash that changes when other images are shown, or the same images with other content, place or order.
    uint64_t stateOfShown() const;
    // The table of colour corrections; it exists once images have been corrected.
    std::optional<Table> colorCorrection() const;
    void createColorCorrection();
    ItemRecord item(int64_t id) const;             // raises E_FAIL when there is no such row
    ItemRecord recordIn(const Blob& bytes) const;  // unpacks a row's image, and finds its file

    std::optional<std::string> value(std::string_view name) const;  // letter case doesn't matter
    void setValue(const std::string& name, const std::optional<std::string>& value);

    // Statistics of the pixels of all images together, as GDAL's .aux.xml text. They are deleted when the catalog
    // changes.
    std::optional<std::string> statistics() const;
    void setStatistics(const std::optional<std::string>& text);

    // The union of the footprints of all images that aren't excluded. It is computed on demand, and kept until the
    // catalog changes.
    Shape boundary() const;

private:
    MosaicStore(Database base, std::string path, std::string name, Database::Mode mode)
        : base_(std::move(base)), path_(std::move(path)), name_(std::move(name)), mode_(mode) {}
    std::string tableName(const char* kind) const { return "QMD_" + name_ + "_" + kind; }
    Table table(const char* kind) const { return base_.table(tableName(kind)); }

    Database base_;
    std::string path_, name_;
    Database::Mode mode_;
};

}  // namespace vexa
