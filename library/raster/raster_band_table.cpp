// The attribute table of a band: the stored one, or else one made by counting the band's values. A counted table is
// stored as soon as somebody changes it, not before: a caller who only asks doesn't want the files changed.
#include <vexa/attribute_table.h>
#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/core/settings.h"
#include "platform/tables/objects.h"
#include "raster/raster_band.h"
#include "raster/value_table.h"
#include "statistics/unique_values.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

// Registers a table's owner with the manager, and removes it when the table ends.
struct Ownership {
    Ownership() = default;
    // A copy would remove the same registration a second time.
    Ownership(const Ownership&) = delete;
    // Zero means that begin never came to its end, so there is nothing to remove.
    ~Ownership() {
        if (table) manager->Unregister(table);
    }
    void begin(ITable* given, IUnknown* band) {
        check(manager->Register(reinterpret_cast<intptr_t>(given), band));
        // Noted only after Register has succeeded, so that the destructor doesn't remove an entry
        // that was never made.
        table = reinterpret_cast<intptr_t>(given);
    }
    const Ref<IRasterAttributeTableManagerImpl> manager =
        create<IRasterAttributeTableManagerImpl>(classes::RasterAttributeTableManager);
    int64_t table = 0;
};

}  // namespace

// Counts the pixels once for each revision and keeps the result in the state. The caller gets a
// copy of the table, which a later count by another thread can't change.
AttributeTable RasterBand::countedValues() {
    const SourceBands pixels = this->pixels();
    // Read before counting, so that a change of the pixels meanwhile makes the kept table
    // outdated.
    const uint64_t revision = pixels.source->revision();
    {
        const std::lock_guard lock(state_->scanMutex);
        if (state_->values && state_->values->revision == revision) return state_->values->table;
    }
    // No lock is held while pixels are read, as that calls hosts.
    auto fresh = std::make_shared<const BandValues>(BandValues{revision, countValues(pixels)});
    const std::lock_guard lock(state_->scanMutex);
    return (state_->values = std::move(fresh))->table;
}

// The values that could occur, without reading any pixels. Settings allow this for bands of one bit (1), of fewer than
// five bits (2), or where the statistics tell of few values (3).
std::optional<AttributeTable> RasterBand::likelyValues() const {
    const BandInfo band = info();
    const auto setting = [](const char* name, int32_t usual) { return GetRegInt(RasterRegistry::path, name, usual); };
    // A limit outside 1 to 256 falls back to 25.
    const int32_t mode = setting("PseudoTableCreationMode", 0),
                  asked = setting("UniqueValueDefaultRenderer_ValuesLimit", 25),
                  most = asked < 1 || asked > 256 ? 25 : asked;
    // Without exact statistics the range follows from the bits of the type: 1 bit gives 0 to 1,
    // and 4 bits give 0 to 15.
    double lowestValue = 0, highestValue = std::exp2(bitsPerPixel(band.type)) - 1;
    if (mode == 3 && band.statistics && !isEstimate(*band.statistics)) {
        lowestValue = band.statistics->minimum;
        highestValue = band.statistics->maximum;
    }
    const bool few = mode == 1   ? band.type == PT_U1
                     : mode == 2 ? band.type < PT_U8
                     : mode == 3 ? highestValue - lowestValue < most
                                 : false;
    if (!few) return std::nullopt;
    // Both ends belong to the list, hence the 1: a minimum of 3 and a maximum of 7 give the five
    // values 3 to 7. There is no "Count" column, as nothing was counted.
    std::vector<int64_t> values(static_cast<size_t>(highestValue - lowestValue) + 1);
    std::iota(values.begin(), values.end(), static_cast<int64_t>(lowestValue));
    return AttributeTable{{"Value", std::move(values)}};
}

HRESULT RasterBand::HasTable(VARIANT_BOOL* has) {
    return guarded([&] {
        file()->follow();
        return give(has, hasValueTable(*file(), number()));
    });
}

// Takes the stored table, else the likely values, else a count of all pixels, which is the
// slowest. Bands without whole numbers get S_FALSE and no table.
HRESULT RasterBand::get_AttributeTable(ITable** table) {
    return guarded(table, [&] {
        if (!isInteger(info().type)) return S_FALSE;
        file()->follow();
        // Made before the table, because the table takes a share in it when it is opened. The
        // registration needs the finished ITable and so follows in begin, further down.
        const auto ownership = std::make_shared<Ownership>();
        std::optional<Table> found = openValueTable(file(), number(), ownership);
        // This setting allows only stored tables, so nothing is made up or counted.
        if (!found && GetRegInt(RasterRegistry::path, "FileSystemTableMode", 0) == 2) return S_FALSE;
        if (!found) {
            const auto likely = likelyValues();
            found = newValueTable(file(), number(), likely ? *likely : countedValues(), ownership);
        }
        const Ref<ITable> made = newTable(*found);
        ownership->begin(made.get(), static_cast<IRasterBand*>(this));
        return give(table, made);
    });
}

// Lets a caller ask the band itself for the interfaces of its table. HasTable is asked first, so
// that a mere query for an interface doesn't set off a count of the pixels.
HRESULT RasterBand::answerOther(const Guid& id, void** out) {
    const bool isOfTable = id == ITable::iid || id == IClass::iid || id == IObjectClass::iid || id == IRasterTable::iid;
    if (!isOfTable || !state_ || !state_->isAttached) return E_NOINTERFACE;
    VARIANT_BOOL has = VARIANT_FALSE;
    Ref<ITable> table;
    if (HasTable(&has) != S_OK || !has || get_AttributeTable(table.out()) != S_OK) return E_NOINTERFACE;
    return table->QueryInterface(id, out);
}

HRESULT RasterBand::get_UniqueValues(IUnknown** values) {
    return guarded(values, [&] {
        if (!isInteger(info().type))
            fail(E_FAIL, "The band doesn't hold whole numbers, so it has no list of its values.");
        const std::optional<Table> stored = openValueTable(file(), number());
        // A stored table serves only if it has counts; otherwise the pixels are counted.
        // likelyValues is no help here, as its table has no counts either.
        const bool tells = stored && stored->schema().find("Count") >= 0;
        const AttributeTable table = tells ? columnsOf(*stored) : countedValues();
        const AttributeColumn *value = columnNamed(table, "Value"), *count = columnNamed(table, "Count");
        const auto number = [](const AttributeColumn& column, size_t row) {
            return std::visit([row](const auto& cells) { return Variant(cells[row]).template as<double>(); },
                              column.cells);
        };
        const auto uniqueValues = create<IUniqueValues>(classes::UniqueValues);
        ValueCounts& counts = *valueCountsOf(uniqueValues.get());
        const size_t rows = std::visit([](const auto& cells) { return cells.size(); }, value->cells);
        for (size_t row = 0; row < rows; ++row) {
            const double one = number(*value, row);
            // A stored table may list values that no pixel has; they are left out.
            if (number(*count, row) == 0) continue;
            // Whole numbers within 32 bits are added as integers, others as doubles. Clamping
            // comes first, as converting a number out of range is undefined: 3000000000 becomes
            // 2147483647, differs from the original and so stays a double.
            const bool fits = one == static_cast<int32_t>(std::clamp(one, -2147483648.0, 2147483647.0));
            counts.add(fits ? Variant(static_cast<int32_t>(one)) : Variant(one), number(*count, row));
        }
        return give(values, Ref<IUnknown>(uniqueValues));
    });
}

}  // namespace vexa
