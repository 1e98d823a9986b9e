// The table in which a catalog stores colour corrections. It has one row for each image, and one row with the settings
// and target for all images, or for each subset that was corrected separately.
//
//     const CorrectionTable table(store.colorCorrection().value());
//     if (const auto image = table.ofImage(7)) ... correctionOf(*image, targetOf(*table.ofAll(image->subset), {}));
//
// A correction run collects the new rows in a scratch table and exchanges all rows at once at the end.
#pragma once

#include "color/correction.h"
#include "color/correction_record.h"
#include "platform/raster_core/pixel_source.h"
#include "platform/tables/table.h"

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <unordered_set>

namespace vexa {

struct CorrectionRow {
    int64_t image = 0;   // id of the image in the catalog; 0: the row applies to all images
    int32_t subset = 0;  // 0: none
    std::string name;
    std::optional<CorrectionRecord> record;
    std::optional<LocalSurface> planes;  // a raster in the row; each plane is stored as if it held means

    // Compresses the planes into `packed`, which is the slowest step of storing a row. Worker threads can do it before
    // the row is handed to the table.
    void pack();
    std::vector<uint8_t> packed;
};

class CorrectionTable {
public:
    explicit CorrectionTable(Table rows);

    std::optional<CorrectionRow> ofImage(int64_t image) const;
    std::optional<CorrectionRow> ofAll(int32_t subset) const;
    std::vector<CorrectionRow> ofAllSubsets() const;  // the row without a subset comes first
    bool hasSubsets() const;
    // A checksum that changes when the rows of an image change, or the common rows for image 0. It is far quicker than
    // reading the rows.
    size_t markOf(int64_t image) const;

    using TakeRow = std::function<void(const CorrectionRow& row)>;
    // `exchange` replaces all rows by those that `fill` passes to `take`; `add` keeps the existing rows. If `fill`
    // fails, the table stays unchanged.
    void exchange(const std::function<void(const TakeRow& take)>& fill);
    void add(const std::function<void(const TakeRow& take)>& fill);
    // Copies the rows of another table. If `adds` is set, existing rows stay, except that the common rows of all images
    // or of a subset are replaced.
    void takeOver(const CorrectionTable& newTable, bool adds);

private:
    std::optional<Row> rowOfImage(int64_t image) const;
    std::optional<Row> rowOfAll(int32_t subset) const;
    std::optional<Row> firstRow(const std::string& where) const;
    std::optional<CorrectionRow> readRow(const std::optional<Row>& row) const;
    int32_t subsetOf(const Row& row) const;
    Table rows_;
    int raster_, image_, name_, blob_, subset_;  // field indices; -1: the table lacks the field
};

// Ids of the images that have corrections in the table.
std::unordered_set<int64_t> correctedIn(const Table& corrections);
// Sets the time of correction in the catalog rows of all corrected images.
void stampCorrected(Table catalog);

// Display settings for corrections, which aren't stored.
struct CorrectionDrawing {
    int32_t sigmoidStrength = 0;
    double contrast = 0;
    bool addsContrast = false;
    bool operator==(const CorrectionDrawing&) const = default;
};

// Raises E_INVALIDARG for rows that don't fit together.
std::shared_ptr<const TargetColors> targetOf(const CorrectionRow& settingsRow, const CorrectionDrawing& drawing);
// Null when the row contains no correction.
std::shared_ptr<Correction> correctionOf(const CorrectionRow& image, std::shared_ptr<const TargetColors> target);

// A thread-safe cache of stored corrections by image. It keeps the most recently used ones, and reloads when any
// process changes the table.
class StoredCorrections {
public:
    StoredCorrections(std::string path, std::string table) : path_(std::move(path)), table_(std::move(table)) {}
    std::shared_ptr<const Correction> of(int64_t image);  // null: no correction, or a damaged one, which is logged
    void draw(const CorrectionDrawing& drawing);
    // Sets level maps that are applied last and aren't stored.
    void match(std::map<int64_t, LevelMap> levels);
    std::optional<CorrectionSettings> settings();    // the settings of the stored corrections, if they have any
    uint64_t revision() const { return revision_; }  // changes with each modification that was noticed

    // Name of the table with the corrections of this catalog, even if it doesn't exist yet; nothing if the table is no
    // catalog.
    static std::optional<std::string> tableOf(const std::string& catalog);

private:
    std::shared_ptr<const Correction> correctionNow(int64_t image, bool passesOver);
    void openRows();
    std::shared_ptr<const Correction> load(int64_t image);
    void notice();
    void forget();
    static constexpr size_t maxCorrections = 1000;

    const std::string path_, table_;
    std::mutex mutex_;
    CorrectionDrawing drawing_;
    std::optional<Database> base_;  // a connection of its own, guarded by the mutex
    std::optional<CorrectionTable> rows_;
    std::optional<Table> catalog_;  // the catalog of the corrected images
    std::shared_ptr<Connection> watch_;
    int64_t version_ = 0;                      // SQLite's data version, as `watch_` sees it
    std::array<int64_t, 3> lastTableState_{};  // schema version, row count and last row id of the table
    std::atomic<uint64_t> revision_ = newRevision();
    std::map<int32_t, std::shared_ptr<const TargetColors>> targets_;  // by subset
    // The database's version at the last check of the targets, which are large and shared by all images.
    int64_t targetsVersion_ = 0;
    size_t targetsMark_ = 0;
    std::map<int64_t, LevelMap> matches_;
    struct Kept {
        std::shared_ptr<const Correction> correction;
        size_t mark;      // checksum of the image's rows
        int64_t version;  // data version when the rows were checked last
        uint64_t usedAt;
    };
    std::map<int64_t, Kept> keptCorrections_;
    uint64_t uses_ = 0;
};

}  // namespace vexa
