// Generators of commands for executors. Each command has one item of work, or a batch of several when "MTCOptions" in
// the template asks for a "BatchSize". The template (`pattern`) holds the arguments that all commands have in common;
// each command gets a copy of its own.
#pragma once

#include <vexa/commands.h>
#include <vexa/table.h>

namespace vexa {

// Changes the argument of a command before it is used. It is called on the thread that asks for commands.
struct IArgumentBuilder : IUnknown {
    static constexpr Guid iid{"3D5C7E10-94AB-4F26-8B1D-60E2F7A9C384"};
    virtual HRESULT Build(IPropertySet* argument) = 0;
};
// Registers a builder in this process under a number, for as long as the entry lives. Class ArgumentBuilderEntry.
struct IArgumentBuilderEntry : IUnknown {
    static constexpr Guid iid{"A8F06B27-5C3E-4D91-B74A-1E92D5C08F63"};
    virtual HRESULT Init(IArgumentBuilder* builder, BSTR* number) = 0;
};

// Makes a command for each row with a raster. Its arguments are "Raster" (the name of a catalog's image, or else what
// the field holds), "OID" and "AttributeSet" (the fields that "AttributeNames" lists). "CustomArgumentBuilder" is an
// IArgumentBuilder, or its number. Class SimpleRasterCommands.
struct ISimpleRasterCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"23A75086-6EFA-4A79-9B2D-AE5CF1C0A3DD"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, int32_t rasterField, ICursor* rows) = 0;
};
// Makes a command for each property set of a list, whose values replace those of the template. Class
// GenericPropertySetCommands.
struct IGenericPropertySetCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"68DBD6F4-9723-4F1F-A53E-8C1A8CBE3950"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, IArray* arguments) = 0;
};
// Makes a command for each batch of rows, with their ids as "FIDSet". Class FIDSetCommands.
struct IFIDSetCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"E9B30C70-34EF-4796-9298-29FCBED460AE"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, ICursor* rows, int32_t batchSize) = 0;
};
// Makes a command for each file of a folder, or each line of a list file, that matches a filter ("*.tif;*.img"). Its
// argument is "Path". Class FileCommands.
struct IFileCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"9FE3F3EF-6B7C-4C41-8BC3-D04F6F5B9931"};
    virtual HRESULT Init(BSTR name, BSTR path, BSTR filter, IPropertySet* pattern) = 0;
};

namespace classes {
// Answers IArgumentBuilderEntry.
inline constexpr Guid ArgumentBuilderEntry{"E27B94D1-0A6F-4C58-93E6-7B15C8D2F0A4"};
// Answers ISimpleRasterCommands.
inline constexpr Guid SimpleRasterCommands{"60D47937-25B6-4DA7-B085-C6A968DE3976"};
// Answers IGenericPropertySetCommands.
inline constexpr Guid GenericPropertySetCommands{"A29365F6-1E77-4892-8987-FD12534288F6"};
// Answers IFIDSetCommands.
inline constexpr Guid FIDSetCommands{"0D93651A-28CF-4009-A7A6-1964B8C23109"};
// Answers IFileCommands.
inline constexpr Guid FileCommands{"B3C9442C-92CD-40DE-80B1-C0BC74E8F5B2"};
}  // namespace classes

}  // namespace vexa
