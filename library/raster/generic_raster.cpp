// A storable raster over bands of any datasets. It is stored as the names of the datasets and the numbers of the bands.
// The datasets are opened when the bands are first needed. Names that can't be opened now are kept, so that they aren't
// lost when the raster is stored again.
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/slices/band_slices.h"
#include "raster/basic_raster.h"
#include "raster/key_properties.h"
#include "raster/raster_band.h"
#include "raster/raw_blocks.h"
#include "raster/stored_settings.h"
#include "raster/sliced_raster.h"

namespace vexa {
namespace {

// The form in which the raster is stored. completeState() fills it before storing, and
// afterStateChange() turns it back into members after loading.
struct GenericRasterState {
    std::vector<Ref<IUnknown>> names;
    Ref<IPixelFilter> filter;
    Ref<IName> table;

    void fields(auto& a) {
        // This branch exists just for archives that read. Before version 2 the names were a plain
        // array under another key, without filter or table, so nothing more is read.
        if constexpr (requires { a.in; }) {
            if (a.version < 2) {
                Ref<IArray> array;
                a("Names", array);
                names = objectsOf<IUnknown>(array.get());
                return;
            }
        }
        a("RasterBandCollectionNames", names, {.since = 2, .type = "RasterBandCollectionName"});
        a("PixelFilter", filter, {.since = 3});
        a("AttributeTable", table, {.since = 4, .forms = inStream});
    }
};

// Names pass through three stages. They wait in waitingNames_ until evaluate() opens them, then
// become bands in bands_, with those that failed in missingNames_, and currentNames() derives
// names from both again for storing. Code that needs bands_ must therefore evaluate first. On top
// of this, a choice of slices can replace bands_ by a part of parts_.
class GenericRaster final
    : public Object<GenericRaster, BasicRaster, IGenericRaster, IRasterBandCollection2, RawBlocks, KeyProperties,
                    IElevation, SlicedRaster, StreamForm<GenericRaster>, VersionForm<GenericRaster>,
                    XmlForm<GenericRaster>, JsonForm<GenericRaster>, ClonedByAsking<GenericRaster>> {
public:
    static constexpr Guid clsid = classes::GenericRaster;
    static constexpr auto className = "GenericRaster";
    static constexpr auto typeName = "Raster";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions{-1, -1, -1, -1, 2, 2, 2, 2, 2, 4};
    using State = GenericRasterState;
    State state;  // used only while the object is stored or loaded

    void takeFrom(IUnknown& other) {
        BasicRaster::takeFrom(other);
        if (const Ref<GenericRaster> otherRaster = implementation<GenericRaster>(&other)) {
            // Names wait only as long as there are no bands. If the base class has already taken
            // over bands, the names behind them aren't needed.
            if (bands_.empty()) waitingNames_ = otherRaster->waitingNames_;
            missingNames_ = otherRaster->missingNames_;
            parts_ = otherRaster->parts_;
            // Must be the bands of this object: if they differed from bands_, parts() would take
            // the raster for changed and drop the choice that is copied next.
            shownParts_ = bands_;
            takeChoice(*otherRaster);
            takeProperties(*otherRaster);
        }
    }
    HRESULT Clear() override {
        waitingNames_.clear();
        missingNames_.clear();
        return BasicRaster::Clear();
    }

    HRESULT get_RasterBandCollectionNames(IArray** names) override {
        if (!names) return E_POINTER;
        return guarded([&] {
            const Ref<IArray> array = newArray();
            for (const auto& name : currentNames()) check(array->Add(name.get()));
            return give(names, array);
        });
    }
    HRESULT putref_RasterBandCollectionNames(IArray* names) override {
        if (!names) return E_INVALIDARG;
        return guarded([&] {
            // Read in full before Clear(), so that a failure here leaves the raster as it was.
            // Nothing is opened yet.
            std::vector<Ref<IUnknown>> given = objectsOf<IUnknown>(names);
            check(Clear());
            waitingNames_ = std::move(given);
        });
    }

    void completeState() {
        state.names = currentNames();
        RasterSettings said;
        check(GetSettings(&said));
        // The settings travel as a property set at the end of the list of names, so two names with
        // settings are stored as three entries. afterStateChange() tells them apart by their
        // interface.
        if (const auto properties = propertiesOf(said)) state.names.push_back(properties);
        check(get_PixelFilter(state.filter.out()));
        const Ref<ITable>& table = givenTable();  // a band's own table comes back with the band
        // With no table given, the name of one that couldn't be opened is stored again. A given
        // table that isn't a dataset has no name and is left out.
        state.table = table ? nullptr : missingTable_;
        if (const auto named = table.query<IDataset>()) check(named->get_FullName(state.table.out()));
    }
    void afterStateChange() {
        check(Clear());
        waitingNames_.clear();
        for (const auto& name : state.names) {
            if (const auto said = name.query<IPropertySet>()) settings_ = settingsIn(said.get());
            else waitingNames_.push_back(name);
        }
        check(putref_PixelFilter(state.filter.get()));
        Ref<IUnknown> table;
        // Unlike the bands, the table is opened at once. If that fails, its name is kept in
        // missingTable_ for the next time the raster is stored.
        const bool opened = state.table && state.table->Open(table.out()) == S_OK;
        check(putref_AttributeTable(opened ? table.query<ITable>().get() : nullptr));
        missingTable_ = opened ? nullptr : state.table;
    }

    // A point that is empty in the raster's reference, or that has no value there, gives E_FAIL
    // and leaves z alone.
    HRESULT GetZ(IPoint* point, double* z) override {
        if (!point || !z) return E_POINTER;
        return whenEvaluated([&] {
            const Shape place = shapeIn(point, place_.reference);
            const std::optional<double> height = place.isEmpty() ? std::nullopt : valueAt(place.points[0]);
            return height ? give(z, *height) : E_FAIL;
        });
    }

    // The three overloads differ in their parameters: IRaster takes a size, IRawBlocks none, and the slices take three
    // numbers.
    using BasicRaster::CreatePixelBlock;
    using RawBlocks::CreatePixelBlock;
    using SlicedRaster::CreatePixelBlock;

    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override {
        // Slices are read just when the block has several elements per pixel and the raster has
        // one. Otherwise, and for a null block, the base class decides.
        if (!block || elementCount(shapeOf(block).type) == 1 || elementCount(type()) > 1)
            return BasicRaster::Read(topLeft, block);
        return whenEvaluated([&] {
            forgetBlocks();  // the raster may have changed since
            return readSlices(topLeft, block);
        });
    }
    HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) override {
        return whenEvaluated([&] {
            // Brings parts_ up to date before the choice changes, because choiceChanged() uses the
            // slice numbers as indices into it.
            parts();
            return SlicedRaster::putref_MultidimensionalDefinition(definition);
        });
    }

private:
    // All slices of a variable, as its bands are the slices. When bands were added or removed since, the bands that
    // show now become all of the slices, and the choice among them is dropped.
    const std::vector<Ref<IRasterBand>>& parts() {
        check(evaluate());
        // Example: of A, B and C the choice shows B, so bands_ and shownParts_ are both {B}. If D
        // is then appended, bands_ is {B, D}, which differs, and B and D become the new slices.
        if (bands_ != shownParts_) {
            forgetChoice();
            parts_ = shownParts_ = bands_;
        }
        return parts_;
    }
    Slices slices() override {
        std::shared_ptr<RasterSource> file;
        std::vector<size_t> numbers;
        for (const auto& part : parts()) {
            const Ref<RasterBand> band = implementation<RasterBand>(part.get());
            // Slices need bands of a single file. One band of another kind or another file means
            // that there are none.
            if (!band || (file && band->file() != file)) return {};
            file = band->file();
            // Band numbers begin at 1 and slices at 0, so band 3 is slice 2.
            numbers.push_back(static_cast<size_t>(band->number() - 1));
        }
        const std::optional<Slices> all = file ? slicesOfBands(*file) : std::nullopt;
        return all ? all->subset(numbers) : Slices();
    }
    void choiceChanged() override {
        std::vector<Ref<IRasterBand>> chosenParts = parts_;
        if (const auto chosen = chosenSlices()) {
            chosenParts.clear();
            for (const size_t slice : *chosen) chosenParts.push_back(parts_[slice]);
            // Thrown before placeAnew(), so the bands that show now stay.
            if (chosenParts.empty()) fail(E_INVALIDARG, "The raster has no such slice.");
        }
        placeAnew(chosenParts, settings_);
        // Recorded after the bands are placed, so parts() doesn't mistake this change for one from
        // outside. With slices 0 and 2 of A, B and C, it is {A, C}.
        shownParts_ = std::move(chosenParts);
    }

