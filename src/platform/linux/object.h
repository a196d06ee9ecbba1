#pragma once

#include <glib-object.h>

#include <memory>

namespace platform::native {

// Ends with the object's own reference count.
struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
template <class T>
using Object = std::unique_ptr<T, Unref>;

}  // namespace platform::native
