// Settings that say how a mosaic dataset shows its images, stored as names and values in a table of the catalog.
#pragma once

#include <vexa/mosaic.h>

#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/mosaic/mosaic_store.h"

namespace vexa {

namespace definition {
// These are the keys under which values are stored, so changing a text here would make the
// settings of existing datasets look unset. Other code may use the same keys directly on the
// store.
inline constexpr auto cellSize = "CellSize", orderField = "OrderField", orderBaseValue = "OrderBaseValue",
                      ascending = "Ascending", mosaicOperator = "Operator", clipToFootprint = "ClipToFootprint",
                      clipToBoundary = "ClipToBoundary", maxRasterCount = "MaxRasterCount",
                      applyColorCorrection = "ApplyColorCorrection",
                      footprintMayContainNoData = "FootprintMayContainNoData";

// Gives the fallback both for a missing setting and for an empty text. The second case is needed
// because clearing a setting stores "" and doesn't remove the entry.
inline double number(const MosaicStore& store, const char* name, double otherwise = 0) {
    const auto text = store.value(name);
    return text && !text->empty() ? parseNumber(*text) : otherwise;
}
}  // namespace definition

// Implements the definition interface on top of a store that the derived class supplies. Getters
// read the store on each call and setters write to it through put(), so no setting is cached here
// and two objects on one dataset can see each other's changes. Defaults are applied when reading
// and are not written to the table.
struct MosaicDefinition : IMosaicDefinition {
    OBJECT_PART(IMosaicDefinition);

