// Where the slices of a raster lie along dimensions such as time or depth, and which of them somebody wants to see: the plain
// values behind the objects of include/vexa/multidimensional.h.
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
    std::vector<double> from, to;  // both ends belong to it; none: all values
    void fields(auto& a) {
        a("VariableName", variable);
        a("DimensionName", dimension);
        a("MinValues", from);
        a("MaxValues", to);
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
    std::vector<size_t> chosen(std::span<const DimensionRange> ranges) const;
    Slices distinct() const;                                  // each place once, rising; the last dimension fastest
    Slices only(std::span<const size_t> slices) const;        // in this order
    std::vector<DimensionRange> placeOf(size_t slice) const;  // chooses just this one

    void fields(auto& a) {
        a("Variable", variable);
        a("Dimensions", dimensions);
        a("Layout", layout);
    }
    void check() const;
};

std::vector<DimensionRange> rangesOf(IMultidimensionalDefinition* definition);  // of a null one: none
Ref<IMultidimensionalDefinition> newDefinition(const std::vector<DimensionRange>& ranges, int32_t slice = -1);
int32_t sliceIndexOf(IMultidimensionalDefinition* definition);  // -1: it stands for no single one
Ref<IMultidimensionalInfo> newMultidimensionalInfo(Slices slices);
std::optional<Slices> slicesBehind(IMultidimensionalInfo* info);  // none for that of another maker

}  // namespace vexa
