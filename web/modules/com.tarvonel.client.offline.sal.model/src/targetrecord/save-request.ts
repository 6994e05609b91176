/** A transaction as code snippets and web services see it. */
export interface SaveRequest {
  dpxProcessId?: string;
  eventType?: string;
  headerRecord: HeaderSection;
  /** One entry for each line section, in the order of the page. */
  detailRecords: DetailSection[];
  stringMap?: { key: string; value: string }[];
}

export interface HeaderSection {
  objName: string;
  pageLayoutId: string;
  /** Holds exactly one. */
  records: SavedRecord[];
}

export interface DetailSection {
  /** Both are the id of the section's layout. */
  aliasName: string;
  pageLayoutId: string;
  objName: string;
  /** The field of a line that holds the id of its header. */
  parentColumnName: string | null;
  records: SavedRecord[];
  /** Lines that the technician has deleted. A snippet may add to them. */
  deleteRecID: string[];
}

export interface SavedRecord {
  targetRecordId?: string;
  sourceRecordId?: string;
  targetRecordAsKeyValue: Pair[];
}

/** A field with its stored value. `value1` is the shown text, if it differs. */
export interface Pair {
  key: string;
  value?: unknown;
  value1?: unknown;
}
