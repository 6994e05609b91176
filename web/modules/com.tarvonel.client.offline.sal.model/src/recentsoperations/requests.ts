/** What a technician did with a record. Created records are listed separately, whatever is done with them later. */
export type Access = "VIEW" | "EDIT" | "CREATE";

export interface RecentAccess {
  recordId: string;
  objectName: string;
  /** In server time, as records store it. */
  lastAccessed: string;
  /** The name field of the object. */
  nameField: string;
  type: Access;
}

export interface RecentItem {
  RecordId: string;
  Type: Access;
  /** In server time. */
  LastAccessed: string;
  /** The name of the record. Empty if the record still has to get its number from the server. */
  NameField: string;
  /** The customer of an order or case that has no name yet. */
  customer?: string;
}

export interface RecentObject {
  /** Null if the device doesn't have a label. */
  label: string | null;
  /** Newest first. */
  data: RecentItem[];
}

/** By object. The object with the newest item comes first. */
export type RecentObjects = Record<string, RecentObject>;

export interface RecentRecords {
  allRecords: RecentObjects;
  createdRecords: RecentObjects;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "RECENTS.ADD_RECENTS": { ask: RecentAccess };
    "RECENTS.GET_RECENTS": { ask: object; answer: RecentRecords };
  }
}
