import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade } from "../nativeservice.ts";
import type { Translations } from "../utils/colleagues.ts";
import { SystemData, type UserInfo } from "../utils/system-data.ts";

declare global {
  interface Document {
    /** The console's handler for the device's back key. */
    hardwareBackHandler?: () => void;
  }
}

export class GetUserInfo extends Operation<"DPXCONSOLE.GET_USERINFO"> {
  protected override perform(): UserInfo {
    return SystemData.getUserInfo();
  }
}

/** Loads the texts of all screens. Returns the translation service even if that fails. */
export class RetrieveDisplayTags extends Operation<"DPXCONSOLE.RETRIEVE_DISPLAY_TAGS"> {
  protected override perform(): Promise<Translations> {
    return new Promise((answer) => {
      const onSuccess = (translations: object) => answer(translations as Translations);
      const onError = (translations: object) => {
        KLOR.getLoggingService()
          .getLogger("com.tarvonel.client.offline.sal.model.dpxdelivery.operations")
          .error("getDisplayTags Failed");
        onSuccess(translations);
      };
      SystemData.getDisplayTags({ onSuccess, onError });
    });
  }
}

/** Ends the session, after giving control of the back key back to the device. */
export class SignOut extends Operation<"DPXCONSOLE.SIGNOUT"> {
  protected override async perform(): Promise<undefined> {
    if (document.hardwareBackHandler) document.removeEventListener("backbutton", document.hardwareBackHandler);
    await Facade.createSignOutRequest().execute();
    return undefined;
  }
}

/** Scans a barcode with the device's camera, for the field that asked. */
export class ScanBarcode extends Operation<"DPXDELIVERY.SCAN_BARCODE"> {
  protected override async perform({ context, onSuccess }: Ask<"DPXDELIVERY.SCAN_BARCODE">): Promise<undefined> {
    const { data } = await Facade.createScanRequest().execute();
    if (data && !data.cancelled) onSuccess.call(context, data.text);
    return undefined;
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxconsole.operations");
operations.Class("GetUserInfo", GetUserInfo);
operations.Class("RetrieveDisplayTags", RetrieveDisplayTags);
operations.Class("SignOut", SignOut);
operations.Class("ScanBarcode", ScanBarcode);
