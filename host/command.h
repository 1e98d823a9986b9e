// The commands of the host program. Each gets its arguments and prints its answer: lines for people, or one JSON
// document when
// --json is among them. What a library answers with a failure is raised with its text.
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
    const char* usage;  // options in brackets: "[--undo]"
    const char* purpose;
    void (*run)(const Arguments&);
    const char* details = "";  // lines that `vexa COMMAND --help` shows, too
    std::string (*more)(const std::vector<std::string>& words) = nullptr;  // others, which the library knows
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

// What failed is a part of the answer, and was printed with it.
class Answered : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

using vexa::check;
using vexa::create;

std::string libraryFile();                                      // the raster library beside the program
std::string quoted(std::string_view text);                      // as a JSON text
bool isCalled(const std::string& path, const char* extension);  // ".gpkg", in whatever letters
// The value behind a key, which is taken out of the words with it; empty without the key.
std::string taken(std::vector<std::string>& words, const char* key);
// The words KEY=VALUE from a place on, with what holds where none is said. Other keys raise.
std::map<std::string, std::string> optionsIn(const std::vector<std::string>& words, size_t from,
                                             std::map<std::string, std::string> options);
double cellSizeIn(const std::map<std::string, std::string>& options);

}  // namespace host