    // A stored size of 0 counts as not set, and the size is then derived from the images. With no
    // shown images the result is 0.
    HRESULT get_CellSize(double* size) override {
        return guarded([&] {
            const double own = definition::number(store(), definition::cellSize);
            return give(size, own > 0 ? own : coarsestOfAll(store()));
        });
    }
    // Zero is accepted and brings back the derived size. NaN fails the first comparison, and
    // infinity is refused by the second check.
    HRESULT put_CellSize(double size) override {
        return size >= 0 && std::isfinite(size) ? put(definition::cellSize, numberText(size)) : E_INVALIDARG;
    }
    HRESULT get_OrderField(BSTR* field) override { return text(definition::orderField, field); }
    // The name is checked against the catalog before it is stored. An empty name is allowed and
    // means no order field. The id column gets its own comparison, as the schema holds its name
    // apart from the other fields.
    HRESULT put_OrderField(BSTR field) override {
        return guarded([&] {
            const std::string name = bstrToUtf8(field);
            const TableSchema rows = store().catalog().schema();
            if (!name.empty() && rows.find(name) < 0 && !equalNoCase(name, rows.idName))
                fail(E_INVALIDARG, "The catalog has no field " + name + ".");
            return put(definition::orderField, name);
        });
    }
    // An empty variant tells the caller that there is no base value, which differs from a base
    // value of 0. The result is emptied before the store is read, so it is also defined if reading
    // fails.
    HRESULT get_OrderBaseValue(VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        return guarded([&] {
            if (const auto stored = store().value(definition::orderBaseValue); stored && !stored->empty())
                *value = Variant(parseNumber(*stored)).detach();
        });
    }
    // An empty variant clears the base value by storing "". Anything else is converted to a number
    // first, so 18.5 is kept as its text.
    HRESULT put_OrderBaseValue(VARIANT value) override {
        return guarded([&] {
            const Variant given(value);
            return put(definition::orderBaseValue, given.empty() ? "" : numberText(given.as<double>()));
        });
    }
    // Ascending is the order of a mosaic in which nothing was set.
    HRESULT get_Ascending(VARIANT_BOOL* ascending) override { return flag(definition::ascending, ascending, true); }
    HRESULT put_Ascending(VARIANT_BOOL ascending) override { return putFlag(definition::ascending, ascending); }
    HRESULT get_MosaicOperatorType(rstMosaicOperatorType* type) override {
        return integerOf(definition::mosaicOperator, type, MosaicFirst);
    }
    // The check relies on the accepted types lying between MosaicFirst and MosaicSum. Types
    // outside, such as MosaicCustom, are refused before anything is written.
    HRESULT put_MosaicOperatorType(rstMosaicOperatorType type) override {
        if (type < MosaicFirst || type > MosaicSum) return E_INVALIDARG;
        return put(definition::mosaicOperator, std::to_string(type));
    }
    HRESULT get_ClipToFootprint(VARIANT_BOOL* clip) override { return flag(definition::clipToFootprint, clip); }
    HRESULT put_ClipToFootprint(VARIANT_BOOL clip) override { return putFlag(definition::clipToFootprint, clip); }
    HRESULT get_ClipToBoundary(VARIANT_BOOL* clip) override { return flag(definition::clipToBoundary, clip); }
    HRESULT put_ClipToBoundary(VARIANT_BOOL clip) override { return putFlag(definition::clipToBoundary, clip); }
    // Without a stored value the limit is 20 images. The setter refuses zero and negative counts.
    HRESULT get_MaxRasterCount(int32_t* count) override { return integerOf(definition::maxRasterCount, count, 20); }
    HRESULT put_MaxRasterCount(int32_t count) override {
        return count > 0 ? put(definition::maxRasterCount, std::to_string(count)) : E_INVALIDARG;
    }
    HRESULT get_ApplyColorCorrection(VARIANT_BOOL* apply) override {
        return flag(definition::applyColorCorrection, apply);
    }
    HRESULT put_ApplyColorCorrection(VARIANT_BOOL apply) override {
        return putFlag(definition::applyColorCorrection, apply);
    }
    // Unlike the clip flags, this one is true if nothing was stored.
    HRESULT get_FootprintMayContainNoData(VARIANT_BOOL* may) override {
        return flag(definition::footprintMayContainNoData, may, true);
    }
    HRESULT put_FootprintMayContainNoData(VARIANT_BOOL may) override {
        return putFlag(definition::footprintMayContainNoData, may);
    }

protected:
    // Called anew for each read and write, and gives the store by value. An override decides which
    // dataset the settings belong to.
    virtual MosaicStore store() = 0;
    // Called after a new value has been stored, so an override that reads the settings again sees
    // it. Anything derived from the old settings has to be dropped here.
    virtual void definitionChanged() = 0;

private:
    // The coarsest cell size at which all images are still shown.
    static double coarsestOfAll(const MosaicStore& store) {
        // Despite the name, this becomes the smallest MaxPS of the shown images, because beyond it
        // the first image disappears. With limits of 100 and 40 the result is 40. Zero stands for
        // no image so far.
        double coarsest = 0;
        const Table images = store.catalog();
        // The place comes from the full schema, although the search below asks for a single field.
        const auto place = static_cast<size_t>(images.schema().find("MaxPS"));
        Cursor rows = images.search({.fields = "MaxPS", .where = shownImages});
        for (Row row; rows.readNext(row);)
            if (const double most = numberOf(row.values.at(place)); coarsest == 0 || most < coarsest) coarsest = most;
        return coarsest;
    }

    // All setters end here. If storing throws, definitionChanged() isn't called and the error
    // becomes the result.
    HRESULT put(const char* name, const std::string& value) {
        return guarded([&] {
            store().setValue(name, value);
            definitionChanged();
        });
    }
    // VARIANT_TRUE is -1, but the table gets 1 for any value other than zero.
    HRESULT putFlag(const char* name, VARIANT_BOOL value) { return put(name, value ? "1" : "0"); }
    // The fallback turns into 1 or 0, so one comparison with zero serves stored and missing flags
    // alike.
    HRESULT flag(const char* name, VARIANT_BOOL* value, bool otherwise = false) {
        return guarded([&] { return give(value, definition::number(store(), name, otherwise) != 0); });
    }
    // Numbers are read as double and lose their fraction, so a stored 20.7 gives 20.
    HRESULT integerOf(const char* name, int32_t* value, int32_t otherwise) {
        return guarded([&] { return give(value, static_cast<int32_t>(definition::number(store(), name, otherwise))); });
    }
    // A setting that was never stored and one that was cleared both give an empty text.
    HRESULT text(const char* name, BSTR* value) {
        return guarded([&] { return give(value, store().value(name).value_or("")); });
    }
};

}  // namespace vexa
