import { KLOR } from "#lib/utils";
import "#toolkit/touch/popups";

KLOR.Msg.confirmButtons = ["YES", "NO"]; // Yes stands where the eye begins to read
