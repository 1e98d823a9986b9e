/*
 * Makes the cache in `MemoizerPart` a class of its own that is registered under its clsid.
 */
#include "platform/core/memoizer.h"

#include "platform/com/class_entry.h"

namespace vexa {
namespace {

class Memoizer final : public Object<Memoizer, MemoizerPart> {
public:
    static constexpr Guid clsid = classes::Memoizer;
    static constexpr auto className = "Memoizer";
};
REGISTER_CLASS(Memoizer);

}  // namespace
}  // namespace vexa
