// What an export tells of its labels: how many there are of each class, on how many chips, and how large they are. Parts of
// an export come as property sets, and are added up.
#pragma once

#include "learning/export/chip_labels.h"
#include "platform/core/containers.h"
#include "platform/raster_core/plane_view.h"

namespace vexa {

struct Spread {
    double minimum = 0, mean = 0, maximum = 0, sum = 0, count = 0;
    void add(double value) { merge({value, value, value, value, 1}); }
    void merge(const Spread& other);
};

struct LabelCounts {
    enum Of { features, pixels };
    explicit LabelCounts(Of of, size_t classes = 0)
        : of(of), imagesOfClass(classes), ofClass(classes), sizesOfClass(classes) {}
    LabelCounts(Of of, IPropertySet* stored);  // raises E_FAIL for what is no such set

    void add(const std::vector<ChipLabel>& labels, const LabelClasses& classes);  // of one image
    void add(const Plane& classified, const LabelClasses& classes);               // one image, whose pixels are classes
    void merge(const LabelCounts& other);  // raises E_FAIL for another number of classes
    Ref<IPropertySet> stored() const;

    Of of;
    int32_t images = 0;
    std::vector<int32_t> imagesOfClass;
    std::vector<double> ofClass;       // so many features or pixels
    double labels = 0;                 // features of any class or none
    Spread perImage;                   // features, or classes
    std::vector<Spread> sizesOfClass;  // areas of features, or pixels in an image
};

}  // namespace vexa