    HRESULT evaluate() override {
        // Bands that are there already take precedence, and names are opened just for a raster
        // without bands.
        if (waitingNames_.empty() || !bands_.empty()) return S_OK;
        return guarded([&] {
            // The names are taken out of the member while this works, as adding bands evaluates the raster again.
            std::vector<Ref<IUnknown>> names = std::exchange(waitingNames_, {});
            missingNames_.clear();
            for (const auto& name : names) {
                const size_t bandsBefore = bands_.size();
                Ref<IUnknown> opened;
                const auto reader = name.query<IName>();
                const auto bands =
                    reader && reader->Open(opened.out()) >= 0 ? opened.query<IRasterBandCollection>() : nullptr;
                if (bands && AppendBands(bands.get()) >= 0) continue;
                // If the first name gives 2 bands, the second fails and the third gives 1, the
                // second is noted with bandsBefore 2, which puts it between them again when
                // stored.
                missingNames_.push_back({bandsBefore, name});
            }
            // Reached with at least one band, the names are dropped, as they can be derived from
            // the bands.
            if (!bands_.empty()) return;
            // No name gave a band, so the full list waits again. missingNames_ must then be empty,
            // or the failed names would be kept twice.
            waitingNames_ = std::move(names);  // a later call tries again
            missingNames_.clear();
        });
    }

