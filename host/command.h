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
    bool has(const std::string& option) const { return options.contains(option); }
    // `otherwise` also stands for an empty value: scripts pass --method "$METHOD" with a variable that may be unset.
    std::string text(const std::string& option, const std::string& otherwise = "") const {
        return has(option) && !options.at(option).empty() ? options.at(option) : otherwise;
    }

    std::vector<std::string> words;  // without the options
    bool json = false;
    std::map<std::string, std::string> options;  // values by "--heights" or "cellsize"; empty for "--undo"
};

// The command line is checked by these, and the help is made from them.
struct Option {
    const char* name;     // "--undo", or "cellsize=" if the value follows without a space; empty for words of the usage
    const char* value;    // what stands for the value in the help; empty for options without one
    const char* meaning;  // empty for options that the help only names
    bool isRequired = false;
};

struct Command {
    const char* name;
    const char* usage;  // the arguments before the options
    const char* purpose;
    void (*run)(const Arguments&);
    std::vector<Option> options = {};
    const char* details = "";  // further lines for `vexa COMMAND --help`
    std::string (*moreHelp)(const std::vector<std::string>& words) =
        nullptr;  // further lines that the library provides
};

// Moves the command's options from the words to `options`.
void takeOptions(const Command& command, Arguments& arguments);
std::string helpOn(const Command& command);
std::string usageOf(const Command& command);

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
void serveCommands(const Arguments&);

std::vector<Option> tiePointOptions();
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
std::string lowerCase(std::string text);    // of ASCII letters
int32_t processorCount();                   // those that this process may use
// What the library told last, even of a success; forgotten afterwards. `code` gets the result that it belongs to.
std::string takeStory(vexa::HRESULT* code = nullptr);
// Compares the extension, as ".gpkg", without regard to letter case.
bool endsInExtension(const std::string& path, const char* extension);
// Raises unless there are this many words. `needed` tells what they are: "a source and a target are needed".
void checkCount(const Arguments& arguments, size_t least, size_t most, const char* needed);
double cellSizeIn(const Arguments& arguments);

}  // namespace host
