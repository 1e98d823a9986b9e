// The features for an export of training data, projected to the reference of the exported image:
//
//     const FeatureSource features(args, args.object<IFeatureClass>("FeatureClass"), ImagePlace(raster, false));
//     features.forEachFeature(area, [&](IRow* row, int32_t value, const Shape& shape) { ... });
//
// In an image sequence, features can be selected by the name of their image. Their shapes can also be given in pixel
// coordinates, as JSON in a blob field.
#pragma once

#include <vexa/spatial_reference.h>
#include <vexa/table.h>

#include "command/args.h"
#include "platform/raster_core/grid_geometry.h"

#include <functional>

namespace vexa {

struct ImagePlace {
    ImagePlace() = default;
    ImagePlace(IUnknown* raster, bool inImageSpace);
    GridGeometry cells;                // the grid of the whole image
    Ref<ISpatialReference> reference;  // may be the image's own coordinate system
};

class FeatureSource {
public:
    // With the prefix "Instance", reads the separate parameters for instance labels.
    FeatureSource(const Args& args, Ref<IFeatureClass> table, ImagePlace image, const std::string& prefix = {});

    // Calls `take` for each feature near the area. Throws if the table can't be read, so that no feature is silently
    // missing.
    void forEachFeature(const Box2& area, const std::function<void(IRow* row, int32_t value, Shape shape)>& take) const;
    bool areNear(const Box2& area) const;

private:
    Ref<ICursor> search(const Box2& area) const;
    std::vector<Shape> shapesOf(IRow* row) const;

    const Ref<IFeatureClass> table_;
    const ImagePlace image_;
    Ref<ISpatialReference> tableReference_;  // of the table
    Ref<IQueryFilter> filter_;
    double buffer_;
    int32_t valueField_, defaultValue_;
    int32_t drawnField_ = -1;  // index of the field with shapes in pixel coordinates; -1: none
    ShapeKind drawnKind_ = ShapeKind::polygon;
};

// A feature, or a part of one, that gets centred chips. Among adjoining areas it belongs to exactly one.
struct CentredFeature {
    int32_t value;
    std::string names;  // for features with several classes
    Shape shape;
    Coord centre() const { return extentOf(shape).centre(); }
};
std::vector<CentredFeature> centredFeatures(const Args& args, const Ref<IFeatureClass>& table, const ImagePlace& image,
                                            const Box2& whole, const Box2& area);
bool belongsTo(const Box2& area, const Box2& whole, Coord place);

}  // namespace vexa
