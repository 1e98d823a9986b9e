/*
 * Turns names relative to a workspace's folder into name objects of datasets, and these into
 * opened datasets. Single names are looked up by FindName: FindNames and FindDataset wrap its
 * result, and get_NamesIn uses it for a container that is a dataset rather than a folder. A name
 * that isn't found is no error, so callers of FindName must test the pointer as well as the
 * result.
 */
#include "dataset/workspace_names.h"

#include "dataset/enum_raster_dataset.h"
#include "platform/com/give.h"
#include "platform/com/text.h"
#include "platform/core/enumerator.h"
#include "platform/core/path.h"

namespace vexa {
namespace {

// Errors leave through fail and check, so each caller runs this inside guarded.
Ref<IEnumDatasetName> subsetNamesOf(IUnknown* dataset) {
    const auto raster = queryAs<IRasterDatasetName>(dataset);
    if (!raster) fail(E_FAIL, "This is no name of a raster.");
    Ref<IEnumDatasetName> names;
    check(raster->get_SubsetNames(names.out()));
    return names;
}

// The name without that of the dataset that contains it.
std::string ownName(IDatasetName* name) {
    Bstr text;
    check(name->get_Name(text.out()));
    const std::string all = text.str();
    // "scene.tif\Band_1" gives "Band_1". Without a backslash, npos + 1 wraps to 0 and the whole
    // name is kept.
    return all.substr(all.find_last_of('\\') + 1);
}

}  // namespace

HRESULT WorkspaceNames::get_NamesIn(BSTR container, vexaDatasetType type, IEnumDatasetName** names) {
    if (!container) return E_INVALIDARG;
    return guarded(names, [&] {
        const std::string text = bstrToUtf8(container), place = joinPath(folder(), text);
        if (!holds(type)) return give(names, enumerateDatasets(self(), {})), S_FALSE;
        if (!isFolder(place)) {
            Ref<IDatasetName> dataset;
            check(FindName(nullptr, container, type, dataset.out()));
            return give(names, dataset ? subsetNamesOf(dataset.get()) : enumerateDatasets(self(), {}));
        }
        std::vector<DatasetEntry> entries = datasetsOfFolder(place, type);
        // The entries are relative to the container. With its name in front they are relative to
        // the workspace's folder, as FindName expects them.
        for (DatasetEntry& entry : entries) entry.text = joinPath(text, entry.text);
        return give(names, enumerateDatasets(self(), std::move(entries)));
    });
}

HRESULT WorkspaceNames::FindName(BSTR container, BSTR name, vexaDatasetType type, IDatasetName** found) {
    if (!found) return E_POINTER;
    *found = nullptr;
    if (!holds(type) || type == 3) return S_OK;
    return guarded([&] {
        const std::string requestedName = bstrToUtf8(name), holder = bstrToUtf8(container);
        const auto [below, own] = splitPath(holder.empty() ? requestedName : holder);
        // The holder may be of another type than the part wanted from it, so the search accepts
        // any type. Only the one name is looked for, not the whole folder.
        std::vector<DatasetEntry> entries = datasetsAmong(joinPath(folder(), below), std::span(&own, 1), DatasetAny);
        for (DatasetEntry& entry : entries) entry.text = below.empty() ? entry.text : joinPath(below, entry.text);
        Ref<IDatasetName> firstName;
        check(enumerateDatasets(self(), std::move(entries))->Next(firstName.out()));
        // The container may be a plain folder, which is no dataset. Then both names are joined and
        // searched as one; the second call has no container, so it can't come here again.
        if (!firstName && !holder.empty() && isFolder(joinPath(folder(), holder)))
            return FindName(nullptr, Bstr(joinPath(holder, requestedName)), type, found);
        if (!firstName) return S_OK;
        if (holder.empty()) return give(found, firstName);
        if (firstName.query<IRasterDatasetContainerName>() && equalNoCase(requestedName, "Container"))
            return give(found, firstName);
        const Ref<IEnumDatasetName> parts = subsetNamesOf(firstName.get());
        for (Ref<IDatasetName> part; parts->Next(part.out()) == S_OK;)
            if (equalNoCase(ownName(part.get()), requestedName)) return give(found, part);
        return S_OK;
    });
}

HRESULT WorkspaceNames::FindNames(BSTR container, BSTR name, IEnumName** found) {
    return guarded(found, [&] {
        Ref<IDatasetName> one;
        check(FindName(container, name, DatasetAny, one.out()));
        return one ? give(found, enumerate<IEnumName>({one.query<IName>()})) : S_OK;
    });
}

HRESULT WorkspaceNames::FindDataset(BSTR container, BSTR name, vexaDatasetType type, IDataset** found) {
    return guarded(found, [&] {
        Ref<IDatasetName> one;
        Ref<IUnknown> opened;
        check(FindName(container, name, type, one.out()));
        // Nothing found is S_OK without a dataset, while a dataset that is found but can't be
        // opened is an error.
        if (!one) return S_OK;
        check(one.query<IName>()->Open(opened.out()));
        return give(found, opened.query<IDataset>());
    });
}

HRESULT WorkspaceNames::get_SubsetNames(IUnknown* name, IEnumDatasetName** names) {
    if (!name || !names) return E_POINTER;
    *names = nullptr;
    return guarded([&] { return give(names, subsetNamesOf(name)); });
}

}  // namespace vexa
