// TransferFiles: the object through which hosts copy files. It prepares the output folders, runs the commands and
// collects their results.
#include <vexa/elevation.h>
#include <vexa/mosaic.h>
#include <vexa/stores.h>
#include <vexa/transfer.h>

#include "command/data_stores.h"
#include "command/images_below.h"
#include "command/new_command.h"
#include "command/run_commands.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/server_site.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/mosaic/missing_images.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "store/connection_file.h"
#include "command/store_place.h"
#include "store/store_registry.h"
#include "store/transfer_result.h"

#include <algorithm>
#include <map>
#include <set>

namespace vexa {
namespace {

// Prefix of a list of connection files that stands in place of a filter.
constexpr std::string_view connectionFiles = "$ConxnFiles:";
constexpr size_t mostTexts = 20;  // the number of errors whose texts are reported

// Removes the list of connection files from the filter and returns it. No files are then filtered out.
std::vector<std::string> takeConnections(std::string& filter) {
    if (!equalNoCase(std::string_view(filter).substr(0, connectionFiles.size()), connectionFiles)) return {};
    return splitList(std::exchange(filter, {}).substr(connectionFiles.size()), "|");
}

void makeOutput(const std::string& folder) {
    const std::optional<files::Facts> facts = files::facts(folder);
    if (facts && !facts->isFolder) fail(E_INVALIDARG, folder + " is a file, not a folder.");
    if (facts) return;
    try {
        files::makeFolder(folder);
    } catch (const Failure& failure) {
        fail(isWholeName(folder) ? failure.code() : E_INVALIDARG, failure.text());
    }
}

class TransferFiles final : public Object<TransferFiles, ITransferFiles, IRasterCommandResults> {
public:
    static constexpr Guid clsid = classes::TransferFiles;
    static constexpr auto className = "TransferFiles";
    static constexpr bool raisesErrors = true;

    HRESULT Transfer(IStringArray* inputs, BSTR folder, BSTR filter, ITrackCancel* cancel) override {
        return guarded([&] { transfer(valuesOf(inputs), {bstrToUtf8(folder)}, bstrToUtf8(filter), false, cancel); });
    }
    HRESULT TransferList(BSTR sources, BSTR targets, BSTR filter, ITrackCancel* cancel) override {
        return guarded([&] {
            const std::vector<std::string> from = splitList(bstrToUtf8(sources), "|");
            const std::vector<std::string> to = splitList(bstrToUtf8(targets), "|");
            if (from.size() != to.size()) fail(E_INVALIDARG, "Each source needs a target of its own.");
            transfer(from, to, bstrToUtf8(filter), true, cancel);
        });
    }

    PROPERTY(int32_t, NumThreads, threads_);
    PROPERTY_OBJECT(IPropertySet, ExecutorOptions, options_);
    HRESULT get_ProcessingWorker(BSTR* name) override { return give(name, worker_); }
    HRESULT put_ProcessingWorker(BSTR name) override {
        if (!name) return E_INVALIDARG;
        return keep(worker_, name);
    }
    PROPERTY(VARIANT_BOOL, Overwrite, overwrite_);

    HRESULT TransferMosaicDatasetItems(IUnknown* mosaic, BSTR folder, IPropertySet* options,
                                       ITrackCancel* cancel) override {
        return guarded([&] {
            const auto catalog = queryAs<IMosaicDatasetEdit>(mosaic);
            if (!catalog) fail(E_INVALIDARG, "The dataset is no mosaic dataset, so it has no items to transfer.");
            const auto option = [&](const char* name) {
                const Variant value = property(options, name);
                return value.type() == VT_BSTR ? value.text() : std::string();
            };
            const std::string target = bstrToUtf8(folder), client = option("clientPath");
            if (target.empty()) fail(E_INVALIDARG, "The folder to copy to is missing.");
            std::string filter = option("filter");
            readConnections(takeConnections(filter));  // the folder may be in a store that only these files describe
            const std::string copies = client.empty() ? target : client,
                              shown = client.empty() ? placeOf(target) : target;
            std::vector<std::string> from, to, oldFolders, newFolders;
            std::set<std::string> takenNames;
            for (const auto& [place, inputs] : filesOfItems(mosaic, filter, cancel)) {
                const std::string name = place.substr(place.rfind('/') + 1);
                // Folders that stay are named as well. Their images would follow a folder around them otherwise.
                oldFolders.push_back(place);
                newFolders.push_back(place);
                if (place == absolutePath(joinedPath(shown, name))) continue;  // from an earlier transfer
                // Cameras and scanners give the same names again and again. A number keeps folders apart, also from
                // those of earlier transfers.
                std::string own = name;
                for (int i = 1; !takenNames.insert(own).second || files::exists(placeOf(joinedPath(copies, own))); ++i)
                    own = name + "_" + std::to_string(i);
                from.insert(from.end(), inputs.lists.begin(), inputs.lists.end());
                to.resize(from.size(), joinedPath(copies, own));
                if (inputs.haveAllImages) newFolders.back() = joinedPath(shown, own);
            }
            if (from.empty()) return;
            transfer(from, to, option("filter"), true, cancel);
            check(catalog->ReplaceFolders(newStringArray(oldFolders).get(), newStringArray(newFolders).get(), cancel));
        });
    }

