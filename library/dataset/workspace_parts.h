// Two small parts of a raster workspace: the events that it forwards, and the list of its capabilities.
#pragma once

#include <vexa/dataset.h>

#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "common/connection_points.h"

#include <algorithm>

namespace vexa {

// Each of the two event interfaces has its own connection point. The first three events go to
// sinks of IWorkspaceEvents, the fourth to those of IWorkspaceEvents2, so a host that wants all
// four must connect to both.
struct WorkspaceEvents : ConnectionPointContainer, IWorkspaceEventsImpl {
    OBJECT_PART(ConnectionPointContainer, IWorkspaceEventsImpl);

    WorkspaceEvents() {
        AddConnectionPoint(IWorkspaceEvents::iid);
        AddConnectionPoint(IWorkspaceEvents2::iid);
    }
    HRESULT FireFirst(intptr_t a) override {
        // The comma drops what fire returns, and the lambda drops the sink's result: a sink that
        // reports a failure doesn't make the event fail.
        return fire<IWorkspaceEvents>([&](IWorkspaceEvents& sink) { sink.First(a); }), S_OK;
    }
    HRESULT FireSecond(intptr_t a, intptr_t b, intptr_t c) override {
        return fire<IWorkspaceEvents>([&](IWorkspaceEvents& sink) { sink.Second(a, b, c); }), S_OK;
    }
    HRESULT FireThird(intptr_t a) override {
        return fire<IWorkspaceEvents>([&](IWorkspaceEvents& sink) { sink.Third(a); }), S_OK;
    }
    HRESULT FireFourth(intptr_t a) override {
        return fire<IWorkspaceEvents2>([&](IWorkspaceEvents2& sink) { sink.Fourth(a); }), S_OK;
    }
};

class WorkspaceProperty final : public Object<WorkspaceProperty, IWorkspaceProperty> {
public:
    static constexpr Guid clsid{"2A07E8D8-309F-47F1-B9AE-C546ADD83A83"};
    static constexpr auto className = "WorkspaceProperty";

    PROPERTY(VARIANT, PropertyValue, value_);
    PROPERTY(VARIANT_BOOL, IsReadOnly, readOnly_);
    PROPERTY(VARIANT_BOOL, IsSupported, isSupported_);

private:
    Variant value_;
    // These defaults describe an unknown property. get_Property relies on them when it finds no
    // row.
    bool readOnly_ = true, isSupported_ = false;
};

struct WorkspaceProperties : IWorkspaceProperties {
    OBJECT_PART(IWorkspaceProperties);

    HRESULT get_Property(int32_t group, int32_t type, IWorkspaceProperty** property) override {
        if (!property) return E_POINTER;
        return guarded([&] {
            struct Row {
                int32_t group, type;
                bool value;
            };
            // `value` is the property's value, not whether it is supported; being listed means
            // that. So (1, 3) is supported and true, (1, 0) is supported and false, and (2, 6) has
            // no row and isn't supported.
            constexpr Row knownProperties[] = {{1, 0, false}, {1, 1, false}, {1, 2, false},  {1, 3, true},
                                               {1, 4, true},  {1, 7, false}, {1, 16, false}, {2, 1, false},
                                               {2, 2, false}, {2, 3, false}, {2, 4, false},  {2, 5, false},
                                               {2, 10, false}};
            const Ref<WorkspaceProperty> workspaceProperty = make<WorkspaceProperty>();
            const auto* row = std::find_if(std::begin(knownProperties), std::end(knownProperties),
                                           [&](const Row& row) { return row.group == group && row.type == type; });
            // Handed out before the row is tested, so that the caller gets an object along with
            // S_FALSE too. The values set below go into the same object.
            give(property, workspaceProperty);
            if (row == std::end(knownProperties)) return S_FALSE;
            check(workspaceProperty->put_IsSupported(VARIANT_TRUE));
            return workspaceProperty->put_PropertyValue(Variant(row->value));
        });
    }
    // Nothing is stored, in keeping with the read-only flag that get_Property leaves set; S_FALSE
    // tells the caller so without an error.
    HRESULT put_Property(int32_t, int32_t, IWorkspaceProperty*) override { return S_FALSE; }
};

}  // namespace vexa
