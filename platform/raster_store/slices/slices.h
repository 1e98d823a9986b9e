// The coordinates of a raster's slices along dimensions such as time or depth, and the choice of some of them. These
// are the values behind the objects of include/vexa/multidimensional.h.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/ref.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa {

struct DimensionRange {
    std::string variable, dimension;
    std::vector<double> minValues, maxValues;  // inclusive; empty: all values
    void fields(auto& a) {
        a("VariableName", variable);
        a("DimensionName", dimension);
        a("MinValues", minValues);
        a("MaxValues", maxValues);
    }
};

struct SliceDimension {
    std::string name;
    std::vector<double> values;  // one for each slice
    void fields(auto& a) {
        a("Name", name);
        a("Values", values);
    }
};

struct Slices {
    std::string variable = "value";
    std::vector<SliceDimension> dimensions;
    int32_t layout = SliceAfterSlice;  // vexaSliceLayout

    size_t size() const { return dimensions.empty() ? 0 : dimensions[0].values.size(); }
    bool isChosen(size_t slice, std::span<const DimensionRange> ranges) const;
    std::vector<size_t> slicesIn(std::span<const DimensionRange> ranges) const;
    // Each combination of values once, ascending; the last dimension varies fastest.
    Slices distinct() const;
    Slices subset(std::span<const size_t> slices) const;      // in the given order
    std::vector<DimensionRange> placeOf(size_t slice) const;  // ranges that match only this slice

    void fields(auto& a) {
        a("Variable", variable);
        a("Dimensions", dimensions);
        a("Layout", layout);
    }
    void check() const;
};

std::vector<DimensionRange> rangesOf(IMultidimensionalDefinition* definition);  // empty for a null definition
Ref<IMultidimensionalDefinition> newDefinition(const std::vector<DimensionRange>& ranges, int32_t slice = -1);
int32_t sliceIndexOf(IMultidimensionalDefinition* definition);  // -1: the definition isn't for a single slice
Ref<IMultidimensionalInfo> newMultidimensionalInfo(Slices slices);
std::optional<Slices> slicesOfInfo(IMultidimensionalInfo* info);  // empty if it is an object of another library

}  // namespace vexa