    // The names under which the bands are stored. Successive bands of one dataset share a name.
    std::vector<Ref<IUnknown>> currentNames() {
        // With no bands the waiting names are the complete answer, and storing the raster doesn't
        // open them.
        if (bands_.empty()) return waitingNames_;
        std::vector<Ref<IUnknown>> names;
        Ref<IRasterDataset> currentDataset;
        Ref<ILongArray> numbers;
        auto missing = missingNames_.begin();
        // Works in one pass because missingNames_ is in ascending order of bandsBefore.
        const auto addMissing = [&](size_t upTo) {
            for (; missing != missingNames_.end() && missing->bandsBefore <= upTo; ++missing) {
                names.push_back(missing->name);
                // Bands of one dataset on both sides of a missing name need two names, or the
                // order would be lost.
                currentDataset = nullptr;
            }
        };
        for (size_t i = 0; i < bands_.size(); ++i) {
            const auto& band = bands_[i];
            addMissing(i);
            Ref<IRasterDataset> dataset;
            check(band->get_RasterDataset(dataset.out()));
            const auto named = dataset.query<IDataset>();
            if (!named) fail(E_FAIL, "A band without a dataset has no name to store.");
            // Just neighbours are joined: bands 1 and 2 of P, band 1 of Q and band 3 of P give
            // three names.
            if (!currentDataset || !sameObject(currentDataset.get(), dataset.get())) {
                Ref<IName> full;
                check(named->get_FullName(full.out()));
                const auto name = create<IRasterBandCollectionName>(classes::RasterBandCollectionName);
                numbers = newLongArray();
                check(name->putref_DatasetName(full.get()));
                // The array is still empty here and is filled as the loop goes on, so the name has
                // to hold this very array and not a copy.
                check(name->putref_BandIDs(numbers.get()));
                names.push_back(name);
                currentDataset = dataset;
            }
            int32_t number = 0;
            // A band that knows its own index is asked directly; otherwise the dataset looks it up
            // by the band's name.
            if (const auto own = band.query<IRasterBandImpl>()) check(own->get_BandIndex(&number));
            else {
                Bstr bandName;
                check(band->get_BandName(bandName.out()));
                check(dataset.query<IRasterBandCollection>()->get_BandIndex(bandName, &number));
            }
            check(numbers->Add(number));
        }
        // Adds the names that failed after the last band.
        addMissing(SIZE_MAX);
        return names;
    }
    Ref<IRasterKeyProperties> behindBand(int32_t band, int32_t& bandThere) override {
        check(evaluate());
        // A negative band stands for the raster as a whole and passes the first test, so an empty
        // list needs its own.
        if (band >= static_cast<int32_t>(bands_.size()) || bands_.empty()) return nullptr;
        const auto& firstBand = bands_[static_cast<size_t>(std::max(band, 0))];
        // For the raster as a whole the dataset of the first band answers, and bandThere isn't
        // set.
        if (band >= 0) {
            const auto own = firstBand.query<IRasterBandImpl>();
            if (!own || own->get_BandIndex(&bandThere) != S_OK) return nullptr;
        }
        Ref<IRasterDataset> dataset;
        check(firstBand->get_RasterDataset(dataset.out()));
        return dataset.query<IRasterKeyProperties>();
    }

