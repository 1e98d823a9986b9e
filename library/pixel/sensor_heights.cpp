#include "pixel/sensor_heights.h"

#include <vexa/camera.h>

#include "platform/com/error.h"

namespace vexa {
namespace {

void checkIfKnown(HRESULT result) {
    if (result != E_NOTIMPL) check(result);
}

}  // namespace

Ref<IRaster> elevationOf(IUnknown* sensor) {
    Ref<IRaster> heights;
    if (const auto model = queryAs<ISensorXform>(sensor))
        if (const HRESULT result = model->get_DEM(heights.out()); result != E_NOT_THERE) check(result);
    return heights;
}

HeightSettings HeightSettings::of(ISensorXform& sensor) {
    HeightSettings told;
    checkIfKnown(sensor.get_ConstantZ(&told.constantZ));
    checkIfKnown(sensor.get_ZFactor(&told.factor));
    checkIfKnown(sensor.get_ZOffset(&told.offset));
    checkIfKnown(sensor.get_CorrectGeoid(&told.correctsGeoid));
    return told;
}

// The constant height is set last: video cameras take it as a height above sea level or above the ellipsoid, depending
// on the geoid flag.
void HeightSettings::giveTo(ISensorXform& sensor) const {
    checkIfKnown(sensor.put_CorrectGeoid(correctsGeoid));
    checkIfKnown(sensor.put_ZFactor(factor));
    checkIfKnown(sensor.put_ZOffset(offset));
    checkIfKnown(sensor.put_ConstantZ(constantZ));
}

}  // namespace vexa