    // Results are collected by each transfer itself, so there are none to hand out.
    HRESULT Next(IUnknown** result) override { return result ? (*result = nullptr, S_FALSE) : E_POINTER; }

private:
    // Rejects images that refer to other files, as virtual rasters or single parts of a larger product do: their copies
    // would still read from the old folder, or find nothing.
    static void checkIsWhole(const std::string& format, const std::string& file) {
        // GDAL's file list of a virtual raster lacks files of which it shows only a part.
        if (format == "VRT" || showsOtherFiles(files::gdalName(file)))
            fail(E_FAIL,
                 file + " shows other files and wouldn't find them from another folder. Nothing was transferred.");
    }

    // The folder from which a file is copied, which may be an archive. Empty for files that stay where they are: those
    // of web servers, of shared stores and in memory. Images whose files are gone are in memory, too.
    static std::string folderOf(const std::string& file, IRasterStoreHelper* stores) {
        const std::string name = lowerCase(files::gdalName(file));
        if (isComputedRaster(name) || name.starts_with("/vsimem/") || name.find("/vsicurl/") != name.npos) return "";
        const std::string folder = isWholeName(file) ? file.substr(0, file.rfind('/')) : splitPath(file).folder;
        return folder.empty() || check(stores->IsRegistered(Bstr(folder))) == S_OK ? "" : folder;
    }

    struct Inputs {
        // All files are joined to one list with ';'. Files whose names contain ';' follow as separate inputs.
        std::vector<std::string> lists;
        bool haveAllImages = true;  // false if the filter leaves out an image, which then stays where it is
    };

    // Adds the companions of images in stores and archives, which their datasets don't list.
    static void addCompanions(std::set<std::string>& allFiles, const std::set<std::string>& images) {
        std::map<std::string, std::set<std::string>> folders;
        for (const std::string& image : images) {
            if (!isWholeName(image)) continue;
            const std::string folder = image.substr(0, image.rfind('/') + 1), start = stemOf(image) + ".";
            const auto [names, isNew] = folders.try_emplace(folder);
            if (isNew)
                for (const files::Entry& entry : files::list(folder))
                    if (!entry.facts.isFolder) names->second.insert(entry.name);
            for (auto name = names->second.lower_bound(start); name != names->second.end() && name->starts_with(start);
                 ++name)
                allFiles.insert(folder + *name);
        }
    }

    // The files of all images to be copied, by folder.
    static std::map<std::string, Inputs> filesOfItems(IUnknown* mosaic, const std::string& filter,
                                                      ITrackCancel* cancel) {
        const auto stores = create<IRasterStoreHelper>(classes::RasterStoreHelper);
        const auto heights = create<IElevationManager>(classes::ElevationManager);
        std::set<std::string> allFiles, images;
        Ref<IEnumDataset> items;
        check(queryAs<IMemberDatasets>(mosaic)->get_Members(items.out()));
        for (Ref<IDataset> item; check(items->Next(item.out())) == S_OK;) {
            VARIANT_BOOL goesOn = VARIANT_TRUE;
            if (cancel) check(cancel->Continue(&goesOn));
            if (!goesOn) fail(E_ABORT, "The transfer was cancelled.");
            Ref<IStringArray> files;
            check(item.query<IDatasetFiles>()->get_Files(files.out()));
            for (const std::string& name : valuesOf(files.get()))
                for (const std::string& file :
                     IsSubDataset(name) ? datasetFiles(ExtractFileName(name)) : std::vector{name})
                    if (lowerCase(file).find("/vsimem/") == std::string::npos &&
                        // The default elevation is installed everywhere.
                        check(heights->IsDefaultElevation(Bstr(file))) != S_OK)
                        allFiles.insert(file);
            for (const Ref<IRasterDataset>& image : imagesBelow(item.get())) {
                Bstr name, format;
                check(image->get_CompleteName(name.out()));
                const std::string file = ExtractFileName(name.str());
                if (folderOf(file, stores.get()).empty()) continue;
                check(image->get_Format(format.out()));
                checkIsWhole(format.str(), file);
                images.insert(file);
            }
            // A damaged image is copied as it is. One that this user may not read makes the transfer fail: the catalog
            // would look for it in the new folder, and the old one may be deleted then.
            if (const auto closed = closedImageOf(item.get()); closed && !isGone(closed->path)) {
                const std::string file = ExtractFileName(closed->path);
                if (folderOf(file, stores.get()).empty()) continue;
                checkIsWhole(closed->format, file);
                images.insert(file);
                std::vector<std::string> beside;  // its format can't tell which of them belong to it
                if (!isWholeName(file))
                    for (const files::Entry& entry : files::list(splitPath(file).folder))
                        beside.push_back(joinPath(splitPath(file).folder, entry.name));
                for (const std::string& one : datasetFiles(file, beside)) allFiles.insert(one);
            }
        }
        if (allFiles.empty()) fail(E_INVALIDARG, "The mosaic dataset has no files.");
        addCompanions(allFiles, images);
        std::map<std::string, Inputs> inputs;
        for (const std::string& file : allFiles) {
            const std::string folder = folderOf(file, stores.get());
            if (folder.empty()) continue;
            auto& [lists, haveAllImages] = inputs[folder];
            if (images.contains(file) && !matchesFilter(file.substr(file.rfind('/') + 1), filter))
                haveAllImages = false;
            if (lists.empty()) lists.emplace_back();
            if (file.find(';') != std::string::npos) lists.push_back(file);
            else lists[0] += (lists[0].empty() ? "" : ";") + file;
        }
        return inputs;
    }

