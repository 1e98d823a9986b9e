// Divides an export into blocks of tiles, with a command for each.
#include <vexa/training_data.h>

#include "command/new_command.h"
#include "learning/export/chip_labels.h"
#include "learning/tile_grid.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/raster_core/raster_grid.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

class ExportTrainingDataCommands final : public Object<ExportTrainingDataCommands, IExportTrainingDataCommands> {
public:
    static constexpr Guid clsid = classes::ExportTrainingDataCommands;
    static constexpr auto className = "ExportTrainingDataCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, IPropertySet* parameters, IUnknown* raster, IUnknown* features, int32_t workers) override {
        blocks_ = {};
        parameters_ = nullptr;
        if (!name || !*name || !parameters || !raster) return E_INVALIDARG;
        return guarded([&] {
            const Args args{Variant(Ref(parameters))};
            const ChipTerms terms(args);
            first_ = args.number("StartTileIndex", 0.0);
            each_ = static_cast<double>(terms.chipsPerCell());
            tiles_ = TileGrid{gridOf(raster), terms.width, terms.height}.all();
            const auto all = static_cast<double>(tiles_.columns * tiles_.rows);
            // At most some 500 blocks side by side, and about four for each worker.
            const auto side = [&](int64_t tiles) {
                if (workers > 1 && workers * 2500.0 > all)
                    return std::max<int64_t>(3, std::lround(std::sqrt(all / (workers * 4.0))));
                const int64_t usual = std::min<int64_t>(50, tiles);
                return tiles / usual > 500 ? tiles / 500 : usual;
            };
            blocks_ = {0, 0, side(tiles_.columns), side(tiles_.rows)};
            isParallel_ = all * each_ >= 100;
            areas_.clear();
            if (terms.areCentred()) {
                each_ = static_cast<double>(terms.angles());
                divide(args, terms, raster, queryAs<IFeatureClass>(features), workers);
            }
            name_ = bstrToUtf8(name);
            parameters_ = Ref(parameters);
            id_ = 0, read_ = 0;
        });
    }

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (!parameters_) return E_FAIL;
        if (!areas_.empty()) return nextArea(command);
        const CellWindow block = blocks_.common(tiles_);
        if (block.isEmpty()) return S_FALSE;
        return guarded([&] {
            const Ref<IPropertySet> argument = copyOfValues(parameters_.get());
            const auto put = [&](const char* name, const Variant& value) { setProperty(argument.get(), name, value); };
            put("nStartTileIndexThisBundle", first_ + read_);
            read_ += static_cast<double>(block.columns * block.rows) * each_;
            put("JumpToFeatureMode", 0);
            put("nPosX", static_cast<int32_t>(block.column));
            put("nPosY", static_cast<int32_t>(block.row));
            put("nTilesXCurr", static_cast<int32_t>(block.columns));
            put("nTilesYCurr", static_cast<int32_t>(block.rows));
            put("NumTilesRead", read_);
            put("NumTilesTotal", static_cast<double>(tiles_.columns * tiles_.rows) * each_);
            blocks_.column += blocks_.columns;
            if (blocks_.column >= tiles_.columns) blocks_.column = 0, blocks_.row += blocks_.rows;
            return give(command, newCommand(name_, id_++, Variant(argument)));
        });
    }
    PROPERTY(VARIANT_BOOL, RunInParallel, isParallel_);

private:
    struct Area {
        Box2 box;
        std::vector<Coord> features;  // the middle of each
    };

    // Into quarters where there are most, until each has few or there is enough for all workers.
    void divide(const Args& args, const ChipTerms& terms, IUnknown* raster, const Ref<IFeatureClass>& table,
                int32_t workers) {
        const Box2 whole = gridOf(raster).extent();
        Ref<ISpatialReference> reference;
        check(queryAs<IRasterProps>(raster)->get_SpatialReference(reference.out()));
        areas_.push_back({whole, {}});
        for (const CentredFeature& one :
             centredFeatures(args, table, whole, whole, reference, terms.labels == "MultiLabeled_Tiles"))
            areas_[0].features.push_back(one.centre());
        total_ = static_cast<double>(areas_[0].features.size()) * each_;
        isParallel_ = total_ >= 100;
        while (static_cast<int64_t>(areas_.size()) < int64_t{workers} * 50) {
            const auto most = std::ranges::max_element(areas_, {}, [](const Area& one) { return one.features.size(); });
            if (most->features.size() <= 500) break;
            const Area area = std::move(*most);
            const Box2& box = area.box;
            const Coord middle = box.centre();
            const Box2 quarters[] = {{box.xMin, middle.y, middle.x, box.yMax},
                                     {middle.x, middle.y, box.xMax, box.yMax},
                                     {box.xMin, box.yMin, middle.x, middle.y},
                                     {middle.x, box.yMin, box.xMax, middle.y}};
            auto at = areas_.erase(most);
            for (const Box2& quarter : quarters) {
                Area part{quarter, {}};
                for (const Coord& one : area.features)
                    if (belongsTo(quarter, whole, one)) part.features.push_back(one);
                at = areas_.insert(at, std::move(part)) + 1;
            }
        }
    }

    HRESULT nextArea(IRasterCommand** command) {
        if (static_cast<size_t>(id_) == areas_.size()) return S_FALSE;
        return guarded([&] {
            const Area& area = areas_[static_cast<size_t>(id_)];
            const Ref<IPropertySet> argument = copyOfValues(parameters_.get());
            const auto put = [&](const char* name, const Variant& value) { setProperty(argument.get(), name, value); };
            put("nStartTileIndexThisBundle", first_ + read_);
            read_ += static_cast<double>(area.features.size()) * each_;
            put("JumpToFeatureMode", 1);
            put("SubExtent", Variant(newDoubleArray(
                                 std::vector<double>{area.box.xMin, area.box.xMax, area.box.yMin, area.box.yMax})));
            put("NumTilesRead", read_);
            put("NumTilesTotal", total_);
            return give(command, newCommand(name_, id_++, Variant(argument)));
        });
    }

    std::vector<Area> areas_;  // of features that get chips of their own
    double total_ = 0;
    std::string name_;
    Ref<IPropertySet> parameters_;
    CellWindow tiles_, blocks_;  // all of them, and the next block
    double first_ = 0, each_ = 0, read_ = 0;
    int32_t id_ = 0;
    bool isParallel_ = false;
};
REGISTER_CLASS(ExportTrainingDataCommands);

}  // namespace
}  // namespace vexa
