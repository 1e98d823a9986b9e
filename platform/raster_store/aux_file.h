// The .aux.xml file beside a raster (GDAL's PAM), which has several users. GDAL stores there what the raster's format
// can't hold. The system adds XML elements of its own below the root. GDAL drops unknown elements when it rewrites the
// file, so code that lets GDAL write restores them afterwards. A raster that is a part of a file has its elements
// within a "Part".
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa {

// Reads a companion file, on a disk or in a cloud store; false when there is none. Web servers aren't asked: many
// answer any name with a page.
bool readBeside(const std::string& path, std::string& text);

// Reads or replaces an element with its tags. Replacing is atomic, and leaves the other elements as they are.
std::optional<std::string> auxElement(const std::string& path, const std::string& name);
void setAuxElement(const std::string& path, const std::string& name,
                   const std::optional<std::string>& element);  // empty: removes it

// The geotransform, for formats that store it with too few digits or not at all. GDAL reads it, too.
std::optional<std::array<double, 6>> auxTransform(const std::string& path);
void setAuxTransform(const std::string& path, const std::array<double, 6>& transform);
// In most formats this reference takes precedence over the one in the file, for GDAL and for this system.
void setAuxReference(const std::string& path, const std::string& text);

void dropAuxHistograms(const std::string& path, std::span<const int32_t> bands);
// Deletes the statistics and histograms of all bands, and the counts in attribute tables; false when there are none.
// `ofAllParts`: for all rasters in the same file, after the file was replaced.
bool dropAuxStatistics(const std::string& path, bool ofAllParts = false);

// Tells whether another program has replaced the raster after its companion file was written. The statistics there then
// describe the earlier raster, and are ignored.
bool isAuxOutdated(const std::string& path, const char* companion = ".aux.xml");
// The mark by which isAuxOutdated recognises the raster later; stored as STATISTICS_FILE with the statistics of a band.
std::string markOfCounted(const std::string& path, double mean);
// Marks the companion file as valid although the raster's own file is younger.
void renewAux(const std::string& path, const char* companion = ".aux.xml");

std::vector<std::string> foreignAuxElements(const std::string& path);  // all elements that GDAL doesn't know
void restoreAuxElements(
    const std::string& path,
    const std::vector<std::string>& elements);  // adds those that are missing; raises when GDAL left half a file

}  // namespace vexa
