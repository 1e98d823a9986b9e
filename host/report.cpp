// The command `vexa report`: writes a document about the results of an adjustment, and its cameras as texts for other
// programs.
#include <vexa/block_adjustment.h>

#include "host/bar.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace host {
namespace {

using namespace vexa;

// A temporary folder. Its name and lock are those of the library's own temporary folders, so that the remains of a
// killed process are deleted by the next one.
class ScratchFolder {
public:
    ScratchFolder() {
        if (::mkdir(path_.c_str(), 0700) != 0)
            throw std::runtime_error(path_ + " can't be made: " + std::strerror(errno));
        lock_ = ::open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (lock_ >= 0) ::flock(lock_, LOCK_EX);
        std::filesystem::create_directory(reportPath());  // a subfolder, because tables also lock their folder
    }
    ~ScratchFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
        if (lock_ >= 0) ::close(lock_);
    }
    std::string reportPath() const { return path_ + "/report"; }

private:
    // Gives names as long as the library's unique names.
    static constexpr uint64_t inTwentyDigits = 10'000'000'000'000'000'000u;
    const std::string path_ =
        std::filesystem::temp_directory_path() / (".report" + std::to_string(::getpid()) + "-" +
                                                  std::to_string(inTwentyDigits + std::time(nullptr)) + ".scratch");
    int lock_ = -1;
};

}  // namespace

void reportAdjustment(const Arguments& arguments) {
    checkCount(arguments, 2, 2, "a mosaic dataset and the file to write are needed");
    const std::string &path = arguments.words[0], &out = arguments.words[1];
    const std::string extension = lowerCase(std::filesystem::path(out).extension());
    constexpr const char* known[] = {".html", ".htm", ".pdf", ".json", ".skyjson", ".csv", ".txt"};
    if (std::ranges::find(known, extension) == std::end(known))
        throw Usage("a report can't be written as " + out + "; known are .html, .pdf, .json, .csv and .txt");
    const RegistrationTables tables(path);
    std::string lack;  // figures that couldn't be drawn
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
            const auto name = toUtf16(std::filesystem::path(path).stem().string()),
                       folder = toUtf16(scratch.reportPath()), target = toUtf16(out);
            takeStory();  // of earlier calls
            check(create<IAdjustmentReport>(classes::AdjustmentReport)
                      ->CreateReport(tables.mosaic().get(), tables.catalog().get(), solution.get(),
                                     solutionPoints.get(), points.query<IFeatureClass>().get(), name.c_str(),
                                     folder.c_str(), target.c_str(), {}),
                  "writing the report");
            lack = takeStory();
        }
    }
    if (arguments.json)
        std::printf("{\"written\": %s, \"lack\": %s}\n", host::quoted(out).c_str(), host::quoted(lack).c_str());
    else std::printf("%s is written%s%s\n", out.c_str(), lack.empty() ? "" : ". ", lack.c_str());
}

}  // namespace host
