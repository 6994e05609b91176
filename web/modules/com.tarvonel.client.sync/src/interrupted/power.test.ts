// takes a minute or more
import { interruptSyncs } from "../testing/interrupt.ts";

interruptSyncs("the power goes");
