/*
 * Stores the marks of an image as one flat list of numbers in a key property, and reads them back.
 * Reading gives an empty list when the image has no key properties or the value isn't an array.
 * Writing passes over images without key properties, but fails when the property can't be set.
 */
#include "registration/base/kept_marks.h"

#include <vexa/raster.h>
#include <vexa/ref.h>

#include "platform/com/variant.h"

namespace vexa {
namespace {

constexpr auto property = "FilmMarks";
constexpr size_t numbers = 6;  // of each mark

}  // namespace

std::vector<KeptMark> keptMarks(IUnknown* image) {
    Variant value;
    const auto properties = queryAs<IRasterKeyProperties>(image);
    if (!properties || failed(properties->GetProperty(Bstr(property), value.out())) || !value.isArray()) return {};
    const std::vector<double> n = value.list<double>();
    std::vector<KeptMark> marks;
    // Numbers left over at the end are ignored: 13 numbers give two marks.
    for (size_t i = 0; i + numbers <= n.size(); i += numbers)
        marks.push_back({{n[i], n[i + 1]}, {n[i + 2], n[i + 3]}, n[i + 4], n[i + 5] > 0});
    return marks;
}

void keepMarks(IUnknown* image, std::span<const KeptMark> marks) {
    std::vector<double> all;
    // The order must stay the one in which keptMarks reads the numbers.
    for (const auto& [pixel, film, score, isSeen] : marks)
        all.insert(all.end(), {pixel.x, pixel.y, film.x, film.y, score, isSeen ? 1.0 : 0.0});
    if (const auto properties = queryAs<IRasterKeyProperties>(image))
        check(properties->SetProperty(Bstr(property), Variant(all)));
}

std::optional<Box2> betweenKeptMarks(IUnknown* image) {
    Box2 box;
    for (const KeptMark& mark : keptMarks(image)) box.add(mark.pixel);
    return box.isEmpty() ? std::nullopt : std::optional(box);
}

}  // namespace vexa
