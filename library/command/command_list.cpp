/*
 * Checks arguments against the texts with which the commands were registered, and lists commands
 * and arguments. listOf() parses a command's texts anew at each call; argumentsOf() puts the
 * result together again as one text, and checkArguments() tests given values with it. A value in
 * another spelling is replaced in the caller's set, so a check can change its input. The first
 * argument that doesn't fit raises an error that tells what the command takes.
 */
#include "command/command_list.h"

#include "command/commander.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/core/properties_in.h"

#include <algorithm>

namespace vexa {
namespace {

// Arguments that any command may have.
constexpr std::string_view common[] = {"DataStoreInfos", "OrgAndUserId", "requestProperties", "GpuInstance",
                                       "nGpus",          "JobID",        "CancelFlag"};

struct Argument {
    std::string name, kind;
    bool isNeeded;
};

// For "Raster [Levels:number SkipExisting:flag]" this gives Raster as needed, and Levels and
// SkipExisting as optional. Brackets count within one text only: each of the command's texts
// starts with needed arguments.
std::vector<Argument> listOf(const CommandHandler& command) {
    std::vector<Argument> argumentList;
    for (const char* part : command.arguments) {
        bool isNeeded = true;
        // A command registered with fewer than four texts has null pointers in the rest of its
        // array.
        for (std::string word : splitList(part ? part : "", " ")) {
            if (word.front() == '[') {
                isNeeded = false;
                word.erase(0, 1);
            }
            const bool last = word.back() == ']';
            if (last) word.pop_back();
            const size_t colon = std::min(word.find(':'), word.size());
            argumentList.push_back(
                {word.substr(0, colon), colon < word.size() ? word.substr(colon + 1) : "", isNeeded});
            // The word with the closing bracket is still optional itself, so the state changes
            // after it is added.
            isNeeded = isNeeded || last;
        }
    }
    return argumentList;
}

// Whether a value is one of those that an argument allows. For a text, `kind` is a list as "JPEG|LZW": the value has to
// be one of the words, and gets its spelling. For a number it is a list as "0=nearest|1=bilinear". An entry -1 allows
// all negative numbers.
bool isAmong(Variant& value, const std::string& kind) {
    const bool isText = value.type() == VT_BSTR, hasNumbers = kind.find('=') != std::string::npos;
    if (!isText && !hasNumbers) return true;
    // A number that doesn't convert raises Failure here, which isOfKind() turns into false.
    const std::string said = isText ? value.text() : numberText(std::max(value.as<int32_t>(), -1));
    for (const std::string& one : splitList(kind, "|")) {
        const std::string word = one.substr(0, one.find('='));
        if (!equalNoCase(word, said)) continue;
        // "lzw" becomes "LZW" here; checkArguments() then writes it back.
        if (isText) value = Variant(word);
        return true;
    }
    return false;
}

bool isOfKind(Variant& value, const std::string& kind) {
    // The conversions are tried for their failure alone, and their results are dropped. A kind
    // that isn't listed here, also an empty one, accepts any value.
    try {
        if (kind.find('|') != std::string::npos) return isAmong(value, kind);
        if (kind == "number") value.as<double>();
        else if (kind == "flag") value.as<bool>();
        else if (kind == "numbers") value.list<double>();
        else if (kind == "text") value.text();
        return true;
    } catch (const Failure&) {
        return false;
    }
}

const CommandHandler& knownCommand(const std::string& name) {
    if (const CommandHandler* const command = CommandHandler::find(name)) return *command;
    std::string names;
    for (const std::string& one : commandNames()) names += (names.empty() ? "" : ", ") + one;
    fail(E_INVALID_COMMAND, "There is no command \"" + name + "\". Known are " + names + ".");
}

}  // namespace

std::vector<std::string> commandNames() {
    std::vector<std::string> names;
    CommandHandler::forEach([&](const CommandHandler& command) { names.emplace_back(command.name); });
    std::sort(names.begin(), names.end());
    return names;
}

std::string argumentsOf(const std::string& command) {
    std::string neededNames, optionalNames;
    for (const Argument& argument : listOf(knownCommand(command))) {
        std::string& list = argument.isNeeded ? neededNames : optionalNames;
        list += (list.empty() ? "" : " ") + argument.name + (argument.kind.empty() ? "" : ":" + argument.kind);
    }
    if (optionalNames.empty()) return neededNames;
    return neededNames + (neededNames.empty() ? "[" : " [") + optionalNames + "]";
}

void checkArguments(const std::string& command, IPropertySet* arguments) {
    const std::vector<Argument> argumentList = listOf(knownCommand(command));
    const auto refuse = [&](const std::string& why) {
        fail(E_INVALIDARG, command + " " + why + " It takes " + argumentsOf(command) + ".");
    };
    for (const auto& [name, given] : propertiesIn(arguments)) {
        if (std::ranges::any_of(common, [&](std::string_view one) { return equalNoCase(one, name); })) continue;
        const auto found =
            std::ranges::find_if(argumentList, [&](const Argument& one) { return equalNoCase(one.name, name); });
        if (found == argumentList.end()) refuse("has no argument \"" + name + "\".");
        // This has to be a copy: isAmong() may respell it, and the comparison below needs the
        // original to notice.
        Variant value = given;
        if (!isOfKind(value, found->kind)) refuse("wants " + found->kind + " as \"" + name + "\".");
        if (!(value == given)) setProperty(arguments, name, value);
    }
    // An argument that is present but empty counts as missing too.
    for (const Argument& argument : argumentList)
        if (argument.isNeeded && property(arguments, argument.name).empty()) refuse("needs \"" + argument.name + "\".");
}

}  // namespace vexa
