// The commands of the host program. Each command gets its arguments and prints its answer: lines of text, or one JSON
// document with --json. Failures of the library are raised as exceptions with its text.
#pragma once

#include <vexa/host.h>

#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace host {

struct Arguments {
    std::vector<std::string> words;
    bool json = false;
};

struct Command {
    const char* name;
    const char* usage;  // optional parts in brackets: "[--undo]"
    const char* purpose;
    void (*run)(const Arguments&);
    const char* details = "";                                              // further lines for `vexa COMMAND --help`
    std::string (*more)(const std::vector<std::string>& words) = nullptr;  // further lines that the library provides
};

void listClasses(const Arguments&);
void registerLibrary(const Arguments&);
void unregisterLibrary(const Arguments&);
void demo(const Arguments&);
void rasterInfo(const Arguments&);
void copyRaster(const Arguments&);
void fillRaster(const Arguments&);
void computeStatistics(const Arguments&);
void runBatch(const Arguments&);
void runOperation(const Arguments&);
void fillMosaic(const Arguments&);
void adjustMosaic(const Arguments&);
void reportAdjustment(const Arguments&);
void alignImage(const Arguments&);
void balanceMosaic(const Arguments&);
void matchMosaic(const Arguments&);
void findTiePoints(const Arguments&);
void findControlPoints(const Arguments&);
void findStereoPairs(const Arguments&);
void makeSurface(const Arguments&);
void measureDepths(const Arguments&);
void projectShapes(const Arguments&);
void runSurfaceTools(const Arguments&);
void exportChips(const Arguments&);

std::string helpOnOperations(const std::vector<std::string>& words);
std::string helpOnBatches(const std::vector<std::string>& words);

class Usage : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Raised after a failure that was already printed as a part of the answer.
class Answered : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

using vexa::check;
using vexa::create;

std::string libraryFile();                  // the raster library beside the program
std::string quoted(std::string_view text);  // as a JSON text
std::string lower(std::string text);        // of ASCII letters
int32_t processorCount();                   // at least 1
std::string takeStory();                    // what the library told last, even of a success; forgotten afterwards
// Compares the extension, as ".gpkg", without regard to letter case.
bool endsInExtension(const std::string& path, const char* extension);
// Removes a key and its value from the words and returns the value; empty without the key.
std::string takeOption(std::vector<std::string>& words, const char* key);
// Reads words KEY=VALUE from position `from` on. `options` has the allowed keys with their default values; other keys
// raise.
std::map<std::string, std::string> optionsIn(const std::vector<std::string>& words, size_t from,
                                             std::map<std::string, std::string> options);
double cellSizeIn(const std::map<std::string, std::string>& options);

}  // namespace host
