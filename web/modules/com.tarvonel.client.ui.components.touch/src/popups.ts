import { KLOR } from "#lib/utils";
import "#toolkit/touch/popups";

const { confirm } = KLOR.Msg;

/** Phones have Yes where the eye begins to read. */
KLOR.Msg.confirm = (options) => confirm({ buttons: ["YES", "NO"], ...options });
