import { escapeMarkup, KLOR } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { translateWords } from "#toolkit/core/texts";

/** Shows the key with which other programs can read the data, and copies it on demand. The key isn't stored anywhere. */
export async function showApiKey(): Promise<void> {
  try {
    const { data } = await Facade.createGenerateApiKeyRequest().execute();
    const buttons = [{ text: translateWords("Close and Copy to Clipboard"), itemId: "closeApiKeyBox" }];
    const text = escapeMarkup(String(data));
    const isWanted = await KLOR.Msg.alert({ title: translateWords("API Key"), text, buttons });
    if (isWanted) await navigator.clipboard.writeText(String(data));
  } catch {
    KLOR.getLoggingService().getLogger("TOOLS").warning("The key could not be shown or copied");
  }
}
