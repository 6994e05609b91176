import { KLOR } from "#lib/utils";
import { type Engine, request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { File } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { translatePageWords } from "#toolkit/core/texts";

/** Opens a file in the device's viewer for its type, or tells the technician that there is none. */
export async function openFile(engine: Engine, file: File): Promise<void> {
  const isShown = await request(engine, "DPXDELIVERY.OPEN_ATTACHMENT", { file });
  if (!isShown) KLOR.Msg.toast({ text: translatePageWords("This device can't open the file.") });
}
