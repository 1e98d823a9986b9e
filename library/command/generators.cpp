// Four generators of commands: from rows with rasters, property sets, row ids and files. A read error is reported as a
// failure, never taken for the end of the source.
#include <vexa/command_generators.h>
#include <vexa/dataset.h>
#include <vexa/mosaic.h>

#include "platform/commands/argument_builders.h"
#include "command/batcher.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"

namespace vexa {
namespace {

// What Next of GenericPropertySetCommands answers while Init hasn't supplied both a name and
// property sets.
constexpr HRESULT notNow = static_cast<HRESULT>(0x8000000E);

// Returns null at the end of the rows.
Ref<IRow> nextRow(ICursor& rows) {
    Ref<IRow> row;
    // check passes success codes through, so S_FALSE at the end of the rows becomes null. A
    // failure code leaves through check and never reaches the comparison.
    return check(rows.NextRow(row.out())) == S_OK ? row : nullptr;
}

// Row ids have 64 bits and the ids of items 32, hence the conversion.
int32_t idOf(IRow& row) {
    int64_t id = 0;
    check(row.get_OID(&id));
    return in32Bits(id);
}

// ---- the generators

class SimpleRasterCommands final : public Object<SimpleRasterCommands, ISimpleRasterCommands> {
public:
    static constexpr Guid clsid = classes::SimpleRasterCommands;
    static constexpr auto className = "SimpleRasterCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, IPropertySet* pattern, int32_t rasterField, ICursor* rows) override {
        return guarded([&] {
            name_ = bstrToUtf8(name);
            // A copy, because the builder is removed from it below and the caller's set must stay
            // as it was.
            pattern_ = copyOfValues(pattern);
            builder_ = argumentBuilder(property(pattern, builderName));
            // The builder is kept in builder_ instead. If it stayed in the pattern, it would be
            // copied into the argument of each command.
            check(pattern_.query<IPropertySet2>()->RemoveProperty(Bstr(builderName)));
            field_ = rasterField;
            rows_ = Ref(rows);
        });
    }
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // Also the answer after the end, since rows_ is dropped there: the end is told once with
        // S_FALSE, and a further call fails until Init supplies new rows.
        if (name_.empty() || field_ < 0 || !rows_) return E_FAIL;
        return guarded([&] {
            // The Batcher lives for one call and draws its items through take, so the position in
            // the source is kept by the cursor alone. With "BatchSize" 3 and the rows 1 to 7, of
            // which 3 and 6 have no raster, the first command holds 1, 2 and 4, the second 5 and
            // 7.
            const HRESULT result = Batcher(name_, pattern_.get()).next([&](auto& item) { return take(item); }, command);
            if (result == S_FALSE) rows_ = nullptr;
            return result;
        });
    }

private:
    static constexpr auto builderName = "CustomArgumentBuilder";

    // An image of a catalog is passed by name. The worker opens it, so that an unreadable image fails only its own
    // command.
    Variant rasterIn(IRow& row) const {
        // A value that is no IRasterValue is returned as it is, for instance a name. If it holds
        // no object at all, take skips the row.
        Variant value;
        check(row.get_Value(field_, value.out()));
        const auto held = value.object<IRasterValue>();
        if (!held) return value;
        Ref<IName> name;
        check(held->get_DatasetName(name.out()));
        return Variant(name);
    }
    // Fills the item from the next row that has a raster; false at the end of the rows.
    bool take(Batcher::Item& item) {
        while (const Ref<IRow> row = nextRow(*rows_)) {
            const Variant raster = rasterIn(*row);
            if (!raster.object()) continue;  // a row without a raster
            // A new set for each row, so that the commands don't share their attributes.
            const auto attributes = newPropertySet();
            for (const std::string& name :
                 valuesOf(property(pattern_.get(), "AttributeNames").object<IStringArray>().get())) {
                // Stays negative if the table has no such field. The attribute is then left out,
                // and the row still gets its command.
                int32_t index = -1;
                Variant value;
                check(rows_->FindField(Bstr(name), &index));
                if (index < 0) continue;
                check(row->get_Value(index, value.out()));
                setProperty(attributes.get(), name, value);
            }
            // The pattern is copied first and the values of the row are set afterwards, so they
            // replace values of the same name in the pattern.
            item = {idOf(*row), copyOfValues(pattern_.get())};
            setProperty(item.argument.get(), "Raster", raster);
            setProperty(item.argument.get(), "OID", item.id);
            setProperty(item.argument.get(), "AttributeSet", Variant(attributes));
            // Runs last, because the builder is to find the raster, the id and the attributes in
            // the argument.
            if (builder_) check(builder_->Build(item.argument.get()));
            return true;
        }
        return false;
    }

