#include "learning/classify/prepared_function.h"

#include "platform/com/text.h"
#include "platform/com/error.h"
#include "platform/core/containers.h"

namespace vexa {

PreparedFunction::PreparedFunction(const Ref<IUnknown>& raster) : dataset(raster.query<IRasterDataset2>()) {
    if (const auto shown = raster.query<IRaster2>(); shown && !dataset) {
        Ref<IRasterDataset> behind;
        check(shown->get_RasterDataset(behind.out()));
        dataset = behind.query<IRasterDataset2>();
    }
    Ref<IUnknown> found;
    const auto chain = dataset.query<IFunctionRasterDataset>();
    if (chain) check(chain->get_Function(found.out())), check(chain->get_FunctionArguments(arguments.out()));
    if (const auto whole = found.query<IFunctionTemplate>(); whole && !found.query<ITableFunction>())
        check(whole->get_Function(found.out()));
    function = found.query<ITableFunction>();
    if (!function) fail(E_INVALIDARG, "Rows are made of function rasters whose function finds something.");
    const HRESULT told = function->get_Properties(properties.out());
    if (told != E_NOTIMPL) check(told);
}

int32_t PreparedFunction::number(std::string_view name, int32_t otherwise) const {
    return property(properties.get(), name, otherwise);
}

Variant PreparedFunction::argument(std::string_view name) const {
    Variant value;
    if (!arguments || failed(arguments->GetValue(Bstr(name), value.out()))) return {};
    return value;
}

bool PreparedFunction::isTold(std::string_view name) const {
    const Variant value = argument(name);
    return value.type() == VT_BSTR ? equalNoCase(value.text(), "true") : value.type() == VT_BOOL && value.as<bool>();
}

Ref<ICursor> rowsIn(const Ref<IUnknown>& found) {
    Ref<ICursor> rows;
    if (const auto records = found.query<IRecordSet>()) check(records->get_Cursor(rows.out()));
    else if (const auto table = found.query<ITable>()) check(table->Search(nullptr, rows.out()));
    else fail(E_FAIL, "A function answered something else than rows.");
    return rows;
}

}  // namespace vexa
