#include "dataset/dataset_xform.h"

#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/georeference_files.h"
#include "xform/control_points.h"
#include "xform/transform_chain.h"

namespace vexa {
namespace {

// Pixels count from the centre of the first one, and rows run down from 0.
Affine tiltOf(const std::array<double, 6>& t) {
    return {t[1], -t[2], t[0] + (t[1] + t[2]) / 2, t[4], -t[5], t[3] + (t[4] + t[5]) / 2};
}

// From pixels to the map through points of the ground.
Ref<IGeodataXform> fitted(const std::vector<GroundPoint>& ground, int32_t order, ISpatialReference* reference) {
    std::vector<Coord> image, map;
    for (const GroundPoint& p : ground) {
        image.push_back({p.column - 0.5, 0.5 - p.row});
        map.push_back({p.x, p.y});
    }
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromControlPoints(newPoints(image).get(), newPoints(map).get(), order));
    check(made->putref_SpatialReference(reference));
    return made;
}

// From one grid's coordinates to those of another one with as many cells.
Affine between(const GridGeometry& from, const GridGeometry& to) {
    const double x = to.cellWidth / from.cellWidth, y = to.cellHeight / from.cellHeight;
    return {x, 0, to.left - from.left * x, 0, y, to.top - from.top * y};
}

// The supplier's model of a satellite image, from a text beside it or its own tags. An image that lies in the map already was brought there
// without the heights of the ground: the model knows better.
Ref<IGeodataXform> suppliersModel(const RasterInfo& info) {
    const auto coefficients = readCoefficients(info.path);
    if (!coefficients) return nullptr;
    const auto model = create<IRPCXform>(classes::RPCXform);
    check(model->PutCoefficients(coefficients->data()));
    Ref<ISpatialReference> degrees;
    check(model->get_SpatialReference(degrees.out()));

    const GridGeometry own = info.grid(), pixels{-0.5, 0.5, 1, 1, info.columns, info.rows};
    const SpatialReference reference = info.gridReference();
    TransformChain chain{{model}, create<IApproximationXform>(classes::ApproximationXform)};
    if (!reference.isKnown()) {
        const std::vector<GroundPoint> ground = readControlPoints(info.path, info.columns, info.rows);
        double z =
            ground.empty() ? (*coefficients)[4] : 0;  // else the middle of the heights that the model is made for
        for (const GroundPoint& p : ground) z += p.z / static_cast<double>(ground.size());
        check(model.query<ISensorXform>()->put_ConstantZ(z));
        return chain.whole();
    }
    chain.steps.insert(chain.steps.begin(), affineXform(between(own, pixels), nullptr));
    const auto toMap = create<ICoordinateXform>(classes::CoordinateXform);
    check(toMap->putref_InputSpatialReference(degrees.get()));
    check(toMap->putref_SpatialReference(newReference(reference).get()));
    chain.append(toMap.get());
    return chain.whole();
}

}  // namespace

Ref<IGeodataXform> xformOfFile(const RasterInfo& info) {
    if (auto stored = storedXform(info.path).query<IGeodataXform>()) return isIdentity(stored.get()) ? nullptr : stored;
    const Ref<ISpatialReference> reference = newReference(info.reference);
    if (info.isTilted()) return affineXform(tiltOf(*info.transform), reference.get());
    try {
        // The third order swings too far between few points.
        const size_t count = info.transform ? 0 : info.groundPoints.size();
        if (count > 0) return fitted(info.groundPoints, count >= 6 ? 2 : count >= 3 ? 1 : 0, reference.get());
        return suppliersModel(info);
    } catch (const Failure&) {
        return nullptr;  // what settles nothing leaves the image where it is
    }
}

}  // namespace vexa
