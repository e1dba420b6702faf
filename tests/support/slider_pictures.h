// What a picture slider is made of: a white thumb of 24 by 16 pixels with a black edge, black ends
// and a red track.
#pragma once

namespace lumenfold {

inline constexpr char sliderPictures[] = R"(
    data 'PICT' -19071 { shorts 0 0 0 16 24 0x1101 bytes 1 shorts 10 0 0 16 24
      bytes 0x30 shorts 0 0 16 24 bytes 255 }
    data 'PICT' -19070 { shorts 0 0 0 16 24 0x1101 bytes 1 shorts 10 0 0 16 24
      bytes 0x31 shorts 0 0 16 24 bytes 255 }
    data 'PICT' -19069 { shorts 0 0 0 8 8 0x1101 bytes 1 shorts 10 0 0 8 8
      bytes 0x31 shorts 0 0 8 8 bytes 255 }
    data 'PICT' -19068 { shorts 0 0 0 8 8 0x1101 bytes 1 shorts 10 0 0 8 8
      bytes 0x31 shorts 0 0 8 8 bytes 255 }
    data 'ppat' -19071 {
      shorts 1 longs 28 78 0 shorts -1 longs 0 0 0
      longs 0 shorts 0x8001 0 0 8 8 0 0 longs 0 0x480000 0x480000 shorts 0 1 1 1 longs 0 86 0
      longs 0 0
      longs 0 shorts 0 1  0 0xFFFF 0 0  1 0 0 0
    }
    strings -19069 { "Sans" "9" "Least" "Low" "Medium" "High" "Most" })";

}  // namespace lumenfold
