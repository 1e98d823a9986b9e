// Operations on whole rasters, such as flow directions or distances to the nearest source. They run block by block, on
// as many threads as the host gives them, in bounded memory, and their result doesn't depend on the blocks:
//
//     const auto fill = create<IBellmanOperation>(classes::FillOperation);
//     const auto arguments = create<IPropertySet>(classes::PropertySet);  // see the list of arguments below
//     VARIANT result{.vt = VT_BSTR}, surface{.vt = VT_UNKNOWN};           // may be a path, too
//     const Bstr path("filled.tif");
//     result.text = path, surface.unknown = dataset.get();
//     check(arguments->SetProperty(Bstr("Surface"), surface)), check(arguments->SetProperty(Bstr("Fill"), result));
//     check(fill->Bind(arguments.get()));
//     const auto engine = create<IBellman>(classes::Bellman);
//     check(engine->put_WorkerCount(8));
//     check(engine->Execute(fill.get(), nullptr, cancel.get()));
//
// Results appear when Execute has answered S_OK. An operation that fails or is cancelled leaves nothing.
//
// Hosts can write operations of their own. The following one gives each connected group of cells other than 0 the
// lowest value in the group, in the dataset itself. A block processes its own cells, and runs again whenever a
// neighbour reports changed cells beside it:
//
//     struct LeastOfPatch : Callback<IBellmanOperation, IMarshal> {
//         Ref<IRasterDataset> dataset;  // its pixels are bytes
//         HRESULT get_RasterInfo(IRasterInfo** info) override {
//             return dataset.query<IRawBlocks>()->get_RasterInfo(info);
//         }
//         HRESULT Operate(IPropertySet* task, int32_t, VARIANT* result) override try {
//             const auto given = [&](const char* name) {
//                 VARIANT value;
//                 return task->GetProperty(Bstr(name), &value), value;
//             };
//             const auto heard = Ref<IUnknown>::attach(given("Blocks").unknown);
//             if (!heard && !given("FirstCall").boolean) return S_OK;  // at the end: all cells are written already
//             const int32_t left = given("Column").i4, width = given("Width").i4, line = width + 2;
//             const int32_t top = given("Row").i4, height = given("Height").i4;
//
//             Ref<IRaster> raster;
//             check(dataset->CreateDefaultRaster(raster.out()));
//             const auto point = create<IPnt>(classes::Pnt);
//             const auto read = [&](int32_t column, int32_t row, int32_t columns, int32_t rows) {
//                 Ref<IPixelBlock> block;
//                 check(point->SetCoords(columns, rows)), check(raster->CreatePixelBlock(point.get(), block.out()));
//                 check(point->SetCoords(column, row)), check(raster->Read(point.get(), block.get()));
//                 return block;
//             };
//             const auto cellsOf = [](const Ref<IPixelBlock>& block) {
//                 VARIANT cells;
//                 check(block.query<IPixelBlock3>()->get_PixelDataByRef(0, &cells));
//                 return static_cast<uint8_t*>((*cells.arrayRef)->data);
//             };
//             const auto around = read(left - 1, top - 1, line, height + 2), own = read(left, top, width, height);
//             uint8_t* const first = cellsOf(around) + line + 1;
//             bool isNew = false;
//             for (bool again = true; again; isNew |= again) {
//                 again = false;
//                 for (int32_t i = 0; i < width * height; ++i)
//                     for (const int32_t step : {-1, 1, -line, line}) {
//                         uint8_t& cell = first[i / width * line + i % width];
//                         const uint8_t beside = *(&cell + step);
//                         if (beside > 0 && beside < cell) cell = beside, again = true;
//                     }
//             }
//             for (int32_t y = 0; y < height; ++y) std::copy_n(first + y * line, width, cellsOf(own) + y * width);
//             if (isNew) check(raster.query<IRasterEdit>()->Write(point.get(), own.get()));
//
//             const auto told = create<IArray>(classes::Array);
//             for (int32_t side = 0; isNew && side < 4; ++side) {
//                 const auto news = create<IBellmanBlock>(classes::BellmanBlock);  // no cells: the dataset has them
//                 check(news->Create(left, top, width, height, 0, PT_U8)), check(news->put_Direction(side));
//                 check(told->Add(news.get()));
//             }
//             const auto answer = create<IPropertySet>(classes::PropertySet);
//             VARIANT blocks{.vt = VT_UNKNOWN}, place{.vt = VT_BSTR};
//             const Bstr here("in the dataset");
//             blocks.unknown = told.get(), place.text = here;
//             check(answer->SetProperty(Bstr("Blocks"), blocks)), check(answer->SetProperty(Bstr("URI"), place));
//             result->vt = VT_UNKNOWN, result->unknown = Ref<IUnknown>(answer).detach();
//             return S_OK;
//         } catch (const Error& error) { return error.code; }
//     };
//
// The same engine runs it. Its tasks and their answers are described below, at "operations of hosts":
//
//     LeastOfPatch patches;
//     patches.dataset = create<IRasterDataset>(classes::RasterDataset);
//     check(patches.dataset->OpenFromFile(path));
//     check(engine->Execute(&patches, nullptr, cancel.get()));
//     Ref<IRaster> raster;
//     check(patches.dataset->CreateDefaultRaster(raster.out()));
//     check(raster.query<IRasterEdit>()->Refresh());  // cells may still wait to be written, and the disk may be full
#pragma once

