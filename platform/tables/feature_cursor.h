// A cursor object for hosts, which gives rows as features, too.
#pragma once

#include <vexa/table.h>

#include "platform/com/object.h"

namespace vexa {

struct FeatureCursor : ICursor, IFeatureCursor {
    OBJECT_PART(ICursor, IFeatureCursor);

    HRESULT NextFeature(IFeature** feature) final {
        if (!feature) return E_POINTER;
        *feature = nullptr;
        Ref<IRow> row;
        const HRESULT found = NextRow(row.out());
        return found == S_OK ? row->QueryInterface(IFeature::iid, reinterpret_cast<void**>(feature)) : found;
    }
    HRESULT UpdateFeature(IFeature* feature) final { return UpdateRow(feature); }
    HRESULT DeleteFeature() final { return DeleteRow(); }
    HRESULT InsertFeature(IFeature* feature, int64_t* id) final { return InsertRow(feature, id); }
};

}  // namespace vexa
