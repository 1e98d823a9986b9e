/*
 * Gathers statistics of labels chip by chip and converts them to and from a property set, so that
 * the results of several parts can be merged. The two overloads of add take one chip each, as a
 * list of labels or as a plane of class values, and both end in Spread::merge. All vectors with an
 * entry for each class share one index, the place that LabelClasses gives the class. The
 * constructor from a set reads what storedForm writes, so names, order and number types must stay
 * in step in both.
 */
#include "learning/export/label_counts.h"

#include <algorithm>

namespace vexa {
namespace {

// Indexed by LabelCounts::Of, so the rows must keep the order of that enumeration: features first,
// then pixels.
constexpr struct {
    const char *ofClass, *perImage, *sizes;
} names[] = {
    {"NumFeaturesPerClassArray", "MinMeanMaxFeaturesPerImageArray", "MinMeanMaxFeatureSizesPerClassArray"},
    {"NumPixelsPerClassArray", "MinMeanMaxClassesPerImageArray", "MinMeanMaxPixelsPerClassArray"},
};

// The order of these five numbers is the stored layout, which spreadAt reads back.
void append(std::vector<double>& numbers, const Spread& one) {
    numbers.insert(numbers.end(), {one.minimum, one.mean, one.maximum, one.sum, one.count});
}

// Takes integers as well as doubles, because storedForm writes the classes' counts of features as
// integers and those of pixels as doubles. The length is checked here, so callers can index up to
// count without further tests.
std::vector<double> numbersIn(IPropertySet* set, const char* name, size_t count) {
    const Variant value = property(set, name);
    std::vector<double> numbers;
    if (const auto whole = value.object<ILongArray>())
        for (const int32_t one : valuesOf(whole.get())) numbers.push_back(one);
    else numbers = valuesOf(value.object<IDoubleArray>().get());
    if (numbers.size() != count) fail(E_FAIL, "The statistics of an export lack \"" + std::string(name) + "\".");
    return numbers;
}

// Here i is the position of the first number, not of the class: the Spread of class 2 starts at
// 10.
Spread spreadAt(const std::vector<double>& numbers, size_t i) {
    return {numbers[i], numbers[i + 1], numbers[i + 2], numbers[i + 3], numbers[i + 4]};
}

}  // namespace

// The mean is derived anew from the sum, as averaging two means would ignore how many values stand
// behind each. Adding 4 and then 10 gives sum 14, count 2 and mean 7.
void Spread::merge(const Spread& other) {
    // The zeros of an empty Spread are no measured values. If they took part, a minimum of 4 would
    // become 0; the tests of the own count below prevent the same from the other side.
    if (other.count <= 0) return;
    minimum = count > 0 ? std::min(minimum, other.minimum) : other.minimum;
    maximum = count > 0 ? std::max(maximum, other.maximum) : other.maximum;
    sum += other.sum;
    count += other.count;
    mean = sum / count;
}

// The number of classes is limited to 0 to 1048576 before it sizes the vectors. The stored arrays
// must then have matching lengths, or numbersIn raises E_FAIL.
LabelCounts::LabelCounts(Of of, IPropertySet* storedSet)
    : LabelCounts(of, static_cast<size_t>(std::clamp(property(storedSet, "NumClasses", 0), 0, 1 << 20))) {
    images = property(storedSet, "NumImages", 0);
    labels = property(storedSet, "NumFeatures", 0);
    const size_t classes = ofClass.size();
    perImage = spreadAt(numbersIn(storedSet, names[of].perImage, 5), 0);
    // storedForm leaves out the arrays by class if there are no classes, so looking for them would
    // fail.
    if (classes == 0) return;
    const std::vector<double> images = numbersIn(storedSet, "NumImagesPerClassArray", classes),
                              sizes = numbersIn(storedSet, names[of].sizes, classes * 5);
    ofClass = numbersIn(storedSet, names[of].ofClass, classes);
    for (size_t i = 0; i < classes; ++i) {
        imagesOfClass[i] = static_cast<int32_t>(images[i]);
        sizesOfClass[i] = spreadAt(sizes, i * 5);
    }
}

// Counts the boxes of a label rather than the label itself: one with two boxes adds 2 to its class
// and to the chip. A chip without labels still counts as an image and enters perImage with 0.
void LabelCounts::add(const std::vector<ChipLabel>& some, const LabelClasses& classes) {
    std::vector<char> hasClass(classes.values.size());
    double partCount = 0;
    for (const ChipLabel& label : some) {
        const auto parts = static_cast<double>(label.boxes.size());
        partCount += parts;
        if (hasClass.empty()) continue;
        const size_t place = classes.placeOf(label.value);
        // A flag and not a counter, so that a chip with three labels of a class adds only 1 to
        // imagesOfClass.
        hasClass[place] = 1;
        ofClass[place] += parts;
        for (const double area : label.areas) sizesOfClass[place].add(area);
    }
    ++images;
    labels += partCount;
    perImage.add(partCount);
    for (size_t i = 0; i < hasClass.size(); ++i) imagesOfClass[i] += hasClass[i];
}

// Counts the pixels by value first and then walks through the known classes, so values that belong
// to no class are left out of the statistics.
void LabelCounts::add(const Plane& classified, const LabelClasses& classes) {
    std::map<int64_t, double> counts;
    if (classes.values.empty()) return;
    visitPlane(classified, [&](auto view) {
        if constexpr (!std::is_integral_v<typename decltype(view)::Value>)
            fail(E_NOTIMPL, "The raster of classes doesn't hold whole numbers.");
        else {
            int64_t last = -1;
            double* counter = nullptr;  // neighbouring pixels mostly have the same class, so its counter is kept
            view.forEachValid([&](auto value) {
                // The null pointer makes the first pixel look up its counter even if its value is
                // -1. The kept pointer stays valid because inserting into a std::map doesn't move
                // its other elements.
                if (!counter || value != last) {
                    last = value;
                    counter = &counts[last];
                }
                ++*counter;
            });
        }
    });
    double presentClassCount = 0;
    for (const auto& [value, place] : classes.places) {
        const auto found = counts.find(value);
        const double count = found == counts.end() ? 0 : found->second;
        ofClass[place] += count;
        imagesOfClass[place] += count > 0;
        // A class missing on the chip is entered with 0. With 100 pixels on one chip and none on
        // the next, its minimum is 0, its mean 50 and its maximum 100. The sizes of features, in
        // contrast, contain just the areas of labels.
        sizesOfClass[place].add(count);
        presentClassCount += count > 0;
    }
    ++images;
    perImage.add(presentClassCount);
}

void LabelCounts::merge(const LabelCounts& other) {
    // Checked before anything is changed. Only the number of classes is compared, so both sides
    // must also have them in the same order.
    if (other.ofClass.size() != ofClass.size()) fail(E_FAIL, "Statistics of different classes can't be added up.");
    images += other.images;
    labels += other.labels;
    perImage.merge(other.perImage);
    for (size_t i = 0; i < ofClass.size(); ++i) {
        imagesOfClass[i] += other.imagesOfClass[i];
        ofClass[i] += other.ofClass[i];
        sizesOfClass[i].merge(other.sizesOfClass[i]);
    }
}

Ref<IPropertySet> LabelCounts::storedForm() const {
    const Ref<IPropertySet> set = newPropertySet();
    const auto put = [&](const char* name, const Variant& value) { setProperty(set.get(), name, value); };
    put("NumClasses", static_cast<int32_t>(ofClass.size()));
    put("NumImages", images);
    if (of == features) put("NumFeatures", static_cast<int32_t>(labels));
    std::vector<double> each, sizes;
    append(each, perImage);
    put(names[of].perImage, Variant(newDoubleArray(each)));
    if (ofClass.empty()) return set;
    for (const Spread& one : sizesOfClass) append(sizes, one);
    put("NumImagesPerClassArray", Variant(newLongArray(imagesOfClass)));
    // Counts of pixels can outgrow 32 bits: 32768 chips of 256 by 256 pixels in one class already
    // reach 2147483648.
    put(names[of].ofClass, of == pixels ? Variant(newDoubleArray(ofClass))
                                        : Variant(newLongArray(std::vector<int32_t>(ofClass.begin(), ofClass.end()))));
    put(names[of].sizes, Variant(newDoubleArray(sizes)));
    return set;
}

}  // namespace vexa