#include <vexa/commands.h>
#include <vexa/operation_blocks.h>
#include <vexa/raster.h>

#include <algorithm>

namespace vexa {

inline constexpr HRESULT E_OUTPUT_RASTER = static_cast<HRESULT>(0x80048017u);  // a result can't be made
inline constexpr HRESULT E_INPUT_RASTER = static_cast<HRESULT>(0x80048018u);   // an input is missing or can't be read

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"  // the default operations ignore their parameters
// An operation. Hosts implement Operate and get_RasterInfo, and those of the others that they need.
struct IBellmanOperation : IUnknown {
    static constexpr Guid iid{"FC2F662A-E252-4A29-8C55-7F378BFC3A0A"};
    virtual HRESULT get_Name(BSTR* name) { return E_NOTIMPL; }
    virtual HRESULT put_Name(BSTR name) { return E_NOTIMPL; }
    // Sets the inputs and the results, by the names that the operation's class gives them.
    virtual HRESULT Bind(IPropertySet* arguments) { return E_NOTIMPL; }
    // Callers may run this library's operations without IBellman, as the workers of a site do. Then the task whose
    // "Pass" is "Initialization" does all the work, and the operation is a single block (type 5).
    virtual HRESULT Operate(IPropertySet* task, int32_t block, VARIANT* result) = 0;
    virtual HRESULT get_OperationType(int32_t* type) { return E_NOTIMPL; }
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT get_InputDatasets(IArray** datasets) { return E_NOTIMPL; }
    // The results, once they exist, in the order of the list below. The distance operations keep the places of results
    // that weren't wanted: these are null.
    virtual HRESULT get_Datasets(IArray** datasets) { return E_NOTIMPL; }
    virtual HRESULT get_Arguments(IPropertySet** arguments) { return E_NOTIMPL; }
    virtual HRESULT PrepareForParallelProcessing(int32_t first, int32_t second) { return E_NOTIMPL; }
    virtual HRESULT get_StageCount(int32_t* count) { return E_NOTIMPL; }
    virtual HRESULT PrepareForNextStage(IPropertySet* results, int32_t* stage, BSTR* message, int32_t* column,
                                        int32_t* row, int32_t* width, int32_t* height, VARIANT* result) {
        return E_NOTIMPL;
    }
};
#pragma GCC diagnostic pop

// A marker interface: all threads may call this object at once.
struct IMarshal : IUnknown {
    static constexpr Guid iid{"00000003-0000-0000-C000-000000000046"};
};

// The resources that a run has used or will use; during a run, what is known so far. Answered by every operation.
struct IBellmanOperationMetrics : IUnknown {
    static constexpr Guid iid{"92669123-5434-48B4-80CF-D741E027A96F"};
    virtual HRESULT get_EstimatedTempMB(uint32_t* megabytes) = 0;  // in temporary files
    virtual HRESULT get_ActualTempMB(uint32_t* megabytes) = 0;
    virtual HRESULT get_WorkerSeconds(double* seconds) = 0;   // of all workers together
    virtual HRESULT get_RequestSeconds(double* seconds) = 0;  // from handing out blocks until their return
};

// Help for people who write the arguments. Answered by every operation.
struct IBellmanOperationHelp : IUnknown {
    static constexpr Guid iid{"6F1C2B7A-94D3-4E58-A0B6-3C7E15D8F942"};
    virtual HRESULT get_Purpose(BSTR* line) = 0;
    // The arguments by name, as listed below: "Surface [Mask] -> Fill", and a line for each that needs an explanation.
    virtual HRESULT get_Usage(BSTR* arguments) = 0;
    // Like IBellmanOperation::Bind, but strict. Bind ignores words and factors that it doesn't understand, and takes
    // some switches as set whatever their value is. BindWritten refuses unknown words and lists the possible ones. In
    // `arguments` it corrects the spelling of the others, and removes switches that are false.
    virtual HRESULT BindWritten(IPropertySet* arguments) = 0;
};

// Runs operations of this library and of hosts. Class Bellman.
struct IBellman : IUnknown {
    static constexpr Guid iid{"CA24DAF5-9AD5-431C-818D-62F5F5A620C0"};
    virtual HRESULT get_WorkerCount(int32_t* count) = 0;
    virtual HRESULT put_WorkerCount(int32_t count) = 0;  // below 1: everything runs on the calling thread
    virtual HRESULT get_ExecutionContext(IUnknown** context) = 0;
    virtual HRESULT putref_ExecutionContext(IUnknown* context) = 0;
    virtual HRESULT get_CommandExecutor(ICommandExecution** executor) = 0;
    virtual HRESULT putref_CommandExecutor(ICommandExecution* executor) = 0;
    // `extent`, an envelope, limits the work to the blocks that it touches.
    virtual HRESULT Execute(IBellmanOperation* operation, IUnknown* extent, ITrackCancel* cancel) = 0;
    virtual HRESULT get_BlockCount(IBellmanOperation* operation, IUnknown* extent, int32_t* count) = 0;
    virtual HRESULT get_AvailableWorkers(int32_t* count) = 0;
};

// A message from an operation: a text, or the number of a text, with up to four values for its placeholders,
// which are texts or numbers of texts, too. Types: 50 a warning; 100, 102 and 200 errors; all others
// information. Class BellmanMessage.
struct IBellmanMessage : IUnknown {
    static constexpr Guid iid{"A5020976-8650-43B8-B6C2-0E71199DD9FA"};
    virtual HRESULT get_Type(int32_t* type) = 0;
    virtual HRESULT put_Type(int32_t type) = 0;
    virtual HRESULT get_Code(int32_t* code) = 0;  // 0: the message has a text of its own
    virtual HRESULT put_Code(int32_t code) = 0;
    virtual HRESULT get_Text(BSTR* text) = 0;  // null: the message has a code
    virtual HRESULT put_Text(BSTR text) = 0;
    virtual HRESULT get_Argument1(VARIANT* value) = 0;
    virtual HRESULT put_Argument1(VARIANT value) = 0;
    virtual HRESULT get_Argument2(VARIANT* value) = 0;
    virtual HRESULT put_Argument2(VARIANT value) = 0;
    virtual HRESULT get_Argument3(VARIANT* value) = 0;
    virtual HRESULT put_Argument3(VARIANT value) = 0;
    virtual HRESULT get_Argument4(VARIANT* value) = 0;
    virtual HRESULT put_Argument4(VARIANT value) = 0;
    virtual HRESULT Post(IUnknown* target) = 0;  // an ILog, or an IGPMessages (job_listeners.h)
};

// Equivalent labels, as a union-find structure. Class BellmanTable.
struct IBellmanTable : IUnknown {
    static constexpr Guid iid{"EF0D06BB-FD9B-47A6-9743-7573A6E7D735"};
    // S_FALSE, with nothing changed: the label has another partner already.
    virtual HRESULT Add(int32_t label, int32_t other) = 0;
    virtual HRESULT Find(int32_t label, int32_t* other) = 0;  // S_FALSE: the label has none
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT Link(int32_t a, int32_t b) = 0;  // makes both labels equivalent, with the least one as their root
};

// ---- the arguments of each operation, by name
//
// Rasters come first, as objects or as paths of files. Arguments in brackets are optional. The results stand behind the
// arrow: each argument is the path of a raster to be created, and at least one is needed. An unknown name is refused,
// and the error lists the known ones.
//
//   Fill               Surface [Mask] [ZLIMIT] -> Fill
//       Fills depressions, except where Mask has data. Depressions of at least the depth ZLIMIT stay, and with them most
//       of the smaller pits inside.
//   FlowDirection      Surface [ForceFlow] -> Direction, MFD, Dinfinity, Partition, Drop
//       Directions are 1, 2, 4 ... 128, clockwise from east. With ForceFlow, cells at the raster's edge always flow
//       out.
//   FlowAccumulation   Direction [Raster] [PIXELTYPE] -> Accumulation
//       Raster gives the weight of each cell; by default it is 1.
//   FlowDistance       Sink Surface Direction [Type StatisticsType QueryFilter] -> Distance
//       Type: "VERTICAL" or "HORIZONTAL"; StatisticsType: "MINIMUM", "MAXIMUM" or "WEIGHTED_MEAN".
//   Sink               Direction -> Sink
//   Watershed          Direction [Sink] [ValueField] -> Watershed
//   StreamLink         Raster Direction [Value] -> Stream
//       Streams are the cells with at least this Value.
//   LocateDepressions  Surface [Mask Roads] Depressions [ConnectionPoints MinDepth MinArea ZUnit MaxRoadDistance
//                      MaxConnectionDistance ZLIMIT] -> Fill
//       Depressions and ConnectionPoints are tables to be created: "a.gpkg", "a.gpkg/pits", or an IDataElement with
//       such a path. The depression with the raster's lowest cell is left out, as its water can't go on.
//   Distance           Source [Value] [MaximumDistance DistanceMethod ValueField Source.QueryFilter]
//                      -> Distance, LocalDirection, Allocation, GlobalDirection
//       Sources are the cells with data. The method "GEODESIC" measures on the ellipsoid, otherwise the map is
//       measured.
//   ZhaoDistance       Source Cost [Value Surface Horizontal Vertical Destinations] [MaximumDistance DistanceMethod
//                      ValueField SourceCharacteristics HorizontalFactor VerticalFactor SingleBlock]
//                      -> Distance, LocalDirection, Allocation, GlobalDirection, SourceLocation, Backlink
//       SourceCharacteristics, HorizontalFactor and VerticalFactor are property sets, or texts as below.
//       SourceCharacteristics: "Capacity=500, StartCost=20, CostMultiplier=2, ResistanceRate=0.01, MotionFromSource=1".
//       Each value is a number or a field of the sources' table. ResistanceRate works only with UseNetworkDistance.
//       When MotionFromSource is false, or the number 1, factors apply to the way towards the source, not from it.
//       HorizontalFactor depends on the angle on the map between a path and the direction in "Horizontal". "Kind=1,
//       Zero=1, Cut=45": Zero up to the angle Cut, no path beyond. "Kind=2, Zero=0.5, Side=1": Zero below 45 degrees,
//       Side below 90. "Kind=3, Zero=1, Cut=90, Coefficient=0.02": Zero + Coefficient * angle, up to Cut. Kind=4: 1
//       divided by that. "Kind=5, Path=angles.txt": a file with an angle and a factor in each line.
//       VerticalFactor depends on the slope in degrees between the heights in "Vertical". No path is steeper than Low
//       (downhill) and Hi (uphill), which are 0 by default. "Kind=1, Zero=1, Low=-30, Hi=30": Zero. Kind=2: Zero +
//       Coefficient * slope. Kind=3: 1 divided by that. Kind=5 and 6: like 2 and 3, with uphill and downhill alike.
//       "Kind=4, Path=slopes.txt": a file. Kind=7 to 10, "Low=-45, Hi=45, CosPow=1, SecPow=2": powers of the cosine
//       downhill and of the secant uphill. Kind=11 and 12, "Low=-45, Hi=45": hours of walking from the source, or the
//       mean of both ways.
//       UseNetworkDistance: paths lead from cell to cell. Only then there is a Backlink.
//       LocalDirectionAsBand adds a second band to Distance, SourceLocationAsBand adds row and column to Allocation.
//       These two and UseNetworkDistance are switched on by any value, even by false.
//       WrapAroundSupport: "GEODESIC" paths cross the edge of a world map unless this is false.
//   Expand             Raster ZoneList NumCells [Expand] -> OutputDataset
//       Zones grow if Expand is true; otherwise they shrink.
//   BoundaryClean      Raster [NumberOfRuns SortType RemapKeys RemapValues] -> OutputDataset
//       The greater value wins at a boundary. With a SortType of 2 or 3 the priority wins that RemapValues gives to the
//       zones in RemapKeys.
//   Nibble             Raster Mask [Zone] [UseNoData NibbleNoData Raster.QueryFilter] -> Nibble
//
// All operations take ComputeStatistics (true by default), BuildPyramid, PyramidLevels, PyramidSkipFirst,
// PyramidResamplingType (0 nearest, 1 bilinear, 2 cubic, 3 majority), and Threads, if there should be more than the
// engine has workers.
//
// Results have the grid of Surface, Cost, Direction or Raster. Those of Distance have the grid of Value, or else of
// Source. Other inputs may have another grid and reference: each source, sink or road marks the cell that it lies in.

// ---- operations of hosts
//
// The raster that get_RasterInfo describes is divided into blocks, and Operate is called for their tasks. It never runs
// twice at once for the same block. With workers, different blocks are processed in parallel, depending on the
// operation:
//   - An operation that can be stored (IPersistStream in persist.h) is created anew for each task. LoadServer
//     (runtime.h) must have loaded the library whose DllGetClassObject gives its class.
//   - An operation marked by IMarshal is called directly, by all threads.
//   - Any other operation is called only by the calling thread.
//
// "Pass" tells the kind of a task; "Column", "Row", "Width" and "Height" tell its cells:
//   Initialization          The first task of each block. It answers a "URI" if the block needs further tasks: any word
//                           that tells the operation where it keeps the block's state. Later tasks of the block bring
//                           it back.
//   Assignment              Only for type 2. "Label" is the sum of what all blocks before this one have answered as
//                           "Label".
//   Iteration               For blocks that others have sent news, until no block has any news.
//   ReblockInitialization   Only for type 4, when blocks have too much news for each other: each gets a "Done", then
//                           four blocks are joined into one. This is the first task of the new block; the four met at
//                           "CenterColumn" and "CenterRow".
//   Completion              The cells have their final values. The block answers "BlockSaved" when they were written.
//   Done                    The block releases its state. This task comes for every URI, also when the run fails or is
//                           cancelled.
//   Cumulative              A single task at the end of a successful run. "CallResults", an IVariantArray, has the last
//                           "CallResult" of each block.
//
// News are an IArray of IBellmanBlock (operation_blocks.h): a task answers them as "Blocks", and receives those of
// others as "Blocks". Their cells and direction decide which block receives them:
//   - News with cells of the sending block (cells along an edge, all, or also some of the neighbour's) go to the
//     neighbour on that side. If they don't reach that side, they come back.
//   - News without such cells go to the block that contains their position (get_Position).
// Beyond the raster's edge the nearest block receives them, often the sender itself; with "WrapAround" the left and
// right edges are connected. Blocks of types 1, 4 and 5 may receive news already in their first task. Type 5 is a
// single block, whatever get_BlockCount says.
//
// When there are no more news, PrepareForNextStage sets the next stage; a value of at least get_StageCount ends the
// run. With several stages it sets the first one, too: it is then called with -1. The blocks in the cells that it
// names, or all blocks, run again, the first time with "FirstCall". Tasks get the "Stage", and in "CallResults" what
// PrepareForNextStage has answered as "CallResult".
//
// Each answer may contain "BellmanMessages", an IVariantArray of IBellmanMessage for the log; a message of type 100
// ends the run. Long tasks should ask the ITrackCancel in "TrackCancel", if there is one, whether to go on.
//
// The engine uses these values of get_Arguments: BlockSize (cells per side, rounded to whole blocks of the raster;
// 1024), Threads (each task gets its share as "ThreadsPerOperation"), and for the datasets of get_Datasets the
// arguments that all operations take (see above). Their statistics are computed from their pixels, unless "Completion"
// answers "StatsHistograms": an IArray with an IStatsHistogram for each dataset.

namespace classes {
// A task of an operation as a command for other processes. Its argument holds "Operation", an IBellmanOperation or its
// packed form, and the values that Operate gets. BellmanHandler runs such commands on a site's workers.
// Answers IRasterCommand3.
inline constexpr Guid BellmanCommand{"1DEA0A3E-CD7D-46BC-BDC9-164B72F6822F"};
// Answers IDCMessageHandler.
inline constexpr Guid BellmanHandler{"54C445D0-6236-472A-84D5-023D0BD56C0E"};
// Answers IBellmanMessage.
inline constexpr Guid BellmanMessage{"7F70F6DE-63C6-4497-A7AF-C42CCC060DE4"};
// Answers IBellmanTable.
inline constexpr Guid BellmanTable{"2C70EB5B-16EA-4EDB-B917-4E48B3151DB0"};
// Answers IBellman, ILogSupport.
inline constexpr Guid Bellman{"33BE37AC-B2B8-46AC-BB04-A8BE0761AC78"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid DistanceOperation{"F899E25A-4B16-4799-BEED-29BF243A536C"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid ZhaoDistanceOperation{"12F115C2-BB4F-4E98-8D65-E28E7040DADD"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FillOperation{"05A253A5-EAAC-47F8-8EF2-C8138BD4D7D3"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FlowDirectionOperation{"4F6CECF3-14B5-4923-955E-F194D8104894"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FlowAccumulationOperation{"5229EF54-59C9-438A-8656-830E3C34FFE3"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FlowDistanceOperation{"BEC38614-BB7D-4E9F-840F-10A3AAAD6F12"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid SinkOperation{"2418E7DC-86FF-41D7-84F7-805C317B7E89"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid WatershedOperation{"73954A81-56C2-44BE-A3B7-0424B916B8EA"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid StreamLinkOperation{"173AF7DE-93D8-462B-8B65-CF5069562D4E"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid LocateDepressionsOperation{"D648CE90-3AA4-40F0-932E-908F262AD4A2"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid BoundaryCleanOperation{"0DD670CA-F1CF-427F-88BA-A71DA53A06B4"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid ExpandOperation{"5CF4152E-9F5D-45F0-9CC6-7E6447B37C32"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid NibbleOperation{"5A0FA9DC-84AE-4F86-A10E-C5AFF8DE8AEA"};
}  // namespace classes

}  // namespace vexa
