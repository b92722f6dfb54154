#include "client/config/avatar/AvatarDefine.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

// Outfits in the form that client/avatar/clothes/OutfitText.cpp describes. Each has a top, trousers or a
// skirt, and shoes, whose ids are from the table of items.

const std::array<const char*, 3> AvatarDefine::baseItemMale = {
    "newstandard:H4sIAAAAAAAAC6tWMjQwUrJS0tExMgCyDAyVdIAiJnARE6AsSMQMLmIGFKkFALVFjNs3AAAA",
    "newstandard:H4sIAAAAAAAAC6tWMjQwUrJS0tExMgCygGwdoIgJXMTEwBAsYgYXMQOK1AIA9GVPcTcAAAA=",
    "newstandard:H4sIAAAAAAAAC6tWMjQwUrJS0tExMgCyDIyVdIAiJnARE6AsSMQMLmJmYKhUCwC+7NhENwAAAA=="};
const std::array<const char*, 3> AvatarDefine::baseItemFemale = {
    "newstandard:H4sIAAAAAAAAC6tWMjQwUrJS0tExMgCygGwdoIgJXMTEwBgsYgYXMTMwVKoFAIlki5U3AAAA",
    "newstandard:H4sIAAAAAAAAC6tWMjQwUrJS0tExMgCyDIyVdIAiJnAREwNDsIgZXMQMqL4WAATQgD03AAAA",
    "newstandard:H4sIAAAAAAAAC6tWMjQwUrJS0tExMgCyDAyVdIAiJnAREyAbJGIGFzEDqqkFACr+9y83AAAA"};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
