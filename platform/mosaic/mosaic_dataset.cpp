// A stored catalog of images as a dataset. mosaic_store.h keeps the catalog. An ordinary raster dataset inside reads
// the pixels of all images like those of one file, and answers what all raster datasets do.
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/coarse_time.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/persisted.h"
#include "platform/core/trace.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/mosaic/catalog_state.h"
#include "platform/mosaic/dataset_of_images.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/mosaic_definition.h"
#include "platform/raster_core/raster_info_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/own_key_properties.h"
#include "platform/raster_store/path_tests.h"
#include "platform/tables/objects.h"

#include <atomic>
#include <limits>
#include <map>
#include <mutex>
#include <thread>

namespace vexa {
namespace {

// Enumerates the images as datasets; each is opened when its turn comes.
class ItemEnumerator final : public Object<ItemEnumerator, IEnumDataset> {
public:
    explicit ItemEnumerator(Ref<ITable> catalog) : catalog_(std::move(catalog)) { check(start()); }

    HRESULT Next(IDataset** dataset) override {
        return guarded(dataset, [&] {
            Ref<IRow> row;
            Ref<IRasterDataset> item;
            while (!item) {
                if (const HRESULT next = check(rows_->NextRow(row.out())); next != S_OK) return next;
                check(row.query<IRasterCatalogItem>()->get_RasterDataset(item.out()));
            }
            return give(dataset, item.query<IDataset>());
        });
    }
    HRESULT Reset() override { return start(); }

private:
    HRESULT start() { return catalog_->Search(nullptr, rows_.out()); }
    Ref<ITable> catalog_;
    Ref<ICursor> rows_;
};

class MosaicDataset final
    : public Object<MosaicDataset, IMosaicDataset, IMosaicDatasetEdit, IMosaicTables, DatasetOfImages, MosaicDefinition,
                    OwnKeyProperties, IFunctionRasterDataset, IArgumentsRevision, StreamForm<MosaicDataset>> {
    using ObjectBase::guarded;

public:
    static constexpr Guid clsid = classes::MosaicDataset;
    static constexpr auto className = "MosaicDataset";
    static constexpr bool raisesErrors = true;

    // The stored form of a mosaic dataset is its path.
    static constexpr Versions versions{1};
    struct State {
        std::string path;
        void fields(auto& a) { a("Path", path); }
    };
    State state;
    void afterStateChange() { take(MosaicStore::open(state.path), state.path); }

    // IMosaicDataset
    HRESULT Open(BSTR path) override {
        return guarded([&] {
            const std::string file = absolutePath(bstrToUtf8(path));
            const auto [folder, name] = splitPath(file);
            if (!IsMosaicDataset(folder) || fileExists(file))
                return take(withImagesUpdated(MosaicStore::open(file)), file);
            MosaicStore found = MosaicStore::open(folder);
            if (!equalNoCase(name, found.name())) fail(E_FAIL, folder + " holds no mosaic dataset " + name + ".");
            take(withImagesUpdated(std::move(found)), folder);
        });
    }
    HRESULT get_Catalog(IFeatureClass** catalog) override {
        return guarded(catalog, [&] {
            return give(catalog, newTable(store().catalog(), ofThisThread().home).query<IFeatureClass>());
        });
    }
    HRESULT get_StereoTable(ITable** pairs) override {
        return guarded(pairs, [&] { return give(pairs, newTable(store().stereoPairs(), ofThisThread().home)); });
    }
    HRESULT get_Boundary(IGeometry** boundary) override {
        return guarded(boundary, [&] {
            const Ref<ISpatialReference> reference = newReference(store().catalog().schema().reference);
            return give(boundary, newGeometry(store().boundary(), reference.get()));
        });
    }
    HRESULT get_ColorCorrectionTable(ITable** table) override {
        return guarded(table, [&] {
            const auto found = store().colorCorrection();
            return give(table, found ? newTable(*found, ofThisThread().home) : nullptr);
        });
    }
    HRESULT get_Definition(IMosaicDefinition** definition) override {
        return guarded([&] { return store(), give(definition, Ref<IMosaicDefinition>(this)); });
    }

    // IMosaicTables, IMemberDatasets
    HRESULT CreateColorCorrectionTable() override {
        return guarded([&] {
            if (store().colorCorrection()) return S_FALSE;
            return store().createColorCorrection(), S_OK;
        });
    }
    HRESULT get_Members(IEnumDataset** members) override {
        return guarded(members, [&] {
            return give(members, make<ItemEnumerator>(newTable(store().catalog(), ofThisThread().home)));
        });
    }
    // Stores the statistics of the whole mosaic. Changes of the catalog are stored when they are made, and each image
    // saves itself.
    HRESULT Save() override {
        return guarded([&] {
            store();
            const auto [pixels, name] = shownNow();
            if (pixels && files::facts(auxFileInMemory(name)))
                store().setStatistics(files::read(auxFileInMemory(name)));
        });
    }
    HRESULT get_Files(IStringArray** paths) override {
        return guarded([&] { return store(), give(paths, newStringArray(std::vector{state.path})); });
    }

    // IFunctionRasterDataset: a catalog has no function, but it has properties and a raster description.
    HRESULT get_Template(IFunctionTemplate** chain) override { return give(chain, Ref<IFunctionTemplate>()); }
    HRESULT Init(IUnknown*, IUnknown*) override { return E_NOTIMPL; }
    HRESULT get_Function(IUnknown** function) override { return give(function, Ref<IUnknown>()); }
    HRESULT get_FunctionArguments(IRasterFunctionArguments** arguments) override {
        return give(arguments, Ref<IRasterFunctionArguments>());
    }
    HRESULT get_Properties(IPropertySet** properties) override {
        return guarded([&] { return give(properties, ownProperties()); });
    }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        return guarded(info, [&] {
            prepare();
            return give(info, newRasterInfo(*shownNow().pixels->shape()));
        });
    }
    HRESULT FindFunctionArguments(IUID*, IArray** arguments) override { return give(arguments, newArray()); }

