/*
 * Implements two registered COM classes. One is a message made of a type, a text or numeric code
 * and up to four arguments; posting it builds the final text and hands it to a message collection
 * or a log. The other maps integer labels to other labels in a vector whose order its binary
 * searches rely on, and it can also join labels into groups. In both, a State struct holds the
 * data and lists the fields to be stored.
 */
#include <vexa/job_listeners.h>
#include <vexa/operation.h>

#include "platform/core/messages.h"
#include "platform/core/persisted.h"

namespace vexa {
namespace {

class BellmanMessage final
    : public Object<BellmanMessage, IBellmanMessage, CloneForm<BellmanMessage>, StreamForm<BellmanMessage>> {
public:
    static constexpr Guid clsid = classes::BellmanMessage;
    static constexpr auto className = "BellmanMessage";
    static constexpr Versions versions = Versions::from(0);

    struct State {
        int32_t type = 0;
        // Either a text or a number that serves as message code. Both setters write here, so
        // setting one replaces the other.
        Variant message;
        std::array<Variant, 4> arguments;  // arguments after the first empty one are ignored
        void fields(auto& a) {
            a("Type", type);
            a("Message", message);
            for (Variant& argument : arguments) a("Argument", argument);
        }
    };
    State state;

    PROPERTY(int32_t, Type, state.type);
    HRESULT get_Code(int32_t* code) override {
        return guarded([&] { return give(code, codeOf(state.message)); });
    }
    HRESULT put_Code(int32_t code) override { return state.message = Variant(code), S_OK; }
    HRESULT get_Text(BSTR* text) override {
        if (!text) return E_POINTER;
        *text = nullptr;
        // A message that holds a code gives S_OK with a null text; the code isn't looked up here.
        return state.message.type() == VT_BSTR ? give(text, state.message.text()) : S_OK;
    }
    HRESULT put_Text(BSTR text) override {
        return guarded([&] { state.message = Variant(bstrToUtf8(text)); });
    }
    PROPERTY(VARIANT, Argument1, state.arguments[0]);
    PROPERTY(VARIANT, Argument2, state.arguments[1]);
    PROPERTY(VARIANT, Argument3, state.arguments[2]);
    PROPERTY(VARIANT, Argument4, state.arguments[3]);

    HRESULT Post(IUnknown* target) override {
        if (!target) return E_POINTER;
        const auto log = queryAs<ILog>(target);
        const auto collection = queryAs<IGPMessages>(target);
        // One of the two interfaces is enough. A target with both is treated as a collection only.
        if (!log && !collection) return E_NOINTERFACE;
        return guarded([&] {
            std::vector<std::string> texts;
            for (const Variant& argument : state.arguments) {
                if (argument.empty()) break;
                texts.push_back(textOf(argument));
            }
            // The views point into `texts`, so they are made only when it no longer grows.
            const std::vector<std::string_view> values(texts.begin(), texts.end());
            // A text without arguments may contain any characters, including placeholders.
            const std::string text = textOf(state.message), fullText = values.empty() ? text : filledText(text, values);
            if (collection)  // the log looks up texts without arguments by their code
                return collection->AddMessage(state.type, codeOf(state.message),
                                              Bstr(codeOf(state.message) && values.empty() ? "" : fullText));
            const int32_t level = state.type == 50                                              ? 2
                                  : state.type == 100 || state.type == 102 || state.type == 200 ? 1
                                                                                                : 3;
            return log->AddMessage(level, codeOf(state.message), Bstr(fullText));
        });
    }

private:
    static int32_t codeOf(const Variant& value) {
        return value.type() == VT_BSTR || value.empty() ? 0 : value.as<int32_t>();
    }
    // Serves the message and its arguments alike: a numeric argument goes through messageText just
    // as a code does.
    static std::string textOf(const Variant& value) {
        return value.type() == VT_BSTR ? value.text() : value.empty() ? "" : messageText(value.as<int32_t>());
    }
};
REGISTER_CLASS(BellmanMessage);

class BellmanTable final
    : public Object<BellmanTable, IBellmanTable, StreamForm<BellmanTable>, VersionForm<BellmanTable>> {
public:
    static constexpr Guid clsid = classes::BellmanTable;
    static constexpr auto className = "BellmanTable";
    static constexpr Versions versions = Versions::from(9);

    struct Entry {
        int32_t label, otherLabel;
    };
    struct State {
        std::vector<Entry> entries;  // sorted by label
        void fields(auto& a) { a("Entries", entries, {.forms = inStream}); }
        void check() {
            // The stable sort leaves equal labels in their order and `unique` keeps the first of
            // them, so (3, 1) followed by (3, 2) leaves (3, 1).
            std::ranges::stable_sort(entries, {}, &Entry::label);
            const auto doubles = std::ranges::unique(entries, {}, &Entry::label);
            entries.erase(doubles.begin(), doubles.end());
        }
    };
    State state;

    // Adds the loaded entries to the existing ones.
    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            State all = PersistedState<BellmanTable>::load(stream, {});
            // Existing entries go first, so check() prefers them to loaded ones with the same
            // label. `state` is replaced only at the end; a failure before that leaves the table
            // as it was.
            all.entries.insert(all.entries.begin(), state.entries.begin(), state.entries.end());
            all.check();
            state = std::move(all);
        });
    }

    HRESULT Add(int32_t label, int32_t other) override {
        return guarded([&]() -> HRESULT {
            const auto at = place(label);
            // Add never redirects an existing label; S_FALSE tells that it refers to another one.
            if (at != state.entries.end() && at->label == label) return at->otherLabel == other ? S_OK : S_FALSE;
            state.entries.insert(at, {label, other});
            return S_OK;
        });
    }
    HRESULT Find(int32_t label, int32_t* other) override {
        if (!other) return E_POINTER;
        const auto at = place(label);
        if (at == state.entries.end() || at->label != label) return S_FALSE;
        return *other = at->otherLabel, S_OK;
    }
    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(state.entries.size())); }
    HRESULT Clear() override { return state.entries.clear(), S_OK; }
    HRESULT Link(int32_t a, int32_t b) override {
        return guarded([&] {
            // Union-find: every label refers to a smaller one, so the loop ends whatever was joined before.
            for (int32_t next; a != b; a = next) {
                if (a < b) std::swap(a, b);
                // Find sets `next` only on success, and `||` keeps it from being read otherwise.
                // Example: with 5 referring to 2, Link(5, 3) goes on from 5 to 2, swaps to a = 3
                // and b = 2, finds no entry for 3 and adds (3, 2). An entry from Add that refers
                // to its own or a larger label counts as an end and is overwritten.
                if (Find(a, &next) != S_OK || next >= a) {
                    const auto at = place(a);
                    if (at != state.entries.end() && at->label == a) at->otherLabel = b;
                    else state.entries.insert(at, {a, b});
                    return;
                }
            }
        });
    }

private:
    // The first entry whose label isn't smaller, perhaps the end, so callers compare the label
    // themselves. Inserting there keeps the order.
    std::vector<Entry>::iterator place(int32_t label) {
        return std::ranges::lower_bound(state.entries, label, {}, &Entry::label);
    }
};
REGISTER_CLASS(BellmanTable);

}  // namespace
}  // namespace vexa
