import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The server's description of a field. */
export interface FieldDescribe {
  name: string;
  label?: string | null;
  type?: string | null;
  nameField?: boolean | null;
  referenceTo?: string[] | null;
  relationshipName?: string | null;
  [attribute: string]: unknown;
}

/** Attributes that nobody reads. They are left out to save memory, since there are very many fields. */
const UNREAD = new Set([
  "autoNumber",
  "byteLength",
  "createable",
  "custom",
  "externalId",
  "deprecatedAndHidden",
  "groupable",
  "idLookup",
  "inlineHelpText",
  "nameField",
  "namePointing",
  "nillable",
  "permissionable",
  "relationshipOrder",
  "soapType",
  "sortable",
  "unique",
  "writeRequiresMasterRead",
]);

/** A field of a table, with the attributes of its describe as members. */
export class Field extends BaseObject {
  declare readonly name: string;
  declare readonly label?: string;
  declare readonly type?: string;
  declare readonly referenceTo?: string[];
  declare readonly relationshipName?: string;
  /** Digits after the point. Fields that hold no numbers have 0. */
  declare readonly scale?: number;
  [attribute: string]: unknown;

  constructor(describe: FieldDescribe) {
    super();
    for (const [name, value] of Object.entries(describe)) {
      if (value !== null && !UNREAD.has(name)) this[name] = value;
    }
  }
}

KLOR.Package("com.tarvonel.client.data.impl").Class("Field", Field);
