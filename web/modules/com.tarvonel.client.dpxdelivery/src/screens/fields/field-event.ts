import { KLOR } from "#lib/utils";
import { type DPXPageField, DPXPageHeader, runEvents } from "../../engine.ts";

/**
 * Runs the event that the configuration has for a change of this field. Events work on the whole page, so the fields in a
 * line's dialog have none.
 */
export async function runFieldEvent(field: DPXPageField): Promise<void> {
  const event = field.getEventInfoFor("Field Change");
  if (!event || !(field.owner instanceof DPXPageHeader) || !field.owner.record.isOpen) return;
  const { root } = field.owner;
  const engine = root.getDeliveryEngine();
  engine.blockApplication();
  try {
    await runEvents(root, [event]);
  } catch (reason) {
    KLOR.getLoggingService().getLogger("dpxdelivery.ui.largemodern.api").error(reason);
    engine.notifyApplicationError({ message: reason instanceof Error ? reason.message : String(reason) });
  } finally {
    engine.unblockApplication();
  }
}