    void transfer(const std::vector<std::string>& inputs, const std::vector<std::string>& outputs, std::string filter,
                  bool pairwise, ITrackCancel* cancel) {
        const std::vector<std::string> connections = takeConnections(filter);
        readConnections(connections);
        const auto folders = create<IVariantArray>(classes::VariantArray);
        for (const std::string& name : outputs) {
            if (name.empty()) fail(E_INVALIDARG, "The folder to copy to is missing.");
            const std::string output = placeOf(name);
            makeOutput(output);
            check(folders->Add(Variant(output)));
        }
        const auto commonProperties = newPropertySet();
        setProperty(commonProperties.get(), "ConnectionFiles", Variant(newStringArray(connections)));
        setProperty(commonProperties.get(), "Overwrite", overwrite_);
        setProperty(commonProperties.get(), "OutputURIs", Variant(folders));
        if (RunningInServerEnvironment()) setProperty(commonProperties.get(), dataStoreInfos, packDataStores());

        const auto commands = create<ITransferFilesCommands>(classes::TransferFilesCommands);
        check(commands->Init(Bstr("TransferFiles"), commonProperties.get(), newStringArray(inputs).get(), Bstr(filter),
                             pairwise ? VARIANT_TRUE : VARIANT_FALSE));
        CommandOptions terms{.cancel = cancel, .failuresToo = true};
        VARIANT_BOOL large = VARIANT_FALSE;
        check(commands->get_IsLarge(&large));
        if (threads_ > 0 && large) terms.executor = executor();
        try {
            run(commands.get(), terms);
        } catch (const Failure& failure) {
            if (failure.code() == E_ABORT) fail(E_ABORT, "The transfer was cancelled.");
            throw;
        }
    }

    Ref<ICommandExecution> executor() const {
        const auto workers = create<ICommandExecutor>(classes::CommandExecutor);
        check(workers->put_InstanceCount(threads_));
        if (!options_ && !worker_.empty()) check(workers->put_WorkerType(Bstr(worker_)));
        check(workers->putref_Options(options_.get()));
        return workers;
    }

    static void run(IRasterCommands* commands, const CommandOptions& terms) {
        RasterStatusHelper status(terms.cancel);
        status.FireStart(100, messageText(message::transferringFiles));
        TransferResult totalResult;
        int64_t expectedCount = 100, position = 0;  // an estimate, since the number of items is known only at the end
        runCommands(commands, terms, [&](CommandResult& result) {
            check(LoadErrorInfoFromBlob(result.value));
            check(result.status);
            const TransferResult one = TransferResult::unpack(result.value);
            totalResult.processedCount += one.processedCount;
            totalResult.errors.insert(totalResult.errors.end(), one.errors.begin(), one.errors.end());
            while (totalResult.processedCount >= expectedCount) expectedCount += expectedCount / 4;
            position = std::max(position, totalResult.processedCount * 100 / expectedCount);
            status.FirePosition(position);
        });
        if (totalResult.errors.empty()) return;
        std::string text;
        for (size_t i = 0; i < std::min(totalResult.errors.size(), mostTexts); ++i)
            text += totalResult.errors[i].text + "\n";
        if (totalResult.errors.size() > mostTexts)
            text += numberText(totalResult.errors.size() - mostTexts) + " more failed.\n";
        text.pop_back();
        fail(E_COPY_FAILED, text);
    }

    int32_t threads_ = 0;
    bool overwrite_ = false;
    std::string worker_;
    Ref<IPropertySet> options_;
};
REGISTER_CLASS(TransferFiles);

}  // namespace
}  // namespace vexa
