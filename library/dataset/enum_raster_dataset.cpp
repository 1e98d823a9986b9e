/*
 * Walks a list of dataset entries and hands them out as names or as opened datasets. The entries
 * come in through the constructor, or later through LoadList and AddNames, and a single index
 * serves both kinds of Next. A name is built when its turn comes, so a long list costs little
 * until it is read. If the workspace is known, an entry's text is a name inside it; otherwise the
 * text of anything but a band is a full path, whose folder is opened as the workspace.
 */
#include "dataset/enum_raster_dataset.h"

#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"

namespace vexa {
namespace {

struct KindFacts {
    int32_t category;  // a message number
    RasterNameKind nameKind;
};
// For a band just the category counts, since nameOfEntry puts no kind on band names.
KindFacts factsOf(EntryKind kind) {
    switch (kind) {
        case EntryKind::mosaic: return {message::mosaicDatasetEntry, OrdinaryRaster};
        case EntryKind::product: return {message::rasterProduct, RasterProduct};
        case EntryKind::productPart: return {message::rasterDataset, RasterProductPart};
        case EntryKind::variable: return {message::multidimensionalDataset, MultidimensionalVariable};
        case EntryKind::band: return {message::rasterBand, OrdinaryRaster};
        default: return {message::rasterDataset, OrdinaryRaster};
    }
}

Ref<IWorkspaceName> nameOf(IWorkspace* workspace) {
    const auto dataset = queryAs<IDataset>(workspace);
    Ref<IName> name;
    if (!dataset || failed(dataset->get_FullName(name.out()))) fail(E_FAIL, "The workspace has no name.");
    return name.query<IWorkspaceName>();
}

// An object made through its class id starts empty and without a workspace, to be filled by
// LoadList or AddNames. The two functions at the end of the file pass everything to the
// constructor instead.
class EnumRasterDataset final
    : public Object<EnumRasterDataset, IEnumDatasetName, IEnumDataset, IEnumRasterDatasetImpl> {
public:
    static constexpr Guid clsid = classes::EnumRasterDataset;
    static constexpr auto className = "EnumRasterDataset";

    EnumRasterDataset() = default;
    EnumRasterDataset(std::vector<DatasetEntry> entries, Ref<IWorkspaceName> place, Ref<IDatasetName> dataset = nullptr)
        : entries_(std::move(entries)), place_(std::move(place)), dataset_(std::move(dataset)) {}

    // After a failure the next call tries the same entry again.
    HRESULT Next(IDatasetName** name) override {
        if (!name) return E_POINTER;
        *name = nullptr;
        // The end, which an empty list reaches at once. Later calls give the same answer until
        // Reset or until entries are added.
        if (nextIndex_ >= entries_.size()) return S_FALSE;
        return guarded([&] {
            give(name, nameOfEntry(entries_[nextIndex_]));
            ++nextIndex_;
        });
    }
    // Takes the next name and opens it. The index has moved on by the time the name is opened, so
    // an entry that can't be opened is not tried again by the next call.
    HRESULT Next(IDataset** dataset) override {
        if (!dataset) return E_POINTER;
        *dataset = nullptr;
        Ref<IDatasetName> name;
        const HRESULT found = Next(name.out());
        if (found != S_OK) return found;
        return guarded([&] {
            Ref<IUnknown> opened;
            check(name.query<IName>()->Open(opened.out()));
            const auto wanted = opened.query<IDataset>();
            // Something that opens but isn't a dataset is reported as E_NOINTERFACE.
            return wanted ? give(dataset, wanted) : E_NOINTERFACE;
        });
    }
    // Keeps the entries and just starts over.
    HRESULT Reset() override { return nextIndex_ = 0, S_OK; }

    // Adds to the entries already there and leaves the index alone, so a list loaded halfway
    // through is read after the rest.
    HRESULT LoadList(BSTR path) override {
        if (!path || !*path) return E_INVALIDARG;
        return guarded([&] {
            const std::string text = bstrToUtf8(path);
            if (text.size() < 2) fail(E_FAIL, "\"" + text + "\" names no dataset.");
            for (DatasetEntry& entry : datasetsOfList(text)) entries_.push_back(std::move(entry));
        });
    }
    // Every text becomes a product part, so without a workspace placeOf takes its last piece as
    // the part and the piece before it as the product.
    HRESULT AddNames(IStringArray* names) override {
        if (!names) return E_INVALIDARG;
        return guarded([&] {
            for (std::string& text : valuesOf(names)) entries_.push_back({EntryKind::productPart, std::move(text)});
        });
    }

private:
    Ref<IDatasetName> nameOfEntry(const DatasetEntry& entry) const {
        const KindFacts facts = factsOf(entry.kind);
        // A copy, because placeOf shortens it and the stored entry must stay whole for a retry or
        // a Reset.
        std::string text = entry.text;
        Ref<IDatasetName> name;
        if (entry.kind == EntryKind::band) {
            name = create<IDatasetName>(classes::RasterBandName);
            // A band is tied to its dataset rather than to a workspace, so dataset_ has to be set
            // for such entries.
            check(name.query<IRasterBandName>()->putref_RasterDatasetName(dataset_.get()));
        } else {
            // Mosaics and tile caches get the same kind of name as rasters, as the workspace finds out how to open
            // them.
            name = create<IDatasetName>(classes::RasterDatasetName);
            // Must come before the text is used below: for a full path, placeOf also cuts the text
            // down to the name.
            check(name->putref_WorkspaceName((place_ ? place_ : placeOf(entry.kind, text)).get()));
            const auto own = name.query<IRasterDatasetNameImpl>();
            check(own->put_Qualifier(Bstr(messageText(message::rasterBand))));
            check(own->put_Kind(facts.nameKind));
        }
        Ref<IWorkspaceName> place;
        Bstr folder;
        // Read back from the name, as a band was given its dataset and no workspace. If there is
        // none, the folder in the name string stays empty.
        check(name->get_WorkspaceName(place.out()));
        if (place) check(place->get_PathName(folder.out()));
        check(name->put_Name(Bstr(text)));
        check(name->put_Category(Bstr(messageText(facts.category))));
        check(name.query<IName>()->put_NameString(
            Bstr("RASTER: Workspace = " + folder.str() + "; RasterDataset = " + text + ";")));
        return name;
    }

    // Splits a full path: "/data/a.tif" becomes the workspace "/data" and the name "a.tif".
    static Ref<IWorkspaceName> placeOf(EntryKind kind, std::string& path) {
        std::string part;
        // Takes off the piece that names something inside a file or product, so that splitPath
        // sees a real path. "/data/product\part" leaves "/data/product" and "/part", and the name
        // ends up as "product/part". A variable is cut at a backslash only and keeps it, since a
        // slash there belongs to the path: "/data/a.nc\t" gives "a.nc\t".
        if (kind == EntryKind::productPart || kind == EntryKind::variable)
            if (const size_t cut = path.find_last_of(kind == EntryKind::variable ? "\\" : "/\\");
                cut != std::string::npos) {
                part = (kind == EntryKind::variable ? "\\" : "/") + path.substr(cut + 1);
                path.erase(cut);
            }
        const auto [folder, file] = splitPath(path);
        Ref<IWorkspace> workspace;
        const auto factory = create<IWorkspaceFactory>(classes::RasterWorkspaceFactory);
        check(factory->OpenFromFile(Bstr(folder), 0, workspace.out()));
        // The caller's text changes here, after the folder has opened.
        path = file + part;
        return nameOf(workspace.get());
    }

    std::vector<DatasetEntry> entries_;
    // Never passes entries_.size(), as it grows by one after an entry has been handed out.
    size_t nextIndex_ = 0;
    Ref<IWorkspaceName> place_;  // null when the entries are full paths
    Ref<IDatasetName> dataset_;  // the dataset whose parts are listed
};
REGISTER_CLASS(EnumRasterDataset);

}  // namespace

// The workspace's name is fetched here, so a workspace without one raises now and not at the first
// Next.
Ref<IEnumDatasetName> enumerateDatasets(IWorkspace* workspace, std::vector<DatasetEntry> entries) {
    return make<EnumRasterDataset>(std::move(entries), nameOf(workspace));
}
// No workspace is passed: bands lean on the dataset, and other parts have their full paths split.
Ref<IEnumDatasetName> enumerateParts(IDatasetName* dataset) {
    return make<EnumRasterDataset>(partsOf(dataset), nullptr, Ref(dataset));
}

}  // namespace vexa
