// The command `vexa run`: runs an operation on whole rasters with the arguments that its class defines. Rasters are
// given by their paths.
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/values.h"

#include <vexa/operation.h>

#include <algorithm>
#include <cctype>
#include <set>

namespace host {
namespace {

using namespace vexa;

// Passes the engine's messages on to the error output, so that they don't mix with the JSON result
// on the standard output. runOperation gives the engine a plain pointer to one on its stack.
class Notes final : public Callback<ILog> {
public:
    HRESULT AddMessage(int32_t level, int32_t, BSTR text) override {
        if (level < 3) std::fprintf(stderr, "%s\n", bstrToUtf8(text).c_str());
        return S_OK;
    }
};

struct Named {
    std::string name;
    Ref<IBellmanOperation> operation;
};

// Operations are found by their class names, as "FillOperation".
std::vector<Named> operations() {
    // The lambda captures nothing and reaches this list through the data pointer. Names that end
    // in "Operation" get in with the ending cut off, so "FillOperation" becomes "Fill".
    std::vector<std::pair<std::string, Guid>> classes;
    check(ListClasses(
              [](void* data, const Guid& id, const char*, const char* name) {
                  constexpr std::string_view ending = "Operation";
                  if (const std::string_view whole = name; whole.ends_with(ending))
                      static_cast<decltype(classes)*>(data)->emplace_back(whole.substr(0, whole.size() - ending.size()),
                                                                          id);
              },
              &classes),
          "looking for the operations");
    std::sort(classes.begin(), classes.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    std::vector<Named> all;
    // A fitting name isn't enough: an object of each class is made and asked for the interface,
    // and classes without it drop out. The sorting before gives the help and the error message
    // their order.
    for (const auto& [name, id] : classes)
        if (const auto operation = create<IUnknown>(id).query<IBellmanOperation>()) all.push_back({name, operation});
    return all;
}

Ref<IBellmanOperation> operationNamed(const std::string& name) {
    std::string known;
    for (const auto& [own, operation] : operations()) {
        // The words fill, Fill and FILLOPERATION all find "Fill". The list of known names is
        // complete only if nothing matched, which is the one case that needs it.
        if (lowerCase(name) == lowerCase(own) || lowerCase(name) == lowerCase(own + "Operation")) return operation;
        known += (known.empty() ? "" : ", ") + own;
    }
    throw Usage("there is no operation \"" + name + "\"; known are " + known);
}

}  // namespace

std::string helpOnOperations(const std::vector<std::string>& words) {
    Bstr line;
    std::string text;
    if (!words.empty()) {
        const auto help = operationNamed(words[0]).query<IBellmanOperationHelp>();
        check(help->get_Purpose(line.out()), "asking the operation");
        text = words[0] + " " + line.str() + ".\n  ";
        check(help->get_Usage(line.out()), "asking the operation");
        return text + line.str() +
               "\nArguments in brackets are optional. After the arrow are the results: files to write, at least one of "
               "them.\nAll operations accept ComputeStatistics=false, BuildPyramid=true, PyramidLevels and "
               "PyramidResamplingType (0 nearest, 1 bilinear, 2 cubic, 3 majority), too.\n";
    }
    for (const auto& [name, operation] : operations()) {
        check(operation.query<IBellmanOperationHelp>()->get_Purpose(line.out()), "asking the operation");
        // Pads names to a column of 19: "Fill" gets 15 spaces. Longer names still get one, and the
        // test keeps the unsigned subtraction from wrapping around.
        text += "  " + name + std::string(name.size() < 19 ? 19 - name.size() : 1, ' ') + line.str() + "\n";
    }
    return text + "vexa run OPERATION --help lists the arguments of an operation.\n";
}

void runOperation(const Arguments& arguments) {
    if (arguments.words.empty()) throw Usage("an operation is needed");
    const Ref<IBellmanOperation> operation = operationNamed(arguments.words[0]);
    const auto values = create<IPropertySet>(classes::PropertySet);
    std::set<std::string> givenNames;
    for (size_t i = 1; i < arguments.words.size(); ++i) {
        const std::string& word = arguments.words[i];
        const size_t equals = word.find('=');
        // The first = splits the word, so a=b=c gives the key a and the value b=c. KEY= passes
        // with an empty value, while =5 is refused.
        if (equals == std::string::npos || equals == 0) throw Usage("\"" + word + "\" isn't written as KEY=VALUE");
        // Keys are compared in lower case, so Size=1 size=2 is refused too.
        if (!givenNames.insert(lowerCase(word.substr(0, equals))).second)
            throw Usage("\"" + word.substr(0, equals) + "\" is given twice");
        put(values, word.substr(0, equals), word.substr(equals + 1));
    }
    check(operation.query<IBellmanOperationHelp>()->BindWritten(values.get()), arguments.words[0]);

    // Declared before the engine and therefore destroyed after it, as the engine is given its
    // address.
    Notes notes;
    const auto engine = create<IBellman>(classes::Bellman);
    check(engine.query<ILogSupport>()->putref_Log(&notes), "setting up the engine");
    check(engine->put_WorkerCount(processorCount()), "setting up the engine");
    // Outlives the block, whose end takes down the interrupt and the bar before any message or
    // JSON is printed.
    HRESULT result;
    {
        Interrupt interrupt;
        const Bar bar;
        result = engine->Execute(operation.get(), nullptr, &interrupt);
    }
    // A stop gets its own message here, before check would treat E_ABORT like any other failure.
    if (result == E_ABORT) throw std::runtime_error("stopped; nothing was written");
    check(result, arguments.words[0]);
    if (arguments.json) std::printf("{\"operation\": %s, \"result\": \"done\"}\n", quoted(arguments.words[0]).c_str());
}

}  // namespace host
