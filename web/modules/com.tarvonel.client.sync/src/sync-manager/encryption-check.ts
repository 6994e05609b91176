/*
 * Asks the container of a laptop whether a new configuration calls for a restart, and shows a
 * message whose handler requests it. finishRun doesn't wait for this, so failures of both requests
 * end in the log and can't disturb the run.
 */
import type { AbstractApplication } from "#lib/api";
import type { Logger } from "#lib/services/logging";
import { KLOR } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { translate } from "#toolkit/core/texts";

const RESTART_MESSAGE = "appRestartWindow";

interface Console extends AbstractApplication {
  showMessage?(message: object): void;
  checkForMessageId?(itemId: string): boolean;
}

/** A new configuration may want the laptop's database to be encrypted, or decrypted. The container converts it at a restart. */
export async function checkEncryption(logger: Logger): Promise<void> {
  if (String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() !== "laptop") return;
  try {
    const { data } = await Facade.createEncryptDecryptRequest().execute();
    // An answer without a truthy restartApp ends the check with no message.
    if (KLOR.toObject<{ restartApp?: boolean }>(data)?.restartApp) offerRestart(logger);
  } catch (error) {
    logger.error(`Failed to execute the request: ${error}`);
  }
}

function offerRestart(logger: Logger): void {
  const console = KLOR.getCurrentApplication<Console>();
  // Another configuration run can succeed while the message is still open, and must not put a
  // second one on top.
  if (console?.checkForMessageId?.(RESTART_MESSAGE)) return;
  console?.showMessage?.({
    type: "WARN",
    title: translate("IPAD018_TAG02011", "Application Settings Update"),
    text: translate("IPAD011_TAG012111", "Application Will Restart In Order to Apply the New Configuration Settings"),
    buttons: ["OK"],
    itemId: RESTART_MESSAGE,
    backAnswers: true, // the technician can't decline
    // The restart is requested here, once the message has been answered.
    handler: () =>
      void Facade.createAppRestartRequest()
        .execute()
        .fail((error: unknown) => logger.error(`Failed to execute the request: ${error}`)),
  });
}
