import { KLOR } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { type DPXPageField, DPXPageHeader } from "../../engine.ts";

/**
 * Runs what the configuration wants when the technician changes a field. It works on the whole page, and so has to leave a
 * line alone that is being edited in its dialog.
 */
export async function runFieldEvent(field: DPXPageField): Promise<void> {
  const event = field.getEventInfoFor("Field Change");
  const { root } = field.owner;
  const data = root.getDataModel().getData();
  if (!event || !data || !(field.owner instanceof DPXPageHeader)) return;
  const engine = root.getDeliveryEngine();
  engine.blockApplication();
  try {
    await request(engine, "DPXDELIVERY.INVOKE_EVENTS", {
      events: [event],
      data,
      metadata: root.getRawPageMetaData(),
      deliveryEngine: engine,
      additionalInfo: { processId: engine.processId },
    });
  } catch (reason) {
    KLOR.getLoggingService().getLogger("dpxdelivery.ui.largemodern.api").error(reason);
    engine.notifyApplicationError({ message: reason instanceof Error ? reason.message : String(reason) });
  } finally {
    engine.unblockApplication();
  }
}