    // IArgumentsRevision: functions over the mosaic are bound again when it shows other images, in the same grid or another.
    uint64_t revision() override {
        guarded([&] { prepare(); });  // those who read it get the error
        // Hundreds of functions may each have a mosaic below them, so these don't keep their databases open.
        const std::lock_guard turn(opening_);
        std::erase_if(openedStores_, [](const auto& one) { return !one.second.isForHost; });
        return changedAt_;
    }

    // IMosaicDatasetEdit
    HRESULT Create(BSTR path, ISpatialReference* reference) override {
        return guarded([&] {
            const std::string file = absolutePath(bstrToUtf8(path));
            take(MosaicStore::create(file, systemOf(reference)), file);
        });
    }
    HRESULT AddItems(IStringArray* images, ITrackCancel* cancel, IStringArray** refused,
                     IStringArray** reasons) override {
        return tellRefused(images, cancel, refused, reasons, [&](const std::vector<std::string>& names) {
            MosaicStore::Added added = store().add(names, cancel);
            fillAnew();
            return added;
        });
    }
    HRESULT CreateOf(BSTR path, ISpatialReference* reference, IStringArray* images, ITrackCancel* cancel,
                     IStringArray** refused, IStringArray** reasons) override {
        return tellRefused(images, cancel, refused, reasons, [&](const std::vector<std::string>& names) {
            const std::string file = absolutePath(bstrToUtf8(path));
            MosaicStore::Added added = MosaicStore::createOf(file, systemOf(reference), names, cancel);
            take(MosaicStore::open(file), file);
            return added;
        });
    }

    HRESULT ReplaceFolders(IStringArray* from, IStringArray* to, ITrackCancel* cancel) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            const std::vector<std::string> before = valuesOf(from), now = valuesOf(to);
            if (before.size() != now.size()) fail(E_INVALIDARG, "The numbers of old and new folders differ.");
            std::vector<std::pair<std::string, std::string>> folders;
            for (size_t i = 0; i < before.size(); ++i) folders.emplace_back(before[i], now[i]);
            store().replaceFolders(std::move(folders), cancel);
            fillAnew();
        });
    }
    HRESULT RemoveMissing(IStringArray** removed) override {
        return guarded(removed, [&] {
            give(removed, newStringArray(store().removeMissing()));
            fillAnew();
        });
    }

    // IDataset
    HRESULT get_Name(BSTR* name) override { return give(name, splitPath(state.path).name); }
    HRESULT get_FullName(IName** fullName) override {
        return guarded(fullName, [&] {
            store();
            const auto made = create<IDatasetName>(classes::RasterDatasetName);
            const auto folder = create<IWorkspaceName>(classes::WorkspaceName);
            check(folder->put_PathName(Bstr(splitPath(state.path).folder)));
            check(made->put_Name(Bstr(splitPath(state.path).name)));
            check(made->putref_WorkspaceName(folder.get()));
            const auto full = made.query<IName>();
            check(full->put_NameString(Bstr(state.path)));
            return give(fullName, full);
        });
    }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetMosaic); }
    HRESULT get_Category(BSTR* category) override { return give(category, messageText(message::mosaicDataset)); }
    // The catalog's own database, in which callers create tables.
    HRESULT get_Workspace(IWorkspace** workspace) override {
        return guarded([&] { return give(workspace, ofThisThread().home.query<IWorkspace>()); });
    }
    HRESULT get_PropertySet(IPropertySet** properties) override { return give(properties, Ref<IPropertySet>()); }

    // IRasterDataset2
    HRESULT OpenFromFile(BSTR path) override { return Open(path); }
    HRESULT get_CompleteName(BSTR* path) override { return give(path, state.path); }
    HRESULT get_Format(BSTR* format) override { return give(format, messageText(message::mosaicDataset)); }

