import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";

const commands = KLOR.Package("com.tarvonel.client.dpxconsole.commands");
commands.Class("GetUserInfo", relay("DPXCONSOLE.GET_USERINFO"));
commands.Class("GetAppInfo", relay("DPXCONSOLE.GET_APP_INFO"));
commands.Class("RetrieveDisplayTags", relay("DPXCONSOLE.RETRIEVE_DISPLAY_TAGS"));
commands.Class("SignOutUser", relay("DPXCONSOLE.SIGNOUT"));
commands.Class("ScanBarcode", relay("DPXDELIVERY.SCAN_BARCODE"));
