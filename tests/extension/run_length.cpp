// An extension file that makes the library's run-length codec known.

#include <lumenfold/run_length_codec.h>

using namespace lumenfold;

extern "C" [[gnu::visibility("default")]] Word RunLengthDispatch(const ComponentParamBlock* request,
                                                                 Word storage) {
  return RLE_CDComponentDispatch(request, storage);
}
