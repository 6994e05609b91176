import { searchFor } from "#org/configuration/lookups";
import { type CrmObject, findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";

/** A page as demonstration/configuration/processes.yaml describes it. */
export interface Page {
  sections?: string[];
  /** The fields of a page with only one section, one below the other. */
  fields?: string[];
  shows?: string[];
  events?: Record<string, string>;
  buttons?: Record<string, string>;
}

interface Section {
  title: string;
  rows: string[][];
  clock?: boolean;
  lookups?: Lookups;
  /** Snippets that run when a check box changes. */
  changes?: Record<string, string>;
}

interface LineSection {
  /** Without an object, these are lines of work orders. */
  object?: string;
  title: string;
  alias: string;
  none?: string;
  many?: string;
  afterAdd?: string;
  template?: Record<string, string>;
  fields: string[];
  lookups?: Lookups;
}

/** How a field finds the record that it refers to, if not in the usual way. */
type Lookups = Record<string, { search?: string; fills?: string; within?: string; by?: string; of?: "header" }>;

interface PageOwner {
  /** The unique id of the process. */
  name: string;
  title: string;
  object: string;
  alias: string;
  attachments?: boolean;
  isView: boolean;
}

interface LineUse {
  name: string;
  /** Whether the page makes its lines from others. Then there may be none, and new ones don't start with the section's values. */
  isCopied: boolean;
}

const { sections, lines } = readData<{
  sections: Record<string, Section>;
  lines: Record<string, LineSection>;
}>("configuration/processes");

export const LINE_OBJECT = "ZAVAZ__Service_Order_Line__c";

export function objectOfLines(section: string): string {
  return lines[section]!.object ?? LINE_OBJECT;
}

/** The id of a line section in a process and in its page. */
export function lineSectionId(process: string, line: string): string {
  return `DL_${process}_${line.toUpperCase()}`;
}

/** Builds the layout document from which clients make a page. Flags are true booleans, since clients treat any text as true. */
export function pageDocument(owner: PageOwner, page: Page, lineUses: LineUse[]) {
  const { name, title, object, alias, attachments = false, isView } = owner;
  const parts = page.fields
    ? [{ title, rows: page.fields.map((field) => [field]) }]
    : (page.sections ?? []).map((each) => sections[each]!);
  return {
    header: {
      hdrLayoutId: `HL_${name}`,
      headerLayout: {
        Id: `HL_${name}`,
        Name: title,
        ZAVAZ__Object_Name__c: object,
        ZAVAZ__Page_Layout_ID__c: alias,
        ZAVAZ__Enable_Attachments__c: attachments,
        ZAVAZ__Hide_Save__c: false,
        ZAVAZ__Hide_Quick_Save__c: false,
        ...Object.fromEntries(
          ["Troubleshooting", "Product_History", "Account_History"].map((each) => [
            `ZAVAZ__${each === "Troubleshooting" ? "Enable" : "Show"}_${each}__c`,
            page.shows?.includes(each) ?? false,
          ]),
        ),
        ZAVAZ__Help_URL__c: "",
        ZAVAZ__Page_Help__c: "",
      },
      pageEvents: Object.entries(page.events ?? {}).map(([type, target]) => eventOf(type, target)),
      buttons: Object.entries(page.buttons ?? {}).map(([label, snippet]) => ({
        buttonDetail: { ZAVAZ__Title__c: label, ZAVAZ__Show_In_iPad__c: true },
        buttonEvents: [eventOf("Button Click", snippet)],
      })),
      sections: parts.map((section, at) => sectionOf(section, `${name}_S${at + 1}`, object, at + 1, isView)),
    },
    details: lineUses.map((line, at) => {
      const { template, none, ...section } = lines[line.name]!;
      const used = line.isCopied ? section : { ...section, template, none };
      return linesOf(used, lineSectionId(name, line.name), at + 1, isView);
    }),
  };
}

function sectionOf(section: Section, id: string, object: string, sequence: number, isView: boolean) {
  const { title, rows, clock = false, lookups, changes = {} } = section;
  const fields = rows.flatMap((row, rowAt) =>
    row.map((words, columnAt) => {
      const detail = fieldOf(words, object, `${id}_${rowAt + 1}_${columnAt + 1}`, lookups);
      const place = {
        ZAVAZ__Sequence__c: rowAt + 1,
        ZAVAZ__Display_Row__c: rowAt + 1,
        ZAVAZ__Display_Column__c: columnAt + 1,
      };
      const snippet = isView ? undefined : changes[words.split(" ")[0]!];
      return { fieldDetail: { ...detail, ...place }, fieldEvents: snippet ? [eventOf("Field Change", snippet)] : [] };
    }),
  );
  return {
    sectionDetail: {
      Id: id,
      ZAVAZ__Title__c: title,
      ZAVAZ__Sequence__c: sequence,
      ZAVAZ__No_Of_Columns__c: Math.max(1, ...rows.map(({ length }) => length)),
      ZAVAZ__Use_For_SLA_Clock__c: clock,
    },
    fields,
  };
}

function linesOf(section: LineSection, id: string, sequence: number, isView: boolean) {
  const { object = LINE_OBJECT, title, alias, none = "Allow", many, afterAdd, template, lookups } = section;
  return {
    dtlLayoutId: id,
    DetailLayout: {
      Id: id,
      ZAVAZ__Name__c: title,
      ZAVAZ__Object_Name__c: object,
      ZAVAZ__Page_Layout_ID__c: alias,
      ZAVAZ__Sequence__c: sequence,
      ZAVAZ__Allow_New_Lines__c: !isView,
      ZAVAZ__Allow_Delete_Lines__c: !isView,
      ZAVAZ__Action_On_Zero_Lines__c: none,
      ...(many &&
        !isView && {
          ZAVAZ__Multi_Add_Search_Field__c: many,
          ZAVAZ__Multi_Add_Search_Object__c: targetOf(findObject(object)!, many)?.name,
        }),
    },
    events: afterAdd && !isView ? [eventOf("After Add Record", afterAdd)] : [],
    ...(template && !isView && { recordTemplate: { attributes: { type: object }, ...template } }),
    fields: section.fields.map((words, at) => ({
      fieldDetail: { ...fieldOf(words, object, `${id}_${at + 1}`, lookups), ZAVAZ__Sequence__c: at + 1 },
      fieldEvents: [],
    })),
  };
}

/** Turns "ZAVAZ__Company__c required" into a field as clients read it, with the way to find the records that it refers to. */
function fieldOf(words: string, object: string, id: string, lookups: Lookups = {}) {
  const [name = "", ...flags] = words.split(" ");
  const rules = {
    Id: id,
    ZAVAZ__Required__c: flags.includes("required"),
    ZAVAZ__Readonly__c: flags.includes("readonly"),
    ZAVAZ__Width__c: 0,
  };
  if (/^Q\d+$/.test(name)) {
    const question = { ZAVAZ__Detail_Type__c: "Question", ZAVAZ__Question__c: name };
    return { ...rules, ZAVAZ__DataType__c: "reference", ...question };
  }
  const owner = findObject(object)!;
  const field = owner.field(name);
  if (!field) throw new Error(`${id}: ${object} has no field ${name}`);
  const type = name === "RecordTypeId" ? "picklist" : field.type;
  const plain = {
    ...rules,
    ZAVAZ__Field_API_Name__c: name,
    ZAVAZ__DataType__c: type,
    ZAVAZ__Detail_Type__c: "Field",
  };
  const target = type === "reference" ? targetOf(owner, name) : undefined;
  if (!target) return plain;
  const { search = searchFor(target.name), fills, within, by, of } = lookups[name] ?? {};
  return {
    ...plain,
    ZAVAZ__Related_Object_Name__c: target.name,
    ZAVAZ__Related_Object_Name_Field__c: target.nameField,
    ZAVAZ__Named_Search__c: search,
    ZAVAZ__Named_Search__r: { ZAVAZ__Default_Lookup_Column__c: target.nameField },
    ...(fills && { ZAVAZ__Field_Mapping__c: fills }),
    ...(within && {
      ZAVAZ__Lookup_Context__c: within,
      ZAVAZ__Lookup_Query_Field__c: by,
      ZAVAZ__Override_Related_Lookup__c: true,
    }),
    ...(of === "header" && { ZAVAZ__Context_Source_Object__c: "PARENT_RECORD" }),
  };
}

function targetOf(object: CrmObject, reference: string): CrmObject | undefined {
  return findObject(object.field(reference)?.referenceTo.at(-1) ?? "");
}

/** A snippet runs on the device; "Class.method" is called by the next data sync. */
function eventOf(type: string, target: string) {
  const isSnippet = !target.includes(".");
  return {
    Id: `${type}_${target}`.replace(/\W/g, "_"),
    ZAVAZ__Event_Type__c: type,
    ZAVAZ__Event_Call_Type__c: isSnippet ? "JAVASCRIPT" : "WEBSERVICE",
    ZAVAZ__Target_Call__c: isSnippet ? "" : target,
    ...(isSnippet && { ZAVAZ__Code_Snippet__c: target }),
  };
}
