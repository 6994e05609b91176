/*
 * Has the shared helper interrupt syncs by a server failure.
 */
import { interruptSyncs } from "./interrupt.ts";

interruptSyncs("the server fails");
