#include "engine/script/ModuleTable.h"
#include "session/theatre/House.h"
#include "session/theatre/Shine.h"

// The module of the theatre's package. Its scene names the scripts that it needs.

namespace Hotfix::Custom {

class DllMain {
    BOOST_DESCRIBE_CLASS(DllMain, (), (), (), ())
};

}  // namespace Hotfix::Custom

SCRIPT_MODULE("Theatre", table) {
    table.Add<Hotfix::Custom::DllMain>();
    table.Add<Hotfix::Custom::House>();
    table.Add<Hotfix::Custom::Shine>();
}
