/** Remembers recently opened or created records: package "com.tarvonel.client.offline.sal.model.recents.operations". */
import "./recentsoperations/add-recents.ts";
import "./recentsoperations/get-recents.ts";

export type * from "./recentsoperations/requests.ts";
