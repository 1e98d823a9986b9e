/*
 * Finds the object that builds arguments from a property value, which holds either the object
 * itself or a number as text. Init puts a builder into a list shared by all entries and gives out
 * its number; argumentBuilder() looks the number up there. The entry must be kept as long as the
 * number is in use, since its destruction takes it off the list.
 */
#include "platform/commands/argument_builders.h"

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/object.h"

#include <mutex>

namespace vexa {
namespace {

class ArgumentBuilderEntry final : public Object<ArgumentBuilderEntry, IArgumentBuilderEntry> {
public:
    static constexpr Guid clsid = classes::ArgumentBuilderEntry;
    static constexpr auto className = "ArgumentBuilderEntry";
    static constexpr bool raisesErrors = true;

    // Walks over the links, so the first entry needs no special case; one without Init isn't
    // found. The builder is released after the lock has ended, so its own code may use entries
    // again.
    ~ArgumentBuilderEntry() override {
        const std::lock_guard lock(mutex_);
        for (ArgumentBuilderEntry** at = &firstEntry_; *at; at = &(*at)->nextEntry_)
            if (*at == this) {
                *at = nextEntry_;
                return;
            }
    }
    HRESULT Init(IArgumentBuilder* builder, BSTR* number) override {
        if (!builder || !number) return E_POINTER;
        // A second Init would link the entry twice and could close the list into a ring.
        if (builder_) return E_UNEXPECTED;
        const std::lock_guard lock(mutex_);
        builder_ = Ref(builder);
        // Numbers start at 1 and aren't reused, so an old text never finds a newer builder.
        number_ = ++lastNumber_;
        nextEntry_ = std::exchange(firstEntry_, this);
        return give(number, numberText(number_));
    }

    static Ref<IArgumentBuilder> find(const std::string& number) {
        const std::lock_guard lock(mutex_);
        for (const ArgumentBuilderEntry* at = firstEntry_; at; at = at->nextEntry_)
            if (numberText(at->number_) == number) return at->builder_;
        return nullptr;
    }

private:
    Ref<IArgumentBuilder> builder_;
    uint64_t number_ = 0;
    ArgumentBuilderEntry* nextEntry_ = nullptr;

    static inline constinit std::mutex mutex_;
    static inline constinit ArgumentBuilderEntry* firstEntry_ = nullptr;
    static inline constinit uint64_t lastNumber_ = 0;
};
REGISTER_CLASS(ArgumentBuilderEntry);

}  // namespace

Ref<IArgumentBuilder> argumentBuilder(const Variant& value) {
    if (value.empty()) return nullptr;
    Ref<IArgumentBuilder> found = value.object<IArgumentBuilder>();
    if (!found && value.type() == VT_BSTR) found = ArgumentBuilderEntry::find(value.text());
    if (!found) fail(E_INVALIDARG, "\"CustomArgumentBuilder\" names nobody who could build arguments.");
    return found;
}

}  // namespace vexa
