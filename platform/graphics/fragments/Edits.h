#pragma once

namespace QVR::Devices {

void countEdit();  // see graphEdits

}  // namespace QVR::Devices
