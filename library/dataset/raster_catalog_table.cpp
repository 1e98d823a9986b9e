/*
 * Keeps a catalog of images over a table whose rows each name an image and its box. A table is set
 * first; Load then reads the rows that match the where clause into a list of ids, a map of images
 * and a joint extent, from which the other methods answer. Opening an image finds its file,
 * replaces the box from the table by the image's own and remembers a failure. The spatial
 * reference comes from the first image of the list and is looked up when it is first needed.
 */
#include <vexa/catalog_table.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"

#include <array>
#include <cstdlib>
#include <map>

namespace vexa {
namespace {

// Replaces $NAME and %NAME% by environment variables, up to the next separator. Unknown names stay, as they may be part
// of a file name.
std::string withVariables(std::string_view path) {
    std::string result;
    for (size_t i = 0; i < path.size(); ++i) {
        if (path[i] == '$' || path[i] == '%') {
            const size_t end = std::min(path.find_first_of("/%", i + 1), path.size());
            const bool isClosed = end < path.size() && path[end] == '%';
            if (const char* value = std::getenv(std::string(path.substr(i + 1, end - i - 1)).c_str());
                value && (isClosed || path[i] == '$')) {
                result += value;
                // With NAME set to /img, both $NAME/b.tif and %NAME%/b.tif give /img/b.tif. After
                // a closed name the scan goes on behind the percent sign. After an open one it
                // stops one short of the end, so that the loop's increment lands on the slash and
                // keeps it.
                i = isClosed ? end : end - 1;
                continue;
            }
        }
        result += path[i];
    }
    return result;
}

class RasterCatalogTable final : public Object<RasterCatalogTable, IRasterCatalogTable, IGeoDataset> {
public:
    static constexpr Guid clsid = classes::RasterCatalogTable;
    static constexpr auto className = "RasterCatalogTable";

    HRESULT get_Table(ITable** table) override {
        const HRESULT given = give(table, table_);
        return given == S_OK && !table_ ? E_FAIL : given;
    }
    HRESULT putref_Table(ITable* table) override {
        return guarded([&] {
            std::array<int32_t, 5> fields{};
            // The five fields are found before anything changes, so a table that lacks one leaves
            // the former table and its images in place. A null table skips the search and empties
            // the catalog, although the result is then E_FAIL.
            if (table)
                for (size_t i = 0; i < fields.size(); ++i)
                    if ((fields[i] = fieldIndex(table, fieldNames[i])) < 0) return S_FALSE;
            table_ = Ref(table);
            fields_ = fields;
            // Row ids belong to one table, so here the images go too, unlike in Load.
            images_.clear();
            ids_.clear();
            extent_ = {};
            reference_.reset();
            return table ? S_OK : E_FAIL;
        });
    }

    HRESULT Load() override {
        if (!table_) return E_FAIL;
        return guarded([&] {
            ids_.clear();
            extent_ = {};
            reference_.reset();
            Ref<ICursor> rows;
            // The temporary filter lives until the end of this full expression, so its bare
            // pointer holds throughout the call of Search.
            check(table_->Search(whereClause_.empty() ? nullptr : newQueryFilter(whereClause_).get(), rows.out()));
            for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
                Image image;
                if (!readImage(*row, image)) continue;
                int64_t id = 0;
                // Replacing the entry below also clears hasFailed, so after a new load an image
                // can be tried again.
                check(row->get_OID(&id));
                extent_.add(image.extent);
                images_[id] = std::move(image);  // images of earlier rows stay, as callers may know their ids
                ids_.push_back(id);
            }
        });
    }

    HRESULT get_Count(int32_t* count) override { return give(count, ids_.size()); }
    HRESULT GetOID(int32_t position, int64_t* id) override {
        if (position < 0 || static_cast<size_t>(position) >= ids_.size()) return E_FAIL;
        return give(id, ids_[static_cast<size_t>(position)]);
    }
    HRESULT GetImagePath(int64_t id, BSTR* path) override {
        if (!path) return E_POINTER;
        *path = nullptr;
        const auto image = images_.find(id);
        return image == images_.end() ? S_FALSE : give(path, image->second.path);
    }
    HRESULT GetImageExtent(int64_t id, IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        *extent = nullptr;
        const auto image = images_.find(id);
        if (image == images_.end()) return S_FALSE;
        return guarded([&] {
            const Ref<ISpatialReference> reference = this->reference();  // finding the reference may correct the extent
            return give(extent, newEnvelope(image->second.extent, reference.get()));
        });
    }
    HRESULT OpenImage(int64_t id, IRasterDataset** dataset) override {
        if (!dataset) return E_POINTER;
        *dataset = nullptr;
        const auto found = images_.find(id);
        if (found == images_.end()) return S_FALSE;
        return guarded([&] {
            Image& image = found->second;
            // A failed image is refused without another attempt until Load replaces its entry.
            if (image.hasFailed) fail(E_FAIL, "The image " + image.path + " couldn't be opened before.");
            Ref<IRasterDataset> newDataset;
            try {
                newDataset = openDataset(placeOf(image.path)).query<IRasterDataset>();
            } catch (const Failure& failure) {
                image.hasFailed = true;
                fail(E_FAIL, failure.text());
            }
            Ref<IEnvelope> extent;
            // When the image tells no extent, or an empty one, the box from the table stays.
            // extent_ isn't touched here, so the catalog's extent remains the union of the boxes
            // in the table.
            if (const auto data = newDataset.query<IGeoDataset>(); data && succeeded(data->get_Extent(extent.out())))
                if (const Box2 box = boxOf(extent.get()); !box.isEmpty()) image.extent = box;
            return give(dataset, newDataset);
        });
    }

