// Statistics of the exported labels: how many there are of each class, on how many chips, and how large they are. The
// statistics of parts of an export are exchanged as property sets and merged.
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
    LabelCounts(Of of, IPropertySet* storedSet);  // raises E_FAIL for an invalid set

    void add(const std::vector<ChipLabel>& labels, const LabelClasses& classes);  // the labels of one chip
    void add(const Plane& classified, const LabelClasses& classes);               // one chip, whose pixels are classes
    void merge(const LabelCounts& other);  // raises E_FAIL if the numbers of classes differ
    Ref<IPropertySet> storedForm() const;

    Of of;
    int32_t images = 0;
    std::vector<int32_t> imagesOfClass;
    std::vector<double> ofClass;       // number of features or pixels
    double labels = 0;                 // number of features, with or without a class
    Spread perImage;                   // number of features or classes on each chip
    std::vector<Spread> sizesOfClass;  // areas of features, or pixels on a chip
};

}  // namespace vexa
