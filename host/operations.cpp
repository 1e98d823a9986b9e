// Runs an operation on whole rasters, with the arguments that its class names: rasters are given and made by their paths.
#include "host/bar.h"
#include "host/interrupt.h"

#include <vexa/operation.h>

#include <thread>

#include <malloc.h>

namespace host {
namespace {

using namespace vexa;

class Notes final : public Callback<ILog> {
public:
    HRESULT AddMessage(int32_t level, int32_t, BSTR text) override {
        if (level < 3) std::fprintf(stderr, "%s\n", bstrToUtf8(text).c_str());
        return S_OK;
    }
};

Ref<IBellmanOperation> operationNamed(const std::string& name) {
    struct Search {
        std::string name;
        std::vector<Guid> found;
    } search{name, {}};
    check(ListClasses(
              [](void* data, const Guid& id, const char*, const char* name) {
                  auto& search = *static_cast<Search*>(data);
                  if (name == search.name || name == search.name + "Operation") search.found.push_back(id);
              },
              &search),
          "looking for the operation");
    Ref<IUnknown> object;
    if (!search.found.empty()) object = create<IUnknown>(search.found[0]);
    const auto operation = object.query<IBellmanOperation>();
    if (!operation) throw Usage("there is no operation \"" + name + "\"");
    return operation;
}

// Blocks come and go all the time, and so does their memory: to get it from the system anew takes longer than much of the
// work that is done in it.
void keepFreedMemory() {
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_ARENA_MAX, 1);
}

}  // namespace

void runOperation(const Arguments& arguments) {
    if (arguments.words.empty()) throw Usage("which operation?");
    const Ref<IBellmanOperation> operation = operationNamed(arguments.words[0]);
    const auto values = create<IPropertySet>(classes::PropertySet);
    for (size_t i = 1; i < arguments.words.size(); ++i) {
        const std::string& word = arguments.words[i];
        const size_t equals = word.find('=');
        if (equals == std::string::npos || equals == 0) throw Usage("\"" + word + "\" is no KEY=VALUE");
        const Bstr text(word.substr(equals + 1));
        VARIANT value{};
        value.vt = VT_BSTR;
        value.text = text;
        check(values->SetProperty(Bstr(word.substr(0, equals)), value), "taking the arguments");
    }
    check(operation->Bind(values.get()), arguments.words[0]);

    keepFreedMemory();
    Notes notes;
    const auto engine = create<IBellman>(classes::Bellman);
    check(engine.query<ILogSupport>()->putref_Log(&notes), "setting up the engine");
    check(engine->put_WorkerCount(static_cast<int32_t>(std::max(1u, std::thread::hardware_concurrency()))),
          "setting up the engine");
    HRESULT result;
    {
        Interrupt interrupt;
        const Bar bar;
        result = engine->Execute(operation.get(), nullptr, &interrupt);
    }
    if (result == E_ABORT) throw std::runtime_error("stopped; nothing was written");
    check(result, arguments.words[0]);
    if (arguments.json) std::printf("{\"operation\": %s, \"result\": \"done\"}\n", quoted(arguments.words[0]).c_str());
}

}  // namespace host
