/** Lists what a technician can create: package "com.tarvonel.client.offline.sal.model.dpxcreatedelivery.operations". */
import "./dpxcreatedeliveryoperations/processes.ts";
import "./dpxcreatedeliveryoperations/recent-processes.ts";

export type { RecentProcess } from "./dpxcreatedeliveryoperations/recent-processes.ts";
