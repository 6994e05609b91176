/*
 * Has the shared helper interrupt syncs by filling the disk.
 */
import { interruptSyncs } from "./interrupt.ts";

interruptSyncs("the disk is full");
