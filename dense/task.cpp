/*
 * Turns a JSON file of options into a checked Task and runs a program's work on it. The
 * constructor stops at the first required option that it can't use, so the work starts with an
 * output, a cell above 0 and an area that isn't empty. Failures travel as exceptions up to
 * runTask, which makes one line and the exit code of them.
 */
#include "dense/task.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"

#include <algorithm>
#include <cstdio>

namespace vexa {

Task::Task(const std::string& path) : json(parseJson(readFile(path))) {
    output = textIn(json, "path");
    if (output.empty()) fail(E_INVALIDARG, "The options name no file to write.");
    cell = number("demGSD", 0);
    if (!(cell > 0 && std::isfinite(cell))) fail(E_INVALIDARG, "The size of the cells isn't above 0.");
    // A missing edge becomes not-a-number, for which the comparisons below are false, so it is
    // refused like an empty area.
    extent = {number("minx", NAN), number("miny", NAN), number("maxx", NAN), number("maxy", NAN)};
    if (!(extent.width() > 0 && extent.height() > 0 && std::isfinite(extent.width() + extent.height())))
        fail(E_INVALIDARG, "The area of the surface is empty.");
    for (const Json& cloud : listIn(json, "lasFiles"))
        if (cloud.is_string()) clouds.push_back(cloud.get<std::string>());
    reference = referenceIn(objectIn(json, "pcs"));
}

// Only a missing option gives `otherwise`. One that is there but can't be read as a number fails,
// so a typing error doesn't pass for the default.
double Task::number(const char* name, double otherwise) const {
    const auto found = json.find(name);
    if (found == json.end()) return otherwise;
    if (found->is_number()) return found->get<double>();
    double value = NAN;
    if (found->is_string() && readNumber(found->get<std::string>(), value)) return value;
    fail(E_INVALIDARG, std::string("The option \"") + name + "\" is no number.");
}

SpatialReference referenceIn(const Json& json) {
    if (!json.is_object()) return {};
    const auto codeIn = [&](const char* name) {
        const auto found = json.find(name);
        // Negative codes and values that aren't whole numbers count as 0, which means none.
        return found != json.end() && found->is_number_integer() ? std::max(found->get<int32_t>(), 0) : 0;
    };
    const int32_t code = codeIn("code");
    const std::string text = textIn(json, "prj");
    if (code == 0 && text.empty()) return {};
    // The text leaves out datum shifts, which codes have.
    const SpatialReference map = code > 0 ? SpatialReference::fromCode(code) : SpatialReference::fromText(text);
    return map.withVertical(codeIn("vcsCode"));
}

int runTask(int count, char** words, const char* program, void (*work)(const Task& task)) {
    std::string problem;
    try {
        if (count < 3) fail(E_INVALIDARG, "usage: " + std::string(program) + " OPTIONS ANSWER");
        work(Task(words[1]));
        return 0;
    } catch (const std::bad_alloc&) {
        // This handler has to come before the next one, which would catch std::bad_alloc too.
        problem = "There isn't enough memory.";
    } catch (const std::exception& error) {
        problem = error.what();
    }
    std::ranges::replace(problem, '\n', ' ');
    std::fprintf(stderr, "%s: %s\n", program, problem.c_str());
    return 1;
}

}  // namespace vexa
