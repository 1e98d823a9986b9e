/*
 * Keeps the four edges of a rectangle as doubles behind a COM interface, to be read and set one at
 * a time or together, or copied from and to an envelope. The edges start at 0 and are stored as
 * given, without being ordered, so a minimum may exceed its maximum. The methods share only these
 * four fields and need no order of calls.
 */
#include <vexa/double_rect.h>
#include <vexa/geometry.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {
namespace {

class DblRect final : public Object<DblRect, IRect2> {
public:
    static constexpr Guid clsid = classes::DblRect;
    static constexpr auto className = "DblRect";

    HRESULT get_XMax(double* value) override { return give(value, xMax_); }
    HRESULT put_XMax(double value) override { return xMax_ = value, S_OK; }
    HRESULT get_XMin(double* value) override { return give(value, xMin_); }
    HRESULT put_XMin(double value) override { return xMin_ = value, S_OK; }
    HRESULT get_YMax(double* value) override { return give(value, yMax_); }
    HRESULT put_YMax(double value) override { return yMax_ = value, S_OK; }
    HRESULT get_YMin(double* value) override { return give(value, yMin_); }
    HRESULT put_YMin(double value) override { return yMin_ = value, S_OK; }
    // The envelope gets pointers to the fields themselves, and its result is passed on as the
    // result of this method.
    HRESULT CopyFrom(IEnvelope* envelope) override {
        return envelope ? envelope->QueryCoords(&xMin_, &yMin_, &xMax_, &yMax_) : E_POINTER;
    }
    HRESULT CopyTo(IEnvelope* envelope) override {
        return envelope ? envelope->PutCoords(xMin_, yMin_, xMax_, yMax_) : E_POINTER;
    }
    HRESULT SetCoords(double xMin, double yMin, double xMax, double yMax) override {
        xMin_ = xMin, yMin_ = yMin, xMax_ = xMax, yMax_ = yMax;
        return S_OK;
    }
    HRESULT GetCoords(double* xMin, double* yMin, double* xMax, double* yMax) override {
        // All pointers are tested before the first write, so a null one leaves the other variables
        // unchanged.
        if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
        *xMin = xMin_, *yMin = yMin_, *xMax = xMax_, *yMax = yMax_;
        return S_OK;
    }

private:
    double xMax_ = 0, xMin_ = 0, yMax_ = 0, yMin_ = 0;
};
REGISTER_CLASS(DblRect);

}  // namespace
}  // namespace vexa
