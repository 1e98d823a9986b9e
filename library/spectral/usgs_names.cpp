/*
 * Holds the tables of known prefixes, chapters, spectrometers and measurements, and looks up parts
 * of file names in them. File prefixes, spectrometer codes and measurements are compared with the
 * beginning of a text, chapters and the codes of spectrometer names with a whole one. A text that
 * isn't in a table gives null, nothing, 0 or an empty view rather than an error.
 */
#include "spectral/usgs_names.h"

#include <algorithm>
#include <array>
#include <utility>

namespace vexa {
namespace {

using enum FileSet;

// The first match wins, so no text here may begin with an earlier one. bySpectrometer tests for an
// empty sensor, so a set that was resampled to a sensor needs a name here.
constexpr FilePrefix prefixes[] = {
    {"splib07a_", measured, ""},
    {"s07_ASD_", hyperspectral, "ASD"},
    {"s07_AV95_", hyperspectral, "AVIRIS-Classic 1995"},
    {"s07_AV96_", hyperspectral, "AVIRIS-Classic 1996"},
    {"s07_AV97_", hyperspectral, "AVIRIS-Classic 1997"},
    {"s07_AV98_", hyperspectral, "AVIRIS-Classic 1998"},
    {"s07_AV99_", hyperspectral, "AVIRIS-Classic 1999"},
    {"s07_AV00_", hyperspectral, "AVIRIS-Classic 2000"},
    {"s07_AV01_", hyperspectral, "AVIRIS-Classic 2001"},
    {"s07_AV05_", hyperspectral, "AVIRIS-Classic 2005"},
    {"s07_AV06_", hyperspectral, "AVIRIS-Classic 2006"},
    {"s07_AV09_", hyperspectral, "AVIRIS-Classic 2009"},
    {"s07_AV10_", hyperspectral, "AVIRIS-Classic 2010"},
    {"s07_AV11_", hyperspectral, "AVIRIS-Classic 2011"},
    {"s07_AV12_", hyperspectral, "AVIRIS-Classic 2012"},
    {"s07_AV13_", hyperspectral, "AVIRIS-Classic 2013"},
    {"s07_AV14_", hyperspectral, "AVIRIS-Classic 2014"},
    {"s07CRSMg_", hyperspectral, "CRISM global mode"},
    {"s07CRSMj_", hyperspectral, "CRISM target mode"},
    {"s07_HY07_", hyperspectral, "HyMAP 2007"},
    {"s07_HY14_", hyperspectral, "HyMAP 2014"},
    {"s07HYPRN_", hyperspectral, "Hyperion"},
    {"s07_M3t_", hyperspectral, "M3 target mode"},
    {"s07_VIMS_", hyperspectral, "VIMS"},
    {"S07ASTER_", multispectral, "ASTER"},
    {"S07LSAT8_", multispectral, "Landsat 8 OLI"},
    {"S07SNTL2_", multispectral, "Sentinel-2 MSI"},
    {"S07WV3_", multispectral, "WorldView3"},
    {"splib07b_", oversampled, ""},
};

// The position gives the chapter number, so a changed order changes the numbers.
constexpr std::string_view chapters[] = {
    "ChapterM_Minerals",         "ChapterS_SoilsAndMixtures",    "ChapterC_Coatings",   "ChapterL_Liquids",
    "ChapterO_OrganicCompounds", "ChapterA_ArtificialMaterials", "ChapterV_Vegetation",
};

constexpr std::string_view spectrometerCodes[] = {"ASDFR", "ASDHR", "ASDNG", "AVIRIS", "BECK", "NIC4"};
constexpr std::pair<std::string_view, std::string_view> spectrometerNames[] = {
    {"ASD", "ASD"}, {"ASDFR", "ASD"}, {"AVIRIS", "AVIRIS"}, {"BECK", "Beckman"}, {"NIC4", "Nicolet"},
};
constexpr std::string_view measurements[] = {"AREF", "RREF", "RTGC", "TRAN"};

// The first of the texts that is a prefix of `text`.
template<class Texts> std::string_view beginningOf(std::string_view text, const Texts& texts) {
    const auto found = std::ranges::find_if(texts, [&](std::string_view one) { return text.starts_with(one); });
    return found == std::end(texts) ? std::string_view() : *found;
}

}  // namespace

std::vector<std::string> SplitString(std::string_view text, std::string_view delimiters) {
    std::vector<std::string> pieces;
    while (!text.empty()) {
        // Without a delimiter the search gives npos, which min turns into the length of the rest.
        const size_t end = std::min(text.find_first_of(delimiters), text.size());
        pieces.emplace_back(text.substr(0, end));
        // Skips the delimiter too, but never more than what is left. "a__b_" split at "_" gives
        // "a", "" and "b".
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return pieces;
}

const FilePrefix* FindFilePrefix(std::string_view name) {
    const auto found =
        std::ranges::find_if(prefixes, [&](const auto& prefix) { return name.starts_with(prefix.text); });
    return found == std::end(prefixes) ? nullptr : found;
}

std::optional<SpectrometerCode> SplitSpectrometerCode(std::string_view text) {
    const std::string_view code = beginningOf(text, spectrometerCodes);
    if (code.empty()) return std::nullopt;
    // `code` points into the constant table, but `purity` points into the caller's text and must
    // not outlive it.
    return SpectrometerCode{code, text.substr(code.size())};
}

// Compares whole codes, so the purity has to be split off before: "BECK" gives "Beckman", "BECKa"
// gives nothing.
std::string_view spectrometerName(std::string_view code) {
    for (const auto& [known, name] : spectrometerNames)
        if (known == code) return name;
    return {};
}

int GetChapterNumber(std::string_view path) {
    const size_t separator = path.find_last_of("/\\");
    if (separator == std::string_view::npos) return 0;
    // A path that ends with a separator leaves an empty name and gives 0.
    // "/data/ChapterS_SoilsAndMixtures" is found at index 1 and gives 2.
    const auto found = std::ranges::find(chapters, path.substr(separator + 1));
    return found == std::end(chapters) ? 0 : static_cast<int>(found - chapters) + 1;
}

std::string_view measurementOf(std::string_view text) { return beginningOf(text, measurements); }

}  // namespace vexa