    std::shared_ptr<const SourceShape> blocksShape() override {
        std::shared_ptr<const SourceShape> shape;
        check(whenEvaluated([&] { shape = view(grid())->shape(); }));
        return shape;
    }
    void readBlock(int32_t level, int32_t x, int32_t y, int32_t band, IPixelBlock* block) override {
        // Level 0 has the raster's own pixels, so x and y are used as they are.
        if (level == 0) return readPixels(x, y, band, block);
        const OpenPixels pixels = view(grid());
        const auto shape = pixels->shape();
        const GridGeometry coarse = gridOfLevel(shape->grid, level);
        // Cells for each pixel of the level. If 1000 columns become 500, across is 2, and a block
        // of 128 at x 10 covers 256 cells from 20. Dividing the two sizes, instead of assuming a
        // power of two, makes the level span the full raster after rounding too.
        const double across = static_cast<double>(shape->grid.columns) / coarse.columns,
                     down = static_cast<double>(shape->grid.rows) / coarse.rows;
        const std::vector<Plane> planes = planesOf(block);
        // A negative band asks for as many bands as both block and raster have, starting with the
        // first. Otherwise one plane is filled, and band 2, counted from 0, is read as number 3.
        const size_t count = band < 0 ? std::min(planes.size(), shape->bands.size()) : 1;
        pixels->read(std::max(band, 0) + 1, {x * across, y * down, planes[0].width * across, planes[0].height * down},
                     std::span(planes).first(count));
    }
    // Takes no level: blocks are written at the raster's own resolution.
    void writeBlock(int32_t x, int32_t y, int32_t band, IPixelBlock* block) override { writePixels(x, y, band, block); }
    void flushBlocks() override {
        // Bands that don't offer raw pixels have nothing to flush here and are passed over.
        for (const auto& band : bands_)
            if (const auto pixels = band.query<IRawPixels>()) check(pixels->Flush());
    }

    std::vector<Ref<IUnknown>> waitingNames_;  // names whose bands aren't needed yet
    struct Missing {
        size_t bandsBefore;  // how many bands lie before the missing ones
        Ref<IUnknown> name;
    };
    std::vector<Ref<IRasterBand>> parts_, shownParts_;  // all slices, and the chosen ones
    // The name of a stored table that couldn't be opened. It is written back as long as no other
    // table is given.
    Ref<IName> missingTable_;
    std::vector<Missing> missingNames_;  // names that couldn't be opened, each with the place of its bands
};
REGISTER_CLASS(GenericRaster);

}  // namespace
}  // namespace vexa
