import { interruptSyncs } from "./interrupt.ts";

interruptSyncs("the power goes");