protected:
    void* answer(const Guid& id) override {
        void* const own = Object::answer(id);
        return own ? own : answerInside(id);
    }
    void lastRelease() override { innerDataset_.end(); }
    IUnknown* wholeObject() const override { return outerObject(); }
    // Updates the pixels after changes of the catalog. Rows may also be hidden, changed or deleted through the table
    // itself, by this process or another one.
    void prepare() override {
        if (shownFiles_ != 0 && (checkedMoves_ != imagesFoundElsewhere() || hundredthsOfSecond() >= nextLook_)) {
            const std::lock_guard turn(innerDataset_.filling());
            if (checkedMoves_ != imagesFoundElsewhere() || hundredthsOfSecond() >= nextLook_)
                withImagesUpdated(storeToRead(), false);
        }
        if (shownFiles_ != 0 && stateOfFiles() != shownFiles_) {
            const std::lock_guard turn(innerDataset_.filling());
            const int64_t files = stateOfFiles();
            if (storeToRead().stateOfShown() != shownRows_) fillAnew();
            else shownFiles_ = files;
        }
        DatasetOfImages::prepare();
    }
    // Creates the pixels from the images that the catalog has now.
    void fill() override {
        const int64_t files = stateOfFiles();
        const MosaicStore store = storeToRead();
        const uint64_t rows = store.stateOfShown();
        shown_.pixels = newCatalogSource(store);
        check(innerAs<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
        shown_.name = nameOf(shown_.pixels);
        if (const auto known = store.statistics()) files::write(auxFileInMemory(shown_.name), *known);
        check(innerAs<IRasterDataset2>()->OpenFromFile(Bstr(shown_.name)));
        if (shownFiles_ != 0) changedAt_ = nextArgumentsRevision();
        shownFiles_ = files;
        shownRows_ = rows;
    }

    void definitionChanged() override {
        store().setStatistics({});
        fillAnew();
    }

    // All properties are stored as one text, which keeps their types and letter case.
    static constexpr auto propertiesName = "Properties";
    Ref<IPropertySet> ownProperties() override {
        const std::lock_guard turn(innerDataset_.filling());
        if (!properties_) {
            const auto stored = store().value(propertiesName);
            properties_ = stored ? fromJson(*stored).query<IPropertySet>() : newPropertySet();
            if (!properties_) fail(E_FAIL, "The properties of " + state.path + " are damaged.");
        }
        return properties_;
    }
    void propertiesChanged() override { store().setValue(propertiesName, toJson(ownProperties().get())); }
    Ref<IRasterKeyProperties> propertiesBelow() override { return nullptr; }
    Ref<IRasterKeyProperties> bandProperties() override {
        prepare();
        return innerAs<IRasterKeyProperties>();
    }

private:
    static std::string textOnReference(const std::vector<std::string>& images) {
        const std::string subject = images.size() == 1 ? images[0] + " has no reference, and is"
                                                       : std::to_string(images.size()) + " images, such as " +
                                                             images[0] + ", have no reference, and are";
        return subject + " taken to lie in that of the mosaic dataset.";
    }
    template<class Add>
    HRESULT tellRefused(IStringArray* images, ITrackCancel* cancel, IStringArray** refusedImages,
                        IStringArray** reasons, const Add& add) {
        if (refusedImages) *refusedImages = nullptr;
        if (reasons) *reasons = nullptr;
        if (!images) return E_POINTER;
        return guarded([&] {
            std::vector<std::string> names, texts;
            MosaicStore::Added result = add(valuesOf(images));
            for (MosaicStore::Refused& one : result.refusedImages) {
                names.push_back(std::move(one.image));
                texts.push_back(std::move(one.reason));
            }
            for (std::string& image : store().dropOldCorrections(result.ids))
                result.changedImages.push_back({std::move(image),
                                                "has changed since its colors were corrected: the correction is gone "
                                                "until new images get theirs."});
            if (const auto log = queryAs<ILog>(cancel)) {
                for (const MosaicStore::Refused& one : result.changedImages)
                    check(log->AddMessage(3, 0, Bstr(one.image + " " + one.reason)));
                for (const MosaicStore::Refused& one : imagesOfOtherKinds(store()))
                    check(log->AddMessage(2, 0, Bstr(one.image + " " + one.reason)));
                if (!result.imagesWithoutReference.empty())
                    check(log->AddMessage(2, S_FALSE, Bstr(textOnReference(result.imagesWithoutReference))));
            }
            if (refusedImages) give(refusedImages, newStringArray(names));
            if (reasons) give(reasons, newStringArray(texts));
        });
    }
    // Updates the rows of images whose files have changed. A catalog that can't be written is shown as it is. Small
    // catalogs check their files at intervals. Large ones would keep their readers waiting, so they check only after an
    // image was found to differ from its row. With `waits` false, a reader doesn't wait for another writer.
    MosaicStore withImagesUpdated(MosaicStore store, bool waits = true) {
        const int64_t start = hundredthsOfSecond();
        nextLook_ = std::numeric_limits<int64_t>::max();
        checkedMoves_ = imagesFoundElsewhere();
        try {
            const bool isDone = store.followImages(waits);
            const int64_t images = store.catalog().count();
            if (images <= 100 || !isDone) nextLook_ = nextCheckAfter(start, 2 + images / 2);
        } catch (const Failure& failure) {
            if (failure.code() == E_OUTOFMEMORY) throw;
            if (traces(1)) writeTrace("mosaic.follow", failure.text());
        }
        return store;
    }
    void checkIsOpen() const {
        if (state.path.empty()) fail(E_PENDING, "The mosaic dataset isn't open yet.");
    }
    // SQLite connections belong to one thread, so each thread that uses the dataset opens the database for itself.
    struct Opened {
        MosaicStore store;
        Ref<IFeatureWorkspace> home;  // shared by all tables: it knows which transactions were started
        bool isForHost = false;

        explicit Opened(MosaicStore opened) : store(std::move(opened)), home(newWorkspace(store.database())) {}
    };
    // The database is asked without the lock: it may be busy with a transaction of a thread that waits for the lock.
    void forgetReplacedStore() const {
        std::optional<Opened> known;
        {
            const std::lock_guard turn(opening_);
            const auto found = openedStores_.find(std::this_thread::get_id());
            if (found != openedStores_.end()) known = found->second;
        }
        if (!known || known->store.isThere()) return;
        const std::lock_guard turn(opening_);
        openedStores_.erase(std::this_thread::get_id());
    }
    Opened ofThisThread() const {
        checkIsOpen();
        forgetReplacedStore();
        const std::lock_guard turn(opening_);
        const auto id = std::this_thread::get_id();
        const auto found = openedStores_.find(id);
        Opened& opened = found != openedStores_.end()
                             ? found->second
                             : openedStores_.insert_or_assign(id, Opened(MosaicStore::open(state.path))).first->second;
        opened.isForHost = true;
        return opened;
    }
    MosaicStore store() override { return ofThisThread().store; }
    // For threads that only look at the rows, and may be many: a database that they open isn't kept.
    MosaicStore storeToRead() const {
        checkIsOpen();
        forgetReplacedStore();
        {
            const std::lock_guard turn(opening_);
            const auto found = openedStores_.find(std::this_thread::get_id());
            if (found != openedStores_.end()) return found->second.store;
        }
        return MosaicStore::open(state.path);
    }
    void take(MosaicStore store, const std::string& path) {
        {
            const std::lock_guard turn(opening_);
            openedStores_.clear();
            openedStores_.emplace(std::this_thread::get_id(), std::move(store));
            state.path = path;
        }
        {
            const std::lock_guard turn(innerDataset_.filling());
            properties_ = nullptr;
        }
        fillAnew();
    }

    struct Shown {
        std::shared_ptr<const PixelSource> pixels;
        std::string name;  // by which the dataset inside opens them
    };
    // Another thread may be filling the dataset anew.
    Shown shownNow() {
        const std::lock_guard turn(innerDataset_.filling());
        return shown_;
    }

    mutable std::mutex opening_;
    mutable std::map<std::thread::id, Opened> openedStores_;
    int64_t stateOfFiles() const { return stateOfCatalog(state.path); }

    std::atomic<int64_t> shownFiles_ = 0;     // their state when the images were last read; 0: never
    std::atomic<uint64_t> changedAt_ = 0;     // number of the last change of what is shown
    std::atomic<uint64_t> checkedMoves_ = 0;  // imagesFoundElsewhere() at the last check of the images' files
    std::atomic<int64_t> nextLook_ = 0;       // time of the next check of the images' files
    uint64_t shownRows_ = 0;                  // this and all members below are guarded by innerDataset_.filling()
    Shown shown_;
    Ref<IPropertySet> properties_;
};
REGISTER_CLASS(MosaicDataset);

}  // namespace
}  // namespace vexa
