#include "host/command_files.h"

#include "host/command.h"
#include "host/rows.h"
#include "host/values.h"

#include <vexa/shown_files.h>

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

// The file that SplitRaster makes, with a dot in place of its extension, which may come from the format.
std::string tileOf(IPropertySet* argument) {
    const auto text = [&](const char* key) {
        Value value, text;
        const bool isThere = succeeded(argument->GetProperty(Bstr(key), value.out())) && value.v.vt != VT_EMPTY &&
                             succeeded(VariantChangeType(text.out(), &value.v, VT_BSTR));
        return isThere ? bstrToUtf8(text.v.text) : "";
    };
    const std::string counter = text("Counter"), name = text("TileName");
    return realName(text("OutputWorkspace") + "/" + text("BaseName") + (counter.empty() ? "0" : counter) +
                    (name.empty() ? "" : "_" + name) + ".");
}

}  // namespace

void CommandFiles::add(const std::string& command, IPropertySet* argument) {
    auto& [written, completed, read] = commands_.emplace_back();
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
        if (isIn(changing, command)) addFiles(value, written);
    }
    if (command != "SplitRaster") return;
    // Others can write into the tile only when it is there, so this command has it for itself.
    const std::string& tile = *tiles_.insert(tileOf(argument)).first;
    written.insert(tile);
    read.insert(tile);
}

std::string CommandFiles::nameOf(const std::string& file) const {
    const std::string tile = std::filesystem::path(file).replace_extension(".").string();
    return tiles_.contains(tile) ? tile : file;
}

std::map<std::string, std::set<std::string>> CommandFiles::mosaicsOfChanged() const {
    std::map<std::string, std::set<std::string>> mosaics;
    std::set<std::string> seen;
    for (const auto& [written, completed, read] : commands_) {
        seen.insert(read.begin(), read.end());
        for (const std::string& file : written) mosaics[nameOf(file)];
    }
    // Many may show one large catalog, which takes seconds to look into, so each is opened once.
    std::map<std::string, std::set<std::string>> showing;  // the mosaics that name each file
    std::vector<std::string> files(seen.begin(), seen.end());
    for (size_t i = 0; i < files.size(); ++i) {
        const std::string file = files[i], name = nameOf(file);
        if (mosaics.size() == mosaics.count(name)) continue;  // the list changes nothing else
        Ref<IStringArray> shown;
        check(ListShownFiles(Bstr(file), shown.out()), "looking into " + file);
        for (const std::string& one : textsIn(shown.get())) {
            showing[nameOf(one)].insert(name);
            if (seen.insert(one).second) files.push_back(one);
        }
    }
    for (auto& [changed, above] : mosaics)
        for (std::vector<std::string> names{changed}; !names.empty();) {
            const std::string name = names.back();
            names.pop_back();
            for (const std::string& mosaic : showing[name])
                if (above.insert(mosaic).second) names.push_back(mosaic);
        }
    return mosaics;
}

CommandOrder CommandFiles::order() const {
    const auto mosaics = mosaicsOfChanged();
    const auto namesOf = [&](const std::set<std::string>& files) {
        std::set<std::string> names;
        for (const std::string& file : files) names.insert(nameOf(file));
        return names;
    };
    CommandOrder order;
    for (const auto& [written, completed, read] : commands_) {
        std::set<std::string> writtenNames = namesOf(written), readNames = namesOf(read), above;
        for (const std::string& name : writtenNames) above.insert(mosaics.at(name).begin(), mosaics.at(name).end());
        // Commands that draw from a mosaic into files that it shows run at once: they only wait for what others write there.
        for (const std::string& mosaic : above)
            (readNames.erase(mosaic) > 0 ? readNames : writtenNames).insert(mosaic + "/others");
        writtenNames.merge(above);
        order.add(writtenNames, namesOf(completed), readNames);
    }
    return order;
}

}  // namespace host
