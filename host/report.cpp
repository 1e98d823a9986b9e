// What an adjustment has achieved, as a document, and its cameras as texts for other programs.
#include <vexa/block_adjustment.h>

#include "host/bar.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>

namespace host {
namespace {

using namespace vexa;

class ScratchFolder {
public:
    ScratchFolder() {
        if (!::mkdtemp(path_.data())) throw std::runtime_error("there is no room for temporary files");
    }
    ~ScratchFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    const std::string& path() const { return path_; }

private:
    std::string path_ = (std::filesystem::temp_directory_path() / "vexa_report_XXXXXX").string();
};

}  // namespace

void reportAdjustment(const Arguments& arguments) {
    if (arguments.words.size() != 2) throw Usage("a mosaic dataset and the file to write are needed");
    const std::string &path = arguments.words[0], &out = arguments.words[1];
    std::string extension = std::filesystem::path(out).extension();
    std::ranges::transform(extension, extension.begin(), [](unsigned char letter) { return std::tolower(letter); });
    constexpr const char* known[] = {".html", ".htm", ".pdf", ".json", ".skyjson", ".csv", ".txt"};
    if (std::ranges::find(known, extension) == std::end(known))
        throw Usage(out + " ends like no form that a report can have");
    const RegistrationTables tables(path);
    {
        Interrupt interrupt;
        const Bar bar;
        if (extension == ".csv" || extension == ".txt") {
            check(create<IImageOperation>(classes::ImageRegistration)
                      ->OutputEOIOParameters(tables.catalog().get(), nullptr, Bstr(out), &interrupt, {}, {}, {}, {}),
                  "writing the orientations");
        } else {
            const Ref<ITable> solution = tables.findInForce(RegistrationTables::solution),
                              solutionPoints = tables.findInForce(RegistrationTables::solutionPoints),
                              points = tables.find(RegistrationTables::tiePoints);
            if (!solution || !solutionPoints)
                throw std::runtime_error("there is no adjustment yet: `vexa adjust` computes it");
            const ScratchFolder scratch;
            const auto name = toUtf16(std::filesystem::path(path).stem().string()), folder = toUtf16(scratch.path()),
                       target = toUtf16(out);
            check(create<IAdjustmentReport>(classes::AdjustmentReport)
                      ->CreateReport(tables.mosaic().get(), tables.catalog().get(), solution.get(),
                                     solutionPoints.get(), points.query<IFeatureClass>().get(), name.c_str(),
                                     folder.c_str(), target.c_str(), {}),
                  "writing the report");
        }
    }
    if (arguments.json) std::printf("{\"written\": %s}\n", host::quoted(out).c_str());
    else std::printf("%s is written\n", out.c_str());
}

}  // namespace host
