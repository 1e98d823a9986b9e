#include "platform/function_rasters/function_file.h"

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/raster_core/stored_raster.h"
#include "platform/raster_store/files.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// Calls work(folder, name) for each dataset that the text names, and puts the folder that it returns into the text.
void forEachDataset(Json& json, const auto& work) {
    if (!json.is_structured()) return;
    if (json.is_object())
        if (const auto workspace = json.find("workspaceName"); workspace != json.end() && workspace->is_object())
            if (const std::string path = textIn(*workspace, "pathName"); !path.empty()) {
                const std::string other = work(path, textIn(json, "name"));
                // Only the folder of the workspace is written, because its other fields are derived from the folder.
                if (other != path) *workspace = Json{{"type", "WorkspaceName"}, {"pathName", other}};
                if (other != path) json.erase("nameString");
            }
    for (Json& inside : json) forEachDataset(inside, work);
}

std::string folderSeenFrom(const std::string& functionFile, const std::string& folder) {
    const bool isRelative = !isWholeName(folder) && !folder.starts_with('/');
    return isRelative ? absolutePath(joinPath(splitPath(functionFile).folder, folder)) : folder;
}

}  // namespace

bool isFunctionFile(std::string_view path) { return hasExtension(path, ".qfr") || hasExtension(path, ".qfrx"); }

Ref<IFunctionTemplate> readFunctionFile(const std::string& path) {
    const std::string text = files::read(path);
    try {
        Json json = parseJson(text);
        forEachDataset(json,
                       [&](const std::string& folder, const std::string&) { return folderSeenFrom(path, folder); });
        const auto chain = fromJson(json.dump()).query<IFunctionTemplate>();
        if (!chain) fail(E_FAIL, "It is another object.");
        return chain;
    } catch (const Failure& failure) {
        fail(failure.code(), path + " describes no function raster: " + failure.text());
    }
}

std::vector<std::string> inputsOf(const std::string& path) {
    std::vector<std::string> inputs;
    Json json = parseJson(files::read(path));
    forEachDataset(json, [&](const std::string& folder, const std::string& name) {
        inputs.push_back(joinPath(folderSeenFrom(path, folder), name));
        return folder;
    });
    return inputs;
}

void writeFunctionFile(const std::string& path, IFunctionTemplate* chain) {
    const auto options = create<IPropertySet>(classes::PropertySet);
    setProperty(options.get(), withGround, true);
    const std::string fullText = toJson(chain, options.get());
    Json json = parseJson(fullText);
    const std::string home = splitPath(path).folder, homePrefix = joinPath(home, "");
    forEachDataset(json, [&](const std::string& folder, const std::string& name) {
        constexpr auto lost = "\uFFFD";  // replaces bytes that are no UTF-8
        if ((folder + name).find(lost) != std::string::npos)
            fail(E_FAIL, path + " can't name " + joinPath(folder, name) + ": names of files in it are UTF-8.");
        return home.empty()                     ? folder
               : absolutePath(folder) == home   ? std::string(".")
               : folder.starts_with(homePrefix) ? folder.substr(homePrefix.size())
                                                : folder;
    });
    // A chain can be written that is too deep to be read again: fromJson raises E_FAIL then. It gets the whole names, because
    // mosaics open their images at once.
    fromJson(fullText);
    files::write(path, json.dump(1));
}

}  // namespace vexa
