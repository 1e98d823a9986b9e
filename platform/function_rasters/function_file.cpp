#include "platform/function_rasters/function_file.h"

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// work(folder) for the folder of each name in the text; an object that names a dataset says the workspace that it is in.
void forEachFolder(Json& json, const auto& work) {
    if (!json.is_structured()) return;
    if (json.is_object())
        if (const auto workspace = json.find("workspaceName"); workspace != json.end() && workspace->is_object())
            if (const std::string path = textIn(*workspace, "pathName"); !path.empty()) {
                const std::string other = work(path);
                // What else it says of itself follows from the folder.
                if (other != path) *workspace = Json{{"type", "WorkspaceName"}, {"pathName", other}};
                if (other != path) json.erase("nameString");
            }
    for (Json& inside : json) forEachFolder(inside, work);
}

}  // namespace

bool isFunctionFile(std::string_view path) { return hasExtension(path, ".qfr") || hasExtension(path, ".qfrx"); }

Ref<IFunctionTemplate> readFunctionFile(const std::string& path) {
    Json json = [&] {
        const std::string text = files::read(path);
        try {
            return parseJson(text);
        } catch (const Failure& failure) {
            fail(failure.code(), path + " describes no function raster: " + failure.text());
        }
    }();
    const std::string home = splitPath(path).folder;
    forEachFolder(json, [&](const std::string& folder) {
        return isWholeName(folder) || folder.starts_with('/') ? folder : absolutePath(joinPath(home, folder));
    });
    const auto chain = fromJson(json.dump()).query<IFunctionTemplate>();
    if (!chain) fail(E_FAIL, path + " describes no function raster.");
    return chain;
}

void writeFunctionFile(const std::string& path, IFunctionTemplate* chain) {
    Json json = parseJson(toJson(chain));
    const std::string home = splitPath(path).folder, below = joinPath(home, "");
    forEachFolder(json, [&](const std::string& folder) {
        return home.empty()                   ? folder
               : absolutePath(folder) == home ? std::string(".")
               : folder.starts_with(below)    ? folder.substr(below.size())
                                              : folder;
    });
    const std::string text = json.dump(1);
    fromJson(text);  // a long chain can be written that is too deep to be read again
    files::write(path, text);
}

Ref<IUnknown> openDataset(const std::string& path) {
    const auto dataset = create<IRasterDataset>(datasetClass(path));
    check(dataset->OpenFromFile(Bstr(path)));
    return dataset;
}

}  // namespace vexa
