#pragma once

#include "attribute/target.h"
#include "cms/base/text.h"

// Names for the trace. A number without a name gives its decimal text.
ZVTString getAttributeName(int id);  // also for callbacks
ZVTString getEnumValueName(int value);

// The tables whose rows contain the names of attributes
const Attribute* findNumber(int id);    // numbers.cpp
const Attribute* findEnum(int id);      // enums.cpp
const Attribute* findCallback(int id);  // callbacks.cpp
