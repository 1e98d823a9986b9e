/*
 * Turns the results of an adjustment into one report file: a web page, a PDF, JSON or a short form
 * of JSON. `CreateReport` gathers the data, picks the form, makes figures if it has a scratch
 * folder, and then writes the text or has another program convert the page. One data object passes
 * through these steps, so its folders are set before the figures are made. Figures that are
 * missing are looked up last and become a message beside a success, whereas a failure to gather or
 * write ends the call.
 */
#include <vexa/block_adjustment.h>

#include "platform/com/class_entry.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/process.h"
#include "platform/core/progress.h"
#include "platform/core/settings.h"
#include "platform/core/trace.h"
#include "registration/report/documents.h"
#include "registration/report/figures.h"
#include "registration/report/gather.h"
#include "common/module.h"

namespace vexa {
namespace {

enum class Form { page, pdf, json, shortJson };

// A format given as text wins over the ending of the path, so "json" with "out.html" gives JSON.
// The text comes without a dot, since one is put in front. Whatever matches no known ending
// becomes a page.
Form formOf(const Variant& asked, const std::string& path) {
    std::string name = extensionOf(path);
    if (asked.type() == VT_BSTR) name = "." + asked.text();
    const auto is = [&](const char* known) { return equalNoCase(name, known); };
    return is(".pdf") ? Form::pdf : is(".json") ? Form::json : is(".skyjson") ? Form::shortJson : Form::page;
}

class AdjustmentReport final : public Object<AdjustmentReport, IAdjustmentReport> {
public:
    static constexpr Guid clsid = classes::AdjustmentReport;
    static constexpr auto className = "AdjustmentReport";
    static constexpr bool raisesErrors = true;

    HRESULT CreateReport(IUnknown* mosaic, IFeatureClass* catalog, ITable* solution, ITable* solutionPoints,
                         IFeatureClass* controlPoints, const char16_t* projectName, const char16_t* scratchFolder,
                         const char16_t* outputPath, VARIANT format) override {
        return guarded([&] {
            const std::string path = toUtf8(outputPath);
            if (path.empty()) fail(E_INVALIDARG, "The path of the report's file is missing.");
            // The catalog takes precedence, and the mosaic is used only when there is none.
            AdjustmentReportData data = gather({catalog ? static_cast<IUnknown*>(catalog) : mosaic, solution,
                                                solutionPoints, controlPoints, toUtf8(projectName)});
            // Made absolute first, so that a bare name such as "report.html" has a folder as well.
            data.outputFolder = splitPath(absolutePath(path)).folder;
            data.scratchFolder = toUtf8(scratchFolder);
            const Form form = formOf(Variant(format), path);
            const bool isPage = form == Form::page || form == Form::pdf;
            // Figures need a place for their files. Without a scratch folder the report is written
            // without making any.
            if (!data.scratchFolder.empty()) makeFigures(data, isPage);
            if (isPage) copyLogo(data.outputFolder);
            if (form == Form::pdf) writePdf(data, path);
            else
                replaceFile(path, isPage               ? pageReport(data)
                                  : form == Form::json ? jsonReport(data)
                                                       : shortJsonReport(data));
            // The code stays S_OK. The text only tells the caller what is missing, and is empty if
            // nothing is.
            setErrorText(S_OK, missingFiguresOf(data));
        });
    }

    // Bitmaps of windows exist on other systems only.
    HRESULT SaveBitmap(void*, const char16_t*) override { return E_NOTIMPL; }

private:
    // Tells which figures are missing. The report is a success without them.
    static std::string missingFiguresOf(const AdjustmentReportData& data) {
        std::string names;
        for (const auto& [name, reason] : data.missingFigures) names += (names.empty() ? "" : ", ") + name;
        // All names are listed, but only the first entry's reason is given. `begin()` is reached
        // only if the loop found a name, so there is an entry to read.
        return names.empty() ? ""
                             : "These figures couldn't be made: " + names + ". " + data.missingFigures.begin()->second;
    }

    // Copies the logo that was installed with the system, if there is one. The page works without it, too.
    static void copyLogo(const std::string& folder) {
        const std::string installed = libraryFolder() + "/resources/raster/orthomapping/vexa_logo.jpg",
                          logo = folder + "/logo.jpg";
        try {
            // A logo.jpg that is already in the folder is kept, even if it differs.
            if (fileExists(installed) && !fileExists(logo)) copyFile(installed, logo);
        } catch (const Failure& failure) {
            if (traces(1)) writeTrace("Raster.AdjustmentReport", failure.text());
        }
    }

    // Another program converts the HTML page to a PDF file. Many programs tell by the endings what they get and make.
    static void writePdf(const AdjustmentReportData& data, const std::string& path) {
        // Page and PDF are made in a folder of their own and moved to `path` at the very end.
        // Until then, a report that is already there stays as it was.
        const Draft folder = Draft::folderFor(path);
        const std::string page = folder.path() + "/report.html", pdfFile = folder.path() + "/report.pdf";
        replaceFile(page, pageReport(data));
        const auto ownProgram = setting(RasterRegistry::path, "PdfProgram");
        const std::string program = ownProgram.value_or("weasyprint");
        std::vector<std::string> arguments{page, pdfFile};
        // This option belongs to the default program. A program from the settings gets just the
        // two paths, as it may not know the option.
        if (!ownProgram) arguments.insert(arguments.begin(), "--quiet");
        RasterStatusHelper status;
        std::optional<int> code;
        try {
            code = runProgram(program, arguments, &status);
        } catch (const Failure& failure) {
            // A cancelled run must stay one, and not turn into the message that the program can't
            // be started.
            if (failure.code() == E_CANCELLED) throw;
            fail(E_FAIL, "Reports become PDF files by the program \"" + program + "\", which can't be started." +
                             (ownProgram ? "" : " Debian's package weasyprint has it."));
        }
        std::string written;
        // An exit code of 0 isn't enough: the file must exist and begin with the signature of a
        // PDF. If there is no exit code, it counts as 0 and the file alone decides.
        if (code.value_or(0) != 0 || !readFileIfThere(pdfFile, written) || !written.starts_with("%PDF"))
            fail(E_FAIL, "The program \"" + program + "\" made no PDF file of the report.");
        renameFile(pdfFile, path);
    }

    // Except for a cancellation, each failure is reported as an invalid argument, because the
    // sources come from the caller. The text is kept.
    static AdjustmentReportData gather(const ReportSources& sources) {
        try {
            return gatherReport(sources);
        } catch (const Failure& failure) {
            fail(failure.code() == E_CANCELLED ? E_CANCELLED : E_INVALIDARG, failure.text());
        }
    }
};
REGISTER_CLASS(AdjustmentReport);

}  // namespace
}  // namespace vexa
