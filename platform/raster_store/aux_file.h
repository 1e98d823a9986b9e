// The .aux.xml file beside a raster, which several share: GDAL keeps there what the raster's own format has no place
// for, and each of our own kinds of data has an element of its own below the root. GDAL drops what it doesn't know when
// it writes the file anew, so those who let it write put the other elements back. Rasters that are parts of one file have
// their elements there within a "Part" of their own.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa {

// What is written beside a raster, on a disk or in a store; false when there is nothing. Web servers aren't asked: many answer any
// name with a page.
bool readBeside(const std::string& path, std::string& text);

// The element with its tags. A change replaces the file whole or not at all, and leaves the other elements as they are.
std::optional<std::string> auxElement(const std::string& path, const std::string& name);
void setAuxElement(const std::string& path, const std::string& name,
                   const std::optional<std::string>& element);  // none: removes

// The place of the cells, for files that tell it in too few digits, as GDAL writes it for those that have none.
std::optional<std::array<double, 6>> auxTransform(const std::string& path);
void setAuxTransform(const std::string& path, const std::array<double, 6>& transform);
// Goes before what the file says itself in most formats, for GDAL as for us.
void setAuxReference(const std::string& path, const std::string& text);

void dropAuxHistograms(const std::string& path, std::span<const int32_t> bands);
// Histograms, too, and the counts of attribute tables, of all bands; false when there are none.
// `ofAllParts`: also those of all rasters in the same file, which is another one by now.
bool dropAuxStatistics(const std::string& path, bool ofAllParts = false);

// Another program has put another raster into the place of the one that the companion tells of. The statistics there are those
// of the earlier one, and count no more.
bool isAuxOutdated(const std::string& path, const char* companion = ".aux.xml");
// Tells that later; kept with the statistics of a band as STATISTICS_FILE.
std::string markOfCounted(const std::string& path, double mean);
// What it tells is true, although the raster's own file is younger.
void renewAux(const std::string& path, const char* companion = ".aux.xml");

std::vector<std::string> foreignAuxElements(const std::string& path);  // all that GDAL doesn't know
void restoreAuxElements(
    const std::string& path,
    const std::vector<std::string>& elements);  // those that are missing now; raises when GDAL left half a file

}  // namespace vexa
