import { KLOR } from "#lib/utils";
import "#toolkit/shared/popups";

KLOR.Msg.confirmButtons = ["YES", "NO"]; // Yes stands where the eye begins to read
