// Divides the work of command generators: makes one command for each item, or batches of several when "MTCOptions" in
// the template have a "BatchSize".
#pragma once

#include "command/new_command.h"
#include "platform/com/give.h"

#include <functional>

namespace vexa {

// The source is asked until it has no more items. With a BatchSize of 3, seven items give commands
// of 3, 3 and 1, and the next call returns S_FALSE.
class Batcher {
public:
    struct Item {
        int32_t id;
        Ref<IPropertySet> argument;
    };
    using Source = std::function<bool(Item&)>;  // returns false at the end

    Batcher(const std::string& name, IPropertySet* pattern)
        : name_(name),
          options_(property(pattern, "MTCOptions").object<IPropertySet>()),
          size_(property(options_.get(), "BatchSize", 1)) {}

    HRESULT next(const Source& source, IRasterCommand** command) const {
        // The one Item is filled again for each subcommand, so a source has to set both fields
        // every time.
        Item item;
        if (size_ < 2) {
            if (!source(item)) return S_FALSE;
            return give(command, newCommand(name_, item.id, Variant(item.argument)));
        }
        const auto subcommands = create<IVariantArray>(classes::VariantArray);
        int32_t count = 0;
        for (; count < size_ && source(item); ++count) {
            const auto subcommand = newPropertySet();
            setProperty(subcommand.get(), "ID", item.id);
            setProperty(subcommand.get(), "Argument", Variant(item.argument));
            check(subcommands->Add(Variant(subcommand)));
        }
        // Without an item from the source, item.id may be unset, so this has to return before the
        // ID is read below.
        if (count == 0) return S_FALSE;
        const Ref<IPropertySet> batch = copyOfValues(options_.get());
        // The options serve later batches too, so the subcommands go into a copy.
        setProperty(batch.get(), "Subcommands", Variant(subcommands));
        // The batch has the ID that the source wrote last.
        return give(command, newCommand(name_, item.id, Variant(batch), classes::MultithreadedCommand));
    }

private:
    const std::string name_;
    const Ref<IPropertySet> options_;
    const int32_t size_;
};

}  // namespace vexa
