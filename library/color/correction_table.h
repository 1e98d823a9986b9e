// The rows in which a catalog keeps the corrections of its images: one for all of them, or for each subset that was
// corrected by itself, which tells the settings and the target; and one for each image.
//
//     const CorrectionTable table(store.colorCorrection().value());
//     if (const auto image = table.ofImage(7)) ... correctionOf(*image, targetOf(*table.ofAll(image->subset), {}));
//
// Whoever corrects a catalog collects the new rows elsewhere and exchanges them at the end, all at once.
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
    int64_t image = 0;   // its row in the catalog; 0: the row is for all images
    int32_t subset = 0;  // 0: of no subset
    std::string name;
    std::optional<CorrectionRecord> record;
    std::optional<LocalSurface> planes;  // of a raster, each as if it were means

    // Makes what the table keeps of the planes, which takes longer than all else: a thread that has nothing else to do may
    // do it before the row is taken.
    void pack();
    std::vector<uint8_t> packed;
};

class CorrectionTable {
public:
    explicit CorrectionTable(Table rows);

    std::optional<CorrectionRow> ofImage(int64_t image) const;
    std::optional<CorrectionRow> ofAll(int32_t subset) const;
    std::vector<CorrectionRow> ofAllSubsets() const;  // what is none comes first
    bool hasSubsets() const;
    // Another number once an image's rows have changed, or those for all, whose image is 0. Reading them takes far longer.
    size_t markOf(int64_t image) const;

    using TakeRow = std::function<void(const CorrectionRow& row)>;
    // The rows that `fill` gives take the place of all others, or come beside them; when it fails the table is as before.
    void exchange(const std::function<void(const TakeRow& take)>& fill);
    void add(const std::function<void(const TakeRow& take)>& fill);
    // The rows of another table as they are. Of a run that adds images they come beside those that are there; only the ones
    // for all images, or all of a subset, take the place of their like.
    void takeOver(const CorrectionTable& made, bool adds);

private:
    std::optional<Row> rowOfImage(int64_t image) const;
    std::optional<Row> rowOfAll(int32_t subset) const;
    std::optional<Row> first(const std::string& where) const;
    std::optional<CorrectionRow> read(const std::optional<Row>& row) const;
    int32_t subsetOf(const Row& row) const;
    Table rows_;
    int raster_, image_, name_, blob_, subset_;  // places of the fields; -1: there is none
};

// The images that a table has corrections of.
std::unordered_set<int64_t> correctedIn(const Table& corrections);
// The rows of all images of a catalog that have corrections tell that they got them now.
void stampCorrected(Table catalog);

// How corrections are drawn. None of it is stored.
struct CorrectionDrawing {
    int32_t sigmoidStrength = 0;
    double contrast = 0;
    bool addsContrast = false;
    bool operator==(const CorrectionDrawing&) const = default;
};

// Raises E_INVALIDARG for rows that don't belong together.
std::shared_ptr<const TargetColors> targetOf(const CorrectionRow& all, const CorrectionDrawing& drawing);
// Null when the row asks for nothing.
std::shared_ptr<Correction> correctionOf(const CorrectionRow& image, std::shared_ptr<const TargetColors> target);

// Corrections by their images, for any thread. Those that were used last stay in memory until somebody corrects
// the images anew, whoever that is.
class StoredCorrections {
public:
    StoredCorrections(std::string path, std::string table) : path_(std::move(path)), table_(std::move(table)) {}
    std::shared_ptr<const Correction> of(int64_t image);  // null: it has none, or a damaged one, which the log tells
    void draw(const CorrectionDrawing& drawing);
    // Come last, and are stored nowhere.
    void match(std::map<int64_t, LevelMap> levels);
    std::optional<CorrectionSettings> settings();    // that they were made with, where they tell it
    uint64_t revision() const { return revision_; }  // another one after each change that was noticed

    // Where the corrections of a catalog are kept, or will be; nothing for other tables.
    static std::optional<std::string> tableOf(const std::string& catalog);

private:
    std::shared_ptr<const Correction> now(int64_t image, bool passesOver);
    std::string nameOf(int64_t image) const;
    void openRows();
    std::shared_ptr<const Correction> load(int64_t image);
    void notice();
    void forget();
    static constexpr size_t most = 1000;

    const std::string path_, table_;
    std::mutex mutex_;
    CorrectionDrawing drawing_;
    std::optional<Database> base_;  // its own, so that it belongs to whoever has the mutex
    std::optional<CorrectionTable> rows_;
    std::optional<Table> catalog_;  // to which they belong
    std::shared_ptr<Connection> watch_;
    int64_t version_ = 0;            // of the database, as it is seen from there
    std::array<int64_t, 3> seen_{};  // the layout's number, how many rows, and the last one's number
    std::atomic<uint64_t> revision_ = newRevision();
    std::map<int32_t, std::shared_ptr<const TargetColors>> targets_;  // of the subsets
    int64_t targetsVersion_ = 0;  // of the database when they were looked at: they are long, and all images share them
    size_t targetsMark_ = 0;
    std::map<int64_t, LevelMap> matches_;
    struct Kept {
        std::shared_ptr<const Correction> correction;
        size_t mark;      // of its rows
        int64_t version;  // of the database when they had it
        uint64_t usedAt;
    };
    std::map<int64_t, Kept> kept_;
    uint64_t uses_ = 0;
};

}  // namespace vexa