    std::string name_;
    Ref<IPropertySet> pattern_;
    Ref<IArgumentBuilder> builder_;
    Ref<ICursor> rows_;
    // Negative until Init, which makes Next refuse to run.
    int32_t field_ = -1;
};
REGISTER_CLASS(SimpleRasterCommands);

// Makes an item from each property set of an array: a copy of the common pattern, overlaid with
// the set's own values. From the pattern {Value 9, Common 1} and the set {Value 0} comes {Value 0,
// Common 1}. The id is the index in the array, from 0.
class GenericPropertySetCommands final : public Object<GenericPropertySetCommands, IGenericPropertySetCommands> {
public:
    static constexpr Guid clsid = classes::GenericPropertySetCommands;
    static constexpr auto className = "GenericPropertySetCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, IPropertySet* pattern, IArray* arguments) override {
        return guarded([&] {
            name_ = bstrToUtf8(name);
            // Shared with the caller, not copied. The copy is made for each item in Next.
            pattern_ = Ref(pattern);
            arguments_ = objectsOf<IPropertySet>(arguments);
            nextIndex_ = 0;
            return arguments_.empty() ? E_INVALIDARG : S_OK;
        });
    }
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // The end isn't covered here: nextIndex_ then stays at the size of the array, and further
        // calls answer S_FALSE again.
        if (name_.empty() || arguments_.empty()) return notNow;
        return guarded([&] {
            return Batcher(name_, pattern_.get())
                .next(
                    [&](auto& item) {
                        if (nextIndex_ == arguments_.size()) return false;
                        const Ref<IPropertySet> own = arguments_[nextIndex_];
                        // Reported when its turn comes, not in Init. nextIndex_ hasn't moved yet,
                        // so the next call meets the same entry again.
                        if (!own) fail(E_UNEXPECTED, "An argument is no property set.");
                        item = {static_cast<int32_t>(nextIndex_), copyOf(pattern_ ? pattern_ : newPropertySet())};
                        Variant names, values;
                        check(own->GetAllProperties(names.out(), values.out()));
                        // A set without values adds nothing, and the argument equals the pattern.
                        if (countOf(names) > 0) check(item.argument->SetProperties(names, values));
                        // Moves on after the last step that can fail, so that an argument with an
                        // error isn't silently passed over.
                        ++nextIndex_;
                        return true;
                    },
                    command);
        });
    }

private:
    std::string name_;
    Ref<IPropertySet> pattern_;
    std::vector<Ref<IPropertySet>> arguments_;
    size_t nextIndex_ = 0;
};
REGISTER_CLASS(GenericPropertySetCommands);

