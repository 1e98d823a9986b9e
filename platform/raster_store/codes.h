// Tells whether the pixels of a raster are codes, as of land cover, or amounts, as heights and colours are. There is nothing
// between two codes, so they mustn't be averaged for pyramids. Amounts must be, or coarser pixels are noisy and show another
// place than their middle.
//
// Few files say what their integers are, but the pixels show it. Between two amounts lies a slope, whose pixels differ from
// both ends. Between two codes lies an edge: the pixel in the middle equals one of them. Two kinds of amounts have edges, too:
//
// - Pixels that were repeated, as in heights put onto a map with smaller cells. Four different ones meet at a point, whereas
//   areas of codes meet in threes.
// - Thin lines in black and white. Grey is a share of both: those of scanned plans would break up without it.
#pragma once

class GDALDataset;

namespace vexa {

// Looks at a sample of the first band. Masks of 0 and 1 count as codes.
bool holdsCodes(GDALDataset& dataset);

}  // namespace vexa
