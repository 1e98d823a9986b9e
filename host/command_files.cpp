#include "host/command_files.h"

#include "host/command.h"
#include "host/values.h"

#include <algorithm>
#include <filesystem>
#include <span>

#include <strings.h>

namespace host {
namespace {

using namespace vexa;

// Arguments for what a command writes.
constexpr const char* products[] = {"OutputURI", "Path", "Las", "OutputLinkFile"};
// Commands that write beside the cells of their raster. Those of the first kind don't disturb each other.
constexpr const char* completing[] = {"BuildPyramids", "CalculateStatistics"};
constexpr const char* changing[] = {"DeletePyramids", "Register"};
// Files that show the cells of others.
constexpr const char* ofOthers[] = {".qmd", ".vrt", ".qfr", ".qfrx"};

bool isIn(std::span<const char* const> names, const std::string& name) {
    return std::ranges::any_of(names, [&](const char* one) { return ::strcasecmp(one, name.c_str()) == 0; });
}

// The name of a file, whichever links lead to it. Texts that are no paths do no harm.
std::string realName(const std::string& text) {
    std::error_code error;
    const std::filesystem::path path = std::filesystem::absolute(text, error);
    const std::string real = std::filesystem::weakly_canonical(path, error).string();
    return real.empty() ? text : real;
}

void addFiles(const Value& value, std::set<std::string>& files) {
    if (const std::string text = value.v.vt == VT_BSTR ? bstrToUtf8(value.v.text) : ""; !text.empty())
        files.insert(realName(text));
    const auto list = value.object<IVariantArray>();
    int32_t count = 0;
    if (list) check(list->get_Count(&count), "reading a list");
    for (int32_t i = 0; i < count; ++i) {
        Value element;
        check(list->get_Element(i, element.out()), "reading a list");
        addFiles(element, files);
    }
}

// The file that SplitRaster makes, without its extension, which may come from the format.
std::string tileOf(IPropertySet* argument) {
    const auto text = [&](const char* key) {
        Value value, text;
        const bool isThere = succeeded(argument->GetProperty(Bstr(key), value.out())) && value.v.vt != VT_EMPTY &&
                             succeeded(VariantChangeType(text.out(), &value.v, VT_BSTR));
        return isThere ? bstrToUtf8(text.v.text) : "";
    };
    const std::string counter = text("Counter"), name = text("TileName");
    return realName(text("OutputWorkspace") + "/" + text("BaseName") + (counter.empty() ? "0" : counter) +
                    (name.empty() ? "" : "_" + name));
}

}  // namespace

void CommandFiles::addTo(CommandOrder& order, const std::string& command, IPropertySet* argument) {
    std::set<std::string> written, completed, changed, read;
    Value names, values;
    check(argument->GetAllProperties(names.out(), values.out()), "looking at its arguments");
    const auto* keys = static_cast<const BSTR*>(names.v.array->data);
    for (uint32_t i = 0; i < names.v.array->bounds[0].count; ++i) {
        Value value;
        check(argument->GetProperty(keys[i], value.out()), "looking at its arguments");
        const std::string key = bstrToUtf8(keys[i]);
        addFiles(value, isIn(products, key) ? written : read);
        if (::strcasecmp(key.c_str(), "Raster") != 0) continue;
        if (isIn(completing, command)) addFiles(value, completed);
        if (isIn(changing, command)) addFiles(value, changed);
    }
    // A mosaic may show any of the files, as its name doesn't tell. Commands that write tiles of it don't wait: such lists
    // often have a file for each tile.
    const auto showsOthers = [](const std::string& file) {
        return std::ranges::any_of(ofOthers, [&](const char* one) { return endsInExtension(file, one); });
    };
    if (written.empty() && std::ranges::any_of(read, showsOthers)) read.insert(written_.begin(), written_.end());
    written_.insert(written.begin(), written.end());
    written.merge(changed);
    std::set<std::string> readTiles;
    for (std::filesystem::path file : read)
        if (const std::string tile = file.replace_extension().string(); tiles_.contains(tile)) readTiles.insert(tile);
    read.merge(readTiles);
    if (command == "SplitRaster") written.insert(*tiles_.insert(tileOf(argument)).first);
    order.add(written, completed, read);
}

}  // namespace host