// Packs the ids of up to size_ rows into one FIDSet per command. 250 rows with a batch size of 100
// give the commands 0, 1 and 2 with 100, 100 and 50 ids.
class FIDSetCommands final : public Object<FIDSetCommands, IFIDSetCommands> {
public:
    static constexpr Guid clsid = classes::FIDSetCommands;
    static constexpr auto className = "FIDSetCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, IPropertySet* pattern, ICursor* rows, int32_t batchSize) override {
        return guarded([&] {
            name_ = bstrToUtf8(name);
            pattern_ = pattern ? Ref(pattern) : newPropertySet();
            rows_ = Ref(rows);
            size_ = batchSize;
            nextIndex_ = 0;
        });
    }
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // Before Init, and again after the end, because rows_ is dropped there.
        if (name_.empty() || !rows_) return E_PENDING;
        return guarded([&] {
            const auto ids = create<IFIDSet>(classes::FIDSet);
            int32_t count = 0;
            // The count is compared before a row is read. In the other order, a full set would
            // cost one more row, which no command would then contain.
            for (Ref<IRow> row; count < size_ && (row = nextRow(*rows_)); ++count) {
                int64_t id = 0;
                check(row->get_OID(&id));
                check(ids->Add(id));
            }
            // A last set that is partly filled is still handed out; the call after it finds no row
            // and reports the end.
            if (count == 0) return rows_ = nullptr, S_FALSE;
            const Ref<IPropertySet> argument = copyOf(pattern_);
            setProperty(argument.get(), "FIDSet", Variant(ids));
            return give(command, newCommand(name_, nextIndex_++, Variant(argument)));
        });
    }

private:
    std::string name_;
    Ref<IPropertySet> pattern_;
    Ref<ICursor> rows_;
    int32_t size_ = 0, nextIndex_ = 0;
};
REGISTER_CLASS(FIDSetCommands);

// Collects all paths in Init, from a folder or from a text file with one path per line, and hands
// them out one by one. Files that are added to the folder later don't appear until Init is called
// again.
class FileCommands final : public Object<FileCommands, IFileCommands> {
public:
    static constexpr Guid clsid = classes::FileCommands;
    static constexpr auto className = "FileCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, BSTR path, BSTR filter, IPropertySet* pattern) override {
        if (!name || !path) return E_INVALIDARG;
        return guarded([&] {
            const std::string source = bstrToUtf8(path), fileFilter = bstrToUtf8(filter);
            const std::optional<files::Facts> facts = files::facts(source);
            if (!facts) fail(E_INVALIDARG, "There is no " + source + ".");
            std::vector<std::string> paths;
            if (facts->isFolder) {
                // A name with a slash belongs to an entry in a subfolder, which is left out.
                for (const files::Entry& entry : files::list(source))
                    if (!entry.facts.isFolder && entry.name.find('/') == std::string::npos &&
                        matchesFilter(entry.name, fileFilter))
                        paths.push_back(joinPath(source, entry.name));
            } else {
                std::string list = files::read(source);
                if (list.starts_with("\xEF\xBB\xBF")) list.erase(0, 3);  // text editors write a byte order mark
                // Both characters separate, so lines may end with CR LF or with LF. A line is used
                // as it stands: it isn't joined to the folder of the list, nor is the file looked
                // for.
                for (const std::string& line : splitList(list, "\r\n"))
                    if (matchesFilter(line, fileFilter)) paths.push_back(line);
            }
            // The members change after the source has been read, so a missing path or an
            // unreadable list leaves the result of an earlier Init in place.
            name_ = bstrToUtf8(name);
            pattern_ = pattern ? Ref(pattern) : newPropertySet();
            paths_ = std::move(paths);
            fromFolder_ = facts->isFolder;
            nextIndex_ = 0;
        });
    }
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // An empty folder is a valid source that ends at once with S_FALSE, while a list without a
        // matching line is an error.
        if (name_.empty() || (paths_.empty() && !fromFolder_)) return E_FAIL;
        if (nextIndex_ == paths_.size()) return S_FALSE;
        return guarded([&] {
            const Ref<IPropertySet> argument = copyOfValues(pattern_.get());
            setProperty(argument.get(), "Path", paths_[nextIndex_]);
            // Moved on before the command is made, so the ids start at 1, unlike those of property
            // sets and row ids.
            ++nextIndex_;
            return give(command, newCommand(name_, static_cast<int32_t>(nextIndex_), Variant(argument)));
        });
    }

private:
    std::string name_;
    Ref<IPropertySet> pattern_;
    std::vector<std::string> paths_;
    size_t nextIndex_ = 0;
    bool fromFolder_ = false;
};
REGISTER_CLASS(FileCommands);

}  // namespace
}  // namespace vexa
