// Reads the arguments of an operation. Arguments that the operation doesn't know are refused.
#include "operation/framework/operation.h"

#include "platform/com/numbers.h"
#include "platform/core/properties_in.h"
#include "platform/raster_store/raster_input.h"

#include <algorithm>

namespace vexa {
namespace {

// Arguments that all operations have.
constexpr const char* common[] = {"ComputeStatistics", "BuildPyramid",     "PyramidResamplingType",
                                  "PyramidLevels",     "PyramidSkipFirst", "Threads",
                                  "PX.JobID"};

// The separator before the final name is `last` instead of a comma: with " and ", three names a,
// b, c give "a, b and c". A single name stands alone, and no names give an empty text.
std::string listOf(const auto& names, std::string_view last) {
    std::string list;
    for (auto name = std::begin(names); name != std::end(names); ++name) {
        if (name != std::begin(names)) list += std::next(name) == std::end(names) ? last : ", ";
        list += *name;
    }
    return list;
}

// Used as a set of single characters in the searches below, not as one delimiter.
constexpr auto separators = ", ;";

// Position of the next NAME=, or the end of the text. Values such as paths may contain blanks and commas.
size_t nextName(const std::string& text, size_t from) {
    // A name has to start the text or follow a separator, and be followed directly by "=". In
    // "Capacity=500, StartCost=20", a search from 9 rejects "500", which comes after "=", then the
    // empty piece between comma and blank, and returns 14. So a value may contain blanks and
    // commas, but not a separator followed by WORD=, which starts the next pair.
    for (size_t at = from; at < text.size();) {
        const size_t end = std::min(text.find_first_of(", ;=", at), text.size());
        const bool isFirst = at == 0 || std::string_view(separators).find(text[at - 1]) != std::string_view::npos;
        if (isFirst && end > at && end < text.size() && text[end] == '=') return at;
        at = end + 1;
    }
    return text.size();
}

}  // namespace

void Operation::bind(IPropertySet* arguments, bool isWritten) {
    if (!arguments) fail(E_INVALIDARG, "The operation has no arguments.");
    inputs_.clear();
    outputs_.clear();
    order_.clear();
    mainOutput_.clear();
    arguments_ = Ref(arguments);
    // The common names have to come first, since knownNames skips them by their count.
    readArguments_.assign(std::begin(common), std::end(common));
    binding_ = true;
    isWritten_ = isWritten;
    ending();
    bindInputs();
    binding_ = false;
    // Has to follow bindInputs, because the known names are those that were read while binding.
    refuseUnknown();
    if (outputs_.empty())
        fail(withoutResult, "No result of the operation is asked for. It can write " + listOf(order_, " and ") + ".");
    // Taken last, since word, isThere, namedValues and correctArgument may have changed the set
    // while binding. An earlier copy would make hasNewArguments report these corrections as new
    // arguments.
    check(arguments->GetAllProperties(boundNames_.out(), boundValues_.out()));
}

// The paths of the outputs are compared first: if one differs, the answer is false, whatever else
// has changed.
bool Operation::hasNewArguments() const {
    for (const auto& [name, output] : outputs_)
        if (!(argument(name) == Variant(output.path))) return false;
    // A dataset may have got a new file, or cells that a host has painted and not saved yet.
    const auto hasOtherCells = [](const auto& named) {
        // Compares the identity of the sources, not their cells. Inputs without a file are
        // skipped.
        const OperationInput& input = named.second;
        return input.file && (RasterSource::open(input.file->path()) != input.file ||
                              shownPixels(Variant(input.object)).source != input.file);
    };
    Variant names, values;
    check(arguments_->GetAllProperties(names.out(), values.out()));
    return !(names == boundNames_ && values == boundValues_) || std::ranges::any_of(inputs_, hasOtherCells);
}

Variant Operation::argument(const std::string& name) const {
    // Outside of `bind` nothing is recorded, so later reads don't extend the list of known names.
    // A name that is read twice is in the list twice.
    if (binding_) readArguments_.push_back(name);
    return property(arguments_.get(), name);
}

void Operation::correctArgument(const std::string& name, const Variant& value) {
    // Writes to the caller's own property set, not to a copy. After `bind`, a different value
    // therefore counts as a new argument.
    setProperty(arguments_.get(), name, value);
}

std::string Operation::word(const std::string& name, std::initializer_list<std::string_view> knownWords) const {
    const Variant value = argument(name);
    // Text that a user didn't write is returned unchecked, so callers have to cope with words
    // outside of the list. A missing argument gives an empty text.
    if (value.empty() || !isWritten_) return value.empty() ? "" : value.text();
    const std::string text = value.text();
    // Only upper and lower case may differ. The listed spelling is both returned and stored in the
    // argument set.
    for (const std::string_view one : knownWords)
        if (equalNoCase(one, text)) return setProperty(arguments_.get(), name, std::string(one)), std::string(one);
    fail(E_INVALIDARG, "\"" + name + "\" is " + listOf(knownWords, " or ") + ", not \"" + text + "\".");
}

bool Operation::isThere(const std::string& name) const {
    const Variant value = argument(name);
    // For a written argument the value has to be convertible to true or false, otherwise `as`
    // raises an error. From a host, even a value of false counts as there.
    if (value.empty() || !isWritten_ || as<bool>(name, value)) return !value.empty();
    // Once removed, the argument is missing for later reads too, and for the copy that `bind`
    // takes at its end.
    check(arguments_.query<IPropertySet2>()->RemoveProperty(Bstr(name)));
    return false;
}

Ref<IPropertySet> Operation::namedValues(const std::string& name, std::span<const std::string_view> knownNames) const {
    const Variant value = argument(name);
    if (value.type() != VT_BSTR) {
        // A set that is passed as an object is returned itself, without comparing its names with
        // `knownNames`.
        if (const auto set = value.object<IPropertySet>()) return set;
        if (!value.empty()) fail(E_INVALIDARG, "\"" + name + "\" has to be a property set.");
        return {};
    }
    const Ref<IPropertySet> set = newPropertySet();
    const std::string text = value.text();
    // Refuses text before the first pair: in "500, StartCost=20" the text starts at 0 but the
    // first name at 5. Empty text, or nothing but separators, passes and gives an empty set.
    if (const size_t first = text.find_first_not_of(separators);
        first != std::string::npos && first != nextName(text, 0))
        fail(E_INVALIDARG, "\"" + name + "\" is a list of NAME=VALUE.");
    for (size_t at = nextName(text, 0), nextStart = 0; at < text.size(); at = nextStart) {
        const size_t equals = text.find('=', at);
        nextStart = nextName(text, equals + 1);
        const std::string key = text.substr(at, equals - at);
        if (isWritten_ && std::ranges::none_of(knownNames, [&](std::string_view one) { return equalNoCase(one, key); }))
            fail(E_INVALIDARG,
                 "\"" + name + "\" has no \"" + key + "\". It knows " + listOf(knownNames, " and ") + ".");
        // Cuts the separators before the next name. In "Capacity=500, StartCost=20", "=" is at 8
        // and the next name at 14; the last other character before that is at 11, so the value has
        // 11 - 8 = 3 characters. For an empty value the search stops at "=" itself, which gives
        // length 0.
        setProperty(set.get(), key,
                    Variant(text.substr(equals + 1, text.find_last_not_of(separators, nextStart - 1) - equals)));
    }
    // Later reads then find the set instead of the text, and take the branch for objects above.
    if (isWritten_) setProperty(arguments_.get(), name, Variant(set));
    return set;
}

// Lists the operation's own arguments for error messages, in the order in which they are read.
std::string Operation::knownNames() const {
    std::string names;
    // A name is listed only where it occurs first, as an argument may have been read several
    // times.
    for (auto name = readArguments_.begin() + std::size(common); name != readArguments_.end(); ++name)
        if (std::find(readArguments_.begin(), name, *name) == name) names += (names.empty() ? "" : ", ") + *name;
    return names;
}

// Raises an error for unknown arguments: a misspelt one would otherwise be ignored and change the result.
void Operation::refuseUnknown() const {
    // Names are compared regardless of case. An argument that bindInputs reads only under some
    // condition is refused whenever that condition doesn't hold, so it should be read before the
    // decision.
    for (const auto& [name, value] : propertiesIn(arguments_.get()))
        if (std::ranges::none_of(readArguments_, [&](const std::string& asked) { return equalNoCase(asked, name); }))
            fail(E_INVALIDARG, "The operation has no argument \"" + name + "\". It knows " + knownNames() + ".");
}

const OperationInput* Operation::optionalInput(const std::string& name, InputKind kind) {
    const Variant value = argument(name);
    if (value.empty()) return nullptr;
    try {
        const Ref<IUnknown> object = openedInput(value);
        SourceBands bands = shownPixels(Variant(object));
        ValueScale scale = scaleOf(object);
        // With a negative scale factor, stored numbers are in reverse order of the true values, so the true values are
        // used. Places keep their stored values.
        if (kind == InputKind::amounts || kind == InputKind::surface ||
            (kind == InputKind::numbers && scale.factor < 0))
            bands = trueValues(bands, std::exchange(scale, {}));
        const auto shape = bands.source->shape();
        // The address stays valid while other inputs are added, as a std::map doesn't move its
        // elements. It ends with the next `bind`, which clears the map.
        return &(inputs_[name] = {name, kind, bands.source, bands.firstBand, shape, object, fileBehind(object), scale,
                                  shape->reference});
    } catch (const Failure& failure) {
        // Whatever failure occurs on opening is reported with the operation's own code for inputs,
        // and its text is kept.
        fail(withoutInput, "\"" + name + "\" can't be read. " + failure.text());
    }
}

const OperationInput& Operation::input(const std::string& name, InputKind kind) {
    if (const OperationInput* found = optionalInput(name, kind)) return *found;
    std::vector<std::string> given;  // includes misspelt names
    for (const auto& [other, value] : propertiesIn(arguments_.get())) given.push_back(other);
    fail(withoutInput, "The operation needs \"" + name + "\"." +
                           (given.empty() ? "" : " It was given " + listOf(given, " and ") + "."));
}

bool Operation::output(const std::string& name, const OperationOutput& output, bool canBeMade) {
    const Variant value = argument(name);
    // Recorded before any return, so that the message for a run without results can also name
    // outputs that weren't requested. The argument has been read by then too, so an output that
    // can't be made is ignored rather than refused as unknown.
    order_.push_back(name);
    if (value.empty() || !canBeMade) return false;
    if (value.type() != VT_BSTR) fail(E_OUTPUT_RASTER, "\"" + name + "\" is the path of a raster to be made.");
    // The main output is the first one requested, in the order of the calls. It has to be noted
    // here, before the insertion below, because the map sorts its outputs by name.
    if (outputs_.empty()) mainOutput_ = name;
    Output& made = outputs_[name];
    made.description = output;
    made.path = value.text();
    if (!formatOfPath(made.path))
        fail(E_OUTPUT_RASTER, made.path + " can't be written: its name tells no format that is known here.");
    return true;
}

std::vector<double> Operation::numbers(const std::string& name) const {
    const Variant value = argument(name);
    if (const auto whole = value.object<ILongArray>()) {
        const std::vector<int32_t> found = valuesOf(whole.get());
        return {found.begin(), found.end()};
    }
    if (const auto real = value.object<IDoubleArray>()) return valuesOf(real.get());
    if (value.type() != VT_BSTR) return value.empty() ? std::vector<double>() : value.list<double>();
    std::string text = value.text();
    // Commas always separate, so "3,5" is the two numbers 3 and 5, not a decimal fraction.
    for (char& c : text)
        if (c == ',' || c == ';') c = ' ';
    std::vector<double> numberList;
    // Runs of blanks are skipped, as in "3, 5", which has two after the replacement. Empty text
    // gives an empty list.
    for (size_t start = text.find_first_not_of(' '); start != std::string::npos;) {
        const size_t end = std::min(text.find(' ', start), text.size());
        double number = 0;
        if (!readNumber(std::string_view(text).substr(start, end - start), number))
            fail(E_INVALIDARG, "\"" + name + "\" is a list of numbers.");
        numberList.push_back(number);
        start = text.find_first_not_of(' ', end);
    }
    return numberList;
}

}  // namespace vexa
