/*
 * Lets hosts use one row of a mosaic catalog as a raster dataset. take() sets the row's record and
 * place. fill() opens the image, or makes a substitute from the record, and puts it under the
 * function chain of an inner function raster dataset, which answers the interfaces that this class
 * lacks. Methods that use the inner dataset need prepare() first, except those that fill() itself
 * runs. Changes go back in two ways: Save() writes the record with place, function and properties
 * as this dataset holds them, while Finish() reads the row again and adds only statistics and
 * attribute tables.
 */
#include "platform/mosaic/item_dataset.h"

#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/xforms.h>

#include "platform/com/class_entry.h"
#include "platform/core/containers.h"
#include "platform/core/enumerator.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/record.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/mosaic/dataset_of_images.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/missing_images.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/own_key_properties.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <mutex>

namespace vexa {
namespace {

// The datasets at the ends of a chain, which aren't computed from others.
std::vector<Ref<IRasterDataset>> datasetsBelow(IUnknown* item) {
    // Nodes that are no datasets are passed over, and so are datasets with a function. Of a
    // function over an image and an elevation model, those two remain.
    struct Ends final : ForeachOperator {
        HRESULT Operate(IUnknown* node) override {
            const auto dataset = queryAs<IRasterDataset>(node);
            if (dataset && !functionOf(node).function) datasets.push_back(dataset);
            return S_OK;
        }
        std::vector<Ref<IRasterDataset>> datasets;
    } ends;
    check(ForeachDataset(item, ends));
    // A plain return wouldn't move a member of a local object, so std::move saves a copy of the
    // vector.
    return std::move(ends.datasets);
}

class MosaicItem final
    : public Object<MosaicItem, IDatasetFiles, IGeoDatasetSchemaEdit2, OwnKeyProperties, DatasetOfImages> {
    using ObjectBase::guarded;

public:
    static constexpr Guid clsid = classes::MosaicItem;
    static constexpr auto className = "MosaicItem";
    static constexpr bool raisesErrors = true;
    // The inner dataset exists from the start, so that answerInside() has something to ask. It has
    // no function until fill() calls Init().
    MosaicItem() { innerDataset_.be(classes::FunctionRasterDataset); }

    // Both have to belong to the same row, because Save() writes this record through this place.
    void take(ItemRecord record, ItemPlace place) {
        record_ = std::move(record);
        place_ = std::move(place);
        fillAnew();
    }
    // Reads the record as it stands, without prepare(), so that asking opens no image.
    bool keepsOwnStatistics() const { return record_.keepsOwnStatistics(); }
    // fill() sets isClosed_, so prepare() has to come first. An image that was opened, or whose
    // pixels the row holds, gives nullopt.
    std::optional<RasterInfo> closedImage() {
        prepare();
        return isClosed_ ? std::optional(record_.raster) : std::nullopt;
    }

    // IMemberDatasets, IDatasetFiles, IRasterStorage
    HRESULT get_Members(IEnumDataset** members) override {
        if (!members) return E_POINTER;
        return guarded([&] {
            std::vector<Ref<IDataset>> all;
            for (const auto& dataset : datasetsBelow(wholeObject())) all.push_back(dataset.query<IDataset>());
            return give(members, enumerate<IEnumDataset>(std::move(all)));
        });
    }
    HRESULT Save() override {
        // Collects the new state in a copy, and replaces record_ only after the row was stored. If
        // a step fails before that, record_ stays as it was.
        return guarded([&] {
            prepare();
            const auto functionDataset = innerAs<IFunctionRasterDataset>();
            FunctionChain chain;
            Ref<IRasterFunctionArguments> arguments;
            Ref<IPropertySet> properties;
            check(functionDataset->get_Function(chain.function.out()));
            check(functionDataset->get_FunctionArguments(arguments.out()));
            check(functionDataset->get_Properties(properties.out()));
            chain.arguments = withoutImage(arguments);

            ItemRecord newRecord = record_;
            Ref<IGeodataXform> xform;
            check(innerAs<IGeoDataset2>()->get_GeodataXform(xform.out()));
            Variant ground;
            if (chain.arguments->GetValue(Bstr("DEM"), ground.out()) != S_OK || lostGroundOf(ground).empty())
                // Without its elevation model the image would get a worse place, so the row keeps the present one.
                newRecord.xform = PackObject(xform.get());
            newRecord.function = PackObject(newTemplate(chain).get());
            // The counterpart of findGround() in fill(): together they let the item find its
            // elevation model again after a move.
            newRecord.storeGroundPath(place_.catalog);
            // Emptied first, because emplace() doesn't replace the value of an existing key, and a
            // property removed from the dataset would stay in the row.
            newRecord.properties.clear();
            Variant names, values;
            check(properties->GetAllProperties(names.out(), values.out()));
            for (size_t i = 0; i < countOf(names); ++i)
                newRecord.properties.emplace(elementOf(names, i).text(), elementOf(values, i));
            takeMeasured(newRecord);
            // The flag says whether the packed transform differs from that in record_, so record_
            // may be replaced only after this line.
            place_.store(newRecord, newRecord.xform != record_.xform);
            record_ = std::move(newRecord);
            showMeasured();
        });
    }
    // Stores only statistics and tables: the row may have got another place and function since this dataset was opened.
    // Threads that share the dataset measure its bands at once, and none may use another thread's tables.
    HRESULT Finish() override {
        return guarded([&] {
            if (place_.id == 0) return;  // the row isn't stored yet
            prepare();
            // Held from reading the row to writing it. If two threads read the same row and then
            // wrote it in turn, the second would wipe out the band that the first had measured.
            const std::lock_guard turn(measuredMutex_);
            const bool isInFile = fileExists(place_.catalog);  // tables in memory have a name, too
            // A catalog in a file is reached through this thread's own database. One in memory has
            // no file to open again, so the rows of place_ serve directly.
            ItemPlace itemPlace{place_.catalog, place_.table, place_.id, isInFile ? nullptr : place_.rows};
            if (isInFile) itemPlace.rows = newTable(Database::ofThread(itemPlace.catalog).table(itemPlace.table));
            // Without a file, or a path by which the item opens again, no MosaicStore is opened
            // and the row alone is written.
            if (!isInFile || itemPlace.path().empty()) return storeMeasured(itemPlace);
            // Changes of rows empty the statistics of the whole catalog. These say nothing new of its pixels.
            MosaicStore city = MosaicStore::open(itemPlace.catalog);
            Transaction all(city.database());
            // Read before the row is stored, as that empties them, and put back afterwards.
            // commit() is reached only if both steps succeeded.
            const std::optional<std::string> ofAll = city.statistics();
            storeMeasured(itemPlace);
            city.setStatistics(ofAll);
            all.commit();
        });
    }
    HRESULT get_Files(IStringArray** paths) override {
        if (!paths) return E_POINTER;
        return guarded([&] {
            std::vector<std::string> files;
            // Several datasets of the chain may name the same file, so a path is taken once, in
            // the place where it was met first.
            for (const auto& dataset : datasetsBelow(wholeObject())) {
                Ref<IStringArray> own;
                if (const auto storage = dataset.query<IRasterStorage>()) check(storage->get_Files(own.out()));
                for (const std::string& file : valuesOf(own.get()))
                    if (std::ranges::find(files, file) == files.end()) files.push_back(file);
            }
            return give(paths, newStringArray(files));
        });
    }

    // IGeoDatasetSchemaEdit2: changes the place of the image in this catalog, and stores the row at once. The image's
    // own file isn't changed.
    HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) override { return get_CanAlterGeodataXform(can); }
    HRESULT get_CanAlterGeodataXform(VARIANT_BOOL* can) override {
        // geometry() is null if the chain's arguments aren't those of a geometric function. Then
        // there is no transform to replace.
        return guarded([&] { return give(can, geometry() != nullptr); });
    }
    HRESULT AlterSpatialReference(ISpatialReference* reference) override {
        if (!reference) return E_POINTER;
        return guarded([&] {
            prepare();
            Ref<IGeodataXform> xform;
            check(innerAs<IGeoDataset2>()->get_GeodataXform(xform.out()));
            // Works on a copy: a transform shared with the chain would otherwise change before
            // AlterGeodataXform() has noted the old state. An image without a transform starts
            // from an identity.
            xform = xform ? copyOf(xform) : create<IGeodataXform>(classes::IdentityXform);
            check(xform->putref_SpatialReference(reference));
            return AlterGeodataXform(xform.get());
        });
    }
    HRESULT AlterGeodataXform(IGeodataXform* xform) override {
        if (!xform) return E_INVALIDARG;
        return guarded([&] {
            const auto place = geometry();
            if (!place) fail(E_NOTIMPL, "The function of this image doesn't put it anywhere.");
            Ref<IGeodataXform> before;
            VARIANT_BOOL isCombined = VARIANT_FALSE;
            // Both settings are noted before the first change, since Save() can still refuse the
            // place, as with a transform in metres whose reference counts in degrees.
            check(place->get_GeodataXform(before.out()));
            check(place->get_CombineXform(&isCombined));
            try {
                // Combining is switched off so that the given transform counts by itself. The
                // change goes into the arguments of the chain, where Save() reads it.
                check(place->put_CombineXform(VARIANT_FALSE));
                check(place->putref_GeodataXform(xform));
                check(Save());
            } catch (const Failure&) {  // the image stays where its row says
                // The results are ignored, so that the caller gets the first failure and not one
                // from the way back.
                place->put_CombineXform(isCombined);
                place->putref_GeodataXform(before.get());
                throw;
            }
        });
    }

