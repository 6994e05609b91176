import { KLOR } from "#lib/utils";
import "#toolkit/shared/popups";

KLOR.Msg.confirmButtons = ["YES", "NO"]; // Yes comes first, where people begin to read

const { alert } = KLOR.Msg;

/** Calls the handler when all who wait for the answer have it. */
KLOR.Msg.alert = (options) => {
  const handler = options?.handler;
  const last: typeof handler = handler && ((...answer) => void outcome.done(() => handler(...answer)));
  const outcome = alert({ ...options, handler: last });
  return outcome;
};
