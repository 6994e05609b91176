import { KLOR } from "#lib/utils";
import "#toolkit/shared/popups";

KLOR.Msg.confirmButtons = ["YES", "NO"]; // Yes comes first, where people begin to read
