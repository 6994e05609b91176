import { DatetimeUtil } from "#lib/datetimeutils";
import { createQueue, KLOR, packageName } from "#lib/utils";
import { payloadColumn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/attribute-payload";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { ATTRIBUTE_OBJECTS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { AttributeIds, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { IBNode } from "../ibtree/node.ts";
import { RunningSaves } from "../running-saves.ts";

/** What else an office keeps with an attribute stays there. */
export interface Attribute {
  label: string;
  unit?: string;
  /** "text", "number" or "boolean", in any letter case. */
  format: string;
  /** "YES" for what nobody may change. */
  readOnly?: string;
  /** The value itself. */
  defaultValue?: string | number | boolean | null;
}

export interface Section {
  title?: string;
  technicalAttributes: Attribute[];
}

interface Payload {
  fields: Section[];
}

/** The attributes of a machine as the device has them, or the template that they can begin with. */
interface Found {
  row: Values & AttributeIds;
  payload: Payload;
  /** Only what the machine has itself has a history. */
  history?: Values[];
}

/** The values of an earlier day. */
interface Past {
  day: string;
  sections: Section[];
}

/** What the technician has typed, and where. Several sections may measure a "Temperature", and one of them more than once. */
interface Change {
  section?: string;
  label: string;
  position: number;
  isOnlyOne: boolean;
  value: Attribute["defaultValue"];
}

/** What a page that goes leaves to the next one. */
export interface UnsavedAttributes {
  machine: IBNode;
  changes: Change[];
}

/** Reads and saves come one after the other, since each change builds on what the one before has left. */
const inTurn = createQueue();

export const saves = new RunningSaves<MachineAttributes>("explorer.unsaved-attributes");

/** What is measured at a machine, and how it was on an earlier day. It stays that machine's when the screen shows another. */
export class MachineAttributes {
  readonly sections: Section[];
  readonly previous?: Past;
  /** Whether they are the machine's own already. */
  readonly isStored: boolean;
  /** What the device hasn't got yet. */
  #unsaved: Change[] = [];

  private constructor(
    readonly machine: IBNode,
    { payload, history }: Found,
    /** Whether only the office may write them down. */
    readonly isFixed = false,
  ) {
    this.sections = payload.fields;
    this.isStored = history !== undefined;
    const [, previous] = latestFirst(history ?? []);
    this.previous = previous && pastOf(previous);
  }

  /** Nothing for a machine at which nothing is measured. */
  static async of(machine: IBNode): Promise<MachineAttributes | undefined> {
    try {
      const found = await inTurn(() => find(machine));
      return found && new MachineAttributes(machine, found, await areOffices(found));
    } catch (reason) {
      KLOR.getLoggingService().getLogger().error(`The attributes of ${machine.recordId} can't be read: ${reason}`);
      return undefined;
    }
  }

  /** Ends when all that was typed so far, at any machine, is stored or can't be. */
  static async savesEnd(): Promise<void> {
    await Promise.allSettled(saves.of());
  }

  /** Stores what an earlier page had no time for. */
  static finish({ machine, changes }: UnsavedAttributes): Promise<void> {
    const attributes = new MachineAttributes(machine, { row: {} as Found["row"], payload: { fields: [] } });
    attributes.#unsaved = changes;
    return attributes.#save();
  }

  toJSON(): UnsavedAttributes {
    return {
      machine: { ...this.machine, id: currentIdOf(this.machine.id), children: [] },
      changes: this.#unsaved,
    };
  }

  /** Whether somebody else has changed them meanwhile. */
  async areOutdated(): Promise<boolean> {
    const now = await inTurn(() => find(this.machine)).catch(() => undefined);
    if (!now || this.#unsaved.length > 0) return false;
    return JSON.stringify(now.payload.fields) !== JSON.stringify(this.sections);
  }

  change(attribute: Attribute, value: Attribute["defaultValue"]): Promise<void> {
    const { label } = attribute;
    const section = this.sections.find(({ technicalAttributes }) => technicalAttributes.includes(attribute))!.title;
    const position = namesakes(label, this.sections, section).indexOf(attribute);
    const isOnlyOne = namesakes(label, this.sections).length === 1;
    attribute.defaultValue = value;
    this.#unsaved.push({ section, label, position, isOnlyOne, value });
    return this.#save();
  }

  #save(): Promise<void> {
    const save = this.store();
    saves.add(this, save);
    return save;
  }

  /** Puts what was typed among the values that the device has now: a sync may have brought others. */
  store(): Promise<void> {
    return inTurn(async () => {
      const found = await find(this.machine);
      if (!found) throw new Error("They can't be read");
      const { row, payload, history: histroryData } = found;
      const changes = [...this.#unsaved];
      if (histroryData && changes.length === 0) return;
      const lost = changes.filter((change) => !apply(change, payload));
      const data = { ...row, [payloadColumn(row)]: JSON.stringify(payload) };
      const selectedIBNode = this.machine;
      await (histroryData
        ? ask("ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB", { data, histroryData, selectedIBNode })
        : ask("ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB", { data, selectedIBNode }));
      this.#unsaved.splice(0, changes.length);
      if (lost.length > 0) throw new Error(`The office has taken away ${lost.map(({ label }) => label)}`);
    });
  }
}

/** Fails for values that can't be read. */
async function find(machine: IBNode): Promise<Found | undefined> {
  const found = await ask("ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB", { selectedIB: machine });
  if (Array.isArray(found)) {
    const [template] = found as Values[];
    return template && { row: template, payload: read(template) };
  }
  const [instance] = found.IbAttributesTemplateInstance as Values[];
  const history = found.IbAttributesHistory as Values[];
  const ids = { IBAttributeInstanceId: instance!["Id"], IBAttributeHistroryId: latestFirst(history)[0]?.["Id"] };
  return { row: { ...instance, ...ids } as Found["row"], payload: read(instance!), history };
}

/** Whether only the office may write them: the org would refuse a change, or the entry of the history that goes with it. */
async function areOffices({ row }: Found): Promise<boolean> {
  const { IBAttributeInstanceId: id } = row;
  const isKnown = id && !isLocalId(currentIdOf(id));
  const rights = [isKnown ? "updateable" : "createable", "createable"] as const;
  const closed = ATTRIBUTE_OBJECTS.map(packageName).map(async (objectName, at) => {
    const { DescribeResult } = await ask("ASTERWELL.GET_PAGELAYOUT", { objectName });
    const payload = DescribeResult?.fields.find(({ name }) => name === packageName("SM_Attr_Payload__c"));
    return [DescribeResult, payload].some((described) => described?.[rights[at]!] === false);
  });
  return (await Promise.all(closed)).includes(true);
}

/** The device lists an entry that the org hasn't got yet last, although it is the latest. */
function latestFirst(history: Values[]): Values[] {
  const last = history.at(-1);
  return last && !last["LastModifiedDate"] ? [last, ...history.slice(0, -1)] : history;
}

function read(row: Values): Payload {
  const payload = JSON.parse(String(row[payloadColumn(row)])) as Payload;
  for (const section of payload.fields) {
    section.technicalAttributes ??= []; // some offices write an empty list like this, or leave it out
    section.technicalAttributes.values(); // fails for what is no list
  }
  return payload;
}

/** Undefined where the entry can't be read: what is measured today can be shown all the same. */
function pastOf(entry: Values): Past | undefined {
  try {
    return { day: longDate(entry["LastModifiedDate"]), sections: read(entry).fields };
  } catch {
    return undefined;
  }
}

/** False when the office has taken the attribute away. It may also stand elsewhere now. */
function apply({ section, label, position, isOnlyOne, value }: Change, { fields }: Payload): boolean {
  const attribute =
    namesakes(label, fields, section)[position] ?? (isOnlyOne ? namesakes(label, fields)[0] : undefined);
  if (attribute) attribute.defaultValue = value;
  return attribute !== undefined;
}

/** The attributes with a name, of one section or of all. */
function namesakes(label: string, sections: readonly Section[], title?: string): Attribute[] {
  return sections
    .filter((section) => title === undefined || section.title === title)
    .flatMap(({ technicalAttributes }) => technicalAttributes.filter((attribute) => attribute.label === label));
}

/** The technician's day at a time of the org's, or today. */
export function longDate(time?: Values[string]): string {
  if (time === undefined) return DatetimeUtil.getCurrentDatetime("LL");
  return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(String(time)), "LL");
}
