#pragma once

#include "cms/base/text.h"

// Names of the interface's numbers, for the trace. A number without a name gives its decimal text.
ZVTString getAttributeName(int id);
ZVTString getEnumValueName(int value);
ZVTString getCallbackName(int id);
