import { KLOR } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";

/** The explorer is not part of the application yet. Once it is, this file goes, with the one line that asks it. */
export function isExplorerMissing(): boolean {
  KLOR.Msg.alert({ text: translate("TODO", "The tree view isn't available yet.") });
  return true;
}
