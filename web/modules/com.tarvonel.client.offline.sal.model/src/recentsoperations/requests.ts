/** What a technician did with a record. Created ones are listed on their own, whatever is done with them later. */
export type Access = "VIEW" | "EDIT" | "CREATE";

export interface RecentAccess {
  recordId: string;
  objectName: string;
  /** In server time, as records store it. */
  lastAccessed: string;
  /** The field that names the records of the object. */
  nameField: string;
  type: Access;
}

export interface RecentItem {
  RecordId: string;
  Type: Access;
  /** In server time. */
  LastAccessed: string;
  /** What the record is called; empty for one that gets its number from the server. */
  NameField: string;
}

export interface RecentObject {
  /** Null where the device knows none. */
  label: string | null;
  /** The newest first. */
  data: RecentItem[];
}

/** By object; the one with the newest item comes first. */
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
