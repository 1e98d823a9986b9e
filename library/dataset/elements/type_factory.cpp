// Finds the element types of rasters by name, and lists them for hosts that offer them to people.
#include <vexa/data_elements.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/containers.h"
#include "platform/core/enumerator.h"
#include "platform/core/messages.h"

namespace vexa {
namespace {

// The three numbers become text through messageText when a name is built, so the table itself
// holds no words for people.
struct TypeRow {
    const char* name;
    Guid type;
    uint32_t displayName, description, category;  // message numbers
};
// The position of a row is what rowOf returns and also the slot of its object in types_. A new row
// needs a larger count here, and types_ then grows with it through types.size().
constexpr std::array<TypeRow, 7> types{{
    {"DERasterDataset", classes::DERasterDatasetType, 610, 609, 608},
    {"DERasterBand", classes::DERasterBandType, 607, 606, 605},
    {"DEWCSCoverage", classes::DEWCSCoverageType, 663, 664, 662},
    {"DEImageServer", classes::DEImageServerType, 648, 647, 646},
    {"DEMosaicDataset", classes::DEMosaicDatasetType, 601, 618, 620},
    {"DEWMSMap", classes::DEWMSMapType, 621, 622, 623},
    {"DEWMTS", classes::DEWMTSType, 1069, 1070, 1071},
}};

// Returns a usable index or raises, so callers index the table without a check of their own.
// Letter case doesn't matter: "derasterband" gives 1.
size_t rowOf(BSTR name) {
    const std::string wanted = bstrToUtf8(name);
    for (size_t i = 0; i < types.size(); ++i)
        if (equalNoCase(types[i].name, wanted)) return i;
    fail(E_FAIL, "There is no type \"" + wanted + "\" of raster data.");
}

class DERasterDataTypeFactory final : public Object<DERasterDataTypeFactory, IGPDataTypeFactory> {
public:
    static constexpr Guid clsid = classes::DERasterDataTypeFactory;
    static constexpr auto className = "DERasterDataTypeFactory";
    static constexpr Guid category{"9E9B6AB1-38E8-46BE-B5B2-C0B1AD46E8D5"};
    static constexpr bool perThread = true;

    HRESULT get_CLSID(IUID** id) override {
        if (!id) return E_POINTER;
        return guarded([&] { return give(id, newUID(clsid)); });
    }
    HRESULT GetDataType(BSTR name, IGPDataType** type) override {
        return guarded(type, [&] {
            const size_t row = rowOf(name);
            // The type object is made at the first request for its row and kept, so later requests
            // to this factory get the same object.
            if (!types_[row]) types_[row] = create<IGPDataType>(types[row].type);
            return give(type, types_[row]);
        });
    }
    HRESULT GetDataTypeName(BSTR name, IGPName** typeName) override {
        return guarded(typeName, [&] { return give(typeName, nameOf(types[rowOf(name)])); });
    }
    // Builds new name objects at every call, in table order, unlike the type objects, which are
    // kept.
    HRESULT GetDataTypeNames(IEnumGPName** names) override {
        return guarded(names, [&] {
            std::vector<Ref<IGPName>> all;
            for (const TypeRow& row : types) all.push_back(nameOf(row));
            return give(names, enumerate<IEnumGPName>(std::move(all)));
        });
    }

private:
    // A failing step raises through check, so a half-filled name never reaches the caller. The
    // name also gets this factory, which is why the method can't be static.
    Ref<IGPName> nameOf(const TypeRow& row) {
        const auto name = create<IGPName>(classes::GPName);
        check(name->put_Name(Bstr(row.name)));
        check(name->put_DisplayName(Bstr(messageText(row.displayName))));
        check(name->put_Description(Bstr(messageText(row.description))));
        check(name->put_Category(Bstr(messageText(row.category))));
        check(name->putref_Factory(this));
        return name;
    }

    // Slot i belongs to types[i] and stays null until GetDataType is asked for that row.
    std::array<Ref<IGPDataType>, types.size()> types_;
};
REGISTER_CLASS(DERasterDataTypeFactory);

}  // namespace
}  // namespace vexa
