import { documentDetails } from "#org/configuration/documents";
import { LINE_OBJECT, lineSectionId, objectOfLines, type Page, pageDocument } from "#org/configuration/pages";
import type { Rows } from "#org/configuration/row";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";

/** Something that technicians can open, as described in demonstration/configuration/processes.yaml. */
interface Process extends Applying {
  id: string;
  type: string;
  name: string;
  /** Its name in a newer configuration. */
  newName?: string;
  object: string;
  alias?: string;
  attachments?: boolean;
  document?: string;
  page?: Page;
  lines?: Record<string, Applying & { linked?: string; by?: string }>;
  source?: string;
  sourceLines?: string;
  sourceLinesBy?: string;
}

/** Which records something applies to, and the values that new ones start with. */
interface Applying {
  only?: string;
  values?: string;
  copies?: string;
}

type Component = Rows<"SFProcessComponent">[number];

const { processes } = readData<{ processes: Record<string, Process> }>("configuration/processes");

/** The alias of a record that no formula mentions. */
const NO_ALIAS = "X";

export function processId(name: string): string {
  return processes[name]!.id;
}

export function processRows({ isNewer = false } = {}): Rows<"SFProcess"> {
  return Object.entries(processes).map(([process_unique_id, { id, type, name, newName, document, page }]) => ({
    process_id: id,
    process_unique_id,
    process_type: type,
    process_name: (isNewer && newName) || name,
    page_layout_id: page && `PL_${process_unique_id}`,
    doc_template_id: document,
  }));
}

/** The names in a layout document whose texts people read. */
const TITLES = ["Name", "ZAVAZ__Name__c", "ZAVAZ__Title__c"];

export function layoutRows(inWords: (english: string) => string): Rows<"SFPageLayout"> {
  return Object.entries(processes).flatMap(([name, process]) => {
    const page_data = JSON.stringify(layoutOf(name), (key, value) => (TITLES.includes(key) ? inWords(value) : value));
    return process.page ? { page_layout_id: `PL_${name}`, page_data } : [];
  });
}

/** The layout document of a process. */
export function layoutOf(name: string) {
  const { page = {}, lines = {}, type, name: title, alias = NO_ALIAS, ...process } = processes[name]!;
  const lineUses = Object.entries(lines).map(([line, { copies }]) => ({ name: line, isCopied: copies !== undefined }));
  return pageDocument({ ...process, name, title, alias, isView: type === "VIEW RECORD" }, page, lineUses);
}

/** The objects that each process works on: first the one it starts from, then its record's, then those of the lines. */
export function componentRows(): Rows<"SFProcessComponent"> {
  return Object.entries(processes).flatMap(([name, process]) => {
    const component = (kind: Component["component_type"], object: string, suffix: string): Component => ({
      Id: `C_${name}${suffix && `_${suffix}`}`,
      process_id: process.id,
      component_type: kind,
      object_name: object,
    });
    const lines = Object.entries(process.lines ?? {}).map(([line, applying]) => ({
      ...component("TARGETCHILD", objectOfLines(line), line.toUpperCase()),
      ...linesBy(applying.by, objectOfLines(line)),
      ...conditions(applying),
      layout_id: lineSectionId(name, line),
    }));
    const header: Component = {
      ...component("TARGET", process.object, ""),
      ...conditions(process),
      target_object_label: process.alias ?? NO_ALIAS,
      enable_attachment: process.attachments ? "true" : "",
    };
    const [headerDetail, ...otherDetails] = documentDetails(process.document);
    return [
      ...(process.source ? [component("SOURCE", process.source, "SOURCE")] : []),
      { ...header, doc_template_detail_id: headerDetail?.id },
      ...lines,
      ...otherDetails.map(({ id, object, only }) => ({
        ...component("TARGETCHILD", object, id),
        ...(object === LINE_OBJECT && linesBy()),
        doc_template_detail_id: id,
        expression_id: only,
      })),
      ...(process.sourceLines
        ? [{ ...component("SOURCECHILD", process.sourceLines, "SOURCECHILD"), ...linesBy(process.sourceLinesBy) }]
        : []),
    ];
  });
}

/** How lines are sorted, by name, and which field refers to their parent: the work order, unless told otherwise. */
function linesBy(parent_column = "ZAVAZ__Service_Order__c", object = LINE_OBJECT): Component {
  const name = findObject(object)!.nameField;
  return {
    parent_column,
    advanced_options: JSON.stringify({
      lstSortingRec: [{ queryField: name, fieldAPIName: name, sortingOrder: "ASC", dataType: "STRING" }],
    }),
  };
}

function conditions({ only, values, copies }: Applying): Component {
  return { expression_id: only, value_mapping_id: values, object_mapping_id: copies };
}

export function linkedProcessRows(): Rows<"SFLinkedProcess"> {
  return Object.entries(processes).flatMap(([name, { id, lines = {} }]) =>
    Object.entries(lines).flatMap(([line, { linked }]) =>
      linked ? { source_header: id, source_detail: `C_${name}_${line.toUpperCase()}`, target_header: linked } : [],
    ),
  );
}
