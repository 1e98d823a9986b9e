// Makes the images of a mosaic dataset one even picture, and back. The images' files stay as they are.
#include <vexa/color_correction.h>
#include <vexa/commands.h>
#include <vexa/mosaic.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/rows.h"

#include <cstdio>
#include <thread>

namespace host {
namespace {

using namespace vexa;

constexpr std::pair<const char*, ColorBalanceMethod> methods[] = {
    {"dodging", BalanceLocally}, {"histogram", BalanceHistograms}, {"deviation", BalanceDeviations}};

// The value behind a key, which is taken out of the words with it; empty without the key.
std::string taken(std::vector<std::string>& words, const char* key) {
    const auto found = std::ranges::find(words, key);
    if (found == words.end()) return {};
    if (found + 1 == words.end()) throw Usage(std::string(key) + " needs a value");
    const std::string value = found[1];
    words.erase(found, found + 2);
    return value;
}

// A command for each image, which does nothing where the image has its statistics.
class Statistics final : public Callback<IRasterCommands> {
public:
    Statistics(std::string catalog, ITable* rows) : catalog_(std::move(catalog)) {
        check(rows->Search(nullptr, rows_.out()), "reading the catalog");
    }
    HRESULT Next(IRasterCommand** command) override {
        *command = nullptr;
        Ref<IRow> row;
        if (const HRESULT next = rows_->NextRow(row.out()); next != S_OK) return next;
        int64_t id = 0;
        if (const HRESULT found = row->get_OID(&id); failed(found)) return found;
        const auto argument = create<IPropertySet>(classes::PropertySet);
        VARIANT skip{}, raster{}, held{};
        const Bstr path(catalog_ + "/Raster.OBJECTID=" + std::to_string(id));
        skip.vt = VT_BOOL, skip.boolean = VARIANT_TRUE;
        raster.vt = VT_BSTR, raster.text = path;
        held.vt = VT_UNKNOWN, held.unknown = argument.get();
        const auto made = create<IRasterCommand>(classes::RasterCommand);
        for (const HRESULT done :
             {argument->SetProperty(Bstr("SkipExisting"), skip), argument->SetProperty(Bstr("Raster"), raster),
              made->Init(Bstr("CalculateStatistics"), ++count_, held)})
            if (failed(done)) return done;
        *command = Ref(made).detach();
        return S_OK;
    }

private:
    const std::string catalog_;
    Ref<ICursor> rows_;
    int32_t count_ = 0;
};

void computeMissingStatistics(const std::string& path, ITable* catalog) {
    Interrupt interrupt;
    Statistics commands(path, catalog);
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    check(executor->put_InstanceCount(0), "setting the number of workers");
    Ref<IRasterCommandResults> results;
    check(executor->Execute(&commands, &interrupt, results.out()), "computing statistics");
    for (Ref<IUnknown> next; check(results->Next(next.out()), "computing statistics") == S_OK;) {
        int32_t status = 0;
        check(next.query<IRasterCommandResult>()->get_Status(&status), "computing statistics");
        check(status, "computing statistics");
    }
}

}  // namespace

void balanceMosaic(const Arguments& arguments) {
    std::vector<std::string> words = arguments.words;
    const bool undo = std::erase(words, "--undo") > 0;
    const std::string wanted = taken(words, "--method");
    const auto method = std::ranges::find(methods, wanted.empty() ? "dodging" : wanted,
                                          [](const auto& one) { return std::string(one.first); });
    if (method == std::end(methods)) throw Usage("a method is dodging, histogram or deviation");
    const std::string like = taken(words, "--like");
    if (words.size() != 1) throw Usage("one mosaic dataset is needed");

    const auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
    check(mosaic.query<IRasterDataset>()->OpenFromFile(Bstr(words[0])), ("opening " + words[0]).c_str());
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    Ref<IMosaicDefinition> definition;
    check(mosaic->get_Definition(definition.out()), "opening the mosaic dataset");
    if (undo) {
        check(correction->DeleteAuxiliaryTable(mosaic.get()), "removing the corrections");
        check(definition->put_ApplyColorCorrection(VARIANT_FALSE), "showing the images");
        std::printf(arguments.json ? "{\"undone\": true}\n" : "all images show their own colours\n");
        return;
    }
    Ref<IFeatureClass> catalog;
    check(mosaic->get_Catalog(catalog.out()), "opening the catalog");
    {
        const Bar bar;
        computeMissingStatistics(words[0], catalog.get());
        check(correction->put_BalanceMethod(method->second), "choosing a method");
        check(correction->put_ThreadCount(static_cast<int32_t>(std::max(1U, std::thread::hardware_concurrency()))),
              "setting the number of threads");
        check(correction->put_ShowProgress(VARIANT_TRUE), "setting up");
        const Ref<IRasterDataset> model = like.empty() ? Ref<IRasterDataset>() : openRaster(like);
        if (check(correction->PrepareMosaicDataset(model.get(), nullptr, mosaic.get()), "balancing") != S_OK) {
            Bstr reason;
            check(correction->get_Message(reason.out()), "balancing");
            throw std::runtime_error(reason.str());
        }
        check(definition->put_ApplyColorCorrection(VARIANT_TRUE), "showing the images");
    }
    const int64_t images = countOf(catalog.get(), "Category = 1");
    std::printf(arguments.json ? "{\"balanced\": %lld}\n" : "%lld images have one brightness\n",
                static_cast<long long>(images));
}

}  // namespace host
