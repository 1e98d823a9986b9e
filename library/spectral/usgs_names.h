// Parses file names of the USGS Spectral Library Version 7: "splib07a_Stone_X1_BECKa_AREF.txt" in "ChapterM_Minerals"
// is the spectrum of a stone, measured with a Beckman spectrometer. Names are case-sensitive.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

// The kind of a set of files: measured spectra, or spectra resampled to the bands of a sensor.
enum class FileSet { measured = 0, hyperspectral = 1, multispectral = 2, oversampled = 3 };

struct FilePrefix {
    std::string_view text;
    FileSet set;
    std::string_view sensor;  // name of the sensor, for sets that were resampled to it
    bool bySpectrometer() const { return sensor.empty(); }
};

// Splits the text at each delimiter. Pieces may be empty, but a delimiter at the end adds no further piece.
std::vector<std::string> SplitString(std::string_view text, std::string_view delimiters);

const FilePrefix* FindFilePrefix(std::string_view name);  // null for unknown prefixes

struct SpectrometerCode {
    std::string_view code, purity;  // "BECKa" consists of the code "BECK" and the purity "a"
};
std::optional<SpectrometerCode> SplitSpectrometerCode(std::string_view text);
std::string_view spectrometerName(std::string_view code);  // empty for unknown codes

int GetChapterNumber(std::string_view path);  // from the last folder name in the path; 0 if it is no chapter

// The kind of measurement that `text` begins with; empty if unknown.
std::string_view measurementOf(std::string_view text);

}  // namespace vexa
