// takes a minute or more
import { interruptSyncs } from "../testing/interrupt.ts";

interruptSyncs("the connection is cut, and the technician gives up");