    // IDataset, IRasterDataset2
    HRESULT get_FullName(IName** fullName) override {
        if (!fullName) return E_POINTER;
        return guarded([&] { return give(fullName, newItemName(record_, place_)); });
    }
    HRESULT get_Name(BSTR* name) override { return give(name, splitPath(record_.raster.path).name); }
    HRESULT OpenFromFile(BSTR path) override {
        return guarded([&] {
            const std::string whole = absolutePath(bstrToUtf8(path));
            const auto parts = mosaicItemPath(whole);
            if (!parts) fail(E_INVALIDARG, "An image is named like \"City.qmd/Raster.OBJECTID=7\", not " + whole + ".");
            // find() turns a condition such as OBJECTID=7 into the id of a row. Place and record
            // are both read before take(), so an open that fails leaves the former item as it was.
            ItemPlace place = ItemPlace::find(parts->catalog, parts->condition);
            ItemRecord record = MosaicStore::open(parts->catalog).item(place.id);
            take(std::move(record), std::move(place));
        });
    }
    // The path by which the item opens again. If its catalog is in no file, that is the path of the image.
    HRESULT get_CompleteName(BSTR* path) override {
        return give(path, place_.path().empty() ? record_.raster.path : place_.path());
    }

protected:
    void* answer(const Guid& id) override {
        // This class answers first. Otherwise a host that asks for Save() could reach the inner
        // dataset, which doesn't write the row.
        void* const own = Object::answer(id);
        return own ? own : answerInside(id);
    }
    void lastRelease() override { innerDataset_.end(); }
    IUnknown* wholeObject() const override { return outerObject(); }

