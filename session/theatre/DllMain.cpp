#include "engine/script/ModuleTable.h"
#include "session/theatre/House.h"
#include "session/theatre/Shine.h"

// The script module of the theatre's package. DllMain has nothing to start: the theatre's scene creates the
// other scripts by name.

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
