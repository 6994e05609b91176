/** Finds the processes that make new records: package "com.tarvonel.client.offline.sal.model.dpxcreateutils". */
import "./dpxcreateutils/platform-specifics.ts";

export type { CreateProcess } from "./dpxcreateutils/utils.ts";
