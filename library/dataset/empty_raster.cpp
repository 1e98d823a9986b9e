/*
 * Offers the constants and tests of the namespace empty_raster as a COM object without state, so
 * its methods can be called in any order.
 */
#include "dataset/empty_raster.h"

#include <vexa/empty_raster.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {
namespace {

class EmptyRasterDef final : public Object<EmptyRasterDef, IEmptyRasterDef> {
public:
    static constexpr Guid clsid = classes::EmptyRasterDef;
    static constexpr auto className = "EmptyRasterDef";
    static constexpr bool perThread = true;

    HRESULT get_Origin(double* x, double* y) override {
        // Both pointers are tested before either is written, so a failing call changes neither
        // value.
        return x && y ? (*x = empty_raster::left, *y = empty_raster::top, S_OK) : E_POINTER;
    }
    HRESULT IsEmptyOrigin(double x, double y, VARIANT_BOOL* is) override {
        return tell(is, empty_raster::hasOrigin(x, y));
    }
    HRESULT get_CellSize(double* width, double* height) override {
        return width && height ? (*width = *height = empty_raster::cellSize, S_OK) : E_POINTER;
    }
    // A width or height that isn't above zero also counts as empty: 0 by 5 gives yes, 10600614 by
    // 30 gives no.
    HRESULT IsEmptyCellSize(double width, double height, VARIANT_BOOL* is) override {
        return tell(is, empty_raster::hasCellSize(width, height));
    }
};
REGISTER_CLASS(EmptyRasterDef);

}  // namespace
}  // namespace vexa
