import { automatic, flag, key, nullable, oneOf, table, text } from "./table.ts";

const change = {
  /** "master" has no parent, "detail" is a line, "attachment" a row of `SFAttachments`. */
  record_type: oneOf("master", "detail", "attachment"),
  operation: oneOf("insert", "update", "delete"),
  /** When the first change was made. The explorer writes another form: never compare it as text. */
  modified_at: text,
  /**
   * JSON of values by field, with `Id`; empty for none. An "update" without values means the whole record. The old
   * values may also name the fields that were "counted".
   */
  old_values: text,
  new_values: text,
};

/** What the technician has done and the server has not heard of yet. */
export const technicianTables = {
  /** What changed since the last upload: one row per record. */
  ClientSyncLog: table("device", {
    local_id: automatic,
    Id: key,
    /** The header of a line, the owner of a document; empty for masters. */
    parent_id: text,
    ...change,
    /** Whether the new record or the change has been sent to the server, which may have accepted it. */
    sent: flag,
    /** These two are filled by the embedded explorer only. */
    objectName: text,
    pending: flag,
  }),

  /** What changed while a sync was running. */
  ClientSuccSyncLog: table("device", {
    Id: text,
    parent_id: text,
    ...change,
    object_name: nullable(text),
    /** Always "client": only the technician's changes are noted here. */
    change_type: oneOf("client", "server"),
  }),

  /** Records of the embedded explorer that lack a required value; they are not uploaded. */
  ClientSyncLogTransient: table("device", {
    Id: key,
    ObjectName: text,
    Operation: oneOf("insert", "update"),
    LastModifiedDate: text,
    Pending: flag,
  }),

  /** Records that have been written, but are not in the change log yet. */
  ClientWriteIntent: table("device", {
    local_id: automatic,
    Id: text,
    object_name: text,
    parent_id: text,
    operation: oneOf("insert", "update", "delete"),
    /** JSON of the earlier values of the written columns, as lists of objects; empty for an insert. */
    before: text,
  }),

  /** What the server refused: one row per record. */
  ClientSyncConflict: table("device", {
    local_id: automatic,
    Id: key,
    /** The owning record of an attachment. */
    parent_id: text,
    /** The upload that failed. */
    operation: oneOf("insert", "update", "delete"),
    /** "conflict" when both sides changed the record, "error" when the server refused it. */
    error_type: oneOf("conflict", "error"),
    error_message: text,
    /** What a conflict is about: JSON of the disputed fields with the server's values. Empty if only the server knows. */
    disputed: text,
    /** Empty until the technician has decided. */
    override_flag: oneOf("", "CLIENT_OVERRIDE", "SERVER_OVERRIDE", "CLIENT_DELETE"),
  }),

  /**
   * Fields that hold the id of a record which the explorer of machines has not sent yet: one row per record and field.
   */
  SyncDependentLog: table("device", {
    local_id: text,
    parent_object_name: text,
    parent_record_id: text,
    parent_field_name: text,
    sfdc_Id: text,
  }),

  /** Web-service calls that belong to saves, and are made by the next data sync. One save may log several. */
  DpxWebServiceActionsLog: table("device", {
    Id: text,
    record_type: oneOf("master"),
    /** The process's unique id. */
    dpx_process_id: text,
    event_type: oneOf("Before Save/Update", "After Save/Update", "After Save/Insert"),
    process_type: text,
    /** Milliseconds since 1970. */
    action_time: text,
    /** "Class.method" */
    method_name: text,
    call_type: oneOf("WEBSERVICE"),
    /** "successive" waits for the end of the sync that was running. "refused" waits for the technician's decision. */
    sync_type: oneOf("", "successive", "refused"),
  }),

  RecentItems: table("once", {
    RecordId: key,
    ObjectName: text,
    LastAccessed: text,
    /** The name of the field that names the record. */
    NameField: text,
    Type: oneOf("VIEW", "EDIT", "CREATE"),
  }),

  /** Positions to be uploaded. */
  UserGPSLog: table("device", {
    local_id: automatic,
    Additional_Info: text,
    Device_Type: text,
    Latitude: text,
    Longitude: text,
    Status: oneOf("Success", "Failure"),
    Time_Recorded: text,
  }),

  /** Machines and places that Ferrodesk has locked on a laptop; downloads leave them alone. */
  InstallBaseLock: table("once", { Id: key, Object_Name: text }),
};
