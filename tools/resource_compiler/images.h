// The notations of painted images.
#pragma once

#include "resource_compiler.h"

namespace lumenfold::resource_compiler {

// Each reads one canvas and replaces the data of the resource. They share one signature, so that
// the table of notations can hold them.
void readStrip(SourceReader&, ResourceCompiler&, Resource&);
void readPattern(SourceReader&, ResourceCompiler&, Resource&);
void readPicture(SourceReader&, ResourceCompiler&, Resource&);
void readColorIcon(SourceReader&, ResourceCompiler&, Resource&);

}  // namespace lumenfold::resource_compiler