    // Key properties that hosts set on the item are stored in the row at once.
    Ref<IPropertySet> ownProperties() override {
        Ref<IPropertySet> properties;
        prepare();
        // The set comes from the inner dataset, which is also where Save() reads the properties.
        check(innerAs<IFunctionRasterDataset>()->get_Properties(properties.out()));
        return properties;
    }
    Ref<IRasterKeyProperties> propertiesBelow() override { return bandProperties(); }
    Ref<IRasterKeyProperties> bandProperties() override {
        prepare();
        return innerAs<IRasterKeyProperties>();
    }
    // Writes the whole record, not just the property, and passes a failure on to whoever set it.
    void propertiesChanged() override { check(Save()); }

    void fill() override {
        if (record_.raster.path.empty() && record_.file.empty()) fail(E_PENDING, "The item isn't open yet.");
        const Ref<IUnknown> readableImage = imageItself();
        // An image that can't be opened still shows what the catalog knows of it; only reading its pixels fails.
        image_ = readableImage ? readableImage : newItemPixels(record_).query<IUnknown>();
        // imageItself() is null for a row that holds the pixels, too. Such a row can be read, so
        // it doesn't count as closed.
        isClosed_ = !readableImage && record_.file.empty();
        FunctionChain chain;
        if (record_.function.empty()) {
            chain.function = create<IUnknown>(classes::GeometricFunction);
            chain.arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
            // Only the catalog knows the place of an image without georeferencing, such as a photo.
            Ref<IGeodataXform> own;
            if (const auto image = image_.query<IGeoDataset2>()) check(image->get_GeodataXform(own.out()));
            if (const Ref<IUnknown> known = UnpackObject(record_.xform); known && !own)
                check(chain.arguments->PutValue(Bstr("GeodataXform"), Variant(known)));
        } else {
            // Runs before the function is unpacked, so that the elevation model is looked for
            // where it lies now.
            record_.findGround(place_.catalog);
            const auto stored = UnpackObject(record_.function).query<IFunctionTemplate>();
            if (!stored) fail(E_FAIL, "The function of an image in " + place_.catalog + " is damaged.");
            chain = chainOf(stored.get());
        }
        Variant raster;
        // Save() leaves out only image_ itself. A Raster argument found here is therefore another
        // object and stays; if there is none, the image goes in.
        if (chain.arguments->GetValue(Bstr("Raster"), raster.out()) != S_OK)
            check(chain.arguments->PutValue(Bstr("Raster"), Variant(image_)));
        chain.properties = newPropertySet();
        for (const auto& [name, value] : record_.properties) setProperty(chain.properties.get(), name, value);
        check(innerAs<IFunctionRasterDataset>()->Init(newTemplate(chain).get(), nullptr));
        // Statistics that the image's file has got since must be in record_ before showMeasured()
        // passes them on.
        if (readableImage) record_.loadNewerStatistics();
        showMeasured();
    }

private:
    // Null if the row holds the pixels, or the image's file is gone, replaced, empty or closed to this user.
    Ref<IUnknown> imageItself() const {
        const std::string& path = record_.raster.path;
        // The test of the path applies only to what the plain RasterDataset class would open.
        // Paths of other classes go on to openDataset().
        if (!record_.file.empty() || (!isRasterPath(path) && datasetClass(path) == classes::RasterDataset))
            return nullptr;
        try {
            if (isPlaceTaken(record_)) return nullptr;
            return openDataset(path).query<IUnknown>();
        } catch (const Failure& failure) {
            // Lack of memory says nothing about the image. Treated like the other failures, it
            // would make an image that is present look closed.
            if (failure.code() == E_OUTOFMEMORY) throw;
            return nullptr;
        }
    }
    // The bands in which statistics and tables of the row are shown. Null if the function computes new values: the
    // row's don't apply to them.
    std::shared_ptr<RasterSource> bandsOfRow() {
        // Doesn't call prepare(), because fill() itself comes here through showMeasured(). Other
        // callers have to be prepared already.
        Ref<IRasterFunctionArguments> arguments;
        Bstr name;
        check(innerAs<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
        if (!arguments.query<IGeometricFunctionArguments>()) return nullptr;
        check(innerAs<IRasterDataset2>()->get_CompleteName(name.out()));
        const auto shown = isComputedRaster(name.str()) ? RasterSource::open(name.str()) : nullptr;
        // The callers use one index for the bands of both sides, so a different number of bands
        // gives null.
        return shown && shown->info()->bands.size() == record_.raster.bands.size() ? shown : nullptr;
    }
    // Shows the statistics and attribute tables that the row has of the image. A table in the image's own file takes
    // precedence.
    void showMeasured() {
        const auto rowBands = bandsOfRow();
        if (!rowBands) return;
        // Indices start at 0 and band numbers at 1. If only index 1 has statistics and there is
        // one histogram, the entry is band 2 without a histogram.
        std::vector<StatisticsOfBand> known;
        for (size_t i = 0; i < record_.raster.bands.size(); ++i)
            if (const auto& statistics = record_.raster.bands[i].statistics)
                known.push_back({static_cast<int32_t>(i) + 1, *statistics,
                                 i < record_.histograms.size() ? record_.histograms[i] : std::nullopt});
        if (!known.empty()) rowBands->setStatistics(known);
        // Here the index is the band number itself, and entry 0 belongs to no band. Four
        // descriptions serve bands 1 to 3.
        for (size_t band = 1; band < record_.descriptions.size() && band <= rowBands->info()->bands.size(); ++band)
            if (const AttributeTable& table = record_.descriptions[band].table;
                !table.empty() && !rowBands->info()->bands[band - 1].hasTable)
                rowBands->setTable(static_cast<int32_t>(band), table);
    }
    // Takes what was measured in these bands since.
    void takeMeasured(ItemRecord& record) {
        const auto rowBands = bandsOfRow();
        if (!rowBands) return;
        const std::vector<BandInfo> bands = rowBands->info()->bands;
        if (std::ranges::any_of(bands, &BandInfo::hasTable))  // rows of older versions have no descriptions
            record.descriptions.resize(std::max(record.descriptions.size(), bands.size() + 1));
        // bandsOfRow() has compared the bands with record_. The record given here must have as
        // many, which storeMeasured() checks for a row it has read anew.
        record.histograms.resize(bands.size());
        for (size_t i = 0; i < bands.size(); ++i) {
            const auto number = static_cast<int32_t>(i) + 1;
            BandInfo& band = record.raster.bands[i];
            // Statistics and histograms that these bands lack stay as the row has them. A table is
            // different: if the band has none, the row's is emptied.
            if (bands[i].statistics) band.statistics = bands[i].statistics;
            if (bands[i].hasHistogram) record.histograms[i] = rowBands->histogram(number);
            band.hasHistogram = record.histograms[i].has_value();
            if (i + 1 < record.descriptions.size())
                record.descriptions[i + 1].table = bands[i].hasTable ? rowBands->table(number) : AttributeTable();
        }
    }
    void storeMeasured(ItemPlace& place) {
        // The row is read anew, so that a place or function stored by others survives. If it now
        // names another image or has another number of bands, the measured values don't belong to
        // it and nothing is stored.
        ItemRecord now = place.record();
        if (now.raster.path != record_.raster.path || now.raster.bands.size() != record_.raster.bands.size()) return;
        takeMeasured(now);
        place.store(now, false);
    }

    // Gives the arguments that the chain itself uses, so a change of them shows in this dataset
    // before it is saved.
    Ref<IGeometricFunctionArguments> geometry() {
        prepare();
        Ref<IRasterFunctionArguments> arguments;
        check(innerAs<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
        return arguments.query<IGeometricFunctionArguments>();
    }

    // The arguments without the image itself: the row holds its path, and follows it when it is moved.
    Ref<IRasterFunctionArguments> withoutImage(const Ref<IRasterFunctionArguments>& arguments) const {
        Guid kind;
        // The copy gets the same class as the original, which stays unchanged because the open
        // dataset goes on using it.
        check(arguments.query<IClassID>()->get_ClassID(&kind));
        auto copy = create<IRasterFunctionArguments>(kind);
        Ref<IStringArray> names;
        check(arguments->get_Names(names.out()));
        for (const std::string& name : valuesOf(names.get())) {
            Variant value;
            check(arguments->GetValue(Bstr(name), value.out()));
            // COM gives one IUnknown pointer per object, so this comparison finds the image by
            // whatever interface the argument holds it.
            if (value.object().query<IUnknown>() != image_) check(copy->PutValue(Bstr(name), value));
        }
        return copy;
    }

    ItemRecord record_;
    ItemPlace place_;
    // What fill() put into the chain: the opened image or its substitute. withoutImage()
    // recognizes it by identity.
    Ref<IUnknown> image_;
    bool isClosed_ = false;
    std::mutex measuredMutex_;
};
REGISTER_CLASS(MosaicItem);

}  // namespace

bool keepsOwnStatistics(IRasterDataset* item) {
    // A dataset that is no item of a catalog counts as keeping its own statistics.
    const Ref<MosaicItem> own = implementation<MosaicItem>(item);
    return !own || own->keepsOwnStatistics();
}

std::optional<RasterInfo> closedImageOf(IUnknown* item) {
    const Ref<MosaicItem> own = implementation<MosaicItem>(item);
    return own ? own->closedImage() : std::nullopt;
}

Ref<IRasterDataset> newItemDataset(ItemRecord record, ItemPlace place) {
    const Ref<MosaicItem> made = make<MosaicItem>();
    made->take(std::move(record), std::move(place));
    return Ref<IRasterDataset>(static_cast<IRasterDataset2*>(made.get()));
}

}  // namespace vexa
