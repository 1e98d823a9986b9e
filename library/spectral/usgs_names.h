// The names in the USGS Spectral Library Version 7: "splib07a_Stone_X1_BECKa_AREF.txt" in "ChapterM_Minerals" is the
// spectrum of a stone, measured with a Beckman spectrometer. Letter case counts.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

// Who measured a set of files, or whose bands it was resampled to.
enum class FileSet { measured = 0, hyperspectral = 1, multispectral = 2, oversampled = 3 };

struct FilePrefix {
    std::string_view text;
    FileSet set;
    std::string_view sensor;  // of sets that belong to one sensor
    bool bySpectrometer() const { return sensor.empty(); }
};

// Splits at each of the delimiters. Pieces may be empty, but nothing follows a delimiter at the end.
std::vector<std::string> SplitString(std::string_view text, std::string_view delimiters);

const FilePrefix* FindFilePrefix(std::string_view name);  // null when it begins with none

struct SpectrometerCode {
    std::string_view code, rest;  // "BECKa" is "BECK" and the purity "a"
};
std::optional<SpectrometerCode> SplitSpectrometerCode(std::string_view text);
std::string_view spectrometerName(std::string_view code);  // empty for codes without one

int GetChapterNumber(std::string_view path);  // by the last name of a folder's path; 0 when it is no chapter

std::string_view measurementOf(std::string_view text);  // the kind of measurement with which it begins, or nothing

}  // namespace vexa
