// The features of an export, on the map of the image that is cut into chips:
//
//     const FeatureSource features(args, args.object<IFeatureClass>("FeatureClass"), ImagePlace(raster, false));
//     features.each(area, [&](IRow* row, int32_t value, const Shape& shape) { ... });
//
// Those of an image of a sequence may be chosen by its name, and drawn in its pixels: JSON in a field of bytes.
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
    GridGeometry cells;                // all of it
    Ref<ISpatialReference> reference;  // perhaps the image's own space
};

class FeatureSource {
public:
    // Instances have parameters of their own, which begin with "Instance".
    FeatureSource(const Args& args, Ref<IFeatureClass> table, ImagePlace image, const std::string& prefix = {});

    // Those near an area. A failure of the table is one of the export: features never go missing.
    void each(const Box2& area, const std::function<void(IRow* row, int32_t value, Shape shape)>& take) const;
    bool areNear(const Box2& area) const;

private:
    Ref<ICursor> search(const Box2& area) const;
    std::vector<Shape> shapesOf(IRow* row) const;

    const Ref<IFeatureClass> table_;
    const ImagePlace image_;
    Ref<ISpatialReference> own_;  // of the table
    Ref<IQueryFilter> filter_;
    double buffer_;
    int32_t valueField_, otherwise_;
    int32_t drawnField_ = -1;  // of shapes in pixels
    ShapeKind drawnKind_ = ShapeKind::polygon;
};

// A feature, or one of several parts, that gets chips of its own. Each belongs to one of areas that lie side by side.
struct CentredFeature {
    int32_t value;
    std::string names;  // of several classes
    Shape shape;
    Coord centre() const { return extentOf(shape).centre(); }
};
std::vector<CentredFeature> centredFeatures(const Args& args, const Ref<IFeatureClass>& table, const ImagePlace& image,
                                            const Box2& whole, const Box2& area);
bool belongsTo(const Box2& area, const Box2& whole, Coord place);

}  // namespace vexa
