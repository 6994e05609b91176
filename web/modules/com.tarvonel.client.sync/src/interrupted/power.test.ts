// takes a minute or more
import { interruptSyncs } from "./interrupt.ts";

interruptSyncs("the power goes");
