// The 'stbl' atom. Each child begins with a word of version and flags; numbers are 32 bits wide and
// big-endian. A child with nothing to hold is left out.
//
//   'stsd'  count, descriptions {size, format, 6 zero bytes, data reference (2), the format's own}
//   'stts'  count, runs {samples, duration of each}; also read as 'stgs'
//   'stss'  count, sync samples; absent when all are
//   'stsc'  count, runs {first chunk, samples in each, description}; older runs begin with their
//           first sample
//   'stsz'  constant size or 0, sample count, sizes unless constant
//   'stco'  count, chunk offsets; 'co64', which is only read, has them in 64 bits
//   'stsh'  count, pairs {sample, shadow sync sample}
//   'stid'  count, sample ids, all little-endian
//
// Those of other programs follow as they were read, until the media gets more samples.
#pragma once

#include "handlers/standard/sample_table.h"

namespace lumenfold {

/// The target turns the byte order of the descriptions' own fields.
ErrorCode readSampleTable(AtomReaderCursor*, SampleTable&, InstanceReference target);
std::int32_t writeSampleTable(AtomWriter*, const SampleTable&, InstanceReference target);
/// About what that writes.
std::int64_t storedSizeOf(const SampleTable&);

}  // namespace lumenfold
