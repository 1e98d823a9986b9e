// Checks the arguments of a command by its list of options, and makes its help from the same list.
#include "host/command.h"

#include <strings.h>

#include <algorithm>

namespace host {
namespace {

bool isKey(const Option& option) { return std::string_view(option.name).ends_with('='); }
std::string keyOf(const Option& option) {
    std::string name = option.name;
    if (isKey(option)) name.pop_back();
    return name;
}
// A key joins its value, as "cellsize=SIZE", while other names get a space before it. With an
// empty name, only the value is left.
std::string textOf(const Option& option) {
    return option.name + std::string(*option.name && *option.value && !isKey(option) ? " " : "") + option.value;
}

// Puts a text beside the name that it explains.
std::string helpRow(const std::string& name, const std::string& meaning) {
    constexpr size_t margin = 32, width = 80;
    std::string lines = "  " + name;
    // A name of 10 letters is padded to column 32, so `length` begins at 0. One of 35 takes 38
    // columns with its indent and a space, and the 6 beyond the margin count towards the width of
    // the first line.
    lines.resize(std::max(margin, lines.size() + 1), ' ');
    size_t length = lines.size() - margin;
    for (size_t from = 0; from < meaning.size();) {
        const size_t end = std::min(meaning.find_first_of(" \n", from), meaning.size());
        if (length > 0 && length + end - from > width) {
            // The last character is the space after the previous word or name, so the break can
            // replace it. A word longer than the width stays whole.
            lines.back() = '\n';
            lines.append(margin, ' ');
            length = 0;
        }
        lines += meaning.substr(from, end - from) + (end < meaning.size() ? meaning[end] : ' ');
        length += end - from + 1;
        if (lines.back() == '\n') {
            lines.append(margin, ' ');
            length = 0;
        }
        from = end + 1;
    }
    // The last word was given a space too, which now becomes the end of the row.
    lines.back() = '\n';
    return lines;
}

}  // namespace

// Keys match in any letter case and are stored as the command spells them: "CellSize=5" becomes
// "5" under "cellsize". Other options must match exactly. If one is repeated, its last value
// stays.
void takeOptions(const Command& command, Arguments& arguments) {
    std::vector<std::string> words;
    for (size_t i = 0; i < arguments.words.size(); ++i) {
        const std::string& word = arguments.words[i];
        const auto option = std::ranges::find_if(command.options, [&](const Option& one) {
            const std::string_view name = one.name;
            return isKey(one) ? strncasecmp(word.c_str(), one.name, name.size()) == 0 : !name.empty() && word == name;
        });
        if (option == command.options.end()) {
            // An unknown key such as "size=5" stays among the words, where checkCount() reports it
            // if there are too many.
            if (word.starts_with("--")) throw Usage("there is no option \"" + word + "\"");
            words.push_back(word);
        } else if (isKey(*option)) {
            arguments.options[keyOf(*option)] = word.substr(word.find('=') + 1);
        } else {
            // The next word is taken as the value even if it begins with dashes, so a value is
            // missing only at the end of the line.
            if (*option->value && i + 1 == arguments.words.size())
                throw Usage(word + " needs a value: " + textOf(*option));
            arguments.options[word] = *option->value ? arguments.words[++i] : "";
        }
    }
    for (const Option& option : command.options)
        if (option.isRequired && !arguments.has(keyOf(option))) throw Usage(textOf(option) + " is missing");
    // `word` refers into the old list, so this is replaced only after the loop.
    arguments.words = std::move(words);
}

void checkCount(const Arguments& arguments, size_t least, size_t most, const char* needed) {
    if (arguments.words.size() < least) throw Usage(needed);
    if (arguments.words.size() <= most) return;
    // With `most` = 2 this is words[2], the first one in excess. If it contains "=", it is
    // reported as a misspelt key.
    const std::string& word = arguments.words[most];
    throw Usage(word.find('=') != std::string::npos ? "there is no option \"" + word + "\""
                                                    : "\"" + word + "\" is one argument too many: " + needed);
}

std::string usageOf(const Command& command) {
    std::string line = std::string("usage: vexa ") + command.name + (*command.usage ? " " : "") + command.usage;
    const auto isOptionalKey = [](const Option& option) { return isKey(option) && !option.isRequired; };
    // A single optional key is shown by its name, but two or more are gathered into [KEY=VALUE
    // ...]. Required options are all named, before the optional ones.
    const bool hasManyKeys = std::ranges::count_if(command.options, isOptionalKey) > 1;
    for (const Option& option : command.options)
        if (option.isRequired) line += " " + textOf(option);
    for (const Option& option : command.options)
        if (*option.name && !option.isRequired && !(hasManyKeys && isKey(option))) line += " [" + textOf(option) + "]";
    return line + (hasManyKeys ? " [KEY=VALUE ...]\n" : "\n");
}

// Options without a meaning share one row after the others, and `details` ends the text. This
// doesn't call moreHelp.
std::string helpOn(const Command& command) {
    std::string text, others;
    for (const Option& option : command.options)
        if (*option.meaning) text += helpRow(textOf(option), option.meaning);
        else others += (others.empty() ? "" : ", ") + keyOf(option);
    if (!others.empty()) text += helpRow("others:", others);
    return text + command.details;
}

}  // namespace host
