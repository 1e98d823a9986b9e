// Some objects have no stored form, but another object can be stored in their place (record.h): a plain raster is
// stored as the names of its bands. The source file that knows such objects registers a static StandIns; there is only
// one.
#pragma once

#include <vexa/ref.h>

namespace vexa {

struct StandIns {
    using Find = Ref<IUnknown> (*)(IUnknown* object);  // null for other objects
    explicit StandIns(Find find);
};
Ref<IUnknown> standInFor(IUnknown* object);

}  // namespace vexa
