// Divides an export into blocks of tiles, with a command for each.
#include <vexa/training_data.h>

#include "command/new_command.h"
#include "learning/export/chip_terms.h"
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

    HRESULT Init(BSTR name, IPropertySet* parameters, IUnknown* raster, IUnknown*, int32_t workers) override {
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
            name_ = bstrToUtf8(name);
            parameters_ = Ref(parameters);
            id_ = 0, read_ = 0;
        });
    }

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (!parameters_) return E_FAIL;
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