    HRESULT get_ImageFieldIndex(int32_t* index) override { return give(index, fields_[0]); }
    HRESULT GetExtentFieldIndices(int32_t* xMin, int32_t* yMin, int32_t* xMax, int32_t* yMax) override {
        if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
        *xMin = fields_[1];
        *yMin = fields_[2];
        *xMax = fields_[3];
        *yMax = fields_[4];
        return S_OK;
    }
    // Load alone uses the clause, so a change shows in the list after the next Load.
    PROPERTY(BSTR, WhereClause, whereClause_);

    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return guarded(reference, [&] {
            give(reference, this->reference());
            return *reference ? S_OK : S_FALSE;
        });
    }
    HRESULT get_Extent(IEnvelope** extent) override {
        return guarded([&] { return give(extent, newEnvelope(extent_, reference().get())); });
    }

private:
    // The order matters in several places: fields_ holds the indices in it, readImage takes value
    // 0 as the path and values 1 to 4 as the box, and the getters of the indices rely on it too.
    static constexpr const char* fieldNames[] = {"IMAGE", "XMIN", "YMIN", "XMAX", "YMAX"};

    struct Image {
        std::string path;
        Box2 extent;
        bool hasFailed = false;
    };

    bool readImage(IRow& row, Image& image) const {
        std::array<Variant, 5> values;
        for (size_t i = 0; i < values.size(); ++i) {
            Variant value;
            check(row.get_Value(fields_[i], value.out()));
            // A value that is empty or can't be converted makes Load skip the row without an
            // error, while a failing get_Value raises one.
            if (value.empty() || failed(VariantChangeType(values[i].out(), &value.get(), i == 0 ? VT_BSTR : VT_R8)))
                return false;
        }
        image.path = values[0].text();
        const auto number = [&](size_t i) { return values[i].as<double>(); };
        image.extent = {number(1), number(2), number(3), number(4)};
        return true;
    }

    std::string placeOf(const std::string& image) const {
        // A URL returns before variables are replaced, as a percent sign in it can begin an escape
        // such as %20.
        if (IsDatasetURL(image)) return image;
        const std::string path = withVariables(IsSubDataset(image) ? image : normalPath(image));
        Ref<IWorkspace> workspace;
        if (isWholeName(path) || IsSubDataset(path) || files::exists(path)) return path;
        if (const auto data = table_.query<IDataset>()) check(data->get_Workspace(workspace.out()));
        if (!workspace) return path;
        Bstr folder;
        check(workspace->get_PathName(folder.out()));
        // A database is a file, and its images lie beside it.
        const std::optional<files::Facts> place = files::facts(folder.str());
        // For a table in /data/catalog.gpkg, the image a.tif becomes /data/a.tif. A place that no
        // facts are found for is taken as a folder.
        return joinPath(place && !place->isFolder ? splitPath(folder.str()).folder : folder.str(), path);
    }

    // The reference of the first image; null when that has none. Looked up once after each load.
    Ref<ISpatialReference> reference() {
        if (!reference_) {
            Ref<ISpatialReference> found;
            Ref<IRasterDataset> dataset;
            // OpenImage returns its failure instead of raising it, so a first image that can't be
            // opened gives a null reference, which is kept until the next load or table.
            if (!ids_.empty() && OpenImage(ids_.front(), dataset.out()) == S_OK)
                check(dataset.query<IGeoDataset>()->get_SpatialReference(found.out()));
            reference_ = found;
        }
        return *reference_;
    }

    Ref<ITable> table_;
    std::string whereClause_;
    std::array<int32_t, 5> fields_{};
    std::map<int64_t, Image> images_;
    // The rows of the last load in the order of the cursor; images_ can hold more, from earlier
    // loads.
    std::vector<int64_t> ids_;
    Box2 extent_;
    std::optional<Ref<ISpatialReference>> reference_;  // empty: not looked up yet
};
REGISTER_CLASS(RasterCatalogTable);

}  // namespace
}  // namespace vexa
