// The engine's name for where it keeps the host's objects.
#ifndef CHAT_ENGINE_HOST_OBJECT_H_
#define CHAT_ENGINE_HOST_OBJECT_H_

#include "common/host_object.h"  // IWYU pragma: export

#endif  // CHAT_ENGINE_HOST_OBJECT_H_
