#include "platform/commands/repeatable.h"

#include "platform/core/containers.h"
#include "platform/core/record.h"

#include <algorithm>
#include <string_view>

namespace vexa {
namespace {

// SplitRaster refuses to replace the file of the first run, Register would move an image twice, and the others use up what
// they read, or leave their product half finished.
constexpr std::string_view onlyOnce[] = {"SplitRaster", "Register",     "TransferFiles", "FuseDSM",
                                         "FilterDSM",   "GenerateMesh", "TextureDSM",    "KELDA"};

// Whether a command adds rows to a table, or a tile to others in the same place: a second run would double them.
bool adds(const Variant& argument) {
    const auto set = argument.object<IPropertySet>();
    constexpr int32_t lastWithoutSum = 4;  // the values of "MosaicOperator" up to here choose one of the pixels
    return set && (!property(set.get(), "Table").empty() ||
                   property(set.get(), "MosaicOperator", lastWithoutSum) > lastWithoutSum);
}

}  // namespace

bool isRepeatable(IRasterCommand* command) {
    Bstr name;
    Variant argument;
    check(command->get_Name(name.out()));
    check(command->get_Argument(argument.out()));
    if (std::ranges::find(onlyOnce, name.str()) != std::end(onlyOnce) || adds(argument)) return false;
    const auto batch = property(argument.object<IPropertySet>().get(), "Subcommands").object<IVariantArray>();
    int32_t count = 0;
    if (batch) check(batch->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant one;
        check(batch->get_Element(i, one.out()));
        if (adds(property(one.object<IPropertySet>().get(), "Argument"))) return false;
    }
    return true;
}

}  // namespace vexa
