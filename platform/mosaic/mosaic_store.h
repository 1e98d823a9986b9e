// A stored catalog of images, which are read together as one raster: a GeoPackage "City.qmd" that any geographic program
// opens. Plain values; what hosts see of it stands on this.
//
//     MosaicStore city = MosaicStore::create("City.qmd", SpatialReference::fromCode(25832));
//     for (const auto& [image, reason] : city.add(images, trackCancel).refused) ...
//     for (Cursor rows = city.catalog().search({.where = "LowPS < 0.5"}); rows.next(row);) ...
//
// Its tables are QMD_City_CAT, the catalog, with a row for each image; QMD_City_STR, which images make stereo pairs;
// QMD_City_DEF, names and values that say how the images are shown together; QMD_City_BND, the area that they cover; and
// QMD_City_CCA, where colours were corrected. City_TiePoints is there when somebody has looked for points that images share.
// They keep their names when the file gets another. A store belongs to one thread at a time, as all databases do.
#pragma once

#include <vexa/track_cancel.h>

#include "platform/mosaic/item_record.h"
#include "platform/tables/table.h"

namespace vexa {

enum class ItemCategory : int32_t { image = 1, setAside = 5 };
inline constexpr auto shownImages = "Category = 1 AND MaxPS > 0";

// The area of an image in the map, by the catalog's reference; raises E_FAIL when it lies nowhere there.
Shape footprintOf(const ItemRecord& image, const SpatialReference& catalog);

class MosaicStore {
public:
    // The extension is ".qmd". Raises E_FAIL when there is something of this name.
    static MosaicStore create(const std::string& path, const SpatialReference& reference);
    static MosaicStore open(const std::string& path, Database::Mode mode = Database::write);

    struct Refused {
        std::string image, reason;
    };
    struct Added {
        std::vector<int64_t> ids;  // of the new rows, in the order of the images
        std::vector<Refused> refused;
        std::vector<Refused>
            changed;  // images that were there, and what doesn't hold for them any more; also those that are gone
    };
    // Images that can't be opened, or lie nowhere in the map, are told and stop nobody. All others come in together: when
    // the caller cancels, none does. One that is there already is looked at anew and keeps its row, and its corrections
    // as long as its file lies where it did. Rows go whose images were deleted or renamed in the folders of these, if
    // it `forgets` them. One from a folder that was renamed is known again by its name, place, time and some of its bytes; one that
    // has changed on its way comes in as a new one, and is shown while the old one is gone.
    Added add(const std::vector<std::string>& images, ITrackCancel* cancel = nullptr, bool forgets = true);

    // A new dataset, which is seen when its first images are in, and leaves nothing where that fails. When there is one, or
    // somebody else is sooner, they are added to that.
    static Added createOf(const std::string& path, const SpatialReference& reference,
                          const std::vector<std::string>& images, ITrackCancel* cancel = nullptr);

    // What was corrected in the colours of these rows' images, where another file has come since: they count as new ones then.
    // Tells which.
    std::vector<std::string> dropOldCorrections(const std::vector<int64_t>& images);

    std::vector<std::string> images() const;  // their paths

    // Images whose files have changed since they were described are looked at anew, such as one that was aligned later. False
    // when that has to wait for another writer, and `waits` is false.
    bool followImages(bool waits = true);

    // For images that were moved: whole leading folders, old and new, of which the longest that fits counts. All rows
    // change or none. Gives the number of those that did.
    int64_t replaceFolders(std::vector<std::pair<std::string, std::string>> folders, ITrackCancel* cancel = nullptr);

    const std::string& name() const { return name_; }  // "City"
    Database database() const { return base_; }
    Table catalog() const;  // raises E_FAIL when another program took its field of rasters away
    Table stereoPairs() const { return table("STR"); }
    // Another number whenever other images are shown than before, or others of them, elsewhere or in another order.
    uint64_t stateOfShown() const;
    // What colour correction keeps for the images; it is made when somebody first corrects them.
    std::optional<Table> colorCorrection() const;
    void createColorCorrection();
    ItemRecord item(int64_t id) const;  // raises E_FAIL when there is no such row

    std::optional<std::string> value(std::string_view name) const;  // letter case doesn't matter
    void setValue(const std::string& name, const std::optional<std::string>& value);

    // What is said of the pixels of all images together, in GDAL's form. It is gone when the catalog changes.
    std::optional<std::string> statistics() const;
    void setStatistics(const std::optional<std::string>& text);

    // The area of all images that aren't set aside. It is computed when somebody asks, and kept until the catalog changes.
    Shape boundary() const;

private:
    MosaicStore(Database base, std::string path, std::string name, Database::Mode mode)
        : base_(std::move(base)), path_(std::move(path)), name_(std::move(name)), mode_(mode) {}
    std::string tableName(const char* kind) const { return "QMD_" + name_ + "_" + kind; }
    ItemRecord recordIn(const Blob& bytes) const;
    // What was measured in a map tile by its coordinates leads elsewhere once the tile has others.
    void leaveOutPoints(int64_t image);
    Table table(const char* kind) const { return base_.table(tableName(kind)); }

    Database base_;
    std::string path_, name_;
    Database::Mode mode_;
};

}  // namespace vexa
