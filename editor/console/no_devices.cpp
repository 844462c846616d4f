// What the layers below are told while there are no devices and nobody types.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"


device* resolve_device_arg(Lisp_Object object)
{
    if (object != nil)
        signal_wrong_type(intern_zstring("devicep"), object);
    return nullptr;
}
void ring_device_bell(device*, int, int, int) {}
bool flash_device(device*)
{
    return false;
}
